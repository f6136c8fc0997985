#include "core/connection_lifecycle.h"

#include <cstring>

#include "core/call_statistics.h"
#include "core/connection_buffer.h"
#include "core/connection_ending.h"
#include "core/connection_errors.h"
#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/connection_queries.h"
#include "core/dialogue.h"
#include "core/driver_call.h"
#include "core/error_file.h"
#include "core/freed_handles.h"
#include "core/hooks.h"
#include "core/io_trace.h"
#include "core/last_error.h"
#include "core/output_queue.h"
#include "core/settings.h"
#include "core/statistics_trace.h"
#include "core/trace_files.h"
#include "core/transport_drivers.h"
#include "platform/clocks.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"oxzopio";
constexpr u32 kLongestName = 127;

// ---- Beginning -------------------------------------------------------------------------------
// Null when the thread has no block.
ZopThreadGlobals* begin_attempt() {
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread) return nullptr;
  zop_free_failed_open();
  thread->last = {};
  return thread;
}

// Runs start(connection) on a new block and answers its handle. When that fails or throws, the
// block is remembered, since nobody else knows it.
template <class Start>
ZOP_HANDLE start_connection(ZopThreadGlobals& thread, TextView destination, u32 type, Start start) {
  ZopCntl* connection = zop_get_cntl(open_new());
  if (!connection) return 0;
  const HeldTurn turn(connection->handle);
  zop_set_current(thread, *connection);
  connection->destination_length = set_text(connection->destination, destination);
  connection->type = connection->driver_id = static_cast<ConnectionType>(type);
  connection->layout_variant = zop_type_layout(type);

  struct Attempt {
    ZopThreadGlobals& thread;
    ConnectionRef ref;
    bool succeeded = false;
    ~Attempt() {
      if (!succeeded) thread.failed_open = ref;
    }
  } attempt = {thread, ConnectionRef::of(*connection)};
  attempt.succeeded = start(*connection);
  zop_tell_ignored_variables();
  return attempt.succeeded ? attempt.ref.handle : 0;
}

// Makes sure that a failure of the driver's open or accept has a code.
bool has_started(const DriverOutcome& outcome) {
  if (outcome.answer != 0) {
    if (outcome.recorded == ZOPIO_OK) zop_report_io_error(ZOPIO_ERROR_SYSERROR);
    return false;
  }
  if (outcome.connection && outcome.connection->io.start) return true;
  zop_report_io_error(ZOPIO_ERROR_NO_BUFFER);
  return false;
}

void trace_conversation(ZopCntl& connection) {
  if (!connection.traced) return;
  const DriverText text = zop_driver_text(zop_driver_info(connection));
  if (text[0] != 0) zop_trace_io(&connection, text.data(), nullptr, 0);
}

u32 compression_to_offer(const ZopCntl& connection, const ZopOpenInfo& info) {
  const bool declined = info.kind != u'R' && connection.type != kTypeAdo &&
                        text_of(info.host).starts_with(u"%%ZOPSERVER%%");
  return declined ? 0 : kAllowsCutLines | kAllowsCompression;
}

bool connect(ZopCntl& connection, ZopOpenInfo& info, ZopOpenOptions* options) {
  const ZOP_HANDLE handle = connection.handle;
  if (zopio_setopt(&connection, &info, options) != 0 || zop_select_driver(handle) != 0)
    return false;
  zop_stx_open_start(handle);
  zop_trace_io(&connection, u"OPEN", nullptr, 0);
  if (!has_started(zop_call_driver(connection, [&](auto& driver, auto* block) {
        return driver.open(&connection, &info, block, options);
      }))) {
    return false;
  }
  connection.state.opened = true;
  connection.dump_filter.begin_with_prefix(zop_buffered_output(connection));
  trace_conversation(connection);
  connection.compression_level =
      zop_drv_option(handle, kOptionCompression, compression_to_offer(connection, info));
  // Load balancing has written its choice into the records.
  connection.partner.system_number = zop_system_number(info);
  set_text(connection.partner.host,
           options ? text_of(options->host) : up_to_blank(text_of(info.host)));
  connection.role = kRoleClient;
  zop_stx_xml_handle_open(handle);
  return true;
}

