#include "call/table_writer.h"

#include <cstring>
#include <optional>

#include "base/big_endian.h"
#include "call/connect_header_writer.h"
#include "call/owned_table.h"
#include "call/parameter_writer.h"
#include "call/receive_descriptor.h"
#include "call/small_containers.h"
#include "call/structure_conversion.h"
#include "call/structure_types.h"
#include "call/table_delta_trace.h"
#include "call/table_deltas.h"
#include "call/value_adapter.h"
#include "compression/table_compression.h"
#include "core/connection_buffer.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "tables/attempt.h"
#include "tables/table_api.h"
#include "tables/table_operations.h"
#include "tables/table_storage.h"

namespace {

constexpr u64 kLocalCompressionThreshold = 8000;  // bytes of a table
constexpr u32 kPieceLength = 250;
constexpr u32 kReferenceLength = 112;

bool is_narrow(const ZopCntl& connection) { return connection.format.char_size != sizeof(VEM_UC); }

// ---- Single lines ------------------------------------------------------------------------------

// Of the run of equal bytes at the line's end, only the first stays.
u32 cut_length(const u8* line, u32 length) {
  constexpr u32 kStep = 8;
  while (length > kStep &&
         std::memcmp(line + length - kStep - 1, line + length - kStep, kStep) == 0) {
    length -= kStep;
  }
  while (length > 1 && line[length - 2] == line[length - 1]) --length;
  return length;
}

// ox_zopput for a connection that has been admitted.
inline IoCode put_line(ZopCntl& connection, u16 id, const u8* line, u32 length) {
  if (id == kIdCutLine) length = cut_length(line, length);
  u8* place = length < kLongLengthMark
                  ? zop_claim_output(connection, kShortHeadSize + length + kTrailerSize)
                  : nullptr;
  if (!place) [[unlikely]] {
    return ox_zopput(connection.handle, id, line, length);
  }
  place = put16(put16(place, id), length);
  std::memcpy(place, line, length);
  put16(place + length, id);
  return ZOPIO_OK;
}

// Writes lines of one type for a narrow partner, through one buffer.
class NarrowLines {
 public:
  NarrowLines(ZopCntl& connection, ZOP_TYPEHANDLE type, u32 length)
      : connection_(connection),
        length_(length),
        plan_(type, length),
        layout_(layout_for(connection.format.char_size)),
        size_(plan_.length_of_first(length, layout_)),
        buffer_(std::max(plan_.length(layout_), 1u)) {}

  IoCode put(u16 id, const void* line) const {
    if (!buffer_) {
      ZOP_TRACE(connection_, u"%s> Could not alloc memory (%u bytes) for scratch buffer",
                u"zopSendTableEntryLib", size_);
      return ZOPIO_ERROR_NOMEM;
    }
    if (const IoCode failure =
            zop_convert_to_partner(connection_, plan_, line, length_, buffer_.data())) {
      return failure;
    }
    return put_line(connection_, id, buffer_.data(), size_);
  }

 private:
  ZopCntl& connection_;
  const u32 length_;
  const FieldPlan plan_;
  const Layout layout_;
  const u32 size_;  // of a line there
  const LentBuffer buffer_;
};

// Where lines end for the partner. Behind the last field that this program knows lie padding and
// the newer fields of a partner that has brought the line. It gets those back as they came, which
// is of no use if its data need conversion. Where only zeros lie, as in a line that is new here, it
// is better left to fill in the initial contents.
struct LineEnd {
  u32 width;
  u32 known;      // where the last field ends
  u32 structure;  // and where its padding does, which may hold stray bytes in a new line
  bool is_fixed;  // at known

  u32 of(const u8* line) const {
    if (is_fixed) return known;
    const u32 end = is_zero(line + structure, width - structure) ? structure : width;
    return is_zero(line + known, end - known) ? known : end;
  }

