#include "formatter/scan_engine.h"

#include <cerrno>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <limits>
#include <new>
#include <string>
#include <utility>

#include "formatter/format_engine.h"
#include "platform/error_numbers.h"
#include "text/utf8_units.h"

namespace formatter {
namespace {

constexpr i32 kEnd = -1;

// The source, one unit ahead. What was looked at but not taken goes back into a stream.
class Input {
 public:
  Input(std::FILE* stream, const VEM_UC* text) : stream_(stream), text_(text) {}
  ~Input() {
    if (!looked_ || next_ == kEnd || stream_ == nullptr) return;
    while (form_.count > 0) std::ungetc(form_.bytes[--form_.count], stream_);
  }
  Input(const Input&) = delete;
  Input& operator=(const Input&) = delete;

  i32 peek() {
    if (!looked_) {
      next_ = stream_ != nullptr ? read_stream() : *text_ != 0 ? *text_++ : kEnd;
      looked_ = true;
    }
    return next_;
  }

  void take() {
    looked_ = false;
    taken_++;
  }

  bool take_if(i32 unit) {
    if (peek() != unit) return false;
    take();
    return true;
  }

  i32 taken() const { return taken_; }

 private:
  i32 read_stream() {
    if (low_surrogate_ != 0) return std::exchange(low_surrogate_, VEM_UC{0});
    const i32 character = decode_utf8([this] { return std::getc(stream_); }, &form_);
    if (character == kUtf8Invalid) errno = RT_EILSEQ;
    if (character < 0) return kEnd;
    if (character <= 0xFFFF) return character;
    low_surrogate_ = low_surrogate(character);
    return high_surrogate(character);
  }

  std::FILE* stream_;
  const VEM_UC* text_;
  Utf8Form form_{};
  VEM_UC low_surrogate_ = 0;
  i32 next_ = 0;
  bool looked_ = false;
  i32 taken_ = 0;
};

bool is_blank(i32 unit) { return unit == ' ' || (unit >= '\t' && unit <= '\r'); }

int digit_value(i32 unit) {
  if (unit >= '0' && unit <= '9') return unit - '0';
  if (unit >= 'a' && unit <= 'f') return unit - 'a' + 10;
  if (unit >= 'A' && unit <= 'F') return unit - 'A' + 10;
  return INT_MAX;
}

void skip_blanks(Input& input) {
  while (is_blank(input.peek())) input.take();
}

// The units between the brackets of "%[...]", a '-' between two of them meaning all between.
struct UnitSet {
  const VEM_UC* begin;
  const VEM_UC* end;
  bool inverted;

  bool contains(i32 unit) const {
    for (const VEM_UC* p = begin; p < end; p++) {
      if (end - p > 2 && p[1] == '-') {
        if (unit >= p[0] && unit <= p[2]) return !inverted;
        p += 2;
      } else if (unit == *p) {
        return !inverted;
      }
    }
    return inverted;
  }
};

// Whether a number such as "-0.05e3", which is not 0, has a magnitude of at least 1.
bool is_large(const std::string& number) {
  const std::size_t e = std::min(number.find('e'), number.size());
  const std::string_view digits(number.data(), e);
  const auto point = static_cast<i64>(std::min(digits.find('.'), e));
  const auto first = static_cast<i64>(digits.find_first_of("123456789"));
  const i64 exponent = e < number.size() ? std::strtoll(&number[e + 1], nullptr, 10) : 0;
  return exponent >= first - point + (first < point ? 1 : 0);
}

// A number beyond the range of the type becomes infinity or zero, with its sign.
template <typename Floating>
bool parse_floating(const std::string& text, Floating* value) {
  const char* end = text.data() + text.length();
  const std::from_chars_result result = std::from_chars(text.data(), end, *value);
  if (result.ec == std::errc::result_out_of_range) {
    *value = is_large(text) ? std::numeric_limits<Floating>::infinity() : 0;
    if (text.front() == '-') *value = -*value;
  }
  return result.ec != std::errc::invalid_argument && result.ptr == end;
}

class ScanRun {
 public:
  ScanRun(Input& input, va_list arguments) : input_(input) { va_copy(arguments_, arguments); }
  ~ScanRun() { va_end(arguments_); }
  ScanRun(const ScanRun&) = delete;
  ScanRun& operator=(const ScanRun&) = delete;

  int run(const VEM_UC* format) {
    while (*format != 0) {
      bool matched = true;
      start_ = input_.taken();
      if (is_blank(*format)) {
        skip_blanks(input_);
        format++;
      } else if (*format != '%') {
        matched = input_.take_if(*format++);
      } else {
        format = read_conversion(format + 1, &matched);
      }
      if (!matched) {
        const bool had_no_input = input_.peek() == kEnd && input_.taken() == start_;
        return had_no_input && !converted_ ? -1 : assigned_;
      }
    }
    return assigned_;
  }

 private:
  // Carries out the conversion behind a '%' and answers where it ends.
  const VEM_UC* read_conversion(const VEM_UC* p, bool* matched) {
    p = read_options(p);
    const VEM_UC letter = *p;
    if (letter != 0) p++;
    if (letter == '[') p = read_set(p);
    if (width_ == 0) width_ = letter == 'c' ? 1 : INT_MAX;
    if (letter != 'c' && letter != '[' && letter != 'n') skip_blanks(input_);
    start_ = input_.taken();
    *matched = convert(letter);
    if (*matched && letter != 'n' && letter != '%') {
      converted_ = true;
      if (!discard_) assigned_++;
    }
    return p;
  }

