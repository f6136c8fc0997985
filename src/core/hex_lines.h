// hex_lines.h
// The hex dump of the protocol's traces: the offset, sixteen bytes in digits and as characters.
//
//   000000 | 48656C6C 6F000000 00000000 00000000 |Hello...........|
#pragma once

#include <cstdio>
#include <span>

#include "core/secret_filter.h"

// The last line is filled up with zeros. Nothing for a missing file or missing data.
void zop_hex_dump(std::FILE* file, u32 indent, const void* data, u32 length);

// The first bytes of a piece of a message, without what the filter hides. That sees the whole
// piece, however few are shown.
void zop_hex_dump_piece(std::FILE* file, std::span<const u8> piece, u32 shown, SecretFilter& filter,
                        bool hide_all_values);
