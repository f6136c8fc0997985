// Whatever a program does with the tables of a call before it receives the reply, they then hold
// what whole tables would have brought. So each test also runs without deltas.

#include "call/delta_registry.h"

#include <array>
#include <deque>
#include <latch>
#include <thread>

#include "call/call_start.h"
#include "call/test_random_tables.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"

namespace delta_sent_tables_test {

using Tables = std::array<ZOP_TABLE, 3>;
constexpr const VEM_UC* kNames[] = {u"A", u"B"};

enum class Plan {
  kAnswer,
  kCallBack,  // ... before it answers
  kRaise,     // ... an exception instead, with the tables as they came
};

// What is under way on one connection. The side whose turn it is has it to itself.
struct Exchange {
  Plan plan;
  std::vector<ITAB_H> tables;
  std::map<VEM_UC, Seats> sent = {}, answered = {};
};

// The tables of a thread, and what they hold while no call has them.
struct Program {
  explicit Program(u32 seed) : dice(seed) {
    while (own.size() < 4) expected[own.emplace_back(table_of_flights(3)).get()] = {1, 2, 3};
  }
  ITAB_H any() { return own[dice.roll(own.size())].get(); }
  void note(ITAB_H table, const Seats& seats) {
    if (expected.contains(table)) expected[table] = seats;
  }
  void change(ITAB_H table) {
    dice.change(table, dice.one_in(60) ? 600 : dice.roll(6));
    note(table, seats_in(table));
  }
  void check() {
    for (const auto& [table, seats] : expected) {
      if (calls_with[table] != 0) continue;
      EXPECT_EQ(seats_in(table), seats);
    }
  }

  Dice dice;
  std::vector<OwnedTable> own, kept;
  std::map<ITAB_H, Seats> expected;
  std::map<ITAB_H, u32> calls_with;
};

Tables entries(Dice& dice) {
  Tables tables = {};
  for (u32 i = 0; i < std::size(kNames); ++i) {
    tables[i] = {.name = kNames[i], .nlen = 1, .type = Flight::type(), .leng = sizeof(Flight)};
    tables[i].itmode = dice.roll(3);
  }
  return tables;
}

std::map<VEM_UC, Seats> contents(const Tables& tables) {
  std::map<VEM_UC, Seats> seats;
  for (const ZOP_TABLE& entry : tables) {
    if (entry.ithandle) seats[*entry.name] = seats_in(entry.ithandle);
  }
  return seats;
}

// One end of a connection. Both serve calls alike.
class Side {
 public:
  Side(ZOP_HANDLE connection, Program& owner, std::deque<Exchange>& open_calls)
      : handle(connection), program(owner), calls(open_calls) {}

  void make_call(Tables& tables, Plan plan) {
    Exchange& call = calls.emplace_back(plan);
    for (const ZOP_TABLE& entry : tables) {
      if (entry.ithandle) ++program.calls_with[call.tables.emplace_back(entry.ithandle)];
    }
    call.sent = contents(tables);
    ASSERT_EQ(ZopCallU(handle, u"Z_ANY", nullptr, tables.data()), ZOP_OK);
  }

  void receive(Tables& tables) {
    VEM_UC *key, name[ZOP_NAME_UNITS];
    ZOP_RC rc = ZopReceiveU(handle, nullptr, tables.data(), &key);
    for (; rc == ZOP_CALL; rc = ZopReceiveU(handle, nullptr, tables.data(), &key)) {
      ASSERT_EQ(ZopGetNameU(handle, name), ZOP_OK);
      program.change(program.any());
      serve();
      program.change(program.any());
    }
    ASSERT_EQ(rc, calls.back().plan == Plan::kRaise ? ZOP_EXCEPTION : ZOP_OK);
    for (const ZOP_TABLE& entry : tables) {
      if (rc != ZOP_OK || !entry.ithandle) continue;
      const Seats& answered = calls.back().answered[*entry.name];
      EXPECT_EQ(seats_in(entry.ithandle), answered);
      program.note(entry.ithandle, answered);
    }
    end_call();
  }

  void end_call() {
    for (ITAB_H table : calls.back().tables) --program.calls_with[table];
    calls.pop_back();
    program.check();
  }

