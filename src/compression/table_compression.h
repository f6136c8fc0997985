// table_compression.h
// A table as a compressed stream in the lines of another table (tables/table_streams.h), the form
// in which it crosses a connection.
//
// Results: 0; ITS_END for a source without header or head; ITS_ERROR for a wrong header or head,
// data that is cut short, or when no handle is to be had; 1000 minus a negative code of
// stream_format.h. After a failure the destination holds what was written so far.
#pragma once

#include <span>

#include "compression/compression_debug.h"
#include "tables/table_streams.h"

// Empties the destination first. A source of 2^31 bytes or more gives ITS_ERROR: send it plain.
i32 ItCompress(ITAB_H destination, ITAB_H source);

// Empties the destination and fills it with the source's data, which may be anything that a partner
// sent. It grows only with what is really produced: at most about 1,000 (LZH) or 5,000 (LZC) bytes
// for one of the source.
//
// A destination that cannot grow raises its runtime error, as in any append; the handle is given
// back when the stack unwinds. To keep a partner from bringing that about, compare ItExpandedLength
// with what you expect and can afford before you call. To rule it out, use ItDecompressTo.
i32 ItDecompress(ITAB_H destination, ITAB_H source);

// The bytes that the source claims to hold. No more are ever written, and exactly so many when the
// result is 0. Negative when it has no valid header and head.
i64 ItExpandedLength(ITAB_H source);

// ItDecompress into memory that the caller manages; it raises nothing. A result of the sink other
// than 0 ends the work and is passed on.
using ItSink = i32 (*)(void* context, std::span<const u8> bytes);
i32 ItDecompressTo(ItSink sink, void* context, ITAB_H source);

// Where failures are told. The library's start points it at the error file; null tells nobody.
void ItSetCompressionErrorHook(CsPrintHook hook);
