// table_streams.h
// An internal table as a stream of bytes, which run through its lines without separators. The last
// line is filled up with zeros, so only a stream with a header knows its exact length.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

enum ItsMode : u32 { kItsHeader = 1, kItsWrite = 2, kItsRead = 4 };
enum ItsOrigin : u32 { kItsStart = 0, kItsCurrent = 1, kItsEnd = 2 };

constexpr i32 ITS_OK = 0;
constexpr i32 ITS_END = -1;  // of the stream, or a position outside it
constexpr i32 ITS_ERROR = -2;

// 0x7B, the kind of the data, 0, 0xEA, and the length with these 8 bytes as a big-endian u32.
constexpr u32 kItsHeaderSize = 8;

// The caller's, from ItsOpen to ItsClose. It does not own the table.
struct ItsStream {
  ITAB_H table;
  u32 width;
  u32 mode;      // ItsMode bits; 0 when closed
  u64 position;  // this and the next count the header too
  u64 written;   // the end of what has been written
  u32 limit;     // the length that a header told; 0: none
  bool at_end;   // a read has met the end
};

// Opening for writing empties the table. header may be null; it gives the kind to write, or takes
// the header that was read. ITS_END when there is none to read, ITS_ERROR for a wrong one.
i32 ItsOpen(ITAB_H table, u32 mode, ItsStream* stream, u8* header);

// Overwrites, and appends at the end. Memory that runs out is a runtime error of the table.
i32 ItsWrite(ItsStream* stream, const void* bytes, u32 count);

// ITS_END when the stream ends before count bytes, and from then on until a seek.
i32 ItsRead(ItsStream* stream, void* buffer, u32 count, u32* count_read);

// Within what this stream has written, header included.
i32 ItsSeek(ItsStream* stream, u32 origin, i32 offset);

// The position behind the header; 0 when closed.
u32 ItsTell(const ItsStream* stream);

// A stream that was only written, with a header, stores its length there.
i32 ItsClose(ItsStream* stream);

// Where failures are told, as the number of the place, the operation and what failed. The core
// points it at the error file; null tells nobody.
using ItsErrorHook = void (*)(i32 site, const VEM_UC* operation, const VEM_UC* what);
void ItsSetErrorHook(ItsErrorHook hook);
