#include "core/hex_lines.h"

#include <algorithm>
#include <array>

#include "text/character_classes.h"
#include "text/formatted_text.h"

namespace {

using HexLine = std::array<u8, 16>;

void write_line(std::FILE* file, u32 indent, u32 offset, const HexLine& bytes) {
  u32 groups[4] = {};
  VEM_UC characters[sizeof bytes];
  for (u32 i = 0; i < bytes.size(); ++i) {
    groups[i / 4] = groups[i / 4] << 8 | bytes[i];
    characters[i] = isprintU16(bytes[i]) ? bytes[i] : u'.';
  }
  fprintfU16(file, u"%*s%06x | %08X %08X %08X %08X |%.16s|\n", indent, u"", offset, groups[0],
             groups[1], groups[2], groups[3], characters);
}

// look_over(bytes) gets a copy of each line's bytes, and may change it.
template <class LookOver>
void write_lines(std::FILE* file, u32 indent, std::span<const u8> data, u32 shown,
                 LookOver look_over) {
  for (u64 offset = 0; offset < data.size(); offset += sizeof(HexLine)) {
    HexLine line = {};
    const u64 count = std::min(line.size(), data.size() - offset);
    std::copy_n(&data[offset], count, line.begin());
    look_over(std::span(line).first(count));
    if (offset >= shown) continue;
    std::fill(line.begin() + std::min(count, shown - offset), line.end(), 0);
    write_line(file, indent, static_cast<u32>(offset), line);
  }
}

}  // namespace

void zop_hex_dump(std::FILE* file, u32 indent, const void* data, u32 length) {
  if (file == nullptr || data == nullptr) return;
  write_lines(file, indent, {static_cast<const u8*>(data), length}, length, [](std::span<u8>) {});
}

void zop_hex_dump_piece(std::FILE* file, std::span<const u8> piece, u32 shown, SecretFilter& filter,
                        bool hide_all_values) {
  write_lines(file, 0, piece, shown,
              [&](std::span<u8> bytes) { filter.hide(bytes, hide_all_values); });
}
