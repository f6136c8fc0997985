// Threads that share a connection: what server.h and client.h promise them.
#include <sys/wait.h>
#include <unistd.h>

#include <barrier>
#include <csetjmp>
#include <csignal>

#include "core/freed_handles.h"
#include "tests/remote_calls.h"

namespace shared_connections {

using namespace std::chrono_literals;
using remote::last_error, remote::Line, remote::Partner;

// What the functions of a test need: they get nothing but the connection.
std::function<ZOP_RC(ZOP_HANDLE)> function;
std::optional<std::jthread> helper;

class SharedConnection : public remote::Test {
 protected:
  SharedConnection() {
    ZopInstallFunctionU(
        u"Z_TEST", [](ZOP_HANDLE connection) { return function(connection); }, nullptr);
  }

  // Makes the call, and sends it.
  static void begin_call(ZOP_HANDLE client) {
    ASSERT_EQ(ZopCallU(client, u"Z_TEST", nullptr, nullptr), ZOP_OK) << last_error().message;
    ZopListenU(client);
  }
};

// Whoever dispatches, listens or closes meets the thread that answers, at any moment.
TEST_F(SharedConnection, OutlastsACallerThatGoesAwayWhileAnotherThreadAnswers) {
  std::atomic<int> answers = 0;
  function = [&](ZOP_HANDLE connection) {
    std::thread([&, connection] {
      ZopGetDataU(connection, nullptr, nullptr);
      ZopSendDataU(connection, nullptr, nullptr);
      --answers;
    }).detach();
    ++answers;
    return ZOP_RC{ZOP_OK};
  };
  stand_in::GatewayOptions options;
  std::atomic<int> served = 0, servers = 0;
  options.start_program = [&](const remote::Arguments& arguments) {
    ++servers;
    std::thread([&, arguments] {
      const ZOP_HANDLE connection = remote::accept(arguments);
      ZOP_RC rc = ZopDispatchU(connection);
      const int way = ++served % 3;
      while (way == 1 && rc == ZOP_OK) rc = ZopDispatchU(connection);
      while (way == 2 && (rc == ZOP_OK || rc == ZOP_RETRY)) rc = ZopListenU(connection);
      ZopCloseU(connection);
      --servers;
    }).detach();
    return true;
  };
  remote::Site site(std::move(options));
  for (int round = 0; round < 150; ++round) {
    const ZOP_HANDLE client = site.open(Partner::kStarted);
    begin_call(client);
    std::this_thread::sleep_for(round % 20 * 10us);
    ZopCloseU(client);
  }
  while (servers != 0 || answers != 0) std::this_thread::sleep_for(1ms);
}

// The gateway holds it up, amid its lines.
TEST_F(SharedConnection, TheNextDispatchWaitsForTheAnswerThatIsBeingWritten) {
  const remote::Lines lines = remote::random_lines(50'000);
  std::binary_semaphore arrives(0), goes_on(0);
  bool is_left = false;
  stand_in::GatewayOptions options;
  options.observe = [&, is_first = true](stand_in::ByteView message) mutable {
    if (message.size() < 10'000 || !std::exchange(is_first, false)) return;
    arrives.release();
    goes_on.acquire();
  };
  function = [&](ZOP_HANDLE connection) {
    helper.emplace([&, connection] {
      ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), nullptr),
                            ZOP_TABLE_END};
      EXPECT_EQ(ZopGetDataU(connection, nullptr, tables), ZOP_OK);
      remote::append(tables[0].ithandle, lines);
      EXPECT_EQ(ZopSendDataU(connection, nullptr, tables), ZOP_OK) << last_error().message;
    });
    is_left = true;
    return ZOP_RC{ZOP_OK};
  };
  remote::Site site(std::move(options));
  const ZOP_HANDLE server = remote::accept(site.registration());
  site.add_server([&, server] {
    while (ZopDispatchU(server) == ZOP_OK) {
      if (!std::exchange(is_left, false)) continue;
      arrives.acquire();
      std::thread([&] {
        std::this_thread::sleep_for(20ms);
        goes_on.release();
      }).detach();
    }
    ZopCloseU(server);
    return remote::Ending();
  });