bool accept(ZopCntl& connection, void* argument, u32 value) {
  const ZOP_HANDLE handle = connection.handle;
  connection.state.accepted = connection.state.reading = true;
  connection.role = kRoleServer;
  connection.traced = zop_traces_all_bytes();
  if (zop_type_is_channel(connection.type)) {
    set_text(connection.own_kind, u"E");
    if (!zop_make_type_information(connection)) {
      TRACE_ERROR(u"ZOP:ox_accept() no memory for type info\n.");
    }
  }
  if (zop_select_driver(handle) != 0) return false;
  if (!zop_driver(connection).accept) {
    zop_report_io_error(ZOPIO_ERROR_ILL_TYPE);
    return false;
  }
  const DriverOutcome outcome = zop_call_driver(
      connection, [&](auto& driver, auto* block) { return driver.accept(block, argument, value); });
  if (outcome.connection) {
    zop_stx_set_conv_id(handle, zop_driver_info(connection).data());
    zop_stx_open_start(handle);
    zop_trace_io(&connection, u"ACCEPT", nullptr, 0);
  }
  if (!has_started(outcome)) return false;
  trace_conversation(connection);
  zop_stx_xml_handle_open(handle);
  return true;
}

// ---- Ending ----------------------------------------------------------------------------------
// Drivers and handlers may close or free the connection that they are told of. So each is taken out
// before it is called, and the connection is looked up again afterwards.

struct Caller {
  const VEM_UC* module;
  u32 line;
};

void trace_step(ZopCntl& connection, const VEM_UC* step, Caller caller) {
  if (!zop_is_io_traced(connection)) return;
  VEM_UC text[300];
  snprintfTruncU16(text, std::size(text), u"%s %s %d", step, caller.module, caller.line);
  zop_trace_io(&connection, text, nullptr, 0);
}

void detach_deltas(ZOP_HANDLE handle) {
  if (zop_hooks.detach_deltas) zop_hooks.detach_deltas(handle);
}

void call_attached(ZopCntl& connection, ZOP_ON_HANDLE& slot, const VEM_UC* name) {
  const ZOP_ON_HANDLE handler = std::exchange(slot, nullptr);
  if (!handler) return;
  ZOP_TRACE(connection, u"Call registered %s handler for handle %d", name, connection.handle);
  const KeptFailure reason;  // for which the connection ends
  const ConnectionRef ref = ConnectionRef::of(connection);
  void* const context = connection.attached.context;
  const void* const outer = std::exchange(connection.handler_thread, platform::thread_mark());
  {
    const OthersTurn others(&connection);
    handler(ref.handle, 0, context);
  }
  if (ref.get()) connection.handler_thread = outer;
}

// Whether another thread is telling the program of the end, and then frees the connection.
bool leave_to_handler(ZopCntl& connection) {
  const void* const thread = connection.handler_thread;
  if (thread == nullptr || thread == platform::thread_mark()) return false;
  return connection.free_behind_handler = true;
}

void close_transport(ZopCntl& connection, Caller caller) {
  if (connection.state.closed) return;
  zop_stx_xml_handle_close(connection.handle);
  trace_step(connection, u"CLOSE", caller);
  connection.state.closed = true;
  connection.transport_left = connection.turn.is_in_transport();
  const auto close = zop_driver(connection).close;
  if (close && !connection.transport_left) close(&connection.driver);
}

void release_resources(ZopCntl& connection) {
  detach_deltas(connection.handle);
  if (!connection.transport_left) zop_release_io_buffer(connection);
  zop_drop_output_queue(&connection);
  zop_resize(std::exchange(connection.object_call, nullptr), 0);
  zop_release(connection.scratch);
  zop_release_credentials(connection.logon);
  zop_release(connection.client_id.bytes);
  zop_release(connection.client_id.own);
}

void release_objects(ZopCntl& connection) {
  const ConnectionRef ref = ConnectionRef::of(connection);
  if (connection.object_table) zop_hooks.release_objects(&connection);
  if (ref.get()) connection.object_table = nullptr;
}

