#include "api/front_end_start.h"

#include <new>

#include "api/front_end_commands.h"
#include "api/front_end_setup.h"
#include "api/installed_functions.h"
#include "api/library_calls.h"
#include "api/program_start.h"
#include "api/service_hooks.h"
#include "api/system_functions.h"
#include "call/client_calls.h"
#include "core/call_trace.h"
#include "core/connection_ending.h"
#include "core/connection_options.h"
#include "core/dialogue.h"
#include "core/environment_cache.h"
#include "core/shown_texts.h"
#include "gateway/driver_services.h"
#include "platform/notices.h"
#include "platform/process.h"

namespace {

constexpr VEM_UC kModule[] = u"zop";
constexpr u32 kLongestCommand = ZOP_GUI_CONNECT_UNITS - 1;

// ---- The system's request -----------------------------------------------------------------------

struct Request {
  ZOP_RC receive(ZOP_HANDLE handle) {
    const ZOP_PARAMETER importing[] = {text_place(u"STGUICMD", command),
                                       text_place(u"SYSID", system_id),
                                       ZOP_PARAM(u"SYSNR", ZOPTYPE_INT, system_number),
                                       {}};
    const SecretCall secret(handle);  // the command may hold a router's password
    const ZOP_RC rc = ZopGetDataU(handle, importing, nullptr);
    set_text(command, without_trailing_blanks(command));
    return rc;
  }

