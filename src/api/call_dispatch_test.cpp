#include "api/call_dispatch.h"

#include <thread>

#include "api/test_library.h"
#include "api/test_serving.h"
#include "platform/clocks.h"
#include "platform/failing_allocations.h"
#include "zop/zop.h"

namespace call_dispatch_test {

ZOP_RC twice(ZOP_HANDLE server) {
  i32 number = 0;
  const ZOP_PARAMETER parameters[] = {ZOP_PARAM(u"N", ZOPTYPE_INT, number), ZOP_PARAM_END};
  if (const ZOP_RC rc = ZopGetDataU(server, parameters, nullptr)) return rc;
  number *= 2;
  return ZopSendDataU(server, parameters, nullptr);
}

ZOP_RC raise_own_name(ZOP_HANDLE server) {
  VEM_UC name[ZOP_NAME_UNITS];
  if (const ZOP_RC rc = ZopGetNameU(server, name)) return rc;
  if (const ZOP_RC rc = ZopGetDataU(server, nullptr, nullptr)) return rc;
  return ZopRaiseU(server, name);
}

// One thread plays both sides: what has been sent waits in the transport.
class Dispatch : public LibraryTest {
 protected:
  Dispatch() { ZopInstallFunctionU(u"Z_TWICE", twice, nullptr); }

  void send(const VEM_UC* function) {
    ASSERT_EQ(ZopCallU(client, function, parameters, nullptr), ZOP_OK);
  }
  ZOP_RC receive() { return ZopReceiveU(client, parameters, nullptr, &exception); }
  static std::u16string last_message() {
    ZOP_ERROR_INFO_EX error;
    ZopLastErrorExU(&error);
    return error.message;
  }

