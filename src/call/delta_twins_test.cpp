// Each side keeps copies of the other's tables, and both change theirs from call to call. Whatever
// they do at random, and whatever becomes of a call, each table holds what its program expects.

#include <list>
#include <optional>

#include "call/test_conversation.h"
#include "call/test_random_tables.h"

namespace delta_twins_test {

constexpr const VEM_UC* kNames[] = {u"A", u"B"};
constexpr u32 kNamed = std::size(kNames);
using Entries = std::array<ZOP_TABLE, kNamed + 1>;

// A table of one side.
struct Twin {
  OwnedTable table;
  Seats seats = {};                    // that it must hold
  Twin* other = nullptr;               // the partner's copy
  bool changed = false;                // since its side's last message
  std::optional<Seats> arriving = {};  // lines of the other, in a message that nobody has read yet
  bool in_call = false;                // its side awaits the reply
  std::optional<Seats> as_sent = {};  // what that will change, if the program has changed the table
  bool is_left = false;               // the program may do with it what it likes, behind the answer
};

void join(Twin& one, Twin& other) {
  one.other = &other;
  other.other = &one;
}
void part(Twin& one) {
  if (one.other) one.other->other = nullptr;
  one.other = nullptr;
}

struct Side {
  ZOP_HANDLE handle = 0;
  std::list<Twin> tables = {};  // in an order that a seed repeats
};

struct Call {
  std::array<Twin*, kNamed> sent;
  std::array<Twin*, kNamed> brought = {};  // to the function, if that has read them
  std::array<std::optional<Seats>, kNamed> answered = {};
  bool raised = false;
};

// The sides take turns, so they can share the dice and the calls.
class DeltaTwins : public ConversationTest, public testing::WithParamInterface<u32> {
 protected:
  // ---- What a program does to its tables --------------------------------------------------------

  bool is_brought(const Twin& twin) const {
    return !calls_.empty() && std::ranges::count(calls_.back().brought, &twin) != 0;
  }

  void change(Twin& twin) {
    const bool is_for_reply = twin.in_call && !is_brought(twin);
    if (is_for_reply && twin.other && !twin.as_sent) twin.as_sent = twin.seats;
    dice_.fill_in(ItAppLineU(twin.table.get()));
    dice_.change(twin.table.get(), dice_.roll(5));
    twin.seats = seats_in(twin.table.get());
    if (is_for_reply) return;
    twin.changed = true;
    if (twin.is_left && !is_brought(twin)) part(twin);
  }

  // But none that both sides would then have changed between two messages.
  void change_some(Side& side) {
    for (Twin& twin : side.tables) {
      const Twin* const other = twin.other;
      const bool is_in_call = twin.in_call || (other && other->in_call);
      const bool may_change = !twin.arriving && (is_in_call || !other || !other->changed);
      if (may_change && dice_.one_in(3)) change(twin);
    }
  }

  void replace_some(Side& side) {
    std::erase_if(side.tables, [this](Twin& twin) {
      const bool is_due = twin.changed || twin.arriving || (twin.other && twin.other->changed);
      const bool is_deleted = !is_due && dice_.one_in(8);
      if (is_deleted) part(twin);
      return is_deleted;
    });
    while (side.tables.size() < 3) side.tables.emplace_back(table_of_flights(0));
  }

  // ---- Messages ---------------------------------------------------------------------------------

  static void receive(Side& side) {
    for (Twin& twin : side.tables) {
      if (!twin.other) twin.as_sent.reset();  // the reply brings no changes any more
      if (!twin.arriving) continue;
      (twin.as_sent ? *twin.as_sent : twin.seats) = *twin.arriving;
      twin.arriving.reset();
    }
  }

  static void send(Side& side) {
    receive(side);  // what the program has not read
    for (Twin& twin : side.tables) {
      if (std::exchange(twin.changed, false) && twin.other) twin.other->arriving = twin.seats;
    }
  }

  static void check(const Side& side) {
    for (const Twin& twin : side.tables) EXPECT_EQ(seats_in(twin.table.get()), twin.seats);
  }

  // ---- Calls ------------------------------------------------------------------------------------

  Twin* any_of(Side& side) {
    Twin& twin = *std::next(side.tables.begin(), dice_.roll(side.tables.size()));
    return twin.arriving || twin.in_call ? nullptr : &twin;
  }

  static ZOP_TABLE entry(u32 name, ITAB_H table, u32 mode = 0) {
    return {kNames[name], 1, Flight::type(), sizeof(Flight), table, mode};
  }

