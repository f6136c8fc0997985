#include "api/open_connection.h"

#include <memory>
#include <new>
#include <optional>

#include "api/connect_log.h"
#include "api/connect_options.h"
#include "api/failure_message.h"
#include "api/fast_local_driver.h"
#include "api/front_end_route.h"
#include "api/front_end_setup.h"
#include "api/ini_destinations.h"
#include "api/logon_check.h"
#include "api/open_modes.h"
#include "api/partner_names.h"
#include "api/structure_installation.h"
#include "call/client_calls.h"
#include "call/connect_header_writer.h"
#include "core/call_trace.h"
#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/environment_cache.h"
#include "core/io_trace.h"
#include "core/last_error.h"
#include "gateway/cpic_start_and_versions.h"
#include "zop/settings.h"

namespace {

constexpr u32 kSignOnOfOpen = 1;

bool asks_for_debugger(i32 trace) {
  return trace == ZOP_TRACE_DEBUG || trace == ZOP_TRACE_DEBUG_TRACED;
}
bool asks_for_extended_debugger(i32 trace) {
  return trace == ZOP_TRACE_DEBUG_EXT || trace == ZOP_TRACE_DEBUG_EXT_TRACED;
}
bool asks_for_trace(i32 trace) {
  return trace != 0 && trace != ZOP_TRACE_DEBUG && trace != ZOP_TRACE_DEBUG_EXT;
}

// What one open hands to the driver, and what it remembers for the steps behind that.
struct Request {
  Request(const VEM_UC* client, const VEM_UC* user, const VEM_UC* password,
          const VEM_UC* language) {
    set_padded(info.client, text_or_empty(client));
    set_padded(info.user, text_or_empty(user));
    set_padded(info.password, text_or_empty(password));
    if (language && language[0] != 0) info.language = language[0];
  }
  ~Request() {
    wipe_bytes(&info, sizeof info);
    wipe_bytes(&texts, sizeof texts);  // a host may be a route with a router's password
  }

  ZopOpenInfo info = ZopOpenInfo::blank();
  ZopOpenOptions texts = {};
  VEM_UC destination[65] = {};
  ConnectionType type = kTypeGateway;
  Version3Extras extras = {};
  bool ini_asks_for_debugger = false;
};

// A connection whose handle the program does not know yet. Unless it is handed out, it ends as one
// that its driver could not open: closed, and freed when the thread has asked why or tries again.
class NewConnection {
 public:
  explicit NewConnection(Request& request) {
    zop_split_route_password(request.texts.gateway_host);
    zop_split_route_password(request.texts.host);
    const auto length = static_cast<u32>(text_of(request.destination).size());
    const ZOP_HANDLE opened = ox_zopopen(request.destination, length, 0, request.destination,
                                         length, request.type, &request.info, &request.texts);
    turn_.emplace(opened);
    if (const ZopCntl* connection = zop_get_cntl(opened)) ref_ = ConnectionRef::of(*connection);
  }
  ~NewConnection() {
    if (!handed_out_) abandon();
  }
  NewConnection(const NewConnection&) = delete;
  NewConnection& operator=(const NewConnection&) = delete;

  ZOP_HANDLE handle() const { return ref_.handle; }  // 0: the transport has failed
  ZOP_HANDLE hand_out() {
    handed_out_ = true;
    if (ZopThreadGlobals* thread = zop_get_globals()) thread->last_opened = ref_.handle;
    return ref_.handle;
  }

 private:
  void abandon() {
    zop_set_gui_route({});
    ZopThreadGlobals* thread = zop_get_globals();
    if (!thread || !ref_.get()) return;
    const KeptFailure reason;
    ox_zopclose(ref_.handle, u"zop", __LINE__);
    thread->failed_open = ref_;
  }

