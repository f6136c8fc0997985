#include "gateway/open_client_connection.h"

#include "core/environment_cache.h"
#include "gateway/test_gateway_drivers.h"
#include "security/test_mechanisms.h"
#include "stand_in/message_server.h"

namespace open_client_connection_test {

using stand_in::text_at;

struct OpenClientTest : GatewayDriverTest {
  static constexpr u8 kSetLu = 0x0F, kSetPassword = 0x11, kSetUser = 0x13;
  std::string last_program() {
    return text_at(requests(stand_in::kInitialize).back(), 80 + stand_in::kRecordProgram, 64);
  }
};

TEST_F(OpenClientTest, AnApplicationServerIsNamedByHostAndSystemNumber) {
  const ZOP_HANDLE handle = open();
  ASSERT_NE(handle, 0u) << message();
  EXPECT_EQ(last_program(), "vemdp07");
  EXPECT_EQ(text_at(requests(kSetLu).at(0), 80, 128), "appsrv");
  EXPECT_EQ(text_at(block_of(handle).conversation_id, 0, 8), "C0000001");
  EXPECT_TRUE(block_of(handle).partner.is_application_server && block_of(handle).has_uuid);
}

TEST_F(OpenClientTest, ARouteGivesServiceSystemNumberAndHost) {
  const std::u16string route = u"/H/127.0.0.1/S/" + port();
  set_text(options.gateway_host, route);
  set_text(options.host, route);
  set_padded(info.gateway_service, u"vemgw99");
  ASSERT_NE(open(), 0u) << message();
  EXPECT_EQ(last_program(), "vemdp" + narrowed(route.substr(route.size() - 2)));
  EXPECT_EQ(text_at(requests(kSetLu).at(0), 80, 128), "127.0.0.1");
}

TEST_F(OpenClientTest, OnlyTheLastHopOfARouteCounts) {
  const TextView cases[][3] = {{u"/H/router/S/3299/H/gw/S/vemgw01", u"gw", u"vemgw01"},
                               {u"/H/router/S/3299/H/gw", u"gw", u""},
                               {u"/H/gw/S/3300/P/secret", u"gw", u"3300"},
                               {u"/H/gw/S/3300/W/secret", u"gw", u"3300"},
                               {u"/", u"", u""}};
  for (const auto& [route, host, service] : cases) {
    EXPECT_EQ(narrowed(zop_cpix_route_host(route)), narrowed(host));
    EXPECT_EQ(narrowed(zop_cpix_route_service(route)), narrowed(service));
  }
}

TEST_F(OpenClientTest, TheNameOfAGatewaysServiceBecomesItsPort) {
  set_text(options.gateway_host, u"127.0.0.2");  // where no gateway listens
  for (const auto& [name, number] : {std::pair{u"vemgw97", "3397"}, {u"vemgw97s", "4897"}}) {
    set_padded(info.gateway_service, name);
    ASSERT_EQ(open(), 0u);
    EXPECT_TRUE(contains(message(), number)) << message();
  }
  set_padded(info.gateway_service, u"vemgw5");  // is no such name
  ASSERT_EQ(open(), 0u);
  EXPECT_FALSE(contains(message(), "335")) << message();
}

TEST_F(OpenClientTest, ARefusedHostNameCostsNoConversation) {
  set_text(options.host, std::u16string(129, u'h'));
  ASSERT_EQ(open(), 0u);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_SYSERROR);
  EXPECT_EQ(cpic::conversations_in_use(), 0) << message();
  EXPECT_TRUE(gateway.await_connections(0));
}

TEST_F(OpenClientTest, TheMessageNamesTheParametersButNoPassword) {
  info.kind = u'E';
  set_padded(info.tp_host, u"/H/r/P/secret/H/far");
  set_text(options.host, u"/opt/p/bin/orders");
  ASSERT_EQ(ox_zopopen(u"SHOP", 4, 0, nullptr, 0, kTypeGateway, &info, &options), 0u);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_BUSY);
  EXPECT_TRUE(message().starts_with(
      "Connect from VEM gateway to ZOP server failed\nConnect_PM  DEST=SHOP, GWHOST=127.0.0.1, "
      "GWSERV=" +
      narrowed(port()) + ", TPHOST=/H/r/P/***/H/far, TPNAME=/opt/p/bin/orders\n"))
      << message();
  EXPECT_TRUE(contains(message(), "tp not found"));
}

TEST_F(OpenClientTest, AnEarlierSystemIsToldUserAndPasswordUnlessThatIsSwitchedOff) {
  std::ofstream("sideinfo") << "DEST=OLD\nLU=lu\nTP=tp\n";
  platform::set_environment("SIDE_INFO", (folder.path / "sideinfo").c_str());
  info.kind = u'C';
  set_padded(info.user, u"ME");
  set_padded(info.password, u"SECRET");
  for (const VEM_UC* setting : {u"1", u"0"}) {
    zop_setenv_cached(u"ZOP_Y4SECU", setting);
    ASSERT_NE(ox_zopopen(u"OLD", 3, 0, nullptr, 0, kTypeGateway, &info, &options), 0u) << message();
  }
  ASSERT_EQ(requests(kSetUser).size() + requests(kSetPassword).size(), 2u);
  EXPECT_EQ(text_at(requests(kSetUser).at(0), 48, 8), "ME");
  EXPECT_EQ(text_at(requests(kSetPassword).at(0), 48, 8), "SECRET");
}

