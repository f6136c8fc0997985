// What a program may do with a connection depends on the calls that are under way. Here it tries
// everything at every time, and the calls go on as if it had not.
#include <atomic>
#include <future>

#include "remote_calls.h"

namespace remote {
namespace calls_in_any_order_test {

using namespace std::chrono_literals;
using enum Partner;

const VEM_UC* const kTid = u"0A0A0A0A000100000000ABCD";

struct Use {
  const char* name;
  std::function<ZOP_RC(ZOP_HANDLE)> run;
};

ZOP_RC call(ZOP_HANDLE connection, const VEM_UC* function = u"Z_PING") {
  VEM_UC* exception;
  return ZopCallReceiveU(connection, function, nullptr, nullptr, nullptr, &exception);
}

const std::vector<Use> kCalls = {
    {"ZopCallReceiveU", [](ZOP_HANDLE h) { return call(h); }},
    {"ZopCallU", [](ZOP_HANDLE h) { return ZopCallU(h, u"Z_PING", nullptr, nullptr); }},
    {"ZopIndirectCallExU",
     [](ZOP_HANDLE h) { return ZopIndirectCallExU(h, u"Z_PING", nullptr, nullptr, kTid); }},
    {"ZopConfirmTransIDU", [](ZOP_HANDLE h) { return ZopConfirmTransIDU(h, kTid); }},
    {"ZopCleanupContextU", [](ZOP_HANDLE h) { return ZopCleanupContextU(h); }},
};
const std::vector<Use> kReceives = {
    {"ZopReceiveU", [](ZOP_HANDLE h) { return ZopReceiveU(h, nullptr, nullptr, nullptr); }},
};
const std::vector<Use> kTakes = {
    {"ZopDispatchU", ZopDispatchU},
    {"ZopGetNameU",
     [](ZOP_HANDLE h) {
       VEM_UC name[ZOP_NAME_UNITS];
       return ZopGetNameU(h, name);
     }},
    {"ZopGetLongNameExU",
     [](ZOP_HANDLE h) {
       VEM_UC name[100];
       return ZopGetLongNameExU(h, name, 100);
     }},
};
const std::vector<Use> kListens = {
    {"ZopListenU", ZopListenU},
    {"ZopWaitForRequestU", [](ZOP_HANDLE h) { return ZopWaitForRequestU(h, ZOP_WAIT_FOREVER); }},
};
const std::vector<Use> kAnswers = {
    {"ZopSendDataU", [](ZOP_HANDLE h) { return ZopSendDataU(h, nullptr, nullptr); }},
    {"ZopRaiseU", [](ZOP_HANDLE h) { return ZopRaiseU(h, u"NO"); }},
};

// Each of them answers that, with a reason of its own.
void expect(ZOP_RC rc, std::initializer_list<const std::vector<Use>*> groups, ZOP_HANDLE handle) {
  for (const std::vector<Use>* group : groups) {
    for (const Use& use : *group) {
      EXPECT_EQ(use.run(handle), rc) << use.name;
      if (rc == ZOP_FAILURE) {
        const std::string reason = last_error().message;
        EXPECT_TRUE(reason.find("must") != reason.npos || reason.starts_with("No call"))
            << use.name << ": " << reason;
      }
    }
  }
}

class AnyOrder : public Test, public testing::WithParamInterface<Partner> {
 protected:
  AnyOrder() {
    ZopInstallFunctionU(
        u"Z_PING", [](ZOP_HANDLE server) { return ZopSendDataU(server, nullptr, nullptr); },
        nullptr);
  }
  ZOP_HANDLE connect() { return site.connect(GetParam(), "PCS=2"); }

