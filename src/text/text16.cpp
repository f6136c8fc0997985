#include "text/text16.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "text/four_units.h"

namespace {

constexpr std::size_t kMostUnits = SIZE_MAX / sizeof(VEM_UC);

// Whether one of the four units is 0: only there does the subtraction borrow into a high bit that
// was not set before.
bool has_zero(u64 word) { return ((word - four_times(1)) & ~word & four_times(0x8000)) != 0; }

template <typename Element>
int move_or_clear(Element* target, std::size_t target_size, const Element* source, std::size_t n) {
  if (n > target_size) {
    std::fill_n(target, target_size, Element{});
    return ERANGE;
  }
  if (n > 0) std::memmove(target, source, n * sizeof(Element));
  return 0;
}

VEM_UC* without_const(const VEM_UC* place) { return const_cast<VEM_UC*>(place); }

}  // namespace

VEM_UC* memsetU16(VEM_UC* buffer, VEM_UC value, std::size_t n) {
  const u64 word = four_times(value);
  VEM_UC* unit = buffer;
  for (; n >= 4; unit += 4, n -= 4) write_four(unit, word);
  std::fill_n(unit, n, value);
  return buffer;
}

int memcmpU16(const VEM_UC* a, const VEM_UC* b, std::size_t n) {
  for (; n >= 4 && read_four(a) == read_four(b); a += 4, b += 4) n -= 4;
  for (; n > 0; a++, b++, n--) {
    if (*a != *b) return *a - *b;
  }
  return 0;
}

VEM_UC* memchrU16(const VEM_UC* buffer, VEM_UC value, std::size_t n) {
  const u64 word = four_times(value);
  for (; n >= 4 && !has_zero(read_four(buffer) ^ word); buffer += 4) n -= 4;
  for (; n > 0; buffer++, n--) {
    if (*buffer == value) return without_const(buffer);
  }
  return nullptr;
}

VEM_UC* memcpyU16(VEM_UC* target, const VEM_UC* source, std::size_t n) {
  std::copy_n(source, n, target);
  return target;
}

VEM_UC* memmemU16(const VEM_UC* buffer, std::size_t n, const VEM_UC* pattern, std::size_t m) {
  const std::size_t place = std::u16string_view(buffer, n).find(std::u16string_view(pattern, m));
  return place == std::u16string_view::npos ? nullptr : without_const(buffer + place);
}

std::size_t ox_memspnU16(const VEM_UC* buffer, std::size_t n, VEM_UC value) {
  return std::min(std::u16string_view(buffer, n).find_first_not_of(value), n);
}

VEM_UC* mallocU16(std::size_t n) { return reallocU16(nullptr, n); }

VEM_UC* reallocU16(VEM_UC* buffer, std::size_t n) {
  if (n > kMostUnits) return nullptr;
  return static_cast<VEM_UC*>(std::realloc(buffer, n * sizeof(VEM_UC)));
}

VEM_UC* callocU16(std::size_t count, std::size_t n) {
  if (n > kMostUnits) return nullptr;
  return static_cast<VEM_UC*>(std::calloc(count, n * sizeof(VEM_UC)));
}

int memcpy_sU16(VEM_UC* target, std::size_t target_size, const VEM_UC* source, std::size_t n) {
  return move_or_clear(target, target_size, source, n);
}

int memmove_sU16(VEM_UC* target, std::size_t target_size, const VEM_UC* source, std::size_t n) {
  return move_or_clear(target, target_size, source, n);
}

int memcpy_sBytes(void* target, std::size_t target_size, const void* source, std::size_t n) {
  return memmove_sBytes(target, target_size, source, n);
}

int memmove_sBytes(void* target, std::size_t target_size, const void* source, std::size_t n) {
  return move_or_clear(static_cast<u8*>(target), target_size, static_cast<const u8*>(source), n);
}

std::size_t strlenU16(const VEM_UC* string) { return std::char_traits<VEM_UC>::length(string); }

std::size_t strncpyLenU16(VEM_UC* target, const VEM_UC* source, std::size_t n) {
  const std::size_t length = std::min(strlenU16(source) + 1, n);
  memcpyU16(target, source, length);
  return length;
}

VEM_UC* ox_strrstrU16(const VEM_UC* string, const VEM_UC* pattern) {
  const std::size_t place = std::u16string_view(string).rfind(pattern);
  return place == std::u16string_view::npos ? nullptr : without_const(string + place);
}

VEM_UC* underscore2blankU16(VEM_UC* string) {
  std::replace(string, string + strlenU16(string), u'_', u' ');
  return string;
}

VEM_UC* trailunderscore2blankU16(VEM_UC* string) {
  VEM_UC* end = string + strlenU16(string);
  while (end > string && end[-1] == u'_') *--end = u' ';
  return string;
}
