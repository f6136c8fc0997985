// icu_libraries.h
// Finds the installed ICU and binds functions of it, with start-up traces. The release is that
// of the headers which the library was built with: the files and all function names carry it.
#pragma once

#include <cstddef>

struct IcuLibRecord {
  const char* version;
  const char* directory;  // of this release, in a folder with several
  const char* common_library;
  const char* data_library;
  const char* collation_library;
};

const char* const* nlsui_getIcuVersionList();  // the releases that can be used, then null
const IcuLibRecord* nlsui_getIcuLibRecord();

// Library handles. A bare name is searched along the system's library path, then `directory` (none
// when empty) is tried, which has a folder for each release. Null when ICU is not there.
void* open_icu_common_library(const char* directory);
void* open_icu_collation_library(const char* directory);

// Looks the functions up in order and stores their addresses; false at the first that is missing.
bool bind_icu_functions(void* library, const char* const* names, std::size_t count,
                        void** addresses);
template <std::size_t count>
bool bind_icu_functions(void* library, const char* const (&names)[count],
                        void* (&addresses)[count]) {
  return bind_icu_functions(library, names, count, addresses);
}
