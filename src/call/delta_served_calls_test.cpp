// Tables of calls back: the partner's copy stays up to date whichever thread serves the call, and
// whether or not this side has read the one that it answers.

#include "call/call_names.h"
#include "call/test_call_values.h"
#include "call/test_conversation.h"

namespace delta_served_calls_test {

class CallsBack : public ConversationTest {
 protected:
  // As a server may.
  static ZOP_RC call_back(ZOP_HANDLE server, ZOP_TABLE* tables = nullptr) {
    VEM_UC* key;
    return ZopCallReceiveU(server, u"Z_BACK", nullptr, nullptr, tables, &key);
  }
  static void append(ITAB_H table, i32 n) { set_flight(ItAppLineU(table), n); }
  static std::vector<i32> numbers_in(ITAB_H table) {
    std::vector<i32> numbers;
    for (const Flight& flight : flights_in(table)) numbers.push_back(flight.seats);
    return numbers;
  }
  using Numbers = std::vector<i32>;

  // A server's function that keeps what it receives.
  static Function keep_in(OwnedTable& kept, Numbers* received = nullptr) {
    return [&kept, received](ZOP_HANDLE server) {
      FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
      EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
      if (flights.table() != kept.get()) kept.reset(flights.table());
      if (received) *received = numbers_in(kept.get());
      return ZopSendDataU(server, nullptr, flights);
    };
  }