TEST_F(OpenClientTest, AProtectedOpenSendsAPasswordReadablyOnlyWhenThatIsAskedFor) {
  const LoadedMechanism mechanism;
  std::ofstream("sideinfo") << "DEST=OLD\nLU=lu\nTP=tp\n";
  info.kind = u'C';
  set_padded(info.password, u"SECRET");
  options.qap_mode = 1;
  set_text(options.qap_partnername, u"p:server");
  set_text(options.qap_lib, u"libtest_mechanism.so");
  ox_zopopen(u"OLD", 3, 0, nullptr, 0, kTypeGateway, &info, &options);
  EXPECT_EQ(requests(stand_in::kInitialize).size(), 1u) << message();
  EXPECT_EQ(requests(kSetPassword).size(), 0u);
  zop_setenv_cached(u"ZOP_Y4SECU", u"1");
  ox_zopopen(u"OLD", 3, 0, nullptr, 0, kTypeGateway, &info, &options);
  EXPECT_EQ(requests(kSetPassword).size(), 1u) << message();
}

TEST_F(OpenClientTest, ADestinationThatIsToBeProtectedIsNotCalledInTheClear) {
  platform::set_environment("SIDE_INFO", (folder.path / "sideinfo").c_str());
  info.kind = u'C';
  for (const std::string mode : {"0", "1", "01", "on"}) {
    std::ofstream("sideinfo") << "DEST=SAFE\nGWHOST=127.0.0.1\nGWSERV=" << narrowed(port())
                              << "\nLU=lu\nTP=tp\nqap_mode=" << mode;
    set_text(options.gateway_host, mode == "1" ? u"127.0.0.1" : u"");  // wherever it comes from
    const bool is_open = ox_zopopen(u"SAFE", 4, 0, nullptr, 0, kTypeGateway, &info, &options) != 0;
    EXPECT_EQ(is_open, mode == "0") << message();
    EXPECT_EQ(contains(message(), "QAP required (QAP_MODE=ON defined)"), !is_open) << message();
  }
}

TEST_F(OpenClientTest, AProtectedConnectionNeverGoesOnInTheClear) {
  options.qap_mode = 1;
  set_text(options.qap_partnername, u"p:CN=ERP");
  set_text(options.qap_lib, u"libgss.so");
  EXPECT_EQ(open(), 0u);
  EXPECT_TRUE(contains(message(), "Unable to load the GSS-API DLL")) << message();
  EXPECT_EQ(cpic::conversations_in_use(), 0);
}

TEST_F(OpenClientTest, AFailureOfLoadBalancingSaysWhichItWas) {
  const stand_in::MessageServer without_groups({});
  const std::string system = std::to_string(without_groups.port());
  set_text(options.host, u"127.0.0.1");
  set_text(options.message_server_service, std::u16string(system.begin(), system.end()));
  set_padded(info.system_name, u"ERP");
  const std::pair<TextView, std::string> cases[] = {
      {u"any", "Selected group any not found"}, {u"PUBLIC", "Connect to message server failed"}};
  for (const auto& [group, headline] : cases) {
    set_padded(info.group, group);
    EXPECT_EQ(open(), 0u);
    EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_LOAD_BALANCING);
    EXPECT_TRUE(message().starts_with(
        headline + "\nConnect_PM  MSHOST=127.0.0.1, Y5NAME=ERP, GROUP=" + narrowed(group) + "\n"))
        << message();
  }
}

TEST_F(OpenClientTest, TheChosenServerBecomesThePartnerOnTheGatewaysRoute) {
  std::optional<stand_in::Gateway> its_gateway;
  const u16 server = stand_in::place_gateway(
      [&](u16 at) { its_gateway.emplace(stand_in::GatewayOptions{.port = at}); });
  const stand_in::MessageServer message_server({{{"PUBLIC"}}, {{"app", server}}});
  const std::string service = std::to_string(message_server.port());
  set_text(options.message_server_service, std::u16string(service.begin(), service.end()));
  set_padded(info.group, u"PUBLIC");
  const std::pair<std::u16string, std::string> cases[] = {
      {u"localhost", "127.0.0.1"},
      {u"/H/localhost/S/" + std::u16string(options.message_server_service), "/H/127.0.0.1"}};
  for (const auto& [message_server_host, partner] : cases) {
    set_text(options.host, message_server_host);
    const ZOP_HANDLE handle = open();
    ASSERT_NE(handle, 0u) << message();
    EXPECT_EQ(narrowed(block_of(handle).partner.host), partner);
    EXPECT_EQ(block_of(handle).partner.system_number, server % 100);
    VEM_UC address[16];
    EXPECT_EQ(zop_cpix_addr_text(&block_of(handle).driver, address), 9);
    EXPECT_EQ(narrowed(address), "127.0.0.1");
  }
}

}  // namespace open_client_connection_test