void close_connection(ZopCntl& connection, Caller caller) {
  const ConnectionRef ref = ConnectionRef::of(connection);
  ZopTrustedLogon& trusted = connection.logon.trusted;
  if (trusted.kind != 0 && trusted.close) std::exchange(trusted.close, nullptr)(ref.handle);
  if (ref.get()) close_transport(connection, caller);
  if (ref.get()) release_resources(connection);
  if (ref.get()) release_objects(connection);
  if (ref.get()) call_attached(connection, connection.attached.on_close, u"onClose");
  if (!ref.get()) return;
  zop_release(connection.object_ids);
  zop_release(connection.partner.code_page_list);
  zop_release(connection.type_information);
}

void free_connection(ZopCntl& connection, Caller caller) {
  if (leave_to_handler(connection)) return;
  const ConnectionRef ref = ConnectionRef::of(connection);
  trace_step(connection, u"FREE", caller);
  detach_deltas(ref.handle);
  close_connection(connection, caller);
  if (ref.get() && leave_to_handler(connection)) return;
  if (ref.get()) call_attached(connection, connection.attached.on_free, u"onFree");
  if (!ref.get()) return;
  zop_release(connection.reason);
  connection.attached = {};
  if (const ZOP_ON_HANDLE callback = std::exchange(connection.free_callback, nullptr)) {
    callback(ref.handle, 0, std::exchange(connection.free_argument, nullptr));
  }
  if (!ref.get()) return;
  PartnerIdentity& partner = connection.partner;  // whose hosts may be routes with passwords
  wipe_bytes(partner.host, sizeof partner.host);
  wipe_bytes(partner.tp_host, sizeof partner.tp_host);
  zop_close_left_transport(connection);
  if (ref.get()) zop_release_block(connection);
}

void close_one(ZOP_HANDLE handle, Caller caller) {
  const HeldTurn turn(handle, TurnFor::kEnding);
  ZopCntl* const connection = zop_get_usable_cntl(handle);
  if (!connection) return;
  const ConnectionRef ref = ConnectionRef::of(*connection);
  close_connection(*connection, caller);
  if (ref.get() && connection->free_behind_handler) free_connection(*connection, caller);
}

// After a longjmp out of them.
void forget_left_waits(ZopThreadGlobals& thread) {
  thread.transport_waits = 0;
  zop_for_each_block([&](ZopCntl& connection) {
    if (!connection.turn.is_awaiting_input_here()) return;
    connection.turn.take(TurnFor::kLook);
    if (connection.turn.forget_left_wait()) {
      zop_close_left_transport(connection);
    } else {
      ++thread.transport_waits;
    }
    connection.turn.give_back();
  });
}

// That somebody has yet to answer, or to hear the answer of.
bool has_call(const ZopCntl& connection) {
  return connection.calls.owed != 0 || connection.calls.awaited != 0;
}

// That has not ended.
bool is_another(ThrId thread) { return thread != ThrGetCurrentId() && ThrGetOsId(thread) != 0; }

// Whether a caller awaits the answer of a function that runs, maybe in this thread, or that leaves.
bool owes_answer(const ZopCntl& connection) {
  const OpenCalls& calls = connection.calls;
  const bool is_served = calls.functions != 0 || connection.turn.is_awaiting_input();
  return (calls.owed != 0 && is_served) || connection.turn.is_answering_in_wait();
}

// Whether nobody misses a connection whose turn this thread has. Another thread may be in the
// program's code for it or amid a call, has yet to hand it out, or to ask why it has ended.
bool is_idle(const ZopCntl& connection) {
  const OpenCalls& calls = connection.calls;
  // Who has begun a call may have left the rest to others.
  if (has_call(connection) && is_another(connection.owner)) return false;
  if (has_call(connection) || calls.functions != 0 || calls.receiving || calls.composing) {
    return !is_another(calls.thread);
  }
  const bool is_used = connection.state.opening || connection.state.closed ||
                       connection.handler_thread != nullptr || connection.type == kTypePlayback;
  return !is_used || !is_another(connection.owner);
}

