// test_gateway_drivers.h
// For tests of the two transports: the core without the rooms above it, and a stand-in gateway that
// notes what it is sent.
#pragma once

#include <mutex>

#include "core/connection_lifecycle.h"
#include "core/last_error.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"
#include "gateway/conversation_table.h"
#include "gateway/cpic_start_and_versions.h"
#include "gateway/gateway_connection_driver.h"
#include "gateway/registered_server_driver.h"
#include "stand_in/gateway.h"
#include "stand_in/gateway_messages.h"

class GatewayDriverTest : public ConnectionTest {
 protected:
  GatewayDriverTest() {
    std::filesystem::current_path(folder.path);
    ox_cnvrscp_init();
    CpicDllProcessAttach(nullptr);
    zopio_register_driver(kTypeGateway, zop_cpix_ops);
    zopio_register_driver(kTypeRegistered, zop_cpix_reg_ops);
    info.application_server = u'R';
    set_padded(info.gateway_service, port());
    set_text(options.gateway_host, u"127.0.0.1");
    set_text(options.host, u"appsrv");
    set_padded(info.system_number, u"07");
  }

  static std::string narrowed(TextView text) { return {text.begin(), text.end()}; }
  static std::string message() { return narrowed(zop_get_message()); }
  std::u16string port() const {
    const std::string digits = std::to_string(gateway.port());
    return {digits.begin(), digits.end()};
  }

  ZOP_HANDLE open() { return ox_zopopen(nullptr, 0, 0, nullptr, 0, kTypeGateway, &info, &options); }

  // Those that the gateway has read so far.
  std::vector<stand_in::Bytes> requests(u8 code) {
    const std::lock_guard lock(mutex_);
    return requests_[code];
  }

  ZopOpenInfo info = ZopOpenInfo::blank();
  ZopOpenOptions options = {};

 private:
  std::mutex mutex_;
  std::map<u8, std::vector<stand_in::Bytes>> requests_;

 protected:
  stand_in::Gateway gateway{{.observe = [this](stand_in::ByteView request) {
    const std::lock_guard lock(mutex_);
    requests_[request[stand_in::kAtCode]].emplace_back(request.begin(), request.end());
  }}};
};