  VEM_UC command[kLongestCommand + 1] = {};
  VEM_UC system_id[4] = {};
  i32 system_number = 0;
};

ZOP_RC answer(ZOP_HANDLE handle, TextView message, TextView connect_string) {
  const ZOP_PARAMETER exporting[] = {
      text_parameter(u"MESSAGE", message), text_parameter(u"CONNECTSTRING", connect_string), {}};
  return ZopSendDataU(handle, exporting, nullptr);
}

// ---- The library starts it ----------------------------------------------------------------------

constexpr VEM_UC kCannotStart[] = u"CANNOT START DIRODI";

struct Outcome {
  VEM_UC message[ZOP_GUI_MESSAGE_UNITS] = {};  // empty: it has been started
  VEM_UC connect_string[ZOP_GUI_CONNECT_UNITS] = {};
};

Outcome start(const VEM_UC* program, const VEM_UC* command, const VEM_UC* system_id,
              i32 system_number, const VEM_UC* code_page) {
  Outcome outcome;
  if (zop_service_hooks.start_front_end(program, command, system_id, system_number, outcome.message,
                                        outcome.connect_string, code_page) == 0) {
    set_text(outcome.message, u"");
  } else if (outcome.message[0] == 0) {
    set_text(outcome.message, kCannotStart);
  }
  return outcome;
}

std::u16string command_of_server(const ZopCntl& connection, TextView sent) {
  ZOP_TRACE(connection, u"\n >>> Start GUI via an ZOP server program ...\n");
  const TextView route = text_or_empty(zop_getenv(u"ZOP_GUI_ROUTE"));
  return route.empty() ? std::u16string(sent) : zop_command_behind_route(sent, route);
}

std::u16string command_of_client(const ZopCntl& connection, TextView sent) {
  ZOP_TRACE(connection, u"\n >>> Start GUI via an ZOP client program ...\n");
  VEM_UC address[16] = {};
  if (connection.load_balanced && connection.type == kTypeGateway) {
    ZOP_TRACE(connection, u"\n  >>> Use IP adress instead of hostname ...\n");
    zop_cpix_addr_text(&connection.driver, address);
  } else {
    ZOP_TRACE(connection, u"\n  >>> Use host name ...\n");
  }
  std::u16string command = zop_command_for_host(sent, text_of(connection.partner.host), address);
  ZOP_TRACE(connection, u"\n  >>> %s ...\n",
            zop_has_gui_route() ? u"Prepending vemrouter" : u"Using default Route");
  zop_apply_gui_route(&command);
  return command;
}

void add_options(std::u16string& command) {
  const VEM_UC* const options = zop_getenv(u"ZOP_GUI_ADD_OPTIONS");
  if (options != nullptr && command.size() + TextView(options).size() < kLongestCommand) {
    command.append(u" ").append(options);
  }
  command += u" /SplashScreenOff";
}

// The arguments are the partner's choice. A client must have asked for the front end, and whoever
// reaches a server can ask it to start one.
bool may_start(const ZopCntl& connection, const VEM_UC* program) {
  if (!connection.state.accepted) return connection.front_end_wanted;
  return !text_or_empty(program).empty() || zop_program_allowed(u"dirodi") == 0;
}

Outcome start_for(const ZopCntl& connection, const Request& request) try {
  const VEM_UC* const program = zop_getenv(u"DIRODI");
  if (!may_start(connection, program)) {
    Outcome outcome;
    set_text(outcome.message, kProgramNotAllowed);
    return outcome;
  }
  std::u16string command = connection.state.accepted
                               ? command_of_server(connection, request.command)
                               : command_of_client(connection, request.command);
  add_options(command);
  VEM_UC code_page[5] = {};
  std::ranges::copy(connection.partner.front_end_code_page, code_page);
  if (is_unset(code_page)) GetCodePage(kPagePartner, code_page);

  ZOP_TRACE(connection,
            u"\n >>> ZopStartGui exename=%s\n,                   new_gui_cmd=%s\n"
            u",                   sysid=%s\n,                   sysnr=%i,\n",
            program != nullptr ? program : u"default_dirodi",
            zop_shown_route(command.c_str()).data(), request.system_id, request.system_number);
  return start(program, command.c_str(), request.system_id, request.system_number,
               platform::environment("VEM_CODEPAGE") == nullptr ? code_page : nullptr);
} catch (const std::bad_alloc&) {
  Outcome outcome;
  set_text(outcome.message, kCannotStart);
  return outcome;
}

// ---- The program starts it ----------------------------------------------------------------------

constexpr VEM_UC kPrepare[] = u"ZopGuiPrepare";

ZOP_RC refuse(ZOP_HANDLE handle, ZOP_RC code, ZOP_ERROR_INFO_EX* error, const VEM_UC* reason) {
  ZOP_TRACE(handle, u"\n<<< %s: %s\n", kPrepare, reason);
  return zop_fail_with(code, error, ZOP_ERROR_PROGRAM, reason);
}

// The system waits for an answer, and gets the reason.
ZOP_RC give_up(ZOP_HANDLE handle, ZOP_ERROR_INFO_EX* error, const VEM_UC* reason) {
  zopAbort_ex(handle, reason, kModule, __LINE__);
  return refuse(handle, ZOP_FAILURE, error, reason);
}

ZOP_RC hand_out_command(const ZopCntl& connection, TextView sent, VEM_UC* connect_string,
                        ZOP_ERROR_INFO_EX* error) try {
  std::u16string command = zop_command_for_host(sent, text_of(connection.partner.host));
  zop_apply_gui_route(&command);
  if (command.size() > kLongestCommand) {
    return give_up(connection.handle, error, u"Connect string of the front end is too long");
  }
  connect_string[command.copy(connect_string, kLongestCommand)] = 0;
  return ZOP_OK;
} catch (const std::bad_alloc&) {
  return give_up(connection.handle, error, kCannotStart);
}

// The system has called back.
ZOP_RC take_request(const ZopCntl& connection, VEM_UC* connect_string, ZOP_ERROR_INFO_EX* error) {
  const ZOP_HANDLE handle = connection.handle;
  const ConnectionRef ref = ConnectionRef::of(connection);
  VEM_UC name[ZOP_NAME_UNITS];
  if (const ZOP_RC rc = ZopGetNameU(handle, name)) return zop_fail_with_last_error(rc, error);
  if (TextView(name) != kStartGuiFunction) {
    return give_up(handle, error, u"Only function 'ZOP_START_GUI' available at this time");
  }
  if (const ZOP_RC rc = zop_install_start_gui()) {
    ZOP_TRACE(handle, u"\n<<< %s: Uninstall origin function failed\n", kPrepare);
    zop_fail_with_last_error(rc, error);
    if (ref.get() != nullptr) zopClose(handle, kModule, __LINE__);
    return rc;
  }
  Request request;
  if (const ZOP_RC rc = request.receive(handle)) {
    ZOP_TRACE(handle, u"\n<<< %s: error during receiving data\n", kPrepare);
    return zop_fail_with_last_error(rc, error);
  }
  return hand_out_command(connection, request.command, connect_string, error);
}

// Without its handler the system's call comes out as ZOP_CALL. When none comes, other connections
// still need the library's.
class HandlerSetAside {
 public:
  HandlerSetAside(ZOP_HANDLE handle, bool wanted)
      : was_installed_(wanted && zop_function_list_init() == ZOP_OK &&
                       zop_find_handler(kStartGuiFunction, handle) == ZopStartGui) {
    if (!wanted) return;
    ZOP_TRACE(handle, u"\n<<< %s: Uninstall function ZOP_START_GUI\n", kPrepare);
    ZopUninstallFunctionU(kStartGuiFunction);
  }
  ~HandlerSetAside() {
    if (was_installed_) zop_install_start_gui();
  }
  HandlerSetAside(const HandlerSetAside&) = delete;
  HandlerSetAside& operator=(const HandlerSetAside&) = delete;