  void make_call(Side& side, Side& partner) {
    Call& call = calls_.emplace_back(Call{{any_of(side), any_of(side)}});
    if (call.sent[0] == call.sent[1]) call.sent[1] = nullptr;
    Entries entries = {};
    for (u32 i = 0, count = 0; i < kNamed; ++i) {
      Twin* const twin = call.sent[i];
      if (!twin) continue;
      entries[count++] = entry(i, twin->table.get());
      twin->in_call = true;
      if (!twin->other) twin->is_left = false;
    }
    send(side);
    VEM_UC *key, name[ZOP_NAME_UNITS];
    ZOP_RC rc = ZopCallReceiveU(side.handle, u"Z_ANY", nullptr, nullptr, entries.data(), &key);
    while (rc == ZOP_CALL) {
      ASSERT_EQ(ZopGetNameU(side.handle, name), ZOP_OK);
      ASSERT_EQ(serve_call(side, partner), ZOP_OK) << error_file();
      rc = ZopReceiveU(side.handle, nullptr, entries.data(), &key);
    }
    ASSERT_EQ(rc, call.raised ? ZOP_EXCEPTION : ZOP_OK) << error_file();
    for (u32 i = 0; i < kNamed; ++i) {
      if (call.sent[i]) conclude(*call.sent[i], call.raised, call.answered[i]);
    }
    receive(side);
    check(side);
    calls_.pop_back();
  }

  // After an exception a program keeps its own changes, and nobody shares them.
  static void conclude(Twin& twin, bool raised, const std::optional<Seats>& answered) {
    twin.in_call = false;
    const std::optional<Seats> as_sent = std::exchange(twin.as_sent, {});
    if (as_sent && raised) {
      part(twin);
      twin.arriving.reset();
    } else if (answered) {
      twin.seats = *answered;
      twin.arriving.reset();
    } else if (as_sent) {
      twin.seats = *as_sent;
    }
  }

  // ---- Functions --------------------------------------------------------------------------------

  ZOP_RC serve_call(Side& side, Side& caller) {
    Call& call = calls_.back();
    const bool is_call_back = calls_.size() > 1;
    check(side);
    change_some(side);
    if (!is_call_back) replace_some(side);
    Entries entries = {};
    const bool reads = !dice_.one_in(3);
    if (reads) read(side, call, entries);
    change_some(side);
    while (!is_call_back && dice_.one_in(3) && !HasFailure()) {
      make_call(side, caller);
      change_some(side);
    }
    return answer(side, call, reads && !dice_.one_in(3) ? entries.data() : nullptr);
  }

  void read(Side& side, Call& call, Entries& entries) {
    for (u32 i = 0; i < kNamed; ++i) {
      entries[i] = entry(i, nullptr, dice_.one_in(2) ? ZOP_ITMODE_KEEPALIVE : 0);
    }
    ASSERT_EQ(ZopGetDataU(side.handle, nullptr, entries.data()), ZOP_OK) << error_file();
    receive(side);
    for (u32 i = 0; i < kNamed; ++i) {
      Twin* const twin = call.sent[i] ? take(side, *call.sent[i], entries[i]) : nullptr;
      EXPECT_EQ(entries[i].ithandle, twin ? twin->table.get() : nullptr);
      call.brought[i] = twin;
    }
    check(side);
  }

  static Twin* take(Side& side, Twin& sent, const ZOP_TABLE& entry) {
    Twin* twin = sent.other;
    const bool is_new = entry.newitab != 0;
    if (is_new) {
      const bool is_copy = twin && twin->as_sent;  // as the reply needs the lines themselves
      part(sent);
      twin = &side.tables.emplace_back(OwnedTable(entry.ithandle), sent.seats);
      if (!is_copy) join(*twin, sent);
    }
    if (twin) twin->is_left = entry.itmode != ZOP_ITMODE_KEEPALIVE && (is_new || twin->is_left);
    return twin;
  }

  ZOP_RC answer(Side& side, Call& call, ZOP_TABLE* tables) {
    call.raised = dice_.one_in(5);
    for (u32 i = 0; i < kNamed; ++i) {
      Twin* const twin = call.brought[i];
      if (!tables || call.raised || !twin) continue;
      call.answered[i] = twin->seats;
      if (twin->other == call.sent[i]) continue;
      part(*twin);  // a table that has lost its twin amid the call goes whole
      part(*call.sent[i]);
    }
    send(side);
    for (u32 i = 0; i < kNamed; ++i) {
      if (!tables || tables[i].newitab != 1) continue;
      part(*call.brought[i]);
      (void)call.brought[i]->table.release();  // the answer deletes it
      side.tables.remove_if([](Twin& twin) { return !twin.table; });
    }
    return call.raised ? ZopRaiseTablesU(side.handle, u"FULL", tables)
                       : ZopSendDataU(side.handle, nullptr, tables);
  }

  Side client_side_, server_side_;
  Dice dice_{GetParam()};
  std::list<Call> calls_;
};

INSTANTIATE_TEST_SUITE_P(Seeds, DeltaTwins, testing::Range(0u, 40u));

TEST_P(DeltaTwins, HoldWhatTheirProgramsExpect) {
  functions[u"Z_ANY"] = [this](ZOP_HANDLE server) {
    server_side_.handle = server;
    return serve_call(server_side_, client_side_);
  };
  for (u32 conversation = 0; conversation < 8; ++conversation) {
    connect(GetParam() % 2 == 0 ? unicode_open_info() : narrow_open_info());
    client_side_ = {client};
    server_side_ = {};
    replace_some(server_side_);
    for (u32 round = 0; round < 12 && !HasFailure(); ++round) {
      SCOPED_TRACE(round);
      change_some(client_side_);
      replace_some(client_side_);
      make_call(client_side_, server_side_);
    }
    hang_up();
  }
}

}  // namespace delta_twins_test
