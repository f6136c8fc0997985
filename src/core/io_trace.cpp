#include "core/io_trace.h"

#include "core/connection_options.h"
#include "core/shown_texts.h"
#include "core/trace_files.h"
#include "core/transport_drivers.h"
#include "text/formatted_text.h"

namespace {

constinit u32 line_count = 0;  // of all threads

bool developer_trace_wants_all() { return trace::is_on(2) && DpTrcHandle != nullptr; }

void write_line(std::FILE* file, ZopCntl& connection, const VEM_UC* operation) {
  ConversationId id = {};
  if (zop_type_names_conversations(connection.type)) zop_get_driver_info(connection.handle, &id);
  VEM_UC conversation[12] = u"";
  if (id[0] != 0) sprintfU16(conversation, u"(%.8s)", zop_conversation_text(id).data());

  VEM_UC uuid[39] = u"";
  if (connection.has_uuid) zop_format_uuid(connection.uuid, uuid, &connection);

  const u32 number = ThrGlobInc(&line_count);
  const auto host = zop_shown_route(connection.partner.host);
  const auto with_values = [&](auto print) {
    print(connection.handle, connection.destination_length, +connection.destination,
          zop_type_name(connection.type), number, connection.layout_variant ? u'L' : u'K',
          host.data(), operation != nullptr ? operation : u"", +conversation,
          connection.has_uuid ? u"\n  -" : u" ", +uuid);
  };
  with_values([&](auto... values) {
    fprintfU16(file, u">>>> [%u] %-12.*s : %-4s <ac: %lu> %c %s >>> %s %s %s%s\n", values...);
  });
  with_values([](auto... values) {
    TRACE_TO(nullptr, 2, u"ZOP >>>> [%u] %-12.*s : %-4s <ac %lu> %c %s >>> %s %s %s%s\n",
             values...);
  });
}

}  // namespace

void io_trace::write(ZopCntl& connection, const VEM_UC* operation, const void* data, u32 length) {
  const bool wants_bytes = connection.traced || developer_trace_wants_all();
  const bool wants_line = wants_bytes || zop_settings.delta_trace_level >= 2;
  std::FILE* file = wants_line ? zop_check_thread_trace() : nullptr;
  if (length != 0 && (file == nullptr || !wants_bytes)) connection.dump_filter.lose_track();
  if (file == nullptr) return;

  write_line(file, connection, operation);
  if (wants_bytes && data != nullptr && !zop_hides_bytes(connection)) {
    const u32 limit = zop_settings.hex_dump_limit;
    const u32 shown = limit != 0 ? std::min(length, limit) : length;
    if (data == connection.io.start) {
      zop_hex_dump_piece(file, {connection.io.start, length}, shown, connection.dump_filter,
                         connection.secret_call);
    } else {
      zop_hex_dump(file, 0, data, shown);
    }
  }
  std::fflush(file);
}

void zop_get_driver_info(ZOP_HANDLE handle, ConversationId* info) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr || zop_driver(*connection).info == nullptr) return;
  std::copy_n(zop_driver_info(*connection).begin(), info->size(), info->begin());
}

std::array<VEM_UC, 9> zop_conversation_text(const ConversationId& id) {
  std::array<VEM_UC, 9> text = {};
  std::ranges::copy(id, text.begin());
  return text;
}