// What this thread may end of the marked ones, with its turn. If it goes on with what it does, not
// where a function of its own runs, or a signal has struck it at work.
template <class Visit>
void for_each_spare(bool goes_on, Visit visit) {
  zop_for_each_connection([&](ZOP_HANDLE handle, ZopCntl& connection) {
    if (!connection.state.unwanted) return;
    const CurrentConnection current(handle, TurnFor::kIfSpare);
    if (!connection.turn.is_mine() || !connection.in_use || !is_idle(connection)) return;
    if (!goes_on || (current.is_outermost() && !owes_answer(connection))) visit(connection);
  });
}

// Whatever fails here, the connection is ended next.
void abort_transport(ZopCntl& connection, Caller caller) {
  if (connection.state.closed || connection.turn.is_in_transport()) return;
  const ConnectionRef ref = ConnectionRef::of(connection);
  if (connection.state.writing) ox_zopflush(ref.handle);
  if (!ref.get()) return;
  connection.state.writing = false;
  trace_step(connection, u"ABORT", caller);
  const auto abort = zop_driver(connection).abort;
  if (abort && !connection.state.closed) abort(&connection.driver);
}

IoCode end_all(Caller caller) {
  if (!zop_handle_table_ready()) return zop_report_bad_handle(0);
  ox_zopclose(0, caller.module, caller.line);
  ox_zopfree(0, caller.module, caller.line);
  return ZOPIO_ABORTED;
}

void free_if_there(ConnectionRef ref, Caller caller) {
  if (ref.get()) ox_zopfree(ref.handle, caller.module, caller.line);
}

IoCode end_for_cancel(ConnectionRef ref, IoCode code = ZOPIO_ERROR_DEALLOCATED) {
  free_if_there(ref, {kTraceModule, __LINE__});
  return code;
}

IoCode break_off_call(ZopCntl& connection, bool soft) {
  const ConnectionRef ref = ConnectionRef::of(connection);
  const IoCode arrived = ox_zoplisten(ref.handle);
  if (arrived == ZOPIO_OK) return ZOPIO_REPLY_ARRIVED;
  if (arrived != ZOPIO_NOTHING_ARRIVED) return end_for_cancel(ref, arrived);

  connection.state.reading = false;
  const DriverOutcome outcome = zop_call_driver(
      connection, [&](auto& driver, auto* block) { return driver.cancel(block, soft); });
  if (!outcome.connection || outcome.answer == -1) return end_for_cancel(ref);
  if (outcome.answer != 0) {
    return end_for_cancel(ref, zop_fail(*outcome.connection, ZOPIO_ERROR_INTERNAL));
  }
  detach_deltas(ref.handle);
  ox_drvstate(&connection.driver, kEventMessageEnded);
  ox_drvstate(&connection.driver, kEventCurrentHandle);
  zop_note_reply(ref.handle);
  return zop_reset_output(ref.handle);
}

// ---- Resetting the partner -------------------------------------------------------------------
ZOP_RC close_instead_of_reset(ZOP_HANDLE handle, const VEM_UC* reason) {
  ZOP_TRACE(handle, u"%s", reason);
  zopClose(handle, kTraceModule, __LINE__);
  return ZOP_CLOSED;
}

}  // namespace

ZOP_HANDLE ox_zopopen(const VEM_UC* destination, u32 destination_length, u32 group_key,
                      const VEM_UC* partner, u32 partner_length, u32 type, ZopOpenInfo* info,
                      ZopOpenOptions* options) {
  ZopThreadGlobals* thread = begin_attempt();
  if (!thread) return 0;
  if (destination_length > kLongestName || partner_length > kLongestName) {
    zop_report_io_error(ZOPIO_ERROR_TOOLONG);
    return 0;
  }
  const TextView name = destination && destination_length != 0
                            ? TextView(destination, destination_length)
                            : u"<unknown>";
  return start_connection(*thread, name, type, [&](ZopCntl& connection) {
    const ConnectionRef ref = ConnectionRef::of(connection);
    connection.group_key = group_key;
    if (partner) {
      connection.partner.name_length = set_text(connection.partner.name, {partner, partner_length});
    }
    if (connect(connection, *info, options)) return true;
    if (ref.get()) close_connection(connection, {kTraceModule, __LINE__});
    return false;
  });
}

