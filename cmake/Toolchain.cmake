# How everything is compiled and linked. Sanitizers come from the preset (VESP_SANITIZE).
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
# Programs find the module and the shared library beside them.
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

find_program(VESP_CCACHE ccache)
if(VESP_CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${VESP_CCACHE})
endif()
find_program(VESP_MOLD mold)
if(VESP_MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Designated initialisers leave members at their defaults on purpose.
add_compile_options(-Wall -Wextra -Werror -Wnon-virtual-dtor -Wno-missing-field-initializers)

# g++ 12 reports impossible cases of these once it optimises.
add_compile_options(-Wno-restrict -Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overflow
                    -Wno-stringop-overread)

set(VESP_SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")
if(VESP_SANITIZE)
  add_compile_options(-fsanitize=${VESP_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${VESP_SANITIZE})
endif()

find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
