#include "call/table_reader.h"

#include "call/parameter_reader.h"
#include "call/partner_fault.h"
#include "call/served_tables.h"
#include "call/structure_types.h"
#include "call/table_delta_trace.h"
#include "call/table_deltas.h"
#include "call/value_reader.h"
#include "core/trace_files.h"
#include "core/value_dump.h"
#include "tables/table_operations.h"

namespace {

bool has_new_table(const ZopRecvDesc& descriptor) {
  const ZOP_TABLE& entry = *descriptor.table_entry;
  return !descriptor.dynamic && entry.ithandle && entry.newitab != kProgramsTable &&
         entry.newitab != kSharedByValue;
}

// New lines then go straight behind the last, without an index to keep.
void empty(ITAB_H table) {
  table->index_kind == kNoIndex ? ox_tRefreshFlat(table) : ox_tFreeBody(table);
}

void describe_lines(ZopRecvDesc& descriptor, const ZopValueInfo& value) {
  ZopTypeDescription& line = descriptor.current = value.description;
  const bool lacks_type = line.desc_kind == kNotDescribed ||
                          (line.desc_kind == kDescribedWithDecimals && value.type != ZOPTYPE_BCD);
  if (lacks_type) line.desc_kind = kDescribedPlainly;
  line.desc_type = value.type;
  zop_resolve_line_type(&line);
  descriptor.line_type = line.desc_type;
}

// What the program's entry says of the lines of a table that the library is to provide.
struct EntryWidths {
  u32 own;       // of its type, or else as it is given
  u32 least;     // the program would read beyond a narrower line
  u32 declared;  // of the program's records; 0: it leaves that to the partner
};
EntryWidths widths_of(const ZopCntl& connection, const ZopValueInfo& value) {
  if (value.type != ZOPTYPE_STRUCTURE) return {value.capacity, value.capacity, value.capacity};
  const FieldPlan plan(value, connection.format.char_size);
  const bool is_installed =
      plan.kind() == kDescribedByDescriptor || plan.kind() == kDescribedByHandle;
  const u32 least = is_installed ? plan.length(kOwnLayout) : value.capacity;
  return {plan.length(kOwnLayout), least, std::max(least, value.capacity)};
}

u32 width_of_new_table(const ZopCntl& connection, const ZopRecvDesc& descriptor,
                       EntryWidths widths) {
  const u32 sent = descriptor.line_length;
  // Lines of another length are then refused.
  if (!may_differ_in_length(descriptor.line_type) && widths.own != 0) return widths.own;
  if (connection.format.char_size == sizeof(VEM_UC)) {
    return std::max(sent == 0 ? widths.own : sent, widths.least);
  }
  if (widths.own != 0) return std::max(widths.own, widths.least);
  // The program has left the width to the partner.
  const u64 width =
      is_character_type(descriptor.line_type) ? converted_size(connection, sent) : sent;
  return static_cast<u32>(std::min<u64>(width, UINT32_MAX));
}

// A later version of the partner's structure may be longer than the program's, and must return
// whole. But a width without a bound could end the program at the first line that it adds.
bool is_too_wide(u32 width, u32 declared) {
  constexpr u64 kMostTimes = 8, kAlwaysAllowed = 4096;
  return declared != 0 && width > std::max(kMostTimes * declared, kAlwaysAllowed);
}

// Of a table that an earlier call has brought, perhaps for a function that knows it otherwise.
bool suits(ITAB_H table, u32 type, EntryWidths widths) {
  const u32 width = ItLengU(table);
  if (!may_differ_in_length(type) && widths.own != 0) return width == widths.own;
  return width >= widths.least && !is_too_wide(width, widths.declared);
}

TableOrigin origin_of_new_table(const ZOP_TABLE& entry) {
  return entry.itmode == ZOP_ITMODE_KEEPALIVE ? kMadeToKeep
         : entry.itmode == ZOP_ITMODE_BYVALUE ? kMadeByValue
                                              : kMadeByReference;
}

GetCode make_table(ZopCntl& connection, ZopRecvDesc& descriptor, const ZopValueInfo& value) {
  const EntryWidths widths = widths_of(connection, value);
  const u32 width = width_of_new_table(connection, descriptor, widths);
  descriptor.declared_width = widths.declared;
  ZOP_TABLE& entry = *descriptor.table_entry;
  const bool is_repeated = has_new_table(descriptor);
  if (width == 0 || is_too_wide(width, widths.declared) ||
      (is_repeated && ItLengU(entry.ithandle) != width)) {
    return partner_fault(connection.handle, u"CALL_FUNCTION_CREATE_TABLE", {width});
  }
  if (!is_repeated) {
    VEM_UC name[std::extent_v<decltype(descriptor.name)> + 1];
    set_text(name, TextView(descriptor.name, descriptor.name_length));
    const ITAB_H table = ItCreateU(name, width, 0, 0);
    if (!table) {
      return partner_fault(connection.handle, u"CALL_FUNCTION_CREATE_TABLE", {width},
                           ZOPGET_NO_MEMORY);
    }
    table->record_width = record_width(table, widths.declared);
    entry.ithandle = table;
    entry.newitab = origin_of_new_table(entry);
  }
  descriptor.table = entry.ithandle;
  return ZOPGET_OK;
}

// No copy is kept of a table that is the server's own, nor of lines whose type the changes to come
// could not be converted by.
GetCode register_table(ZopCntl& connection, ZopRecvDesc& descriptor) {
  const ZopTypeDescription& line = descriptor.current;
  ITAB_H kept = descriptor.table;
  // The lines go back whole, as in a reply (zop_send_tables).
  DELTA_INFO info = {.locinfo = descriptor.delta_reg_flags, .va_ulen = 1};
  if (kept && descriptor.delta_id != 0) {
    u32 used_length;
    info.XTYP = zop_table_type_resolve(layout_for(connection.format.char_size),
                                       descriptor.line_type, &line, &used_length);
    ZOP_TRACE(connection, u"TI %d imp_xtyp usedLen %d\n", descriptor.delta_id, used_length);
    const bool is_own_copy =
        descriptor.table_entry && descriptor.table_entry->newitab == kMadeByValue;
    const bool type_is_lost = line.desc_kind == kDescribedByPartner ||
                              zop_type_of_rudi(info.XTYP) != descriptor.line_type;
    if (is_own_copy || type_is_lost) {
      if (const GetCode failure =
              delta_receive_table(connection.handle, descriptor.delta_id, nullptr, nullptr)) {
        return failure;
      }
      descriptor.delta_id = 0;
    }
  }
  return delta_receive_table(connection.handle, descriptor.delta_id, kept, &info);
}

GetCode link_table(ZopCntl& connection, ZopRecvDesc& descriptor, const ZopValueInfo& value) {
  const ZOP_HANDLE handle = connection.handle;
  ZOP_TABLE* const entry = descriptor.table_entry;
  ITAB_H table = entry ? nullptr : static_cast<ITAB_H>(value.address);
  if (!entry && !table) return ZOPGET_OK;
  bool is_copy = false;
  const GetCode result = delta_link_table(handle, descriptor.delta_id, &table, &is_copy);
  OwnedTable copy(is_copy ? table : nullptr);
  if (result != ZOPGET_OK) return result;
  if (!entry) {
    if (delta_traces_steps(connection)) {
      zop_trace_printf(u"==== Delta %u %3ld set link_only\n", handle, descriptor.delta_id);
    }
    return ZOPGET_OK;
  }
  const EntryWidths widths = widths_of(connection, value);
  if (is_copy) table->record_width = record_width(table, widths.declared);
  // Whoever holds it already may have records of another length.
  const bool fits_holder = record_width(table, widths.declared) == table->record_width;
  // Entries that the program hands out one by one never get a copy (zop_settle_tables).
  const bool needs_copy =
      !is_copy && (!fits_holder || (entry->itmode == ZOP_ITMODE_KEEPALIVE &&
                                    delta_is_parameter(handle, descriptor.delta_id)));
  if (has_new_table(descriptor) || !suits(table, value.type, widths) ||
      (descriptor.dynamic && needs_copy)) {
    return partner_fault(handle, u"CALL_FUNCTION_OBJECT_ID", {descriptor.delta_id});
  }
  entry->ithandle = table;
  const bool is_shared = entry->itmode != ZOP_ITMODE_BYVALUE && fits_holder;
  entry->newitab = is_copy     ? origin_of_new_table(*entry)
                   : is_shared ? kProgramsTable
                               : kSharedByValue;
  copy.release();
  return ZOPGET_OK;
}

// The lines take the place of those that there are when the whole message has come.
void find_copy(const ZopCntl& connection, ZopRecvDesc& descriptor) {
  descriptor.table = descriptor.changes.back().lines.get();
  if (!descriptor.table) return;
  descriptor.current = line_description_of(&descriptor.table->extension->second->registration);
  descriptor.line_type = descriptor.current.desc_type;
  // A server's table has its width from the partner.
  if (connection.role == kRoleClient) descriptor.declared_width = ItLengU(descriptor.table);
}

GetCode find_table(ZopCntl& connection, ZopRecvDesc& descriptor, DeltaMode mode) {
  descriptor.current.desc_type = ZOPTYPE_STRUCTURE;
  descriptor.current.desc_length = descriptor.line_length;
  ZopValueInfo value;
  bool wanted;
  if (const GetCode failure = find_target(connection, descriptor, true, &value, &wanted)) {
    return failure;
  }
  if (mode == kLinkOnly) return link_table(connection, descriptor, value);

  describe_lines(descriptor, value);
  if (holds_address(descriptor.line_type) && descriptor.lines != 0) {
    return partner_fault(connection.handle, u"CALL_FUNCTION_ILLEGAL_DATA_TYP", {value.type});
  }
  descriptor.table_move = value.move;
  descriptor.table_move_context = value.move_context;
  if (descriptor.table_entry) {
    if (const GetCode failure = make_table(connection, descriptor, value)) return failure;
  } else {
    descriptor.table = static_cast<ITAB_H>(value.address);
    delta_take(descriptor.table);
    descriptor.declared_width = ItLengU(descriptor.table);
  }
  if (wanted) {
    delta_trace_at<const DELTA_HEAD*>(connection, 2, kDeltaCreateTable, descriptor.delta_id,
                                      delta_head_get(descriptor.table));
  }
  return register_table(connection, descriptor);
}

GetCode begin_table(ZopCntl& connection, ZopRecvDesc& descriptor, DeltaMode mode) {
  GetCode result = ZOPGET_OK;
  if (mode == kRebuild) {
    find_copy(connection, descriptor);
  } else {
    result = find_table(connection, descriptor, mode);
  }
  if (result == ZOPGET_OK && descriptor.table_entry) {
    delta_note_parameter(connection.handle, descriptor.delta_id,
                         {descriptor.name, descriptor.name_length}, descriptor.table_entry);
  }
  if (result != ZOPGET_OK || !descriptor.table) return result;
  empty(descriptor.table);

  const u32 width = descriptor.current.desc_length = ItLengU(descriptor.table);
  const Layout layout = layout_for(connection.format.char_size);
  if (descriptor.line_length == 0) {
    descriptor.sent_line_length =
        layout == kOwnLayout
            ? width
            : FieldPlan(line_value(descriptor), connection.format.char_size).length(layout);
  }
  descriptor.line_length = layout == kOwnLayout ? descriptor.sent_line_length : width;
  return ZOPGET_OK;
}

}  // namespace