  const ZOP_HANDLE client = site.open(Partner::kExclusive, "PCS=2");
  ASSERT_EQ(remote::set_exclusive(client), ZOP_OK);
  ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
  ItAppLineU(table);
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                        ZOP_TABLE_END};
  VEM_UC* exception;
  EXPECT_EQ(ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, tables, &exception), ZOP_OK)
      << last_error().message;
  EXPECT_EQ(ItFillU(table), lines.size() + 1);
  ItDeleteU(table);
  helper.reset();
  EXPECT_EQ(remote::add(client, 20, 22), (remote::Sum{ZOP_OK, 42}));
  ZopCloseU(client);
}

// The function's thread is the one that waits: for another thread, whose call of the library is
// refused instead of waiting in its turn.
TEST_F(SharedConnection, CallbacksMayWaitForThreadsThatUseTheConnection) {
  static constexpr auto refused = [](ZOP_HANDLE connection) {
    std::thread([=] {
      EXPECT_EQ(ZopRaiseU(connection, u"NO"), ZOP_FAILURE);
      EXPECT_TRUE(last_error().says("A message is being received")) << last_error().message;
    }).join();
  };
  static ZOP_HANDLE served;
  function = [](ZOP_HANDLE connection) {
    served = connection;
    const ZOP_ON_PARAMETER ask = [](void*, const VEM_UC*, uint32_t, ZOP_PARAMETER**, ZOP_TABLE**) {
      refused(served);
      return int32_t{ZOP_TAKE_NOTHING};
    };
    EXPECT_EQ(ZopDynamicGetDataU(connection, ask, nullptr), ZOP_OK);
    return ZopSendDataU(connection, nullptr, nullptr);
  };
  remote::Site site;
  const ZOP_HANDLE client = site.connect(Partner::kStarted);
  EXPECT_EQ(remote::add(client, 1, 2, u"Z_TEST").rc, ZOP_OK);
  ZopCloseU(client);
}

// Joining the thread that answers is what such a handler is for.
TEST_F(SharedConnection, HandlersOfTheEndMayWaitForTheThreadThatAnswers) {
  for (const bool at_close : {true, false}) {
    SCOPED_TRACE(at_close);
    std::binary_semaphore ends(0);
    function = [&](ZOP_HANDLE connection) {
      helper.emplace([&, connection] {
        ends.acquire();
        EXPECT_NE(ZopSendDataU(connection, nullptr, nullptr), ZOP_OK);
        ZopCloseU(connection);
      });
      return ZOP_RC{ZOP_OK};
    };
    const ZOP_ON_HANDLE join = [](ZOP_HANDLE, uint32_t, void* end) {
      static_cast<std::binary_semaphore*>(end)->release();
      helper.reset();
    };
    remote::Site site;
    const ZOP_HANDLE server = remote::accept(site.registration());
    ASSERT_EQ(
        ZopAttachContextU(server, at_close ? join : nullptr, at_close ? nullptr : join, &ends),
        ZOP_OK);
    site.add_server([=] { return remote::serve(server, 1); });
    const ZOP_HANDLE client = site.open(Partner::kRegistered);
    VEM_UC* exception;
    EXPECT_EQ(ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, nullptr, &exception),
              ZOP_SYS_EXCEPTION);
    EXPECT_TRUE(last_error().says("has returned without an answer")) << last_error().message;
    ZopCloseU(client);
  }
}

