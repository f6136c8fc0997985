// line_allowance.h
// A line can cost the partner far less than it costs here: seven bytes when it is cut, less than
// one when it is compressed, and a server takes the partner's word for its width. As these factors
// multiply, the bound is on their product. The lines of one receive may take
//
//   kFreeLineMemory + kLineMemoryPerByte * the bytes that have arrived.
//
// That is more than either codec can save, even with each character doubled afterwards, and enough
// for any number of empty cut lines of up to 112 KB. A line that comes in a container of its own
// and is no wider than the program has said is not counted: that price is the program's choice.
#pragma once

#include "call/receive_descriptor.h"

constexpr u64 kFreeLineMemory = 16 << 20;
constexpr u64 kLineMemoryPerByte = 16384;

// Counts so many lines of that width, or answers ZOPGET_NO_MEMORY and leaves a message.
GetCode allow_lines(const ZopCntl& connection, ZopRecvDesc& descriptor, u64 lines, u32 width);
