#include "core/call_trace.h"

#include <span>

#include "core/last_error.h"
#include "core/shown_texts.h"
#include "core/value_dump.h"
#include "zop/tables.h"

namespace {

// An argument's line. The label comes with the blanks that align it.
void text_line(const VEM_UC* label, const VEM_UC* text) {
  zop_trace_printf(u"        %s= %s\n", label, zop_shown(text));
}
void route_line(const VEM_UC* label, const VEM_UC* host) {
  text_line(label, zop_shown_route(host).data());
}
void number_line(const VEM_UC* label, i32 number) {
  zop_trace_printf(u"        %s= %d\n", label, number);
}
void handle_line(ZOP_HANDLE handle) { zop_trace_printf(u"        handle = %u\n", handle); }

// ---- Options of an open ------------------------------------------------------------------------
void write_gateway(const VEM_UC* host, const VEM_UC* service) {
  route_line(u"options->connopt.gateway_host    ", host);
  route_line(u"options->connopt.gateway_service ", service);
}

void write_options(const ZOP_CONNOPT_CPIC& options) {
  write_gateway(options.gateway_host, options.gateway_service);
}

void write_options(const ZOP_CONNOPT_CPIC_EXT& options) {
  number_line(u"options->connopt.register_mode   ", options.register_mode);
  write_gateway(options.gateway_host, options.gateway_service);
  route_line(u"options->connopt.tp_host         ", options.tp_host);
  text_line(u"options->connopt.tp_name         ", options.tp_name);
}

void write_options(const ZOP_CONNOPT_Y5ONLY& options) {
  route_line(u"options->connopt.hostname        ", options.hostname);
  number_line(u"options->connopt.sysnr           ", options.sysnr);
  write_gateway(options.gateway_host, options.gateway_service);
}

void write_options(const ZOP_CONNOPT_VERSION_3& options) {
  route_line(u"options->connopt.hostname           ", options.hostname);
  number_line(u"options->connopt.sysnr              ", options.sysnr);
  number_line(u"options->connopt.use_load_balancing ", options.use_load_balancing);
  route_line(u"options->connopt.lb_host            ", options.lb_host);
  route_line(u"options->connopt.lb_system_name     ", options.lb_system_name);
  text_line(u"options->connopt.lb_group           ", options.lb_group);
  number_line(u"options->connopt.use_dirodi         ", options.use_dirodi);
  const ZOP_EXT_DATA* protection = options.ext_data;
  if (protection == nullptr) return text_line(u"options->connopt.ext_data           ", nullptr);
  number_line(u"options->connopt.ext_data.qap_mode        ", protection->qap_mode);
  text_line(u"options->connopt.ext_data.qap_partnername ", protection->qap_partnername);
  text_line(u"options->connopt.ext_data.qap_lib         ", protection->qap_lib);
}

template <class Options>
void write_as(const void* options) {
  write_options(*static_cast<const Options*>(options));
}

struct Mode {
  i32 number;
  const VEM_UC* name;
  void (*write_options)(const void* options);  // null: it has none
};
constexpr Mode kModes[] = {
    {ZOP_MODE_Y5ONLY, u"ZOP_MODE_Y5ONLY", write_as<ZOP_CONNOPT_Y5ONLY>},
    {ZOP_MODE_CPIC, u"ZOP_MODE_CPIC", write_as<ZOP_CONNOPT_CPIC>},
    {ZOP_MODE_VERSION_3, u"ZOP_MODE_VERSION_3", write_as<ZOP_CONNOPT_VERSION_3>},
    {ZOP_MODE_PARAMETER, u"ZOP_MODE_PARAMETER", nullptr},
    {ZOP_MODE_CPIC_EXT, u"ZOP_MODE_CPIC_EXT", write_as<ZOP_CONNOPT_CPIC_EXT>},
};

void write_mode(const ZOP_OPTIONS& options) {
  const Mode* mode = std::ranges::find(kModes, options.mode, &Mode::number);
  const bool known = mode != std::end(kModes);
  if (known) {
    text_line(u"options->mode         ", mode->name);
  } else {
    zop_trace_puts(u"ERROR> options.mode      = UNKNOWN MODE\n");
  }
  if (options.connopt == nullptr) return text_line(u"options->connopt      ", nullptr);
  if (known && mode->write_options != nullptr) mode->write_options(options.connopt);
}

// ---- Parameters and tables ---------------------------------------------------------------------
void write_parameters(const ZOP_PARAMETER* parameters) {
  if (parameters == nullptr) return text_line(u"parameter   ", nullptr);
  for (i32 i = 0; parameters[i].name != nullptr; ++i) {
    const ZOP_PARAMETER& parameter = parameters[i];
    zop_trace_printf(u"        parameter[%d].name = %.*s\n", i, parameter.nlen, parameter.name);
    zop_trace_printf(u"        parameter[%d].nlen = %u\n", i, parameter.nlen);
    zop_trace_printf(u"        parameter[%d].addr = %p\n", i, parameter.addr);
    zop_trace_printf(u"        parameter[%d].leng = %u\n", i, parameter.leng);
    zop_trace_printf(u"        parameter[%d].type = %s\n\n", i,
                     zop_shown_type(parameter.type).data());
  }
}

void write_mode_of(i32 i, const ZOP_TABLE& table) {
  zop_trace_printf(u"        tables[%d].itmode  = %s\n", i, zop_table_mode_name(table.itmode));
}

void write_size_of(i32 i, ITAB_H table) {
  if (table == nullptr)
    return zop_trace_printf(u"        tables[%d].ithandle = %s\n", i, kNullText);
  zop_trace_printf(u"        ItFill(tables[%d].ithandle)  = %d\n", i, ItFillU(table));
  zop_trace_printf(u"        ItLeng(tables[%d].ithandle)  = %u\n\n", i, ItLengU(table));
}

// The handles of a server's tables mean nothing before it has got its data.
enum class Tables { kGiven, kToBeMade };

void write_tables(const ZOP_TABLE* tables, Tables kind = Tables::kGiven) {
  if (tables == nullptr) return text_line(u"tables      ", nullptr);
  for (i32 i = 0; tables[i].name != nullptr; ++i) {
    const ZOP_TABLE& table = tables[i];
    zop_trace_printf(u"        tables[%d].name    = %.*s\n", i, table.nlen, table.name);
    zop_trace_printf(u"        tables[%d].nlen    = %u\n", i, table.nlen);
    zop_trace_printf(u"        tables[%d].leng    = %u\n", i, table.leng);
    zop_trace_printf(u"        tables[%d].type    = %s\n", i, zop_shown_type(table.type).data());
    if (kind == Tables::kToBeMade) write_mode_of(i, table);
    zop_trace_printf(u"        tables[%d].newitab = %u\n", i, table.newitab);
    if (kind == Tables::kToBeMade) continue;
    write_mode_of(i, table);
    write_size_of(i, table.ithandle);
  }
}

void write_call_head(const VEM_UC* api_name, const VEM_UC* function, ZOP_HANDLE handle) {
  zop_trace_printf(u"*> %s\n  FUNCTION %s\n", api_name, zop_shown(function));
  handle_line(handle);
}

void write_head(const VEM_UC* head, ZOP_HANDLE handle) {
  zop_trace_puts(head);
  handle_line(handle);
}

void write_conversion(ZOP_HANDLE handle) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  zop_trace_printf(u"         Data conversion %s\n\n", connection->conversion.off ? u"Off" : u"On");
}