  // The client's call; what it is called back for is served by one new thread after the other.
  ZOP_RC call_with_helpers(ZOP_TABLE* tables, const std::function<ZOP_RC()>& serve_back) {
    const ZOP_RC rc = call(u"Z_F", nullptr, nullptr, tables);
    return receive_with_helpers(rc, tables, serve_back);
  }
  ZOP_RC receive_with_helpers(ZOP_RC rc, ZOP_TABLE* tables,
                              const std::function<ZOP_RC()>& serve_back) {
    while (rc == ZOP_CALL) {
      std::thread([&] {
        VEM_UC name[ZOP_NAME_UNITS];
        EXPECT_EQ(ZopGetNameU(client, name), ZOP_OK);
        EXPECT_EQ(serve_back(), ZOP_OK);
      }).join();
      VEM_UC* key;
      rc = ZopReceiveU(client, nullptr, tables, &key);
    }
    return rc;
  }
};

TEST_F(CallsBack, ReturnTheLinesThatTheCallerAddsThoughNothingWasReadBefore) {
  const OwnedTable own = table_of_flights(1);
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(own.get());
    for (int calls = 0; calls < 2; ++calls) EXPECT_EQ(call_back(server, flights), ZOP_OK);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  OwnedTable kept;
  EXPECT_EQ(call_with_helpers(nullptr,
                              [&] {
                                FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
                                EXPECT_EQ(ZopGetDataU(client, nullptr, flights), ZOP_OK);
                                if (!kept) kept.reset(flights.table());
                                append(flights.table(), 2);
                                return ZopSendDataU(client, nullptr, nullptr);
                              }),
            ZOP_OK);
  hang_up();
  EXPECT_EQ(numbers_in(own.get()), (Numbers{1, 2, 2}));
}

TEST_F(CallsBack, LeaveTheCallersTablesToItWhicheverThreadServesThem) {
  OwnedTable kept;
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    if (!kept) kept.reset(flights.table());
    for (const i32 n : {2, 3}) {
      append(kept.get(), n);
      EXPECT_EQ(call_back(server), ZOP_OK);
    }
    append(kept.get(), 4);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  const OwnedTable own = table_of_flights(1);
  FlightsParameter flights(own.get());
  const auto answer = [&] {
    const ZOP_RC rc = ZopGetDataU(client, nullptr, nullptr);
    return rc != ZOP_OK ? rc : ZopSendDataU(client, nullptr, nullptr);
  };
  EXPECT_EQ(call_with_helpers(flights, answer), ZOP_OK);
  EXPECT_EQ(numbers_in(own.get()), (Numbers{1, 2, 3, 4}));
  hang_up();
}

TEST_F(CallsBack, BringATableThatAnotherThreadHasTakenDuringAnEarlierCall) {
  OwnedTable kept;
  functions[u"Z_KEEP"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    if (!kept) kept.reset(flights.table());
    EXPECT_EQ(call_back(server), ZOP_OK);
    return ZopSendDataU(server, nullptr, flights);
  };
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    EXPECT_EQ(ZopGetDataU(server, nullptr, nullptr), ZOP_OK);
    EXPECT_EQ(call_back(server, FlightsParameter(kept.get())), ZOP_OK);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  const OwnedTable own = table_of_flights(1);
  Numbers received;
  const auto answer = [&] {
    FlightsParameter flights(nullptr, ZOP_ITMODE_BYVALUE);
    EXPECT_EQ(ZopGetDataU(client, nullptr, flights), ZOP_OK);
    received = numbers_in(flights.table());
    return ZopSendDataU(client, nullptr, flights);
  };
  for (const bool is_taken : {false, true}) {
    EXPECT_EQ(ZopCallU(client, u"Z_KEEP", nullptr, FlightsParameter(own.get())), ZOP_OK);
    if (is_taken) std::thread([&] { append(own.get(), 2); }).join();
    VEM_UC* key;
    const ZOP_RC rc = ZopReceiveU(client, nullptr, nullptr, &key);
    EXPECT_EQ(receive_with_helpers(rc, nullptr, answer), ZOP_OK);
  }
  EXPECT_EQ(call_with_helpers(nullptr, answer), ZOP_OK);
  EXPECT_EQ(received, (Numbers{1}));
  hang_up();
}

// A table that is left alone comes again, with its changes. Any other does so as a new one.
TEST_F(CallsBack, AndAnswersLeaveTheTablesThatTheyDoNotNameToTheProgram) {
  struct Way {
    u32 mode;
    std::function<void(ITAB_H)> use;
  };
  const Way ways[] = {{ZOP_ITMODE_BYREFERENCE, nullptr},
                      {ZOP_ITMODE_BYREFERENCE, ItDeleteU},
                      {ZOP_ITMODE_BYREFERENCE, [](ITAB_H left) { ItFreeU(left), ItDeleteU(left); }},
                      {ZOP_ITMODE_KEEPALIVE, ItDeleteU}};
  Way way;
  OwnedTable last;
  Numbers received;
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    const auto [mode, use] = way;
    FlightsParameter flights(nullptr, mode);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    const ITAB_H table = flights.table();
    received = numbers_in(table);
    const ZOP_RC rc = ZopRaiseU(server, u"FULL");
    if (use) {
      use(table);
    } else if (table != last.get()) {
      EXPECT_EQ(last, nullptr);
      last.reset(table);
    }
    return rc;
  };
  connect();
  for (const Way& each : ways) {
    way = each;
    const OwnedTable own = table_of_flights(1);
    for (Numbers sent = {1}; sent.size() < 6; sent.push_back(2), append(own.get(), 2)) {
      EXPECT_EQ(call(u"Z_F", nullptr, nullptr, FlightsParameter(own.get())), ZOP_EXCEPTION);
      EXPECT_EQ(received, sent);
    }
  }
  hang_up();
}

// Of changes on both sides the caller's stay.
TEST_F(CallsBack, AndAnswersBringTheServersChangesThoughNothingWasReadBefore) {
  OwnedTable kept;
  Numbers received;
  functions[u"Z_KEEP"] = keep_in(kept, &received);
  const Function ways[] = {
      [](ZOP_HANDLE server) { return ZopSendDataU(server, nullptr, nullptr); },
      [](ZOP_HANDLE server) { return ZopRaiseU(server, u"FULL"); },
      [](ZOP_HANDLE server) {
        return ZopRaiseErrorMessageU(server, u"FULL", nullptr, u"No seat is left");
      },
      [](ZOP_HANDLE server) {
        EXPECT_EQ(call_back(server), ZOP_OK);
        return ZopSendDataU(server, nullptr, nullptr);
      },
  };
  connect();
  const OwnedTable own = table_of_flights(1);
  const auto call_it = [&] {
    VEM_UC *key, name[ZOP_NAME_UNITS];
    EXPECT_EQ(ZopCallU(client, u"Z_F", nullptr, nullptr), ZOP_OK);
    while (ZopReceiveU(client, nullptr, nullptr, &key) == ZOP_CALL) {
      EXPECT_EQ(ZopGetNameU(client, name), ZOP_OK);
      EXPECT_EQ(ZopSendDataU(client, nullptr, nullptr), ZOP_OK);
    }
  };
  Numbers expected = {1};
  for (const Function& way : ways) {
    EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
    functions[u"Z_F"] = [&](ZOP_HANDLE server) {
      append(kept.get(), 2);
      return way(server);
    };
    call_it();
    expected.push_back(2);
    EXPECT_EQ(numbers_in(own.get()), expected);

    append(own.get(), 3);
    call_it();
    expected.push_back(3);
    EXPECT_EQ(numbers_in(own.get()), expected);
    EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
    EXPECT_EQ(received, expected);
  }
  hang_up();
}

