// connection_buffer.h
// All that a connection sends and receives passes through its one buffer. It goes one way at a
// time: a read first ends the message being written, and a write drops what is left to read.
//
// A failure is recorded (connection_errors.h). When the partner has gone, a client connection is
// closed and a server connection freed: after any failure, the block must be looked up again.
#pragma once

#include <cstring>

#include "core/connection_table.h"
#include "trace/trace.h"

// ---- By handle -------------------------------------------------------------------------------
// A full buffer leaves with the next write. The first write of a message puts the connect header
// in front.
IoCode ox_zopwrite(ZOP_HANDLE handle, const void* bytes, u32 length);

// Ends the message being written, or the reading of one.
IoCode ox_zopflush(ZOP_HANDLE handle);

// Exactly length bytes; a null target drops them. Length 0 only turns to reading.
IoCode ox_zopread(ZOP_HANDLE handle, void* target, u32 length);

// At most length bytes, where they lie: good until the next operation on the connection.
IoCode ox_zopread_ptr(ZOP_HANDLE handle, const u8** bytes, u32 length, u32* count);

// Back to the start of the message being read. ZOPIO_ERROR_INTERNAL when its first piece is gone.
IoCode ox_zopreread(ZOP_HANDLE handle);

// Whether something has arrived, at once or within the driver's time-out: ZOPIO_OK,
// ZOPIO_NOTHING_ARRIVED, ZOPIO_NOT_SUPPORTED or a failure. The last uses the time-out set before.
IoCode ox_zoplisten(ZOP_HANDLE handle);
IoCode ox_zopwaitreq(ZOP_HANDLE handle, i32 timeout);
IoCode ox_zoplisten_wait(ZOP_HANDLE handle);

// Begins a wait through the driver's wait or async_wait. ZOPIO_WAITING, or a failure.
IoCode ox_zopasync_wait(ZOP_HANDLE handle, bool asynchronous);

// Forgets what the buffer holds.
IoCode zop_reset_output(ZOP_HANDLE handle);

// Makes the buffer exactly that large, and empty. 0, or 1 and no buffer at all.
i32 zop_resize_io_buffer(ZopCntl* connection, u32 size);

// ---- For many small steps: the checks once, then by block -------------------------------------
//   const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
//   if (!connection) return refusal;
//   if (u8* place = zop_claim_output(*connection, 6)) ...
struct Admission {
  ZopCntl* connection;  // null: refused
  IoCode refusal;
};

namespace connection_buffer {
Admission admit_slowly(ZopThreadGlobals* thread, ZOP_HANDLE handle);
IoCode write_slowly(ZopCntl& connection, const u8* bytes, u32 length);
IoCode read_slowly(ZopCntl& connection, u8* target, u32 length);
}  // namespace connection_buffer

// The usual case of zop_admit, which calls nothing. Null decides nothing.
inline ZopCntl* zop_admit_at_once(ZopThreadGlobals* thread, ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!thread || !connection || connection->owner != thread->thread ||
      connection->error_state != ZOPIO_OK || trace::is_on(3)) [[unlikely]] {
    return nullptr;
  }
  zop_set_current(*thread, *connection);
  return connection;
}

// What every operation begins with: the thread has a block, the connection no error state, and the
// thread may use it. It becomes the thread's current one.
inline Admission zop_admit(ZopThreadGlobals* thread, ZOP_HANDLE handle) {
  if (ZopCntl* connection = zop_admit_at_once(thread, handle)) return {connection, ZOPIO_OK};
  return connection_buffer::admit_slowly(thread, handle);
}

// The place for the next length bytes, which count as written and must be filled. Null when it
// takes more than that, such as a new message or a full buffer: then use zop_write.
inline u8* zop_claim_output(ZopCntl& connection, u64 length) {
  IoBuffer& io = connection.io;
  if (length > io.room || !connection.state.writing || !connection.state.message_started) {
    return nullptr;
  }
  u8* place = io.cursor;
  io.cursor += length;
  io.room -= static_cast<u32>(length);
  if (!connection.state.spooled) connection.statistics.write_bytes += length;
  return place;
}

// The next length bytes, which count as read. Null when not all of them are in the buffer: then use
// zop_read. To look without taking: io.unread bytes lie at io.cursor.
inline const u8* zop_take_input(ZopCntl& connection, u64 length) {
  IoBuffer& io = connection.io;
  if (length > io.unread || !connection.state.reading) return nullptr;
  const u8* bytes = io.cursor;
  io.cursor += length;
  io.unread -= static_cast<u32>(length);
  connection.statistics.read_bytes += length;
  return bytes;
}

// Most values are so short that a call of memcpy would cost more than the copying: they are moved
// as two pieces of a fixed size, which may overlap.
inline void zop_copy_value(void* target, const void* source, u32 length) {
  const auto copy_ends = [=](u32 size) {
    std::memcpy(target, source, size);
    std::memcpy(static_cast<u8*>(target) + length - size,
                static_cast<const u8*>(source) + length - size, size);
  };
  if (length > 32) {
    std::memcpy(target, source, length);
  } else if (length >= 16) {
    copy_ends(16);
  } else if (length >= 8) {
    copy_ends(8);
  } else if (length >= 4) {
    copy_ends(4);
  } else if (length != 0) {
    std::memcpy(target, source, length);
  }
}

// ox_zopwrite and ox_zopread for a connection that has been admitted and has not failed since.
inline IoCode zop_write(ZopCntl& connection, const void* bytes, u32 length) {
  u8* place = zop_claim_output(connection, length);
  if (!place) [[unlikely]] {
    return connection_buffer::write_slowly(connection, static_cast<const u8*>(bytes), length);
  }
  zop_copy_value(place, bytes, length);
  return ZOPIO_OK;
}
inline IoCode zop_read(ZopCntl& connection, void* target, u32 length) {
  const u8* bytes = zop_take_input(connection, length);
  if (!bytes) [[unlikely]] {
    return connection_buffer::read_slowly(connection, static_cast<u8*>(target), length);
  }
  if (target) zop_copy_value(target, bytes, length);
  return ZOPIO_OK;
}

// Receives the next piece behind what is unread, which must leave room for it.
IoCode zop_read_ahead(ZopCntl& connection);

// The reader has met an end marker: the next piece begins a message.
inline void zop_note_end_marker(ZopCntl& connection) { connection.io.within_message = false; }

// ---- For the rest of the core ----------------------------------------------------------------
// While it writes: the bytes that have not been handed on yet.
inline u32 zop_buffered_output(const ZopCntl& connection) {
  return static_cast<u32>(connection.io.cursor - connection.io.start);
}

// Leaves the buffer empty, with all its room.
void zop_empty_buffer(ZopCntl& connection);

// If a message is being written: flushes it, and the connection no longer writes.
IoCode zop_end_output(ZopCntl& connection);
