// line_allowance.h
// A line can cost the partner far less than it costs here: seven bytes when it is cut, less than
// one when it is compressed, and a server takes the partner's word for its width. As these factors
// multiply, the bound is on their product. The lines of one receive may take
//
//   kFreeLineMemory + kLineMemoryPerByte * the bytes that have arrived.
//
// That is enough for any number of empty cut lines of up to 14 KB. Two things are not counted. A
// line that comes in a container of its own and is no wider than the program has said: that price
// is the program's choice. And twice the expanded bytes of a compressed table, but for its first
// line: the codec bounds them, and each character may double.
//
// The calls of a unit have been expanded once already. So all of them together are charged to the
// bytes that have brought the unit, and twice their own; and their compressed tables are counted
// whole. What is compressed twice becomes very small, though: thousands of wide lines that differ
// in a number come as 2 KB. So a unit may take more, which a partner could have by a longer call.
#pragma once

#include "call/receive_descriptor.h"

constexpr u64 kFreeLineMemory = 64 << 20;
constexpr u64 kLineMemoryPerByte = 2048;
constexpr u64 kFreeUnitMemory = 256 << 20;
constexpr u64 kUnitMemoryPerByte = 8192;

// Counts so many lines of that width, or answers ZOPGET_NO_MEMORY and leaves a message.
GetCode allow_lines(const ZopCntl& connection, ZopRecvDesc& descriptor, u64 lines, u32 width);

// The same for bytes that are no lines: an XML document swells too. False leaves the message alone.
bool allow_bytes(const ZopCntl& connection, ZopRecvDesc& descriptor, u64 bytes);
