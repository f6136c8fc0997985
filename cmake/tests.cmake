# Each room's tests stand beside its code and form one program; every test runs in a process of
# its own, since much of the library's state lives as long as its process.
enable_testing()
find_package(GTest REQUIRED)
include(GoogleTest)

# Every test program gives each of its tests a process, and can let its memory run out:
# src/platform/failing_allocations.h.
add_library(test_program OBJECT tests/main.cpp tests/failing_allocations.cpp)
target_include_directories(test_program PRIVATE include src)
target_link_libraries(test_program PRIVATE GTest::gtest)

# Compiling the tests is most of a build's time. They are not optimised, which the product that they
# call is. Unless a compiler cache does better, they read the test library's headers once, and are
# compiled ten files at a time, in a third of the time: so each file has a namespace of its own.
add_library(test_headers OBJECT EXCLUDE_FROM_ALL cmake/empty.cpp)
target_link_libraries(test_headers PRIVATE zop_rooms GTest::gtest GTest::gmock)
target_compile_options(test_headers PRIVATE -O0 -g1 -fPIC)
target_precompile_headers(test_headers PRIVATE <gmock/gmock.h> <gtest/gtest.h>)

set(most_seconds 300)  # for one test
if(ZOP_SANITIZE)
  set(most_seconds 900)