void end_receive(ZOP_HANDLE handle, const ZOP_TABLE* tables, const VEM_UC* const* exception) {
  write_tables(tables);
  if (exception == nullptr) text_line(u"exception  ", nullptr);
  write_conversion(handle);
}

void write_closed(ZOP_HANDLE handle) {
  if (handle == 0) zop_trace_puts(u"        Close all connections\n");
  handle_line(handle);
}

// ---- Structures --------------------------------------------------------------------------------
// Answers whether there are elements to list.
bool write_structure_head(const VEM_UC* api_name, const VEM_UC* name, const void* elements,
                          u32 entries) {
  zop_trace_printf(u"*> %s\n", api_name);
  text_line(u"name               ", name);
  zop_trace_printf(u"        elements           = %p\n", elements);
  zop_trace_printf(u"        entries            = %u\n", entries);
  return elements != nullptr;
}

void write_rule(u32 length) {
  VEM_UC dashes[81];
  std::ranges::fill(dashes, u'-');
  zop_trace_printf(u"           %.*s\n", length, dashes);
}

void write_columns(const VEM_UC* more) {
  zop_trace_printf(u"\n           %-20s %-20s %4s %s%s\n", u"Field", u"Type", u"Len", u"Decimals",
                   more);
  write_rule(55);
}