  Site site;
};
INSTANTIATE_TEST_SUITE_P(, AnyOrder, programs());

TEST_P(AnyOrder, AClientReceivesTheReplyOfItsOwnCall) {
  const ZOP_HANDLE connection = connect();
  expect(ZOP_FAILURE, {&kReceives, &kTakes, &kAnswers}, connection);
  expect(ZOP_RETRY, {&kListens}, connection);

  int32_t a = 1, b = 2, sum = 0;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
  VEM_UC* exception;
  ASSERT_EQ(ZopCallU(connection, u"Z_ADD", importing, nullptr), ZOP_OK);
  expect(ZOP_FAILURE, {&kCalls, &kAnswers}, connection);
  while (ZopListenU(connection) == ZOP_RETRY) std::this_thread::sleep_for(1ms);
  expect(ZOP_FAILURE, {&kCalls, &kTakes, &kAnswers}, connection);
  EXPECT_EQ(ZopReceiveU(connection, exporting, nullptr, &exception), ZOP_OK);
  EXPECT_EQ(sum, 3);
  if (GetParam() == kRegistered) return;  // has ended the conversation

  expect(ZOP_FAILURE, {&kReceives, &kTakes, &kAnswers}, connection);
  EXPECT_EQ(add(connection, INT32_MAX, 1).rc, ZOP_EXCEPTION);
  expect(ZOP_FAILURE, {&kReceives, &kTakes}, connection);
  EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
}

TEST_P(AnyOrder, AFunctionAnswersItsOwnCall) {
  const auto probe = [](ZOP_HANDLE server) {
    expect(ZOP_RETRY, {&kListens}, server);
    expect(ZOP_FAILURE, {&kReceives, &kTakes}, server);
    int32_t a = 0, b = 0;
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                       ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
    EXPECT_EQ(ZopGetDataU(server, importing, nullptr), ZOP_OK);
    expect(ZOP_RETRY, {&kListens}, server);
    expect(ZOP_FAILURE, {&kReceives, &kTakes}, server);
    Sum sum = add(server, a, b);  // at the caller
    EXPECT_EQ(sum, (Sum{ZOP_OK, a + b}));
    expect(ZOP_RETRY, {&kListens}, server);
    expect(ZOP_FAILURE, {&kReceives, &kTakes}, server);
    const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum.value), ZOP_PARAM_END};
    EXPECT_EQ(ZopSendDataU(server, exporting, nullptr), ZOP_OK);
    expect(ZOP_FAILURE, {&kCalls, &kReceives, &kAnswers}, server);
    return ZOP_RC{ZOP_OK};
  };
  ZopInstallFunctionU(u"Z_PROBE", probe, nullptr);
  const ZOP_HANDLE connection = connect();
  EXPECT_EQ(add(connection, 2, 3, u"Z_PROBE"), (Sum{ZOP_OK, 5}));
  if (GetParam() != kRegistered) {
    EXPECT_EQ(add(connection, 4, 5), (Sum{ZOP_OK, 9}));
  }
}

TEST_P(AnyOrder, AFunctionThatCallsBackFirstLosesTheValuesOfItsCall) {
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        EXPECT_EQ(add(server, 1, 2), (Sum{ZOP_OK, 3}));
        int32_t a = 0, sum = 42;
        const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a), ZOP_PARAM_END};
        const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
        EXPECT_EQ(ZopGetDataU(server, importing, nullptr), ZOP_FAILURE);
        EXPECT_EQ(last_error().message, "No call has values that are still to be received");
        return ZopSendDataU(server, exporting, nullptr);
      },
      nullptr);
  EXPECT_EQ(add(connect(), 20, 30, u"Z_BACK"), (Sum{ZOP_OK, 42}));

  // Nor has the caller's function read what this side gives up.
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        EXPECT_EQ(call(server), ZOP_OK) << last_error().message;
        return ZopSendDataU(server, nullptr, nullptr);
      },
      nullptr);
  const ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
  ItAppLineU(table);
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                        ZOP_TABLE_END};
  VEM_UC* exception;
  EXPECT_EQ(ZopCallReceiveU(connect(), u"Z_BACK", nullptr, nullptr, tables, &exception), ZOP_OK)
      << last_error().message;
  ItDeleteU(table);
}

TEST_P(AnyOrder, ALogonHandlerLeavesTheValuesToTheFunction) {
  ZopInstallFunctionU(
      u"Z_ADD",
      [](ZOP_HANDLE server) {
        ZopInstallExternalLogonHandlerU(server, [](ZOP_HANDLE judged, const ZOP_AUTHORITY*,
                                                   VEM_UC*) {
          EXPECT_EQ(call(judged), ZOP_FAILURE);
          EXPECT_EQ(last_error().message, "The call that is being judged must be allowed first");
          return 0;
        });
        return serve_add(server);
      },
      nullptr);
  const ZOP_HANDLE connection = connect();
  EXPECT_EQ(add(connection, 1, 2), (Sum{ZOP_OK, 3}));
  if (GetParam() != kRegistered) {
    EXPECT_EQ(add(connection, 4, 5), (Sum{ZOP_OK, 9}));
  }
}

