// Tells a server's function which call it is serving, and of which unit (ZopGetCallInfoU,
// ZopGetLuwInfoU).

#include "api/unit_records.h"
#include "core/call_trace.h"
#include "tables/attempt.h"
#include "text/formatted_text.h"

namespace {

ZOP_RC refuse(ZOP_HANDLE handle, ZOP_RC code, const VEM_UC* reason) {
  zop_error_file_printf(handle, reason);
  return code;
}

constexpr VEM_UC kOnlyForServers[] = u"Call is only for servers ! !!!";

// All but the kind. False when the table has no such line.
bool describe_call(ITAB_H state, u32 number, ZOP_CALL_INFO& call) {
  UnitStateLine line;
  if (!line.read(state, number)) return false;
  set_text(call.function, text_of(line.function));
  snprintfTruncU16(call.counter, std::size(call.counter), u"%d", number);
  set_text(call.tid, text_of(line.key.tid));
  set_text(call.unit_text1, text_of(line.queue));
  set_text(call.unit_text2, text_of(line.queue_counter));
  return true;
}

bool is_in_unit(const ZopCntl& connection) {
  return connection.unit.call_number != 0 && connection.unit.state != nullptr;
}

ZOP_RC get_call(ZOP_HANDLE handle, ZOP_CALL_INFO* call) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    zop_error_printf(handle, u"Handle %u is not referenced !!!", handle);
    return ZOP_INVALID_HANDLE;
  }
  if (call == nullptr) return ZOP_INVALID_PARAMETER;
  if (connection->role != kRoleServer) return refuse(handle, ZOP_FAILURE, kOnlyForServers);
  *call = {};
  if (!is_in_unit(*connection)) {
    set_text(call->function, text_of(connection->statistics.function));
    call->kind[0] = u'S';
    return ZOP_OK;
  }
  if (!describe_call(connection->unit.state, connection->unit.call_number, *call)) {
    return refuse(handle, ZOP_FAILURE, u"Transactional info is not available");
  }
  call->kind[0] = u'T';
  return ZOP_OK;
}

bool append_calls(ITAB_H state, ITAB_H calls) {
  for (u32 number = 1, count = ItFillU(state); number <= count; ++number) {
    ZOP_CALL_INFO call = {};
    const auto append = [&] { std::memcpy(ItAppLineU(calls), &call, sizeof call); };
    if (!describe_call(state, number, call) || !tables::attempt(append)) return false;
  }
  return true;
}

ZOP_RC get_unit(ZOP_HANDLE handle, ITAB_H calls) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    zop_error_printf(handle, u"Handle %u is not refernced !!!", handle);
    return ZOP_INVALID_HANDLE;
  }
  if (connection->role != kRoleServer) return refuse(handle, ZOP_FAILURE, kOnlyForServers);
  const UnitOfWork& unit = connection->unit;
  if (!is_in_unit(*connection)) {
    zop_error_printf(handle, u"Error inconsitency: function counter == %d, state_itab == %u",
                     unit.call_number, unit.state != nullptr ? 1u : 0u);
    return ZOP_FAILURE;
  }
  if (ItFillU(unit.state) == 0) {
    return refuse(handle, ZOP_FAILURE, u"Error inconsistency: State Table is empty");
  }
  if (calls == nullptr) {
    return refuse(handle, ZOP_INVALID_PARAMETER, u"Output table handle is ITAB_NULL");
  }
  if (ItLengU(calls) < sizeof(ZOP_CALL_INFO)) {
    zop_error_printf(handle,
                     u"Error: output table is too small (ItLeng(%u) < sizeofR(ZOP_CALL_INFO))\n",
                     ItLengU(calls));
    return ZOP_INVALID_PARAMETER;
  }
  if (append_calls(unit.state, calls)) return ZOP_OK;
  return refuse(handle, ZOP_MEMORY_INSUFFICIENT,
                u" Could not insert new line into table or could not get a line from table\n");
}

}  // namespace

ZOP_RC ZopGetCallInfoU(ZOP_HANDLE connection, ZOP_CALL_INFO* call) {
  const CurrentConnection current(connection, TurnFor::kLook);
  static constexpr VEM_UC kName[] = u"ZopGetCallInfo";
  ZOP_TRACE(connection, u">>>> %s [%u] ... \n", kName, connection);
  return zop_trace_return(connection, kName, get_call(connection, call), nullptr, kAskIfTraced);
}

ZOP_RC ZopGetLuwInfoU(ZOP_HANDLE connection, ITAB_H calls) {
  const CurrentConnection current(connection, TurnFor::kLook);
  return zop_trace_return(connection, u"ZopGetLuwInfo", get_unit(connection, calls), nullptr,
                          kAskIfTraced);
}
