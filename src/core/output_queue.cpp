#include "core/output_queue.h"

#include <memory>
#include <new>

#include "core/connection_buffer.h"
#include "core/connection_errors.h"
#include "core/connection_memory.h"
#include "core/io_trace.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "tables/attempt.h"
#include "tables/table_api.h"
#include "tables/table_streams.h"

namespace {

constexpr u32 kLineWidth = 2048;

// A queue that has been taken from its connection, which may end while the queue is sent.
class TakenQueue {
 public:
  explicit TakenQueue(ZopCntl& connection)
      : table(std::exchange(connection.queue, nullptr)),
        stream(std::exchange(connection.queue_stream, nullptr)) {
    connection.state.spooled = false;
  }
  ~TakenQueue() {
    zop_resize(stream, 0);
    if (!table) return;
    for (u32 line = ItFillU(table); line != 0; --line)
      wipe_bytes(ItGetLineU(table, line), kLineWidth);
    ItDeleteU(table);
  }
  TakenQueue(const TakenQueue&) = delete;
  TakenQueue& operator=(const TakenQueue&) = delete;

  const ITAB_H table;
  ItsStream* const stream;
};

bool make_queue(ZopCntl& connection) {
  if (!connection.queue) connection.queue = ItCreateU(u"Q", kLineWidth, 0, 0);
  void* memory = connection.queue ? zop_resize(nullptr, sizeof(ItsStream)) : nullptr;
  if (!memory) return false;
  connection.queue_stream = new (memory) ItsStream;
  return ItsOpen(connection.queue, kItsWrite, connection.queue_stream, nullptr) == ITS_OK;
}

bool append(ZopCntl& connection, const void* bytes, u32 length) {
  if (!connection.queue_stream && !make_queue(connection)) return false;
  i32 result = ITS_ERROR;
  return tables::attempt([&] { result = ItsWrite(connection.queue_stream, bytes, length); }) &&
         result == ITS_OK;
}

i32 send(ZopCntl& connection, const TakenQueue& queue) {
  zop_trace_io(&connection, u"SENDING QUEUE ..", nullptr, 0);
  for (u32 line = 1, left = ItsTell(queue.stream); left != 0; ++line) {
    const u32 length = std::min(left, kLineWidth);
    const void* bytes = ItGetLineU(queue.table, line);
    if (!bytes) {  // a table that could not grow may have lost its lines
      zop_fail(connection, ZOPIO_ERROR_SYSERROR);
      return 1;
    }
    if (zop_write(connection, bytes, length) != ZOPIO_OK) return 1;
    left -= length;
  }
  zop_trace_io(&connection, u"QUEUE FLUSHED", nullptr, 0);
  return 0;
}

void start_spooling(ZopCntl& connection) {
  if (!connection.state.writing && ox_zopflush(connection.handle) != ZOPIO_OK) return;
  // What is waiting in the buffer goes through the queue too, and is counted when that is sent.
  u64& written = connection.statistics.write_bytes;
  written -= std::min<u64>(written, zop_buffered_output(connection));
  connection.state.reading = false;
  connection.state.writing = connection.state.spooled = true;
}

}  // namespace

void ox_zopqueue(ZOP_HANDLE handle, QueueMode mode) {
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection || connection->state.closed) return;
  if (connection->state.spooled) {
    if (mode == kQueueSend) ox_zopflush_queue(handle);
  } else if (mode == kQueueStart) {
    start_spooling(*connection);
  } else if (mode == kQueueDrop) {
    zop_drop_output_queue(connection);
    ox_zopflush(handle);
  }
}

i32 ox_zopspool(ZOP_HANDLE handle, const void* bytes, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) {
    zop_report_bad_handle(handle);
    return 1;
  }
  if (append(*connection, bytes, length)) return 0;
  zop_fail(*connection, ZOPIO_ERROR_NOMEM);
  return 1;
}

i32 ox_zopflush_queue(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_admit(zop_get_globals(), handle).connection;
  if (!connection) return 1;
  if (connection->state.spooled && zop_buffered_output(*connection) != 0) {
    zop_trace_io(connection, u"FLUSH BUFFER TO OUTPUT QUEUE ..", nullptr, 0);
    if (ox_zopspool(handle, connection->io.start, zop_buffered_output(*connection)) != 0) return 1;
    zop_empty_buffer(*connection);
  }
  const TakenQueue queue(*connection);
  return queue.stream ? send(*connection, queue) : 0;
}

void zop_drop_output_queue(ZopCntl* connection) { const TakenQueue dropped(*connection); }
