#include "api/connection_services.h"

#include "call/iso_languages.h"
#include "core/call_statistics.h"
#include "core/connection_table.h"
#include "core/last_error.h"
#include "core/uuids.h"
#include "trace/trace.h"
#include "trace/trace_files.h"

namespace {

constinit SharedValue<bool> leak_trace;

void copy_parties(const ZopCntl& connection, ZOP_STATISTIC& record) {
  const ZopCallStatistics& kept = connection.statistics;
  set_text(record.own_ip, text_of(kept.own_ip));
  set_text(record.partner_ip, text_of(kept.partner_ip));
  set_text(record.own_dest, text_of(kept.own_dest));
  set_text(record.partner_dest, text_of(kept.partner_dest));
  set_text(record.program, text_of(kept.program));
  store_text(record.function, std::size(record.function), text_of(kept.function), 0);
  set_text(record.user, text_of(connection.logon.user));
  if (zop_stx_only_serves(connection)) set_text(record.caller, text_of(kept.caller));
  set_text(record.client, text_of(connection.logon.client));
  set_text(record.start, text_of(kept.start));
  set_text(record.tid, text_of(kept.tid));
  std::ranges::copy(connection.conversation_id, record.conversation_id);
}

}  // namespace

ZOP_RC ZopStatisticU(ZOP_HANDLE handle, ZOP_STATISTIC* statistic) {
  const CurrentConnection current(handle, TurnFor::kLook);
  static constexpr VEM_UC kName[] = u"ZopStatistic";
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return zop_with_reason(kName, ZOP_INVALID_HANDLE);
  if (statistic == nullptr) return zop_with_reason(kName, ZOP_INVALID_PARAMETER);
  const ZopCallStatistics& kept = connection->statistics;
  *statistic = {.flag = kept.off,
                .recv_bytes_sum = kept.recv_bytes_sum,
                .recv_bytes = kept.recv_bytes,
                .sent_bytes = kept.sent_bytes,
                .sent_bytes_sum = kept.sent_bytes_sum,
                .rexe_time = kept.rexe_time,
                .exe_time = kept.exe_time,
                .call_time = kept.call_time,
                .call_time_sum = kept.call_time_sum,
                .send_time = kept.send_time,
                .send_time_sum = kept.send_time_sum,
                .recv_time = kept.recv_time,
                .recv_time_sum = kept.recv_time_sum,
                .calls = kept.calls};
  copy_parties(*connection, *statistic);
  return ZOP_OK;
}

ZOP_RC ZopInstallExternalLogonHandlerU(ZOP_HANDLE handle, ZOP_ON_LOGON handler) {
  const CurrentConnection current(handle);
  static constexpr VEM_UC kName[] = u"ZopInstallExternalLogonHandler";
  if (handle == 0) return zop_with_reason(kName, ZOP_CALL_NOT_SUPPORTED);
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return zop_with_reason(kName, ZOP_INVALID_HANDLE);
  connection->logon_handler = handler;
  return ZOP_OK;
}

ZOP_RC ZopIsoLangToVemU(const VEM_UC* iso, VEM_UC key[2]) {
  return iso != nullptr && key != nullptr ? zop_iso_lang_to_key(iso, key) : ZOP_INVALID_PARAMETER;
}

ZOP_RC ZopVemLangToIsoU(const VEM_UC* key, VEM_UC iso[3]) {
  return key != nullptr && iso != nullptr ? zop_key_to_iso_lang(key, iso) : ZOP_INVALID_PARAMETER;
}

ZOP_RC ZopCreateUuidU(uint8_t uuid[16]) {
  if (uuid == nullptr) return ZOP_INVALID_PARAMETER;
  Uuid made;
  zop_uuid_create(&made);
  std::ranges::copy(made, uuid);
  return ZOP_OK;
}

int32_t ZopSetKernoTraceFileU(FILE* stream) {
  if (stream != nullptr) return CTrcThrOwnFp(stream);
  CTrcThrForgetFp();
  return 0;
}

void ZopSetKernoTraceLevelU(int32_t level) { DpTrcSetLevel(level); }

uint32_t ZopSetLeakTraceU(uint32_t on) {
  leak_trace = on != 0;
  return on != 0;
}

u32 zop_get_leak_trace() { return leak_trace; }
