// container_reader.h
// Reads the frames of containers (container_ids.h) from a connection: for the receive loop, and for
// handlers that read a run of containers themselves. A failure stands in the thread's last error,
// with the id and the failing step. After ZOPGET_READ_ERROR the connection may be closed and freed,
// and its handle another thread's: read no further.
#pragma once

#include <array>

#include "base/big_endian.h"
#include "core/connection_buffer.h"
#include "core/container_ids.h"

// As on the wire. The last four bytes are filled only behind the mark of a long length.
struct ContainerHead {
  std::array<u8, kLongHeadSize> bytes;

  u16 id() const { return get16(&bytes[0]); }
  u32 short_length() const { return get16(&bytes[2]); }
  u32 length() const {
    if (short_length() != kLongLengthMark) return short_length();
    return get32(&bytes[4]);
  }
};

// Waits for the next head. ZOPGET_MESSAGE: the partner sent a text instead.
GetCode GetHead(ZOP_HANDLE handle, ContainerHead* head);
// Reads the trailer; ZOPGET_CHAIN_BROKEN when it is not this id.
GetCode EndCheck(ZOP_HANDLE handle, u32 id);
// Drops the data behind that head and checks the trailer.
GetCode Skip(ZOP_HANDLE handle, const ContainerHead* head);

// Looks for the next container that is wanted, and leaves all to be read. is_wanted must want
// kIdEnd, behind which nothing may ever come. The id is 0 when it lies too far ahead.
IoCode zop_find_ahead(ZopCntl& connection, bool (*is_wanted)(u16 id), u16* id);

// Reads data of the current container, or with null drops them.
GetCode zopget_read(ZOP_HANDLE handle, void* data, u32 length);
// Records a failed receive and answers its code.
GetCode zopget_set_error(GetCode code, u32 step);

// ---- The same by block, for a connection that has been admitted (connection_buffer.h) -----------
namespace container_reader {
GetCode read_head_slowly(ZopThreadGlobals& thread, ZopCntl& connection, ContainerHead* head);
GetCode check_trailer_slowly(ZopCntl& connection, u32 id);
GetCode refusal_of_head(ZOP_HANDLE handle, IoCode refusal);
GetCode data_failure();
}  // namespace container_reader

inline GetCode GetHead(ZopThreadGlobals& thread, ZopCntl& connection, ContainerHead* head) {
  if (connection.io.unread >= kShortHeadSize) [[likely]] {
    std::memcpy(head->bytes.data(), connection.io.cursor, kShortHeadSize);
    if (head->short_length() != kLongLengthMark && zop_take_input(connection, kShortHeadSize))
        [[likely]] {
      thread.last.get_error_id = head->id();
      return ZOPGET_OK;
    }
  }
  return container_reader::read_head_slowly(thread, connection, head);
}

inline GetCode EndCheck(ZopCntl& connection, u32 id) {
  const IoBuffer& io = connection.io;
  if (io.unread >= kTrailerSize && get16(io.cursor) == id &&
      zop_take_input(connection, kTrailerSize)) [[likely]] {
    return ZOPGET_OK;
  }
  return container_reader::check_trailer_slowly(connection, id);
}

GetCode Skip(ZopCntl& connection, u16 id, u32 length);

inline GetCode zopget_read(ZopCntl& connection, void* data, u32 length) {
  if (zop_read(connection, data, length) != ZOPIO_OK) [[unlikely]]
    return container_reader::data_failure();
  return ZOPGET_OK;
}