GetCode ox_zoptinfo(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, ReceivePhase* phase) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zoptinfo");
  constexpr u32 kSize = 8;
  if (length != kSize) return partner_fault(handle, u"CALL_FUNCTION_TABINFO", {kSize});
  u32 line_length, lines;
  if (const GetCode failure = read_numbers(*connection, line_length, lines)) return failure;
  GetCode result;
  const bool complete =
      tab_search_init(handle, descriptor, lines, line_length, descriptor->delta_state, &result);
  *phase = complete ? kPhaseParameters : kPhaseTableLines;
  return result;
}

bool tab_search_init(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 lines, u32 line_length,
                     DeltaMode mode, GetCode* result) {
  // Some containers, such as a document, lead out of a table's lines before all have come.
  if (descriptor->table) {
    *result = partner_fault(handle, u"CALL_FUNCTION_TABINFO", {descriptor->lines});
    leave_table(*descriptor);
    return true;
  }
  leave_table(*descriptor);
  descriptor->lines = lines;
  descriptor->line_length = descriptor->sent_line_length = line_length;
  descriptor->used_length = descriptor->declared_width = 0;
  descriptor->table_entry = nullptr;
  if (ZopCntl* connection = zop_get_cntl(handle)) {
    delta_trace_at(*connection, 2, kDeltaSearchTable, descriptor->delta_id, u32{mode});
    *result = begin_table(*connection, *descriptor, mode);
  } else {
    *result = not_referenced(handle, u"tab_search_init");
  }
  const bool complete = lines == 0 || *result != ZOPGET_OK;
  if (complete) leave_table(*descriptor);
  return complete;
}