// Nobody would hear the call, and the next one of the unit must not pass for its reply.
TEST_P(AnyOrder, AFunctionInAUnitCannotCallBackButAnswers) {
  ZopInstallFunctionU(
      u"Z_IN_UNIT",
      [](ZOP_HANDLE unit) {
        expect(ZOP_FAILURE, {&kReceives, &kTakes}, unit);
        for (int i = 0; i < 2; ++i) {  // before and behind the data
          EXPECT_EQ(call(unit), ZOP_FAILURE);
          EXPECT_EQ(last_error().message, "The caller awaits no answer, and would not hear a call");
          if (i == 0) {
            EXPECT_EQ(ZopGetDataU(unit, nullptr, nullptr), ZOP_OK);
          }
        }
        return ZopSendDataU(unit, nullptr, nullptr);
      },
      nullptr);
  const ZOP_HANDLE connection = connect();
  EXPECT_EQ(ZopIndirectCallExU(connection, u"Z_IN_UNIT", nullptr, nullptr, kTid), ZOP_OK)
      << last_error().message;
  EXPECT_EQ(ZopConfirmTransIDU(connection, kTid), ZOP_OK) << last_error().message;
}

// What it leaves unread must not pass for the unit's next call, nor end the unit.
TEST_P(AnyOrder, AFunctionInAUnitMayAnswerWithoutItsData) {
  ZopInstallFunctionU(
      u"Z_IGNORES", [](ZOP_HANDLE unit) { return ZopSendDataU(unit, nullptr, nullptr); }, nullptr);
  ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
  append(table, random_lines(1000));
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                        ZOP_TABLE_END};
  EXPECT_EQ(ZopIndirectCallExU(connect(), u"Z_IGNORES", nullptr, tables, kTid), ZOP_OK)
      << last_error().message;
  ItDeleteU(table);
}

TEST_P(AnyOrder, AClientThatServesACallBackAnswersIt) {
  static int served;
  const auto probe = [](ZOP_HANDLE client) {
    ++served;
    expect(ZOP_RETRY, {&kListens}, client);
    expect(ZOP_FAILURE, {&kReceives, &kTakes}, client);
    int32_t a = 0, sum = 41;
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a), ZOP_PARAM_END};
    const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
    EXPECT_EQ(ZopGetDataU(client, importing, nullptr), ZOP_OK);
    expect(ZOP_RETRY, {&kListens}, client);
    expect(ZOP_FAILURE, {&kReceives, &kTakes}, client);
    EXPECT_EQ(call(client), ZOP_OK);
    // A unit begins with a mark, which the partner meets where it awaits the answer.
    EXPECT_EQ(ZopIndirectCallExU(client, u"Z_PING", nullptr, nullptr, kTid), ZOP_OK)
        << last_error().message;
    EXPECT_EQ(ZopConfirmTransIDU(client, kTid), ZOP_OK) << last_error().message;
    return ZopSendDataU(client, exporting, nullptr);
  };
  ZopInstallFunctionU(u"Z_PROBE", probe, nullptr);
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        EXPECT_EQ(ZopGetDataU(server, nullptr, nullptr), ZOP_OK);
        EXPECT_EQ(add(server, 1, 2, u"Z_PROBE"), (Sum{ZOP_OK, 41}));
        return ZopSendDataU(server, nullptr, nullptr);
      },
      nullptr);
  EXPECT_EQ(call(connect(), u"Z_BACK"), ZOP_OK) << last_error().message;
  EXPECT_EQ(served, 1);
}

// ---- Calls that are left without an answer ------------------------------------------------------
ZOP_RC forget_to_answer(ZOP_HANDLE server) { return ZopGetDataU(server, nullptr, nullptr); }

