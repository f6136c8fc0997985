// xml_writer.h
// Collects bytes in an area of a fixed size, which a write function empties. Every operation takes
// a null writer: it reports that, and answers 0, false or null.
#pragma once

#include "xml/xml_buffer.h"
#include "zop/types.h"

struct XMLWrite;

// Takes all from start to position and empties the area. Their count, or negative after a failure.
using XMLWriteFunction = i64 (*)(XMLWrite* writer);

constexpr u32 kXmlWriteCompressed = 1;  // a flag

struct XMLWrite {
  u32 mode;
  u32 flags;
  XMLWriteFunction write;
  void* context;  // the write function's

  u8* start;  // the area
  u8* position;
  u8* end;
  XMLBuffer* buffer;      // holds the area, unless that is the caller's
  XMLBuffer* compressed;  // null until it is needed
};

constexpr i32 kXmlUsualArea = 0;  // of 16000 bytes
constexpr i32 kXmlNoArea = -1;

// Null without a function, and when memory is short.
XMLWrite* XMLWriteCreate(void* context, i32 area_size, XMLWriteFunction write, u32 mode);
void XMLWriteFree(XMLWrite** writer);

// Writes the bytes area by area, and leaves that empty.
bool XMLWriteBuffer(XMLWrite* writer, const u8* bytes, u64 length);
// The same, but the last bytes stay in the area unless they fill it.
bool XMLWriteAppend(XMLWrite* writer, const u8* bytes, u64 length);
bool XMLWriteFlush(XMLWrite* writer);
// Drops what the area holds.
bool XMLWriteReset(XMLWrite* writer);

// The position itself, for a caller that writes there and moves it.
u8** XMLWriteGetWritePointer(XMLWrite* writer, u8** area_end);
u64 XMLWriteGetWriteable(const XMLWrite* writer);
u8* XMLWriteGetAddrUsed(const XMLWrite* writer, u64* used);

// The caller's block becomes the area.
bool XMLWriteSetBuffer(XMLWrite* writer, u8* block, u64 used, u64 size);
// Also clears flags and area.
bool XMLWriteSetCtx(XMLWrite* writer, void* context);
bool XMLWriteSetWriteFlag(XMLWrite* writer, u32 flags);
bool XMLWriteSetWriteFunction(XMLWrite* writer, XMLWriteFunction write);

// ---- To a connection: the context points to its handle -----------------------------------------
// Sets the context, and the flags as the connection's XML options ask.
bool XMLWriteSetZopHandle(XMLWrite* writer, ZOP_HANDLE* handle);
// An empty container, ahead of what the area holds.
bool XMLWriteSendZopID(XMLWrite* writer, u16 id);
// The write function that makes one container of each area.
i64 xmlwrite_to_cpic(XMLWrite* writer);
