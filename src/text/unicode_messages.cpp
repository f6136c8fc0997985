#include "text/unicode_messages.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>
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

std::string first(const char* text, std::size_t length) { return {text, strnlen(text, length)}; }

// One line of a dump: the hexadecimal values, filled up to a column, then the characters.
struct DumpLine {
  std::string values;
  std::string characters;

  void add(const char* format, unsigned value, unsigned first_shown, unsigned last_shown) {
    char hexadecimal[8];
    std::snprintf(hexadecimal, sizeof hexadecimal, format, value);
    values += hexadecimal;
    characters += value >= first_shown && value <= last_shown ? static_cast<char>(value) : '.';
  }

  void send_filled(std::size_t values_width, std::size_t characters_width) {
    values.resize(values_width, ' ');
    characters.resize(characters_width, ' ');
    send(values + '|' + characters + '|');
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
  std::string text = "U16 trace level set to ";
  for (const auto& known : kLevels) {
    if (known.level == level) text += known.name;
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
  const std::string header = "--- Unicode interface [" + first(file, 60) + " line " +
                             std::to_string(line) +
                             "] pid = " + std::to_string(platform::process_number()) + " :";
  const std::size_t limit = end ? kMaxEndedMessage : kMaxMessage;
  std::string message = header + '\n' + first(text, limit - std::min(limit, header.length()));
  if (end) message.append("\n").append(kEndLine);
  send(message);
}

void u16aux_endMessage() { send(kEndLine); }

void u16aux_dumpBytes(const void* bytes, std::size_t count) {
  const u8* next = static_cast<const u8*>(bytes);
  for (; count != 0;) {
    DumpLine line;
    for (int i = 0; i < 16 && count != 0; i++, count--) line.add(" %02x", *next++, 0x21, 0x7E);
    line.send_filled(49, 16);
  }
}

void u16aux_dumpUnits(const VEM_UC* units, std::size_t count) {
  for (; count != 0;) {
    DumpLine line;
    for (int i = 0; i < 8 && count != 0; i++, count--) line.add(" %04x", *units++, 0x20, 0x7F);
    line.send_filled(42, 8);
  }
}

void u16aux_invalidUtf8(VEM_UC* /*output*/, const char* input, std::size_t n, const char* file,
                        int line, const char* function) {
  if (message_level == U16AUX_NONE) return;
  std::u16string before;
  Utf8Form form{};
  i32 character = 0;
  while (before.length() < n) {
    character = decode_utf8([&] { return static_cast<u8>(*input++); }, &form);
    if (character <= 0) break;
    if (character > 0xFFFF) before += high_surrogate(character);
    before += character > 0xFFFF ? low_surrogate(character) : static_cast<VEM_UC>(character);
  }
  std::string body = first(function, 50) + " encountered invalid UTF-8";
  if (character >= 0) {
    body += " (but where?)";
    form.count = 0;
  }
  u16aux_message(body.c_str(), file, line, false);
  dump_before_invalid(form, before.data(), before.length());
}

void report_invalid_read(const char* body, int line, const Utf8Form& form, const VEM_UC* units,
                         std::size_t count) {
  if (message_level < U16AUX_LOW) return;
  u16aux_message(body, "u16_get", line, false);
  dump_before_invalid(form, units, count);
}

void u16aux_outOfMemory(const char* function, const char* file, int line) {
  if (message_level >= U16AUX_LOW) {
    const std::string text = first(function, 64) + " : malloc : Out of memory.";
    write_standard_error(text.data(), text.length());
    u16aux_message(text.c_str(), file, line, true);
  }
  errno = ENOMEM;
}

void u16aux_arrayTooSmall(const char* length_name, const char* function, const char* array,
                          const char* file, int line) {
  if (message_level < U16AUX_LOW) return;
  const std::string text = "Function " + first(function, 64) + " :\nArray " + first(array, 32) +
                           " length " + first(length_name, 32) + " is too small.";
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
  std::string text = "Error in format string at or near '";
  text.append(1, static_cast<char>(offender)).append("':\n");
  while (*format != 0 && text.length() < kLongestBody) text += static_cast<char>(*format++);
  u16aux_message(text.c_str(), file, line, true);
}

const VEM_UC* dbgAlignCheckStringU16(const VEM_UC* text) {
  thread_local bool reporting = false;  // the writer may check texts too
  if (reinterpret_cast<std::uintptr_t>(text) % 2 == 0 || reporting) return text;
  reporting = true;
  const std::string message =
      "dbgAlignCheckStringU16(): ERROR: The following string is unaligned:\n" +
      first(reinterpret_cast<const char*>(text), 80);
  u16aux_message(message.c_str(), "<unknown>", 0, true);
  reporting = false;
  return text;
}