  void serve() {
    Exchange& call = calls.back();
    Tables tables = entries(program.dice);
    ASSERT_EQ(ZopGetDataU(handle, nullptr, tables.data()), ZOP_OK);
    EXPECT_EQ(contents(tables), call.sent);
    for (const ZOP_TABLE& entry : tables) {
      if (entry.newitab == 2) program.kept.emplace_back(entry.ithandle);
    }
    if (call.plan == Plan::kRaise) {
      ASSERT_EQ(ZopRaiseTablesU(handle, u"DEAF", tables.data()), ZOP_OK);
      return;
    }
    change(tables);
    while (call.plan == Plan::kCallBack && calls.size() < 4 && !program.dice.one_in(3)) {
      call_back(tables);
      change(tables);
    }
    call.answered = contents(tables);
    ASSERT_EQ(ZopSendDataU(handle, nullptr, tables.data()), ZOP_OK);
  }

  const ZOP_HANDLE handle;
  Program& program;

 private:
  void change(const Tables& tables) {
    for (const ZOP_TABLE& entry : tables) {
      if (entry.ithandle) program.change(entry.ithandle);
    }
  }

  // With a table of the program's, and perhaps one of those that the call has brought.
  void call_back(const Tables& brought) {
    Tables tables = entries(program.dice);
    ITAB_H& first = tables[program.dice.roll(2)].ithandle = program.any();
    ITAB_H& second = tables[&first == &tables[0].ithandle].ithandle;
    if (program.dice.one_in(2)) second = brought[program.dice.roll(2)].ithandle;
    if (second == first) second = nullptr;
    make_call(tables, Plan::kCallBack);
    receive(tables);
  }

  std::deque<Exchange>& calls;
};

// A connection whose server runs on a thread of its own.
class Partner {
 public:
  // One after the other, as accepts take the oldest open.
  Partner(const TransportPair& pair, Program& program, u32 seed,
          const std::lock_guard<std::mutex>& = std::lock_guard(opening_))
      : client(pair.open(), program, calls_) {
    std::latch accepted(1);
    server_ = std::thread([&, seed] {
      Program own(seed);
      Side server(pair.accept(), own, calls_);
      accepted.count_down();
      VEM_UC name[ZOP_NAME_UNITS];
      while (ZopGetNameU(server.handle, name) == ZOP_OK) server.serve();
      ZopCloseU(server.handle);
    });
    accepted.wait();
  }
  ~Partner() {
    ZopCloseU(client.handle);
    server_.join();
  }

 private:
  static inline std::mutex opening_;
  std::deque<Exchange> calls_;
  std::thread server_;

