#include "call/delta_reader.h"

#include <new>
#include <utility>

#include "base/big_endian.h"
#include "call/delta_registry.h"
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
      if (!descriptor.changes.empty()) {  // it counts behind them
        descriptor.changes.push_back({.change = {.id = object}, .is_withdrawal = true});
        return ZOPGET_OK;
      }
      return ox_confirm(connection.handle, object, kConfirmWithdrawn);
    default:
      delta_trace_at(connection, 2, kDeltaGetRequest, object);
      return ZOPGET_OK;
  }
}

// The current container, of length bytes, is the line of the change.
GetCode keep_change(ZopCntl& connection, ZopRecvDesc& descriptor, u32 length) {
  std::vector<u8>& lines = descriptor.changed_lines;
  const std::size_t start = lines.size();
  descriptor.changes.push_back({.change = descriptor.delta_op, .line = start, .length = length});
  return read_growing(connection, length, [&](u32 size) {
    lines.resize(start + size);
    return &lines[start];
  });
}

GetCode read_line(ZopCntl& connection, ZopRecvDesc& descriptor, DeltaEvent event, u32 length) {
  const ZOP_HANDLE handle = connection.handle;
  const DeltaLogEntry& change = descriptor.delta_op;
  delta_trace_at(connection, 2, event, change.id, &change);
  u32 width;
  if (const GetCode failure = delta_expect_changes(handle, change.id, &width)) return failure;
  const bool adds_line = change.operation == kDeltaAppend || change.operation == kDeltaInsert;
  // A client has chosen the widths of its tables itself.
  if (adds_line && connection.role != kRoleClient) {
    if (const GetCode refusal = allow_lines(connection, descriptor, 1, width)) return refusal;
  }
  if (width != 0) return keep_change(connection, descriptor, length);
  ZOP_TRACE(connection, u"=== Delta: receiving data for deleted table %u %ld\n", handle, change.id);
  return zopget_read(connection, nullptr, length);
}

GetCode read_change(ZopCntl& connection, ZopRecvDesc& descriptor, u32 id, u32 length) {
  u8 bytes[12];
  if (const GetCode failure = read_exactly(connection, id, length, bytes)) return failure;
  const DeltaLogEntry* change = &descriptor.delta_op;
  descriptor.delta_op = {
      .id = get32(bytes + 4), .operation = get32(bytes), .line = get32(bytes + 8)};
  if (id == kIdDeltaLog) return read_line(connection, descriptor, kDeltaGetLog, 0);
  const bool has_line = id == kIdDeltaLogMore;
  delta_trace_at(connection, 2, has_line ? kDeltaGetLogMore : kDeltaGetFull, change->id, change);
  if (has_line) return ZOPGET_OK;
  descriptor.delta_state = kRebuild;
  descriptor.used_length = 0;
  descriptor.changes.push_back({.change = *change, .is_rebuild = true});
  const bool others_wait = descriptor.changes.size() > 1;  // for the lines as they are
  return delta_begin_rebuild(connection.handle, change->id, others_wait,
                             &descriptor.changes.back().lines);
}

GetCode read_container(ZopCntl& connection, ZopRecvDesc& descriptor, u32 id, u32 length) {
  switch (id) {
    case kIdDeltaData:
      return read_line(connection, descriptor, kDeltaGetData, length);
    case kIdDeltaLog:
    case kIdDeltaLogMore:
    case kIdDeltaFull:
      return read_change(connection, descriptor, id, length);
    default:
      return read_object_id(connection, descriptor, id, length);
  }
}

GetCode play_back(ZOP_HANDLE handle, const ArrivedChange& arrived, const u8* lines) {
  const DeltaLogEntry& change = arrived.change;
  if (arrived.is_withdrawal) return ox_confirm(handle, change.id, kConfirmWithdrawn);
  const GetCode result = zop_delta_playback(&change, handle, arrived.length, lines + arrived.line);
  if (result != ZOPGET_OK || !arrived.is_rebuild) return result;
  return delta_end_rebuild(handle, change.id, arrived.lines.get());
}

GetCode play_back_all(ZOP_HANDLE handle, const std::vector<ArrivedChange>& changes,
                      const std::vector<u8>& lines) {
  for (const ArrivedChange& arrived : changes) {
    if (const GetCode failure = play_back(handle, arrived, lines.data())) return failure;
  }
  return ZOPGET_OK;
}

}  // namespace

GetCode ox_zopdelta(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zopdelta");
  descriptor->delta_handle = handle;
  try {
    return read_container(*connection, *descriptor, id, length);
  } catch (const std::bad_alloc&) {
    return ZOPGET_NO_MEMORY;
  }
}

GetCode zop_play_back_changes(ZOP_HANDLE handle, ZopRecvDesc& descriptor) {
  const platform::LockGuard guard(deltas::lock);
  DeltaRegistry* const registry = deltas::registry_of(handle);
  const bool may_wait = registry && !registry->drops_reply && !registry->connection.incoming.silent;
  if (!descriptor.drops_values() || !may_wait) {
    return play_back_all(handle, descriptor.changes, descriptor.changed_lines);
  }
  registry->unread = std::move(descriptor.changes);
  registry->unread_lines = std::move(descriptor.changed_lines);
  return ZOPGET_OK;
}

GetCode zop_play_back_unread(ZOP_HANDLE handle) {
  DeltaRegistry* const registry = deltas::registry_of(handle);
  if (!registry || registry->unread.empty()) return ZOPGET_OK;
  const std::vector<ArrivedChange> changes = std::exchange(registry->unread, {});
  const std::vector<u8> lines = std::exchange(registry->unread_lines, {});
  delta_set_enabled(handle, true);
  const GetCode code = [&] {
    const platform::LockGuard guard(deltas::lock);
    return play_back_all(handle, changes, lines);
  }();
  delta_set_enabled(handle, false);
  return code;
}

GetCode zop_delta_playback(const DeltaLogEntry* change, ZOP_HANDLE handle, u32 length,
                           const u8* data) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_delta_playback");
  const platform::LockGuard guard(deltas::lock);
  const DELTA_HEAD* head = delta_table_of(handle, change->id);
  if (!head) return ZOPGET_OK;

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
    ZopReadSource source = {handle, data};
    if (const GetCode failure = zop_getdata(&source, &value, length, kReadPlain)) return failure;
    note_received(table_of(head), length);
  }
  if (is_traced) zop_trace_printf(u"PLAYBACK finished\n");
  return ZOPGET_OK;
}
