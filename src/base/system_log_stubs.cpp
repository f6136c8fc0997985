#include "base/system_log_stubs.h"

#include <algorithm>
#include <clocale>
#include <iterator>
#include <string>
#include <string_view>

#include "base/continuous_local_time.h"
#include "base/formatted_text.h"
#include "base/system_names.h"
#include "base/time_of_day.h"
#include "base/utf8_streams.h"
#include "platform/platform.h"

namespace {

constexpr int kCategories[] = {LC_ALL, LC_COLLATE, LC_CTYPE, LC_MONETARY, LC_NUMERIC, LC_TIME};

constexpr std::size_t kModuleName = 8;
thread_local constinit VEM_UC module_name[kModuleName + 1] = {};

void skip(std::u16string_view prefix, std::u16string_view* text) {
  if (text->starts_with(prefix)) text->remove_prefix(prefix.size());
}

}  // namespace

void RslgTimeStamp(VEM_UC* stamp) {
  const std::time_t now = platform::wall_clock_seconds();
  std::tm local = {};
  localtime_r_cont(&now, &local);
  VEM_UC digits[17];
  snprintfTruncU16(digits, std::size(digits), u"%04d%02d%02d%02d%02d%02d00", local.tm_year + 1900,
                   local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
  std::copy_n(digits, 16, stamp);
}

const VEM_UC* RslgModuleName(const VEM_UC* identification) {
  std::u16string_view name(identification);
  for (const VEM_UC* prefix : {u"@(#)", u" ", u"$Id:", u" "}) skip(prefix, &name);
  if (name.starts_with(u'/')) name.remove_prefix(name.rfind(u'/') + 1);
  const std::size_t length = std::min(name.find_first_of(u". #\t"), name.size());
  if (length >= kModuleName) return name.data();
  std::fill_n(module_name, kModuleName, u' ');
  name.copy(module_name, length);
  return module_name;
}

int RstrWrite(int descriptor, const void* buffer, u32 count) {
  return static_cast<int>(platform::write_descriptor(descriptor, buffer, count));
}
int RstrWriteU16(int descriptor, const VEM_UC* buffer, u32 count) {
  return static_cast<int>(platform::write_descriptor(descriptor, buffer, count * sizeof *buffer));
}
int RstrRead(int descriptor, void* buffer, u32 count) {
  return static_cast<int>(platform::read_descriptor(descriptor, buffer, count));
}
int RstrReadU16(int descriptor, VEM_UC* buffer, u32 count) {
  return static_cast<int>(platform::read_descriptor(descriptor, buffer, count * sizeof *buffer));
}

u32 RstrFread(void* buffer, u32 size, u32 count, std::FILE* stream) {
  return static_cast<u32>(std::fread(buffer, size, count, stream));
}
u32 RstrFwrite(const void* buffer, u32 size, u32 count, std::FILE* stream) {
  return static_cast<u32>(std::fwrite(buffer, size, count, stream));
}

int RstrPutNewline(std::FILE* stream, u8 flush) {
  const int result = fputcU16(u'\n', stream);
  if (flush != 0) std::fflush(stream);
  return result;
}

int RstrPutsU16(const VEM_UC* text, std::FILE* stream) {
  return static_cast<int>(fwriteU16(text, 1, std::u16string_view(text).size(), stream));
}

i32 RstrSleep(u32 seconds) { return NTSleep(seconds); }

const VEM_UC* RstrSetlocale(i32 category, const VEM_UC* locale) {
  thread_local std::u16string answer;
  if (category < 0 || category >= static_cast<i32>(std::size(kCategories))) return nullptr;
  const char* name = std::setlocale(kCategories[category],
                                    locale != nullptr ? system_name(locale).c_str() : nullptr);
  if (name == nullptr) return nullptr;
  answer = text_from_system(name);
  return answer.c_str();
}