ZOP_HANDLE zop_hand_out(ZOP_HANDLE handle) {
  if (ZopCntl* const connection = zop_get_cntl(handle)) connection->state.opening = false;
  return handle;
}

ZOP_HANDLE ox_zopaccept(u32 type, void* argument, u32 value) {
  const bool timed = zop_settings.trace_time == 1;
  if (timed) zop_error_printf(0, u"-> ox_zopaccept\n");
  ZopThreadGlobals* thread = begin_attempt();
  if (!thread) return 0;
  const ZOP_HANDLE handle =
      start_connection(*thread, u"< accepted >", type,
                       [&](ZopCntl& connection) { return accept(connection, argument, value); });
  if (timed && handle != 0) zop_error_printf(0, u"<- ox_zopaccept\n");
  return handle;
}

void zop_free_all(void (*leave)(ZOP_HANDLE), const VEM_UC* module, u32 line) {
  // Marked first: a thread that begins to wait for a caller sees that, or is seen. What others open
  // from now on stays.
  const ThrId thread = ThrGetCurrentId();
  zop_for_each_connection([&](ZOP_HANDLE, ZopCntl& connection) {
    const bool is_own = !connection_table::owner_check || connection.owner == thread;
    if (is_own) connection.state.unwanted = true;
  });
  const bool goes_on = leave != nullptr;
  bool awaits_caller = false;
  for_each_spare(goes_on, [&](const ZopCntl& connection) {
    const Turn& turn = connection.turn;
    awaits_caller |= turn.is_awaiting_input() && !turn.is_awaiting_input_here();
  });
  if (awaits_caller) platform::sleep_us(kLastCallerMs * 1000);
  for_each_spare(goes_on, [&](ZopCntl& connection) {
    const ConnectionRef ref = ConnectionRef::of(connection);
    connection.turn.change_to(TurnFor::kEnding);
    if (goes_on) leave(ref.handle);
    if (ref.get() != nullptr) free_connection(connection, {module, line});
  });
  zop_close_thread_traces(thread_block::current);
}

ZopCntl* zop_close_unwanted(ZopCntl& connection) {
  const bool is_needed = has_call(connection) || connection.type == kTypePlayback;
  if (is_needed || connection.turn.is_awaiting_input()) return &connection;
  const ConnectionRef ref = ConnectionRef::of(connection);
  ox_zopclose(ref.handle, kTraceModule, __LINE__);
  return ref.get();
}

void zop_close_left_transport(ZopCntl& connection) {
  if (!connection.transport_left || connection.turn.is_in_transport()) return;
  connection.transport_left = false;
  zop_release_io_buffer(connection);
  if (const auto close = zop_driver(connection).close) close(&connection.driver);
}

void zop_free_failed_open() {
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread) return;
  if (thread->transport_waits != 0) forget_left_waits(*thread);
  thread->patience_ms = 0;  // of a ZopCloseU(0) that a longjmp has left
  const ConnectionRef failed = std::exchange(thread->failed_open, {});
  free_if_there(failed, {kTraceModule, __LINE__});
  zop_end_rest(failed);
}

void ox_zopclose(ZOP_HANDLE handle, const VEM_UC* module, u32 line) {
  if (handle != 0) return close_one(handle, {module, line});
  const ThrId thread = ThrGetCurrentId();
  zop_for_each_connection([&](ZOP_HANDLE each, ZopCntl& connection) {
    if (connection.owner != thread || connection.state.accepted) return;
    const HeldTurn turn(each, TurnFor::kIfIdle);
    if (!turn.is_refused() && is_idle(connection)) close_one(each, {module, line});
  });
}

i32 zop_close_nonzero(ZOP_HANDLE handle) {
  if (handle != 0) ox_zopclose(handle, kTraceModule, __LINE__);
  return 0;
}

void ox_zopfree(ZOP_HANDLE handle, const VEM_UC* module, u32 line) {
  if (!zop_handle_table_ready()) return;
  if (handle == 0) return zop_free_all(nullptr, module, line);
  const HeldTurn turn(handle, TurnFor::kEnding);
  if (ZopCntl* connection = zop_get_usable_cntl(handle)) {
    free_connection(*connection, {module, line});
  }
  zop_close_thread_traces(thread_block::current);
}