TEST_P(AnyOrder, ACallerHearsWhichFunctionHasNotAnswered) {
  ZopInstallFunctionU(u"Z_FORGETFUL", forget_to_answer, nullptr);
  const std::string expected = "Function Z_FORGETFUL has returned without an answer";
  EXPECT_EQ(call(connect(), u"Z_FORGETFUL"), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(last_error().message, expected);
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION, [](ZOP_HANDLE) { return ZOP_RC{ZOP_OK}; }, nullptr);
  EXPECT_EQ(call(connect(), u"Z_ANY"), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(last_error().message, "Function Z_ANY has returned without an answer");

  // In a call back it is the server that hears it, and both functions fail.
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        ZopGetDataU(server, nullptr, nullptr);
        EXPECT_EQ(call(server, u"Z_FORGETFUL"), ZOP_SYS_EXCEPTION);
        EXPECT_EQ(last_error().message, "Function Z_FORGETFUL has returned without an answer");
        return ZOP_RC{ZOP_FAILURE};
      },
      nullptr);
  EXPECT_EQ(call(connect(), u"Z_BACK"), ZOP_FAILURE);
  EXPECT_EQ(last_error().message, expected);
}

// The call that it has begun must not pass for the one that it serves, nor one that it has served
// meanwhile for itself.
TEST_P(AnyOrder, AFunctionThatHasCalledOthersOwesItsOwnAnswer) {
  ZopInstallFunctionU(
      u"Z_BEGINS_A_CALL",
      [](ZOP_HANDLE client) {
        forget_to_answer(client);
        return ZopCallU(client, u"Z_PING", nullptr, nullptr);
      },
      nullptr);
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        forget_to_answer(server);
        return call(server, u"Z_BEGINS_A_CALL");
      },
      nullptr);
  EXPECT_EQ(call(connect(), u"Z_BACK"), ZOP_FAILURE);
  EXPECT_EQ(last_error().message, "Function Z_BEGINS_A_CALL has returned without an answer");

  ZopInstallFunctionU(
      u"Z_CALLS",
      [](ZOP_HANDLE client) {
        forget_to_answer(client);
        EXPECT_EQ(call(client), ZOP_OK);
        return ZopSendDataU(client, nullptr, nullptr);
      },
      nullptr);
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        forget_to_answer(server);
        return call(server, u"Z_CALLS");
      },
      nullptr);
  EXPECT_EQ(call(connect(), u"Z_BACK"), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(last_error().message, "Function Z_BACK has returned without an answer");
}

TEST_P(AnyOrder, ACallWhoseReplyAFunctionHasTakenWaitsNoLonger) {
  if (GetParam() == kRegistered) return;  // has ended the conversation
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        forget_to_answer(server);
        EXPECT_EQ(call(server, u"Z_TAKES"), ZOP_OK);
        return ZopSendDataU(server, nullptr, nullptr);
      },
      nullptr);
  const ZOP_HANDLE connection = connect();
  const ZOP_ONCALL takers[] = {[](ZOP_HANDLE client) {
                                 EXPECT_EQ(ZopSendDataU(client, nullptr, nullptr), ZOP_OK);
                                 return ZopReceiveU(client, nullptr, nullptr, nullptr);
                               },
                               [](ZOP_HANDLE client) {
                                 EXPECT_EQ(ZopSendDataU(client, nullptr, nullptr), ZOP_OK);
                                 EXPECT_EQ(ZopCancelU(client, ZOP_CANCEL_HARD), ZOP_CANCELED);
                                 return ZOP_RC{ZOP_OK};
                               }};
  for (const ZOP_ONCALL taker : takers) {
    ZopInstallFunctionU(u"Z_TAKES", taker, nullptr);
    EXPECT_EQ(call(connection, u"Z_BACK"), ZOP_FAILURE);
    EXPECT_EQ(last_error().message, "No call awaits a reply");
    EXPECT_EQ(add(connection, 1, 2), (Sum{ZOP_OK, 3}));
  }
}

// It installs what is missing, or leaves the name to whoever asks next.
TEST_P(AnyOrder, AFunctionForAnyNameMayInstallTheOneThatIsMissing) {
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION,
      [](ZOP_HANDLE) { return ZopInstallFunctionU(u"Z_NEW", serve_add, nullptr); }, nullptr);
  EXPECT_EQ(add(connect(), 1, 2, u"Z_NEW"), (Sum{ZOP_OK, 3}));
}

