// Whole calls on a bad day: each ends with its right result or a failure that says why, and nothing
// is lost on the way.
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include "core/freed_handles.h"
#include "gateway/conversation_table.h"
#include "platform/failing_allocations.h"
#include "remote_calls.h"
#include "stand_in/gateway_messages.h"

namespace remote {
namespace remote_faults_test {

using namespace std::chrono_literals;
using enum Partner;
using stand_in::Bytes, stand_in::Misbehaviour;

struct Holdings {
  std::ptrdiff_t descriptors = 0;
  int conversations = cpic::conversations_in_use();
  int connections = 0;
  i64 heap_blocks = heap_blocks_in_use();

  Holdings() {
    while (zop_end_longest_rest(0) != 0) continue;  // of which there may be some hundred
    zop_for_each_connection([&](ZOP_HANDLE, ZopCntl&) { ++connections; });
    descriptors = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  }
  bool operator==(const Holdings&) const = default;
  friend void PrintTo(const Holdings& held, std::ostream* out) {
    *out << held.descriptors << " descriptors, " << held.conversations << " conversations, "
         << held.connections << " connections, " << held.heap_blocks << " blocks";
  }
};

// The first round may fill caches and open files. What a thread keeps goes with it, but the C
// library keeps a block with each stack that it caches, and how many those are depends on how the
// threads have met. That number is bounded, whereas a loss comes with every round.
void expect_no_loss(const std::function<void()>& round) {
  std::thread(round).join();
  Holdings expected;
  EXPECT_EQ(expected.conversations + expected.connections, 0);
  for (int rounds_left = 4; rounds_left-- > 0 && !testing::Test::HasFailure();) {
    std::thread(round).join();
    const Holdings after;
    const bool has_grown = after.heap_blocks > expected.heap_blocks;
    if (!has_grown || rounds_left > 0) expected.heap_blocks = after.heap_blocks;
    EXPECT_EQ(after, expected);
    if (!has_grown) return;
  }
}

// The library keeps each different argument of a started program for good, and one is the port. So
// the rounds share a port, which a socket that never listens keeps from other processes.
uint16_t reserved_port() {
  static const uint16_t port = [] {
    const int holder = socket(AF_INET, SOCK_STREAM, 0), on = 1;
    sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    EXPECT_EQ(bind(holder, reinterpret_cast<sockaddr*>(&address), length), 0);
    setsockopt(holder, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    getsockname(holder, reinterpret_cast<sockaddr*>(&address), &length);
    return ntohs(address.sin_port);
  }();
  return port;
}

// Open, a table of several buffers both ways or calls back, close. Empty when all was right.
std::optional<Error> walk(Site& site, Partner partner, bool with_call_back) {
  if (partner == kRegistered) site.register_server(1);
  if (partner == kExclusive) site.register_server();
  Error error;
  const ZOP_HANDLE connection = site.open(partner, "", &error);
  if (connection == 0) return error;

  ZOP_RC rc = partner == kExclusive ? set_exclusive(connection) : ZOP_OK;
  if (rc == ZOP_OK && with_call_back) {
    const Sum sum = add(connection, 2, 20, u"Z_ADD_TWICE");
    rc = sum.rc;
    EXPECT_TRUE(rc != ZOP_OK || sum.value == 42);
  } else if (rc == ZOP_OK) {
    Lines lines = random_lines(200);
    rc = mirror(connection, &lines);
    EXPECT_TRUE(rc != ZOP_OK || lines == mirrored(random_lines(200)));
  }
  if (rc == ZOP_OK) {
    ZopCloseU(connection);
    return std::nullopt;
  }
  EXPECT_TRUE(rc == ZOP_SYS_EXCEPTION || rc == ZOP_CLOSED || rc == ZOP_FAILURE) << rc;
  return last_error();
}

struct RemoteFaults : Test {};
struct FaultsOfEveryPartner : Test, testing::WithParamInterface<Partner> {};
INSTANTIATE_TEST_SUITE_P(RemoteFaults, FaultsOfEveryPartner, all_partners());

// ---- Lost connections --------------------------------------------------------------------------
// False when the walk is over before that message.
bool walk_with_cut(Partner partner, bool with_call_back, int message) {
  SCOPED_TRACE("cut at message " + std::to_string(message));
  Site site({.port = reserved_port()});
  const ZOP_HANDLE bystander = site.open(kApplicationServer);
  const int cut_at = site.gateway().messages() + message;
  site.gateway().misbehave({.cut_at = cut_at});

  const std::optional<Error> error = walk(site, partner, with_call_back);
  EXPECT_TRUE(error || site.gateway().await_connections(1));
  const bool was_cut = site.gateway().messages() >= cut_at;
  EXPECT_TRUE(!error || (was_cut && error->group != 0 && !error->message.empty()));

  site.gateway().misbehave({});
  EXPECT_EQ(add(bystander, 2, 3), (Sum{ZOP_OK, 5}));
  ZopCloseU(bystander);
  return was_cut;
}

void cut_at_every_message(Partner partner, bool with_call_back) {
  expect_no_loss([&] {
    int message = 1;
    while (walk_with_cut(partner, with_call_back, message)) ++message;
    EXPECT_GT(message, 10);
  });
}

TEST_P(FaultsOfEveryPartner, ACallIsCutAtEveryMessage) { cut_at_every_message(GetParam(), false); }

struct FaultsOfEveryProgram : FaultsOfEveryPartner {};
INSTANTIATE_TEST_SUITE_P(RemoteFaults, FaultsOfEveryProgram, programs());

TEST_P(FaultsOfEveryProgram, CallsBackAreCutAtEveryMessage) {
  cut_at_every_message(GetParam(), true);
}

// ---- Awkward, but right ------------------------------------------------------------------------
TEST_P(FaultsOfEveryPartner, SingleBytesPausesAndPingsChangeNothing) {
  for (const Misbehaviour& misbehaviour :
       {Misbehaviour{.single_bytes = true}, Misbehaviour{.pause = 15ms},
        Misbehaviour{.pings = true}, Misbehaviour{.version = 4, .pause = 2ms, .pings = true}}) {
    Site site({.misbehaviour = misbehaviour});
    const std::optional<Error> error = walk(site, GetParam(), false);
    EXPECT_FALSE(error) << error->message;
  }
}

// Each poll ends in the middle of a header or a body, and the next goes on there.
TEST_P(FaultsOfEveryPartner, AnAnswerInPiecesIsAwaitedByPolling) {
  Site site;
  const ZOP_HANDLE connection = site.connect(GetParam());
  site.gateway().misbehave({.pause = 30ms, .pings = true});
  int32_t value = 21;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, value),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, value), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, value), ZOP_PARAM_END};
  EXPECT_EQ(
      ZopCallReceiveTimedU(connection, u"Z_ADD", importing, exporting, nullptr, nullptr, 60'000),
      ZOP_OK);
  EXPECT_EQ(value, 42);
}