bool is_listed(ZOP_RC code, const u32* codes) {
  for (; codes != nullptr && *codes != 0; ++codes) {
    if (*codes == static_cast<u32>(code)) return true;
  }
  return false;
}

}  // namespace

ZOP_RC call_trace::write_result(ZOP_HANDLE handle, const VEM_UC* function, ZOP_RC code,
                                const u32* normal_codes, i32 traced) {
  zop_with_reason(zop_shown(function), code);
  static constexpr VEM_UC kLine[] = u"<* %s [%u] : returns %d:%s\n";
  if (code != ZOP_OK && !is_listed(code, normal_codes)) {
    zop_error_printf(handle, kLine, zop_shown(function), handle, code, zop_return_code_name(code));
  } else if (traced == kAskIfTraced ? zop_is_trace_on(handle) : traced != 0) {
    zop_trace_printf(kLine, zop_shown(function), handle, code, zop_return_code_name(code));
  }
  return code;
}

// ---- Connections -------------------------------------------------------------------------------
void zop_trc_open(const ZOP_OPTIONS* options) {
  zop_trace_puts(u"*> ZopOpen\n");
  if (options == nullptr) return text_line(u"options      ", nullptr);
  route_line(u"options->destination  ", options->destination);
  write_mode(*options);
  text_line(u"options->client       ", options->client);
  text_line(u"options->user         ", options->user);
  text_line(u"options->password     ", kSecretMask);
  text_line(u"options->language     ", options->language);
  number_line(u"options->trace        ", options->trace);
}

void zop_trc_connect(const VEM_UC* system_name, const VEM_UC* message_server, const VEM_UC* group,
                     const VEM_UC* client, const VEM_UC* user, const VEM_UC* language, i32 trace,
                     const VEM_UC* application_server, i32 system_number) {
  zop_trace_puts(u"*> ZopConnect\n");
  route_line(u"System Name        ", system_name);
  route_line(u"Message Server     ", message_server);
  text_line(u"Group Selection    ", group);
  text_line(u"Client             ", client);
  text_line(u"User               ", user);
  text_line(u"Password           ", kSecretMask);
  text_line(u"Language           ", language);
  number_line(u"Trace              ", trace);
  route_line(u"Application Server ", application_server);
  number_line(u"System Number      ", system_number);
}

void zop_trc_register_program(const ZopRegistration& registration, ZOP_HANDLE handle) {
  zop_trace_puts(u"*> ZopRegisterProgram ... \n");
  text_line(u"Server Program ID     ", registration.program_id);
  route_line(u"Host name of Gateway  ", registration.gateway_host);
  route_line(u"Service of Gateway    ", registration.gateway_service);
  text_line(u"ZOP-Trace             ", registration.trace == u'X' ? u"ON" : u"OFF");
  if (registration.qap_qop != 0) number_line(u"QAP Quality of service", registration.qap_qop);
  if (registration.qap_myname[0] != 0)
    text_line(u"QAP Own Name          ", registration.qap_myname);
  if (registration.qap_lib[0] != 0) text_line(u"QAP Library Name      ", registration.qap_lib);
  if (handle == 0) return zop_trace_puts(u"<* Error: ZopRegisterProgram failed !!!\n");
  number_line(u"ZOP Handle            ", handle);
  zop_trace_puts(u"<* ZopRegisterProgram ended successfully\n");
}

