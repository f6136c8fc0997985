#include "xml/xml_buffer.h"

#include <algorithm>

using xml::tell;

namespace {

constexpr u64 kLargeStep = 16384;

void adopt(XMLBuffer& buffer, void* storage, u64 size) {
  buffer.base = buffer.write = buffer.read = static_cast<u8*>(storage);
  buffer.end = storage != nullptr ? buffer.base + size : nullptr;
}

u64 enlarge(XMLBuffer* buffer, u64 more, const char* tag) {
  const u64 size = XMLBufferGetSize(buffer) + more;
  if (buffer == nullptr || more == 0 || size < more) return 0;
  const u64 written = buffer->write - buffer->base;
  const u64 consumed = buffer->read - buffer->base;
  void* const storage = xzop_alloc(buffer->base, size, tag, buffer->mode);
  if (storage == nullptr) return 0;
  adopt(*buffer, storage, size);
  buffer->write += written;
  buffer->read += consumed;
  return size;
}

}  // namespace

XMLBuffer* XMLBufferCreate(u64 size, u64 step, u32 mode) {
  XMLBuffer* buffer = size != 0 ? xml::create<XMLBuffer>("xbuf01", mode) : nullptr;
  if (buffer == nullptr) return nullptr;
  buffer->step = step;
  if (enlarge(buffer, size, "xbuf02") == 0) xml::destroy(&buffer, "xbuf03");
  return buffer;
}

void XMLBufferFree(XMLBuffer** buffer) {
  if (buffer == nullptr || *buffer == nullptr) return;
  xzop_alloc((*buffer)->base, 0, "xbuf09", (*buffer)->mode);
  xml::destroy(buffer, "xbuf10");
}

u64 XMLBufferGrow(XMLBuffer* buffer) {
  const u64 size = buffer != nullptr ? enlarge(buffer, buffer->step, "xbuf04") : 0;
  if (size != 0 && buffer->step < kLargeStep) buffer->step *= 2;
  return size;
}

u64 XMLBufferExtend(XMLBuffer* buffer, u64 n) { return enlarge(buffer, n, "xbuf05"); }

bool XMLBufferReserve(XMLBuffer* buffer, u64 n) {
  if (buffer == nullptr) return false;
  const u64 free = XMLBufferGetFree(buffer);
  if (free >= n) return true;
  return XMLBufferExtend(buffer, std::max({n - free, buffer->step, XMLBufferGetSize(buffer) / 2}));
}

bool XMLBufferAppend(XMLBuffer* buffer, const u8* bytes, u64 length) {
  if (!XMLBufferReserve(buffer, length)) return false;
  buffer->write = std::copy_n(bytes, length, buffer->write);
  return true;
}

u64 XMLBufferResize(XMLBuffer* buffer, u64 n) {
  if (buffer == nullptr) return 0;
  void* const storage = xzop_alloc(buffer->base, n, "xbuf06", buffer->mode);
  if (storage != nullptr || n == 0) adopt(*buffer, storage, n);
  return XMLBufferGetSize(buffer);
}

u8* XMLBufferTake(XMLBuffer* buffer, u64* size) {
  if (buffer == nullptr) return nullptr;
  u8* const storage = buffer->base;
  tell(size, XMLBufferGetSize(buffer));
  adopt(*buffer, nullptr, 0);
  return storage;
}

u8* XMLBufferDetach(XMLBuffer* buffer, u64* size) {
  const u64 old_size = XMLBufferGetSize(buffer);
  u8* const storage = XMLBufferTake(buffer, size);
  enlarge(buffer, old_size, "xbuf07");
  return storage;
}

bool XMLBufferAttach(XMLBuffer* buffer, u8* block, u64 size) {
  if (buffer == nullptr) return false;
  xzop_alloc(buffer->base, 0, "xbuf08", buffer->mode);
  adopt(*buffer, block, size);
  return true;
}

void XMLBufferReset(XMLBuffer* buffer) {
  if (buffer != nullptr) buffer->write = buffer->read = buffer->base;
}

void XMLBufferRewind(XMLBuffer* buffer) {
  if (buffer != nullptr) buffer->read = buffer->base;
}

u64 XMLBufferCountUnread(const XMLBuffer* buffer) {
  const bool in_order = buffer && buffer->base <= buffer->read && buffer->read <= buffer->write;
  return in_order ? buffer->write - buffer->read : 0;
}

u8* XMLBufferGetData(const XMLBuffer* buffer, u8** write) {
  tell(write, buffer != nullptr ? buffer->write : nullptr);
  return XMLBufferGetBase(buffer);
}

u8* XMLBufferGetBounds(const XMLBuffer* buffer, u8** end) {
  tell(end, XMLBufferGetEnd(buffer));
  return XMLBufferGetBase(buffer);
}

u8* XMLBufferGetDataUnread(const XMLBuffer* buffer, u64* unread) {
  tell(unread, XMLBufferCountUnread(buffer));
  return XMLBufferGetBase(buffer);
}

u8** XMLBufferGetWritePos(XMLBuffer* buffer, u8** end) {
  tell(end, XMLBufferGetEnd(buffer));
  return buffer != nullptr ? &buffer->write : nullptr;
}

u8** XMLBufferGetWriteArea(XMLBuffer* buffer, u64* free) {
  tell(free, XMLBufferGetFree(buffer));
  return XMLBufferGetWritePos(buffer, nullptr);
}

u8** XMLBufferRestart(XMLBuffer* buffer, u8** end) {
  XMLBufferReset(buffer);
  return XMLBufferGetWritePos(buffer, end);
}

u8** XMLBufferGetReadPos(XMLBuffer* buffer, u8** write) {
  XMLBufferGetData(buffer, write);
  return XMLBufferGetReadPosAddr(buffer);
}

u8** XMLBufferGetUnread(XMLBuffer* buffer, u64* unread) {
  XMLBufferGetDataUnread(buffer, unread);
  return XMLBufferGetReadPosAddr(buffer);
}