// ---- Refusals and lies -------------------------------------------------------------------------
TEST_F(RemoteFaults, RefusalsCostNothing) {
  expect_no_loss([] {
    for (const auto& [code, group] : {std::pair{stand_in::kNotRegistered, ZOP_ERROR_BUSY},
                                      {633u, ZOP_ERROR_BUSY},
                                      {676u, ZOP_ERROR_COMMUNICATION}}) {
      Site site({.misbehaviour = {.refusal = code}});
      for (int attempt = 0; attempt < 40; ++attempt) {  // together more than the table holds
        Error error;
        ASSERT_EQ(site.open(kApplicationServer, "", &error), 0u);
        ASSERT_EQ(error.group, group) << error.message;
        ASSERT_TRUE(error.says("connect refused")) << error.message;
        ASSERT_EQ(accept(site.registration()), 0u);
        ASSERT_TRUE(last_error().says("TPNAME=ORDERS"));
      }
    }
  });
}

TEST_F(RemoteFaults, AGatewayThatIsNotThereIsNamed) {
  expect_no_loss([] {
    Site site;
    site.shut_down();
    Error error;
    EXPECT_EQ(site.open(kApplicationServer, "", &error), 0u);
    EXPECT_EQ(error.group, ZOP_ERROR_COMMUNICATION);
    EXPECT_TRUE(error.says("GWHOST=127.0.0.1, GWSERV=" + site.port)) << error.message;
  });
}

using Lie = void (*)(Bytes& message);
constexpr std::size_t kHeader = 80;

void set(Bytes& message, std::size_t place, std::size_t number) {
  stand_in::set_number(message, place, 4, number);
}

