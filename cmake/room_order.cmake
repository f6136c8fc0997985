# Fails when a room includes a higher one:  cmake -DROOMS=src -P cmake/room_order.cmake
# Tests may use what they like.
cmake_minimum_required(VERSION 3.25)

# Bottom up. DEVELOPING.md tells what lives in each.
set(order platform text formatter base blocks host trace tables compression network security
          codepages codepages/cache codepages/loading codepages/converting
          languages core call groups gateway xml api services)

# The includes that may point upwards, as patterns of "room -> header".
set(exceptions
    " -> trace/"                                 # everything may write to the trace
    "^text -> formatter/formatter_interface.h$"  # what the loaded formatter offers
    "^text -> formatter/format_engine.h$")       # 8-bit text is formatted without loading it
list(JOIN exceptions "|" allowed)

get_filename_component(ROOMS "${ROOMS}" ABSOLUTE)
file(GLOB_RECURSE files RELATIVE ${ROOMS} ${ROOMS}/*.h ${ROOMS}/*.cpp)
list(FILTER files EXCLUDE REGEX "_test\\.cpp$|/test_[^/]*$")
if(NOT files)
  message(FATAL_ERROR "no sources in ${ROOMS}")
endif()

# The room of a file is its folder, or the one above where that has no place in the order.
function(find_room file room height)
  get_filename_component(folder ${file} DIRECTORY)
  list(FIND order "${folder}" place)
  if(place EQUAL -1 AND folder MATCHES "/")
    string(REGEX MATCH "^[^/]+" folder ${folder})
    list(FIND order ${folder} place)
  endif()
  set(${room} ${folder} PARENT_SCOPE)
  set(${height} ${place} PARENT_SCOPE)
endfunction()

foreach(file ${files})
  find_room(${file} room height)
  if(height EQUAL -1)
    message(FATAL_ERROR "the room ${room} has no place in ${CMAKE_CURRENT_LIST_FILE}")
  endif()
  file(STRINGS ${ROOMS}/${file} includes REGEX "^#include \"")
  foreach(include IN LISTS includes)
    string(REGEX REPLACE "^#include \"(\\.\\./)*([^\"]*)\".*" "\\2" header "${include}")
    find_room(${header} other other_height)
    if(other_height GREATER height AND NOT "${room} -> ${header}" MATCHES "${allowed}")
      message(SEND_ERROR "${file} includes ${header} of a higher room")
    endif()
  endforeach()
endforeach()
