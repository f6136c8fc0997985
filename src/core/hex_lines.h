// hex_lines.h
// The hex dump of the protocol's traces: the offset, sixteen bytes in digits and as characters.
//
//   000000 | 48656C6C 6F000000 00000000 00000000 |Hello...........|
#pragma once

#include <array>
#include <cstdio>

#include "platform/types.h"

// The last line is filled up with zeros. Nothing for a missing file or missing data.
void zop_hex_dump(std::FILE* file, u32 indent, const void* data, u32 length);

using HexLine = std::array<u8, 16>;
void write_hex_line(std::FILE* file, u32 indent, u32 offset, const HexLine& bytes);
