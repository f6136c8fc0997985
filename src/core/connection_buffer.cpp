#include "core/connection_buffer.h"

#include <source_location>

#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/dialogue.h"
#include "core/driver_call.h"
#include "core/hooks.h"
#include "core/io_trace.h"
#include "core/last_error.h"
#include "core/output_queue.h"
#include "core/settings.h"
#include "core/trace_files.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kModule[] = u"oxzopio";

// ---- Failures --------------------------------------------------------------------------------
void end_lost_connection(ZopCntl& connection) {
  if (connection.role != kRoleServer) return ox_zopclose(connection.handle, kModule, __LINE__);
  connection.state.writing = false;  // or the abort would try to flush once more
  ox_zopabort(connection.handle, kModule, __LINE__);
}

bool succeeded(const DriverOutcome& outcome) { return outcome.answer == 0 && outcome.connection; }

// Makes a driver's failure the error state, and ends the connection when the partner has gone.
IoCode take_failure(const DriverOutcome& outcome, bool ends_connection = false,
                    u32 line = std::source_location::current().line()) {
  const IoCode code = outcome.recorded;
  if (!outcome.connection) {
    if (outcome.answer != 0 && code != ZOPIO_OK) return code;
    return zop_report_io_error(ZOPIO_ERROR_DEALLOCATED, kModule, line);
  }
  if (code == ZOPIO_OK) return zop_fail(*outcome.connection, ZOPIO_ERROR_SYSERROR, line);
  SetErrorState(outcome.connection->handle, code, line);
  if (ends_connection || code == ZOPIO_ERROR_DEALLOCATED) end_lost_connection(*outcome.connection);
  return code;
}

// The code that the output queue has recorded, unless the end of the connection has cleared it.
IoCode queue_failure() {
  const IoCode code = zop_get_globals()->last.io_error;
  return code != ZOPIO_OK ? code : zop_report_io_error(ZOPIO_ERROR_DEALLOCATED);
}

IoCode check_open(ZopCntl& connection) {
  if (connection.state.closed) return zop_fail(connection, ZOPIO_ERROR_DEALLOCATED);
  return connection.io.start ? ZOPIO_OK : zop_fail(connection, ZOPIO_ERROR_NO_BUFFER);
}

// ---- Writing ---------------------------------------------------------------------------------
// Hands what the buffer holds to the driver, or to the queue.
IoCode send_buffer(ZopCntl& connection, bool last) {
  const u8* bytes = connection.io.start;
  const u32 length = zop_buffered_output(connection);
  if (connection.state.spooled) {
    zop_trace_io(&connection, u"SPOOLING TO OUTPUT QUEUE", nullptr, 0);
    if (ox_zopspool(connection.handle, bytes, length) != 0) return queue_failure();
  } else {
    zop_trace_io(&connection, u"WRITE", bytes, length);
    // A piece that doesn't leave stays in the buffer, and an abort would show it a second time.
    const SecretFilter behind_piece = connection.dump_filter;
    connection.dump_filter.lose_track();
    const DriverOutcome outcome = zop_call_driver(connection, [&](auto& driver, auto* block) {
      return driver.write(block, bytes, length, last);
    });
    if (!succeeded(outcome)) return take_failure(outcome);
    connection.dump_filter = behind_piece;
  }
  zop_empty_buffer(connection);
  return ZOPIO_OK;
}

IoCode flush(ZopCntl& connection) {
  const ConnectionState& state = connection.state;
  if (const IoCode code = check_open(connection)) return code;
  if (state.spooled && ox_zopflush_queue(connection.handle) != 0) return queue_failure();
  if (state.writing && zop_buffered_output(connection) != 0) {
    if (const IoCode code = send_buffer(connection, true)) return code;
  }
  zop_empty_buffer(connection);
  connection.dump_filter.begin_message();
  if (!state.reading && !state.writing) return ZOPIO_OK;

  zop_trace_io(&connection, state.reading ? u"FLUSH (READ)" : u"FLUSH(WRITE)", nullptr, 0);
  const DriverOutcome outcome = zop_call_driver(connection, [&](auto& driver, auto* block) {
    return state.reading ? driver.flush_read(block) : driver.flush_write(block);
  });
  if (!succeeded(outcome)) return take_failure(outcome);
  if (state.reading) zop_message_end_reset(&connection);
  return ZOPIO_OK;
}