  TransportPair pair;
  const ZOP_HANDLE client = pair.open();
  const ZOP_HANDLE server = pair.accept();
  i32 number = 21;
  const ZOP_PARAMETER parameters[2] = {ZOP_PARAM(u"N", ZOPTYPE_INT, number), ZOP_PARAM_END};
  VEM_UC* exception = nullptr;
};

TEST_F(Dispatch, ServesCallsUntilTheCallerHasGone) {
  ZopSetTraceU(server, ZOP_TRACE_ON);
  for (const VEM_UC* function : {u"Z_TWICE", u"ZOP_PING", u"Z_TWICE   "}) {
    EXPECT_EQ(ZopListenU(server), ZOP_RETRY);
    send(function);
    EXPECT_EQ(ZopListenU(server), ZOP_OK);
    EXPECT_EQ(ZopWaitForRequestU(server, 0), ZOP_OK);
    EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
    EXPECT_EQ(receive(), ZOP_OK);
  }
  EXPECT_EQ(number, 84);
  EXPECT_TRUE(contains(trace_file(), "Dispatch call to:Z_TWICE\n"));
  EXPECT_EQ(error_file(), "");
  ZopCloseU(client);
  EXPECT_EQ(ZopDispatchU(server), ZOP_CLOSED);
}

TEST_F(Dispatch, TellsTheCallerOfAnUnknownFunction) {
  send(u"Z_%s_UNKNOWN");
  EXPECT_EQ(ZopDispatchU(server), ZOP_FAILURE);
  EXPECT_EQ(ZopListenU(server), ZOP_INVALID_HANDLE);
  EXPECT_EQ(receive(), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(last_message(), u"Function Z_%s_UNKNOWN is not available");
}

TEST_F(Dispatch, TheFunctionForAllOthersLearnsEachName) {
  ZopInstallFunctionU(ZOP_ANY_FUNCTION, raise_own_name, nullptr);
  ZopInstallFunctionU(u"Z_WITHOUT_HANDLER", nullptr, nullptr);
  for (const VEM_UC* function : {u"Z_ONE", u"Z_WITHOUT_HANDLER", ZOP_ANY_FUNCTION}) {
    send(function);
    EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
    ASSERT_EQ(receive(), ZOP_EXCEPTION);
    EXPECT_EQ(TextView(exception), function);
  }
}

TEST_F(Dispatch, ANameIsNeverCutToThatOfAnotherFunction) {
  const std::u16string name(30, u'Z'), longer = name + u"_DRAFTS";
  ZopInstallFunctionU(name.c_str(), twice, nullptr);
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION,
      [](ZOP_HANDLE handle) {
        VEM_UC whole[100];
        return ZopGetLongNameU(handle, whole, std::size(whole)), ZopRaiseU(handle, whole + 30);
      },
      nullptr);
  send(longer.c_str());
  EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
  ASSERT_EQ(receive(), ZOP_EXCEPTION);
  EXPECT_EQ(TextView(exception), u"_DRAFTS");

  ZopInstallFunctionU(ZOP_ANY_FUNCTION, raise_own_name, nullptr);
  send(longer.c_str());
  EXPECT_EQ(ZopDispatchU(server), ZOP_FAILURE);
  EXPECT_EQ(receive(), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(last_message(), u"Function " + longer + u" is not available");
}

TEST_F(Dispatch, AHandlerMayRemoveItselfAndItsCodeIsPassedOn) {
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION, [](ZOP_HANDLE) -> ZOP_RC { return ZOP_OK; }, nullptr);
  ZopInstallFunctionU(
      u"Z_ONCE",
      [](ZOP_HANDLE) -> ZOP_RC {
        std::thread(ZopUninstallFunctionU, u"Z_ONCE").join();
        return ZOP_NOT_FOUND;
      },
      nullptr);
  send(u"Z_ONCE");
  EXPECT_EQ(ZopDispatchU(server), ZOP_NOT_FOUND);
}

TEST_F(Dispatch, AskingForANameServesInstalledFunctionsButNoCallTwice) {
  VEM_UC name[ZOP_NAME_UNITS];
  send(u"Z_TWICE");
  EXPECT_EQ(ZopGetNameExU(server, name), ZOP_SYSTEM_CALLED);
  EXPECT_EQ(receive(), ZOP_OK);
  EXPECT_EQ(number, 42);

  ZopInstallFunctionU(
      u"Z_FAILS", [](ZOP_HANDLE) -> ZOP_RC { return ZOP_NOT_FOUND; }, nullptr);
  send(u"Z_FAILS");
  EXPECT_EQ(ZopGetNameU(server, name), ZOP_FAILURE);
}

TEST_F(Dispatch, NeedsNoMemory) {
  send(u"Z_TWICE");
  ASSERT_EQ(ZopDispatchU(server), ZOP_OK);
  ASSERT_EQ(receive(), ZOP_OK);
  ZopInstallFunctionU(
      u"Z_READ", [](ZOP_HANDLE handle) { return ZopGetDataU(handle, nullptr, nullptr); }, nullptr);
  send(u"Z_READ");
  const FailingAllocation first(1);
  EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
  EXPECT_FALSE(first.happened());
}

// As a program may that leaves its functions by longjmp, once they have answered.
TEST_F(Dispatch, FunctionsThatHaveNeverReturnedDoNotCountForLaterCalls) {
  block_of(server).calls.functions = kDeepestCall;
  send(u"Z_TWICE");
  EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
  EXPECT_EQ(receive(), ZOP_OK);
}

// The loop then closes the number once more, which must not be another connection's by now.
TEST_F(Dispatch, AFunctionMayCloseItsOwnConnection) {
  static constexpr ZOP_ONCALL kFunctions[] = {
      [](ZOP_HANDLE h) { return ZopCloseU(h), ZOP_RC{ZOP_FAILURE}; },
      [](ZOP_HANDLE h) { return ZopCloseU(h), ZopCloseU(h), ZOP_RC{ZOP_FAILURE}; },
      [](ZOP_HANDLE h) { return ZopAbortU(h, nullptr), ZopCloseU(h), ZOP_RC{ZOP_FAILURE}; },
      [](ZOP_HANDLE h) { return ZopCloseU(h), ZopCloseU(open_new()), ZOP_RC{ZOP_FAILURE}; },
  };
  const auto costs_a_stranger = [](ZOP_HANDLE closed) {
    EXPECT_EQ(ZopDispatchU(closed), ZOP_FAILURE);
    EXPECT_EQ(zop_get_cntl(closed), nullptr);
    std::vector<ZOP_HANDLE> strangers(60);
    std::jthread([&] { std::ranges::generate(strangers, open_new); }).join();
    ZopCloseU(closed);
    return !std::ranges::all_of(strangers, zop_get_cntl);
  };
  for (const ZOP_ONCALL& function : kFunctions) {
    const ZOP_HANDLE caller = pair.open();
    const ZOP_HANDLE closed = pair.accept();
    ZopInstallFunctionU(u"Z_CLOSES", function, nullptr);
    ASSERT_EQ(ZopCallU(caller, u"Z_CLOSES", nullptr, nullptr), ZOP_OK);
    EXPECT_FALSE(costs_a_stranger(closed)) << &function - kFunctions;
  }

  ZopInstallExternalLogonHandlerU(
      server, [](ZOP_HANDLE h, const ZOP_AUTHORITY*, VEM_UC*) -> i32 { return ZopCloseU(h), 1; });
  send(u"Z_TWICE");
  EXPECT_FALSE(costs_a_stranger(server));
}

// ---- Calls back ---------------------------------------------------------------------------------

class CallsBack : public ServingTest {};

TEST_F(CallsBack, AreServedInsideOneAnotherOnlySoDeep) {
  static std::atomic<u32> served, most;
  served = 0;
  ZopInstallFunctionU(
      u"Z_AGAIN",
      [](ZOP_HANDLE handle) {
        if (const ZOP_RC rc = ZopGetDataU(handle, nullptr, nullptr)) return rc;
        if (++served < most) {
          if (const ZOP_RC rc = zop_call_partner(handle, u"Z_AGAIN")) return rc;
        }
        return ZopSendDataU(handle, nullptr, nullptr);
      },
      nullptr);
  connect();
  for (int again = 0; again < 3; ++again) {
    served = 0;
    most = 2 * kDeepestCall;  // half of them here, and half at the server
    EXPECT_EQ(call(u"Z_AGAIN"), ZOP_OK);
    EXPECT_EQ(served, most);
  }
  served = 0;
  most = 20'000;
  EXPECT_NE(call(u"Z_AGAIN"), ZOP_OK);
  EXPECT_EQ(served, 2 * kDeepestCall);
}

// ---- Listening, and the call with a time limit --------------------------------------------------

TEST_F(Dispatch, ListeningTellsOfAPartnerThatHasGone) {
  EXPECT_EQ(ZopListenU(0), ZOP_INVALID_HANDLE);
  EXPECT_EQ(ZopWaitForRequestU(4711, 1), ZOP_INVALID_HANDLE);
  ZopCloseU(client);
  EXPECT_EQ(ZopWaitForRequestU(server, ZOP_WAIT_FOREVER), ZOP_CLOSED);
}

// Time passes only by sleeping, and the server answers once enough of it has.
class TimedCall : public Dispatch {
 protected:
  static constexpr i64 kMs = 1'000'000;

