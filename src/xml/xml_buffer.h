// xml_buffer.h
// Bytes that grow at one end and are consumed at the other. Growing may move them, so remember
// offsets, not pointers. Every operation takes a null buffer, and then answers 0 or null.
#pragma once

#include <string_view>

#include "xml/xml_memory.h"

// base <= read <= write <= end; all null without storage.
struct XMLBuffer {
  u32 mode;
  u8* base;
  u8* write;
  u8* read;
  u8* end;
  u64 step;  // of XMLBufferGrow; 0: it fails
};

// Null for a size of 0, and when memory is short.
XMLBuffer* XMLBufferCreate(u64 size, u64 step, u32 mode);
void XMLBufferFree(XMLBuffer** buffer);

// By the step, which doubles until it reaches 16384, and by n. Both answer the new size, or 0 and
// leave the buffer as it was.
u64 XMLBufferGrow(XMLBuffer* buffer);
u64 XMLBufferExtend(XMLBuffer* buffer, u64 n);

// Sees to n free bytes, in steps so large that many small additions cost few moves.
bool XMLBufferReserve(XMLBuffer* buffer, u64 n);
bool XMLBufferAppend(XMLBuffer* buffer, const u8* bytes, u64 length);

// The bytes stay, but no longer count as written; 0 releases them. Answers the size it has now.
u64 XMLBufferResize(XMLBuffer* buffer, u64 n);

// The storage becomes the caller's, who frees it in the buffer's mode. The first leaves the buffer
// without any, the second gives it as much again if that can be had.
u8* XMLBufferTake(XMLBuffer* buffer, u64* size);
u8* XMLBufferDetach(XMLBuffer* buffer, u64* size);
// The caller's block takes the place of the storage.
bool XMLBufferAttach(XMLBuffer* buffer, u8* block, u64 size);

void XMLBufferReset(XMLBuffer* buffer);   // nothing is written
void XMLBufferRewind(XMLBuffer* buffer);  // nothing is read

// All that is written.
inline std::string_view XMLBufferText(const XMLBuffer* buffer) {
  if (buffer == nullptr) return {};
  return {reinterpret_cast<const char*>(buffer->base), reinterpret_cast<char*>(buffer->write)};
}
inline bool XMLBufferEqual(const XMLBuffer* a, const XMLBuffer* b) {
  return a != nullptr && b != nullptr && XMLBufferText(a) == XMLBufferText(b);
}

inline u8* XMLBufferGetBase(const XMLBuffer* b) { return b ? b->base : nullptr; }
inline u8* XMLBufferGetEnd(const XMLBuffer* b) { return b ? b->end : nullptr; }
inline u64 XMLBufferGetSize(const XMLBuffer* b) { return b ? b->end - b->base : 0; }
inline u64 XMLBufferGetUsed(const XMLBuffer* b) { return b ? b->write - b->base : 0; }
inline u64 XMLBufferGetFree(const XMLBuffer* b) { return b ? b->end - b->write : 0; }
u64 XMLBufferCountUnread(const XMLBuffer* buffer);

// The base, and an optional out value.
u8* XMLBufferGetData(const XMLBuffer* buffer, u8** write);
u8* XMLBufferGetBounds(const XMLBuffer* buffer, u8** end);
u8* XMLBufferGetDataUnread(const XMLBuffer* buffer, u64* unread);

// No program's call leads here yet.
// The write position itself, for a caller that moves it. The last resets the buffer first.
u8** XMLBufferGetWritePos(XMLBuffer* buffer, u8** end);
u8** XMLBufferGetWriteArea(XMLBuffer* buffer, u64* free);
inline u8** XMLBufferGetFreeSpace(XMLBuffer* buffer, u64* free) {
  return XMLBufferGetWriteArea(buffer, free);
}
u8** XMLBufferRestart(XMLBuffer* buffer, u8** end);

// No program's call leads here yet.
// The read position itself.
inline u8** XMLBufferGetReadPosAddr(XMLBuffer* b) { return b ? &b->read : nullptr; }
u8** XMLBufferGetReadPos(XMLBuffer* buffer, u8** write);
u8** XMLBufferGetUnread(XMLBuffer* buffer, u64* unread);
