#include "api/accept_connection.h"

#include <new>
#include <vector>

#include "api/failure_message.h"
#include "api/fast_local_driver.h"
#include "api/ini_destinations.h"
#include "api/library_start_stop.h"
#include "api/server_arguments.h"
#include "base/release.h"
#include "core/call_statistics.h"
#include "core/call_trace.h"
#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/gateway_services.h"
#include "core/thread_block.h"
#include "gateway/cpic_start_and_versions.h"

namespace {

constexpr std::size_t kLongestProfile = 510;

// The place of an option that must be the first or the second element; else the number of them.
std::size_t find_leading(Arguments arguments, TextView option) {
  for (std::size_t index = 0; index < std::min<std::size_t>(2, arguments.size()); ++index) {
    if (TextView(arguments[index]).starts_with(option)) return index;
  }
  return arguments.size();
}

bool leads_with(Arguments arguments, TextView option) {
  return find_leading(arguments, option) < arguments.size();
}

ZOP_HANDLE no_memory() {
  zop_set_io_error(ZOPIO_ERROR_NOMEM, __LINE__);
  return 0;
}

// False when another thread has closed all connections meanwhile.
bool make_server(ZOP_HANDLE handle, TextView kind, bool traced) {
  const HeldTurn turn(handle);
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return false;
  connection->role = kRoleServer;
  set_text(connection->own_kind, kind);
  set_text(connection->own_release, kLibraryRelease);
  if (traced) connection->traced = connection->trace_requested = true;
  return true;
}

void set_partner_name(ZOP_HANDLE handle, TextView name) {
  zop_stx_set_dest(handle, name.data(), static_cast<u32>(name.size()));
}

ZOP_HANDLE accept_started(VEM_UC** argv) {
  OwnArguments own = OwnArguments::for_gateway(arguments_of(argv));
  const ZOP_HANDLE handle = ox_zopaccept(kTypeGateway, own.argv(), 0);
  if (zop_is_trace_on(handle)) zop_trc_accept(argv);
  set_partner_name(handle, argv[0]);
  return make_server(handle, u"E", false) ? handle : 0;
}

ZOP_HANDLE accept_by_arguments(VEM_UC** argv) {
  ZopRegistration registration = {};
  const AcceptKind kind = zop_accept_check_argv(argv, &registration);
  if (kind == kWrongOption) return 0;
  return kind == kToRegister ? ZopRegisterProgram(&registration) : accept_started(argv);
}

ZOP_HANDLE accept_fast_or_fallback(VEM_UC** argv) {
  const VEM_UC* const host = zop_settings.fallback_host;
  const VEM_UC* const system_number = zop_settings.fallback_sysnr;
  if (host == nullptr || system_number == nullptr) return zopRegisterSharedMemory(argv);
  const GatewayServiceName service{TextView(system_number)};
  const Arguments own = arguments_of(argv);  // which may ask for protection
  std::vector<const VEM_UC*> all(own.begin(), own.end());
  all.insert(all.end(), {u"-a", u"vemfallback", u"-g", host, u"-x", service.text, nullptr});
  return accept_by_arguments(const_cast<VEM_UC**>(all.data()));
}

ZOP_HANDLE accept(VEM_UC** argv) try {
  const Arguments arguments = arguments_of(argv);
  if (std::ranges::any_of(arguments, hides_protection)) {
    zop_set_message(u"An argument for protection begins with a blank or an invisible character");
    return 0;
  }
  if (leads_with(arguments, u"-F")) return accept_fast_or_fallback(argv);
  if (leads_with(arguments, u"-D")) return zop_accept_destination(argv);
  return accept_by_arguments(argv);
} catch (const std::bad_alloc&) {
  return no_memory();
}

}  // namespace

ZOP_HANDLE ZopRegisterProgram(ZopRegistration* registration) {
  zop_trace_step(u"-> ZopRegisterProgram\n");
  ZopInitU();
  if (ZopCheckVersionsOfUsedLibsU() != ZOP_OK) {
    zop_error_printf(0, u"ZopRegisterProgram failed: wrong version of used lib\n");
    return 0;
  }
  turn_service_into_port(registration->gateway_service);
  const ZOP_HANDLE handle = ox_zopaccept(kTypeRegistered, registration, 0);
  set_partner_name(handle, text_of(registration->program_id));
  if (handle != 0 && !make_server(handle, u"R", registration->trace == u'X')) {
    zop_error_printf(0, u"ZopRegisterProgram: hdl OK, but ctl block lost\nthread problem?\n");
    return 0;
  }
  if (zop_is_trace_on(handle)) zop_trc_register_program(*registration, handle);
  zop_trace_step(u"<- ZopRegisterProgram\n");
  return handle;
}