ZopValueInfo line_value(const ZopRecvDesc& descriptor) {
  ZopValueInfo line = {.capacity = ItLengU(descriptor.table),
                       .type = descriptor.line_type,
                       .description = descriptor.current};
  line.description.resolved = true;
  return line;
}

ZopTypeDescription line_description_of(const DELTA_HEAD* head) {
  const RuntimeDataId type = head->info.XTYP ? head->info.XTYP : zop_type_make_rudi(ZOPTYPE_BYTE);
  const u32 code = zop_type_of_rudi(type);
  ZopTypeDescription line;
  zop_valinfo_string(&line, ItLengU(table_of(head)),
                     code == ZOPTYPE_ITAB ? u32{ZOPTYPE_STRUCTURE} : code, type, true);
  return line;
}

void complete_table(ZOP_HANDLE handle, ZopRecvDesc& descriptor) {
  // First, as the move may take the table away.
  if (descriptor.dynamic && zop_is_trace_on(handle)) zop_received_trace(handle, &descriptor);
  const MoveCallback move = descriptor.table_move;
  if (move && move(descriptor.table_move_context, &descriptor.current.desc_kind) != 0) {
    OX_RAISE(u"ZOP_MOVE_ERROR", u"cannot move table");
  }
  leave_table(descriptor);
}

