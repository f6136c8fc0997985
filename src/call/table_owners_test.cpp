// Tables that go from thread to thread, while servers keep copies of them and calls without tables
// carry the changes of both sides.

#include <latch>
#include <thread>

#include "call/call_start.h"
#include "call/test_random_tables.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"

namespace table_owners_test {

void set_all(ITAB_H table, i32 seats) {
  for (u32 line = 1; line <= ItFillU(table); ++line) set_flight(ItGupLineU(table, line), seats);
}

// A connection whose server keeps the table that it has got last.
class Partner {
 public:
  enum Threads { kOne, kOneForEachCall };
  explicit Partner(const TransportPair& pair, Threads threads = kOne)
      : client(pair.open()), server_([this, &pair, threads] { serve(pair.accept(), threads); }) {
    accepted_.wait();
  }
  ~Partner() {
    ZopCloseU(client);
    server_.join();
  }

  void begin_call(const VEM_UC* function, ITAB_H table) const {
    EXPECT_EQ(ZopCallU(client, function, nullptr, FlightsParameter(table)), ZOP_OK);
  }
  void receive(ITAB_H table) const {
    VEM_UC* key;
    EXPECT_EQ(ZopReceiveU(client, nullptr, FlightsParameter(table), &key), ZOP_OK);
  }
  // Answers what the server's table then holds.
  Seats call(const VEM_UC* function, ITAB_H table = nullptr) const {
    VEM_UC* key;
    FlightsParameter flights(table);
    ZOP_TABLE* const tables = table ? flights.tables : nullptr;
    EXPECT_EQ(ZopCallReceiveU(client, function, nullptr, nullptr, tables, &key), ZOP_OK);
    return kept_seats_;
  }

  const ZOP_HANDLE client;
  u32 new_tables = 0;  // that the server has got

 private:
  void serve(ZOP_HANDLE server, Threads threads) {
    accepted_.count_down();
    zop_get_cntl(server)->no_compression = true;  // or its answers would come in one piece
    VEM_UC name[ZOP_NAME_UNITS];
    while (ZopGetNameU(server, name) == ZOP_OK) {
      const auto answer_it = [&] { answer(server, name); };
      threads == kOne ? answer_it() : std::thread(answer_it).join();
    }
    ZopCloseU(server);
  }
  void answer(ZOP_HANDLE server, TextView function) {
    FlightsParameter flights(nullptr, ZOP_ITMODE_KEEPALIVE);
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    if (flights.table() && flights.table() != kept_.get()) {
      kept_.reset(flights.table());
      ++new_tables;
    }
    if (function == u"CHANGE") set_all(kept_.get(), ++changes_);
    if (function == u"APPEND") set_flight(ItAppLineU(kept_.get()), ++changes_);
    kept_seats_ = seats_in(kept_.get());
    EXPECT_EQ(ZopSendDataU(server, nullptr, flights), ZOP_OK);
  }

  OwnedTable kept_;
  Seats kept_seats_;
  i32 changes_ = 1000;
  std::latch accepted_{1};
  std::thread server_;
};

class TableOwners : public ConnectionTest {
 protected:
  TableOwners() {
    ox_cnvrscp_init();
    zop_install_calls();
  }
  static void on_another_thread(const std::function<void()>& work) { std::thread(work).join(); }

  // The connection that is then put into paused rests at its second read, until called is counted
  // down.
  void rest_at_second_read() const {
    ZopDriver driver = pair.driver;
    read = std::exchange(driver.read, [](ZopDriverBlock* block, u8* buffer, u32 room, u32* length) {
      if (block->own_handle == paused && ++reads == 2) {
        reading.count_down();
        called.wait();
      }
      return read(block, buffer, room, length);
    });
    zopio_register_driver(kTypeGateway, driver);
  }
  static inline std::atomic<ZOP_HANDLE> paused;
  static inline std::latch reading{1}, called{1};

  const TransportPair pair;
  const OwnedTable table = table_of_flights(3);
  ITAB_H const own = table.get();

