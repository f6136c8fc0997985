// The exported opens (zop/client.h, zop/open_options.h), each on its way to zop_open_options.

#include <memory>
#include <new>

#include "api/connect_log.h"
#include "api/connect_options.h"
#include "api/failure_message.h"
#include "api/front_end_route.h"
#include "api/logon_check.h"
#include "api/logon_entry.h"
#include "api/open_connection.h"
#include "call/error_reports.h"
#include "core/trace_files.h"
#include "tables/stream_files.h"
#include "zop/client.h"
#include "zop/settings.h"

namespace {

// ---- From a connect string ---------------------------------------------------------------------
// The options of an open, with all that they may point to.
struct ParsedOptions {
  ZopConnectParams params;
  ZOP_OPTIONS options = {};
  ZOP_CONNOPT_CPIC cpic = {};
  ZOP_CONNOPT_CPIC_EXT external = {};
  ZOP_CONNOPT_VERSION_3 version3 = {};
  ZOP_EXT_DATA extended = {};
  ZopTrustedLogon trusted = {};
};

i32 parse(const VEM_UC* text, ParsedOptions& parsed, ZOP_ERROR_INFO_EX* error, VEMIsHandle* log) {
  if (!text) return zop_refuse_open(error, u"Missing connect_param in ZopOpenEx");
  if (TextView(text).size() > kLongestConnectString) {
    return zop_refuse_open(error, u"Connect_param in ZopOpenEx too long");
  }
  ZopConnectParams* const params = &parsed.params;
  ZOP_OPTIONS* const options = &parsed.options;
  if (zop_openex_parse(text, params, error, log) || zop_openex_build_routes(params, error))
    return 1;
  if (params->grt_data[0] != 0) zop_set_gui_route(params->grt_data);
  return zop_openex_fill_logon(params, options, nullptr, &parsed.trusted, error) ||
         zop_openex_check_dest(params, options, error) ||
         zop_openex_fill_connopt(params, options, &parsed.cpic, &parsed.external, &parsed.extended,
                                 &parsed.version3, error);
}

// An exception can be asked for again as it is.
void leave_for_later(const ZOP_ERROR_INFO_EX& error) {
  if (error.group == ZOP_ERROR_APPLICATION_EXCEPTION) return;
  zop_set_message_quiet(u"%s", error.message);
  zop_set_error_group(error.group);
}

// Unless it is asked for, the reason of a failed open stays the thread's last error.
ZOP_HANDLE open_parsed(ParsedOptions& parsed, ZOP_ERROR_INFO_EX* error, bool is_asked_for,
                       VEMIsHandle* log) {
  bool logged = false;
  const ZopTrustedLogon* trusted = parsed.trusted.kind != 0 ? &parsed.trusted : nullptr;
  const ZOP_HANDLE handle =
      zop_open_options(&parsed.options, trusted, &parsed.params, log, &logged);
  if (handle == 0) {
    if (is_asked_for) zop_take_logon_error(error);
  } else if (zop_openex_logon_check(handle, &parsed.params, error) == 0) {
    ZOP_TRACE(handle, u"<<< ZopOpenEx succesfull \n\n");  // Callers rely on: this spelling.
    return handle;
  } else if (!is_asked_for) {
    leave_for_later(*error);
  }
  if (logged) zop_trace_puts(u"<<< ZopOpenEx failed \n\n");
  return 0;
}

// ---- From single arguments ---------------------------------------------------------------------
constexpr i32 kNoMode = -1;

// Callers from languages without null pointers pass a blank.
const VEM_UC* if_given(const VEM_UC* text) {
  return text_or_empty(text).empty() || TextView(text) == u" " ? nullptr : text;
}

ZOP_HANDLE open_gateway_destination(ZOP_OPTIONS options, const VEM_UC* host,
                                    const VEM_UC* service) {
  ZOP_CONNOPT_CPIC gateway = {if_given(host), if_given(service)};
  options.connopt = gateway.gateway_host && gateway.gateway_service ? &gateway : nullptr;
  return ZopOpenU(&options);
}

}  // namespace

