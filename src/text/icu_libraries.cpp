#include "text/icu_libraries.h"

#include <unicode/uvernum.h>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <new>

#include "platform/platform.h"
#include "text/unicode_startup.h"

namespace {

constexpr char kStartupModule[] = "nlsui_icu";
constexpr IcuLibRecord kIcu = {
    U_ICU_VERSION_SHORT, U_ICU_VERSION_SHORT, "libicuuc.so." U_ICU_VERSION_SHORT,
    "libicudata.so." U_ICU_VERSION_SHORT, "libicui18n.so." U_ICU_VERSION_SHORT};
constexpr char kSearchVariable[] = "LD_LIBRARY_PATH";  // what the system's search can be led by

void* open_by_name(const char* library) {
  const int stem = static_cast<int>(std::strcspn(library, "."));
  STARTUP_TRACE_PARAGRAPH(STARTUP_MEDIUM, "Search for %.*s in environment path %s", stem, library,
                          kSearchVariable);
  const char* path = platform::environment(kSearchVariable);
  STARTUP_TRACE(STARTUP_HIGH, "%s is set to %s ", kSearchVariable,
                path != nullptr ? path : "<not set>");
  return nlsui_dlopen(library, "ICU");
}

bool is_there(const char* directory) try {
  std::error_code error;
  return std::filesystem::exists(directory, error);
} catch (const std::bad_alloc&) {
  return false;
}

}  // namespace

const char* const* nlsui_getIcuVersionList() {
  static constexpr const char* kVersions[] = {kIcu.version, nullptr};
  return kVersions;
}

const IcuLibRecord* nlsui_getIcuLibRecord() { return &kIcu; }

void* open_icu_common_library(const char* directory) {
  STARTUP_TRACE(STARTUP_HIGH, "Program is compiled with ICU version %s", kIcu.version);
  STARTUP_TRACE(STARTUP_HIGH, "Found compatible version: %s %s %s %s", kIcu.version,
                kIcu.common_library, kIcu.data_library, kIcu.collation_library);
  if (void* library = open_by_name(kIcu.common_library)) {
    STARTUP_TRACE(STARTUP_MEDIUM, "Loaded ICU common lib: %s", kIcu.common_library);
    return library;
  }
  if (is_there(directory) && platform::environment("NO_VEM_ICU_PATH") == nullptr) {
    STARTUP_TRACE_PARAGRAPH(STARTUP_MEDIUM, "Search for libicuuc in %s", directory);
    char folder[MAX_PATH_LN];
    char path[MAX_PATH_LN];
    nlsui_joinPath(directory, kIcu.directory, folder);
    // The common library needs the data library beside it. Some systems look for it in PATH;
    // others look nowhere else when it is loaded already.
    nlsui_setPath(folder);
    nlsui_joinPath(folder, kIcu.data_library, path);
    nlsui_dlopen(path, "ICU");
    nlsui_joinPath(folder, kIcu.common_library, path);
    void* library = nlsui_dlopen(path, "ICU");
    nlsui_resetPath();
    if (library != nullptr) {
      STARTUP_TRACE(STARTUP_MEDIUM, "Loaded ICU common lib: %s", path);
      return library;
    }
  }
  STARTUP_TRACE(STARTUP_LOW,
                "Could not open the ICU common library.\n"
                "   The following files must be in the path described by\n"
                "   the environment variable \"%s\":\n"
                "   %s, %s, %s",
                kSearchVariable, kIcu.common_library, kIcu.data_library, kIcu.collation_library);
  STARTUP_TRACE(STARTUP_LOW, "%s", platform::last_system_error_text());
  return nullptr;
}

void* open_icu_collation_library(const char* directory) {
  if (void* library = open_by_name(kIcu.collation_library)) {
    STARTUP_TRACE(STARTUP_MEDIUM, "Loaded ICU i18n lib: %s from environment path",
                  kIcu.collation_library);
    return library;
  }
  if (is_there(directory)) {
    STARTUP_TRACE_PARAGRAPH(STARTUP_MEDIUM, "Search for libicui18n in %s", directory);
    char path[MAX_PATH_LN];
    nlsui_joinPath(directory, kIcu.directory, path);
    nlsui_joinPath(path, kIcu.collation_library, path);
    if (void* library = nlsui_dlopen(path, "ICU")) {
      STARTUP_TRACE(STARTUP_MEDIUM, "Loaded ICU i18n lib: %s", path);
      return library;
    }
  }
  STARTUP_TRACE(STARTUP_LOW, "Could not open the ICU i18n library");
  STARTUP_TRACE(STARTUP_LOW, "%s", platform::last_system_error_text());
  return nullptr;
}

bool bind_icu_functions(void* library, const char* const* names, std::size_t count,
                        void** addresses) {
  for (std::size_t i = 0; i < count; i++) {
    char name[96];
    std::snprintf(name, sizeof name, "%s_%s", names[i], kIcu.version);
    addresses[i] = nlsui_dlsym(library, name, nullptr);
    if (addresses[i] == nullptr) {
      STARTUP_TRACE(STARTUP_LOW, "symbol load \"%s\" failed", name);
      STARTUP_TRACE(STARTUP_LOW, "Last error number: %d ", platform::last_system_error());
      return false;
    }
  }
  return true;
}
