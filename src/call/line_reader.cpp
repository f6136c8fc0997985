#include "call/line_reader.h"

#include <optional>

#include "base/big_endian.h"
#include "call/line_allowance.h"
#include "call/parameter_reader.h"
#include "call/partner_fault.h"
#include "call/table_delta_trace.h"
#include "call/table_deltas.h"
#include "call/table_reader.h"
#include "call/value_reader.h"
#include "compression/table_compression.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "tables/attempt.h"
#include "tables/table_operations.h"
#include "tables/table_storage.h"

namespace {

// ---- New lines ---------------------------------------------------------------------------------
[[gnu::noinline]] bool grow(ITAB_H table) {
  return tables::attempt([&] { tsvAppendBody(table, 1); });
}

// The memory of the next line of a table without an index; it holds anything. Null when there is
// none. The change log needs no word of these lines, as it has been told that the table is new.
u8* place_behind(ITAB_H table) {
  const bool has_room = table->body && table->line_count < table->body->allocated_lines;
  return has_room || grow(table) ? tsvLineAddr(table, table->line_count) : nullptr;
}

// That memory is filled.
void keep_line(ITAB_H table) { ++table->line_count; }

[[gnu::cold]] GetCode no_line(ZOP_HANDLE handle, const VEM_UC* handler,
                              const VEM_UC* step = u"ox_tnew") {
  ZOP_TRACE(handle, u"Error %s> %s failed\n\n", handler, step);
  return ZOPGET_NO_MEMORY;
}

// Notes for the report which line could not be read.
[[gnu::cold]] GetCode failed_line(ZOP_HANDLE handle, const ZopRecvDesc& descriptor, u32 row,
                                  GetCode code) {
  if (code == ZOPGET_STRUCTURE_CONVERSION) {
    zop_set_field_name(descriptor.name, descriptor.name_length);
  } else if (code == ZOPGET_CONVERSION || code == ZOPGET_FIELD_CONVERSION) {
    zop_error_printf(handle, u"Could not convert row number %u  for table %.*s", row,
                     descriptor.name_length, descriptor.name);
    zop_set_field_info(descriptor.name, descriptor.name_length, row);
    return ZOPGET_LINE_CONVERSION;
  } else if (code == ZOPGET_BAD_PARAMETER) {
    note_misfit(descriptor);
  }
  return code;
}

void trace_event(const ZopCntl& connection, const ZopRecvDesc& descriptor, u32 level,
                 DeltaEvent event) {
  delta_trace_at<const DELTA_HEAD*>(connection, level, event, descriptor.delta_id,
                                    delta_head_get(descriptor.table));
}

// ---- A line in each container ------------------------------------------------------------------
GetCode drop_lines(ZopCntl& connection, ZopRecvDesc& descriptor, u32 length, ReadMode mode) {
  const bool may_be_many = mode == kReadPlain && descriptor.line_length != 0;
  const u32 count = may_be_many ? std::max(length / descriptor.line_length, 1u) : 1;
  descriptor.lines -= std::min(count, descriptor.lines);
  if (descriptor.lines == 0) leave_table(descriptor);
  return zopget_read(connection, nullptr, length);
}

// Takes this container's trailer and the next one's head, if that has arrived and has the same id.
bool take_next_head(ZopCntl& connection, u16 id, u32* length) {
  constexpr u32 kTrailerAndHead = 6;
  const IoBuffer& io = connection.io;
  if (io.unread < kTrailerAndHead || get32(io.cursor) != (u32{id} << 16 | id)) return false;
  *length = get16(io.cursor + 4);
  return *length != kLongLengthMark && zop_take_input(connection, kTrailerAndHead);
}

template <ReadMode kMode>
GetCode read_line(ZopCntl& connection, const ValueAdapter& adapter, u32 expected, u8* line,
                  u32 length) {
  if constexpr (kMode == kReadPlain) {
    if (adapter.copies(length)) return zopget_read(connection, line, length);
  } else if (adapter.copies(expected) && length != 0 && length <= expected) {
    if (const GetCode failure = zopget_read(connection, line, length)) return failure;
    if (length < expected) std::memset(line + length, line[length - 1], expected - length);
    return ZOPGET_OK;
  }
  if (!adapter.fills_target()) std::memset(line, 0, adapter.capacity());
  ZopReadSource source = {connection.handle, nullptr, expected};
  u32 received;
  return read_adapted(connection, &source, adapter, line, length, kMode, &received);
}

template <ReadMode kMode>
GetCode read_lines(ZopCntl& connection, ZopRecvDesc& descriptor, u32 length,
                   const VEM_UC* handler) {
  constexpr u16 kId = kMode == kReadPlain ? kIdLine : kIdCutLine;
  trace_event(connection, descriptor, 3, kMode == kReadPlain ? kDeltaGetLine : kDeltaGetCutLine);
  const ITAB_H table = descriptor.table;
  if (!table) return drop_lines(connection, descriptor, length, kMode);

  const ZOP_HANDLE handle = connection.handle;
  const ValueAdapter adapter(connection, line_value(descriptor));
  const u32 width = adapter.capacity();
  const u32 expected = descriptor.sent_line_length;
  const bool is_counted = width > descriptor.declared_width;
  const bool traces_each = connection.delta.trace_level >= 3 || trace::is_on(3);
  do {
    if (is_counted) {
      if (const GetCode refusal = allow_lines(connection, descriptor, 1, width)) return refusal;
    }
    u8* const line = place_behind(table);
    if (!line) return no_line(handle, handler);
    const u32 row = table->line_count + 1;
    if (const GetCode failure = read_line<kMode>(connection, adapter, expected, line, length)) {
      return failed_line(handle, descriptor, row, failure);
    }
    keep_line(table);
    note_received(table, kMode == kReadPlain ? length : expected);
    if (--descriptor.lines == 0) {
      complete_table(handle, descriptor);
      break;
    }
  } while (!traces_each && take_next_head(connection, kId, &length));
  return ZOPGET_OK;
}

template <ReadMode kMode>
GetCode handle_lines(ZOP_HANDLE handle, ZopRecvDesc& descriptor, u32 length, ReceivePhase* phase,
                     const VEM_UC* handler) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, handler);
  const GetCode result = read_lines<kMode>(*connection, descriptor, length, handler);
  *phase = descriptor.lines == 0 ? kPhaseParameters : kPhaseTableLines;
  return result;
}