// The partner answers neither, until the end of the test.
TEST_F(SharedConnection, ACloseOrCancelEndsTheWaitOfAnotherThread) {
  std::counting_semaphore served(0), ends(0);
  function = [&](ZOP_HANDLE connection) {
    served.release();
    ends.acquire();
    return ZopSendDataU(connection, nullptr, nullptr);
  };
  remote::Site site;
  remote::Server& idle_server = [&]() -> remote::Server& {
    const ZOP_HANDLE server = remote::accept(site.registration());
    remote::Server& loop = site.add_server([=] { return remote::serve(server); });
    std::this_thread::sleep_for(20ms);
    ZopCloseU(server);
    return loop;
  }();
  EXPECT_EQ(idle_server.await_end().calls, 0);

  constexpr struct {
    bool cancels, is_timed;
  } kCases[] = {{false, false}, {true, false}, {false, true}, {true, true}};
  for (const auto [cancels, is_timed] : kCases) {
    const ZOP_HANDLE client = site.connect(Partner::kStarted);
    std::jthread caller([client, is_timed = is_timed] {
      VEM_UC* exception;
      const ZOP_RC rc =
          is_timed ? ZopCallReceiveTimedU(client, u"Z_TEST", nullptr, nullptr, nullptr, &exception,
                                          60'000)
                   : ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, nullptr, &exception);
      EXPECT_TRUE(rc == ZOP_CLOSED || rc == ZOP_SYS_EXCEPTION || rc == ZOP_FAILURE) << rc;
    });
    served.acquire();
    while (!zop_get_cntl(client)->turn.is_awaiting_input()) std::this_thread::yield();
    if (cancels) {
      EXPECT_EQ(ZopCancelU(client, ZOP_CANCEL_HARD), ZOP_CLOSED);
    }
    ZopCloseU(client);
  }
  ends.release(std::size(kCases));
}

// ---- Who ends a connection ----------------------------------------------------------------------

// A gateway that holds the first large message up until it may go on.
struct HeldUpAnswer {
  std::binary_semaphore arrives{0}, goes_on{0};

  stand_in::GatewayOptions options() {
    stand_in::GatewayOptions options;
    options.observe = [this, is_first = true](stand_in::ByteView message) mutable {
      if (message.size() < 10'000 || !std::exchange(is_first, false)) return;
      arrives.release();
      goes_on.acquire();
    };
    return options;
  }
};

// Who ends it has its handlers run, on his thread, before he returns.
struct EndOfSession {
  std::thread::id closer = std::this_thread::get_id();
  int closed = 0, freed = 0;

  void attach(ZOP_HANDLE connection) {
    ASSERT_EQ(ZopAttachContextU(connection, on_end<&EndOfSession::closed>,
                                on_end<&EndOfSession::freed>, this),
              ZOP_OK);
  }
  template <int EndOfSession::*kCount>
  static void on_end(ZOP_HANDLE, uint32_t, void* context) {
    auto& session = *static_cast<EndOfSession*>(context);
    EXPECT_EQ(std::this_thread::get_id(), session.closer);
    ++(session.*kCount);
  }
};

TEST_F(SharedConnection, ACloseLetsAnAnswerLeaveUnlessItsCallerHasFallenSilent) {
  for (const bool is_silent : {false, true}) {
    SCOPED_TRACE(is_silent);
    HeldUpAnswer held;
    const remote::Lines lines = remote::random_lines(is_silent ? 100'000 : 10'000);
    function = [&](ZOP_HANDLE connection) {
      ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), nullptr),
                            ZOP_TABLE_END};
      EXPECT_EQ(ZopGetDataU(connection, nullptr, tables), ZOP_OK);
      remote::append(tables[0].ithandle, lines);
      EXPECT_EQ(ZopSendDataU(connection, nullptr, tables) == ZOP_OK, !is_silent);
      return ZOP_RC{ZOP_OK};
    };
    remote::Site site(held.options());
    const ZOP_HANDLE server = remote::accept(site.registration());
    EndOfSession session;
    session.attach(server);
    site.add_server([=] { return remote::serve(server); });
    std::jthread caller([&] {
      const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
      ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
      ItAppLineU(table);
      ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                            ZOP_TABLE_END};
      VEM_UC* exception;
      const ZOP_RC rc = ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, tables, &exception);
      EXPECT_EQ(rc == ZOP_OK, !is_silent) << last_error().message;
      if (!is_silent) {
        EXPECT_EQ(ItFillU(table), lines.size() + 1);
      }
      ItDeleteU(table);
      ZopCloseU(client);
    });
    held.arrives.acquire();
    std::jthread gateway([&] {
      std::this_thread::sleep_for(is_silent ? 5s : 100ms);
      held.goes_on.release();
    });
    EXPECT_EQ(ZopIsValidHandleU(server, nullptr), ZOP_OK);
    const auto start = std::chrono::steady_clock::now();
    ZopCloseU(server);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
    EXPECT_EQ(session.closed, 1);
    EXPECT_EQ(session.freed, 1);
  }
}

