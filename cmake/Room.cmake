# What every room of the house is built with: one place for flags, names and test programs.

if(CMAKE_SIZEOF_VOID_P EQUAL 4)
  set(QXHR_I386 ON)
  # Rounds as x86-64 does, and serves old hosts, whose stack is aligned to 4 bytes alone.
  set(i386_options -msse2 -mfpmath=sse -mstackrealign)
endif()

# Newer compilers and other optimisation warn of more, at times wrongly. That is for whoever works on the engine, not
# for who builds it: the presets turn it on.
option(QXHR_WARNINGS_ARE_ERRORS "Stop at warnings of the compilers that were tried" OFF)
set(last_tried_GNU 12)
set(last_tried_Clang 14)
if(QXHR_WARNINGS_ARE_ERRORS AND
    CMAKE_CXX_COMPILER_VERSION VERSION_LESS_EQUAL "${last_tried_${CMAKE_CXX_COMPILER_ID}}.99")
  set(warnings_are_errors -Werror)
endif()

add_library(qxhr_flags INTERFACE)
target_include_directories(qxhr_flags INTERFACE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
# On i386, too, files may lie on large disks and dates after January 2038.
target_compile_definitions(qxhr_flags INTERFACE _FILE_OFFSET_BITS=64 _TIME_BITS=64)
target_compile_options(qxhr_flags INTERFACE
  -Wall -Wextra -Wshadow ${warnings_are_errors} ${i386_options}
  -fvisibility=hidden -fvisibility-inlines-hidden
  -ffp-contract=off                                  # printed bytes depend on every rounding
  $<$<CXX_COMPILER_ID:GNU>:-fno-gnu-unique>          # else dlclose leaves a module loaded
  -Wno-psabi)                                        # vector types stay inside a library
target_link_options(qxhr_flags INTERFACE -Wl,--no-undefined-version)
find_package(Threads REQUIRED)
target_link_libraries(qxhr_flags INTERFACE Threads::Threads ${CMAKE_DL_LIBS})

# qxhr_room(name LINK libs...): all .cpp of this folder in a static library `name`; all *_test.cpp in one
# test program `name_test`; every *_fuzz.cpp, with QXHR_FUZZ, in a fuzz target of its own.
function(qxhr_room name)
  cmake_parse_arguments(ROOM "" "" "LINK;EXCLUDE;TEST_LINK" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  file(GLOB fuzzers CONFIGURE_DEPENDS *_fuzz.cpp)
  list(REMOVE_ITEM sources ${tests} ${fuzzers})
  foreach(file ${ROOM_EXCLUDE})
    list(REMOVE_ITEM sources ${CMAKE_CURRENT_SOURCE_DIR}/${file})
  endforeach()
  if(sources)
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC qxhr_flags ${ROOM_LINK})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE qxhr_flags ${ROOM_LINK})
  endif()
  if(tests AND BUILD_TESTING AND NOT QXHR_FUZZ)
    qxhr_test(${name}_test ${tests} LINK ${name} ${ROOM_TEST_LINK})
  endif()
  if(QXHR_FUZZ)
    foreach(file ${fuzzers})
      get_filename_component(target ${file} NAME_WE)
      add_executable(${target} ${file})
      target_link_libraries(${target} PRIVATE ${name} ${ROOM_TEST_LINK})
      target_link_options(${target} PRIVATE -fsanitize=fuzzer)
    endforeach()
  endif()
endfunction()

# A GoogleTest program, known to ctest as one test; on i386 it runs under qemu (see CMakePresets.json). A long
# one says in how many SHARDS, which may run side by side.
function(qxhr_test name)
  cmake_parse_arguments(TEST "" "SHARDS" "LINK" ${ARGN})
  add_executable(${name} ${TEST_UNPARSED_ARGUMENTS})
  target_link_libraries(${name} PRIVATE qxhr_flags ${TEST_LINK} GTest::gtest_main GTest::gmock)
  target_compile_definitions(${name} PRIVATE QXHR_LIB_DIR="${CMAKE_LIBRARY_OUTPUT_DIRECTORY}")
  if(NOT TEST_SHARDS)
    set(TEST_SHARDS 1)
  endif()
  foreach(shard RANGE 1 ${TEST_SHARDS})
    set(test ${name})
    if(TEST_SHARDS GREATER 1)
      string(APPEND test _${shard})
    endif()
    math(EXPR index "${shard} - 1")
    add_test(NAME ${test} COMMAND ${name})
    set_tests_properties(${test} PROPERTIES TIMEOUT 1200
      ENVIRONMENT "GTEST_TOTAL_SHARDS=${TEST_SHARDS};GTEST_SHARD_INDEX=${index}")
  endforeach()
endfunction()

# A shared library with exactly the file name `file`.so.
function(qxhr_shared target file)
  cmake_parse_arguments(SO "" "" "SOURCES;LINK" ${ARGN})
  add_library(${target} SHARED ${SO_SOURCES})
  set_target_properties(${target} PROPERTIES PREFIX "" OUTPUT_NAME ${file})
  target_link_libraries(${target} PRIVATE ${SO_LINK})
  target_link_options(${target} PRIVATE -Wl,--exclude-libs,ALL)
endfunction()