// ---- Compressed tables -------------------------------------------------------------------------
// The first piece sets the width of all. Its length is only a claim until it has arrived.
GetCode read_first_piece(ZopCntl& connection, ZopRecvDesc& descriptor, u32 length) {
  OwnedBytes piece = {};
  if (const GetCode failure = read_owned(connection, piece, length)) return failure;
  descriptor.lz_table.reset(ItCreateU(u"*LZ*", length, 0, 0));
  u8* const line = descriptor.lz_table ? place_behind(descriptor.lz_table.get()) : nullptr;
  if (line) {
    std::memcpy(line, piece.data, length);
    keep_line(descriptor.lz_table.get());
  }
  zop_release(piece);
  if (line) return ZOPGET_OK;
  ZOP_TRACE(connection, u"Error %s> SYSTEM_NO_ROLL\n\n", u"ox_zoptcontLZ");
  return ZOPGET_NO_MEMORY;
}

GetCode read_piece(ZopCntl& connection, ZopRecvDesc& descriptor, u32 length) {
  const ITAB_H pieces = descriptor.lz_table.get();
  if (length == 0 || (pieces && length != pieces->line_width)) {
    return partner_fault(connection.handle, u"CALL_FUNCTION_LZ_WRONG_LENGTH",
                         {length, ItLengU(pieces)});
  }
  if (!pieces) return read_first_piece(connection, descriptor, length);
  u8* const line = place_behind(pieces);
  if (!line) return no_line(connection.handle, u"ox_zoptcontLZ");
  if (const GetCode failure = zopget_read(connection, line, length)) return failure;
  keep_line(pieces);
  return ZOPGET_OK;
}

// Cuts the expanded bytes into the partner's lines as they come, and adapts each.
class LineSplitter {
 public:
  LineSplitter(const ZopCntl& connection, const ZopRecvDesc& descriptor)
      : handle_(connection.handle),
        descriptor_(descriptor),
        adapter_(connection, line_value(descriptor)),
        sent_length_(descriptor.sent_line_length),
        length_(counting_length(descriptor)),
        count_(std::min(length_, adapter_.needed())) {}