// None withholds bytes that the partner goes on waiting for: the library waits without limit.
constexpr Lie kLies[] = {
    [](Bytes& m) { set(m, stand_in::kAtReceivedLength, m.size() + 1000); },
    [](Bytes& m) { set(m, stand_in::kAtReceivedLength, 0xFFFFFFFF); },
    [](Bytes& m) { m.resize(m.size() + 40'000, 0xFF); },
    [](Bytes& m) { m.resize(kHeader / 2); },
    [](Bytes& m) { m[0] = 4; },
    [](Bytes& m) { m[0] = 9; },
    [](Bytes& m) { set(m, stand_in::kAtReturnCode, 22); },
    [](Bytes& m) { set(m, stand_in::kAtReturnCode, stand_in::kCancelRequest); },
    [](Bytes& m) {
      set(m, stand_in::kAtReturnCode, stand_in::kRefused);
      m[stand_in::kAtFlags] = stand_in::kWithErrorInformation;
      m.resize(kHeader + 600, '*');
    },
};

// False when the walk has fewer answers.
bool walk_with_lie(Partner partner, Lie lie, int answer) {
  std::atomic<int> answers = 0;
  const auto tamper = [&](Bytes& message) {
    if (message.size() >= kHeader && ++answers == answer) lie(message);
  };
  Site site({.port = reserved_port(), .misbehaviour = {.tamper = tamper}});
  const std::optional<Error> error = walk(site, partner, false);
  EXPECT_TRUE(!error || (error->group != 0 && !error->message.empty()));
  return answers >= answer;
}

struct LyingGateway : Test, testing::WithParamInterface<std::size_t> {};
INSTANTIATE_TEST_SUITE_P(RemoteFaults, LyingGateway,
                         testing::Range<std::size_t>(0, std::size(kLies)));

TEST_P(LyingGateway, LiesInEveryAnswerInTurn) {
  expect_no_loss([] {
    for (const Partner partner : {kApplicationServer, kRegistered, kExclusive, kStarted}) {
      for (int answer = 1;; ++answer) {
        SCOPED_TRACE(name_of(partner) + ", answer " + std::to_string(answer));
        if (!walk_with_lie(partner, kLies[GetParam()], answer)) break;
      }
    }
  });
}

TEST_F(RemoteFaults, AnIdThatIsHandedOutAgainLeavesItsOwnerAlone) {
  expect_no_loss([] {
    Site site({.misbehaviour = {.repeats_ids = true}});
    const ZOP_HANDLE owner = site.open(kApplicationServer);
    Error error;
    EXPECT_EQ(site.open(kApplicationServer, "", &error), 0u);
    EXPECT_TRUE(error.says("duplicate conversation id")) << error.message;
    EXPECT_EQ(add(owner, 2, 3), (Sum{ZOP_OK, 5}));
    ZopCloseU(owner);
  });
}

TEST_F(RemoteFaults, ClosingAnEndedConnectionLeavesTheNextOwnerOfItsIdAlone) {
  Site site({.misbehaviour = {.repeats_ids = true}});
  const ZOP_HANDLE ended = site.connect(kRegistered);
  ASSERT_EQ(add(ended, 1, 2), (Sum{ZOP_OK, 3}));
  const ZOP_HANDLE next = site.open(kApplicationServer);
  ZopCloseU(ended);
  EXPECT_EQ(add(next, 2, 3), (Sum{ZOP_OK, 5}));
}

TEST_F(RemoteFaults, ARegisteredProgramOutlivesCallersThatItMustRefuse) {
  constexpr std::size_t kAtProtection = 10;
  constexpr Lie kBadCallers[] = {
      [](Bytes& m) { m[kAtProtection] = 0x20; },
      [](Bytes& m) { m[stand_in::kAtId] = 'C'; },  // the id of its caller in this process
  };
  Site site;
  site.register_server();
  for (const Lie lie : kBadCallers) {
    site.gateway().misbehave({.tamper = [=](Bytes& message) {
      if (message[stand_in::kAtCode] == stand_in::kPassConversation) lie(message);
    }});
    EXPECT_NE(add(site.open(kRegistered), 1, 2).rc, ZOP_OK);
    site.gateway().misbehave({});
    EXPECT_EQ(add(site.open(kRegistered), 2, 3), (Sum{ZOP_OK, 5}));
  }
}

// ---- Crowds ------------------------------------------------------------------------------------
struct RoomForAThousand {
  RoomForAThousand() { setenv("CPIC_MAX_CONV", "1000", 1); }  // before the library starts
};
struct RemoteCrowd : RoomForAThousand, Test {};

TEST_F(RemoteCrowd, AThousandClientsShareAGateway) {
  rlimit descriptors;
  getrlimit(RLIMIT_NOFILE, &descriptors);
  if (descriptors.rlim_max < 2100) GTEST_SKIP() << "too few descriptors";
  descriptors.rlim_cur = descriptors.rlim_max;
  setrlimit(RLIMIT_NOFILE, &descriptors);

  Site site;
  std::vector<ZOP_HANDLE> clients(1000);
  for (ZOP_HANDLE& client : clients)
    ASSERT_NE(client = site.open(kApplicationServer, "LCHECK=0"), 0u);
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(add(clients[i], i, 1), (Sum{ZOP_OK, i + 1}));
  Error error;
  EXPECT_EQ(site.open(kApplicationServer, "", &error), 0u);
  EXPECT_TRUE(error.says("max no of 1000 conversations")) << error.message;

  // Each close waits a moment for the gateway's last words.
  std::vector<std::jthread> closers;
  for (int first = 0; first < 1000; first += 50) {
    closers.emplace_back([&, first] { std::for_each_n(&clients[first], 50, ZopCloseU); });
  }
  closers.clear();
  EXPECT_TRUE(site.gateway().await_connections(0));
  EXPECT_EQ(cpic::conversations_in_use(), 0);
}

// Each in a new thread, which has no converters yet.
TEST_F(RemoteFaults, AnOpenThatWasShortOfMemoryFailsOrWorks) {
  Site site;
  const std::u16string text =
      wide("TYPE=E TPHOST=localhost TPNAME=orders GWHOST=127.0.0.1 GWSERV=" + site.port);
  bool was_short = true;
  for (u64 n = 1; was_short && !HasFailure(); ++n) {
    std::jthread([&] {
      ZOP_HANDLE connection;
      {
        ZOP_ERROR_INFO_EX error;
        const FailingAllocation failure(n);
        connection = ZopOpenExU(text.c_str(), &error);
        was_short = failure.happened();
      }
      EXPECT_TRUE(was_short || connection != 0);
      if (connection == 0) return;
      EXPECT_EQ(
          ZopCallReceiveTimedU(connection, u"Z_ADD", nullptr, nullptr, nullptr, nullptr, 20000),
          ZOP_OK)
          << "allocation " << n;
      ZopCloseU(connection);
    });
  }
}

// A program that is told of its own fault or of a refused logon would correct what is right.
TEST_F(RemoteFaults, AFirstOpenIsNeverShortOfMemoryInOtherWords) {
  Site site;
  const std::string logon = "TYPE=3 ASHOST=appsrv SYSNR=00 CLIENT=001 USER=TESTER PASSWD=SECRET";
  const std::u16string text = wide(logon + " LANG=E GWHOST=127.0.0.1 GWSERV=" + site.port);
  const auto open = [&text] {
    ZOP_ERROR_INFO_EX error = {};
    const ZOP_HANDLE connection = ZopOpenExU(text.c_str(), &error);
    if (connection != 0) ZopCloseU(connection);
    return connection != 0 ? 0 : error.group;
  };
  EXPECT_TRUE(survives_failing_allocations(
      open, 0, {ZOP_ERROR_RESOURCE, ZOP_ERROR_COMMUNICATION, ZOP_ERROR_BUSY}));
}

TEST_F(RemoteFaults, EightThreadsHaveConnectionsOfTheirOwn) {
  expect_no_loss([] {
    Site site;
    for (int i = 0; i < 3; ++i) site.register_server();
    const auto work = [&](int number) {
      for (int round = 0; round < 15; ++round) {
        const ZOP_HANDLE system = site.open(kApplicationServer, round % 2 ? "PCS=1" : "PCS=2");
        const ZOP_HANDLE program = site.open(kRegistered);
        Lines lines = random_lines(20 * number);
        EXPECT_EQ(mirror(program, &lines), ZOP_OK) << last_error().message;
        EXPECT_TRUE(lines == mirrored(random_lines(20 * number)));
        EXPECT_EQ(add(system, number, round), (Sum{ZOP_OK, number + round}));
        ZopCloseU(program);
        ZopCloseU(system);
      }
    };
    std::vector<std::jthread> clients;
    for (int number = 0; number < 8; ++number) clients.emplace_back(work, number);
  });
}

}  // namespace remote_faults_test
}  // namespace remote