// The function has done its work, so its caller must not hear of a failure.
TEST_F(SharedConnection, WhoClosesAllSparesTheAnswersOfOtherThreads) {
  std::binary_semaphore runs(0), goes_on(0);
  function = [&](ZOP_HANDLE connection) {
    runs.release();
    goes_on.acquire();
    EXPECT_EQ(ZopGetDataU(connection, nullptr, nullptr), ZOP_OK);
    return ZopSendDataU(connection, nullptr, nullptr);
  };
  for (const bool waits_for_names : {false, true}) {
    remote::Site site;
    const ZOP_HANDLE server = remote::accept(site.registration());
    remote::Server& loop = site.add_server([=] {
      VEM_UC name[ZOP_NAME_UNITS];
      return waits_for_names ? remote::Ending{.rc = ZopGetNameU(server, name)}
                             : remote::serve(server);
    });
    std::jthread caller([&] {
      const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
      EXPECT_EQ(remote::add(client, 1, 2, u"Z_TEST").rc, ZOP_OK) << last_error().message;
      EXPECT_NE(ZopCallU(client, u"Z_TEST", nullptr, nullptr), ZOP_OK);
      ZopCloseU(client);
    });
    runs.acquire();
    EXPECT_EQ(ZopIsValidHandleU(server, nullptr), ZOP_OK);  // which makes it nobody else's
    ZopCloseU(0);
    goes_on.release();
    caller.join();
    EXPECT_NE(loop.await_end().rc, ZOP_OK);
  }
}

// Whatever thread asks for it: also the waiting one itself, from a signal's handler.
TEST_F(SharedConnection, WhoClosesAllEndsServersThatWaitForACaller) {
  static std::atomic<bool> has_closed;
  std::signal(SIGUSR1, [](int) {
    const int error = errno;
    ZopCloseU(0);
    errno = error;
    has_closed = true;
  });
  for (const bool is_handler : {false, true}) {
    SCOPED_TRACE(is_handler);
    remote::Site site;
    EndOfSession session;
    std::vector<ZOP_HANDLE> servers;
    std::vector<remote::Server*> loops;
    std::atomic<pthread_t> waiting = {};
    for (int i = 0; i < (is_handler ? 1 : 3); ++i) {
      const ZOP_HANDLE server = servers.emplace_back(remote::accept(site.registration()));
      if (!is_handler) session.attach(server);
      loops.push_back(&site.add_server([&, server] {
        waiting = pthread_self();
        return remote::serve(server);
      }));
    }
    for (const ZOP_HANDLE server : servers) {
      while (!zop_get_cntl(server)->turn.is_awaiting_input()) std::this_thread::yield();
    }
    if (is_handler) {
      has_closed = false;
      pthread_kill(waiting, SIGUSR1);
      while (!has_closed) std::this_thread::sleep_for(1ms);
    } else {
      ZopCloseU(0);
      EXPECT_EQ(session.closed, 3);
    }
    for (remote::Server* const loop : loops) EXPECT_NE(loop->await_end().rc, ZOP_OK);
  }
}

