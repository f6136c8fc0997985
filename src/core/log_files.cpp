#include "core/log_files.h"

#include <cerrno>
#include <ctime>
#include <new>

#include "base/release.h"
#include "base/threads.h"
#include "core/environment_cache.h"
#include "platform/clocks.h"
#include "platform/files.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/system_names.h"

namespace log_files {

bool path_in_trace_directory(Path& path, const VEM_UC* name) {
  const VEM_UC* directory = zop_getenv(u"ZOP_TRACE_DIR");
  const TextView view = text_or_empty(directory);
  const VEM_UC* separator = view.ends_with(u'/') || view.ends_with(u'\\') ? u"" : u"/";
  if (!view.empty() &&
      snprintfU16(path, std::size(path), u"%s%s%s", directory, separator, name) >= 0) {
    return true;
  }
  set_text(path, name);
  return false;
}

i32 size_limit() {
  const i32 limit = zop_getenv_number(u"ZOP_MAX_TRACE", 0);
  return limit != 0 ? limit : kUsualSizeLimit;
}

void set_aside(const std::string& path) {
  if (std::rename(path.c_str(), (path + ".log").c_str()) == 0 || errno == ENOENT) return;
  // Its folder may not be written, and without an end it would fill the disk.
  platform::empty_found_file(path.c_str());
}

void set_aside(const VEM_UC* path) try {
  set_aside(system_path(path));
} catch (const std::bad_alloc&) {  // it grows on until the next try
}

void remove(const VEM_UC* path) try {
  std::remove(system_path(path).c_str());
} catch (const std::bad_alloc&) {  // it stays
}

std::array<VEM_UC, 32> opening_time(i64 second) {
  const std::time_t time = second;
  std::tm local;
  char text[32];
  const bool known = ThrLocaltime(&time, &local) != nullptr &&
                     std::strftime(text, sizeof text, "%Y%m%d %H%M%S %Z", &local) != 0;
  std::array<VEM_UC, 32> result = {};
  std::ranges::copy(std::string_view(known ? text : "00000000 000000"), result.begin());
  return result;
}

void write_header(std::FILE* file, const VEM_UC* kind, i64* last_second) {
  constexpr i32 kProtocolVersion = 3;
  *last_second = platform::wall_clock_seconds();
  fprintfU16(file, u"\n**** %s file opened at %s, VEM-REL %s,%s,%s ZOP-VER %d %s MT-SL\n", kind,
             opening_time(*last_second).data(), kLibraryRelease, u"0", u"46", kProtocolVersion,
             kLibraryBuild);
}

void write_time_line(std::FILE* file, i64* last_second) {
  const std::time_t now = platform::wall_clock_seconds();
  if (now == *last_second) return;
  *last_second = now;
  VEM_UC text[26];
  if (ThrCtime(&now, text) != nullptr) fprintfU16(file, u">TS> %s", text);
}

std::array<VEM_UC, 24> thread_number() {
  std::array<VEM_UC, 24> text = {};
  ThrIdToStr(text.data(), ThrGetCurrentId());
  return text;
}

}  // namespace log_files
