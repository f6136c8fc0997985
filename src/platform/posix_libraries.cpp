#include <dlfcn.h>
#include <link.h>

#include <climits>
#include <cstdio>

#include "platform/error_numbers.h"
#include "platform/libraries.h"
#include "platform/posix_services.h"

namespace platform {
namespace {

constexpr std::size_t kErrorTextSize = 512;

// Plain data: it must outlive every other thread-local object.
thread_local i32 last_error = 0;
thread_local char last_error_text[kErrorTextSize];

void remember_failure(i32 error) {
  const char* text = dlerror();
  last_error = error;
  std::snprintf(last_error_text, sizeof last_error_text, "%s", text != nullptr ? text : "");
}

}  // namespace

void* posix_open_library(const char* name) {
  // The system would take an empty name for the program itself.
  void* library = *name != '\0' ? dlopen(name, RTLD_NOW | RTLD_LOCAL) : nullptr;
  if (library == nullptr) remember_failure(SYS_MODULE_NOT_FOUND);
  return library;
}

void* posix_library_function(void* library, const char* name) {
  void* function = dlsym(library, name);
  if (function == nullptr) remember_failure(SYS_FUNCTION_NOT_FOUND);
  return function;
}

bool posix_close_library(void* library) {
  if (dlclose(library) == 0) return true;
  remember_failure(SYS_INVALID_HANDLE);
  return false;
}

std::string library_path(void* library) {
  link_map* map = nullptr;
  if (dlinfo(library, RTLD_DI_LINKMAP, &map) != 0 || map->l_name == nullptr) return {};
  return map->l_name;
}

void write_path_beside(const char* name, std::span<char> path) {
  path[0] = '\0';
  Dl_info place;
  void* module = nullptr;
  if (dladdr1(reinterpret_cast<void*>(write_path_beside), &place, &module, RTLD_DL_LINKMAP) == 0)
    return;
  const bool in_program = *static_cast<link_map*>(module)->l_name == '\0';
  char folder[2 * PATH_MAX];
  if (in_program || dlinfo(module, RTLD_DI_ORIGIN, folder) != 0) return;
  const int length = std::snprintf(path.data(), path.size(), "%s/%s", folder, name);
  if (static_cast<std::size_t>(length) >= path.size()) path[0] = '\0';
}

i32 last_system_error() { return last_error; }
const char* last_system_error_text() { return last_error_text; }

}  // namespace platform
