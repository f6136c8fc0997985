#include "call/server_data.h"

#include "call/api_entry.h"
#include "call/call_message_writer.h"
#include "call/call_names.h"
#include "call/received_parameter_lookup.h"
#include "call/served_tables.h"
#include "call/small_containers.h"
#include "call/table_deltas.h"
#include "core/connection_errors.h"
#include "core/container_writer.h"
#include "core/last_error.h"
#include "core/output_queue.h"
#include "core/thread_block.h"
#include "core/transaction_log.h"
#include "core/value_dump.h"
#include "text/character_classes.h"

namespace {

// ---- Receiving ----------------------------------------------------------------------------------

ReceiveResult receive_data(ZOP_HANDLE handle, ZopFindCtx& places) {
  zop_forget_name(handle);
  const ZopCntl* const connection = zop_get_cntl(handle);
  const ConnectionRef ref = connection ? ConnectionRef::of(*connection) : ConnectionRef{};
  ReceiveResult result =
      zop_extended_receive(handle, zop_find_param, &places, nullptr, nullptr, nullptr);
  if (result == RCV_OK && !zop_settle_tables(places.tables)) {
    zop_report_io_error(ZOPIO_ERROR_NOMEM);
    result = RCV_NO_MEMORY;
  }
  if (result != RCV_OK) {
    // No answer will come to delete the tables, and the rest of the message is unread.
    zop_close_after_failure(ref);
    zop_abandon_tables(places.tables);
  }
  return result;
}

// Else both sides would wait for each other.
ZOP_RC refuse_second_receive(const ZopCntl& connection) {
  if (connection.incoming.unread) return ZOP_OK;
  zop_note_refusal(u"No call has values that are still to be received");
  return ZOP_FAILURE;
}

ZOP_RC code_of(ReceiveResult result) {
  // clang-format off
  switch (result) {
    case RCV_OK:            return ZOP_OK;
    case RCV_BAD_PARAMETER: return ZOP_INVALID_PARAMETER;
    case RCV_CONVERSION:    return ZOP_CONVERSION;
    case RCV_NO_MEMORY:     return ZOP_MEMORY_INSUFFICIENT;
    default:                return ZOP_FAILURE;
  }
  // clang-format on
}

// ---- Answering ----------------------------------------------------------------------------------

IoCode write_reply(ZOP_HANDLE handle, const ZOP_PARAMETER* exporting, const ZOP_TABLE* tables) {
  ZopCallCtx reply;
  IoCode code = ZopBackNew(&reply, &kNoCallOps, handle, kCallOrdinary, kDetailPlain);
  if (code == ZOPIO_OK) code = zop_send_param_list(&reply, exporting, nullptr, tables);
  if (code != ZOPIO_OK) return code;
  zop_hand_tables_on(handle, tables);
  return ZopBackEnd(&reply);
}

IoCode write_exception(ZOP_HANDLE handle, TextView key, const ZOP_TABLE* tables) {
  ox_zopqueue(handle, kQueueSend);
  if (const IoCode code = put_empty(handle, kIdReply)) return code;
  zop_hand_tables_on(handle, tables);
  if (const IoCode code = ox_zopplog(handle)) return code;
  if (const IoCode code = put_text(handle, kIdException, key)) return code;
  return ox_zopput_end(handle);
}

IoCode write_error_message(ZOP_HANDLE handle, TextView text) {
  constexpr std::size_t kPartUnits = 50;
  const VEM_UC* part[4];
  u32 units[4];
  for (std::size_t i = 0; i < std::size(part); ++i) {
    part[i] = text.empty() ? nullptr : text.data();
    units[i] = static_cast<u32>(std::min(text.size(), kPartUnits));
    text.remove_prefix(units[i]);
  }
  return ox_zopput_error_message(handle, u"SR", 2, u"E", 1, u"000", 3, part[0], units[0], part[1],
                                 units[1], part[2], units[2], part[3], units[3]);
}

ZOP_RC after_writing(const ApiEntry& entry, IoCode code) {
  if (code != ZOPIO_OK) zop_close_after_failure(entry.ref);
  return entry.answer(zop_map_receive_rc(code));
}

template <std::size_t N>
void set_upper_case(VEM_UC (&target)[N], TextView text) {
  text = text.substr(0, N - 1);
  const auto upper = [](VEM_UC unit) { return static_cast<VEM_UC>(toupperU16(unit)); };
  *std::ranges::transform(text, target, upper).out = 0;
}

}  // namespace

ReceiveResult zop_getdata_body(ZOP_HANDLE handle, const ZOP_PARAMETER* importing,
                               ZOP_TABLE* tables) {
  zop_expect_tables(tables);
  ZopFindCtx places = {.first = importing, .tables = tables, .create_tables = true};
  const ReceiveResult result = receive_data(handle, places);
  if (result == RCV_OK) zop_free_empty_tables(tables);
  return result;
}

IoCode zop_drop_values(ZOP_HANDLE handle) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr || !connection->incoming.unread) return ZOPIO_OK;
  // The next call of a unit follows its values at once, and what is unread would pass for that.
  if (!connection->incoming.silent && !delta_shares_tables(handle)) return ZOPIO_OK;
  if (connection->calls.judging) delta_drop_reply(handle);  // a stranger must not change tables
  const ConnectionRef ref = ConnectionRef::of(*connection);
  const ReceiveResult result =
      zop_extended_receive(handle, nullptr, nullptr, nullptr, nullptr, nullptr);
  if (result == RCV_OK) return ZOPIO_OK;
  zop_close_after_failure(ref);
  return result == RCV_NO_MEMORY ? ZOPIO_ERROR_NOMEM : ZOPIO_ERROR_INTERNAL;
}

