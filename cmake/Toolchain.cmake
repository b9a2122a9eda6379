# Compiler and linker settings for all targets. The preset selects the sanitizer.
set(VESP_SANITIZE "" CACHE STRING "address or thread; empty for an optimized build")

set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
# Programs look for the module and the shared library in their own folder, so all three can be moved together.
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_CXX_ARCHIVE_CREATE "<CMAKE_AR> qcsT <TARGET> <OBJECTS>")  # thin archives don't copy the objects
set(CMAKE_CXX_ARCHIVE_FINISH "")
# The standard library comes first. Otherwise, the linker would take its inline functions from any object that
# contains a copy.
add_link_options(-fuse-ld=mold -lstdc++ -pthread LINKER:--gc-sections)

# Some warnings are off: designated initializers omit members on purpose, interfaces share function names, and
# the standard library's stable_sort calls a deprecated function.
set(VESP_FLAGS -std=c++20 -fPIC -pthread -fvisibility=hidden -fvisibility-inlines-hidden
               -Wall -Wextra -Werror -Wnon-virtual-dtor -Wno-missing-field-initializers -Wno-overloaded-virtual
               -Wno-deprecated-declarations)
if(VESP_SANITIZE STREQUAL address)
  # The undefined-behavior checks for pointers are off: they double the code size, and the address sanitizer
  # also finds invalid accesses.
  set(sanitize -fsanitize=address,undefined -fno-sanitize=vptr,null,alignment,object-size,pointer-overflow,function)
elseif(VESP_SANITIZE)
  set(sanitize -fsanitize=${VESP_SANITIZE})
endif()
if(VESP_SANITIZE)
  list(APPEND VESP_FLAGS ${sanitize} -fno-sanitize-recover=all -O0 -gline-tables-only)
  set(VESP_HOT_FLAGS -O1 -fno-omit-frame-pointer -fno-optimize-sibling-calls)
  add_link_options(${sanitize})
else()
  list(APPEND VESP_FLAGS -O2 -DNDEBUG)
endif()
# File names in traces and call stacks are relative to the top folder, so that all checkouts can share the
# compiler's cache.
add_compile_options(${VESP_FLAGS} -fdebug-compilation-dir=. -ffile-prefix-map=${CMAKE_SOURCE_DIR}/=)

# If a header changes during a compilation, the result isn't cached. Otherwise, it would count as the result for the
# new header.
find_program(VESP_CCACHE ccache)
if(VESP_CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1 CCACHE_PCH_EXTSUM=1
      CCACHE_SLOPPINESS=pch_defines,time_macros ${VESP_CCACHE})
endif()

# Precompiles cmake/HEADER with additional flags. The result contains paths of this checkout, so the cache
# identifies it by a checksum of the text of all headers. Flags and compiler are part of the cache keys anyway.
function(vesp_precompile name header)
  set(header ${CMAKE_SOURCE_DIR}/cmake/${header})
  set(compile ${CMAKE_CXX_COMPILER} ${VESP_FLAGS} ${ARGN} -x c++-header ${header})
  add_custom_command(
    OUTPUT ${CMAKE_BINARY_DIR}/${name}.pch
    COMMAND ${compile} -fpch-instantiate-templates -MD -MF ${name}.d -o ${name}.pch
    COMMAND ${compile} -E -P -dD | sha1sum > ${name}.pch.sum
    DEPENDS ${header}
    DEPFILE ${CMAKE_BINARY_DIR}/${name}.d
    COMMENT "Precompiling ${name}.pch")
  add_custom_target(precompiled_${name} DEPENDS ${CMAKE_BINARY_DIR}/${name}.pch)
endfunction()
vesp_precompile(standard standard.h)
vesp_precompile(hot standard.h ${VESP_HOT_FLAGS})
vesp_precompile(googletest googletest.h)

function(vesp_use_precompiled target name)
  target_compile_options(${target} PRIVATE "SHELL:-include-pch ${name}.pch")
  add_dependencies(${target} precompiled_${name})
  get_target_property(sources ${target} SOURCES)
  set_property(SOURCE ${sources} PROPERTY OBJECT_DEPENDS ${CMAKE_BINARY_DIR}/${name}.pch)
endfunction()