 private:
  static bool is_zero(const u8* bytes, u32 size) {
    return size == 0 || (*bytes == 0 && std::memcmp(bytes, bytes + 1, size - 1) == 0);
  }
};

LineEnd fixed_end(const TABH* table, u32 used) {
  return {table->line_width, zop_sent_length(table->line_width, used), table->line_width, true};
}

LineEnd line_end(const ZopCntl& connection, const TABH* table, ZOP_TYPEHANDLE type, u32 used) {
  const u32 width = table->line_width;
  if (used != 0 && used < width) return {width, used, width, true};
  if (!zop_type_is_installed(type) || zop_settings.no_add_field) return {width, width, width, true};
  const FieldPlan plan(type, width);
  const u32 known = std::min(plan.used_length(), width);
  const u32 structure = std::min(plan.length(kOwnLayout), width);
  // The partner's own lines have ended there too, so it has no newer fields; or they were longer
  // than the table's, which has kept none of them. But a program may use wider lines to pass on
  // those of another partner.
  const u32 received = table->received_length;
  const bool is_padding =
      received != 0 && (received <= known || received > width) && width == structure;
  return {width, known, structure,
          known == width || is_padding || !arrives_in_own_form(connection)};
}

// ---- All lines ---------------------------------------------------------------------------------

// Until visit(line, number) fails.
template <class Visit>
IoCode for_each_line(ZOP_HANDLE handle, const TABH* table, const VEM_UC* caller, Visit visit) {
  const bool in_order = table->kind == kStandardTable && table->index_kind == kNoIndex;
  for (u32 index = 0, count = table->line_count; index < count; ++index) {
    const void* line = in_order ? tsvLineAddr(table, index) : ox_tget(table, index + 1);
    if (!line) [[unlikely]] {
      ZOP_TRACE(handle, u"ZOP ERROR %s> Table (table handle %d)\n", caller, table->number);
      ZOP_TRACE(handle, u"ZOP ERROR %s> Line %lu not existing\n", caller, index + 1);
      return ZOPIO_ERROR_INTERNAL;
    }
    if (const IoCode failure = visit(static_cast<const u8*>(line), index + 1)) return failure;
  }
  return ZOPIO_OK;
}

// None if the lines differ in it.
std::optional<u32> common_end(ZOP_HANDLE handle, const TABH* table, const LineEnd& end) {
  if (end.is_fixed) return end.known;
  u32 common = end.width;
  const auto compare = [&](const u8* line, u32 number) {
    const u32 length = end.of(line);
    if (number == 1) common = length;
    return length == common ? ZOPIO_OK : ZOPIO_ERROR_INTERNAL;
  };
  if (for_each_line(handle, table, u"send_table", compare)) return {};
  return common;
}

template <u16 kId>
IoCode put_lines(ZOP_HANDLE handle, const TABH* table, ZOP_TYPEHANDLE type, const LineEnd& end) {
  constexpr const VEM_UC* kCaller = kId == kIdCutLine ? u"send_table_space" : u"send_table";
  constexpr DeltaEvent kEvent = kId == kIdLine      ? kDeltaSendLine
                                : kId == kIdCutLine ? kDeltaSendCutLine
                                                    : kDeltaSendPiece;
  const Admission admission = zop_admit(zop_get_globals(), handle);
  if (!admission.connection) return admission.refusal;
  if (is_empty(table)) return ZOPIO_OK;
  ZopCntl& connection = *admission.connection;
  const u32 trace_level = connection.delta.trace_level;

  const auto put_all = [&](auto put) {
    return for_each_line(handle, table, kCaller, [&](const u8* line, u32 number) {
      if (trace_level >= 3) [[unlikely]] {
        delta_trace(kEvent, 0, delta_head_get(table), handle);
      }
      const IoCode result = put(line);
      if (result != ZOPIO_OK && kId == kIdCutLine) {
        ZOP_TRACE(handle, u"ZOP ERROR %s could not send line > %d)\n", kCaller, number);
      }
      return result;
    });
  };
  IoCode result;
  if (is_narrow(connection) && kId != kIdCompressedPiece) {
    const NarrowLines lines(connection, type, end.known);
    result = put_all([&](const u8* line) { return lines.put(kId, line); });
  } else {
    result = put_all([&](const u8* line) { return put_line(connection, kId, line, end.of(line)); });
  }
  if (trace_level == 2) delta_trace(kEvent, 0, delta_head_get(table), handle);
  return result;
}

// ---- Compression -------------------------------------------------------------------------------

u64 compression_threshold(const ZopCntl& connection) {
  if (!zop_is_wide_area(connection)) return kLocalCompressionThreshold;
  return static_cast<u64>(std::max(zop_settings.wan_threshold.get(), 1));
}

// Leaves no pieces after any failure, also one that has no code.
IoCode compress_lines(const ZopCntl& connection, TABH* table, u32 line_length, u32 sent_length,
                      ZOP_TYPEHANDLE type, OwnedTable* pieces) {
  OwnedTable converted;
  if (is_narrow(connection)) {
    converted.reset(ItCreateU(u"*BUFF_LZ*", sent_length, 0, 0));
    if (!converted) return ZOPIO_ERROR_NOMEM;
    if (const IoCode failure = zop_convert_table(connection.handle, converted.get(), table,
                                                 line_length, nullptr, type)) {
      return failure;
    }
    table = converted.get();
  }
  OwnedTable compressed(ItCreateU(u"*LZ*", kPieceLength, 0, 0));
  i32 result = ITS_ERROR;
  if (!compressed || !tables::attempt([&] { result = ItCompress(compressed.get(), table); })) {
    return ZOPIO_ERROR_NOMEM;
  }
  if (result == ITS_OK) *pieces = std::move(compressed);
  return ZOPIO_OK;
}

IoCode put_pieces(const ZopCntl& connection, const TABH* table, TABH* pieces, u32 used) {
  const ZOP_HANDLE handle = connection.handle;
  if (used != 0) {
    delta_trace_at(connection, 2, kDeltaSendUsedLength, 0, delta_head_get(table));
    if (const IoCode failure = put_numbers(handle, kIdUsedLength, used)) return failure;
  }
  if (const IoCode failure =
          send_table(handle, pieces, kIdCompressedPiece, ZOPTYPE_BYTE, 0, nullptr)) {
    return failure;
  }
  delta_trace_at(connection, 2, kDeltaSendPiecesEnd, 0, delta_head_get(table));
  return put_empty(handle, kIdCompressedEnd);
}

// ---- What stands in front of the lines ----------------------------------------------------------

// Without the padding behind the last field; 0 when lines go whole. Those of a wider table hold
// more than this program knows.
u32 used_length_of(const ZopCntl& connection, const ZopTypeDescription& description, u32 width,
                   TextView name) {
  u32 total = 0;
  u32 used = 0;
  zop_type_lengths(kOwnLayout, zop_described_structure(description), &total, &used);
  if (used == 0 || used >= total || total != width) return 0;
  ZOP_TRACE(connection, u"T %.*s GetRealLength returns %d, usedLen %d totalLen %d\n",
            units_in(name), name.data(), 0, used, total);
  return used;
}

// *lines_follow is false when the partner has them.
IoCode put_registration(const ZopCallCtx& context, const ZopCntl& connection, TextView name,
                        TABH* table, const DELTA_INFO& info, bool* lines_follow) {
  const ZOP_HANDLE handle = context.handle;
  DELTA_HEAD* head =
      connection.delta.off || connection.state.closed ? nullptr : delta_head_make(table);
  const u32 id = head ? ox_regtable(head, handle, &info, lines_follow, 0) : 0;
  if (!*lines_follow && context.direction == kDirectionReply) return ZOPIO_OK;
  if (*lines_follow && id != 0) ox_confirm(handle, id, kConfirmRequested);
  if (context.direction == kDirectionCall) delta_note_sent(handle, id);

  delta_trace_at(connection, 2, kDeltaSendName, id, name);
  const IoCode result = put_text(handle, kIdTableName, name);
  if (result != ZOPIO_OK || id == 0) return result;
  delta_trace_at(connection, 2, *lines_follow ? kDeltaSendRequest : kDeltaSendObject, id, head);
  return delta_put_be32(handle, *lines_follow ? kIdDeltaRequest : kIdTableObject, id);
}

}  // namespace

