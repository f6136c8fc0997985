#include <dlfcn.h>
#include <link.h>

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

i32 last_system_error() { return last_error; }
std::string last_system_error_text() { return last_error_text; }

}  // namespace platform