// And lets its function open connections of its own.
TEST_F(SharedConnection, WhoClosesAllLetsInTheCallThatIsOnItsWay) {
  stand_in::GatewayOptions options;
  std::binary_semaphore is_on_its_way(0);
  options.observe = [&](stand_in::ByteView message) {
    if (message.size() < 10'000) return;
    is_on_its_way.release();
    std::this_thread::sleep_for(30ms);
  };
  remote::Site site(std::move(options));
  function = [&](ZOP_HANDLE connection) {
    const ZOP_HANDLE own = site.open(Partner::kApplicationServer);
    std::this_thread::sleep_for(120ms);
    EXPECT_EQ(remote::add(own, 1, 2), (remote::Sum{ZOP_OK, 3}));
    ZopCloseU(own);
    return remote::serve_mirror(connection);
  };
  remote::Server& server = site.register_server();
  std::jthread caller([&] {
    const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
    remote::Lines lines = remote::random_lines(120);
    EXPECT_EQ(remote::mirror(client, &lines, u"Z_TEST"), ZOP_OK) << last_error().message;
    ZopCloseU(client);
  });
  is_on_its_way.acquire();
  ZopCloseU(0);
  EXPECT_NE(server.await_end().rc, ZOP_OK);
}

// Its work is done, and its caller would hear of a failure. The program may then leave its loop,
// and close nothing any more.
TEST_F(SharedConnection, AFunctionThatClosesAllCanStillAnswer) {
  for (const bool answers : {true, false}) {
    function = [=](ZOP_HANDLE connection) {
      EXPECT_EQ(ZopGetDataU(connection, nullptr, nullptr), ZOP_OK);
      ZopCloseU(0);
      return answers ? ZopSendDataU(connection, nullptr, nullptr) : ZOP_RC{ZOP_FAILURE};
    };
    remote::Site site;
    const ZOP_HANDLE server = remote::accept(site.registration());
    remote::Server& loop =
        site.add_server([=] { return remote::Ending{.rc = ZopDispatchU(server)}; });
    std::jthread caller([&] {  // whose own connection the server's thread leaves to it
      const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
      VEM_UC* exception;
      const ZOP_RC rc = ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, nullptr, &exception);
      EXPECT_EQ(rc, answers ? ZOP_OK : ZOP_SYS_EXCEPTION);
      EXPECT_EQ(last_error().says("has returned without an answer"), !answers);
      ZopCloseU(client);
    });
    EXPECT_EQ(loop.await_end().rc == ZOP_OK, answers);
    EXPECT_NE(ZopIsValidHandleU(server, nullptr), ZOP_OK);
  }
}

TEST_F(SharedConnection, WithAnOwnerCheckNobodyElseEndsAWait) {
  remote::Site site;
  connection_table::owner_check = true;
  std::atomic<ZOP_HANDLE> server = 0;
  site.add_server([&] { return remote::serve(server = remote::accept(site.registration()), 1); });
  while (server == 0 || !zop_get_cntl(server)->turn.is_awaiting_input()) std::this_thread::yield();
  ZopCloseU(server);
  ZopAbortU(server, u"why");
  ZopCloseU(0);
  const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
  EXPECT_EQ(remote::add(client, 1, 2), (remote::Sum{ZOP_OK, 3}));
  ZopCloseU(client);
}