IoCode zop_send_tables(ZopCallCtx* context, const VEM_UC* name, const VEM_UC* name_buffer,
                       u32 name_length, i32 index1, i32 index2, u32 mode,
                       const ZopTypeDescription* description, ITAB_H table, DELTA_INFO* record,
                       ZOP_TYPEHANDLE line_type, u32) {
  if (mode == 0 || context->leaves_out(mode)) return ZOPIO_OK;
  const ZOP_HANDLE handle = context->handle;
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  if (!table) return ZOPIO_ERROR_INTERNAL;
  delta_take(table);
  if (holds_address(line_type) && line_type != ZOPTYPE_ITAB && !is_empty(table)) {
    zop_blame_parameter(name, name_buffer, name_length, index2);
    return ZOPIO_ERROR_INTERNAL;
  }

  const TextView name_text(name, name ? name_length : 0);
  if (name_text.size() > kLongestParameterName) {
    zop_set_message(u"The name of a table has more than %u characters", kLongestParameterName);
    return ZOPIO_ERROR_TOOLONG;
  }
  DELTA_INFO info = record ? *record : DELTA_INFO{};
  u32 line_code = 0;
  zop_type_resolve(line_type, &line_code, &info.XTYP);
  // A partner may know more of the lines that it has sent, as it does of those of a reply: new
  // fields can lie where this program sees padding.
  const bool has_padding =
      description && context->direction == kDirectionCall && !table->holds_received;
  info.ulen =
      has_padding ? used_length_of(*connection, *description, table->line_width, name_text) : 0;
  info.va_ulen = 1;
  if (record) *record = info;

  bool lines_follow = true;
  IoCode result = ZOPIO_OK;
  if (mode == kSendWithDeltas) {
    result = put_registration(*context, *connection, name_text, table, info, &lines_follow);
  } else {
    if (context->detail == kDetailTyped) {
      result = zop_put_param_type(handle, mode, ZOPTYPE_ITAB, 0, 0, nullptr);
    }
    if (result != ZOPIO_OK) return result;
    result =
        zop_put_param_name(handle, true, name, name_buffer, name_length, index1, index2, nullptr);
  }
  if (result == ZOPIO_OK && lines_follow) {
    result = zop_send_table_param(handle, table, line_type, info.ulen, &info);
  }
  if (result != ZOPIO_OK) zop_blame_parameter(name, name_buffer, name_length, index2);
  return result;
}

