# vesp_component(NAME [SHARED] [USES component...] [LINKS library...])
#
# Declares the component that lives in the current folder:
#   include/<name>/   what others may include
#   *.cpp             its sources
#   tests/*.cpp       its tests, in <name>_tests
#   tests/threads/*.cpp   tests that also run under the thread sanitizer, in <name>_thread_tests
# Files are found by themselves; USES names the components whose headers its own headers need.
function(vesp_component name)
  cmake_parse_arguments(ARG "SHARED" "" "USES;LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)

  if(ARG_SHARED)
    add_library(${name} SHARED ${sources})
  elseif(sources)
    add_library(${name} STATIC ${sources})
  else()
    add_library(${name} INTERFACE)
  endif()

  set(scope PUBLIC)
  if(NOT sources)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} ${CMAKE_CURRENT_SOURCE_DIR}/include)
  target_link_libraries(${name} ${scope} ${ARG_USES} ${ARG_LINKS} Threads::Threads)

  set(used ${name})
  if(name MATCHES "^bl_")
    list(APPEND used vesp_testing)  # a machine, a host and a container around the logics
  endif()
  vesp_tests(${name}_tests "${CMAKE_CURRENT_SOURCE_DIR}/tests" "" ${used})
  vesp_tests(${name}_thread_tests "${CMAKE_CURRENT_SOURCE_DIR}/tests/threads" threads ${used})
endfunction()

# One test program of all sources in a folder; LABEL is given to its tests.
function(vesp_tests name folder label)
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  if(NOT sources)
    return()
  endif()
  include(GoogleTest)
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${folder} ${CMAKE_CURRENT_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${ARGN} GTest::gmock GTest::gtest_main)
  set(properties TIMEOUT 120)
  if(label)
    list(APPEND properties LABELS ${label})
  endif()
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES ${properties})
  if(label)
    if(NOT TARGET ${label}_tests)
      add_custom_target(${label}_tests)
    endif()
    add_dependencies(${label}_tests ${name})
  endif()
endfunction()