endif()
set(test_folders ${PROJECT_SOURCE_DIR}/tests)
file(GLOB rooms ${PROJECT_SOURCE_DIR}/src/*)
list(APPEND test_folders ${rooms})
foreach(folder ${test_folders})
  file(GLOB_RECURSE test_sources CONFIGURE_DEPENDS ${folder}/*_test.cpp)
  if(test_sources)
    get_filename_component(room ${folder} NAME)
    set(program ${room}_tests)
    add_executable(${program} ${test_sources})
    set_target_properties(${program} PROPERTIES ENABLE_EXPORTS ON)  # call stacks name its functions
    target_link_libraries(${program} PRIVATE zop_rooms test_program stand_ins
                                             GTest::gtest GTest::gmock)
    target_compile_options(${program} PRIVATE -O0 -g1 -fPIC)
    if(NOT CMAKE_CXX_COMPILER_LAUNCHER)
      target_precompile_headers(${program} REUSE_FROM test_headers)
      set_target_properties(${program} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 10)
    endif()
    gtest_discover_tests(${program} TEST_PREFIX "${room}: " DISCOVERY_TIMEOUT 60
                         PROPERTIES TIMEOUT ${most_seconds})
  endif()
endforeach()
set_source_files_properties(${PROJECT_SOURCE_DIR}/tests/exports_test.cpp PROPERTIES
                            COMPILE_DEFINITIONS ZOP_SOURCE_DIR="${PROJECT_SOURCE_DIR}")
set_source_files_properties(${PROJECT_SOURCE_DIR}/src/services/metadata/structure_header_test.cpp
                            PROPERTIES COMPILE_DEFINITIONS
                            "C_COMPILER=\"${CMAKE_C_COMPILER}\";HEADERS=\"${PROJECT_SOURCE_DIR}/include\"")
target_link_libraries(compression_tests PRIVATE z)  # a second opinion on the format
add_dependencies(tests_tests zop)  # they look at its exports
target_link_libraries(codepages_tests PRIVATE icuuc)  # as a second opinion on every page

# Under a name of its own, so that only the tests that ask for it find it.
add_library(stand_in_fast_driver MODULE stand_in/fast_driver.c)
add_dependencies(api_tests stand_in_fast_driver)
add_executable(stand_in_front_end stand_in/front_end.cpp)
target_link_libraries(stand_in_front_end PRIVATE zop_rooms)
add_dependencies(api_tests stand_in_front_end)
add_dependencies(services_tests stand_in_front_end)

# A GSS-API library that does what a test tells it, in its three forms.
foreach(name test_mechanism test_mechanism_v1 test_mechanism_adapter)
  add_library(${name} MODULE stand_in/test_mechanism.cpp)
  target_include_directories(${name} PRIVATE . src)
  add_dependencies(stand_ins ${name})
endforeach()
target_compile_definitions(test_mechanism_v1 PRIVATE AS_VERSION_1)
target_compile_definitions(test_mechanism_adapter PRIVATE AS_ADAPTER)

add_test(NAME "rooms: includes point one way"
         COMMAND ${CMAKE_COMMAND} -DROOMS=${PROJECT_SOURCE_DIR}/src
                 -P ${PROJECT_SOURCE_DIR}/cmake/room_order.cmake)
add_test(NAME "headers: the table of the environment is complete"
         COMMAND ${PROJECT_SOURCE_DIR}/tests/environment_table.sh)

# Programs need not be as new as the library, nor include more than the header of their task.
file(GLOB public_headers CONFIGURE_DEPENDS include/zop/*.h)
foreach(standard c11 c++11 c++17 c++20)
  string(REGEX REPLACE "[0-9]+" "" language ${standard})
  add_test(NAME "headers: each compiles alone as ${standard}"
           COMMAND ${CMAKE_C_COMPILER} -x ${language} -std=${standard} -fsyntax-only -Wall -Wextra
                   -pedantic -Werror -I${PROJECT_SOURCE_DIR}/include ${public_headers})
endforeach()

# Programs a user would start from: they check themselves.
foreach(name tables c_program)
  add_test(NAME "example: ${name}" COMMAND ${name})
endforeach()
# A sanitizer of the program alone stands between the library and the system's loader.
if(NOT ZOP_SANITIZE)
  foreach(sanitizer address thread)
    set(name flight_client_with_${sanitizer}_sanitizer)
    add_executable(${name} examples/flight_client.c)
    target_compile_options(${name} PRIVATE -fsanitize=${sanitizer})
    target_link_options(${name} PRIVATE -fsanitize=${sanitizer})
    target_link_libraries(${name} PRIVATE zop)
    add_test(NAME "example: ${name}" COMMAND ${name} localhost 1)
    set_tests_properties("example: ${name}" PROPERTIES PASS_REGULAR_EXPRESSION "refused")
  endforeach()
endif()
add_test(NAME "example: demo"
         COMMAND ${PROJECT_SOURCE_DIR}/examples/demo.sh $<TARGET_FILE_DIR:flight_client>)
set_tests_properties("example: demo" PROPERTIES TIMEOUT 120 FAIL_REGULAR_EXPRESSION "Sanitizer"
                     PASS_REGULAR_EXPRESSION "seats: 1\n.*booking 1001.*SOLD_OUT.*HND, free seats: 0")

if(NOT ZOP_SANITIZE)  # which a program outside this build would have to know of
  add_test(NAME "example: those of the README and the headers, with an installed copy"
           COMMAND ${PROJECT_SOURCE_DIR}/tests/installed_copy.sh ${PROJECT_BINARY_DIR} $<CONFIG>
                   $<TARGET_FILE_DIR:flight_client> ${CMAKE_C_COMPILER})
endif()

add_test(NAME "build: another project can add this one"
         COMMAND ${CMAKE_COMMAND} --fresh -G ${CMAKE_GENERATOR}
                 -DCMAKE_C_COMPILER=${CMAKE_C_COMPILER} -DCMAKE_CXX_COMPILER=${CMAKE_CXX_COMPILER}
                 -S ${PROJECT_SOURCE_DIR}/tests/parent_project
                 -B ${PROJECT_BINARY_DIR}/parent_project)

# Readers of outside bytes are driven by fuzzers (NAME_fuzz.cpp with LLVMFuzzerTestOneInput). Here
# each runs over its seed corpus tests/corpus/NAME and changed copies of it for a few seconds.
file(GLOB_RECURSE fuzz_sources CONFIGURE_DEPENDS src/*_fuzz.cpp)
foreach(source ${fuzz_sources})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} ${source})
  if(ZOP_SANITIZE MATCHES fuzzer)  # `./run fuzz`: guided by coverage
    target_link_options(${name} PRIVATE -fsanitize=fuzzer)
  else()
    target_sources(${name} PRIVATE tests/fuzz_driver.cpp)
  endif()
  target_link_libraries(${name} PRIVATE zop_rooms stand_ins)
  add_test(NAME "fuzz: ${name}" COMMAND ${name} ${PROJECT_SOURCE_DIR}/tests/corpus/${name} 3)
endforeach()