IoCode zop_send_table_param(ZOP_HANDLE handle, ITAB_H table, ZOP_TYPEHANDLE line_type, u32 used,
                            const DELTA_INFO* record) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  if (connection->driver_id == kTypeSameProcess) {
    return zop_put_table_info(handle, table, line_type, used, record);
  }
  const u32 width = table->line_width;
  const Layout layout = layout_for(connection->format.char_size);
  const FieldPlan plan(line_type, width);
  const u32 sent_length = layout == kOwnLayout ? width : plan.length(layout);
  delta_trace_at(*connection, 2, kDeltaSendInfo, 0, delta_head_get(table));
  if (const IoCode failure = put_numbers(handle, kIdTableInfo, sent_length, table->line_count)) {
    return failure;
  }

  const LineEnd end = line_end(*connection, table, line_type, used);
  const std::optional<u32> common = common_end(handle, table, end);
  // Only the plain form has lines of several lengths.
  if (!common) return put_lines<kIdLine>(handle, table, line_type, end);
  const u32 used_there = layout == kOwnLayout ? *common : plan.length_of_first(*common, layout);

  const u32 level = connection->compression_level;
  if ((level & kAllowsCompression) && !connection->no_compression) {
    bool not_sent = false;
    const IoCode result = zop_send_table_lz(handle, table, used_there, width, sent_length,
                                            line_type, record, &not_sent);
    if (!not_sent) return result;
  }
  if ((level & kAllowsCutLines) && used_there == sent_length) {
    return send_table_space(handle, table, width, line_type, record);
  }
  return send_table(handle, table, kIdLine, line_type, *common, record);
}

IoCode zop_send_table_delta(ZOP_HANDLE handle, TableExtension2* extension, u32 used) {
  const DELTA_HEAD& head = extension->registration;
  return zop_send_table_param(handle, extension->table, zop_line_type_of(head), used, &head.info);
}

IoCode zop_put_table_info(ZOP_HANDLE handle, ITAB_H table, ZOP_TYPEHANDLE, u32, const DELTA_INFO*) {
  if (const IoCode failure =
          put_numbers(handle, kIdTableInfo, table->line_width, table->line_count)) {
    return failure;
  }
  u8 reference[kReferenceLength] = {};
  std::memcpy(reference, &table, sizeof(ITAB_H));
  return ox_zopput(handle, kIdTableReference, reference, sizeof reference);
}

