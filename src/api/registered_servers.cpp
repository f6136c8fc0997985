// Asking a gateway about the servers that are registered under an id, and ending them.

#include "api/library_start_stop.h"
#include "call/error_reports.h"
#include "core/gateway_services.h"
#include "gateway/registered_server_driver.h"
#include "zop/server.h"

namespace {

// ask(port, error) is the gateway's layer. The caller's record may be missing.
template <class Ask>
ZOP_RC ask_gateway(const VEM_UC* program_id, const VEM_UC* service, ZOP_ERROR_INFO_EX* error,
                   Ask ask) {
  ZopInitU();
  ZOP_ERROR_INFO_EX unwanted;
  if (error == nullptr) error = &unwanted;
  *error = {};
  decltype(ZopRegistration::gateway_service) port;
  if (program_id == nullptr || text_or_empty(service).size() >= std::size(port)) {
    zop_fill_error(*error, ZOP_ERROR_PROGRAM,
                   program_id == nullptr ? u"The program id is missing"
                                         : u"The gateway service has more than 32 characters");
    return ZOP_FAILURE;
  }
  set_text(port, text_or_empty(service));
  turn_service_into_port(port);
  return ask(service != nullptr ? port : nullptr, error) == 0 ? ZOP_OK : ZOP_FAILURE;
}

}  // namespace

ZOP_RC ZopCheckRegisterServerU(const VEM_UC* program_id, const VEM_UC* gateway_host,
                               const VEM_UC* gateway_service, uint32_t* total, uint32_t* initial,
                               uint32_t* waiting, uint32_t* running, ZOP_ERROR_INFO_EX* error) {
  return ask_gateway(program_id, gateway_service, error, [&](const VEM_UC* port, auto* record) {
    return zop_cpix_check_register_server(program_id, gateway_host, port, total, initial, waiting,
                                          running, record);
  });
}

ZOP_RC ZopCancelRegisterServerU(const VEM_UC* program_id, const VEM_UC* gateway_host,
                                const VEM_UC* gateway_service, uint32_t* total, uint32_t* cancelled,
                                ZOP_ERROR_INFO_EX* error) {
  return ask_gateway(program_id, gateway_service, error, [&](const VEM_UC* port, auto* record) {
    return zop_cpix_cancel_register_server(program_id, gateway_host, port, total, cancelled,
                                           record);
  });
}
