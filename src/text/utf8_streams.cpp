#include "text/utf8_streams.h"

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "platform/error_numbers.h"
#include "text/text16.h"
#include "text/unicode_messages.h"

namespace {

constexpr std::size_t kChunk = 512;  // units that are encoded and written at a time

// How a reader's report names it.
struct Reader {
  const char* name;
  int line;
  bool tells_file_number;
};
constexpr Reader kFgetc = {"fgetcU16", 182, true};
constexpr Reader kFgets = {"fgetsU16", 233, true};
constexpr Reader kGets = {"getsU16", 352, false};
constexpr Reader kFread = {"freadU16", 456, true};

void report(const Reader& reader, std::FILE* stream, const Utf8Form& form, const VEM_UC* units,
            std::size_t count) {
  char number[32] = "";
  if (reader.tells_file_number) {
    std::snprintf(number, sizeof number, " (fileno 0x%x)", static_cast<unsigned>(fileno(stream)));
  }
  char body[96];
  std::snprintf(body, sizeof body, "Invalid UTF-8 encountered by %s%s", reader.name, number);
  report_invalid_read(body, reader.line, form, units, count);
}

// As decode_utf8. Errno 42 tells invalid input, and only that: the end clears an old one.
i32 read_character(std::FILE* stream, Utf8Form* form) {
  const i32 character = decode_utf8([&] { return std::getc(stream); }, form);
  if (character == kUtf8Invalid) errno = RT_EILSEQ;
  if (character == kUtf8End && errno == RT_EILSEQ) errno = 0;
  return character;
}

// Lines written with CR LF end in LF alone here.
i32 join_line_end(i32 character, std::FILE* stream) {
  if (character != '\r') return character;
  const int next = std::getc(stream);
  if (next != '\n') std::ungetc(next, stream);
  return next == '\n' ? next : character;
}

struct ReadUnits {
  std::size_t count;
  i32 last;  // the last character, kUtf8End or kUtf8Invalid
};

// Reads at most `room` units, or a line with its newline. Of a pair that does not fit whole only
// the first unit is stored. An invalid form is reported.
ReadUnits read_units(VEM_UC* buffer, std::size_t room, std::FILE* stream, bool one_line,
                     const Reader& reader) {
  ReadUnits read{};
  while (read.count < room) {
    Utf8Form form;
    read.last = read_character(stream, &form);
    if (read.last == kUtf8Invalid) report(reader, stream, form, buffer, read.count);
    if (read.last < 0) break;
    if (one_line) read.last = join_line_end(read.last, stream);
    if (read.last > 0xFFFF) {
      buffer[read.count++] = high_surrogate(read.last);
      if (read.count < room) buffer[read.count++] = low_surrogate(read.last);
    } else {
      buffer[read.count++] = static_cast<VEM_UC>(read.last);
    }
    if (one_line && read.last == '\n') break;
  }
  return read;
}

}  // namespace

int fgetcU16(std::FILE* stream) {
  Utf8Form form;
  const i32 character = read_character(stream, &form);
  if (character == kUtf8Invalid) report(kFgetc, stream, form, nullptr, 0);
  if (character < 0) return -1;
  return character <= 0xFFFF ? character : 0xFFFD;
}

VEM_UC* fgetsU16(VEM_UC* buffer, int n, std::FILE* stream) {
  if (n <= 0) return nullptr;
  const ReadUnits read = read_units(buffer, static_cast<std::size_t>(n - 1), stream, true, kFgets);
  if (read.last < 0 && read.count == 0) return nullptr;
  buffer[read.count] = 0;
  return read.last == kUtf8Invalid || std::ferror(stream) ? nullptr : buffer;
}

bool read_line_of_settings(VEM_UC* buffer, int n, std::FILE* stream) {
  buffer[0] = 0;
  if (fgetsU16(buffer, n, stream) != nullptr) return true;
  if (std::ferror(stream) || (std::feof(stream) && buffer[0] == 0)) return false;
  constexpr std::u16string_view kEnd(u"\uFFFD\n\0", 3);
  kEnd.copy(buffer + std::u16string_view(buffer).size(), kEnd.size());
  std::fseek(stream, -1, SEEK_CUR);  // the wrong byte may have been the line's end
  for (int byte = 0; byte != '\n' && byte != EOF;) byte = std::getc(stream);
  return true;
}

VEM_UC* gets_sU16(VEM_UC* buffer, std::size_t n) {
  if (n == 0) return nullptr;
  ReadUnits read = read_units(buffer, n - 1, stdin, true, kGets);
  const bool failed =
      read.last == kUtf8Invalid || (read.last == kUtf8End && read.count == 0) || std::ferror(stdin);
  if (failed) read.count = 0;
  if (read.count != 0 && buffer[read.count - 1] == '\n') read.count--;
  buffer[read.count] = 0;
  return failed ? nullptr : buffer;
}

char* gets_sA(char* buffer, std::size_t n) {
  if (n == 0) return nullptr;
  std::size_t count = 0;
  int byte = 0;
  while (count < n - 1 && (byte = std::getc(stdin)) != EOF && byte != '\n') {
    buffer[count++] = static_cast<char>(byte);
  }
  const bool failed = (byte == EOF && count == 0) || std::ferror(stdin);
  buffer[failed ? 0 : count] = '\0';
  return failed ? nullptr : buffer;
}

std::size_t freadU16(VEM_UC* buffer, std::size_t size, std::size_t count, std::FILE* stream) {
  if (size == 0) return 0;
  return read_units(buffer, size * count, stream, false, kFread).count / size;
}

int fputcU16(VEM_UC unit, std::FILE* stream) {
  return fwriteU16(&unit, 1, 1, stream) == 1 ? unit : -1;
}

int fputsU16(const VEM_UC* text, std::FILE* stream) {
  const std::size_t length = strlenU16(text);
  return fwriteU16(text, 1, length, stream) == length ? static_cast<int>(length) : -1;
}

int putsU16(const VEM_UC* text) {
  const int length = fputsU16(text, stdout);
  return length < 0 || fputcU16(u'\n', stdout) < 0 ? -1 : length + 1;
}

std::size_t fwriteU16(const VEM_UC* buffer, std::size_t size, std::size_t count,
                      std::FILE* stream) {
  return fwriteU16Ex(buffer, size, count, stream, nullptr);
}

std::size_t fwriteU16Ex(const VEM_UC* buffer, std::size_t size, std::size_t count,
                        std::FILE* stream, std::size_t* bytes_written) {
  const std::size_t total = size * count;
  std::size_t left = total;
  std::size_t bytes = 0;
  while (left != 0) {
    char chunk[kChunk * kLongestUnitForm];
    const std::size_t units = std::min(left, kChunk);
    const std::size_t length = static_cast<std::size_t>(encode_units(buffer, units, chunk) - chunk);
    const std::size_t written = std::fwrite(chunk, 1, length, stream);
    bytes += written;
    if (written != length) {
      left -= written / kLongestUnitForm;  // units that are written for sure
      break;
    }
    buffer += units;
    left -= units;
  }
  if (bytes_written != nullptr) *bytes_written = bytes;
  return total == 0 ? 0 : (total - left) / size;
}

void skip_byte_order_mark(std::FILE* stream) {
  char start[3];
  const bool is_mark = std::fread(start, 1, sizeof start, stream) == sizeof start &&
                       std::string_view(start, sizeof start) == "\xEF\xBB\xBF";
  if (!is_mark) std::rewind(stream);
}