IoCode send_table(ZOP_HANDLE handle, ITAB_H table, u16 id, ZOP_TYPEHANDLE line_type, u32 used,
                  const DELTA_INFO*) {
  const LineEnd end = fixed_end(table, used);
  if (id == kIdLine) return put_lines<kIdLine>(handle, table, line_type, end);
  if (id != kIdCompressedPiece) return ZOPIO_ERROR_INTERNAL;
  return put_lines<kIdCompressedPiece>(handle, table, line_type, end);
}

IoCode send_table_space(ZOP_HANDLE handle, ITAB_H table, u32 line_length, ZOP_TYPEHANDLE line_type,
                        const DELTA_INFO*) {
  return put_lines<kIdCutLine>(handle, table, line_type, fixed_end(table, line_length));
}

IoCode zop_send_table_lz(ZOP_HANDLE handle, ITAB_H table, u32 used, u32 line_length,
                         u32 sent_length, ZOP_TYPEHANDLE line_type, const DELTA_INFO*,
                         bool* not_sent) {
  *not_sent = true;
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  const u64 size = u64{line_length} * table->line_count;
  if (size < compression_threshold(*connection) || sent_length == 0) return ZOPIO_OK;

  OwnedTable pieces;
  const IoCode result =
      compress_lines(*connection, table, line_length, sent_length, line_type, &pieces);
  if (!pieces || u64{pieces->line_count} * kPieceLength >= size) return result;
  *not_sent = false;
  return put_pieces(*connection, table, pieces.get(), used < sent_length ? used : 0);
}

IoCode zop_convert_table(ZOP_HANDLE handle, ITAB_H scratch, ITAB_H table, u32 line_length,
                         const DELTA_INFO*, ZOP_TYPEHANDLE line_type) {
  const VEM_UC* const caller = u"zop_convert_table";
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) {
    ZOP_TRACE(handle, u"ZOP ERROR %s> NO HANDLE\n", caller);
    return ZOPIO_ERROR_NOHANDLE;
  }
  const u32 length = zop_sent_length(table->line_width, line_length);
  const FieldPlan plan(line_type, length);
  if (scratch->line_width < plan.length(layout_for(connection->format.char_size))) {
    return ZOPIO_ERROR_INTERNAL;
  }
  return for_each_line(handle, table, caller, [&](const u8* line, u32) {
    void* converted = nullptr;
    if (!tables::attempt([&] { converted = ox_tappend(scratch, nullptr); })) {
      ZOP_TRACE(handle, u"ZOP ERROR %s> could not alloc memory for scratch table\n", caller);
      return ZOPIO_ERROR_NOMEM;
    }
    return zop_convert_to_partner(*connection, plan, line, length, static_cast<u8*>(converted));
  });
}

IoCode zopSendTableEntryLib(ZOP_HANDLE handle, u16 id, void* destination, const void* line,
                            u32 length, ZOP_TYPEHANDLE line_type) {
  const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
  if (!connection) return refusal;
  if (destination) {
    if (id != 0) return ZOPIO_ERROR_INTERNAL;
    return zop_convert_to_partner(*connection, FieldPlan(line_type, length), line, length,
                                  static_cast<u8*>(destination));
  }
  if (id != kIdLine && id != kIdCutLine && id != kIdDeltaData) return ZOPIO_ERROR_INTERNAL;
  return NarrowLines(*connection, line_type, length).put(id, line);
}

u32 zop_length_to_send(const ZopCntl& connection, const TABH* table, ZOP_TYPEHANDLE line_type,
                       u32 used, const void* line) {
  return line_end(connection, table, line_type, used).of(static_cast<const u8*>(line));
}

ZOP_TYPEHANDLE zop_line_type_of(const DELTA_HEAD& head) {
  const RuntimeDataId type = head.info.XTYP;
  if (type == 0) return ZOPTYPE_BYTE;
  const StructureDescriptor* structure = zop_structure_of(type);
  return structure ? structure->handle : zop_type_of_rudi(type);
}