// What is left of his call would take him half a minute.
TEST_F(SharedConnection, ASlowCallerDoesNotHoldUpHisEndWhileOthersWaitForIt) {
  stand_in::GatewayOptions options;
  std::atomic<bool> is_slow = true;
  options.observe = [&](stand_in::ByteView message) {
    if (is_slow && message.size() > 10'000) std::this_thread::sleep_for(200ms);
  };
  std::binary_semaphore runs(0);
  function = [&](ZOP_HANDLE connection) {
    runs.release();
    const auto start = std::chrono::steady_clock::now();
    ZopAbortU(connection, u"why");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
    return ZOP_RC{ZOP_FAILURE};
  };
  remote::Site site(std::move(options));
  const ZOP_HANDLE server = remote::accept(site.registration());
  site.add_server([=] { return remote::serve(server); });
  std::jthread caller([&] {
    const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
    ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
    remote::append(table, remote::random_lines(50'000));
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                          ZOP_TABLE_END};
    VEM_UC* exception;
    EXPECT_NE(ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, tables, &exception), ZOP_OK);
    ItDeleteU(table);
    ZopCloseU(client);
  });
  runs.acquire();
  ZopCloseU(server);
  is_slow = false;
}

// The sanitizers lose their own threads in a fork.
#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__)
TEST_F(SharedConnection, AForkLeavesAWaitToTheParentWhoCanStillEndIt) {
  constexpr void (*kActsOfChild[])(ZOP_HANDLE) = {
      [](ZOP_HANDLE) {}, ZopCloseU, [](ZOP_HANDLE) { ZopCloseU(0); },
      [](ZOP_HANDLE server) { ZopAbortU(server, u"why"); }};
  for (const auto act : kActsOfChild) {
    remote::Site site;
    const ZOP_HANDLE server = remote::accept(site.registration());
    remote::Server& loop = site.add_server([=] { return remote::serve(server); });
    const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
    EXPECT_EQ(remote::add(client, 1, 2), (remote::Sum{ZOP_OK, 3}));
    std::this_thread::sleep_for(20ms);  // until its thread waits, and holds no lock
    const pid_t child = fork();
    if (child == 0) {
      alarm(2);
      act(server);
      _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    const ZOP_HANDLE next_client = site.open(Partner::kRegistered, "PCS=2");
    EXPECT_EQ(remote::add(next_client, 3, 4), (remote::Sum{ZOP_OK, 7}));
    const auto start = std::chrono::steady_clock::now();
    ZopCloseU(server);
    EXPECT_NE(loop.await_end().rc, ZOP_OK);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
    ZopCloseU(client);
    ZopCloseU(next_client);
  }
}

// A signal's handler has put the service into the background, amid its wait.
TEST_F(SharedConnection, AnyThreadOfADaemonEndsTheWaitThatHasComeAlong) {
  static std::atomic<pid_t> daemon;
  static ZOP_HANDLE server;
  std::signal(SIGUSR1, [](int) {
    daemon = fork();
    if (daemon != 0) return;
    alarm(2);
    std::thread([] {
      std::this_thread::sleep_for(50ms);  // until the wait goes on
      ZopCloseU(server);
    }).detach();
  });
  remote::Site site;
  server = remote::accept(site.registration());
  daemon = -1;
  std::atomic<pthread_t> waiting = {};
  site.add_server([&] {
    waiting = pthread_self();
    const remote::Ending ending = remote::serve(server);
    if (daemon == 0) _exit(0);
    return ending;
  });
  while (!zop_get_cntl(server)->turn.is_awaiting_input()) std::this_thread::yield();
  std::this_thread::sleep_for(20ms);  // until it has registered
  pthread_kill(waiting, SIGUSR1);
  while (daemon == -1) std::this_thread::yield();
  int status = -1;
  waitpid(daemon, &status, 0);
  EXPECT_EQ(status, 0);
}
#endif

// Each side may be in the program between two steps of a call.
TEST_F(SharedConnection, WhoClosesAllSparesTheCallsOfOtherThreads) {
  remote::Site site;
  const ZOP_HANDLE server = remote::accept(site.registration());
  std::barrier<> step(3);
  ZOP_HANDLE open_client = 0;
  std::jthread caller([&] {
    const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
    EXPECT_EQ(ZopCallU(client, u"Z_CALL", nullptr, nullptr), ZOP_OK);
    EXPECT_EQ(ZopListenU(client), ZOP_RETRY);  // which sends it
    open_client = client;
    step.arrive_and_wait();
    step.arrive_and_wait();
    VEM_UC* exception;
    EXPECT_EQ(ZopReceiveU(client, nullptr, nullptr, &exception), ZOP_OK) << last_error().message;
    ZopCloseU(client);
  });
  std::jthread serving([&] {
    VEM_UC name[ZOP_NAME_UNITS];
    EXPECT_EQ(ZopGetNameU(server, name), ZOP_OK);
    step.arrive_and_wait();
    step.arrive_and_wait();
    EXPECT_EQ(ZopGetDataU(server, nullptr, nullptr), ZOP_OK);
    EXPECT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK) << last_error().message;
    ZopCloseU(server);
  });
  step.arrive_and_wait();
  for (const ZOP_HANDLE each : {server, open_client}) {
    EXPECT_EQ(ZopIsValidHandleU(each, nullptr), ZOP_OK);  // which makes it this thread's
  }
  ZopCloseU(0);
  step.arrive_and_wait();
}

// By alarm(), say: as a time limit, or when the program is to stop.
TEST_F(SharedConnection, ASignalsHandlerEndsOrLeavesTheWaitOfItsThread) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "a handler runs later here, as if the thread had called it";
#endif
  static sigjmp_buf behind_call;
  static bool jumps;
  std::counting_semaphore served(0), ends(0);
  function = [&](ZOP_HANDLE connection) {
    served.release();
    ends.acquire();
    return ZopSendDataU(connection, nullptr, nullptr);
  };
  std::signal(SIGUSR1, [](int) { jumps ? siglongjmp(behind_call, 1) : ZopCloseU(0); });
  remote::Site site;
  constexpr int kRounds = 40;  // until the handles are given again
  for (int round = 0; round < kRounds; ++round) {
    jumps = round % 2 == 0;
    std::atomic<ZOP_HANDLE> client = 0;
    std::jthread caller([&] {
      client = site.connect(Partner::kStarted);
      VEM_UC* exception;
      if (sigsetjmp(behind_call, 1) == 0) {
        EXPECT_NE(ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, nullptr, &exception),
                  ZOP_OK);
        EXPECT_FALSE(jumps);
      }
      ZopCloseU(client);
    });
    served.acquire();
    while (!zop_get_cntl(client)->turn.is_awaiting_input()) std::this_thread::yield();
    pthread_kill(caller.native_handle(), SIGUSR1);
    caller.join();
    const ZOP_HANDLE other = site.connect(Partner::kStarted);
    EXPECT_EQ(remote::add(other, round, 2), (remote::Sum{ZOP_OK, round + 2}));
    ZopCloseU(other);
  }
  ends.release(kRounds);
}

