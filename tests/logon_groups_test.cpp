// Opens through a message server and a gateway, by the public interface.
#include <atomic>

#include "platform/services.h"
#include "remote_calls.h"
#include "stand_in/message_server.h"

namespace logon_groups_test {

using namespace remote;
using stand_in::Reaction;

struct LogonGroupOpen : remote::Test {
  LogonGroupOpen() {
    for (std::optional<Site>& site : sites) {
      const uint16_t port = stand_in::place_gateway(
          [&](uint16_t at) { site.emplace(stand_in::GatewayOptions{.port = at}); });
      system.servers.push_back({.name = "app" + std::to_string(port), .port = port});
    }
    server.emplace(system);
  }

  // Opens, calls and closes; the message of what has failed.
  std::string call(const std::string& more = "") {
    const std::string text =
        "Y5NAME=TST MSHOST=127.0.0.1 MSSERV=" + std::to_string(server->port()) +
        " CLIENT=001 USER=TESTER PASSWD=SECRET LANG=E " + more;
    ZOP_ERROR_INFO_EX error = {};
    const ZOP_HANDLE connection = ZopOpenExU(wide(text).c_str(), &error);
    if (connection == 0) {
      EXPECT_EQ(error.group, uint32_t{ZOP_ERROR_COMMUNICATION});
      return Error(error).message;
    }
    EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
    ZopCloseU(connection);
    return "";
  }

  void expect_failure(const std::string& reason, const std::string& more = "") {
    const std::string message = call(more);
    EXPECT_TRUE(message.starts_with("Connect to message server failed")) << message;
    EXPECT_NE(message.find(reason), message.npos) << message;
    EXPECT_EQ(message.find("hidden"), message.npos) << message;
    EXPECT_TRUE(server->await_no_clients());
  }

  static constexpr int kAnsweredSteps = 7;
  std::optional<Site> sites[2];
  stand_in::MessageServerOptions system = {.groups = {{"PUBLIC"}}};
  std::optional<stand_in::MessageServer> server;
};

TEST_F(LogonGroupOpen, ThreadsShareOneReadingAndAllServers) {
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) threads.emplace_back([&] { EXPECT_EQ(call(), ""); });
  }
  EXPECT_EQ(server->connections(), 1);
  for (auto& site : sites) EXPECT_GT(site->gateway().messages(), 0);
}

TEST_F(LogonGroupOpen, ASystemsNameStandsForTheServiceOfItsMessageServer) {
  static uint16_t port;
  port = server->port();
  platform::services.service_by_name = [](const char* name, const char*,
                                          platform::ServiceEntry* entry) {
    *entry = {.name = name,
              .port = __builtin_bswap16(std::string_view(name) == "vemmsTST" ? port : 1),
              .protocol = "tcp"};
    return 0;
  };
  VEM_UC host[ZOP_HOST_UNITS];
  int32_t number = -1;
  const ZOP_HANDLE connection =
      ZopConnectU(u"TST", u"localhost", u" ", u"001", u"TESTER", u"SECRET", u"E", 0, host, &number);
  EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
  EXPECT_EQ(narrow(host), "127.0.0.1");
  EXPECT_TRUE(number == system.servers[0].port % 100 || number == system.servers[1].port % 100);
  ZopCloseU(connection);
}

TEST_F(LogonGroupOpen, OlderMessageServersServeToo) {
  system.groups[0].logons = 1;
  for (const auto age : {stand_in::Age::kOld, stand_in::Age::kOldest}) {
    system.age = age;
    server.emplace(system);
    EXPECT_EQ(call(), "");
    EXPECT_EQ(server->connections(), 2);
  }
}

TEST_F(LogonGroupOpen, AFailureNamesItsReasonButNoPassword) {
  expect_failure("Group SALES not found", "GROUP=SALES");
  expect_failure("127.0.0.2", "MSHOST=/H/127.0.0.2/S/1/W/hidden/H/ms");
  expect_failure("127.0.0.3", "MSHOST=127.0.0.3");
}

TEST_F(LogonGroupOpen, AFaultAtAnyStepFailsThisOpenAlone) {
  constexpr std::size_t kHeader = 110;
  const stand_in::Steering faults[] = {
      [](Reaction& next) { next.answers.clear(), next.close = true; },
      [](Reaction& next) { next.answers[0][13] = 0xF2; },
      [](Reaction& next) { next.answers[0][0] = 'x'; },
      [](Reaction& next) {
        next.unframed = {0x7F, 0xFF, 0xFF, 0xFF};
      },
      [](Reaction& next) {
        next.unframed = {0, 0, 1, 0, '*'}, next.answers.clear(), next.close = true;
      },
      [](Reaction& next) {
        next.answers[0].resize(next.step == 1 ? 50 : next.step == 3 ? kHeader + 2 : kHeader + 100);
      },
  };
  for (const auto& fault : faults) {
    for (int step = 1; step <= kAnsweredSteps; ++step) {
      SCOPED_TRACE(testing::Message() << "fault " << &fault - faults << ", step " << step);
      server->steer([&, step](Reaction& next) {
        if (next.step == step) fault(next);
        if (next.step > step) next.close = true;
      });
      expect_failure("ERROR");
    }
  }
  server->steer({});
  EXPECT_EQ(call(), "");
}

// Takes the ten seconds of the time limit.
TEST_F(LogonGroupOpen, ASilentServerHoldsUpNoOpenWithoutAGroup) {
  std::atomic<bool> is_waiting = false;
  server->steer([&](Reaction& next) {
    if (next.step != 4) return;
    next.answers.clear();
    is_waiting = true;
    is_waiting.notify_one();
  });
  std::atomic<bool> has_ended = false;
  std::jthread waiting([&] {
    expect_failure("timeout (10000 msecs) while waiting for info from message");
    has_ended = true;
  });
  is_waiting.wait(false);
  const ZOP_HANDLE direct = sites[0]->open(Partner::kApplicationServer);
  EXPECT_EQ(add(direct, 2, 3), (Sum{ZOP_OK, 5}));
  EXPECT_FALSE(has_ended);
  ZopCloseU(direct);
  EXPECT_EQ(call(), "");
}

}  // namespace logon_groups_test
