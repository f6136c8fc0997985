// checked_format.h
// Formats that the compiler checks against their arguments, as std::format_string does. The format
// language is that of formatted_text.h.
//
// A printf-like function of your own takes a Format in front of its arguments and hands both on:
// to another checked function, or to a body with "...", for which a Format is a plain text.
//
//   void note_unchecked(i32 code, const VEM_UC* format, ...);
//   template <class... A> void note(i32 c, Format<A...> f, A... a) { note_unchecked(c, f, a...); }
//
// Literals and const arrays are checked; an array inside a function must be `static constexpr`.
// Pointers and writable arrays are known only at run time and pass as they are. So does
// unchecked_format(text): for a bad format in a test, and for a const array that is no constant.
//
// Only widths count: %d, %u, %x, %c and * take any integer or enum of up to 32 bits, %I64d any of
// 64 bits, %p any pointer or 64 bits. A mistake shows as a call of format_error with the reason.
#pragma once

#include <initializer_list>
#include <type_traits>

#include "platform/types.h"

namespace formatter {

// ---- What a format asks for ------------------------------------------------------------------
enum class Length { kDefault, kShort, kLong, k64Bits };

// Reads the length in front of a conversion letter and answers where it ends.
template <typename Unit>
constexpr const Unit* read_length(const Unit* p, Length* length) {
  const auto found = [&](Length value, int size) {
    *length = value;
    return p + size;
  };
  if (*p == 'l') return p[1] == 'l' ? found(Length::k64Bits, 2) : found(Length::kLong, 1);
  if (*p == 'h') return found(Length::kShort, 1);
  if (*p == 'z') return found(Length::k64Bits, 1);
  if (*p == 'I' && p[1] == '6' && p[2] == '4') return found(Length::k64Bits, 3);
  return p;
}

// An argument of printf, or what an argument of scanf points to.
enum class Kind {
  kOther,
  kInt16,
  kInt32,
  kInt64,
  kFloat,
  kDouble,
  kText8,
  kText16,
  kPointer,
  kNull
};

// Calls take(kind) for each argument of a printf format. False where it cannot be followed.
template <typename Unit, typename Take>
constexpr bool for_each_printed(const Unit* p, Take&& take) {
  constexpr bool kNarrow = sizeof(Unit) == 1;
  const auto skip_number = [&] {
    if (*p == '*') {
      take(Kind::kInt32);
      ++p;
    } else {
      while (*p >= '0' && *p <= '9') ++p;
    }
  };
  while (*p != 0) {
    if (*p++ != '%') continue;
    while (*p == '-' || *p == '0' || *p == '+' || *p == ' ' || *p == '#') ++p;
    skip_number();
    if (*p == '.') {
      ++p;
      skip_number();
    }
    Length length = Length::kDefault;
    p = read_length(p, &length);
    // clang-format off
    switch (*p++) {
      case 'd': case 'i': case 'u': case 'o': case 'x': case 'X':
        take(length == Length::k64Bits ? Kind::kInt64 : Kind::kInt32); break;
      case 'e': case 'f': case 'g': case 'E': case 'G':
        take(Kind::kDouble); break;
      case 'c': take(Kind::kInt32); break;
      case 's': take(kNarrow ? Kind::kText8 : Kind::kText16); break;
      case 'S': take(kNarrow ? Kind::kText16 : Kind::kText8); break;
      case 'p': take(Kind::kPointer); break;
      case '%': break;
      default: return false;
    }
    // clang-format on
  }
  return true;
}

// The same for a scanf format.
template <typename Unit, typename Take>
constexpr bool for_each_scanned(const Unit* p, Take&& take) {
  while (*p != 0) {
    if (*p++ != '%') continue;
    const bool discarded = *p == '*';
    if (discarded) ++p;
    while (*p >= '0' && *p <= '9') ++p;
    Length length = Length::kDefault;
    p = read_length(p, &length);
    Kind kind = Kind::kText16;
    // clang-format off
    switch (*p++) {
      case 'd': case 'i': case 'u': case 'o': case 'x': case 'X': case 'n':
        kind = length == Length::k64Bits ? Kind::kInt64
               : length == Length::kShort ? Kind::kInt16 : Kind::kInt32;
        break;
      case 'e': case 'f': case 'g':
        kind = length == Length::kLong ? Kind::kDouble : Kind::kFloat;
        break;
      case '[':
        if (*p == '^') ++p;
        do {  // a ']' at the start belongs to the set
          if (*p++ == 0) return false;
        } while (*p != ']');
        ++p;
        break;
      case 'c': case 's': break;
      case '%': continue;
      default: return false;
    }
    // clang-format on
    if (!discarded) take(kind);
  }
  return true;
}

// ---- What a call brings ----------------------------------------------------------------------
template <class T>
consteval Kind printed_kind() {
  using Target = std::remove_cv_t<std::remove_pointer_t<T>>;
  if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    return sizeof(T) <= 4 ? Kind::kInt32 : sizeof(T) == 8 ? Kind::kInt64 : Kind::kOther;
  } else if constexpr (std::is_pointer_v<T>) {
    if (std::is_same_v<Target, VEM_UC>) return Kind::kText16;
    return std::is_same_v<Target, char> || std::is_same_v<Target, u8> ? Kind::kText8
                                                                      : Kind::kPointer;
  } else if constexpr (std::is_null_pointer_v<T>) {
    return Kind::kNull;
  } else {
    return std::is_same_v<T, double> || std::is_same_v<T, float> ? Kind::kDouble : Kind::kOther;
  }
}