IoCode zop_send_data_body(ZOP_HANDLE handle, const ZOP_PARAMETER* exporting, ZOP_TABLE* tables) {
  zop_forget_name(handle);
  IoCode code = zop_drop_values(handle);
  if (code == ZOPIO_OK) code = write_reply(handle, exporting, tables);
  zop_delete_made_tables(tables);
  return code;
}

IoCode zop_raise_body(ZOP_HANDLE handle, const VEM_UC* key, ZOP_TABLE* tables) {
  zop_forget_name(handle);
  IoCode code = zop_drop_values(handle);
  if (code == ZOPIO_OK) code = write_exception(handle, text_or_empty(key), tables);
  delta_note_call(handle);
  zop_note_answer(handle);
  zop_delete_made_tables(tables);
  return code;
}

ZOP_RC ZopGetDataU(ZOP_HANDLE connection, const ZOP_PARAMETER* importing, ZOP_TABLE* tables) {
  const ApiEntry entry(connection, u"ZopGetData");
  if (entry.refusal) return entry.answer(entry.refusal);
  if (entry.traced) zop_trc_get_data(connection, importing, tables);
  if (const ZOP_RC rc = zop_check_param_array(importing, connection, nullptr)) {
    return entry.answer(rc);
  }
  if (const ZOP_RC rc = refuse_second_receive(*entry.connection)) return entry.answer(rc);
  const ReceiveResult result = zop_getdata_body(connection, importing, tables);
  if (result == RCV_OK && entry.traced) {
    zop_trc_function(connection, entry.name, u"Received...", importing, nullptr, tables, nullptr);
  }
  return entry.answer(code_of(result));
}

ZOP_RC ZopDynamicGetDataU(ZOP_HANDLE connection, ZOP_ON_PARAMETER on_parameter, void* user) {
  const ApiEntry entry(connection, u"ZopDynamicGetData");
  if (entry.refusal) return entry.answer(entry.refusal);
  if (on_parameter == nullptr) return entry.answer(ZOP_INVALID_PARAMETER);
  if (const ZOP_RC rc = refuse_second_receive(*entry.connection)) return entry.answer(rc);
  if (entry.traced) zop_trace_puts(u"\n>>> ZopDynamicGetData ... \n");
  ZopFindCtx places = {
      .create_tables = true, .dynamic = true, .callback = on_parameter, .user_data = user};
  return entry.answer(code_of(receive_data(connection, places)));
}

ZOP_RC ZopSendDataU(ZOP_HANDLE connection, const ZOP_PARAMETER* exporting, ZOP_TABLE* tables) {
  const ApiEntry entry(connection, u"ZopSendData", Use::kAnswer);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (entry.traced) zop_trc_send_data(connection, exporting, tables);
  if (const ZOP_RC rc = zop_check_param_array(exporting, connection, nullptr)) {
    return entry.answer(rc);
  }
  return after_writing(entry, zop_send_data_body(connection, exporting, tables));
}

ZOP_RC ZopRaiseU(ZOP_HANDLE connection, const VEM_UC* exception) {
  ZOP_TRACE(connection, u"\n>>> ZopRaise [%u] ...\n", connection);
  return ZopRaiseTablesU(connection, exception, nullptr);
}

ZOP_RC ZopRaiseTablesU(ZOP_HANDLE connection, const VEM_UC* exception, ZOP_TABLE* tables) {
  const ApiEntry entry(connection, u"ZopRaiseTables", Use::kAnswer);
  if (entry.refusal) return entry.answer(entry.refusal);
  VEM_UC key[1024];
  set_upper_case(key, text_or_empty(exception));
  if (entry.traced) zop_trc_raise(connection, key);
  if (zop_tlog_log_open()) {
    const ZopThreadGlobals* const thread = zop_get_globals();
    zop_tlog_log_write(kTlogRaise, thread != nullptr ? thread->tid : nullptr, 1, 0, 0);
  }
  if (entry.connection->type != kTypePlayback) {
    return after_writing(entry, zop_raise_body(connection, key, tables));
  }
  // Nobody reads the answers to recorded calls: the replay fails, with this message.
  entry.connection->driver.play.failed = true;
  zop_note_answer(connection);
  zop_set_message(u"%s raised by external server", key);
  zop_delete_made_tables(tables);
  return entry.answer(ZOP_OK);
}

ZOP_RC ZopRaiseErrorMessageU(ZOP_HANDLE connection, const VEM_UC* exception, ZOP_TABLE* tables,
                             const VEM_UC* text) {
  const ApiEntry entry(connection, u"ZopRaiseErrorMessage", Use::kAnswer);
  if (entry.refusal) return entry.answer(entry.refusal);
  // The text must not decide whether a replay fails.
  if (entry.connection->type == kTypePlayback) entry.connection->driver.play.failed = true;
  IoCode code = zop_drop_values(connection);
  if (code == ZOPIO_OK) code = write_error_message(connection, text_or_empty(text));
  if (code == ZOPIO_OK) return entry.answer(ZopRaiseTablesU(connection, exception, tables));
  zop_delete_made_tables(tables);
  return after_writing(entry, code);
}

ZOP_RC ZopGetDataExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters) {
  if (parameters == nullptr) return ZopGetDataU(connection, nullptr, nullptr);
  return ZopGetDataU(connection, parameters->receive, parameters->tables);
}

ZOP_RC ZopSendDataExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters) {
  if (parameters == nullptr) return ZopSendDataU(connection, nullptr, nullptr);
  return ZopSendDataU(connection, parameters->send, parameters->tables);
}
