// Client and server do things to their tables at random. Whatever the deltas make of it, the one
// that serves a call sees what the caller holds, and the caller gets what the answer holds.

#include <array>
#include <deque>

#include "call/test_conversation.h"
#include "call/test_random_tables.h"

namespace delta_model_test {

constexpr const VEM_UC* kNames[] = {u"A", u"B", u"C"};
constexpr u32 kTables = std::size(kNames);

using Entries = std::array<ZOP_TABLE, kTables + 1>;

// What has happened to one call, by the names of its tables.
struct Exchange {
  std::map<VEM_UC, Seats> sent, answered;
  std::map<VEM_UC, Seats> left;  // in the tables that the call has brought
  bool raised = false;
};

// One end of a connection. The two take turns, so they can share the dice and the calls.
struct Side {
  std::vector<OwnedTable> own;
  std::vector<OwnedTable> kept;
};

class DeltaModel : public ConversationTest, public testing::WithParamInterface<u32> {
 protected:
  u32 roll(std::size_t sides) { return dice_.roll(sides); }
  void change(ITAB_H table) { dice_.change(table, roll(150) == 0 ? 700 : roll(3) * roll(4)); }

  OwnedTable new_table() {
    OwnedTable table = table_of_flights(0);
    for (u32 left = roll(30) == 0 ? 150 : roll(6); left != 0; --left) {
      dice_.fill_in(ItAppLineU(table.get()));
    }
    return table;
  }

  // Some of the names, in any order.
  Entries entries(u32 count) {
    Entries all = {};
    for (u32 i = 0; i < kTables; ++i) all[i] = {kNames[i], 1, type_, sizeof(Flight)};
    if (roll(4) == 0) std::swap(all[roll(kTables)], all[roll(kTables)]);
    all[count] = {};
    return all;
  }

  void make_call(Side& side, ZOP_HANDLE handle) {
    Entries tables = entries(roll(4) == 0 ? roll(kTables) : kTables);
    Exchange& exchange = calls_.emplace_back();
    const u32 first = roll(3) == 0 ? roll(side.own.size()) : 0;
    for (u32 i = 0; tables[i].name; ++i) {
      OwnedTable& table = side.own[(first + i) % side.own.size()];
      if (roll(20) == 0) table = new_table();
      change(tables[i].ithandle = table.get());
    }
    if (tables[0].name && tables[1].name && roll(15) == 0) tables[1].ithandle = tables[0].ithandle;
    for (u32 i = 0; tables[i].name; ++i)
      exchange.sent[*tables[i].name] = seats_in(tables[i].ithandle);
    std::map<ITAB_H, Seats> before;
    for (const OwnedTable& table : side.own) before[table.get()] = seats_in(table.get());

    VEM_UC* key;
    ZOP_RC rc = ZopCallReceiveU(handle, u"Z_ANY", nullptr, nullptr, tables.data(), &key);
    while (rc == ZOP_CALL) {
      VEM_UC name[ZOP_NAME_UNITS];
      ASSERT_EQ(ZopGetNameU(handle, name), ZOP_OK);
      const auto serve_it = [&] { EXPECT_EQ(serve_call(side, handle), ZOP_OK) << error_file(); };
      roll(2) == 0 ? serve_it() : std::thread(serve_it).join();
      rc = ZopReceiveU(handle, nullptr, tables.data(), &key);
    }
    ASSERT_EQ(rc, exchange.raised ? ZOP_EXCEPTION : ZOP_OK) << error_file();
    for (const auto& [table, seats] : before) check(table, seats, tables, exchange);
    calls_.pop_back();
  }

  // A shared table follows the partner's copy even when the answer leaves it out.
  void check(ITAB_H table, const Seats& before, const Entries& tables, const Exchange& exchange) {
    std::vector<Seats> answers, others = {before};
    for (const ZOP_TABLE& entry : tables) {
      if (!entry.name || entry.ithandle != table) continue;
      if (exchange.answered.contains(*entry.name))
        answers.push_back(exchange.answered.at(*entry.name));
      if (exchange.left.contains(*entry.name)) others.push_back(exchange.left.at(*entry.name));
    }
    const std::vector<Seats>& allowed = answers.empty() ? others : answers;
    EXPECT_NE(std::ranges::find(allowed, seats_in(table)), allowed.end())
        << testing::PrintToString(seats_in(table)) << " for " << testing::PrintToString(allowed);
  }