// What a program sends may lie in a table that the unread values change.
TEST_F(CallsBack, AndAnswersBringLinesAsTheProgramSeesThem) {
  OwnedTable kept;
  functions[u"Z_KEEP"] = keep_in(kept);
  const auto row_in = [](ITAB_H table) {
    void* const line = const_cast<void*>(ItGetLineU(table, 1));
    return std::array<ZOP_PARAMETER, 2>{
        {{u"ROW", 3, Flight::type(), sizeof(Flight), line}, ZOP_PARAM_END}};
  };
  Flight got;
  const ZOP_PARAMETER row[] = {ZOP_PARAM(u"ROW", Flight::type(), got), ZOP_PARAM_END};
  VEM_UC *key, name[ZOP_NAME_UNITS];
  const Function ways[] = {
      [&](ZOP_HANDLE server) { return ZopSendDataU(server, row_in(kept.get()).data(), nullptr); },
      [&](ZOP_HANDLE server) {
        return ZopSendDataU(server, nullptr, FlightsParameter(kept.get()));
      },
      [&](ZOP_HANDLE server) {
        ZopCallReceiveU(server, u"Z_BACK", row_in(kept.get()).data(), nullptr, nullptr, &key);
        return ZopSendDataU(server, nullptr, nullptr);
      },
      [&](ZOP_HANDLE server) {
        FlightsParameter flights(kept.get());
        ZopCallReceiveU(server, u"Z_BACK", nullptr, nullptr, flights, &key);
        return ZopSendDataU(server, nullptr, nullptr);
      },
  };
  connect();
  for (const Function& way : ways) {
    functions[u"Z_F"] = way;
    const OwnedTable own = table_of_flights(1), answer = table_of_flights(0);
    EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
    ItDelLineU(own.get(), 1);
    append(own.get(), 9);
    got = {};
    FlightsParameter flights(answer.get());
    if (call(u"Z_F", nullptr, row, flights) == ZOP_CALL) {
      EXPECT_EQ(ZopGetNameU(client, name), ZOP_OK);
      flights = FlightsParameter(nullptr, ZOP_ITMODE_BYVALUE);
      EXPECT_EQ(ZopGetDataU(client, row, flights), ZOP_OK);
      if (flights.table()) got.seats += flights_in(flights.table()).at(0).seats;
      EXPECT_EQ(ZopSendDataU(client, nullptr, flights), ZOP_OK);
      EXPECT_EQ(ZopReceiveU(client, nullptr, nullptr, &key), ZOP_OK);
    } else if (ItFillU(answer.get()) != 0) {
      got = flights_in(answer.get())[0];
    }
    EXPECT_EQ(got.seats, 1);
    EXPECT_EQ(numbers_in(own.get()), Numbers{9});
  }

  // The same of the client's, which then gets the server's changes.
  const OwnedTable own = table_of_flights(1);
  Numbers result;
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    ItDelLineU(kept.get(), 1);
    append(kept.get(), 9);
    const OwnedTable lines = table_of_flights(0);
    EXPECT_EQ(ZopCallReceiveU(server, u"Z_BACK", nullptr, row, FlightsParameter(lines.get()), &key),
              ZOP_OK);
    result = numbers_in(lines.get());
    return ZopSendDataU(server, nullptr, nullptr);
  };
  EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
  EXPECT_EQ(call(u"Z_F"), ZOP_CALL);
  EXPECT_EQ(ZopGetNameU(client, name), ZOP_OK);
  EXPECT_EQ(ZopSendDataU(client, row_in(own.get()).data(), FlightsParameter(own.get())), ZOP_OK);
  EXPECT_EQ(ZopReceiveU(client, nullptr, nullptr, &key), ZOP_OK);
  hang_up();
  EXPECT_EQ(got.seats, 1);
  EXPECT_EQ(result, Numbers{1});
  EXPECT_EQ(numbers_in(own.get()), Numbers{9});
}

