#include "text/byte_blocks.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <string_view>

#include "text/character_classes.h"

namespace {

const u8* bytes_of(const void* block) { return static_cast<const u8*>(block); }
u8* bytes_of(void* block) { return static_cast<u8*>(block); }

std::string_view view(const void* block, std::size_t n) {
  return {static_cast<const char*>(block), n};
}

void* place_in(const void* buffer, std::size_t place) {
  return place == std::string_view::npos ? nullptr : const_cast<u8*>(bytes_of(buffer) + place);
}

// Writes a text between two '|' into a limited output.
class EscapedText {
 public:
  EscapedText(VEM_UC* output, std::size_t size) : next_(output), last_(output + size - 1) {
    add(u"|");
  }
  ~EscapedText() { *next_ = 0; }
  EscapedText(const EscapedText&) = delete;
  EscapedText& operator=(const EscapedText&) = delete;

  // False when the piece does not fit before the terminator; nothing is written then.
  bool add(std::u16string_view piece) {
    if (static_cast<std::size_t>(last_ - next_) < piece.size()) return false;
    next_ = std::copy(piece.begin(), piece.end(), next_);
    return true;
  }

  bool add_escape(u32 value, int digits) {
    if (value == 0) return add(u"\\0");
    VEM_UC escape[6] = {u'\\', u'x'};
    for (int i = digits + 1; i > 1; i--, value >>= 4) escape[i] = u"0123456789ABCDEF"[value & 0xF];
    return add({escape, static_cast<std::size_t>(digits + 2)});
  }

 private:
  VEM_UC* next_;
  VEM_UC* const last_;  // kept for the terminator
};

}  // namespace

void* ox_memmem(const void* buffer, std::size_t n, const void* pattern, std::size_t m) {
  return place_in(buffer, view(buffer, n).find(view(pattern, m)));
}

void* ox_memrmem(const void* buffer, std::size_t n, const void* pattern, std::size_t m) {
  return place_in(buffer, view(buffer, n).rfind(view(pattern, m)));
}

std::size_t ox_memeqlen(const void* a, const void* b, std::size_t n) {
  const u8* const start = bytes_of(a);
  const u8* const other = bytes_of(b);
  std::size_t length = 0;
  while (n - length >= 8 && std::memcmp(start + length, other + length, 8) == 0) length += 8;
  while (length < n && start[length] == other[length]) length++;
  return length;
}

std::size_t ox_memspnBytes(const void* buffer, std::size_t n, u8 value) {
  return std::min(view(buffer, n).find_first_not_of(static_cast<char>(value)), n);
}

void* ox_memcpynot(void* target, const void* source, std::size_t n) {
  std::transform(bytes_of(source), bytes_of(source) + n, bytes_of(target), std::bit_not<u8>());
  return target;
}

void memxlatBytes(void* buffer, std::size_t n, const u8 table[256]) {
  memxlatcpyBytes(buffer, buffer, n, table);
}

void memxlatcpyBytes(void* target, const void* source, std::size_t n, const u8 table[256]) {
  std::transform(bytes_of(source), bytes_of(source) + n, bytes_of(target),
                 [=](u8 byte) { return table[byte]; });
}

void ox_escapeBytes(VEM_UC* output, std::size_t size, const void* source, std::size_t bytes) {
  if (size == 0) return;
  EscapedText text(output, size);
  for (std::size_t i = 0; i < bytes; i++) {
    if (!text.add_escape(bytes_of(source)[i], 2)) return;
  }
  text.add(u"|");
}

void ox_escapeU16(VEM_UC* output, std::size_t size, const void* source, std::size_t bytes) {
  const bool odd_address = reinterpret_cast<std::uintptr_t>(source) % sizeof(VEM_UC) != 0;
  if (odd_address || bytes % sizeof(VEM_UC) != 0) {
    ox_escapeBytes(output, size, source, bytes);
    return;
  }
  if (size == 0) return;
  EscapedText text(output, size);
  for (std::size_t i = 0; i < bytes; i += sizeof(VEM_UC)) {
    VEM_UC unit;
    std::memcpy(&unit, bytes_of(source) + i, sizeof unit);
    if (!(isprintU16(unit) ? text.add({&unit, 1}) : text.add_escape(unit, 4))) return;
  }
  text.add(u"|");
}
