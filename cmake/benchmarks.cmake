# A benchmark prints its comparisons with another library as lines; `./run bench` runs them all.
file(GLOB bench_sources CONFIGURE_DEPENDS bench/*_bench.cpp)
add_custom_target(benchmarks)
foreach(source ${bench_sources})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} EXCLUDE_FROM_ALL ${source})
  target_link_libraries(${name} PRIVATE zop_rooms benchmark icuuc z)
  add_dependencies(benchmarks ${name})
endforeach()

# By name alone, so that all else is configured and built without them.
target_link_libraries(containers_bench PRIVATE protobuf-lite)
