# Fails when a room includes a higher one:  cmake -DROOMS=src -P cmake/room_order.cmake
# Tests may use what they like.
cmake_minimum_required(VERSION 3.25)

# Bottom up. The README's map tells what lives in each.
set(order platform text formatter base blocks host trace tables compression network security
          codepages languages core call groups gateway xml api services)

# The includes that may point upwards, as patterns of "room -> header".
set(exceptions
    " -> trace/"                                 # everything may write to the trace
    "^text -> formatter/formatter_interface.h$"  # what the loaded formatter offers
    "^text -> formatter/format_engine.h$")       # 8-bit text is formatted without loading it
list(JOIN exceptions "|" allowed)

get_filename_component(ROOMS "${ROOMS}" ABSOLUTE)
file(GLOB_RECURSE files RELATIVE ${ROOMS} ${ROOMS}/*.h ${ROOMS}/*.cpp)
list(FILTER files EXCLUDE REGEX "_test\\.cpp$")
if(NOT files)
  message(FATAL_ERROR "no sources in ${ROOMS}")
endif()

foreach(file ${files})
  string(REGEX MATCH "^[^/]+" room ${file})
  list(FIND order ${room} height)
  if(height EQUAL -1)
    message(FATAL_ERROR "the room ${room} has no place in ${CMAKE_CURRENT_LIST_FILE}")
  endif()
  file(STRINGS ${ROOMS}/${file} includes REGEX "^#include \"")
  foreach(include IN LISTS includes)
    string(REGEX REPLACE "^#include \"(\\.\\./)*([^\"]*)\".*" "\\2" header "${include}")
    string(REGEX MATCH "^[^/]+" other ${header})
    list(FIND order ${other} other_height)
    if(other_height GREATER height AND NOT "${room} -> ${header}" MATCHES "${allowed}")
      message(SEND_ERROR "${file} includes ${header} of a higher room")
    endif()
  endforeach()
endforeach()
