#include "base/shared_libraries.h"

#include <algorithm>
#include <array>
#include <new>
#include <string>
#include <string_view>

#include "platform/error_numbers.h"
#include "platform/libraries.h"
#include "platform/lock.h"
#include "text/error_number_texts.h"
#include "text/record_texts.h"
#include "text/system_names.h"
#include "trace/trace.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"dlload";

struct LoadedLibrary {
  void* module;      // null: the slot is free
  VEM_UC name[100];  // for the trace, and cut for it
};

constinit platform::Lock libraries_lock = {};
constinit std::array<LoadedLibrary, 32> libraries GUARDED_BY(libraries_lock) = {};

LoadedLibrary* loaded_library(int handle) REQUIRES(libraries_lock) {
  if (handle < 0 || handle >= std::ssize(libraries)) return nullptr;
  LoadedLibrary& library = libraries[static_cast<std::size_t>(handle)];
  return library.module != nullptr ? &library : nullptr;
}

void trace_path(void* module) try {
  if (const std::string path = platform::library_path(module); !path.empty()) {
    TRACE(2, u"    using \"%s\"\n", text_from_system(path).c_str());
  }
} catch (const std::bad_alloc&) {  // the library is loaded all the same
}

}  // namespace

int DlLoadLib(const VEM_UC* name, int* handle) try {
  platform::LockGuard guard(libraries_lock);
  *handle = -1;
  const auto slot = std::ranges::find(libraries, nullptr, &LoadedLibrary::module);
  if (slot == libraries.end()) {
    TRACE_ERROR(u"DlLoadLib: no free handle (max %d)", static_cast<int>(libraries.size()));
    return DL_NO_FREE_HANDLE;
  }

  void* const module = platform::open_library(system_path(name).c_str());
  if (module == nullptr) {
    const i32 error = platform::last_system_error();
    // Callers rely on: the trace names the calls of Windows, here and in DlLoadFunc.
    TRACE_ERROR(u"DlLoadLib: LoadLibrary(%s) Error %d", name, error);
    DlPrintSysErr(1, static_cast<u32>(error));
    return DL_NOT_FOUND;
  }
  slot->module = module;
  set_text(slot->name, name);
  *handle = static_cast<int>(slot - libraries.begin());
  TRACE(2, u"load shared library (%s), hdl %d\n", name, *handle);
  trace_path(module);
  return DL_OK;
} catch (const std::bad_alloc&) {
  return DL_NOT_FOUND;
}

int DlUnloadLib(int* handle) {
  platform::LockGuard guard(libraries_lock);
  LoadedLibrary* const library = loaded_library(*handle);
  if (library == nullptr) {
    TRACE_ERROR(u"DlUnloadLib: invalid handle (%d)\n", *handle);
    return DL_INVALID;
  }
  if (!platform::close_library(library->module)) {
    const i32 error = platform::last_system_error();
    TRACE_ERROR(u"DlUnloadLib: FreeLibrary(%s) Error %d", library->name, error);
    DlPrintSysErr(1, static_cast<u32>(error));
    return DL_NOT_UNLOADED;
  }
  TRACE(2, u"unload shared library (%s), hdl %d\n", library->name, *handle);
  *library = {};
  *handle = -1;
  return DL_OK;
}

int DlLoadFunc(int handle, const VEM_UC* name, u32 /*unused*/, void** function) try {
  platform::LockGuard guard(libraries_lock);
  const LoadedLibrary* const library = loaded_library(handle);
  if (library == nullptr) {
    TRACE_ERROR(u"DlLoadFunc: invalid handle (%d)", handle);
    return DL_INVALID;
  }
  void* const found = platform::library_function(library->module, system_name(name).c_str());
  if (found == nullptr) {
    const i32 error = platform::last_system_error();
    TRACE(3, u"DlLoadFunc: GetProcAddress(%s) Error %d\n", name, error);
    DlPrintSysErr(3, static_cast<u32>(error));
    return DL_NOT_FOUND;
  }
  *function = found;
  TRACE(3, u"load shared func (%s) from %s\n", name, library->name);
  return DL_OK;
} catch (const std::bad_alloc&) {
  return DL_NOT_FOUND;
}

int DlSetParam(int option, int /*value*/) { return option == 0 ? DL_OK : DL_UNKNOWN_OPTION; }

void DlPrintSysErr(int level, u32 error) try {
  if (DpTraceLevel < std::max(level, 1)) return;
  // The system's own text of the last failure says more than the fixed text of its number.
  const bool is_last = error == static_cast<u32>(platform::last_system_error());
  std::u16string text = is_last ? text_from_system(platform::last_system_error_text()) : u"";
  if (text.empty()) text = NTErrorText(error);
  std::erase_if(text, [](VEM_UC unit) { return unit == u'\r' || unit == u'\n'; });
  TRACE(std::max(level, 1), u"        Error %lu = \"%s\"\n", error, text.c_str());
} catch (const std::bad_alloc&) {  // the line before it has told the number
}

void* NTDLoadFunc(const char* name, const VEM_UC* library, void** function) try {
  *function = nullptr;
  void* const module = platform::open_library(system_path(library).c_str());
  if (module == nullptr) return nullptr;
  *function = platform::library_function(module, name);
  if (*function == nullptr) platform::close_library(module);
  return *function;
} catch (const std::bad_alloc&) {
  return nullptr;
}