template <class T>
consteval Kind scanned_kind() {
  using Target = std::remove_pointer_t<T>;
  if constexpr (!std::is_pointer_v<T> || std::is_const_v<Target>) {
    return Kind::kOther;
  } else if constexpr (std::is_same_v<Target, VEM_UC>) {
    return Kind::kText16;
  } else if constexpr (std::is_integral_v<Target> || std::is_enum_v<Target>) {
    if (sizeof(Target) == 2) return Kind::kInt16;
    return sizeof(Target) == 4 ? Kind::kInt32 : sizeof(Target) == 8 ? Kind::kInt64 : Kind::kOther;
  } else {
    if (std::is_same_v<Target, float>) return Kind::kFloat;
    return std::is_same_v<Target, double> ? Kind::kDouble : Kind::kOther;
  }
}

// ---- The check -------------------------------------------------------------------------------
enum class Use {
  kPrint,
  kPrintLeading,   // the first of two formats that share a list of arguments
  kPrintTrailing,  // the second
  kScan,
};

constexpr bool serves_as(Kind given, Kind wanted) {
  if (given == wanted) return true;
  if (given == Kind::kText8 || given == Kind::kText16 || given == Kind::kInt64) {
    return wanted == Kind::kPointer;
  }
  return given == Kind::kNull &&
         (wanted == Kind::kPointer || wanted == Kind::kText8 || wanted == Kind::kText16);
}

// Never defined: the compiler stops where it is called, and shows the line.
void format_error(const char* reason);

template <typename Unit>
consteval bool check_format(const Unit* format, Use use, std::initializer_list<Kind> given) {
  std::size_t next = 0;
  if (use == Use::kPrintTrailing) {
    next = given.size();
    for_each_printed(format, [&](Kind) { next -= next != 0; });
  }
  const auto take = [&](Kind wanted) {
    if (next == given.size()) format_error("too few arguments");
    if (!serves_as(given.begin()[next++], wanted)) format_error("an argument of the wrong type");
  };
  if (!(use == Use::kScan ? for_each_scanned(format, take) : for_each_printed(format, take))) {
    format_error("an unknown conversion");
  }
  if (next != given.size() && use != Use::kPrintLeading) format_error("too many arguments");
  return true;
}

// Calls whose arguments are of the same kinds share one of these types.
template <typename Unit, Use use, Kind... given>
class CheckedFormat {
 public:
  template <std::size_t N>
  consteval CheckedFormat(const Unit (&constant)[N]) : text_(constant) {
    check_format<Unit>(constant, use, {given...});
  }
  template <class Text>
  requires std::is_convertible_v<Text, const Unit*>
  constexpr CheckedFormat(Text&& known_at_run_time) : text_(known_at_run_time) {}

  constexpr operator const Unit*() const { return text_; }

 private:
  const Unit* text_;
};

template <typename Unit, Use use, class... A>
using PrintFormat = CheckedFormat<Unit, use, printed_kind<A>()...>;

}  // namespace formatter

template <class... A>
using Format = formatter::PrintFormat<VEM_UC, formatter::Use::kPrint, A...>;
template <class... A>
using NarrowFormat = formatter::PrintFormat<char, formatter::Use::kPrint, A...>;
template <class... A>
using ScanFormat =
    formatter::CheckedFormat<VEM_UC, formatter::Use::kScan, formatter::scanned_kind<A>()...>;

// Two formats that share one list of arguments. Each is checked against its end of the list; that
// their shares meet exactly is beyond the compiler.
template <class... A>
using LeadingFormat = formatter::PrintFormat<VEM_UC, formatter::Use::kPrintLeading, A...>;
template <class... A>
using TrailingFormat = formatter::PrintFormat<VEM_UC, formatter::Use::kPrintTrailing, A...>;

template <typename Unit>
constexpr const Unit* unchecked_format(const Unit* format) {
  return format;
}
