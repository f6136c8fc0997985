#include "api/transactional_calls.h"

#include "api/installed_functions.h"
#include "api/library_calls.h"
#include "api/logged_step.h"
#include "api/structure_installation.h"
#include "api/unit_records.h"
#include "call/api_entry.h"
#include "call/receive_descriptor.h"
#include "call/table_deltas.h"
#include "core/connection_ending.h"
#include "core/connection_lifecycle.h"
#include "core/container_writer.h"
#include "core/environment_cache.h"
#include "core/thread_block.h"
#include "tables/attempt.h"
#include "text/character_classes.h"
#include "text/formatted_text.h"

namespace {

ZOP_RC refuse_missing(const VEM_UC* what) {
  zop_set_message(u"A transactional call needs %s", what);
  return ZOP_INVALID_PARAMETER;
}

// ---- A unit of one call -------------------------------------------------------------------------

UnitStateLine describe_call(const VEM_UC* tid, const VEM_UC* function, const VEM_UC* queue,
                            i32 counter) {
  UnitStateLine line = UnitStateLine::blank();
  set_padded(line.key.tid, tid);
  set_padded(line.key.destination, u"EXTERNAL");
  set_padded(line.key.call_number, u"00000001");
  set_padded(line.function, function);
  if (queue == nullptr) return line;

  line.queue_mark = u'I';
  set_padded(line.queue, text_within(queue, std::size(line.queue)));
  for (VEM_UC& unit : line.queue) unit = static_cast<VEM_UC>(toupperU16(unit));
  VEM_UC digits[std::size(line.queue_counter) + 1];
  sprintfU16(digits, u"%024d", counter);
  set_padded(line.queue_counter, digits);
  return line;
}

OwnedTable table_with(const UnitStateLine& line) {
  OwnedTable table(ItCreateU(u"STATE", sizeof line, 0, 0));
  const auto append = [&] { std::memcpy(ItAppLineU(table.get()), &line, sizeof line); };
  if (table && !tables::attempt(append)) table.reset();
  return table;
}

ZOP_RC ship(ZOP_HANDLE handle, const VEM_UC* tid, ITAB_H state, ITAB_H data) {
  const ConnectionRef connection = zop_connection_ref(handle);
  if (zop_put_azopmode(handle, kIdSignOnMode2) != 0) return ZOP_FAILURE;
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"STATE", ZOPTYPE_CHAR, sizeof(UnitStateLine), state),
                        ZOP_TABLE_PARAM(u"DATA", zop_system_types.unit_data, kUnitDataWidth, data),
                        {}};
  const ZOP_RC rc = zop_logged_step(kTlogShip, tid, [&] {
    return zop_call_partner(handle, u"AZOP_DEST_SHIP", nullptr, nullptr, tables);
  });
  if (rc != ZOP_OK && connection.get() != nullptr) delta_detach_head(handle);
  return rc;
}

ZOP_RC insert(ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* importing,
              ZOP_TABLE* tables, const VEM_UC* queue, i32 counter, const VEM_UC* given_tid) {
  if (!zop_is_initialized()) return ZOP_NOT_INITIALIZED;
  if (!zop_owner_check(handle)) return ZOP_NOT_OWNER;
  if (ZopCntl* const connection = zop_get_cntl(handle)) {
    if (const ZOP_RC rc = zop_allow(*connection, Use::kCall)) return rc;
  }
  TidText tid;
  if (!set_tid(tid, given_tid)) return refuse_missing(u"a transaction id");
  if (const ZOP_RC rc = zop_check_function_name(without_trailing_blanks(text_or_empty(function)))) {
    return rc;
  }
  if (zop_is_trace_on(handle)) zop_trc_indirect_call(handle, function, importing, tables, tid);

  const UnitStateLine line = describe_call(tid, function, queue, counter);
  const OwnedTable state = table_with(line);
  const OwnedTable data(ItCreateU(u"DATA", kUnitDataWidth, 0, 0));
  if (!state || !data || zop_install_system_structures() != ZOP_OK) return ZOP_MEMORY_INSUFFICIENT;

  const UnitDataPrefix prefix = {line.key, {0, 0, 0, 1}};
  const ZOP_RC rc = zop_logged_step(kTlogRecord, tid, [&] {
    return ox_ZopPlaybackCall(function, importing, tables, data.get(), &prefix, sizeof prefix,
                              handle);
  });
  return rc != ZOP_OK ? rc : ship(handle, tid, state.get(), data.get());
}

}  // namespace

ZOP_RC ZopQueueInsertU(ZOP_HANDLE connection, const VEM_UC* function,
                       const ZOP_PARAMETER* importing, ZOP_TABLE* tables, const VEM_UC* queue,
                       int32_t counter, const VEM_UC* tid) {
  const CurrentConnection current(connection);
  if (queue != nullptr) ZOP_TRACE(connection, u"\n>>> ZopQueueInsert ...\n");
  return zop_with_reason(u"ZopQueueInsert",
                         insert(connection, function, importing, tables, queue, counter, tid));
}

ZOP_RC ZopIndirectCallExU(ZOP_HANDLE connection, const VEM_UC* function,
                          const ZOP_PARAMETER* importing, ZOP_TABLE* tables, const VEM_UC* tid) {
  const CurrentConnection current(connection);
  const bool traced = zop_is_trace_on(connection);
  if (traced) zop_trace_puts(u"\n>>> ZopIndirectCallEx ...\n");
  const ZOP_RC rc = ZopQueueInsertU(connection, function, importing, tables, nullptr, 0, tid);
  return zop_trace_return(connection, u"ZopIndirectCallEx", rc, nullptr, traced);
}