// The header is written through this layer too, so the message counts as started before.
IoCode start_message(ZopCntl& connection) {
  connection.state.message_started = true;
  if (!zop_hooks.put_connect_header) return ZOPIO_OK;
  const ConnectionRef ref = ConnectionRef::of(connection);
  const IoCode code = zop_hooks.put_connect_header(connection.handle);
  if (!ref.get()) return code != ZOPIO_OK ? code : zop_report_io_error(ZOPIO_ERROR_DEALLOCATED);
  if (code == ZOPIO_OK) return check_open(connection);
  SetErrorState(ref.handle, code, __LINE__);
  return code;
}

IoCode turn_to_writing(ZopCntl& connection) {
  ConnectionState& state = connection.state;
  if (const IoCode code = state.reading ? flush(connection) : check_open(connection)) return code;
  state.reading = state.waiting = false;
  state.writing = true;
  return state.message_started ? ZOPIO_OK : start_message(connection);
}

// ---- Reading ---------------------------------------------------------------------------------
IoCode turn_to_reading(ZopCntl& connection) {
  if (const IoCode code = zop_end_output(connection)) return code;
  if (const IoCode code = check_open(connection)) return code;
  connection.state.reading = true;
  return ZOPIO_OK;
}

// Lets receive(block, buffer, room, received) of the driver fill the buffer behind what is unread.
template <class Receive>
DriverOutcome receive_piece(ZopCntl& connection, Receive receive) {
  IoBuffer& io = connection.io;
  const u32 kept = io.unread;
  const u32 room = io.size - kept;
  if (kept != 0) std::memmove(io.start, io.cursor, kept);
  io.cursor = io.start;
  u32 received = 0;
  DriverOutcome outcome = zop_call_driver(connection, [&](auto&, ZopDriverBlock* block) {
    return receive(block, io.start + kept, room, &received);
  });
  if (!outcome.connection) return outcome;
  if (received > room) {
    received = 0;
    outcome.answer = 1;
  }
  io.received = received;
  io.unread = kept + received;
  io.room = 0;
  if (received != 0) io.later_piece = std::exchange(io.within_message, true) || kept != 0;
  return outcome;
}

bool is_end(IoCode code) {
  return code == ZOPIO_ERROR_DEALLOCATED || code == ZOPIO_ERROR_CANCELLED;
}

// A driver that fails with a message and without data has got that text from the partner.
void take_partners_message(DriverOutcome& outcome) {
  const TextView message = zop_get_message();
  if (!outcome.connection || outcome.connection->io.received != 0 || message.empty()) return;
  zop_trace_io(outcome.connection, u"FREE-Message", message.data(),
               static_cast<u32>(message.size() * sizeof(VEM_UC)));
  if (!is_end(outcome.recorded)) outcome.recorded = zop_report_io_error(ZOPIO_ERROR_MESSAGE);
}

IoCode take_read_failure(DriverOutcome outcome) {
  take_partners_message(outcome);
  const IoCode code = outcome.recorded;
  return take_failure(outcome, is_end(code) || code == ZOPIO_ERROR_MESSAGE);
}

IoCode refill(ZopCntl& connection, const VEM_UC* operation) {
  const DriverOutcome outcome = receive_piece(connection, zop_driver(connection).read);
  const IoBuffer& io = connection.io;
  if (outcome.connection) {
    zop_trace_io(&connection, operation, io.start + io.unread - io.received, io.received);
  }
  if (!succeeded(outcome)) return take_read_failure(outcome);
  if (io.received == 0) {
    return zop_fail(connection, *zop_get_message() ? ZOPIO_ERROR_SYSERROR : ZOPIO_ERROR_NO_DATA);
  }
  connection.state.waiting = false;
  return ZOPIO_OK;
}

void trace_arrival(ZopCntl& connection) {
  if (connection.traced) {
    zop_trace_printf(u"\n>>>> Listen/WaitForRequest (counter = %d)\n", connection.listen_count);
  }
  const IoBuffer& io = connection.io;
  if (io.received != 0) zop_trace_io(&connection, u"LISTEN", io.start, io.received);
}

