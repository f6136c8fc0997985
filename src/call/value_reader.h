// value_reader.h
// Reads the data of the current container as one value, for all the receive handlers. Each call
// takes exactly the container's length from the connection, unless it fails. After
// ZOPGET_READ_ERROR the connection may be gone.
#pragma once

#include <algorithm>
#include <span>
#include <utility>

#include "base/big_endian.h"
#include "call/value_adapter.h"
#include "core/connection_memory.h"
#include "core/container_reader.h"

enum ReadMode : u32 {
  kReadPlain = 0,
  kReadScrambled = 1,  // behind a seed of four bytes
  kReadCut = 2,        // the last byte stands for all up to the expected length
};

struct ZopReadSource {
  ZOP_HANDLE handle;
  const u8* memory;  // not null: the bytes come from here, and it moves on
  u32 expected;      // for kReadCut
};

// Stores the value at its address, if it has one, as value_adapter.h tells, and sets its received
// length. A longer one is cut, where its type allows that.
GetCode zop_getdata(ZopReadSource* source, ZopValueInfo* value, u32 length, ReadMode mode);
// The same into a buffer; received may be null.
GetCode zop_getdata_buffer(ZOP_HANDLE handle, void* target, u32 capacity, u32 type, u32 length,
                           u32* received);
// The same for one of many values.
GetCode read_adapted(ZopCntl& connection, ZopReadSource* source, const ValueAdapter& adapter,
                     u8* target, u32 length, ReadMode mode, u32* received);

// The bytes as they are, as far as the target has room. It may be null.
GetCode zop_readData(ZopReadSource* source, void* target, u32 capacity, u32 length);

// Traces that a handler has found no connection. ZOPGET_NO_HANDLE.
GetCode not_referenced(ZOP_HANDLE handle, const VEM_UC* handler);

// Takes the seed from the front of a scrambled container, and its size from *length.
GetCode read_seed(ZopReadSource* source, u32* length, u32* seed);

// ---- Texts and numbers -------------------------------------------------------------------------
// Behind *units the field holds anything.
inline GetCode read_text(ZopCntl& connection, std::span<VEM_UC> field, u32 length, u32* units) {
  const auto capacity = static_cast<u32>(field.size_bytes());
  u32 received = length;
  const GetCode result = length <= capacity && arrives_in_own_form(connection)
                             ? zopget_read(connection, field.data(), length)
                             : zop_getdata_buffer(connection.handle, field.data(), capacity,
                                                  ZOPTYPE_CHAR, length, &received);
  *units = result == ZOPGET_OK ? received / sizeof(VEM_UC) : 0;
  return result;
}

// Hands at most so many units to note(handle, text, units).
template <u32 kUnits, class Note>
GetCode pass_text(ZopCntl& connection, u32 length, Note note) {
  VEM_UC text[kUnits];
  u32 units;
  const GetCode result = read_text(connection, text, length, &units);
  if (result == ZOPGET_OK) note(connection.handle, text, units);
  return result;
}

// A name that fills the whole field is too long: ZOPGET_INVALID, a partner_fault.
GetCode read_name_text(ZopCntl& connection, std::span<VEM_UC> field, u32 length, u32* units);

// As a string of so many units, filled up with blanks. An empty container gives an empty string.
template <u32 kUnits, std::size_t N>
requires(kUnits < N) GetCode read_string(ZopCntl& connection, VEM_UC (&field)[N], u32 length) {
  VEM_UC text[kUnits];
  const GetCode result =
      zop_getdata_buffer(connection.handle, text, sizeof text, ZOPTYPE_CHAR, length, nullptr);
  if (result == ZOPGET_OK) set_text(field, TextView(text, length != 0 ? kUnits : 0));
  return result;
}

// As put_numbers has written them, when the container has exactly their length.
template <class... Numbers>
GetCode read_numbers(ZopCntl& connection, Numbers&... numbers) {
  u8 data[4 * sizeof...(Numbers)];
  if (const GetCode failure = zopget_read(connection, data, sizeof data)) return failure;
  const u8* place = data;
  ((numbers = get32(std::exchange(place, place + 4))), ...);
  return ZOPGET_OK;
}

// As put_integer has, in the partner's byte order.
inline GetCode read_integer(ZOP_HANDLE handle, u32 length, void* four_bytes) {
  return zop_getdata_buffer(handle, four_bytes, sizeof(u32), ZOPTYPE_INT, length, nullptr);
}

// A shorter container is filled up with zeros, a longer one cut.
inline GetCode read_bytes(ZOP_HANDLE handle, u32 length, std::span<u8> bytes,
                          u32* received = nullptr) {
  return zop_getdata_buffer(handle, bytes.data(), static_cast<u32>(bytes.size()), ZOPTYPE_BYTE,
                            length, received);
}

// ---- Values of any length ----------------------------------------------------------------------
// The length is only the partner's word, so the memory grows with the bytes that come. resize(size)
// answers the buffer, with its content kept, or null; it is not called for length 0.
template <class Resize>
GetCode read_growing(ZopCntl& connection, u32 length, Resize resize) {
  constexpr u64 kFirstSize = 64 * 1024;
  for (u32 done = 0, size; done < length; done = size) {
    size = static_cast<u32>(std::min<u64>(length, std::max(kFirstSize, u64{2} * done)));
    u8* const bytes = resize(size);
    if (!bytes) return ZOPGET_NO_MEMORY;
    if (const GetCode failure = zopget_read(connection, bytes + done, size - done)) return failure;
  }
  return ZOPGET_OK;
}

// Replace what the connection owns there, when all has come.
GetCode read_owned(ZopCntl& connection, OwnedBytes& bytes, u32 length);
GetCode read_owned(ZopCntl& connection, OwnedText& text, u32 length);

// The most that so many bytes of text can become.
inline u64 converted_size(const ZopCntl& connection, u32 length) {
  return connection.format.char_size == sizeof(VEM_UC) ? length : u64{length} * sizeof(VEM_UC);
}