ZOP_HANDLE ZopOpenExU(const VEM_UC* connect_string, ZOP_ERROR_INFO_EX* error) {
  ZopInitU();
  const CurrentConnection none(0);
  zop_forget_last_failure();
  const bool is_asked_for = error != nullptr;
  ZOP_ERROR_INFO_EX unasked;
  if (!is_asked_for) error = &unasked;
  VEMIsHandle* stream;
  if (const i32 code = VEMIsCreateU(0, 0, &stream)) {
    zop_error_printf(0, u"Could not open log stream: VEMIsCreate returned %d", code);
    zop_fill_error(*error, ZOP_ERROR_RESOURCE, kNoMemory);
    return 0;
  }
  const StreamFile log(stream);
  zop_log_write(u"\n\n>>> ZopOpenEx ...\n", log.get(), nullptr);
  zop_fill_error(*error, ZOP_ERROR_PROGRAM, {});
  // Too large for the stack of a small thread.
  const std::unique_ptr<ParsedOptions> parsed(new (std::nothrow) ParsedOptions);
  if (!parsed) {
    zop_fill_error(*error, ZOP_ERROR_RESOURCE, kNoMemory);
    return 0;
  }
  return parse(connect_string, *parsed, error, log.get()) == 0
             ? zop_hand_out(open_parsed(*parsed, error, is_asked_for, log.get()))
             : 0;
}

ZOP_HANDLE ZopOpenU(const ZOP_OPTIONS* options) {
  return zop_hand_out(zop_open_options(options, nullptr, nullptr, nullptr, nullptr));
}

ZOP_HANDLE ZopOpenExtU(const VEM_UC* destination, int32_t mode, const VEM_UC* hostname,
                       int32_t sysnr, const VEM_UC* gateway_host, const VEM_UC* gateway_service,
                       const VEM_UC* client, const VEM_UC* user, const VEM_UC* password,
                       const VEM_UC* language, int32_t trace) {
  ZOP_OPTIONS options = {destination, mode, nullptr, client, user, password, language, trace};
  if (mode == ZOP_MODE_CPIC)
    return open_gateway_destination(options, gateway_host, gateway_service);
  ZOP_CONNOPT_Y5ONLY system = {if_given(hostname), sysnr, if_given(gateway_host),
                               if_given(gateway_service)};
  if (!system.hostname) return ZopOpenU(&options);

  // The later modes read other records. These arguments can fill the one, but not the other.
  ZOP_CONNOPT_VERSION_3 version3 = {.hostname = system.hostname, .sysnr = sysnr};
  options.connopt = mode == ZOP_MODE_VERSION_3 ? static_cast<void*>(&version3) : &system;
  if (mode == ZOP_MODE_CPIC_EXT) options.mode = kNoMode;
  return ZopOpenU(&options);
}

ZOP_HANDLE ZopOpenExtV3U(const VEM_UC* destination, int32_t mode, const VEM_UC* hostname,
                         int32_t sysnr, const VEM_UC* gateway_host, const VEM_UC* gateway_service,
                         const VEM_UC* client, const VEM_UC* user, const VEM_UC* password,
                         const VEM_UC* language, int32_t trace, int32_t use_load_balancing,
                         const VEM_UC* lb_host, const VEM_UC* lb_system_name,
                         const VEM_UC* lb_group, int32_t use_dirodi) {
  if (trace == 2) trace = ZOP_TRACE_DEBUG;
  if (trace == 3) trace = ZOP_TRACE_DEBUG_TRACED;
  ZOP_CONNOPT_VERSION_3 system = {if_given(hostname),
                                  sysnr,
                                  use_load_balancing,
                                  if_given(lb_host),
                                  if_given(lb_system_name),
                                  if_given(lb_group),
                                  use_dirodi};
  ZOP_OPTIONS options = {destination, mode, &system, client, user, password, language, trace};
  if (mode == ZOP_MODE_CPIC)
    return open_gateway_destination(options, gateway_host, gateway_service);
  if (mode != ZOP_MODE_PARAMETER) options.mode = ZOP_MODE_VERSION_3;
  return ZopOpenU(&options);
}
