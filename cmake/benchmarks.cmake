# A benchmark prints its comparisons with another library as lines; `./run bench` runs them all.
file(GLOB bench_sources CONFIGURE_DEPENDS bench/*_bench.cpp)
add_custom_target(benchmarks)
foreach(source ${bench_sources})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} EXCLUDE_FROM_ALL ${source})
  target_link_libraries(${name} PRIVATE zop_rooms benchmark icuuc z)
  add_dependencies(benchmarks ${name})
endforeach()

target_link_libraries(protected_calls_bench PRIVATE stand_ins)

# By name alone, so that all else is configured and built without them.
target_link_libraries(containers_bench PRIVATE protobuf-lite)
target_link_libraries(xml_bench PRIVATE expat)

set(schemas ${PROJECT_SOURCE_DIR}/bench)
set(generated ${PROJECT_BINARY_DIR}/generated)
add_custom_command(
  OUTPUT ${generated}/calls.pb.cc ${generated}/calls.capnp.c++
  COMMAND ${CMAKE_COMMAND} -E make_directory ${generated}
  COMMAND protoc -I${schemas} --cpp_out=${generated} ${schemas}/calls.proto
  COMMAND capnp compile -oc++:${generated} --src-prefix=${schemas} ${schemas}/calls.capnp
  DEPENDS ${schemas}/calls.proto ${schemas}/calls.capnp)
target_sources(calls_bench PRIVATE ${generated}/calls.pb.cc ${generated}/calls.capnp.c++)
target_include_directories(calls_bench SYSTEM PRIVATE ${generated})
target_link_libraries(calls_bench PRIVATE protobuf-lite capnp kj)

add_custom_command(
  OUTPUT ${generated}/remote_calls.pb.cc ${generated}/remote_calls.grpc.pb.cc
  COMMAND ${CMAKE_COMMAND} -E make_directory ${generated}
  COMMAND protoc -I${schemas} --cpp_out=${generated} --grpc_out=${generated}
          --plugin=protoc-gen-grpc=/usr/bin/grpc_cpp_plugin ${schemas}/remote_calls.proto
  DEPENDS ${schemas}/remote_calls.proto)
target_sources(remote_calls_bench PRIVATE ${generated}/remote_calls.pb.cc
                                          ${generated}/remote_calls.grpc.pb.cc)
target_include_directories(remote_calls_bench SYSTEM PRIVATE ${generated})
target_link_libraries(remote_calls_bench PRIVATE stand_ins grpc++ grpc gpr absl_synchronization
                                                 protobuf nng)