 private:
  const bool was_installed_;
};

}  // namespace

ZOP_RC ZopStartGui(ZOP_HANDLE handle) {
  Request request;
  if (const ZOP_RC rc = request.receive(handle)) return rc;
  const Outcome outcome = start_for(*zop_get_cntl_any(handle), request);
  return answer(handle, text_of(outcome.message), text_of(outcome.connect_string));
}

void ZopGuiStartU(const VEM_UC* command_line, VEM_UC message[ZOP_GUI_MESSAGE_UNITS],
                  VEM_UC connect_string[ZOP_GUI_CONNECT_UNITS]) {
  const Outcome outcome = start(nullptr, text_or_empty(command_line).data(), nullptr, 0, nullptr);
  if (message != nullptr) std::ranges::copy(outcome.message, message);
  if (connect_string == nullptr) return;
  connect_string[text_of(outcome.connect_string).copy(connect_string, kLongestCommand)] = 0;
}

ZOP_RC ZopGuiPrepareU(ZOP_HANDLE handle, int32_t mode, int32_t debug, int32_t use_gui,
                      const VEM_UC* remote_front_end, VEM_UC connect_string[ZOP_GUI_CONNECT_UNITS],
                      ZOP_ERROR_INFO_EX* error) {
  const CurrentConnection current(handle);
  ZOP_TRACE(handle, u"\n>>> %s [%u] ...\n", kPrepare, handle);
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return refuse(handle, ZOP_INVALID_HANDLE, error, kNoSuchConnection);
  if (connect_string == nullptr) {
    return refuse(handle, ZOP_INVALID_PARAMETER, error, u"Connect string is NULL");
  }
  if (const ZOP_RC rc = zop_allow(*connection, Use::kCall)) {
    return zop_fail_with_last_error(rc, error);
  }
  if (mode == ZOP_GUI_BY_PROGRAM && connection->remote_front_end) {
    refuse(handle, ZOP_FAILURE, error, u"DIRODI is already locally started");
    ZOP_TRACE(handle, u"  Close connection");
    zopClose(handle, kModule, __LINE__);
    return ZOP_FAILURE;
  }

  VEM_UC remote[kLongestCommand + 1] = {};
  if (mode != ZOP_GUI_BY_LIBRARY) set_text(remote, text_or_empty(remote_front_end));
  connect_string[0] = 0;
  if (error != nullptr) *error = {};
  const HandlerSetAside set_aside(handle, mode != ZOP_GUI_BY_LIBRARY && remote[0] == 0);
  const ZOP_RC rc = initZopVersion3(handle, debug, use_gui, remote[0] != 0 ? remote : nullptr);
  if (rc == ZOP_OK) return ZOP_OK;
  if (rc != ZOP_CALL) return zop_fail_with_last_error(rc, error);
  zop_set_gui_mode(handle, debug, use_gui);
  return take_request(*connection, connect_string, error);
}

ZOP_RC ZopGuiReturnU(ZOP_HANDLE handle, const VEM_UC* message, const VEM_UC* connect_string,
                     ZOP_ERROR_INFO_EX* error) {
  static constexpr VEM_UC kName[] = u"ZopGuiReturn";
  const CurrentConnection current(handle);
  const bool traced = zop_is_trace_on(handle);
  if (traced) zop_trace_printf(u"\n>>> %s [%u] ...\n", kName, handle);
  VEM_UC* exception = nullptr;
  ZOP_RC rc = answer(handle, text_or_empty(message), text_or_empty(connect_string));
  if (rc != ZOP_OK) {
    if (traced) zop_trace_printf(u"\n %s: error during sending data\n", kName);
  } else {
    rc = ZopReceiveU(handle, nullptr, nullptr, &exception);
    if (rc != ZOP_OK && traced) zop_trace_printf(u"\n>>> %s: error during receiving\n", kName);
  }
  if (rc != ZOP_OK) zop_fail_with_last_error(rc, error);
  return zop_trace_return(handle, kName, rc, nullptr, traced);
}

int32_t ZopGuiCheckU(ZOP_HANDLE handle) {
  const CurrentConnection current(handle);
  static constexpr VEM_UC kName[] = u"ZopGuiCheck";
  ZOP_TRACE(handle, u"\n>>> %s [%u]...\n", kName, handle);
  const ZopCntl* const connection = zop_get_cntl(handle);
  const i32 started = connection != nullptr && connection->remote_front_end;
  ZOP_TRACE(handle, u"\n<<< %s returns %d\n", kName, started);
  return started;
}