void zop_trc_accept(const VEM_UC* const* argv) {
  zop_trace_puts(u"*> ZopAccept\n");
  if (argv == nullptr || argv[0] == nullptr) return text_line(u"argv  ", nullptr);
  for (i32 i = 0; argv[i] != nullptr; ++i) {
    zop_trace_printf(u"        argv[%d] = %s\n", i, zop_shown_route(argv[i]).data());
  }
}

void zop_trc_accept_ext(const VEM_UC* command_line) {
  zop_trace_printf(u"*> ZopAcceptExt: %s\n", zop_shown_route(command_line).data());
}

void zop_trc_cancel(ZOP_HANDLE handle, i32 type) {
  constexpr const VEM_UC* kTypes[] = {u"ZOP_CANCEL_HARD", u"ZOP_CANCEL_SOFT", u"ZOP_CANCEL_CLOSE"};
  write_head(u"*> ZopCancel\n  ", handle);
  text_line(u"  cancel_type ",
            static_cast<u32>(type) < std::size(kTypes) ? kTypes[type] : u"<Unknown>");
}

void zop_trc_close(ZOP_HANDLE handle) {
  zop_trace_puts(u"\n\n*> ZopClose called by external program ...\n");
  write_closed(handle);
}

void zop_trc_close_int(ZOP_HANDLE handle, const VEM_UC* file, i32 line) {
  zop_trace_printf(u"\n*> zopClose called by ZOP-Library in file: %s, line: %d\n", zop_shown(file),
                   line);
  write_closed(handle);
}

void zop_trc_abort(ZOP_HANDLE handle, const VEM_UC* text) {
  write_head(u"\n\n>>>> ZopAbort called by external program ...\n", handle);
  text_line(u"text ", text);
}

void zop_trc_abort_int(ZOP_HANDLE handle, const VEM_UC* text, const VEM_UC* file, i32 line) {
  zop_trace_printf(u"\n>>>> zopAbort called by ZOP Library in file: %s, line: %d\n",
                   zop_shown(file), line);
  handle_line(handle);
  text_line(u"text ", text);
}

void zop_trc_abort_done(i32 traced) {
  if (traced == 1) zop_trace_puts(u"<<<< ZopAbort\n\n");
}

// ---- Calls -------------------------------------------------------------------------------------
void zop_trc_call(ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* parameters,
                  const ZOP_TABLE* tables) {
  write_call_head(u"ZopCall", function, handle);
  write_parameters(parameters);
  write_tables(tables);
  zop_trc_function(handle, u"ZopCall", u"Sends...", parameters, nullptr, tables, nullptr);
}

void zop_trc_call_ex(ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* parameters,
                     const ZOP_PARAMETER* changing, const ZOP_TABLE* tables) {
  write_call_head(u"ZopCallEx", function, handle);
  write_parameters(parameters);
  write_parameters(changing);
  write_tables(tables);
  zop_trc_function(handle, u"ZopCallEx", u"Sends...", parameters, changing, tables, nullptr);
}

void zop_trc_indirect_call(ZOP_HANDLE handle, const VEM_UC* function,
                           const ZOP_PARAMETER* parameters, const ZOP_TABLE* tables,
                           const VEM_UC* tid) {
  write_call_head(u"ZopIndirectCall", function, handle);
  write_parameters(parameters);
  write_tables(tables);
  text_line(u"Transaction ID ", tid);
}

void zop_trc_receive(ZOP_HANDLE handle, const ZOP_PARAMETER* parameters, const ZOP_TABLE* tables,
                     const VEM_UC* const* exception) {
  write_head(u"*> ZopReceive\n", handle);
  write_parameters(parameters);
  end_receive(handle, tables, exception);
}

