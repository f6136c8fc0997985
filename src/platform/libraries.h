// libraries.h
// Libraries loaded at run time. Each successful open needs one close.
#pragma once

#include <span>
#include <string>

#include "platform/services.h"
#include "platform/types.h"

namespace platform {

// Null: SYS_MODULE_NOT_FOUND. All its symbols are bound at once, and none is offered to others.
inline void* open_library(const char* name) { return services.open_library(name); }
// Null: SYS_FUNCTION_NOT_FOUND. The address is good until the library is closed.
inline void* library_function(void* library, const char* name) {
  return services.library_function(library, name);
}
// false: SYS_INVALID_HANDLE.
inline bool close_library(void* library) { return services.close_library(library); }
std::string library_path(void* library);  // empty when it cannot be had

// The path of a file in the folder of the library that holds this code. Empty when that is the
// program itself, or when the path is longer than the place.
void write_path_beside(const char* name, std::span<char> path);

// The calling thread's last failure of the three calls above; a success does not clear it.
i32 last_system_error();
const char* last_system_error_text();

}  // namespace platform