TEST_P(AnyOrder, AClientThatGivesACallBackUpRefusesIt) {
  static Error heard;
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        EXPECT_EQ(call(server, u"Z_UNKNOWN"), ZOP_SYS_EXCEPTION);
        heard = last_error();
        return ZOP_RC{ZOP_FAILURE};
      },
      nullptr);
  for (const bool has_asked : {false, true}) {
    const ZOP_HANDLE connection = connect();
    EXPECT_EQ(call(connection, u"Z_BACK"), ZOP_CALL);
    VEM_UC name[ZOP_NAME_UNITS];
    if (has_asked) {
      EXPECT_EQ(ZopGetNameU(connection, name), ZOP_OK);
    }
    EXPECT_EQ(ZopCancelU(connection, ZOP_CANCEL_HARD), ZOP_CLOSED);
    EXPECT_NE(call(connection), ZOP_OK);
    site.last_server().await_end();
    EXPECT_EQ(heard.message, "Function Z_UNKNOWN is not available");
  }
}

// Its answer would else be taken for that of the call back.
TEST_P(AnyOrder, AServerThatGivesACallBackUpRefusesIt) {
  ZopInstallFunctionU(
      u"Z_CALLS_ON",
      [](ZOP_HANDLE client) {
        EXPECT_EQ(call(client, u"Z_UNKNOWN"), ZOP_SYS_EXCEPTION);
        EXPECT_EQ(last_error().message, "Function Z_UNKNOWN is not available");
        return ZOP_RC{ZOP_FAILURE};
      },
      nullptr);
  static bool has_asked;
  ZopInstallFunctionU(
      u"Z_BACK",
      [](ZOP_HANDLE server) {
        EXPECT_EQ(call(server, u"Z_CALLS_ON"), ZOP_CALL);
        VEM_UC name[ZOP_NAME_UNITS];
        if (has_asked) {
          EXPECT_EQ(ZopGetNameU(server, name), ZOP_OK);
        }
        EXPECT_EQ(ZopCancelU(server, ZOP_CANCEL_HARD), ZOP_CLOSED);
        return ZopSendDataU(server, nullptr, nullptr);
      },
      nullptr);
  for (const bool asks : {false, true}) {
    has_asked = asks;
    EXPECT_EQ(call(connect(), u"Z_BACK"), ZOP_FAILURE);
  }
}

// A caller that gives up, and calls again, reaches the function that still awaits a reply from it.
TEST_P(AnyOrder, AnAnswerIsNeverThatOfACallWhichNobodyHasHeeded) {
  if (GetParam() == kRegistered) return;  // has ended the conversation
  static std::promise<void> calls_back;
  calls_back = {};
  ZopInstallFunctionU(
      u"Z_LONG",
      [](ZOP_HANDLE server) {
        EXPECT_EQ(ZopGetDataU(server, nullptr, nullptr), ZOP_OK);
        calls_back.set_value();
        EXPECT_EQ(call(server), ZOP_CALL);
        expect(ZOP_FAILURE, {&kCalls, &kReceives, &kAnswers}, server);
        return ZOP_RC{ZOP_FAILURE};
      },
      nullptr);
  const ZOP_HANDLE connection = connect();
  ASSERT_EQ(ZopCallU(connection, u"Z_LONG", nullptr, nullptr), ZOP_OK);
  ZopListenU(connection);
  calls_back.get_future().wait();
  EXPECT_EQ(ZopCancelU(connection, ZOP_CANCEL_HARD), ZOP_CANCELED);
  EXPECT_NE(call(connection, u"Z_UNKNOWN"), ZOP_OK);
}

// The first part of it has left, and the server waits for the rest.
TEST_P(AnyOrder, ALargeCallThatIsBegunDoesNotHoldItsServerUp) {
  const ZOP_HANDLE connection = connect();
  Lines lines = random_lines(1000);
  ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
  append(table, lines);
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                        ZOP_TABLE_END};
  static std::promise<void> served;
  served = {};
  ZopInstallFunctionU(
      u"Z_LARGE",
      [](ZOP_HANDLE server) {
        const ZOP_RC rc = serve_mirror(server);
        served.set_value();
        return rc;
      },
      nullptr);
  ASSERT_EQ(ZopCallU(connection, u"Z_LARGE", nullptr, tables), ZOP_OK);
  EXPECT_EQ(served.get_future().wait_for(10s), std::future_status::ready);
  EXPECT_EQ(ZopReceiveU(connection, nullptr, tables, nullptr), ZOP_OK);
  EXPECT_EQ(lines_of(table), mirrored(lines));
  ItDeleteU(table);
}