  ZOP_RC call(u32 limit_ms, i64 answer_at_ns) {
    now = pauses = 0;
    due = answer_at_ns;
    serving = server;
    platform::services.monotonic_ns = [] { return now; };
    platform::services.sleep_until_ns = [](i64 until) {
      if (now < due && until >= due) ZopDispatchU(serving);
      now = until;
      ++pauses;
    };
    return ZopCallReceiveTimedU(client, u"Z_TWICE", parameters, parameters, nullptr, &exception,
                                limit_ms);
  }

  static inline i64 now, due, pauses;
  static inline ZOP_HANDLE serving;
};

TEST_F(TimedCall, SeesAQuickReplyQuicklyAndWaitsForASlowOneCheaply) {
  EXPECT_EQ(call(UINT32_MAX, kMs), ZOP_OK);
  EXPECT_LT(now, kMs * 5 / 4);
  EXPECT_EQ(call(5000, 1000 * kMs), ZOP_OK);
  EXPECT_LE(now, 1010 * kMs);
  EXPECT_LT(pauses, 200);
  EXPECT_EQ(call(30, 30 * kMs), ZOP_OK);
  EXPECT_EQ(number, 168);
}

TEST_F(TimedCall, ClosesTheConnectionWhenTheTimeIsOver) {
  EXPECT_EQ(call(250, 251 * kMs), ZOP_TIMEOUT);
  EXPECT_EQ(now / 1000, 250 * kMs / 1000);
  EXPECT_EQ(call(250, kMs), ZOP_CLOSED);
}

TEST_F(TimedCall, WithoutTimeLooksOnce) {
  EXPECT_EQ(call(0, kMs), ZOP_TIMEOUT);
  EXPECT_EQ(pauses, 0);
  EXPECT_EQ(last_message(), u"Timeout occured");
}

}  // namespace call_dispatch_test
