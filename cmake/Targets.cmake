# A library or program is a folder: every .cpp in it belongs to it, so new files need no entry here.
# Headers are included by their path from the top: #include "der/MessageDigest.h".

function(_server_target name)
  cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
  target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR})
  # The last two are false alarms of GCC 12 about joined strings and compared vectors.
  target_compile_options(${name} PRIVATE -Wall -Wextra -Wno-restrict -Wno-stringop-overread)
  target_link_libraries(${name} PUBLIC ${ARG_LINK})
endfunction()

# Other programs get its headers with an installation.
function(server_library name folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp)
  add_library(${name} SHARED ${sources})
  _server_target(${name} ${ARGN})
  install(TARGETS ${name} LIBRARY DESTINATION lib)
  install(DIRECTORY ${CMAKE_SOURCE_DIR}/${folder}/ DESTINATION include/${folder} FILES_MATCHING REGEX "\\.(h|inc)$")
endfunction()

function(server_program name folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp)
  add_executable(${name} ${sources})
  _server_target(${name} ${ARGN})
  install(TARGETS ${name} RUNTIME DESTINATION bin)
endfunction()

# One test program for each folder below tests/, which is the CTest case FOLDER-1. SHARDS: so many cases share its
# tests, because they mostly wait. WINDOWS: it opens some, on a screen that nobody sees.
function(server_test folder)
  cmake_parse_arguments(TEST "WINDOWS" "SHARDS" "" SHARDS 1 ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "/bench_[^/]*$")
  add_executable(test_${folder} ${sources})
  _server_target(test_${folder} ${ARGN})
  target_compile_options(test_${folder} PRIVATE -O0)  # compiling takes longer than running
  target_link_libraries(test_${folder} PRIVATE lab GTest::gtest GTest::gmock GTest::gtest_main)
  if(TEST_WINDOWS)
    set(screen xvfb-run -a)
  endif()
  foreach(shard RANGE 1 ${TEST_SHARDS})
    set(case ${folder}-${shard})
    math(EXPR index "${shard} - 1")
    add_test(NAME ${case} COMMAND ${screen} $<TARGET_FILE:test_${folder}>
             WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
    # With sanitizers: one test lets allocations fail by operators of its own, and what lives as long as the
    # process is no leak.
    set_tests_properties(${case} PROPERTIES TIMEOUT 600 ENVIRONMENT
      "GTEST_TOTAL_SHARDS=${TEST_SHARDS};GTEST_SHARD_INDEX=${index};TZ=Europe/Berlin;\
ASAN_OPTIONS=alloc_dealloc_mismatch=0:allocator_may_return_null=1:detect_leaks=0")
  endforeach()
  # bench_NAME.cpp is a program of its own: built with the tests, run by hand.
  file(GLOB benches CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/bench_*.cpp)
  foreach(bench ${benches})
    get_filename_component(program ${bench} NAME_WE)
    add_executable(${program} ${bench})
    _server_target(${program} ${ARGN})
    target_link_libraries(${program} PRIVATE lab benchmark::benchmark)
  endforeach()
endfunction()