ZOP_RC ZopIndirectCallExExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters,
                             const VEM_UC* function, const VEM_UC* tid) {
  ZOP_TRACE(connection, u"\n>>> ZopIndirectCallExExt ...\n");
  const ZOP_EXT_PARAMETERS arrays = parameters != nullptr ? *parameters : ZOP_EXT_PARAMETERS{};
  return ZopIndirectCallExU(connection, function, arrays.send, arrays.tables, tid);
}

ZOP_RC ZopIndirectCallU() { return ZOP_CALL_NOT_SUPPORTED; }

ZOP_RC ZopIndirectCallExtU(ZOP_HANDLE connection, ...) {
  ZOP_TRACE(connection, u"\n>>> ZopIndirectCallExt ...\n");
  return ZOP_CALL_NOT_SUPPORTED;
}

// ---- Ids at the partner -------------------------------------------------------------------------

ZOP_RC ZopCreateTransIDU(ZOP_HANDLE connection, VEM_UC tid[ZOP_TID_LENGTH]) {
  const ApiEntry entry(connection, u"ZopCreateTransID");
  ZOP_TRACE(connection, u"\n>>> ZopCreateTransID [%u] ...\n", connection);
  if (entry.refusal) {
    ZOP_TRACE(connection, u"\n<* ZopCreateTransID [%u] failed (%d)\n\n", connection, entry.refusal);
    return entry.refusal;
  }
  if (tid == nullptr) return entry.answer(ZOP_INVALID_PARAMETER);
  std::fill_n(tid, 4, 0);  // an id that was there before must not pass for the new one
  const ZOP_PARAMETER exporting[] = {text_parameter(u"TID", {tid, ZOP_TID_LENGTH}), {}};
  return entry.answer(zop_call_partner(connection, u"API_CREATE_TID", nullptr, exporting));
}

ZOP_RC ZopCheckTransIDU(ZOP_HANDLE connection, const VEM_UC* given_tid) {
  static constexpr u32 kNormal[] = {ZOP_EXECUTED, 0};
  const ApiEntry entry(connection, u"ZopCheckTransID", kAcceptBroken, kNormal);
  ZOP_TRACE(connection, u"\n>>> ZopCheckTransID [%u] ...\n", connection);
  if (entry.refusal) return entry.answer(entry.refusal);
  TidText tid;
  if (!set_tid(tid, given_tid)) return entry.answer(refuse_missing(u"a transaction id"));
  VEM_UC enqueued = u' ';
  const ZOP_PARAMETER importing[] = {text_parameter(u"TID", tid), {}};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"ENQUEUED", ZOPTYPE_CHAR, enqueued), {}};
  const ZOP_RC rc = zop_call_partner(connection, u"API_CHECK_TID", importing, exporting);
  return entry.answer(rc == ZOP_OK && enqueued == u'X' ? ZOP_EXECUTED : rc);
}

ZOP_RC ZopConfirmTransIDU(ZOP_HANDLE connection, const VEM_UC* given_tid) {
  ZOP_TRACE(connection, u"\n>>> ZopConfirmTransID [%u] ...\n", connection);
  const ApiEntry entry(connection, u"ZopConfirmTransID", Use::kCall);
  if (entry.refusal) return entry.answer(entry.refusal);
  TidText tid;
  if (!set_tid(tid, given_tid)) return entry.answer(refuse_missing(u"a transaction id"));
  if (zop_put_azopmode(connection, kIdConfirmationMode) != 0) return entry.answer(ZOP_FAILURE);
  const ZOP_PARAMETER importing[] = {text_parameter(u"TID", tid), {}};
  const ZOP_RC rc = zop_logged_step(
      kTlogConfirm, tid, [&] { return zop_call_partner(connection, u"API_CLEAR_TID", importing); });
  return entry.answer(rc != ZOP_OK ? rc : zop_reset_server(connection));
}

i32 zop_put_azopmode(ZOP_HANDLE handle, u16 container_id) {
  if (zop_getenv_number(u"ZOP_NO_AZOPMODE", 0) != 0) return 0;
  const IoCode code = ox_zopput(handle, container_id, nullptr, 0);
  if (code == ZOPIO_OK) return 0;
  ZOP_TRACE(handle, u"\n  zop_put_azopmode [%u] failed (%d)\n\n", handle, code);
  return 1;
}

ZOP_RC zop_reset_server(ZOP_HANDLE handle) {
  const ConnectionRef ref = zop_connection_ref(handle);
  if (zop_settings.no_unit_cleanup || !ref.get() || !zop_partner_can_reset(*ref.get())) {
    return ZOP_OK;
  }
  const ZOP_RC rc = zop_call_partner(handle, u"SYSTEM_RESET_ZOP_SERVER");
  ZopCntl* const connection = ref.get();
  if (connection != nullptr && rc == ZOP_CLOSED) zopClose(handle, u"zop0", __LINE__);
  if (connection != nullptr && rc == ZOP_OK) {
    delta_detach_head(handle);
    connection->state.message_started = false;
  }
  return rc;
}
