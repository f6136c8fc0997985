#include "host/disk_utilities.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <limits>
#include <new>
#include <string>
#include <string_view>

#include "host/process_utilities.h"
#include "platform/platform.h"
#include "text/system_names.h"
#include "text/text16.h"

namespace {

// Up to the first backslash behind the drive, or behind the server and its share.
std::u16string root_of(std::u16string_view path) {
  const bool names_server = path.starts_with(u"\\\\");
  std::size_t end = path.find(u'\\', names_server ? 2 : 0);
  if (names_server && end != path.npos) end = path.find(u'\\', end + 1);
  return std::u16string(path.substr(0, end == path.npos ? end : end + 1));
}

}  // namespace

i32 NTDiskFreeKB(const VEM_UC* path, u32* kilobytes) try {
  u64 bytes;
  if (!platform::free_disk_space(system_path(root_of(path).c_str()).c_str(), &bytes)) return 0;
  *kilobytes = static_cast<u32>(std::min<u64>(bytes / 1024, std::numeric_limits<u32>::max()));
  return 1;
} catch (const std::bad_alloc&) {
  return 0;
}

i32 NTCheckDirectory(const VEM_UC* path, VEM_UC* copy) try {
  switch (platform::file_kind(system_path(path).c_str())) {
    case platform::FileKind::kNone:
      return 2;
    case platform::FileKind::kOther:
      return 1;
    case platform::FileKind::kDirectory:
      break;
  }
  NTwcscpyLen(copy, path);
  NTSlashToBackslash(copy);
  return 0;
} catch (const std::bad_alloc&) {
  return 2;
}

VEM_UC* NTTempName(VEM_UC* buffer) {
  static std::atomic<u32> count;
  thread_local VEM_UC own_buffer[14];
  char name[14] = "s";
  do {
    // Both numbers to the base of 36: at most 5 digits for the process and 6 for the count.
    char* const end = name + sizeof name - 1;
    char* position = std::to_chars(name + 1, end, platform::process_number(), 36).ptr;
    *position++ = '.';
    position = std::to_chars(position, end, count++, 36).ptr;
    *position = '\0';
  } while (platform::file_kind(name) != platform::FileKind::kNone);
  VEM_UC* const target = buffer != nullptr ? buffer : own_buffer;
  std::copy_n(name, sizeof name, target);
  return target;
}