  GetCode start() {
    note_received(descriptor_.table, length_);
    if (!adapter_.in_place(count_) && !buffer_.emplace(count_ + 1)) return ZOPGET_NO_MEMORY;
    return adapter_.check(length_);
  }

  // As an ItSink.
  static i32 take(void* self, std::span<const u8> bytes) {
    auto& splitter = *static_cast<LineSplitter*>(self);
    while (!bytes.empty() && splitter.failure_ == ZOPGET_OK) {
      bytes = bytes.subspan(splitter.take_part(bytes));
    }
    return splitter.failure_ == ZOPGET_OK ? ITS_OK : ITS_ERROR;
  }

  // A last line that is not whole ends in zeros.
  GetCode finish() {
    if (failure_ != ZOPGET_OK || offset_ == 0) return failure_;
    if (offset_ < count_) std::memset(gathered() + offset_, 0, count_ - offset_);
    store(gathered());
    return failure_;
  }

  GetCode failure() const { return failure_; }

 private:
  static u32 counting_length(const ZopRecvDesc& descriptor) {
    const u32 used = descriptor.used_length;
    const u32 sent = descriptor.sent_line_length;
    return used != 0 && used < descriptor.line_length ? std::min(used, sent) : sent;
  }

  u8* gathered() const { return buffer_ ? buffer_->data() : line_; }

  // Takes bytes up to the end of a line, and answers how many.
  u32 take_part(std::span<const u8> bytes) {
    const auto size = static_cast<u32>(std::min<std::size_t>(bytes.size(), sent_length_ - offset_));
    if (offset_ == 0 && !begin_line()) return size;
    if (size == sent_length_) {
      store(bytes.data());
      return size;
    }
    if (offset_ < count_) {
      std::memcpy(gathered() + offset_, bytes.data(), std::min(size, count_ - offset_));
    }
    offset_ += size;
    if (offset_ == sent_length_) store(gathered());
    return size;
  }

  bool begin_line() {
    line_ = place_behind(descriptor_.table);
    if (!line_) {
      failure_ = no_line(handle_, u"zop_LZDecompressTable", u"ItAppLine");
    } else if (!adapter_.copies(length_) && !adapter_.fills_target()) {
      std::memset(line_, 0, adapter_.capacity());
    }
    return line_ != nullptr;
  }

  void store(const u8* bytes) {
    offset_ = 0;
    u32 received;
    if (adapter_.copies(length_)) {
      if (bytes != line_) std::memcpy(line_, bytes, length_);
    } else if (const GetCode code = adapter_.store(bytes, length_, line_, &received)) {
      failure_ = failed_line(handle_, descriptor_, ItFillU(descriptor_.table) + 1, code);
      return;
    }
    keep_line(descriptor_.table);
  }

  const ZOP_HANDLE handle_;
  const ZopRecvDesc& descriptor_;
  const ValueAdapter adapter_;
  const u32 sent_length_;  // of each line in the expanded bytes
  const u32 length_;       // of its part that counts
  const u32 count_;        // of that, what the table's line needs
  std::optional<LentBuffer> buffer_;
  u8* line_ = nullptr;
  u32 offset_ = 0;
  GetCode failure_ = ZOPGET_OK;
};

GetCode not_expandable(ZOP_HANDLE handle, i64 result, ITAB_H pieces) {
  return partner_fault(handle, u"CALL_FUNCTION_LZ_EXPAND_ERROR",
                       {result, ItFillU(pieces), ItLengU(pieces)});
}

// ---- Tables of this process --------------------------------------------------------------------
GetCode copy_lines(ZOP_HANDLE handle, const ZopRecvDesc& descriptor, const TABH* source) {
  const ITAB_H table = descriptor.table;
  if (!source || source == table) return ZOPGET_OK;
  const u32 count = std::min({descriptor.line_length, source->line_width, table->line_width});
  const bool copied = tables::attempt([&] {
    for (u32 line = 1; line <= source->line_count; ++line) {
      std::memcpy(ox_tappend(table, nullptr), ox_tget(source, line), count);
    }
  });
  return copied ? ZOPGET_OK : no_line(handle, u"ox_zoptcontent");
}

}  // namespace

