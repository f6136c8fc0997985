// Which reader takes which container of the core's receive loop.
#include "call/connect_data_reader.h"
#include "call/delta_reader.h"
#include "call/line_reader.h"
#include "call/parameter_reader.h"
#include "call/partner_format_reader.h"
#include "call/plain_parameters.h"
#include "call/receive_reply.h"
#include "call/table_reader.h"
#include "core/container_ids.h"
#include "core/container_reader.h"

namespace {

using Container = ReceivedContainer&;

template <auto read>
GetCode by_length(Container c) {
  return read(c.handle, c.length);
}
template <auto read>
GetCode with_descriptor(Container c) {
  return read(c.handle, c.descriptor, c.length);
}
template <auto read>
GetCode with_phase(Container c) {
  return read(c.handle, c.descriptor, c.length, &c.phase);
}
template <auto read>
GetCode length_then_id(Container c) {
  return read(c.handle, c.descriptor, c.length, c.id);
}
template <auto read>
GetCode id_then_length(Container c) {
  return read(c.handle, c.descriptor, c.id, c.length);
}
template <ConnectMode kMode>
GetCode connect(Container c) {
  return zop_read_connect(c.handle, c.descriptor, c.id, c.length, kMode, &c.skip);
}

GetCode value(Container c) {
  return ox_zopfvalue(c.handle, c.descriptor, c.length, c.id == kIdScrambledValue);
}
GetCode piece(Container c) {
  return ox_zoptcontLZ(c.handle, c.descriptor, c.length, c.id == kIdCompressedEnd);
}
// A method call without reply has no message of its own: it ends where its caller's reply begins.
GetCode reply(Container c) {
  if (const GetCode failure = Skip(*c.connection, c.id, c.length)) return failure;
  return c.descriptor != nullptr && c.descriptor->named ? ZOPGET_INTERRUPTED : ZOPGET_OK;
}

GetCode mark(Container c) {
  c.skip = zop_container_hook(c.handle, c.descriptor, c.id, c.length) != 0;
  return ZOPGET_OK;
}

}  // namespace

void zop_install_receive_handlers() {
  ReceiveHandlers& handlers = zop_receive_handlers;
  handlers.protocol_header = by_length<zop_read_protocol_header>;
  handlers.unicode_header = by_length<zop_read_unicode_header>;
  handlers.connect_data = connect<kConnectData>;
  handlers.sign_on = connect<kConnectSignOn>;
  handlers.sign_on_mode = connect<kConnectSignOnMode>;
  handlers.function_name = connect<kConnectFunctionName>;
  handlers.front_end_code_page = with_descriptor<ox_zopsetguicp>;
  handlers.code_page_list = by_length<ox_zopset_mdmpcplist>;
  handlers.partner_flag = by_length<zop_read_partner_flag>;
  handlers.convert_flag = by_length<zop_read_convert_flag>;
  handlers.uuid = by_length<ox_zopcheck_uuid>;
  handlers.idle_timeout = by_length<ox_zopidle_timeout>;
  handlers.issued_ticket = by_length<ox_zopReceiveSso2String>;

  handlers.plain_parameters = take_plain_parameters;
  handlers.name = length_then_id<zop_read_param_name>;
  handlers.requested_parameter = with_descriptor<zop_read_requested_param>;
  handlers.parameter_type = length_then_id<zop_read_param_type>;
  handlers.value = value;
  handlers.reply = reply;
  handlers.mark = mark;
  handlers.error_info = id_then_length<zop_read_error_info>;

  handlers.table_info = with_phase<ox_zoptinfo>;
  handlers.line = with_phase<ox_zoptcontent_line>;
  handlers.cut_line = with_phase<ox_zoptcompr>;
  handlers.used_length = with_descriptor<ox_zoptusedlen>;
  handlers.compressed_piece = piece;
  handlers.table_reference = with_descriptor<ox_zoptcontent>;
  handlers.delta = id_then_length<ox_zopdelta>;
}