ZOP_HANDLE zop_accept_destination(VEM_UC** argv) {
  const Arguments arguments = arguments_of(argv);
  std::size_t index = find_leading(arguments, u"-D");
  const VEM_UC* const destination =
      index < arguments.size() ? take_option_value(arguments, &index) : nullptr;
  if (destination == nullptr) {
    zop_set_message(u"Destination in ZopAccept missing");
    return 0;
  }
  ZopOpenInfo info = ZopOpenInfo::blank();
  ZopRegistration registration = {};
  ProtectionWish wish;
  if (!take_wish(arguments, &wish) ||
      zop_read_ini_destination(destination, &info, nullptr, kIniForRegistration, &registration,
                               nullptr, nullptr, wish) != 0) {
    return 0;
  }
  set_text(registration.gateway_service, up_to_blank(text_of(info.gateway_service)));
  if (text_or_empty(argv[index + 1]) == u"-t") registration.trace = u'X';
  return ZopRegisterProgram(&registration);
}

ZOP_HANDLE zopRegisterSharedMemory(VEM_UC** argv) {
  zop_clear_message();
  const Arguments arguments = arguments_of(argv);
  const VEM_UC* profile = nullptr;
  bool traced = false;
  for (std::size_t index = 0; index < arguments.size(); ++index) {
    const TextView argument = arguments[index];
    traced |= argument.starts_with(u"-t");
    if (argument.starts_with(u"-F")) profile = take_option_value(arguments, &index);
  }
  if (profile == nullptr) {
    zop_set_message(u"Missing -F<profile file name>");
    return 0;
  }
  if (TextView(profile).size() > kLongestProfile) {
    zop_set_message(u"The profile file name behind -F has more than 510 characters");
    return 0;
  }
  ProtectionWish wish;
  if (!take_wish(arguments, &wish)) return 0;
  if (wish.is_asked_for) {
    zop_set_message(u"Fast local calls are not protected");
    return 0;
  }
  if (zop_load_fast_driver(profile) != 0) return 0;

  const ZOP_HANDLE handle = ox_zopaccept(kTypeSharedMemory, nullptr, 0);
  if (handle == 0) return 0;
  if (!make_server(handle, u"F", traced)) {
    zop_error_printf(0, u"zopRegisterSharedMemory: hdl OK, but ctl block lost-> thread problem?\n");
    return 0;
  }
  if (zop_is_trace_on(handle)) zop_trc_accept(argv);
  return handle;
}

ZOP_HANDLE ZopAcceptU(VEM_UC** argv) {
  zop_trace_step(u"-> ZopAccept\n");
  if (!zop_is_initialized()) ZopProcessAttach(argv);
  ZopInitU();
  const CurrentConnection none(0);
  zop_forget_last_failure();
  const ZOP_HANDLE handle = ZopCheckVersionsOfUsedLibsU() == ZOP_OK ? accept(argv) : 0;
  zop_trace_step(u"<- ZopAccept\n");
  return zop_hand_out(handle);
}

ZOP_HANDLE ZopAcceptExtU(const VEM_UC* command_line) {
  const bool traced = zop_traces_all() || text_or_empty(command_line).find(u"-t") != TextView::npos;
  if (traced) zop_trc_accept_ext(command_line);
  if (command_line == nullptr) {
    if (traced) zop_trace_printf(u"<* ZopAcceptExt> Error: command line empty\n");
    return ZopAcceptU(nullptr);  // which leaves an error that says what is missing
  }
  OwnArguments own;
  VEM_UC** argv = nullptr;
  try {
    own = OwnArguments::of_command_line(command_line);
    argv = own.argv();
  } catch (const std::bad_alloc&) {
    if (traced) {
      zop_trace_printf(u"<* ZopAcceptExt> Error: Could not alloc memory for CommandLine\n");
    }
    return no_memory();
  }
  const ZOP_HANDLE handle = ZopAcceptU(argv);
  if (traced && handle != 0)
    zop_trace_printf(u"<* ZopAcceptExt ended successfully [%u] *>\n", handle);
  if (traced && handle == 0) zop_trace_printf(u"<* ZopAcceptExt failed*>\n");
  return handle;
}