void leave_table(ZopRecvDesc& descriptor) {
  descriptor.table = nullptr;
  descriptor.table_move = nullptr;
  descriptor.lines = 0;
  descriptor.lz_table.reset();
  descriptor.current.desc_kind = kNotDescribed;
}

void zop_received_trace(ZOP_HANDLE handle, const ZopRecvDesc* descriptor) {
  const ZOP_TABLE tables[2] = {{descriptor->name, descriptor->name_length, descriptor->line_type,
                                ItLengU(descriptor->table), descriptor->table}};
  zop_trc_function(handle, u"ZopDynamicGetData", u"Received ...", nullptr, nullptr, tables,
                   nullptr);
}

RuntimeDataId zop_table_type_resolve(Layout layout, u32 line_type,
                                     const ZopTypeDescription* description, u32* used_length) {
  *used_length = 0;
  if (description->desc_kind == kDescribedByDescriptor) {
    const StructureDescriptor* structure = zop_structure_of(description->descriptor);
    if (structure) *used_length = structure->used_length(layout);
    return description->descriptor;
  }
  if (description->desc_kind != kDescribedByHandle) return zop_type_make_rudi(line_type);
  u32 code, length;
  RuntimeDataId type;
  zop_type_resolve(description->handle, &code, &type);
  zop_type_lengths(layout, type, &length, used_length);
  return type;
}
