// format_engine.h
// The one formatting loop of the library. It reads a format of either width and writes to an
// output:
//
//   void put(const Unit* text, std::size_t length);
//   void put(const char* ascii, std::size_t length);
//   void fill(char character, std::size_t count);
//   const Unit* put_until(const Unit* text, Unit stop);  // writes up to `stop` or the end
//
// Conversions: d i u o x X c s S p e E f g G and %. Lengths: h (16 bits), l (32 bits), I64, and ll
// and z for 64 bits too. Flags, widths and precisions are those of the C library.
#pragma once

#include <climits>
#include <cstdarg>
#include <cstring>
#include <string>

#include "formatter/number_text.h"
#include "text/checked_format.h"
#include "text/utf8_units.h"

namespace formatter {

// Texts of the other width are converted before they are written. The text may lack its terminator
// when a precision bounds it, which counts bytes.
inline std::u16string converted_text(const char* text, std::size_t limit) {
  std::u16string units;
  const auto next_byte = [&] { return limit-- == 0 || *text == 0 ? -1 : static_cast<u8>(*text++); };
  Utf8Form form;
  for (i32 character; (character = decode_utf8(next_byte, &form)) != kUtf8End;) {
    if (character < 0) {
      units += u'\uFFFD';
    } else if (character > 0xFFFF) {
      units += {high_surrogate(character), low_surrogate(character)};
    } else {
      units += static_cast<VEM_UC>(character);
    }
  }
  return units;
}

inline std::string converted_text(const VEM_UC* text, std::size_t limit) {
  std::string bytes;
  while (bytes.length() < limit && *text != 0) {
    char form[kLongestUnitForm];
    const auto length = static_cast<std::size_t>(encode_unit(*text++, form) - form);
    if (length > limit - bytes.length()) break;  // no form is cut
    bytes.append(form, length);
  }
  return bytes;
}

template <typename Unit>
std::size_t length_within(const Unit* text, std::size_t limit) {
  std::size_t length = 0;
  while (length < limit && text[length] != 0) length++;
  return length;
}

// Formatted text on its way into a buffer of the given capacity. Units that do not fit are counted.
template <typename Unit>
class BufferOutput {
 public:
  BufferOutput(Unit* buffer, u64 capacity)
      : begin_(buffer), next_(buffer), end_(buffer + std::min(capacity, kLargestCapacity)) {}

  template <typename Source>
  void put(const Source* text, std::size_t length) {
    next_ = std::copy_n(text, take(length), next_);
  }
  void fill(char character, std::size_t count) {
    next_ = std::fill_n(next_, take(count), static_cast<Unit>(character));
  }
  const Unit* put_until(const Unit* text, Unit stop) {
    Unit* next = next_;
    while (next != end_ && *text != stop && *text != 0) *next++ = *text++;
    next_ = next;
    for (; *text != stop && *text != 0; text++) lost_++;
    return text;
  }

  void terminate() {
    if (next_ != end_) *next_ = 0;
  }
  u64 total() const { return static_cast<u64>(next_ - begin_) + lost_; }

 private:
  static constexpr u64 kLargestCapacity = PTRDIFF_MAX / 2 / sizeof(Unit);

  std::size_t take(std::size_t count) {
    const std::size_t fitting = std::min(count, static_cast<std::size_t>(end_ - next_));
    lost_ += count - fitting;
    return fitting;
  }

  Unit* const begin_;
  Unit* next_;
  Unit* const end_;
  u64 lost_ = 0;
};

template <typename Unit, typename Output>
class FormatRun {
 public:
  FormatRun(Output& output, va_list arguments) : output_(output) { va_copy(arguments_, arguments); }
  ~FormatRun() { va_end(arguments_); }
  FormatRun(const FormatRun&) = delete;
  FormatRun& operator=(const FormatRun&) = delete;

  // Answers null, or the place in the format that cannot be followed. The rest of the format is
  // then written as it stands: nobody can tell which arguments belong to it.
  const Unit* run(const Unit* format) {
    for (;;) {
      format = output_.put_until(format, '%');
      if (*format == 0) return nullptr;
      const Unit* conversion = read_options(format + 1);
      if (!write(*conversion)) {
        output_.put_until(format, 0);
        return conversion;
      }
      format = conversion + 1;
    }
  }

 private:
  struct Options {
    bool left = false;
    bool plus = false;
    bool blank = false;
    bool alternate = false;
    bool zeros = false;
    Length length = Length::kDefault;
    i64 width = 0;
    i64 precision = -1;
  };

  // Reads what stands between '%' and the conversion letter, whose place it answers.
  const Unit* read_options(const Unit* p) {
    options_ = Options();
    if (*p <= '9') p = read_layout(p);  // its characters all sort before the letters
    return read_length(p, &options_.length);
  }

  const Unit* read_layout(const Unit* p) {
    while (read_flag(*p)) p++;
    p = read_number(p, &options_.width);
    if (options_.width < 0) {
      options_.left = true;
      options_.width = -options_.width;
    }
    return *p == '.' ? read_number(p + 1, &options_.precision) : p;
  }

  bool read_flag(Unit unit) {
    switch (unit) {
      case '-':
        return options_.left = true;
      case '0':
        return options_.zeros = true;
      case '+':
        return options_.plus = true;
      case ' ':
        return options_.blank = true;
      case '#':
        return options_.alternate = true;
      default:
        return false;
    }
  }