IoCode listen_within(ZOP_HANDLE handle, i32 timeout, const VEM_UC* operation) {
  if (!zop_get_cntl_any(handle)) {
    if (zop_traces_all()) {
      zop_trace_printf(u"ZOP Error> %s [%u] handle not referenced\n", operation, handle);
    }
    return ZOPIO_ERROR_NOHANDLE;
  }
  if (ZopCntl* connection = zop_get_usable_cntl(handle)) connection->wait_timeout = timeout;
  return ox_zoplisten_wait(handle);
}

}  // namespace

Admission connection_buffer::admit_slowly(ZopThreadGlobals* thread, ZOP_HANDLE handle) {
  if (!thread) {
    if (zop_get_usable_cntl(handle)) SetErrorState(handle, ZOPIO_ERROR_NOMEM, __LINE__);
    return {nullptr, ZOPIO_ERROR_NOMEM};
  }
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (const IoCode state = CheckErrorState(handle, __LINE__)) {
    if (connection) zop_tell_again(*connection);
    return {nullptr, state};
  }
  if (!connection) return {nullptr, zop_report_bad_handle(handle)};
  zop_set_current(*thread, *connection);
  return {connection, ZOPIO_OK};
}

IoCode connection_buffer::write_slowly(ZopCntl& connection, const u8* bytes, u32 length) {
  if (const IoCode code = turn_to_writing(connection)) return code;
  for (u32 left = length;;) {
    const u32 part = std::min(left, connection.io.room);
    zop_buffer_put(&connection, bytes, part);
    bytes += part;
    left -= part;
    if (left == 0) break;
    if (const IoCode code = send_buffer(connection, false)) return code;
  }
  if (!connection.state.spooled) connection.statistics.write_bytes += length;
  return ZOPIO_OK;
}

IoCode connection_buffer::read_slowly(ZopCntl& connection, u8* target, u32 length) {
  if (const IoCode code = turn_to_reading(connection)) return code;
  for (;;) {
    const u32 part = std::min(length, connection.io.unread);
    const u8* bytes = zop_take_input(connection, part);
    if (target) target = std::copy_n(bytes, part, target);
    length -= part;
    if (length == 0) return ZOPIO_OK;
    if (const IoCode code = refill(connection, u"READ")) return code;
  }
}

IoCode zop_read_ahead(ZopCntl& connection) {
  if (const IoCode code = turn_to_reading(connection)) return code;
  return refill(connection, u"READ");
}

void zop_empty_buffer(ZopCntl& connection) {
  IoBuffer& io = connection.io;
  io.cursor = io.start;
  io.room = io.size;
  io.unread = io.received = 0;
  io.within_message = io.later_piece = false;
}

IoCode zop_end_output(ZopCntl& connection) {
  if (!connection.state.writing) return ZOPIO_OK;
  if (const IoCode code = flush(connection)) return code;
  connection.state.writing = false;
  return ZOPIO_OK;
}

IoCode ox_zopwrite(ZOP_HANDLE handle, const void* bytes, u32 length) {
  const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
  return connection ? zop_write(*connection, bytes, length) : refusal;
}

IoCode ox_zopflush(ZOP_HANDLE handle) {
  const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
  return connection ? flush(*connection) : refusal;
}

IoCode ox_zopread(ZOP_HANDLE handle, void* target, u32 length) {
  const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
  return connection ? zop_read(*connection, target, length) : refusal;
}

IoCode ox_zopread_ptr(ZOP_HANDLE handle, const u8** bytes, u32 length, u32* count) {
  const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
  if (!connection) return refusal;
  if (const IoCode code = turn_to_reading(*connection)) return code;
  if (length != 0 && connection->io.unread == 0) {
    if (const IoCode code = refill(*connection, u"READ_PTR")) return code;
  }
  *count = std::min(length, connection->io.unread);
  *bytes = zop_take_input(*connection, *count);
  return ZOPIO_OK;
}

IoCode ox_zopreread(ZOP_HANDLE handle) {
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread) return zop_report_io_error(ZOPIO_ERROR_NOMEM);
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return zop_report_bad_handle(handle);
  zop_set_current(*thread, *connection);
  if (!connection->state.reading) return ZOPIO_OK;
  IoBuffer& io = connection->io;
  if (io.later_piece) return zop_fail(*connection, ZOPIO_ERROR_INTERNAL);
  io.cursor = io.start;
  io.unread = io.received;
  io.room = 0;
  return ZOPIO_OK;
}