// Though the logon handler answers it with an exception, for which its values are received too.
TEST_F(CallsBack, ButACallThatIsRefusedChangesNothing) {
  static bool refuses = false;
  OwnedTable kept;
  functions[u"Z_KEEP"] = keep_in(kept);
  serve = [this](ZOP_HANDLE server) {
    ZopInstallExternalLogonHandlerU(server, [](ZOP_HANDLE judged, auto*, VEM_UC*) -> i32 {
      return refuses && ZopRaiseU(judged, u"NO") == ZOP_OK;
    });
    return serve_by_name(server);
  };
  connect();
  const OwnedTable own = table_of_flights(1);
  EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
  refuses = true;
  append(own.get(), 2);
  EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_EXCEPTION);
  hang_up();
  EXPECT_EQ(numbers_in(kept.get()), Numbers{1});
}

// Changes that the next call has brought to the table don't hide those of the program.
TEST_F(CallsBack, OrNoneLeaveTheLinesThatTheCallerReliesOn) {
  ITAB_H left = nullptr;
  Numbers received;
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights;
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    left = flights.table();
    received = numbers_in(left);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  functions[u"Z_FREE"] = [&](ZOP_HANDLE server) {
    EXPECT_EQ(ZopGetDataU(server, nullptr, nullptr), ZOP_OK);
    const ZOP_RC rc = ZopSendDataU(server, nullptr, nullptr);
    ItFreeU(left);
    ItDeleteU(left);
    return rc;
  };
  connect();
  const OwnedTable own = table_of_flights(1);
  call(u"Z_F", nullptr, nullptr, FlightsParameter(own.get()));
  append(own.get(), 2);
  call(u"Z_FREE");
  EXPECT_EQ(call(u"Z_F", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
  EXPECT_EQ(received, (Numbers{1, 2}));
  hang_up();
  ItDeleteU(left);
}

TEST_F(CallsBack, BringAKeptTableToWhicheverThreadCalls) {
  const OwnedTable own = table_of_flights(1);
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    EXPECT_EQ(ZopGetDataU(server, nullptr, nullptr), ZOP_OK);
    EXPECT_EQ(call_back(server, FlightsParameter(own.get())), ZOP_OK);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  OwnedTable kept;
  const auto call_once = [&] {
    EXPECT_EQ(call_with_helpers(nullptr,
                                [&] {
                                  FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
                                  EXPECT_EQ(ZopGetDataU(client, nullptr, flights), ZOP_OK);
                                  if (!kept) kept.reset(flights.table());
                                  append(kept.get(), 2);
                                  return ZopSendDataU(client, nullptr, nullptr);
                                }),
              ZOP_OK);
  };
  for (int thread = 0; thread < 3; ++thread) std::thread(call_once).join();
  hang_up();
  EXPECT_EQ(numbers_in(own.get()), (Numbers{1, 2, 2, 2}));
}

// Whichever thread of the client's calls, and though yet another reads the table meanwhile.
TEST_F(CallsBack, MayNameWhatTheServerKeeps) {
  const OwnedTable own = table_of_flights(1);
  OwnedTable kept;
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    if (flights.table() && flights.table() != kept.get()) kept.reset(flights.table());
    EXPECT_EQ(ItFillU(own.get()), 1u);
    EXPECT_EQ(call_back(server, FlightsParameter(kept.get())), ZOP_OK);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  const auto call_once = [&](ZOP_TABLE* tables) {
    VEM_UC* key;
    ZOP_RC rc = call(u"Z_F", nullptr, nullptr, tables);
    for (; rc == ZOP_CALL; rc = ZopReceiveU(client, nullptr, tables, &key)) {
      VEM_UC name[ZOP_NAME_UNITS];
      EXPECT_EQ(ZopGetNameU(client, name), ZOP_OK);
      FlightsParameter flights;
      EXPECT_EQ(ZopGetDataU(client, nullptr, flights), ZOP_OK);
      EXPECT_EQ(numbers_in(flights.table()), Numbers{1});
      EXPECT_EQ(ZopSendDataU(client, nullptr, flights), ZOP_OK);
    }
    EXPECT_EQ(rc, ZOP_OK);
  };
  call_once(FlightsParameter(own.get()));
  call_once(nullptr);
  std::thread([&] { call_once(nullptr); }).join();
  call_once(FlightsParameter(own.get()));
  hang_up();
}

TEST_F(CallsBack, BringACopyOfATableThatAnotherThreadMayBeReading) {
  const OwnedTable own = table_of_flights(1);
  OwnedTable kept;
  functions[u"Z_KEEP"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    kept.reset(flights.table());
    return ZopSendDataU(server, nullptr, nullptr);
  };
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    EXPECT_EQ(call_back(server, FlightsParameter(kept.get())), ZOP_OK);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
  const auto answer = [&] {
    FlightsParameter flights;
    EXPECT_EQ(ZopGetDataU(client, nullptr, flights), ZOP_OK);
    EXPECT_EQ(numbers_in(flights.table()), Numbers{1});
    EXPECT_NE(flights.table(), own.get());
    return ZopSendDataU(client, nullptr, flights);
  };
  EXPECT_EQ(call_with_helpers(nullptr, answer), ZOP_OK);
  hang_up();
}

// Each connection of a server may have a thread of its own, and all of them one table.
TEST_F(CallsBack, BringAServersTableWhichTheNextCallsOfAllClientsChange) {
  const OwnedTable board = table_of_flights(1);
  functions[u"Z_GET"] = [&](ZOP_HANDLE server) {
    EXPECT_EQ(call_back(server, FlightsParameter(board.get())), ZOP_OK);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  functions[u"Z_PUT"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    EXPECT_EQ(flights.table(), board.get());
    return ZopSendDataU(server, nullptr, flights);
  };
  struct Client {
    ZOP_HANDLE connection;
    std::thread server;
    OwnedTable kept;
  } clients[2];
  VEM_UC *key, name[ZOP_NAME_UNITS];
  for (Client& each : clients) {
    each.connection = pair.open(unicode_open_info());
    each.server = std::thread([this] {
      const ZOP_HANDLE server = pair.accept();
      serve_by_name(server);
      ZopCloseU(server);
    });
    EXPECT_EQ(ZopCallReceiveU(each.connection, u"Z_GET", nullptr, nullptr, nullptr, &key),
              ZOP_CALL);
    EXPECT_EQ(ZopGetNameU(each.connection, name), ZOP_OK);
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(each.connection, nullptr, flights), ZOP_OK);
    each.kept.reset(flights.table());
    EXPECT_EQ(ZopSendDataU(each.connection, nullptr, nullptr), ZOP_OK);
    EXPECT_EQ(ZopReceiveU(each.connection, nullptr, nullptr, &key), ZOP_OK);
  }
  for (Client& each : clients) {
    append(each.kept.get(), 2);
    FlightsParameter flights(each.kept.get());
    EXPECT_EQ(ZopCallReceiveU(each.connection, u"Z_PUT", nullptr, nullptr, flights, &key), ZOP_OK);
  }
  for (Client& each : clients) {
    ZopCloseU(each.connection);
    each.server.join();
  }
  EXPECT_EQ(numbers_in(board.get()), (Numbers{1, 2, 2}));
}

// The helper calls too, and is called back in its turn, before it changes its caller's table. That
// is the call's until the reply.
TEST_F(CallsBack, WithinOneAnotherReturnTheCallersTables) {
  OwnedTable kept;
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    kept.reset(flights.table());
    VEM_UC* key;
    ZOP_RC rc = ZopCallReceiveU(server, u"Z_BACK", nullptr, nullptr, nullptr, &key);
    for (; rc == ZOP_CALL; rc = ZopReceiveU(server, nullptr, nullptr, &key)) {
      VEM_UC name[ZOP_NAME_UNITS];
      EXPECT_EQ(ZopGetNameU(server, name), ZOP_OK);
      EXPECT_EQ(ZopGetDataU(server, nullptr, nullptr), ZOP_OK);
      EXPECT_EQ(call_back(server), ZOP_OK);
      EXPECT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK);
    }
    EXPECT_EQ(rc, ZOP_OK);
    append(kept.get(), 3);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  const OwnedTable own = table_of_flights(1);
  int calls_back = 0;
  const auto answer = [&] {
    EXPECT_EQ(ZopGetDataU(client, nullptr, nullptr), ZOP_OK);
    if (++calls_back == 1) {
      VEM_UC* key;
      ZOP_RC rc = ZopCallReceiveU(client, u"Z_INNER", nullptr, nullptr, nullptr, &key);
      EXPECT_EQ(rc, ZOP_CALL);
      VEM_UC name[ZOP_NAME_UNITS];
      EXPECT_EQ(ZopGetNameU(client, name), ZOP_OK);
      EXPECT_EQ(ZopGetDataU(client, nullptr, nullptr), ZOP_OK);
      EXPECT_EQ(ZopSendDataU(client, nullptr, nullptr), ZOP_OK);
      EXPECT_EQ(ZopReceiveU(client, nullptr, nullptr, &key), ZOP_OK);
      append(own.get(), 2);
    }
    return ZopSendDataU(client, nullptr, nullptr);
  };
  EXPECT_EQ(call_with_helpers(FlightsParameter(own.get()), answer), ZOP_OK);
  hang_up();
  EXPECT_EQ(numbers_in(own.get()), (Numbers{1, 3}));
}

// Also when the answer has another table of the name under which the kept one came once.
TEST_F(CallsBack, AndAnswersBringChangesOfAKeptTableBesideAnotherOfItsName) {
  OwnedTable kept;
  Numbers received;
  functions[u"Z_KEEP"] = keep_in(kept, &received);
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_BYVALUE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    append(kept.get(), 2);
    return ZopSendDataU(server, nullptr, flights);
  };
  connect();
  const OwnedTable own = table_of_flights(1), other = table_of_flights(3);
  EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
  EXPECT_EQ(call(u"Z_F", nullptr, nullptr, FlightsParameter(other.get())), ZOP_OK);
  EXPECT_EQ(numbers_in(other.get()), (Numbers{1, 2, 3}));
  EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, FlightsParameter(own.get())), ZOP_OK);
  EXPECT_EQ(received, (Numbers{1, 2}));
  hang_up();
}