  // Reads what stands between '%' and the conversion letter, whose place it answers.
  const VEM_UC* read_options(const VEM_UC* p) {
    discard_ = *p == '*';
    if (discard_) p++;
    width_ = 0;
    for (; *p >= '0' && *p <= '9'; p++) width_ = std::min<i64>(width_ * 10 + *p - '0', INT_MAX);
    length_ = Length::kDefault;
    return read_length(p, &length_);
  }

  // Reads the set behind a '[' and answers where it ends. A ']' at its start belongs to it.
  const VEM_UC* read_set(const VEM_UC* p) {
    set_.inverted = *p == '^';
    if (set_.inverted) p++;
    set_.begin = p;
    while (*p != 0 && (*p != ']' || p == set_.begin)) p++;
    set_.end = p;
    return *p == 0 ? p : p + 1;
  }

  bool convert(VEM_UC letter) {
    switch (letter) {
      case 'd':
      case 'u':
        return read_whole(10);
      case 'i':
        return read_whole(0);
      case 'o':
        return read_whole(8);
      case 'x':
      case 'X':
        return read_whole(16);
      case 'e':
      case 'f':
      case 'g':
        return read_floating();
      case 'c':  // as many as the width says
        return read_units([](i32) { return true; }, false) && width_ == 0;
      case 's':
        return read_units([](i32 unit) { return !is_blank(unit); }, true);
      case '[':
        return read_units([this](i32 unit) { return set_.contains(unit); }, true);
      case 'n':
        if (!discard_) store_whole(static_cast<u64>(input_.taken()));
        return true;
      case '%':
        return input_.take_if('%');
      default:
        return false;
    }
  }

  // Takes the next unit while the width lasts.
  bool take_if(i32 unit) {
    if (width_ == 0 || !input_.take_if(unit)) return false;
    width_--;
    return true;
  }

  bool take_sign() {
    const bool negative = take_if('-');
    if (!negative) take_if('+');
    return negative;
  }

  // Base 0 takes it from the prefix.
  bool read_whole(int base) {
    const bool negative = take_sign();
    bool found = false;
    if ((base == 0 || base == 16) && take_if('0')) {
      if (take_if('x') || take_if('X')) {
        base = 16;
      } else {
        found = true;
        if (base == 0) base = 8;
      }
    }
    if (base == 0) base = 10;
    u64 value = 0;
    for (; width_ > 0 && digit_value(input_.peek()) < base; width_--) {
      value = value * static_cast<u64>(base) + static_cast<u64>(digit_value(input_.peek()));
      input_.take();
      found = true;
    }
    if (found && !discard_) store_whole(negative ? -value : value);
    return found;
  }

  void store_whole(u64 value) {
    if (length_ == Length::k64Bits) {
      *va_arg(arguments_, u64*) = value;
    } else if (length_ == Length::kShort) {
      *va_arg(arguments_, u16*) = static_cast<u16>(value);
    } else {
      *va_arg(arguments_, u32*) = static_cast<u32>(value);
    }
  }

  void take_digits(std::string* text) {
    for (; width_ > 0 && digit_value(input_.peek()) < 10; width_--) {
      *text += static_cast<char>(input_.peek());
      input_.take();
    }
  }

  bool read_floating() {
    std::string text;
    if (take_sign()) text += '-';
    take_digits(&text);
    if (take_if('.')) {
      text += '.';
      take_digits(&text);
    }
    if (take_if('e') || take_if('E')) {
      text += take_sign() ? "e-" : "e";
      take_digits(&text);
    }
    return length_ == Length::kLong ? store_floating<double>(text) : store_floating<float>(text);
  }

  template <typename Floating>
  bool store_floating(const std::string& text) {
    Floating value = 0;
    if (!parse_floating(text, &value)) return false;
    if (!discard_) *va_arg(arguments_, Floating*) = value;
    return true;
  }

  template <typename Belongs>
  bool read_units(Belongs belongs, bool terminate) {
    VEM_UC* target = discard_ ? nullptr : va_arg(arguments_, VEM_UC*);
    bool found = false;
    for (; width_ > 0 && input_.peek() != kEnd && belongs(input_.peek()); width_--) {
      if (target != nullptr) *target++ = static_cast<VEM_UC>(input_.peek());
      input_.take();
      found = true;
    }
    if (found && terminate && target != nullptr) *target = 0;
    return found;
  }

  Input& input_;
  va_list arguments_;
  bool discard_ = false;
  i64 width_ = 0;
  Length length_ = Length::kDefault;
  UnitSet set_ = {};
  i32 start_ = 0;  // what had been taken when the last directive began
  bool converted_ = false;
  int assigned_ = 0;
};

}  // namespace

int scan(std::FILE* stream, const VEM_UC* text, const VEM_UC* format, va_list arguments) try {
  Input input(stream, text);
  return ScanRun(input, arguments).run(format);
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return -1;
}

}  // namespace formatter