IoCode ox_zopabort(ZOP_HANDLE handle, const VEM_UC* module, u32 line) {
  if (handle == 0) return end_all({module, line});
  const HeldTurn turn(handle, TurnFor::kEnding);
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return zop_report_bad_handle(handle);
  const ConnectionRef ref = ConnectionRef::of(*connection);
  abort_transport(*connection, {module, line});
  if (ref.get()) close_connection(*connection, {module, line});
  free_if_there(ref, {module, line});
  return ZOPIO_ABORTED;
}

IoCode ox_zopabort_all(ZOP_HANDLE handle, const VEM_UC* module, u32 line) {
  if (handle == 0) return end_all({module, line});
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return zop_report_bad_handle(handle);
  // The buffer holds the end of the queued output, which makes no sense without its beginning.
  if (connection->state.spooled) zop_empty_buffer(*connection);
  zop_drop_output_queue(connection);
  abort_transport(*connection, {module, line});
  return end_all({module, line});
}

IoCode ox_zopcancel(ZOP_HANDLE handle, u32 mode) {
  const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
  if (!connection) return refusal;
  if (const IoCode code = zop_end_output(*connection)) return code;
  if (connection->state.closed) return zop_fail(*connection, ZOPIO_ERROR_DEALLOCATED);
  if (!zop_driver(*connection).cancel) return ZOPIO_NOT_SUPPORTED;
  const ConnectionRef ref = ConnectionRef::of(*connection);
  if (zop_awaits_reply(*connection)) {
    if (connection->role == kRoleClient) {
      const IoCode code = break_off_call(*connection, mode == kCancelSoft);
      const bool ends_anyway = code == ZOPIO_REPLY_ARRIVED && mode == kCancelAndClose;
      if (code != ZOPIO_OK && !ends_anyway) return code;
    } else if (mode != kCancelAndClose) {
      return ZOPIO_NOT_SUPPORTED;
    }
  }
  return mode == kCancelAndClose ? end_for_cancel(ref) : ZOPIO_OK;
}

i32 ox_zopdrvctl(ZOP_HANDLE handle, u32 code, u32 value, u64 long_value, i32 output_length,
                 void* output) {
  if (output && output_length > 0) std::memset(output, 0, static_cast<std::size_t>(output_length));
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return zop_report_bad_handle(handle);
  const auto control = zop_driver(*connection).control;
  return control ? control(&connection->driver, code, value, long_value, output_length, output) : 0;
}

bool zop_partner_can_reset(const ZopCntl& connection) {
  return connection.partner.kind[0] == u'3' && connection.partner.release[0] >= u'4';
}

ZOP_RC ox_zopreset_send(ZOP_HANDLE handle, ZopCntl* connection, ZopDriverBlock* block) {
  if (!connection) return ZOP_INVALID_HANDLE;
  if (const VEM_UC kind = connection->partner.kind[0]; kind == u'E' || kind == u'R') {
    return close_instead_of_reset(handle, u"SYSTEM_RESET_ZOP_SERVER. Close connection now,\n");
  }
  if (!zop_partner_can_reset(*connection)) return ZOP_OK;

  if (bool writing, sent;
      zop_output_state(handle, &writing, &sent) == ZOPIO_OK && writing && sent) {
    ZOP_TRACE(handle, u"SetAbort on pending write, send Abort\n");
    zopAbort_ex(handle, u"RESET_ON_BROKEN_WRITE", kTraceModule, __LINE__);
    return ZOP_CLOSED;
  }
  if (zop_reset_output(handle) != ZOPIO_OK) {
    return close_instead_of_reset(handle, u"ox_zopreset_send failed. Close connection now,\n");
  }
  if (const ZOP_RC rc = zop_hooks.call_and_receive(handle, u"SYSTEM_RESET_ZOP_SERVER")) return rc;
  detach_deltas(handle);
  ox_drvstate(block, kEventMessageEnded);
  return ZOP_OK;
}

ZOP_RC ox_zopreset_send_h(ZOP_HANDLE handle) {
  return ox_zopreset_send(handle, zop_get_cntl(handle), zop_get_drvblock(handle));
}
