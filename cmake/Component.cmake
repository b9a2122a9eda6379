# vesp_component([SHARED] [HOT] [LINKS library...])
#
# Declares the component in the current folder, and names it after its path: bl/vpn becomes bl_vpn.
#   include/<path>/       headers for other components
#   *.cpp                 sources
#   tests/*.cpp           tests, built into the program bl_vpn_tests
#   tests/threads/*.cpp   tests that also run with the thread sanitizer
# ./test and ./run find new files by themselves, and link each component with those that it calls. LINKS adds
# other libraries. HOT is for components that take much of the time at each start of the product. They are
# optimized even in builds with sanitizers.

# Other components find the headers of bl/ through one folder of links, and those of host/ through another. So
# a new component doesn't change any compiler command line, which would invalidate the cache.
set(VESP_LINKED_HEADERS ${CMAKE_BINARY_DIR}/include)
set(VESP_SEES_winapi winapi/include)
set(VESP_SEES_tuva ${VESP_SEES_winapi} tuva/include tuva/windows/include tuva/host/include)
set(VESP_SEES_ostrel ${VESP_SEES_tuva} ostrel/include)
set(VESP_SEES_bl ${VESP_SEES_ostrel} ${VESP_LINKED_HEADERS}/module)
set(VESP_SEES_host ${VESP_SEES_bl} ${VESP_LINKED_HEADERS}/service)
set(VESP_SEES_testing ${VESP_SEES_host} testing/include testing/product/include)

function(vesp_sees target layer)
  foreach(folder IN LISTS VESP_SEES_${layer})
    cmake_path(ABSOLUTE_PATH folder BASE_DIRECTORY ${CMAKE_SOURCE_DIR})
    target_include_directories(${target} PRIVATE ${folder})
  endforeach()
endfunction()

function(vesp_component)
  cmake_parse_arguments(ARG "SHARED;HOT" "" "LINKS" ${ARGN})
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE / _ name ${path})
  string(REGEX MATCH "^[a-z]+" layer ${path})
  set_property(GLOBAL APPEND PROPERTY VESP_COMPONENTS ${path})

  if(layer STREQUAL bl OR layer STREQUAL host)
    list(GET VESP_SEES_${layer} -1 links)
    file(MAKE_DIRECTORY ${links}/${layer})
    file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR}/include/${path} ${links}/${path} SYMBOLIC)
  endif()

  file(GLOB sources *.cpp)
  if(NOT sources)
    add_library(${name} INTERFACE)
  elseif(ARG_SHARED)
    add_library(${name} SHARED ${sources})
    target_compile_options(${name} PRIVATE -fvisibility=default -fno-visibility-inlines-hidden)
  else()
    add_library(${name} STATIC ${sources})
  endif()
  if(sources)
    vesp_sees(${name} ${layer})
    target_link_libraries(${name} PRIVATE ${ARG_LINKS})
    set(precompiled standard)
    if(layer STREQUAL testing)
      set(precompiled googletest)
    elseif(ARG_HOT)
      set(precompiled hot)
      target_compile_options(${name} PRIVATE ${VESP_HOT_FLAGS})
    endif()
    if(NOT ARG_SHARED)
      vesp_use_precompiled(${name} ${precompiled})
    endif()
  endif()

  file(GLOB tests tests/threads/*.cpp)
  if(NOT VESP_SANITIZE STREQUAL thread)
    file(GLOB tests tests/*.cpp tests/threads/*.cpp)
  endif()
  if(tests)
    add_executable(${name}_tests ${tests})
    vesp_sees(${name}_tests testing)
    vesp_use_precompiled(${name}_tests googletest)
    target_include_directories(${name}_tests PRIVATE . tests)
    target_link_libraries(${name}_tests PRIVATE ${name} ${ARG_LINKS} gmock gtest gtest_main)
  endif()
endfunction()

# Adds all components below the current folder, and the library LAYER_packages, which joins the tables from
# their package.cpp files. HEADER declares SPACE::Package and SPACE::AllPackages.
function(vesp_packages layer header space)
  file(GLOB folders RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} */CMakeLists.txt)
  list(TRANSFORM folders REPLACE "/.*" "")
  foreach(folder IN LISTS folders)
    add_subdirectory(${folder})
    if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/package.cpp)
      string(APPEND declarations "namespace ${layer}::${folder} { extern const ${space}::Package kPackage; }\n")
      string(APPEND packages "        &${layer}::${folder}::kPackage,\n")
      list(APPEND components ${layer}_${folder})
    endif()
  endforeach()
  configure_file(${CMAKE_SOURCE_DIR}/cmake/packages.cpp.in packages.cpp @ONLY)
  add_library(${layer}_packages STATIC ${CMAKE_CURRENT_BINARY_DIR}/packages.cpp)
  vesp_sees(${layer}_packages ${layer})
  vesp_use_precompiled(${layer}_packages standard)
  target_link_libraries(${layer}_packages PRIVATE ${components})
endfunction()

# Links each component and each test program with the components that it calls, and checks the layers.
function(vesp_link_components)
  get_property(components GLOBAL PROPERTY VESP_COMPONENTS)
  set(tested tests)
  if(VESP_SANITIZE STREQUAL thread)
    set(tested tests/threads)
  endif()
  execute_process(COMMAND tools/links ${tested} ${components} WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
                  OUTPUT_VARIABLE lines OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
  string(REPLACE "\n" ";" lines "${lines}")
  foreach(line IN LISTS lines)
    string(REPLACE " " ";" called ${line})
    list(POP_FRONT called target)
    if(TARGET ${target})
      target_link_libraries(${target} PRIVATE ${called})
    endif()
  endforeach()
endfunction()