struct LateAnswer : Test {
  Site site;
};

TEST_F(LateAnswer, MayComeFromAnotherThread) {
  static std::atomic<ZOP_HANDLE> waiting;
  ZopInstallFunctionU(
      u"Z_LATER",
      [](ZOP_HANDLE server) {
        const ZOP_RC rc = ZopGetDataU(server, nullptr, nullptr);
        waiting = server;
        return rc;
      },
      nullptr);
  const ZOP_HANDLE server = accept(site.registration());
  std::jthread loop([server] {
    EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
    for (int i = 0; i < 50; ++i) {
      EXPECT_EQ(ZopListenU(server), ZOP_RETRY);
      std::this_thread::sleep_for(1ms);
    }
    EXPECT_EQ(std::async(std::launch::async, [=] { return ZopSendDataU(server, nullptr, nullptr); })
                  .get(),
              ZOP_OK);
    EXPECT_EQ(ZopDispatchU(server), ZOP_OK);  // the next caller's
    ZopListenU(server);
  });
  EXPECT_EQ(call(site.open(kRegistered), u"Z_LATER"), ZOP_OK);
  EXPECT_EQ(add(site.open(kRegistered), 1, 2), (Sum{ZOP_OK, 3}));
}

// It counts once it has been written, and until then the first thread leaves the connection alone.
TEST_F(LateAnswer, MayBeWrittenWhileTheFirstThreadListens) {
  static std::atomic<ZOP_HANDLE> waiting;
  ZopUninstallFunctionU(u"Z_MIRROR");
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION,
      [](ZOP_HANDLE server) {
        waiting = server;
        return ZOP_RC{ZOP_OK};
      },
      nullptr);
  const ZOP_HANDLE server = accept(site.registration());
  constexpr int kRounds = 20;
  std::jthread helper([](const std::stop_token& stop) {
    for (int i = 0; i < kRounds; ++i) {
      while (waiting == 0 && !stop.stop_requested()) std::this_thread::yield();
      if (waiting == 0) return;
      const ZOP_HANDLE connection = waiting.exchange(0);
      std::this_thread::sleep_for(1ms);
      VEM_UC name[ZOP_NAME_UNITS];
      EXPECT_EQ(ZopGetNameU(connection, name), ZOP_OK);
      EXPECT_EQ(serve_mirror(connection), ZOP_OK);
    }
  });
  std::jthread loop([server] {
    for (int i = 0; i < kRounds; ++i) {
      ZOP_RC rc;
      while ((rc = ZopListenU(server)) == ZOP_RETRY) continue;
      EXPECT_EQ(rc, ZOP_OK);
      EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
    }
    while (ZopListenU(server) == ZOP_RETRY) std::this_thread::sleep_for(1ms);
  });
  for (int i = 0; i < kRounds; ++i) {
    const Lines sent = random_lines(i % 2 == 0 ? 3000 : 3);
    Lines lines = sent;
    EXPECT_EQ(mirror(site.open(kRegistered), &lines), ZOP_OK) << last_error().message;
    EXPECT_EQ(lines, mirrored(sent));
  }
  site.shut_down();
}

// The program gives up waiting for it at that moment. One of the two comes first.
TEST_F(LateAnswer, MayMeetTheEndOfItsConnection) {
  static std::atomic<bool> begins;
  static std::jthread late;
  ZopInstallFunctionU(
      u"Z_LATER",
      [](ZOP_HANDLE server) {
        begins = false;
        late = std::jthread([server] {
          while (!begins) {
          }
          ZopSendDataU(server, nullptr, nullptr);
        });
        return ZOP_RC{ZOP_OK};
      },
      nullptr);
  for (int i = 0; i < 300; ++i) {
    const ZOP_HANDLE server = accept(site.registration());
    std::jthread loop([server] {
      EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
      begins = true;
      ZopCloseU(server);
      late.join();
    });
    const ZOP_HANDLE client = site.open(kRegistered);
    if (call(client, u"Z_LATER") != ZOP_OK) {
      EXPECT_EQ(last_error().message, "Function Z_LATER has returned without an answer");
    }
    ZopCloseU(client);
  }
}

}  // namespace calls_in_any_order_test
}  // namespace remote