  ConnectionRef ref_ = {};
  std::optional<HeldTurn> turn_;  // or another thread could close all, and this one among them
  bool handed_out_ = false;
};

// Runs one open, so that the last error is about that alone.
template <class Open>
ZOP_HANDLE attempt(Open open) {
  ZopInitU();
  const CurrentConnection none(0);
  zop_forget_last_failure();
  try {
    return ZopCheckVersionsOfUsedLibsU() == ZOP_OK ? open() : 0;
  } catch (const std::bad_alloc&) {
    zop_set_io_error(ZOPIO_ERROR_NOMEM, __LINE__);
    zop_set_message_quiet(kNoMemory);
    return 0;
  }
}

// ---- From the options to the request -----------------------------------------------------------
void take_conversion(const ZopConnectParams& params, Request& request) {
  request.texts.keep_case = params.toupper == u'0';
  if (params.pcs != 0) request.info.partner_char_size = params.pcs;
  if (params.icce != u'1') return;
  request.info.conversion_errors = u'X';
  set_padded(request.info.replacement, params.cfit);
}

// What the record of a mode asks for.
ProtectionWish wish_of(const ZOP_OPTIONS& options) {
  const ZOP_EXT_DATA* extended = nullptr;
  if (options.connopt && options.mode == ZOP_MODE_VERSION_3) {
    extended = static_cast<const ZOP_CONNOPT_VERSION_3*>(options.connopt)->ext_data;
  } else if (options.connopt && options.mode == ZOP_MODE_CPIC_EXT) {
    extended = static_cast<const ZOP_CONNOPT_CPIC_EXT*>(options.connopt)->ext_data;
  }
  if (!extended || extended->qap_mode != 1) return {};
  return {true, extended->qap_qop, text_or_empty(extended->qap_lib),
          text_or_empty(extended->qap_myname), text_or_empty(extended->qap_partnername)};
}

bool take_fast_local(const ZopConnectParams& params, Request& request) {
  if (params.qap_mode == u'1') {
    return fail_with(u"QAP_MODE=1 not available: fast local connections are not protected");
  }
  request.type = kTypeSharedMemory;
  request.info.kind = u'F';
  return zop_load_fast_driver(params.profile_name) == 0;
}

bool take_ini_destination(const VEM_UC* destination, const ZopConnectParams* params,
                          VEMIsHandle* log, const ProtectionWish& asked, Request& request) {
  if (text_or_empty(destination).empty()) return fail_with(u"No destination found in ZopOpen");
  set_text(request.destination, destination);
  if (params) request.extras.use_gui = digit_value(params->use_dirodi);
  VEM_UC& trace = request.info.trace;
  const bool was_traced = trace != u' ' || zop_traces_all();
  if (zop_read_ini_destination(destination, &request.info, &request.extras.use_gui, kIniForClient,
                               nullptr, log, &request.texts, asked) != 0) {
    return false;
  }
  if (asks_for_debugger(trace)) {
    // Callers rely on: while the whole process is traced, the file cannot ask for the debugger.
    request.ini_asks_for_debugger = !was_traced;
    trace = asks_for_trace(trace) ? u'X' : u' ';
  }
  return true;
}

bool take_mode(const ZOP_OPTIONS& options, const ZopConnectParams* params,
               const ProtectionWish& asked, Request& request) {
  const TextView destination = text_or_empty(options.destination);
  set_text(request.destination, destination.empty() ? kUnknownDestination : destination);
  const bool has_entry =
      options.mode == ZOP_MODE_CPIC && text_of(request.destination) != kUnknownDestination;
  if (!(has_entry ? zop_take_protection(options.destination, asked, &request.texts)
                  : take_protection(asked, {}, request.texts))) {
    return false;
  }
  ZopOpenInfo* const info = &request.info;
  ZopOpenOptions* const texts = &request.texts;
  switch (options.mode) {
    case ZOP_MODE_Y5ONLY:
      return !options.connopt || zop_make_gateway_service_cpic(&options, info, texts);
    case ZOP_MODE_CPIC:
      return !options.connopt || zop_copy_gateway(&options, info, texts);
    case ZOP_MODE_VERSION_3:
      return !options.connopt ||
             zop_make_gateway_service(&options, info, texts, params, &request.extras);
    case ZOP_MODE_CPIC_EXT:
      return !options.connopt || zop_open_copy_connopt(&options, info, texts);
    default:
      return fail_with(u"Unknown options->mode parameter");
  }
}

bool take_options(const ZOP_OPTIONS& options, const ZopConnectParams* params, VEMIsHandle* log,
                  Request& request) {
  const bool from_ini_file = options.mode == ZOP_MODE_PARAMETER;
  if (zop_traces_all_bytes() || (asks_for_trace(options.trace) && !from_ini_file)) {
    request.info.trace = u'X';
  }
  if (options.mode == ZOP_MODE_Y5ONLY || options.mode == ZOP_MODE_VERSION_3) {
    request.info.application_server = u'R';
  }
  request.info.partner_char_size = u'1';
  if (params) take_conversion(*params, request);
  if (params && params->type == u'F') return take_fast_local(*params, request);
  const ProtectionWish asked = params ? zop_wish_of(*params) : wish_of(options);
  return from_ini_file ? take_ini_destination(options.destination, params, log, asked, request)
                       : take_mode(options, params, asked, request);
}

// ---- Behind the transport's open ---------------------------------------------------------------
bool sign_on(ZOP_HANDLE handle, const ZopTrustedLogon* trusted, ZopConnectParams* params,
             const Request& request) {
  if (!zop_set_partner_release(handle, trusted, params, &request.info, request.extras.load_balanced,
                               request.extras.xml_options)) {
    throw std::bad_alloc();
  }
  return zop_connect_signon(handle, kSignOnOfOpen) == ZOPIO_OK && zop_ask_earlier_system(handle);
}

bool set_up_front_end(ZOP_HANDLE handle, i32 trace, ZopConnectParams* params,
                      const Request& request) {
  LogonOptions& wanted = zop_get_cntl_any(handle)->logon_options;
  wanted.debugger = zop_getenv(u"ZOP_DEBUG") || asks_for_debugger(trace);
  if (!wanted.debugger && (zop_getenv(u"ZOP_DEBUG_EXT") || asks_for_extended_debugger(trace))) {
    wanted.extended_debugger = true;
  }
  const bool debug = wanted.debugger || request.ini_asks_for_debugger;
  const i32 use_gui = request.extras.use_gui;
  if (initZopVersion3(handle, debug, use_gui, nullptr) != ZOP_OK) return false;
  if (params && (debug || use_gui == kFrontEndShown)) params->lcheck = u'0';  // it is proved
  return true;
}

ZOP_HANDLE open_with(const ZOP_OPTIONS& options, const ZopTrustedLogon* trusted,
                     ZopConnectParams* params, VEMIsHandle* log, bool* logged) {
  const auto on_heap =
      std::make_unique<Request>(options.client, options.user, options.password, options.language);
  Request& request = *on_heap;
  const auto trace_attempt = [&](ZOP_HANDLE handle) {
    if (request.info.trace == u' ' && !zop_is_trace_on(handle)) return;
    if (logged) *logged = true;
    log ? zop_log_dump(log) : zop_trc_open(&options);
  };
  if (!take_options(options, params, log, request)) {
    trace_attempt(0);
    return 0;
  }
  NewConnection connection(request);
  const ZOP_HANDLE handle = connection.handle();
  trace_attempt(handle);
  const bool ready = handle != 0 && sign_on(handle, trusted, params, request) &&
                     set_up_front_end(handle, options.trace, params, request);
  return ready ? connection.hand_out() : 0;
}

}  // namespace

