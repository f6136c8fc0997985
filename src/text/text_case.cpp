#include "text/text_case.h"

#include <cctype>

#include "text/character_classes.h"

namespace {

constexpr std::size_t kWhole = static_cast<std::size_t>(-1);

int lower(VEM_UC unit) { return static_cast<VEM_UC>(tolowerU16(unit)); }
int lower(char byte) { return std::tolower(static_cast<u8>(byte)); }

VEM_UC to_upper(VEM_UC unit) {
  if (unit >= 0x80) return static_cast<VEM_UC>(toupperU16(unit));
  return unit >= 'a' && unit <= 'z' ? static_cast<VEM_UC>(unit - 32) : unit;
}
VEM_UC to_lower(VEM_UC unit) {
  if (unit >= 0x80) return static_cast<VEM_UC>(tolowerU16(unit));
  return unit >= 'A' && unit <= 'Z' ? static_cast<VEM_UC>(unit + 32) : unit;
}
char to_upper(char byte) {
  if (static_cast<u8>(byte) >= 0x80) return static_cast<char>(std::toupper(static_cast<u8>(byte)));
  return byte >= 'a' && byte <= 'z' ? static_cast<char>(byte - 32) : byte;
}
char to_lower(char byte) {
  if (static_cast<u8>(byte) >= 0x80) return static_cast<char>(std::tolower(static_cast<u8>(byte)));
  return byte >= 'A' && byte <= 'Z' ? static_cast<char>(byte + 32) : byte;
}

template <typename Char>
int compare(const Char* a, const Char* b, std::size_t n) {
  if (a == b) return 0;
  for (; n != 0; a++, b++, n--) {
    const int difference = lower(*a) - lower(*b);
    if (difference != 0 || *a == 0) return difference;
  }
  return 0;
}

template <typename Char>
Char* change(Char* text, std::size_t n, Char (*map)(Char)) {
  for (Char* next = text; n != 0 && *next != 0; next++, n--) *next = map(*next);
  return text;
}

template <typename Char>
Char* copy(Char* target, const Char* source, Char (*map)(Char)) {
  Char* next = target;
  while (*source != 0) *next++ = map(*source++);
  *next = 0;
  return target;
}

}  // namespace

int strcasecmpU16(const VEM_UC* a, const VEM_UC* b) { return compare(a, b, kWhole); }
int strncasecmpU16(const VEM_UC* a, const VEM_UC* b, std::size_t n) { return compare(a, b, n); }
int strcasecmpA(const char* a, const char* b) { return compare(a, b, kWhole); }
int strncasecmpA(const char* a, const char* b, std::size_t n) { return compare(a, b, n); }

VEM_UC* struprU16(VEM_UC* text) { return change(text, kWhole, to_upper); }
VEM_UC* strnuprU16(VEM_UC* text, std::size_t n) { return change(text, n, to_upper); }
VEM_UC* strcpyuprU16(VEM_UC* target, const VEM_UC* source) {
  return copy(target, source, to_upper);
}
VEM_UC* strlwrU16(VEM_UC* text) { return change(text, kWhole, to_lower); }
VEM_UC* strnlwrU16(VEM_UC* text, std::size_t n) { return change(text, n, to_lower); }
VEM_UC* strcpylwrU16(VEM_UC* target, const VEM_UC* source) {
  return copy(target, source, to_lower);
}

char* struprA(char* text) { return change(text, kWhole, to_upper); }
char* strnuprA(char* text, std::size_t n) { return change(text, n, to_upper); }
char* strcpyuprA(char* target, const char* source) { return copy(target, source, to_upper); }
char* strlwrA(char* text) { return change(text, kWhole, to_lower); }
char* strnlwrA(char* text, std::size_t n) { return change(text, n, to_lower); }
char* strcpylwrA(char* target, const char* source) { return copy(target, source, to_lower); }