 private:
  static inline decltype(ZopDriver::read) read;
  static inline u32 reads = 0;
};

TEST_F(TableOwners, KeepATableFromTheCallsOfOthers) {
  const Partner partner(pair);
  partner.call(u"KEEP", own);
  on_another_thread([&] { EXPECT_EQ(ItFillU(own), 3u); });  // and may go on reading it
  partner.call(u"CHANGE");
  EXPECT_EQ(seats_in(own), (Seats{1, 2, 3}));
  EXPECT_EQ(partner.call(u"KEEP", own), (Seats{1, 2, 3}));
}

TEST_F(TableOwners, ShareItWithTheServerWhateverOthersCall) {
  const Partner partner(pair);
  for (int round = 0; round < 3; ++round) {
    set_all(own, round);
    EXPECT_EQ(partner.call(u"KEEP", own), Seats(3, round));
    on_another_thread([&] { partner.call(u"NOTHING"); });
  }
  EXPECT_EQ(partner.new_tables, 1u);
}

TEST_F(TableOwners, LoseNothingWhenOthersReadTheTable) {
  const Partner partner(pair);
  partner.call(u"KEEP", own);
  on_another_thread([&] { EXPECT_EQ(ItFillU(own), 3u); });
  EXPECT_EQ(partner.call(u"NOTHING"), (Seats{1, 2, 3}));
  set_flight(ItAppLineU(own), 4);
  on_another_thread([&] { EXPECT_EQ(ItFillU(own), 4u); });
  EXPECT_EQ(partner.call(u"NOTHING"), (Seats{1, 2, 3, 4}));
}

// An empty table that another server gets again has not changed.
TEST_F(TableOwners, GetWhatAServerAddsToAnEmptyTable) {
  const Partner first(pair), second(pair);
  ItFreeU(own);
  first.call(u"KEEP", own);
  second.call(u"KEEP", own);
  EXPECT_EQ(ZopCallU(first.client, u"APPEND", nullptr, nullptr), ZOP_OK);
  second.call(u"KEEP", own);
  VEM_UC* key;
  EXPECT_EQ(ZopReceiveU(first.client, nullptr, nullptr, &key), ZOP_OK);
  EXPECT_EQ(seats_in(own), Seats{1001});
}

// Though the next one may get its mark.
TEST_F(TableOwners, DoNotReturn) {
  const Partner partner(pair);
  on_another_thread([&] { partner.call(u"KEEP", own); });
  on_another_thread([&] { partner.call(u"CHANGE"); });
  EXPECT_EQ(seats_in(own), (Seats{1, 2, 3}));
}

// The former owner calls in the middle of it.
TEST_F(TableOwners, AreThoseWhoReceiveAnAnswer) {
  const OwnedTable large = table_of_flights(2000);
  rest_at_second_read();
  const Partner first(pair), second(pair);
  second.call(u"KEEP", large.get());
  first.begin_call(u"CHANGE", large.get());
  paused = first.client;
  std::thread receiver([&] { first.receive(large.get()); });
  reading.wait();
  second.call(u"NOTHING");
  called.count_down();
  receiver.join();
  EXPECT_EQ(second.call(u"KEEP", large.get()), Seats(2000, 1001));
}

TEST_F(TableOwners, OfKeptTablesAreAllThreadsThatServeTheConnection) {
  const Partner partner(pair, Partner::kOneForEachCall);
  partner.call(u"KEEP", own);
  Seats expected = {1, 2, 3};
  for (i32 n = 4; n < 8; ++n) {
    set_flight(ItAppLineU(own), n);
    expected.push_back(n);
    EXPECT_EQ(partner.call(u"NOTHING"), expected);
  }
  partner.call(u"CHANGE");
  EXPECT_EQ(seats_in(own), Seats(7, 1001));
}

// Each finds the lines of one state, whoever has left it.
TEST_F(TableOwners, TakeTurns) {
  const Partner partners[] = {Partner(pair), Partner(pair), Partner(pair)};
  std::mutex turn;
  const auto work = [&](u32 number) {
    Dice dice(number);
    for (i32 round = 0; round < 200 && !HasFailure(); ++round) {
      if (dice.one_in(2)) partners[number].call(u"CHANGE");
      const std::lock_guard guard(turn);
      const Seats seats = seats_in(own);
      ASSERT_EQ(seats, Seats(3, seats[0]));
      if (dice.one_in(3)) set_all(own, round);
      if (dice.one_in(3)) {
        const Seats sent = seats_in(own);
        ASSERT_EQ(partners[number].call(u"KEEP", own), sent);
      }
    }
  };
  set_all(own, 1);
  for (const Partner& partner : partners) partner.call(u"KEEP", own);
  std::vector<std::jthread> threads;
  for (u32 number = 0; number < std::size(partners); ++number) threads.emplace_back(work, number);
}

}  // namespace table_owners_test
