#include "text/unicode_messages.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "platform/platform.h"
#include "text/text16.h"

namespace {

constexpr char kEndLine[] = "--- Unicode interface ------ End of message ------";
constexpr std::size_t kMaxMessage = 316;       // header and body
constexpr std::size_t kMaxEndedMessage = 264;  // the same when the end line follows
constexpr std::size_t kMostUnitsShown = 80;

const struct {
  const char* name;
  int level;
} kLevels[] = {
    {"none", U16AUX_NONE}, {"low", U16AUX_LOW}, {"medium", U16AUX_MEDIUM}, {"high", U16AUX_HIGH}};

int write_standard_error(const char* text, std::size_t length) {
  std::fwrite(text, 1, length, stderr);
  return std::fputc('\n', stderr);
}

std::atomic<int> message_level = U16AUX_MEDIUM;
std::atomic<UnicodeMessageWriter> message_writer = write_standard_error;

class ErrnoKeeper {
 public:
  ErrnoKeeper() = default;
  ~ErrnoKeeper() { errno = errno_; }
  ErrnoKeeper(const ErrnoKeeper&) = delete;
  ErrnoKeeper& operator=(const ErrnoKeeper&) = delete;

 private:
  const int errno_ = errno;
};

void send(std::string_view text) {
  ErrnoKeeper keeper;
  message_writer.load()(text.data(), text.length());
}

// A message in the making; what does not fit is cut.
class Text {
 public:
  [[gnu::format(printf, 2, 3)]] Text& add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text_ + length_, sizeof text_ - length_, format, arguments);
    va_end(arguments);
    length_ += std::strlen(text_ + length_);
    return *this;
  }
  const char* c_str() const { return text_; }
  std::size_t length() const { return length_; }

 private:
  char text_[kMaxMessage + sizeof kEndLine] = {};
  std::size_t length_ = 0;
};

// One line of a dump: the hexadecimal values, filled up to a column, then the characters.
struct DumpLine {
  Text values;
  Text characters;

  void add(int digits, unsigned value, unsigned first_shown, unsigned last_shown) {
    values.add(" %0*x", digits, value);
    characters.add("%c", value >= first_shown && value <= last_shown ? value : '.');
  }

  void send_filled(int values_width, int characters_width) const {
    Text line;
    line.add("%-*s|%-*s|", values_width, values.c_str(), characters_width, characters.c_str());
    send(line.c_str());
  }
};

void dump_before_invalid(const Utf8Form& form, const VEM_UC* units, std::size_t count) {
  u16aux_dumpBytes(form.bytes, form.count);
  if (units != nullptr) {
    const std::size_t shown = std::min(count, kMostUnitsShown);
    send("Characters previously read:");
    u16aux_dumpUnits(units + count - shown, shown);
  }
  u16aux_endMessage();
}

}  // namespace

void u16aux_setLevel(UnicodeMessageWriter writer, int level) {
  const int old_level = message_level.exchange(level);
  if (writer != nullptr) message_writer = writer;
  if (old_level <= U16AUX_MEDIUM && level < U16AUX_LOW) return;
  Text text;
  text.add("U16 trace level set to ");
  for (const auto& known : kLevels) {
    if (known.level == level) text.add("%s", known.name);
  }
  u16aux_message(text.c_str(), "u16_aux", 111, true);
}

int unicode_message_level() { return message_level; }
void silence_unicode_messages() { message_level = U16AUX_NONE; }

int unicode_level_named(const char* name, int otherwise) {
  for (const auto& known : kLevels) {
    if (std::strcmp(name, known.name) == 0) return known.level;
  }
  return otherwise;
}

void u16aux_message(const char* text, const char* file, int line, bool end) {
  Text message;
  message.add("--- Unicode interface [%.60s line %d] pid = %u :", file, line,
              platform::process_number());
  const std::size_t room = (end ? kMaxEndedMessage : kMaxMessage) - message.length();
  message.add("\n%.*s", static_cast<int>(room), text);
  if (end) message.add("\n%s", kEndLine);
  send(message.c_str());
}

void u16aux_endMessage() { send(kEndLine); }

void u16aux_dumpBytes(const void* bytes, std::size_t count) {
  const u8* next = static_cast<const u8*>(bytes);
  for (; count != 0;) {
    DumpLine line;
    for (int i = 0; i < 16 && count != 0; i++, count--) line.add(2, *next++, 0x21, 0x7E);
    line.send_filled(49, 16);
  }
}