 public:
  Side client;
  Tables arguments = {};  // of the call that awaits its reply
  Plan plan = Plan::kAnswer;
};

class SentTables : public ConnectionTest,
                   public testing::WithParamInterface<std::tuple<u32, bool>> {
 protected:
  SentTables() {
    ox_cnvrscp_init();
    zop_install_calls();
    zop_settings.no_delta = std::get<1>(GetParam());
  }
  void let_clients_cancel() const {
    ZopDriver driver = pair.driver;
    driver.cancel = [](ZopDriverBlock*, u32) { return 0; };
    zopio_register_driver(kTypeGateway, driver);
  }
  const u32 seed = std::get<0>(GetParam());
  TransportPair pair;
};

INSTANTIATE_TEST_SUITE_P(Seeds, SentTables,
                         testing::Combine(testing::Range(0u, 2u), testing::Bool()));

TEST_P(SentTables, HoldWhatTheReplyToEachOfSeveralCallsHolds) {
  Program program(seed);
  Dice& dice = program.dice;
  let_clients_cancel();
  std::deque<Partner> partners;
  while (partners.size() < 3) partners.emplace_back(pair, program, seed * 10 + partners.size());
  for (u32 step = 0; step < 500 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    if (dice.one_in(2)) program.change(program.any());
    Partner& partner = partners[dice.roll(partners.size())];
    Side& client = partner.client;
    Tables& arguments = partner.arguments;
    if (!arguments[0].name) {
      arguments = entries(dice);
      const u32 first = dice.roll(program.own.size());
      for (u32 i = 0; i < 2; ++i) {
        arguments[i].ithandle = program.own[(first + i) % program.own.size()].get();
      }
      client.make_call(arguments, partner.plan = static_cast<Plan>(dice.roll(3)));
      continue;
    }
    if (partner.plan == Plan::kAnswer && dice.one_in(4)) {
      while (ox_zoplisten(client.handle) != ZOPIO_OK) continue;
      EXPECT_EQ(ZopCancelU(client.handle, ZOP_CANCEL_HARD), ZOP_CANCELED);
      client.end_call();
    } else {
      // What the receive does not list stays as it is.
      if (dice.one_in(3)) arguments[1] = {};
      client.receive(arguments);
    }
    arguments = {};
  }
  for (Partner& partner : partners) {
    if (partner.arguments[0].name) partner.client.receive(partner.arguments);
  }
}

// Each thread has a connection. It may hand a table on while its own call has not been answered.
TEST_P(SentTables, GoFromThreadToThread) {
  struct Shared {
    OwnedTable table;
    Seats seats;
  };
  std::mutex mutex;
  std::deque<Shared> pool;
  while (pool.size() < 4) pool.emplace_back(table_of_flights(3), Seats{1, 2, 3});
  const auto hand_on = [&](Shared shared) {
    shared.seats = seats_in(shared.table.get());
    const std::lock_guard guard(mutex);
    pool.push_back(std::move(shared));
  };
  const auto take = [&] {
    const std::lock_guard guard(mutex);
    Shared shared = std::move(pool.front());
    pool.pop_front();
    return shared;
  };
  const auto work = [&](u32 number) {
    Program program(seed * 10 + number);
    Partner partner(pair, program, seed * 10 + number + 5);
    for (u32 step = 0; step < 100 && !HasFailure(); ++step) {
      Shared shared = take();
      EXPECT_EQ(seats_in(shared.table.get()), shared.seats);
      program.dice.change(shared.table.get(), program.dice.roll(6));
      Tables arguments = entries(program.dice), none = arguments;
      arguments[program.dice.roll(2)].ithandle = shared.table.get();
      const u32 choice = program.dice.roll(3);
      partner.client.make_call(choice == 0 ? none : arguments, Plan::kCallBack);
      if (choice != 1) hand_on(std::move(shared));
      partner.client.receive(choice == 1 ? arguments : none);
      if (choice == 1) hand_on(std::move(shared));
    }
  };
  std::vector<std::jthread> threads;
  for (u32 number = 0; number < 3; ++number) threads.emplace_back(work, number);
}

// Which is not allowed while the connection is in use, but must not touch what is gone.
TEST_P(SentTables, MayBeDeletedByAnotherThreadThanTheServers) {
  std::thread other;
  const auto serve = [&](ZOP_HANDLE server) {
    VEM_UC name[ZOP_NAME_UNITS];
    while (ZopGetNameU(server, name) == ZOP_OK) {
      FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
      ASSERT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
      if (other.joinable() && name[0] == u'J') other.join();
      ASSERT_EQ(ZopSendDataU(server, nullptr, flights), ZOP_OK);
      if (!flights.table()) continue;
      other = std::thread([kept = flights.table()] {
        for (i32 n = 0; n < 20; ++n) set_flight(ItAppLineU(kept), n);
        ItDeleteU(kept);
      });
    }
    ZopCloseU(server);
  };
  std::jthread server([&] { serve(pair.accept()); });
  const ZOP_HANDLE client = pair.open();
  const OwnedTable own = table_of_flights(3);
  VEM_UC* key;
  for (i32 round = 0; round < 100; ++round) {
    FlightsParameter flights(own.get());
    ASSERT_EQ(ZopCallReceiveU(client, u"KEEP", nullptr, nullptr, flights, &key), ZOP_OK);
    for (const VEM_UC* name : {u"ANY", u"ANY", u"JOIN"}) {
      for (i32 n = 0; n < 100; ++n) set_flight(ItGupLineU(own.get(), 2), round);
      ASSERT_EQ(ZopCallReceiveU(client, name, nullptr, nullptr, nullptr, &key), ZOP_OK);
    }
    EXPECT_EQ(seats_in(own.get()), (Seats{1, round, 3}));
  }
  ZopCloseU(client);
}

}  // namespace delta_sent_tables_test