// Another thread has closed all connections, and spared this one as its server waits there: that
// serves one more call.
TEST_F(SharedConnection, NoLateAnswerPassesOnAnUnwantedConnection) {
  remote::Site site;
  const ZOP_HANDLE server = remote::accept(site.registration());
  remote::Server& loop = site.add_server([=] { return remote::serve(server); });
  const ZOP_HANDLE client = site.open(Partner::kExclusive, "PCS=2");
  ASSERT_EQ(remote::set_exclusive(client), ZOP_OK);
  ZopCntl& waiting = *zop_get_cntl(server);
  while (!waiting.turn.is_awaiting_input()) std::this_thread::sleep_for(1ms);
  waiting.state.unwanted = true;  // as ZopCloseU(0) does, which would end the client here
  EXPECT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_FAILURE);
  EXPECT_EQ(last_error().message, "No call is being served");
  EXPECT_EQ(remote::add(client, 1, 2), (remote::Sum{ZOP_OK, 3}));
  EXPECT_NE(loop.await_end().rc, ZOP_OK);
  EXPECT_NE(remote::add(client, 1, 2).rc, ZOP_OK);
  ZopCloseU(client);
}

// The loop turns to the next call while another thread still calls back for this one: that call
// back ends as it would have, and the call is then given up.
TEST_F(SharedConnection, TheNextDispatchLetsACallBackEnd) {
  std::binary_semaphore calls_back(0), is_over(0);
  function = [&](ZOP_HANDLE connection) {
    helper.emplace([&, connection] {
      EXPECT_EQ(ZopGetDataU(connection, nullptr, nullptr), ZOP_OK);
      EXPECT_EQ(remote::add(connection, 20, 22), (remote::Sum{ZOP_OK, 42}));
      is_over.acquire();
      EXPECT_NE(ZopSendDataU(connection, nullptr, nullptr), ZOP_OK);
    });
    return ZOP_RC{ZOP_OK};
  };
  static std::binary_semaphore* called;
  called = &calls_back;
  ZopInstallFunctionU(
      u"Z_ADD",
      [](ZOP_HANDLE connection) {
        called->release();
        std::this_thread::sleep_for(50ms);
        return remote::serve_add(connection);
      },
      nullptr);
  remote::Site site;
  const ZOP_HANDLE server = remote::accept(site.registration());
  remote::Server& loop = site.add_server([&, server] {
    EXPECT_EQ(ZopDispatchU(server), ZOP_OK);
    calls_back.acquire();
    return remote::serve(server);
  });
  const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
  VEM_UC* exception;
  EXPECT_EQ(ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, nullptr, &exception),
            ZOP_SYS_EXCEPTION);
  EXPECT_TRUE(last_error().says("has returned without an answer")) << last_error().message;
  is_over.release();
  helper.reset();
  ZopCloseU(client);
  EXPECT_EQ(loop.await_end().rc, ZOP_FAILURE);
  EXPECT_TRUE(zop_rests(server));  // or the late answer could reach a stranger
}