void u16aux_dumpUnits(const VEM_UC* units, std::size_t count) {
  for (; count != 0;) {
    DumpLine line;
    for (int i = 0; i < 8 && count != 0; i++, count--) line.add(4, *units++, 0x20, 0x7F);
    line.send_filled(42, 8);
  }
}

void u16aux_invalidUtf8(VEM_UC* /*output*/, const char* input, std::size_t n, const char* file,
                        int line, const char* function) {
  if (message_level == U16AUX_NONE) return;
  VEM_UC last[kMostUnitsShown];  // of the units before the invalid form, in a ring
  std::size_t count = 0;
  const auto keep = [&](VEM_UC unit) { last[count++ % kMostUnitsShown] = unit; };
  Utf8Form form{};
  i32 character = 0;
  while (count < n) {
    character = decode_utf8([&] { return static_cast<u8>(*input++); }, &form);
    if (character <= 0) break;
    if (character > 0xFFFF) keep(high_surrogate(character));
    keep(character > 0xFFFF ? low_surrogate(character) : static_cast<VEM_UC>(character));
  }
  if (count > kMostUnitsShown) std::rotate(last, last + count % kMostUnitsShown, std::end(last));
  Text body;
  body.add("%.50s encountered invalid UTF-8", function);
  if (character >= 0) {
    body.add(" (but where?)");
    form.count = 0;
  }
  u16aux_message(body.c_str(), file, line, false);
  dump_before_invalid(form, last, std::min(count, kMostUnitsShown));
}

void report_invalid_read(const char* body, int line, const Utf8Form& form, const VEM_UC* units,
                         std::size_t count) {
  if (message_level < U16AUX_LOW) return;
  u16aux_message(body, "u16_get", line, false);
  dump_before_invalid(form, units, count);
}

void u16aux_outOfMemory(const char* function, const char* file, int line) {
  if (message_level >= U16AUX_LOW) {
    Text text;
    text.add("%.64s : malloc : Out of memory.", function);
    write_standard_error(text.c_str(), text.length());
    u16aux_message(text.c_str(), file, line, true);
  }
  errno = ENOMEM;
}

void u16aux_arrayTooSmall(const char* length_name, const char* function, const char* array,
                          const char* file, int line) {
  if (message_level < U16AUX_LOW) return;
  Text text;
  text.add("Function %.64s :\nArray %.32s length %.32s is too small.", function, array,
           length_name);
  u16aux_message(text.c_str(), file, line, true);
}

void u16aux_fileTrace(const char* path, int file_number, const char* function, const char* file,
                      int line) {
  constexpr std::size_t kLongestPath = 80;
  const std::size_t length = std::strlen(path);
  const bool cut = length > kLongestPath;
  char text[128];
  std::snprintf(text, sizeof text, "%.10s \"%s%s\" (fileno 0x%x)", function, cut ? "..." : "",
                cut ? path + length - kLongestPath : path, static_cast<unsigned>(file_number));
  u16aux_message(text, file, line, true);
}

void u16aux_internalError(const char* file, int line) {
  if (message_level >= U16AUX_LOW) u16aux_message("Internal error", file, line, true);
}

void u16aux_formatError(const VEM_UC* format, VEM_UC offender, const char* file, int line) {
  constexpr std::size_t kLongestBody = 127;
  if (message_level < U16AUX_MEDIUM) return;
  Text text;
  text.add("Error in format string at or near '%c':\n", offender);
  while (*format != 0 && text.length() < kLongestBody) text.add("%c", *format++);
  u16aux_message(text.c_str(), file, line, true);
}

const VEM_UC* dbgAlignCheckStringU16(const VEM_UC* text) {
  thread_local bool reporting = false;  // the writer may check texts too
  if (reinterpret_cast<std::uintptr_t>(text) % 2 == 0 || reporting) return text;
  reporting = true;
  Text message;
  message.add("dbgAlignCheckStringU16(): ERROR: The following string is unaligned:\n%.80s",
              reinterpret_cast<const char*>(text));
  u16aux_message(message.c_str(), "<unknown>", 0, true);
  reporting = false;
  return text;
}