IoCode ox_zoplisten(ZOP_HANDLE handle) { return listen_within(handle, 0, u"ox_zoplisten"); }

IoCode ox_zopwaitreq(ZOP_HANDLE handle, i32 timeout) {
  return listen_within(handle, timeout, u"ox_zopwaitreq");
}

IoCode ox_zoplisten_wait(ZOP_HANDLE handle) {
  const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
  if (!connection) return refusal;
  if (zop_has_name(*connection)) return ZOPIO_OK;
  if (!zop_awaits_input(*connection)) {
    const IoCode code = check_open(*connection);
    return code != ZOPIO_OK ? code : ZOPIO_NOTHING_ARRIVED;
  }
  if (const IoCode code = turn_to_reading(*connection)) return code;
  const auto listen = zop_driver(*connection).listen;
  if (!listen) return ZOPIO_NOT_SUPPORTED;
  IoBuffer& io = connection->io;
  if (io.unread != 0) return ZOPIO_OK;

  ++connection->listen_count;
  // Nobody knows whether the rest of an unfinished message will come, or a new one.
  if (std::exchange(io.within_message, false)) connection->dump_filter.lose_track();
  DriverOutcome outcome = receive_piece(*connection, listen);
  if (!outcome.connection) return take_failure(outcome);
  if (outcome.answer < 0) return ZOPIO_NOTHING_ARRIVED;
  trace_arrival(*connection);
  connection->listen_count = 0;
  if (outcome.answer == 0) return ZOPIO_OK;
  if (zop_awaits_reply(*connection)) take_partners_message(outcome);  // as if it had been read
  return take_failure(outcome);
}

IoCode ox_zopasync_wait(ZOP_HANDLE handle, bool asynchronous) {
  ZopThreadGlobals* thread = zop_get_globals();
  const auto [connection, refusal] = zop_admit(thread, handle);
  if (!connection) return refusal;
  if (connection->state.waiting) return zop_fail(*connection, ZOPIO_ERROR_ALREADY_WAITING);
  if (connection->state.broken) return zop_fail(*connection, ZOPIO_ERROR_SYSERROR);
  if (const IoCode code = turn_to_reading(*connection)) return code;
  connection->state.waiting = true;
  zop_trace_io(connection, asynchronous ? u"ASYNC WAIT" : u"WAIT", nullptr, 0);

  const ZopDriver& driver = zop_driver(*connection);
  const auto wait = asynchronous ? driver.async_wait : driver.wait;
  thread->last.io_error = ZOPIO_OK;
  const DriverOutcome outcome = receive_piece(*connection, [&](auto... arguments) {
    if (wait) wait(arguments...);
    return thread->last.io_error != ZOPIO_OK;
  });
  if (!outcome.connection || outcome.recorded == ZOPIO_ERROR_DEALLOCATED) {
    return take_failure(outcome);
  }
  const IoBuffer& io = connection->io;
  zop_trace_io(connection, io.received != 0 ? u"READ WHILE WAITING" : u"WAIT IGNORED", io.start,
               io.received);
  if (io.received == 0 && connection->role == kRoleServer && connection->type == kTypeXab) {
    ox_zopfree(handle, kModule, __LINE__);
  }
  return ZOPIO_WAITING;
}

IoCode zop_reset_output(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  zop_empty_buffer(*connection);
  connection->dump_filter.begin_message();
  return ZOPIO_OK;
}

i32 zop_resize_io_buffer(ZopCntl* connection, u32 size) {
  if (!connection) {
    zop_error_printf(0, u"act_cntl == NULL");
    return 1;
  }
  IoBuffer& io = connection->io;
  auto* resized = size != 0 ? static_cast<u8*>(zop_resize(io.start, size)) : nullptr;
  if (!resized) {
    zop_release_io_buffer(*connection);
    zop_report_io_error(ZOPIO_ERROR_NOMEM);
    return 1;
  }
  if (connection->traced) zop_trace_printf(u"resize I/O buffer to %ld bytes\n", size);
  io.start = resized;
  io.size = size;
  zop_empty_buffer(*connection);
  return 0;
}
