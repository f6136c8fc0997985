// compressed_streams.h
// Compression and decompression in pieces of any size, one stream at a time on a handle of
// compression_handles.h. Results and options stand in stream_format.h.
//
// A call with CS_FIRST_CALL begins a stream. Calls go on while they answer CS_OUTPUT_FULL or
// CS_INPUT_USED; *read and *written tell what each has done. A negative result ends the stream, and
// a call on a handle without one answers CS_UNKNOWN_ALGORITHM.
#pragma once

#include "compression/compression_handles.h"
#include "compression/stream_format.h"

// length is that of the whole uncompressed stream. The first call needs space for the head.
i32 CsRCompress(i32 handle, i64 length, const u8* in, i32 in_length, u8* out, i32 out_length,
                i32 options, i32* read, i32* written);

// The first call needs the whole head, which names the algorithm. The input may be any bytes: no
// memory is taken, and no more is written than the head tells. It is cut short when a call without
// input answers CS_INPUT_USED and there is no more.
i32 CsRDecompress(i32 handle, const u8* in, i32 in_length, u8* out, i32 out_length, i32 options,
                  i32* read, i32* written);

// First calls that handle the head alone. 0 or a negative code.
i32 CsRInitCompress(i32 handle, u8 head[CS_HEAD_SIZE], i64 length, i32 options);
i32 CsRInitDecompress(i32 handle, const u8 head[CS_HEAD_SIZE]);
