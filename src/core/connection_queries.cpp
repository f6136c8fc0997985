#include "core/connection_queries.h"

#include <cstring>
#include <span>

#include "core/connection_lifecycle.h"
#include "core/connection_table.h"
#include "core/io_trace.h"
#include "core/shown_texts.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/transport_drivers.h"
#include "text/formatted_text.h"
#include "trace/trace.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"oxzopio";

bool is_open_client(const ZopCntl& connection) {
  return connection.state.opened && !connection.state.closed;
}

bool free_if_broken(ZOP_HANDLE handle, const ZopCntl& connection) {
  if (!connection.state.broken) return false;
  const HeldTurn turn(handle, TurnFor::kIfIdle);  // a thread that is at work on it frees it itself
  if (turn.is_taken_here()) ox_zopfree(handle, kTraceModule, __LINE__);
  return true;
}

template <std::size_t N>
const VEM_UC* name_in(const VEM_UC* const (&names)[N], u32 index) {
  return names[index < N ? index : 0];
}

void describe(ZopCntl& connection, VEM_UC (&line)[128]) {
  static constexpr const VEM_UC* kByteOrders[] = {u"???", u"LIT", u"BIG"};
  static constexpr const VEM_UC* kFloatFormats[] = {u"????", u"IEEE", u"\\370"};
  static constexpr const VEM_UC* kCompressions[] = {u"", u"SPACE", u"LZ", u"LZ"};
  const PartnerFormat& format = connection.format;
  snprintfTruncU16(
      line, std::size(line),
      u"%2d %-16.16s %3s %2d %5u %02X/%s/%s/%.4s %-5s %-15s %04lX> <%04lX :%04lX %5s %s",
      connection.handle, connection.destination, zop_type_name(connection.type),
      connection.driver_id, connection.io.size, format.version,
      name_in(kByteOrders, format.byte_order), name_in(kFloatFormats, format.float_format),
      format.code_page.data(), kCompressions[connection.compression_level & 3],
      zop_shown_route(connection.partner.host).data(), connection.handshake_sent,
      connection.handshake_received, connection.compression_level,
      connection.state.closed ? u"closed" : u"",
      zop_driver_text(zop_driver_info(connection)).data());
}

// Not so in the middle of a message, nor where a driver may have put its logon record in front.
bool buffer_begins_with_container(const ZopCntl& connection) {
  if (!connection.state.writing) return !connection.io.later_piece;
  return connection.handshake_received != 0 &&
         connection.statistics.write_bytes <= connection.io.size;
}

void dump_without_secrets(const ZopCntl& connection, std::span<const u8> bytes) {
  std::FILE* file = zop_check_thread_trace();
  if (!file || zop_hides_bytes(connection)) return;
  SecretFilter filter;
  if (!buffer_begins_with_container(connection)) filter.lose_track();
  zop_hex_dump_piece(file, bytes, static_cast<u32>(bytes.size()), filter, connection.secret_call);
  std::fflush(file);
}

}  // namespace

ZOP_HANDLE zop_find_by_driver_info(ConnectionType type, const ConversationId& id) {
  zop_handle_table_init();
  const ZOP_HANDLE found = zop_find_connection([&](ZOP_HANDLE, ZopCntl& connection) {
    return !connection.state.closed && connection.type == type && zop_driver(connection).info &&
           std::memcmp(zop_driver_info(connection).data(), id.data(), id.size()) == 0;
  });
  ZopThreadGlobals* thread = zop_get_globals();
  if (found != 0 && thread) zop_set_current(*thread, found);
  return found;
}

ZOP_HANDLE zop_find_open_handle(const VEM_UC* destination, u32 length, u32 group_key) {
  if (ZopThreadGlobals* thread = zop_get_globals()) thread->last = {};
  const ZOP_HANDLE found = zop_find_connection([&](ZOP_HANDLE, const ZopCntl& connection) {
    return is_open_client(connection) && connection.group_key == group_key &&
           TextView(connection.destination, connection.destination_length) ==
               TextView(destination, length);
  });
  return found == 0 || free_if_broken(found, *zop_get_cntl_any(found)) ? 0 : found;
}

u32 zop_count_open_handles(const VEM_UC* partner, u32 length, const u32* group_key) {
  u32 count = 0;
  zop_for_each_connection([&](ZOP_HANDLE handle, const ZopCntl& connection) {
    if (!is_open_client(connection) || (group_key && connection.group_key != *group_key)) return;
    if (partner && TextView(connection.partner.name, connection.partner.name_length) !=
                       TextView(partner, length)) {
      return;
    }
    if (!free_if_broken(handle, connection)) ++count;
  });
  return count;
}

ZOP_RC zop_set_layout_flag(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOP_INVALID_HANDLE;
  connection->layout_variant = true;
  return ZOP_OK;
}

ZOP_RC zop_get_layout_flag(ZOP_HANDLE handle, bool* variant) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOP_INVALID_HANDLE;
  *variant = connection->layout_variant;
  return ZOP_OK;
}

IoCode zop_output_state(ZOP_HANDLE handle, bool* writing, bool* sent) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  *writing = connection->state.writing && !connection->state.closed;
  *sent = connection->statistics.write_bytes > connection->io.size;
  return ZOPIO_OK;
}

const VEM_UC* zop_dump_handle(ZOP_HANDLE handle) {
  const ZOP_HANDLE next = handle + 1;
  const ZOP_HANDLE first_of_group = (next & ~connection_table::kSlotMask) | 1;
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread || !zop_get_cntl_any(first_of_group)) return nullptr;
  if (ZopCntl* connection = zop_get_cntl(next)) {
    describe(*connection, thread->dump_line);
  } else {
    sprintfU16(thread->dump_line, u"%2d", next);
  }
  return thread->dump_line;
}

void ox_zopinfo(ZOP_HANDLE handle, VEM_UC (&text)[65], char* area) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) {
    TRACE_ERROR(u"ZOP Error> %s [%u] handle not referenced\n", u"ox_zopinfo", handle);
    set_text(text, u"????");
    return;
  }
  const DriverInfo info = zop_driver_info(*connection);
  std::copy_n(info.begin(), kDriverInfoSize, area);
  sprintfU16(text, u"%s/%.60s", zop_type_name(connection->type), zop_driver_text(info).data());
}

void zop_dump_last_buffer(ZOP_HANDLE handle) {
  static constexpr u8 kEndMarker[] = {0xFF, 0xFF, 0, 0, 0xFF, 0xFF};
  ZopCntl* connection = zop_get_cntl(handle);
  if (zop_debug_level < kBufferDumpLevel || !connection || !connection->io.start) return;
  const IoBuffer& io = connection->io;
  const bool sent = connection->state.writing;
  const std::span held(io.start, !sent               ? io.received
                                 : io.room < io.size ? io.size - io.room
                                                     : io.size);
  const auto length = static_cast<u32>(std::ranges::search(held, kEndMarker).end() - held.begin());
  zop_trace_printf(u"[%d] ZOP last %s buffer (leng: %d)\n", handle, sent ? u"sent" : u"received",
                   length);
  dump_without_secrets(*connection, held.first(length));
}