// The client's answer by value ends what it has in common with the server's table, which then goes
// to another one of the client's. The server's answer brings other lines, and changes nothing
// there.
TEST_F(CallsBack, LeaveATableWithTheOneThatHasGotItLast) {
  OwnedTable kept, clients;
  functions[u"Z_F"] = [&](ZOP_HANDLE server) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    kept.reset(flights.table());
    for (int calls = 0; calls < 2; ++calls) EXPECT_EQ(call_back(server, flights), ZOP_OK);
    const OwnedTable other = table_of_flights(3);
    return ZopSendDataU(server, nullptr, FlightsParameter(other.get()));
  };
  functions[u"Z_CHANGE"] = [&](ZOP_HANDLE server) {
    append(kept.get(), 2);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  u32 mode = ZOP_ITMODE_BYVALUE;
  const auto answer = [&] {
    FlightsParameter flights(nullptr, std::exchange(mode, ZOP_ITMODE_KEEPALIVE));
    EXPECT_EQ(ZopGetDataU(client, nullptr, flights), ZOP_OK);
    if (flights.tables[0].itmode == ZOP_ITMODE_KEEPALIVE) clients.reset(flights.table());
    return ZopSendDataU(client, nullptr, flights);
  };
  const OwnedTable own = table_of_flights(1);
  EXPECT_EQ(call_with_helpers(FlightsParameter(own.get()), answer), ZOP_OK);
  EXPECT_EQ(call(u"Z_CHANGE"), ZOP_OK);
  hang_up();
  EXPECT_EQ(numbers_in(own.get()), (Numbers{1, 2, 3}));
  EXPECT_EQ(numbers_in(clients.get()), (Numbers{1, 2}));
}

}  // namespace delta_served_calls_test
