// compression_debug.h
// What the variable CS_DEBUG switches on: checksums, dumps and a line about every call.
#pragma once

#include <span>

#include "platform/types.h"
#include "text/checked_format.h"

// Any flag also keeps random bits out of LZH streams.
enum CsDebugFlag : u32 {
  CS_DEBUG_TRACE = 1,
  CS_DEBUG_EARLY_TEST = 2,  // what is compressed is decompressed at once
  CS_DEBUG_DUMP = 4,
};

// Writes a text made by the format language of text/formatted_text.h.
using CsPrintHook = void (*)(const VEM_UC* format, ...);

// For the library's start, which points the hook at the protocol trace. It may be null.
void CsRSetDebug(u32 flags, CsPrintHook hook);
u32 CsRDebugFlags();

// The CRC-32 of ISO 3309. It starts as 0 and may be continued piece by piece.
u32 CsRCrc32(u32 crc, std::span<const u8> bytes);

// The checksum of a stream that is reported in blocks.
struct CsCrc {
  u32 block_size;
  u32 value;
  u32 total;  // bytes added
};

// Answers how many bytes it took: with block_limit, at most those up to the block's end.
u32 CsRCrcAdd(CsCrc* crc, std::span<const u8> bytes, bool block_limit);
u32 CsRCrcEnd(CsCrc* crc);  // the value; the checksum begins anew

// Rows of 20 bytes; position is that of the first byte in its stream.
void CsRTraceBuffer(std::span<const u8> bytes, u32 position);

namespace compression {

CsPrintHook debug_hook();

// A line that any flag brings out.
template <class... A>
void debug(Format<A...> format, A... arguments) {
  if (CsRDebugFlags() == 0) return;
  if (const CsPrintHook hook = debug_hook()) hook(format, arguments...);
}

template <class... A>
void trace(Format<A...> format, A... arguments) {
  if ((CsRDebugFlags() & CS_DEBUG_TRACE) != 0) debug(format, arguments...);
}

}  // namespace compression
