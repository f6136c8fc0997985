#include "base/runtime_calls.h"

#include <clocale>
#include <iterator>
#include <new>
#include <string>

#include "base/time_of_day.h"
#include "platform/files.h"
#include "text/system_names.h"
#include "text/text16.h"
#include "text/utf8_streams.h"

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
  return static_cast<int>(fwriteU16(text, 1, strlenU16(text), stream));
}

i32 RstrSleep(u32 seconds) { return NTSleep(seconds); }

const VEM_UC* RstrSetlocale(i32 category, const VEM_UC* locale) try {
  static constexpr int kCategories[] = {LC_ALL,      LC_COLLATE, LC_CTYPE,
                                        LC_MONETARY, LC_NUMERIC, LC_TIME};
  if (category < 0 || category >= static_cast<i32>(std::size(kCategories))) return nullptr;
  const char* name = std::setlocale(kCategories[category],
                                    locale != nullptr ? system_name(locale).c_str() : nullptr);
  if (name == nullptr) return nullptr;
  thread_local VEM_UC answer[1024];  // a name that lists every category is some 300 units long
  answer[text_from_system(name).copy(answer, std::size(answer) - 1)] = 0;
  return answer;
} catch (const std::bad_alloc&) {
  return nullptr;
}