  const Unit* read_number(const Unit* p, i64* number) {
    if (*p == '*') {
      *number = va_arg(arguments_, int);
      return p + 1;
    }
    for (*number = 0; *p >= '0' && *p <= '9'; p++) {
      *number = std::min<i64>(*number * 10 + (*p - '0'), INT_MAX);
    }
    return p;
  }

  bool write(Unit conversion) {
    switch (conversion) {
      case 's':
        write_text(va_arg(arguments_, const Unit*));
        return true;
      case 'd':
      case 'i':
        write_signed(signed_argument());
        return true;
      case 'u':
        write_unsigned(unsigned_argument(), 10, false);
        return true;
      case 'x':
      case 'X':
        write_unsigned(unsigned_argument(), 16, conversion == 'X');
        return true;
      case 'o':
        write_unsigned(unsigned_argument(), 8, false);
        return true;
      case 'p':
        options_.precision = 16;
        write_unsigned(reinterpret_cast<std::uintptr_t>(va_arg(arguments_, void*)), 16, true);
        return true;
      case 'c': {
        const Unit unit = static_cast<Unit>(va_arg(arguments_, int));
        write_padded(&unit, 1);
        return true;
      }
      case 'S':
        write_other_text();
        return true;
      case 'e':
      case 'f':
      case 'g':
      case 'E':
      case 'G':
        write_floating(va_arg(arguments_, double), static_cast<char>(conversion));
        return true;
      case '%':
        output_.put(&conversion, 1);
        return true;
      default:
        return false;
    }
  }

  std::size_t text_limit() const {
    return options_.precision < 0 ? SIZE_MAX : static_cast<std::size_t>(options_.precision);
  }

  void write_text(const Unit* text) {
    static constexpr Unit kNull[] = {'(', 'n', 'u', 'l', 'l', ')', 0};
    if (text == nullptr) text = kNull;
    if (options_.width == 0 && options_.precision < 0) {
      output_.put_until(text, 0);  // by far the commonest, in one pass
    } else {
      write_padded(text, length_within(text, text_limit()));
    }
  }

  void write_other_text() {
    using Other = std::conditional_t<sizeof(Unit) == 1, VEM_UC, char>;
    const Other* text = va_arg(arguments_, const Other*);
    write_text(text == nullptr ? nullptr : converted_text(text, text_limit()).c_str());
  }

  void write_padded(const Unit* text, std::size_t length) {
    const std::size_t width = static_cast<std::size_t>(options_.width);
    const std::size_t padding = width > length ? width - length : 0;
    if (padding != 0 && !options_.left) output_.fill(options_.zeros ? '0' : ' ', padding);
    output_.put(text, length);
    if (padding != 0 && options_.left) output_.fill(' ', padding);
  }

  i64 signed_argument() {
    if (options_.length == Length::k64Bits) return va_arg(arguments_, i64);
    const int value = va_arg(arguments_, int);
    return options_.length == Length::kShort ? static_cast<i16>(value) : value;
  }

  u64 unsigned_argument() {
    if (options_.length == Length::k64Bits) return va_arg(arguments_, u64);
    const unsigned value = va_arg(arguments_, unsigned);
    return options_.length == Length::kShort ? static_cast<u16>(value) : value;
  }

  std::string_view sign(bool negative) const {
    return negative ? "-" : options_.plus ? "+" : options_.blank ? " " : "";
  }

  void write_signed(i64 value) {
    const u64 magnitude = value < 0 ? -static_cast<u64>(value) : static_cast<u64>(value);
    write_whole(sign(value < 0), magnitude, 10, false);
  }

  void write_unsigned(u64 value, int base, bool upper) {
    const bool prefixed = options_.alternate && base == 16 && value != 0;
    write_whole(!prefixed ? "" : upper ? "0X" : "0x", value, base, upper);
  }

  void write_whole(std::string_view prefix, u64 value, int base, bool upper) {
    WholeBuffer buffer;
    std::string_view digits = whole_number_text(value, base, upper, buffer);
    if (value == 0 && options_.precision == 0) digits = {};
    if (options_.precision >= 0) options_.zeros = false;
    if (options_.alternate && base == 8 && !digits.starts_with('0')) {
      options_.precision = std::max<i64>(options_.precision, digits.length() + 1);
    }
    write_number(prefix, digits);
  }

  void write_floating(double value, char form) {
    FloatingBuffer buffer;
    const bool upper = form < 'a';
    const std::string_view digits =
        floating_text(std::fabs(value), upper ? static_cast<char>(form + 'a' - 'A') : form,
                      static_cast<int>(options_.precision), options_.alternate, upper, buffer);
    options_.precision = -1;
    if (!std::isfinite(value)) options_.zeros = false;
    write_number(sign(std::signbit(value)), digits);
  }

  // Blanks, prefix, zeros up to the precision or the width, digits, blanks.
  void write_number(std::string_view prefix, std::string_view digits) {
    const i64 length = static_cast<i64>(digits.length());
    i64 zeros = std::max<i64>(options_.precision - length, 0);
    i64 padding = options_.width - static_cast<i64>(prefix.length()) - zeros - length;
    if (options_.zeros && !options_.left && padding > 0) {
      zeros += padding;
      padding = 0;
    }
    if (padding > 0 && !options_.left) output_.fill(' ', static_cast<std::size_t>(padding));
    if (!prefix.empty()) output_.put(prefix.data(), prefix.length());
    if (zeros > 0) output_.fill('0', static_cast<std::size_t>(zeros));
    output_.put(digits.data(), digits.length());
    if (padding > 0 && options_.left) output_.fill(' ', static_cast<std::size_t>(padding));
  }

  Output& output_;
  va_list arguments_;
  Options options_;
};

}  // namespace formatter