  ZOP_RC serve_call(Side& side, ZOP_HANDLE handle) {
    Exchange& exchange = calls_.back();
    if (roll(25) == 0) {
      exchange.raised = roll(2) == 0;
      return exchange.raised ? ZopRaiseU(handle, u"DEAF") : ZopSendDataU(handle, nullptr, nullptr);
    }
    Entries tables = entries(roll(6) == 0 ? roll(kTables) : kTables);
    for (ZOP_TABLE& entry : tables)
      entry.itmode = roll(2) == 0 ? roll(3) : u32{ZOP_ITMODE_KEEPALIVE};
    if (const ZOP_RC rc = ZopGetDataU(handle, nullptr, tables.data())) return rc;
    const std::span<ZOP_TABLE> wanted(tables.begin(),
                                      std::ranges::find(tables, nullptr, &ZOP_TABLE::name));
    for (const ZOP_TABLE& entry : wanted) {
      EXPECT_EQ(entry.ithandle != nullptr, exchange.sent.contains(*entry.name));
      if (!entry.ithandle) continue;
      EXPECT_EQ(seats_in(entry.ithandle), exchange.sent[*entry.name]) << char(*entry.name);
      if (entry.newitab == 2) side.kept.emplace_back(entry.ithandle);
      linked += entry.newitab == 0;
    }
    for (const ZOP_TABLE& entry : wanted) {
      if (!entry.ithandle) continue;
      change(entry.ithandle);
      exchange.left[*entry.name] = seats_in(entry.ithandle);
    }
    while (calls_.size() == 1 && roll(6) == 0 && !HasFailure()) make_call(side, handle);
    const OwnedTable replacement = rearrange(side, wanted);
    exchange.raised = roll(8) == 0;
    if (exchange.raised) return ZopRaiseTablesU(handle, u"FULL", tables.data());
    for (const ZOP_TABLE& entry : wanted) {
      if (entry.ithandle) exchange.answered[*entry.name] = seats_in(entry.ithandle);
    }
    return ZopSendDataU(handle, nullptr, tables.data());
  }

  // Swaps tables, answers with others, and deletes kept ones. Gives one that serves this once.
  OwnedTable rearrange(Side& side, std::span<ZOP_TABLE> tables) {
    if (tables.empty()) return nullptr;
    ZOP_TABLE& entry = tables[roll(tables.size())];
    ZOP_TABLE& other = tables[roll(tables.size())];
    const u32 choice = roll(16);
    if (choice == 0 && entry.ithandle && other.ithandle) {
      std::swap(entry.ithandle, other.ithandle);
      std::swap(entry.newitab, other.newitab);
    }
    if (choice == 1 && !side.kept.empty()) {
      const auto doomed = side.kept.end() - 1 - roll(std::min<std::size_t>(side.kept.size(), 6));
      for (ZOP_TABLE& table : tables) {
        if (table.ithandle == doomed->get()) table.ithandle = nullptr, table.newitab = 0;
      }
      side.kept.erase(doomed);
    }
    if (entry.newitab == 1 || entry.newitab == 3) return nullptr;
    if (choice == 2 && !side.kept.empty()) {
      entry.ithandle =
          side.kept[side.kept.size() - 1 - roll(std::min<std::size_t>(side.kept.size(), 6))].get();
    }
    if (choice == 3 && other.newitab != 1 && other.newitab != 3) entry.ithandle = other.ithandle;
    if (choice != 4) return nullptr;
    OwnedTable replacement = new_table();
    entry.ithandle = replacement.get();
    entry.newitab = 0;
    return replacement;
  }

  Side client_side, server_side;
  u32 linked = 0;

 private:
  const ZOP_TYPEHANDLE type_ = Flight::type();
  Dice dice_{GetParam()};
  std::deque<Exchange> calls_;
};

INSTANTIATE_TEST_SUITE_P(Seeds, DeltaModel, testing::Range(0u, 8u));

TEST_P(DeltaModel, BothSidesHoldWhatWholeTablesWouldGiveThem) {
  for (Side* side : {&client_side, &server_side}) {
    while (side->own.size() < 5) side->own.push_back(new_table());
  }
  functions[u"Z_ANY"] = [this](ZOP_HANDLE server) { return serve_call(server_side, server); };
  connect(GetParam() % 2 == 0 ? unicode_open_info() : narrow_open_info());
  for (u32 round = 0; round < 600 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    make_call(client_side, client);
    sent_by(kRoleClient);
    sent_by(kRoleServer);
  }
  hang_up();
  EXPECT_GT(linked, 100u);  // or it has not been a test of deltas
}

}  // namespace delta_model_test