// The logon handler still thinks about the first caller when another thread turns that one away.
TEST_F(SharedConnection, NobodyIsLetInOnTheJudgementOfAnother) {
  static std::atomic<int> judged;
  static std::binary_semaphore is_judged(0), first_may_pass(0), second_must_go(0);
  std::atomic<int> served = 0;
  function = [&](ZOP_HANDLE connection) {
    ++served;
    return ZopSendDataU(connection, nullptr, nullptr);
  };
  remote::Site site;
  const ZOP_HANDLE server = remote::accept(site.registration());
  ZopInstallExternalLogonHandlerU(server, [](ZOP_HANDLE, const ZOP_AUTHORITY*, VEM_UC*) -> i32 {
    const bool is_first = ++judged == 1;
    is_judged.release();
    (is_first ? first_may_pass : second_must_go).acquire();
    return is_first ? 0 : 1;
  });
  const auto call = [&](ZOP_RC expected) {
    return std::jthread([&site, expected] {
      const ZOP_HANDLE client = site.open(Partner::kRegistered, "PCS=2");
      VEM_UC* exception;
      EXPECT_EQ(ZopCallReceiveU(client, u"Z_TEST", nullptr, nullptr, nullptr, &exception), expected)
          << last_error().message;
      ZopCloseU(client);
    });
  };
  const auto dispatch = [=] {
    return std::jthread([=] { EXPECT_EQ(ZopDispatchU(server), ZOP_FAILURE); });
  };
  std::jthread first_loop = dispatch();
  const std::jthread first_client = call(ZOP_EXCEPTION);
  is_judged.acquire();
  EXPECT_EQ(ZopRaiseU(server, u"TOO_LATE"), ZOP_OK);
  const std::jthread second_loop = dispatch();
  const std::jthread second_client = call(ZOP_SYS_EXCEPTION);
  is_judged.acquire();
  first_may_pass.release();
  first_loop.join();
  EXPECT_EQ(served, 0);
  second_must_go.release();
}

// Connections wait in a pool, whoever takes one becomes its owner, and others end all that is idle,
// or ask why their last call has failed.
TEST_F(SharedConnection, ClosingAllMeetsThreadsThatUseAPool) {
  remote::Site site;
  std::mutex lock;
  std::vector<ZOP_HANDLE> pool;
  std::atomic<int> working = 3;
  const auto use_pool = [&] {
    for (int round = 0; round < 100; ++round) {
      ZOP_HANDLE connection = 0;
      {
        const std::lock_guard guard(lock);
        if (pool.size() > 2) {
          connection = pool.back();
          pool.pop_back();
        }
      }
      remote::Error ended;  // by the other thread, before it was handed out
      if (connection == 0) connection = site.open(Partner::kApplicationServer, "", &ended);
      if (connection == 0) continue;
      const remote::Sum sum = remote::add(connection, round, 1);
      if (sum.rc != ZOP_OK) {
        last_error();
        ZopCloseU(connection);
        continue;
      }
      EXPECT_EQ(sum.value, round + 1);
      const std::lock_guard guard(lock);
      pool.insert(pool.begin(), connection);
    }
    --working;
  };
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 3; ++thread) threads.emplace_back(use_pool);
  while (working != 0) {
    ZopCloseU(0);
    std::this_thread::sleep_for(1ms);
  }
  threads.clear();
  for (const ZOP_HANDLE connection : pool) ZopCloseU(connection);
}

}  // namespace shared_connections