ZOP_HANDLE zop_open_options(const ZOP_OPTIONS* options, const ZopTrustedLogon* trusted,
                            ZopConnectParams* params, VEMIsHandle* log, bool* logged) {
  return attempt([&]() -> ZOP_HANDLE {
    if (zop_install_system_structures() != ZOP_OK) {
      zop_set_message(u"system structures install failed");
    } else if (!options) {
      zop_set_message(u"Missing options in ZopOpen");
    } else {
      return open_with(*options, trusted, params, log, logged);
    }
    return 0;
  });
}

ZOP_HANDLE ZopConnectU(const VEM_UC* system_name, const VEM_UC* message_server, const VEM_UC* group,
                       const VEM_UC* client, const VEM_UC* user, const VEM_UC* password,
                       const VEM_UC* language, int32_t trace, VEM_UC* host, int32_t* sysnr) {
  return zop_hand_out(attempt([&]() -> ZOP_HANDLE {
    Request request(client, user, password, language);
    ZopOpenInfo& info = request.info;
    info.kind = u'I';
    info.application_server = u'R';
    if (trace != 0) info.trace = u'X';
    set_text(request.destination, u"LOAD_BLC");
    const auto tell_choice = [&](TextView chosen_host, i32 chosen_number) {
      if (host) store_text(host, ZOP_HOST_UNITS, chosen_host.substr(0, ZOP_HOST_UNITS - 1), 0);
      if (sysnr) *sysnr = chosen_number;
    };
    if (!take_padded_name(info.system_name, text_or_empty(system_name), u"Y5NAME") ||
        !take_padded_name(info.group, group && !is_unset(group) ? group : kPublicGroup, u"GROUP") ||
        !take_name(request.texts.host, text_or_empty(message_server), u"MSHOST")) {
      tell_choice({}, 0);
      return 0;
    }

    NewConnection connection(request);
    const ZOP_HANDLE handle = connection.handle();
    const VEM_UC* const chosen_host = handle != 0 ? request.texts.host : u"";
    const i32 chosen_number = handle != 0 ? zop_system_number(info) : 0;
    tell_choice(chosen_host, chosen_number);
    if (zop_is_trace_on(handle)) {
      zop_trc_connect(system_name, message_server, group, client, user, language, trace,
                      chosen_host, chosen_number);
    }
    return handle != 0 && sign_on(handle, nullptr, nullptr, request) ? connection.hand_out() : 0;
  }));
}
