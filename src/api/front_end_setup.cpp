#include "api/front_end_setup.h"

#include <span>

#include "api/connect_string.h"
#include "api/library_calls.h"
#include "api/logon_check.h"
#include "api/partner_names.h"
#include "call/client_calls.h"
#include "core/container_writer.h"
#include "core/environment_cache.h"
#include "core/trace_files.h"

namespace {

// A front end that waits as a registered program.
struct RemoteFrontEnd {
  VEM_UC program_id[64];
  VEM_UC gateway_host[100];
  VEM_UC gateway_service[32];
};

bool read_front_end(const VEM_UC* cursor, RemoteFrontEnd& front_end) {
  const struct {
    const VEM_UC* key;
    std::span<VEM_UC> field;
  } fields[] = {{u"PROGID", front_end.program_id},
                {u"GWHOST", front_end.gateway_host},
                {u"GWSERV", front_end.gateway_service}};
  OptionKey key = {};
  OptionValue value;
  OptionResult result;
  while ((result = zop_next_option(&cursor, key, value)) == kOptionRead) {
    for (const auto& [name, field] : fields) {
      if (TextView(name) != key) continue;
      if (TextView(value).size() > field.size()) return refuse_long_name(name);
      store_text(field.data(), field.size(), value, u' ');
    }
  }
  // What is no keyword may be the rest of a router's password.
  const auto is_key = [&](const auto& known) { return TextView(known.key) == key; };
  if (std::ranges::none_of(fields, is_key)) set_text(key, u"*******");
  switch (result) {
    case kOptionValueMissing:
      return fail_with(u"Value for ID '%s' for start remote DIRODI not found", key);
    case kOptionTooLong:
      return fail_with(u"Max. length for ID/Value exceeded ('%s...') for start remote DIRODI", key);
    case kOptionQuoteMissing:
      return fail_with(u"Missing second \" in value for ID '%s='", key);
    default:
      break;
  }
  for (const auto& [name, field] : fields) {
    if (field[0] == 0) return fail_with(u"Missing %s:... for start remote DIRODI", name);
  }
  return true;
}

// 0: nothing to ask for.
VEM_UC logon_option_letter(const LogonOptions& options, i32 use_gui) {
  if (options.debugger) return u'0';
  if (use_gui == kFrontEndShown) return options.extended_debugger ? u'3' : u'2';
  return options.extended_debugger ? u'1' : 0;
}

ZOP_RC prove_logon(ZOP_HANDLE handle) {
  const ZOP_RC rc = zop_logon_ping(handle, kLogonPing);
  if (rc != ZOP_OK && rc != ZOP_CANCELED) {
    ZOP_TRACE(handle, u"\n >>> Logon check failed in %s [%u]\n", u"initZopVersion3", handle);
  }
  return rc;
}

}  // namespace

i32 zop_send_logon_options(ZOP_HANDLE handle, i32 use_gui) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return 1;
  const VEM_UC letter = logon_option_letter(connection->logon_options, use_gui);
  if (letter == 0) return 0;
  const VEM_UC text[] = {u',', u'E', u'=', letter, 0};  // the terminator travels too
  ZOP_TRACE(handle, u"ZOP SignOn> LogonOptions %.*s\n", static_cast<int>(std::size(text)), text);
  return ox_zopput_string(handle, kIdLogonOptions, text, sizeof text) == ZOPIO_OK ? 0 : 1;
}

ZOP_RC zop_remote_gui_init(ZOP_HANDLE handle, const VEM_UC* option_text, i32 debug, i32 use_gui) {
  ZOP_PARAMETER importing[7] = {ZOP_PARAM(u"DEBUG", ZOPTYPE_INT, debug),
                                ZOP_PARAM(u"GUI", ZOPTYPE_INT, use_gui)};
  ZOP_PARAMETER* next = importing + 2;
  RemoteFrontEnd front_end = {};
  if (option_text) {
    if (!read_front_end(option_text, front_end)) return ZOP_FAILURE;
    *next++ = ZOP_PARAM(u"PROGID", ZOPTYPE_CHAR, front_end.program_id);
    *next++ = ZOP_PARAM(u"GWHOST", ZOPTYPE_CHAR, front_end.gateway_host);
    *next++ = ZOP_PARAM(u"GWSERV", ZOPTYPE_CHAR, front_end.gateway_service);
  }
  i32 yes = 1;
  if (const ZopCntl* connection = zop_get_cntl(handle); connection && connection->qap_protected) {
    *next = ZOP_PARAM(u"QAP", ZOPTYPE_INT, yes);
  }

  // The host, and the command that the system calls back with, may hold a router's password.
  const SecretCall secret(handle);
  const ZOP_RC rc = zop_logon_ping(handle, u"SYSTEM_ZOP_VERSION_3_INIT", importing);
  if (ZopCntl* connection = zop_get_cntl(handle); connection && rc == ZOP_OK) {
    connection->remote_front_end = true;
  }
  return rc;
}

ZOP_RC initZopVersion3(ZOP_HANDLE handle, i32 debug, i32 use_gui, const VEM_UC* remote_front_end) {
  if (zop_send_logon_options(handle, use_gui) != 0) return ZOP_FAILURE;
  if (debug != 0 || use_gui != 0) {
    if (const ZOP_RC rc = prove_logon(handle)) return rc;
    if (text_or_empty(remote_front_end).empty()) remote_front_end = zop_getenv(u"ZOP_REMOTE_GUI");
    if (ZopCntl* connection = zop_get_cntl(handle)) connection->front_end_wanted = true;
    if (const ZOP_RC rc = zop_remote_gui_init(handle, remote_front_end, debug, use_gui)) return rc;
  }
  zop_set_gui_mode(handle, static_cast<u32>(debug), static_cast<u32>(use_gui));
  return ZOP_OK;
}
