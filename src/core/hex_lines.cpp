#include "core/hex_lines.h"

#include <algorithm>

#include "text/character_classes.h"
#include "text/formatted_text.h"

void write_hex_line(std::FILE* file, u32 indent, u32 offset, const HexLine& bytes) {
  u32 groups[4] = {};
  VEM_UC characters[sizeof bytes];
  for (u32 i = 0; i < bytes.size(); ++i) {
    groups[i / 4] = groups[i / 4] << 8 | bytes[i];
    characters[i] = isprintU16(bytes[i]) ? bytes[i] : u'.';
  }
  fprintfU16(file, u"%*s%06x | %08X %08X %08X %08X |%.16s|\n", indent, u"", offset, groups[0],
             groups[1], groups[2], groups[3], characters);
}

void zop_hex_dump(std::FILE* file, u32 indent, const void* data, u32 length) {
  if (file == nullptr || data == nullptr) return;
  for (u64 offset = 0; offset < length; offset += sizeof(HexLine)) {
    HexLine line = {};
    std::copy_n(static_cast<const u8*>(data) + offset, std::min(line.size(), length - offset),
                line.begin());
    write_hex_line(file, indent, static_cast<u32>(offset), line);
  }
}
