// Opens through a message server and a gateway, by the public interface.
#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <fstream>
#include <functional>
#include <future>

#include "gateway/cpic_trace.h"
#include "network/name_lookup_cache.h"
#include "network/test_peer.h"
#include "platform/process.h"
#include "platform/services.h"
#include "remote_calls.h"
#include "stand_in/message_server.h"
#include "stand_in/test_mechanism.h"

namespace logon_groups_test {

using namespace remote;
using network_test::swap_bytes, stand_in::Reaction;
using namespace std::literals;

struct LogonGroupOpen : remote::Test {
  LogonGroupOpen() {
    for (std::optional<Site>& site : sites) {
      const uint16_t port = stand_in::place_gateway(
          [&](uint16_t at) { site.emplace(stand_in::GatewayOptions{.port = at}); });
      system.servers.push_back({.name = "app" + std::to_string(port), .port = port});
    }
    server.emplace(system);
  }

  std::u16string connect_string(const std::string& more = "") const {
    return wide("Y5NAME=TST MSHOST=127.0.0.1 MSSERV=" + std::to_string(server->port()) +
                " CLIENT=001 USER=TESTER PASSWD=SECRET LANG=E " + more);
  }

  // Opens, calls and closes; the message of what has failed.
  std::string call(const std::string& more = "") {
    ZOP_ERROR_INFO_EX error = {};
    const ZOP_HANDLE connection = ZopOpenExU(connect_string(more).c_str(), &error);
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

TEST_F(LogonGroupOpen, EachKindOfFileLeadsToTheGroup) {
  const std::string port = std::to_string(server->port());
  static uint16_t named_port;
  named_port = server->port();
  platform::services.service_by_name = [](const char* name, const char*,
                                          platform::ServiceEntry* entry) {
    *entry = {.name = name,
              .port = __builtin_bswap16(std::string_view(name) == "vemmsTST" ? named_port : 1),
              .protocol = "tcp"};
    return 0;
  };
  platform::set_environment("ZOP_LOGON_INI_PATH", folder.path.c_str());
  std::ofstream("vemmsg.ini") << "TST=127.0.0.1\n";
  std::ofstream("vemzop.ini") << "DEST=D\nTYPE=B\nY5NAME=TST\n";
  std::ofstream("vemlogon.ini")
      << "[Description]\nItem1=Plant\n[System]\nItem1=3\n[Origin]\nItem1=MS_SEL_GROUPS\n"
         "[Server]\nItem1=PUBLIC\n[MSSysName]\nItem1=OWN\n[MSSrvName]\nItem1=127.0.0.1\n"
         "[MSSrvPort]\nItem1="
      << port << "\n";
  for (const std::string whom : {"Y5NAME=TST", "DEST=D", "VEMLOGON_ID=Plant"}) {
    ZOP_ERROR_INFO_EX error;
    const ZOP_HANDLE connection = ZopOpenExU(wide(whom + " USER=ME PASSWD=X").c_str(), &error);
    ASSERT_NE(connection, 0u) << whom << ": " << Error(error).message;
    EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
    ZOP_ATTRIBUTES partner;
    ASSERT_EQ(ZopGetAttributesU(connection, &partner), ZOP_OK);
    EXPECT_EQ(narrow(partner.partner_host), "127.0.0.1");
    const int number = std::stoi(narrow(partner.systnr));
    EXPECT_TRUE(number == system.servers[0].port % 100 || number == system.servers[1].port % 100);
    ZopCloseU(connection);
  }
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
  for (const std::string no_route : {"/h/ms/s/3600", "//H/ms"}) {
    expect_failure("misplaced part of a route", "MSHOST=" + no_route);
  }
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

// ---- The time limit ----------------------------------------------------------------------------
std::atomic<i64> skipped_ms = 0;
void let_time_be_skipped() {
  static const auto true_clock = platform::services.monotonic_ns;
  platform::services.monotonic_ns = [] { return true_clock() + skipped_ms * 1'000'000; };
}

TEST_F(LogonGroupOpen, ASlowLineLeadsToAGroupOfManyServers) {
  let_time_be_skipped();
  system.servers.resize(200, system.servers[0]);
  server.emplace(system);
  server->steer([](Reaction&) { skipped_ms += 160; });
  EXPECT_EQ(call("LCHECK=0"), "");
  EXPECT_GT(skipped_ms, 60'000);
}

TEST_F(LogonGroupOpen, AServerThatAnswersEachQuestionJustInTimeHasAMinuteAndASecondForEachItLists) {
  let_time_be_skipped();
  system.servers.resize(100, system.servers[0]);
  for (const auto age : {stand_in::Age::kCurrent, stand_in::Age::kOld, stand_in::Age::kOldest}) {
    system.age = age;
    server.emplace(system);
    skipped_ms = 0;
    server->steer([](Reaction& next) { skipped_ms += next.answers.empty() ? 0 : 9000; });
    expect_failure("timeout (160000 msecs) while waiting for info from message", "LCHECK=0");
    EXPECT_LE(skipped_ms, 175'000);  // the last answer is not waited for
  }
}

// Takes the ten seconds that each answer may take.
TEST_F(LogonGroupOpen, ASilentServerHoldsUpItsOpensTogetherAndFailsNoOther) {
  const stand_in::MessageServer other(system);
  std::atomic<bool> is_waiting = false;
  server->steer([&](Reaction& next) {
    if (next.step < 4) return;
    next.answers.clear();
    is_waiting = true;
    is_waiting.notify_one();
  });
  const i64 start = platform::monotonic_ns();
  std::atomic<bool> has_ended = false;
  std::vector<std::jthread> waiting;
  for (int i = 0; i < 4; ++i) {
    waiting.emplace_back([&] {
      expect_failure("timeout (10000 msecs) while waiting for info from message");
      has_ended = true;
    });
  }
  is_waiting.wait(false);
  const ZOP_HANDLE direct = sites[0]->open(Partner::kApplicationServer);
  EXPECT_EQ(add(direct, 2, 3), (Sum{ZOP_OK, 5}));
  EXPECT_FALSE(has_ended);
  ZopCloseU(direct);
  EXPECT_EQ(call("MSSERV=" + std::to_string(other.port())), "");
  waiting.clear();
  EXPECT_LT(network_test::elapsed_ms(start), 19'000);
  server->steer({});
  EXPECT_EQ(call(), "");
}

// It was silent while two opens began to wait. One of them it answers, which takes long.
TEST_F(LogonGroupOpen, AServerThatAnswersAgainIsAskedByAllThatWait) {
  let_time_be_skipped();
  system.groups[0].logons = 1;  // or the second would not ask
  server.emplace(system);
  std::vector<std::jthread> waiting;
  server->steer([&](Reaction& next) {
    if (next.step != 1) {
      skipped_ms += next.answers.empty() ? 0 : 3000;
      return;
    }
    skipped_ms += 5000;
    for (int i = 0; i < 2; ++i) {
      waiting.emplace_back([&] { EXPECT_EQ(call("LCHECK=0"), ""); });
    }
    std::this_thread::sleep_for(200ms);  // until they wait
    skipped_ms += 5001;
    next.answers.clear();
    next.close = true;
  });
  EXPECT_NE(call("LCHECK=0"), "");
  waiting.clear();
  EXPECT_GT(skipped_ms, 20'000);
}

TEST_F(LogonGroupOpen, OnlyAWaitForTheSilentServerCounts) {
  let_time_be_skipped();
  server->steer([](Reaction& next) {
    skipped_ms += 10'001;
    next.answers.clear();
    next.close = true;
  });
  EXPECT_NE(call("LCHECK=0"), "");
  server->steer({});

  stand_in::MessageServer slow(system);
  std::jthread waiting;
  slow.steer([&](Reaction& next) {
    if (next.step == 1) {
      waiting = std::jthread([&] { EXPECT_EQ(call("LCHECK=0"), ""); });
      std::this_thread::sleep_for(200ms);  // until it waits
    }
    if (next.step <= 2) skipped_ms += 9000;
  });
  EXPECT_EQ(call("LCHECK=0 MSSERV=" + std::to_string(slow.port())), "");
}

TEST_F(LogonGroupOpen, SeveralSilentServersAreAskedOnceEach) {
  let_time_be_skipped();
  stand_in::MessageServer other(system);
  const std::string others = "LCHECK=0 MSSERV=" + std::to_string(other.port());
  std::vector<std::jthread> waiting;
  const auto fall_silent = [](Reaction& next) {
    skipped_ms += 10'001;
    next.answers.clear();
    next.close = true;
  };
  other.steer(fall_silent);
  server->steer([&](Reaction& next) {
    for (const std::string& whom : {others, "LCHECK=0"s}) {
      if (waiting.size() == 2) break;
      waiting.emplace_back([&, whom] { EXPECT_NE(call(whom), ""); });
      std::this_thread::sleep_for(200ms);  // until it waits
    }
    fall_silent(next);
  });
  EXPECT_NE(call("LCHECK=0"), "");
  waiting.clear();
  EXPECT_EQ(skipped_ms, 2 * 10'001);
}

// Once it has fallen silent, the name server takes longer than a message server may.
TEST_F(LogonGroupOpen, AHostThatIsNotFoundIsNamedAndHoldsUpNoOther) {
  let_time_be_skipped();
  static std::function<void()> during_silence;
  platform::services.host_by_name = [](const char* name, i32 family,
                                       platform::HostEntry* entry) -> i32 {
    if (std::string_view(name) != "ms") return WSAHOST_NOT_FOUND;
    if (during_silence) {
      skipped_ms += 10'001;
      during_silence();
      return WSATRY_AGAIN;
    }
    *entry = {.name = name, .family = family, .addresses = {{127, 0, 0, 1}}};
    return 0;
  };
  EXPECT_EQ(call("LCHECK=0 MSHOST=ms"), "");

  NiHslFlush();
  std::vector<std::future<void>> others;
  during_silence = [&] {
    others.push_back(std::async(std::launch::async, [&] { EXPECT_EQ(call("LCHECK=0"), ""); }));
    EXPECT_EQ(others.back().wait_for(10s), std::future_status::ready);
  };
  EXPECT_EQ(call("LCHECK=0 MSHOST=ms"), "");  // the group is still known
  EXPECT_TRUE(others.empty());
  const std::string protection = "QAP_MODE=1 QAP_PARTNERNAME=p:x QAP_LIB=";
  for (const std::string& unknown :  // a group, that of another system, and its Qap names
       {"GROUP=SALES"s, "MSSERV=1"s, protection + stand_in::kPlainMechanism}) {
    expect_failure("hostname 'ms' unknown", "MSHOST=ms " + unknown);
  }
  EXPECT_EQ(others.size(), 3u);
  expect_failure("hostname 'ms' unknown", "MSHOST=/H/ms/S/1/W/hidden/H/far");
}

// ---- Routes ------------------------------------------------------------------------------------
// Takes one connection after the other to the port that ends its route.
class Router {
 public:
  explicit Router(int connections)
      : thread_([this, connections] {
          for (int i = 0; i < connections; ++i) serve(listener_.accept());
        }) {}

  std::string route() const {
    return "/H/127.0.0.1/S/" + std::to_string(swap_bytes(listener_.port()));
  }
  // Host, service and password of all hops behind this one.
  std::vector<Arguments> await_hops() {
    thread_.join();
    return hops_;
  }

 private:
  using TestPeer = network_test::TestPeer;

  void serve(const TestPeer& client) {
    constexpr std::size_t kRouteHead = 24;
    std::size_t length = 0;
    for (const uint8_t byte : client.receive(4)) length = length << 8 | byte;
    if (length < kRouteHead) return;
    std::istringstream route(client.receive(length).substr(kRouteHead));
    Arguments texts;
    for (std::string text; std::getline(route, text, '\0');) texts.push_back(text);
    hops_.emplace_back(texts.begin() + 3, texts.end());
    const TestPeer target = TestPeer::connected_to(swap_bytes(std::stoi(texts.end()[-2])));
    client.send(network_test::message({"NI_PONG", 8}));
    for (pollfd ends[] = {{client.socket(), POLLIN}, {target.socket(), POLLIN}};
         poll(ends, 2, network_test::kPatience) > 0;) {
      const bool from_client = ends[0].revents != 0;
      char bytes[4096];
      const ssize_t count = recv(ends[from_client ? 0 : 1].fd, bytes, sizeof bytes, 0);
      if (count <= 0) return;
      (from_client ? target : client).send({bytes, bytes + count});
    }
  }

  const TestPeer listener_ = TestPeer::listening();
  std::vector<Arguments> hops_;
  std::jthread thread_;
};

TEST_F(LogonGroupOpen, BothConnectionsTakeTheRouteWhosePasswordNoTraceShows) {
  VEM_CMTRACE(3, u"developer.trc");
  system.servers.resize(1);
  server.emplace(system);
  Router router(2);
  const std::string port = std::to_string(server->port());
  EXPECT_EQ(call("TRACE=1 MSHOST=" + router.route() + "/W/hidden/H/ms/S/" + port), "");
  const std::string gateway = std::to_string(system.servers[0].port + 100);
  EXPECT_EQ(router.await_hops(),
            (std::vector<Arguments>{{"ms", port, "hidden"}, {"127.0.0.1", gateway, "hidden"}}));

  std::fflush(nullptr);
  std::ostringstream traces;
  for (const auto& file : std::filesystem::directory_iterator(folder.path))
    traces << std::ifstream(file.path()).rdbuf();
  const std::string text = traces.str();
  EXPECT_NE(text.find("LgIGroup"), text.npos);
  const std::size_t at = std::min(text.find("hidden"), text.find("h.i.d.d"));
  EXPECT_EQ(at, text.npos) << text.substr(at - 200, 300);
}

TEST_F(LogonGroupOpen, AServersOtherAddressIsAHostAndNoRoute) {
  system.servers.resize(1);
  system.groups[0].logons = 1;
  const std::string gateway = std::to_string(system.servers[0].port + 100);
  const std::pair<std::string, std::string> cases[] = {
      {"IP=app-1.example,", "app-1.example"},
      {"IP=mail/S/" + sites[1]->port, "127.0.0.1"},
      {"IP=thief/H/app", "127.0.0.1"},
      {"IP=,", "127.0.0.1"},
      {"IP=a-name-that-is-too-long.example.org", "127.0.0.1"}};
  for (const auto& [text, host] : cases) {
    system.servers[0].text = text;
    server.emplace(system);
    Router router(2);
    EXPECT_EQ(call("MSHOST=" + router.route() + "/H/ms"), "") << text;
    EXPECT_EQ(router.await_hops().back(), (Arguments{host, gateway, ""})) << text;
  }
}

// ---- Protection --------------------------------------------------------------------------------
// The stand-in cannot play a protected application server: its gateway refuses these opens.
struct ProtectedGroupOpen : LogonGroupOpen {
  ProtectedGroupOpen() {
    const auto observe = [this](stand_in::ByteView message) {
      const std::lock_guard lock(mutex);
      wire.append(message.begin(), message.end());
    };
    for (uint16_t number = 0; !gateway && number < 100; ++number) try {
        gateway.emplace(
            stand_in::GatewayOptions{.port = uint16_t(4800 + number), .observe = observe});
        system.servers = {{.name = "a", .port = uint16_t(3200 + number)}};
      } catch (const std::system_error&) {
      }
    system.groups[0] = {.name = "PUBLIC", .favourite_port = system.servers[0].port, .logons = 1};
  }

  // Why the open fails.
  std::string open(const std::string& more = "") {
    const std::string protection = "QAP_MODE=1 QAP_PARTNERNAME=p:unknown QAP_LIB=";
    ZOP_ERROR_INFO_EX error = {};
    EXPECT_EQ(
        ZopOpenExU(connect_string(protection + stand_in::kPlainMechanism + " " + more).c_str(),
                   &error),
        0u);
    return Error(error).message;
  }
  bool has_sent(std::string_view part) {
    const std::lock_guard lock(mutex);
    return wire.find(part) != wire.npos;
  }

  std::mutex mutex;
  std::string wire;
  std::optional<stand_in::Gateway> gateway;
};

TEST_F(ProtectedGroupOpen, AsksTheSecureGatewayForProtectionAndDoesNotGoOnWithout) {
  system.servers[0].secure_name = "p:server";
  server.emplace(system);
  const std::string message = open();
  EXPECT_NE(message.find("application server offers no protection"), message.npos) << message;
  EXPECT_FALSE(has_sent("TESTER") || has_sent({"T\0E\0S\0T\0", 8}));
}

TEST_F(ProtectedGroupOpen, GoesToNoServerWithoutAName) {
  for (const auto& name : {std::optional<std::string>(), {""}}) {
    system.servers[0].secure_name = name;
    server.emplace(system);
    for (const std::string group : {"PUBLIC", "_A_N_Y_"}) {
      const std::string message = open("GROUP=" + group);
      EXPECT_NE(message.find("no server with QAP found"), message.npos) << message;
    }
  }
  EXPECT_EQ(gateway->messages(), 0);
}

}  // namespace logon_groups_test