GetCode ox_zoptcontent_line(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length,
                            ReceivePhase* phase) {
  return handle_lines<kReadPlain>(handle, *descriptor, length, phase, u"ox_zoptcontent_line");
}

GetCode ox_zoptcompr(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, ReceivePhase* phase) {
  return handle_lines<kReadCut>(handle, *descriptor, length, phase, u"ox_zoptcompr");
}

GetCode ox_zoptusedlen(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zoptusedlen");
  constexpr u32 kSize = 4;
  if (length != kSize) return partner_fault(handle, u"CALL_FUNCTION_TABINFO", {kSize});
  if (const GetCode failure = read_numbers(*connection, descriptor->used_length)) return failure;
  delta_trace_at(*connection, 2, kDeltaGetUsedLength, descriptor->delta_id,
                 descriptor->used_length);
  return ZOPGET_OK;
}

GetCode ox_zoptcontLZ(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, bool is_end) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zoptcontLZ");
  if (!is_end) {
    trace_event(*connection, *descriptor, 3, kDeltaGetPiece);
    return descriptor->table ? read_piece(*connection, *descriptor, length)
                             : zopget_read(*connection, nullptr, length);
  }
  if (const GetCode failure = zopget_read(*connection, nullptr, length)) return failure;
  if (descriptor->table && descriptor->lz_table) {
    if (const GetCode failure = zop_LZDecompressTable(handle, descriptor)) return failure;
    trace_event(*connection, *descriptor, 2, kDeltaGetPiecesEnd);
    complete_table(handle, *descriptor);
  } else {
    leave_table(*descriptor);
  }
  return ZOPGET_OK;
}

GetCode zop_LZDecompressTable(ZOP_HANDLE handle, ZopRecvDesc* descriptor) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_LZDecompressTable");
  const ITAB_H pieces = descriptor->lz_table.get();
  const i64 size = ItExpandedLength(pieces);
  const u32 sent = descriptor->sent_line_length;
  if (size < 0 || sent == 0) return not_expandable(handle, size < 0 ? size : ITS_ERROR, pieces);
  const u64 lines = (static_cast<u64>(size) + sent - 1) / sent;
  // The size is only a claim, and one line and the splitter's buffer are made before bytes come.
  const u32 width = ItLengU(descriptor->table);
  const bool is_replayed = connection->driver.play.account != nullptr;
  const u64 paid =
      is_replayed ? 0
                  : std::min(lines, (2 * static_cast<u64>(size) + width - 1) / std::max(width, 1u));
  if (const GetCode refusal = allow_lines(*connection, *descriptor, lines - paid + 1, width)) {
    return refusal;
  }

  if (!is_empty(descriptor->table)) ox_tRefreshFlat(descriptor->table);
  LineSplitter splitter(*connection, *descriptor);
  if (const GetCode failure = splitter.start()) {
    return failed_line(handle, *descriptor, 1, failure);
  }
  const i32 result = ItDecompressTo(LineSplitter::take, &splitter, pieces);
  const bool is_damaged = result != ITS_OK && splitter.failure() == ZOPGET_OK;
  return is_damaged ? not_expandable(handle, result, pieces) : splitter.finish();
}

GetCode ox_zoptcontent(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zoptcontent");
  trace_event(*connection, *descriptor, 3, kDeltaGetLine);
  constexpr u32 kReferenceSize = 112;
  const bool is_honoured = descriptor->table && connection->driver_id == kTypeSameProcess;
  if (is_honoured && length != kReferenceSize) {
    return partner_fault(handle, u"CALL_FUNCTION_TABINFO", {kReferenceSize});
  }
  ITAB_H source = nullptr;
  ZopReadSource from = {handle};
  GetCode result = zop_readData(&from, is_honoured ? &source : nullptr, sizeof source, length);
  if (result == ZOPGET_OK) result = copy_lines(handle, *descriptor, source);
  leave_table(*descriptor);
  return result;
}