void zop_trc_receive_ex(ZOP_HANDLE handle, const ZOP_PARAMETER* parameters,
                        const ZOP_PARAMETER* changing, const ZOP_TABLE* tables,
                        const VEM_UC* const* exception) {
  write_head(u"*> ZopReceiveEx ... \n", handle);
  write_parameters(parameters);
  write_parameters(changing);
  end_receive(handle, tables, exception);
}

void zop_trc_get_name(ZOP_HANDLE handle, const VEM_UC* function) {
  write_head(u"*> ZopGetName\n", handle);
  text_line(u"functionname  ", function);
}

void zop_trc_get_data(ZOP_HANDLE handle, const ZOP_PARAMETER* parameters, const ZOP_TABLE* tables) {
  write_head(u"*> ZopGetData\n", handle);
  write_parameters(parameters);
  write_tables(tables, Tables::kToBeMade);
  write_conversion(handle);
}

void zop_trc_send_data(ZOP_HANDLE handle, const ZOP_PARAMETER* parameters,
                       const ZOP_TABLE* tables) {
  write_head(u"*> ZopSendData\n", handle);
  write_parameters(parameters);
  write_tables(tables);
  zop_trc_function(handle, u"ZopSendData", u"Sends...", parameters, nullptr, tables, nullptr);
}

void zop_trc_raise(ZOP_HANDLE handle, const VEM_UC* exception) {
  write_head(u"*> ZopRaise\n", handle);
  text_line(u"exception   ", exception);
}

// ---- Structures --------------------------------------------------------------------------------
void zop_trc_install_structure(const VEM_UC* name, const ZOP_TYPE_ELEMENT* elements, u32 entries) {
  if (!write_structure_head(u"ZopInstallStructure", name, elements, entries)) return;
  write_columns(u"");
  for (const auto& field : std::span(elements, entries)) {
    zop_trace_printf(u"           %-20s %-20s %4u %u\n", zop_shown(field.name),
                     zop_shown_type(field.type).data(), field.length, field.decimals);
  }
}

void zop_trc_install_structure(const VEM_UC* name, const ZOP_TYPE_ELEMENT2* elements, u32 entries) {
  if (!write_structure_head(u"ZopInstallStructure", name, elements, entries)) return;
  write_columns(u" Offset");
  for (const auto& field : std::span(elements, entries)) {
    zop_trace_printf(u"           %-20s %-20s %4u %u %u\n", zop_shown(field.name),
                     zop_shown_type(field.type).data(), field.length, field.decimals, field.offset);
  }
}

void zop_trc_install_unicode_structure(const VEM_UC* name, const ZOP_UNICODE_TYPE_ELEMENT* elements,
                                       u32 entries) {
  if (!write_structure_head(u"ZopInstallUnicodeStructure", name, elements, entries)) return;
  zop_trace_printf(u"\n           %-20s %-15s\tDec. Len.1 Off.1 Len.2 Off.2 Len.4 Off.4\n",
                   u"Field", u"Type");
  write_rule(81);
  for (const auto& field : std::span(elements, entries)) {
    zop_trace_printf(u"           %-20s %-15s\t%2u     %3u   %3u   %3u   %3u   %3u   %3u\n",
                     zop_shown(field.name), zop_shown_type(field.type).data(), field.decimals,
                     field.c1_length, field.c1_offset, field.c2_length, field.c2_offset,
                     field.c4_length, field.c4_offset);
  }
}

void zop_trc_install_structure_done(const VEM_UC* name, bool is_new, ZOP_TYPEHANDLE type) {
  zop_trace_puts(u"*< ZopInstallStructure\n");
  text_line(u"name               ", name);
  if (!is_new) zop_trace_puts(u"        *** type already registered\n");
  zop_trace_printf(u"        -> typehandle      = %08lX\n\n", type);
}
