#include "compression/compression_debug.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace {

constinit std::atomic<u32> debug_flags;
constinit std::atomic<CsPrintHook> print_hook;

constexpr auto kCrcTable = [] {
  std::array<u32, 256> table{};
  for (u32 byte = 0; byte < 256; byte++) {
    u32 value = byte;
    for (int bit = 0; bit < 8; bit++) value = value >> 1 ^ (value % 2 != 0 ? 0xEDB88320 : 0);
    table[byte] = value;
  }
  return table;
}();

constexpr u32 kRowBytes = 20;

// Where a byte's digits begin in a row, with the blank in front of every fifth.
u32 hex_column(u32 column) { return 2 * column + (column > 0 ? (column - 1) / 5 : 0); }

void dump_row(std::span<const u8> bytes, u32 position) {
  using compression::debug;
  const u32 first = position % kRowBytes;
  debug(u"%10d | %*s", position - first, hex_column(first), u"");
  VEM_UC characters[kRowBytes + 1] = {};
  std::fill_n(characters, first, u' ');
  u32 column = first;
  for (const u8 byte : bytes) {
    debug(u"%s%02x", column > 0 && column % 5 == 0 ? u" " : u"", byte);
    characters[column++] = byte < 32 || byte > 127 ? u'.' : byte;
  }
  debug(u"%*s | %s\n", hex_column(kRowBytes) - hex_column(column), u"", characters);
}

}  // namespace

void CsRSetDebug(u32 flags, CsPrintHook hook) {
  print_hook = hook;
  debug_flags = flags;
}

u32 CsRDebugFlags() { return debug_flags.load(std::memory_order_relaxed); }

CsPrintHook compression::debug_hook() { return print_hook; }

u32 CsRCrc32(u32 crc, std::span<const u8> bytes) {
  crc = ~crc;
  for (const u8 byte : bytes) crc = kCrcTable[u8(crc ^ byte)] ^ crc >> 8;
  return ~crc;
}

u32 CsRCrcAdd(CsCrc* crc, std::span<const u8> bytes, bool block_limit) {
  u32 count = u32(bytes.size());
  if (block_limit) count = std::min(count, crc->block_size - crc->total % crc->block_size);
  crc->value = CsRCrc32(crc->value, bytes.first(count));
  crc->total += count;
  return count;
}

u32 CsRCrcEnd(CsCrc* crc) {
  const u32 value = crc->value;
  *crc = {.block_size = crc->block_size};
  return value;
}

void CsRTraceBuffer(std::span<const u8> bytes, u32 position) {
  while (!bytes.empty()) {
    const u32 count = std::min(u32(bytes.size()), kRowBytes - position % kRowBytes);
    dump_row(bytes.first(count), position);
    bytes = bytes.subspan(count);
    position += count;
  }
}
