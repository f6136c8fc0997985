#include "call/delta_reader.h"

#include "base/big_endian.h"
#include "call/line_allowance.h"
#include "call/parameter_reader.h"
#include "call/partner_fault.h"
#include "call/table_delta_trace.h"
#include "call/table_deltas.h"
#include "call/table_reader.h"
#include "call/type_codes.h"
#include "call/value_reader.h"
#include "core/trace_files.h"
#include "text/formatted_text.h"

namespace {

GetCode bad_container(ZOP_HANDLE handle, const VEM_UC* error_id, u32 id, u32 length, GetCode code) {
  VEM_UC hex[9];
  sprintfU16(hex, u"%02x", id);
  return partner_fault(handle, error_id, {hex, length}, code);
}

// A container of exactly so many bytes.
GetCode read_exactly(ZopCntl& connection, u32 id, u32 length, std::span<u8> bytes) {
  const ZOP_HANDLE handle = connection.handle;
  if (length != bytes.size()) {
    return bad_container(handle, u"CALL_FUNCTION_DELTA_LENGTH", id, length, ZOPGET_INVALID);
  }
  const GetCode result = zopget_read(connection, bytes.data(), length);
  return result ? bad_container(handle, u"CALL_FUNCTION_READ_ERROR", id, length, result) : result;
}

GetCode read_object_id(ZopCntl& connection, ZopRecvDesc& descriptor, u32 id, u32 length) {
  u8 bytes[4];
  if (const GetCode failure = read_exactly(connection, id, length, bytes)) return failure;
  const u32 object = descriptor.delta_id = get32(bytes);
  switch (id) {
    case kIdTableObject: {
      GetCode result;
      tab_search_init(connection.handle, &descriptor, 0, 0, kLinkOnly, &result);
      return result;
    }
    case kIdDeltaConfirm:
      delta_trace_at(connection, 2, kDeltaGetConfirm, object);
      return ox_confirm(connection.handle, object, kConfirmReceived);
    case kIdDeltaWithdraw:
      delta_trace_at(connection, 2, kDeltaGetWithdraw, object);
      return ox_confirm(connection.handle, object, kConfirmWithdrawn);
    default:
      delta_trace_at(connection, 2, kDeltaGetRequest, object);
      return ZOPGET_OK;
  }
}

GetCode play_back(ZopCntl& connection, ZopRecvDesc& descriptor, DeltaEvent event, u32 length) {
  const DeltaLogEntry* change = &descriptor.delta_op;
  delta_trace_at(connection, 2, event, change->id, change);
  const bool adds_line = change->operation == kDeltaAppend || change->operation == kDeltaInsert;
  // A client has chosen the widths of its tables itself.
  if (adds_line && connection.role != kRoleClient) {
    const DELTA_HEAD* head = delta_table_of(connection.handle, change->id);
    const u32 width = head ? ItLengU(table_of(head)) : 0;
    if (const GetCode refusal = allow_lines(connection, descriptor, 1, width)) return refusal;
  }
  return zop_delta_playback(change, connection.handle, length);
}

GetCode read_change(ZopCntl& connection, ZopRecvDesc& descriptor, u32 id, u32 length) {
  u8 bytes[12];
  if (const GetCode failure = read_exactly(connection, id, length, bytes)) return failure;
  const DeltaLogEntry* change = &descriptor.delta_op;
  descriptor.delta_op = {
      .id = get32(bytes + 4), .operation = get32(bytes), .line = get32(bytes + 8)};
  if (id == kIdDeltaLog) return play_back(connection, descriptor, kDeltaGetLog, 0);
  if (id == kIdDeltaLogMore) {
    delta_trace_at(connection, 2, kDeltaGetLogMore, change->id, change);
    return ZOPGET_OK;
  }
  descriptor.delta_state = kRebuild;
  descriptor.used_length = 0;
  return play_back(connection, descriptor, kDeltaGetFull, 0);
}

}  // namespace

GetCode ox_zopdelta(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zopdelta");
  descriptor->delta_handle = handle;
  switch (id) {
    case kIdDeltaData:
      return play_back(*connection, *descriptor, kDeltaGetData, length);
    case kIdDeltaLog:
    case kIdDeltaLogMore:
    case kIdDeltaFull:
      return read_change(*connection, *descriptor, id, length);
    default:
      return read_object_id(*connection, *descriptor, id, length);
  }
}

GetCode zop_delta_playback(const DeltaLogEntry* change, ZOP_HANDLE handle, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_delta_playback");
  DELTA_HEAD* head = nullptr;
  if (const GetCode failure = delta_find_table(handle, change->id, &head)) return failure;
  if (!head) {
    ZOP_TRACE(*connection, u"=== Delta: receiving data for deleted table %u %ld\n", handle,
              change->id);
    return zopget_read(*connection, nullptr, length);
  }

  const ZopTypeDescription description = line_description_of(head);
  if (length != 0 && holds_address(description.desc_type)) {
    return partner_fault(handle, u"CALL_FUNCTION_ILLEGAL_DATA_TYP", {description.desc_type});
  }
  const bool is_traced = delta_traces_steps(*connection);
  if (is_traced) delta_trace(kDeltaPlayedBack, change->id, change, handle);
  void* line = nullptr;
  if (const GetCode failure = ox_deltapb(handle, change, &line)) return failure;
  if (length != 0) {
    ZopValueInfo value;
    zop_valinfo_from_param(&value, line, &description);
    ZopReadSource source = {handle};
    if (const GetCode failure = zop_getdata(&source, &value, length, kReadPlain)) return failure;
    note_received(table_of(head), length);
  }
  if (is_traced) zop_trace_printf(u"PLAYBACK finished\n");
  return ZOPGET_OK;
}
