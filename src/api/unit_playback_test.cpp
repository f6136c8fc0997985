// Units from end to end: a client ships them to a server that keeps a book of ids.
#include "api/unit_playback.h"

#include <filesystem>
#include <set>

#include "api/structure_installation.h"
#include "api/test_serving.h"
#include "api/unit_records.h"
#include "core/environment_cache.h"

namespace unit_playback_test {

constexpr VEM_UC kTid[] = u"0A0000010001000000010001";
constexpr VEM_UC kOtherTid[] = u"0A0000010001000000010002";

class UnitTest : public ServingTest {
 public:
  UnitTest() {
    self = this;
    ZopInstallTransactionControl2U(check, commit, rollback, confirm);
    ZopInstallFunctionU(u"Z_BOOK", book, nullptr);
  }

  static i32 check(const VEM_UC* tid, ZOP_HANDLE handle) {
    self->note("check", handle);
    return self->check_fails ? -5 : self->executed.contains(tid) ? 7 : 0;
  }
  static i32 commit(const VEM_UC* tid, ZOP_HANDLE handle) {
    self->note("commit", handle);
    if (self->commit_fails) return 1;
    self->executed.insert(tid);
    self->booked.insert(self->booked.end(), self->pending.begin(), self->pending.end());
    self->pending.clear();
    return 0;
  }
  static void rollback(const VEM_UC*, ZOP_HANDLE handle, i32 still_open) {
    self->note(still_open ? "rollback" : "rollback-closed", handle);
    self->pending.clear();
    zop_set_message(u"what a rollback may leave");
  }
  static void confirm(const VEM_UC* tid, ZOP_HANDLE handle) {
    self->note("confirm", handle);
    self->executed.erase(tid);
  }
  static ZOP_RC book(ZOP_HANDLE handle) {
    ZOP_XSTRING value = ZOP_XSTRING_INIT;
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"VALUE", ZOPTYPE_XSTRING, value), {}};
    const ZOP_RC rc = ZopGetDataU(handle, importing, nullptr);
    self->pending.emplace_back(value.data, value.data + value.length);
    ZopResizeXStringU(&value, 0);
    if (rc != ZOP_OK) return rc;
    self->note("book", ox_ZopPlaybackOrgHandle(handle));
    return self->answer(handle);
  }
  static ZOP_RC succeed(ZOP_HANDLE handle) { return ZopSendDataU(handle, nullptr, nullptr); }

  void note(const std::string& step, ZOP_HANDLE handle) {
    steps += (steps.empty() ? "" : " ") + step;
    if (step == lose_connection_at) ZopCloseU(handle);
    if (step == break_answer_at) SetErrorState(handle, ZOPIO_ERROR_DEALLOCATED, 0);
  }
  std::string take_steps() { return std::exchange(steps, {}); }

  ZOP_RC send(const VEM_UC* tid = kTid, const VEM_UC* function = u"Z_BOOK") {
    ZOP_XSTRING value = {static_cast<u32>(payload.size()), payload.data()};
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"VALUE", ZOPTYPE_XSTRING, value), {}};
    return ZopIndirectCallExU(client, function, importing, nullptr, tid);
  }

  // A unit as a system makes it, with any number of calls.
  struct Unit {
    void add(const VEM_UC* function, const VEM_UC* tid = kTid, ZOP_TABLE* tables = nullptr,
             const ZOP_PARAMETER* importing = nullptr) {
      UnitStateLine line = UnitStateLine::blank();
      set_padded(line.key.tid, tid);
      set_padded(line.function, function);
      set_padded(line.queue, u"QUEUE");
      std::memcpy(ItAppLineU(state.get()), &line, sizeof line);
      const UnitDataPrefix prefix = {line.key, {}};
      EXPECT_EQ(ox_ZopPlaybackCall(function, importing, tables, data.get(), &prefix, 132, 0), 0);
    }
    std::array<ZOP_TABLE, 3> tables() const {
      return {entry(u"STATE", state), entry(u"DATA", data, zop_system_types.unit_data)};
    }
    OwnedTable state = text_table(466);
    OwnedTable data = text_table(kUnitDataWidth / 2);
  };
  ZOP_RC ship(const Unit& unit) {
    return call(u"AZOP_DEST_SHIP", nullptr, nullptr, unit.tables().data());
  }

  static inline UnitTest* self;
  Bytes payload = {1, 2, 3};
  std::function<ZOP_RC(ZOP_HANDLE)> answer = succeed;
  bool check_fails = false, commit_fails = false;
  std::string lose_connection_at, break_answer_at, steps;
  std::set<std::u16string> executed;
  std::vector<Bytes> pending, booked;
};

TEST_F(UnitTest, IsExecutedOnceHoweverOftenItIsSent) {
  connect();
  VEM_UC tid[ZOP_TID_LENGTH];  // no terminator
  ASSERT_EQ(ZopCreateTransIDU(client, tid), ZOP_OK);
  EXPECT_EQ(send(tid), ZOP_OK);
  EXPECT_EQ(take_steps(), "check book commit");
  EXPECT_EQ(executed, std::set{std::u16string(tid, ZOP_TID_LENGTH)});
  EXPECT_EQ(send(tid), ZOP_OK);
  reconnect();
  EXPECT_EQ(send(tid), ZOP_OK);
  EXPECT_EQ(ZopConfirmTransIDU(client, tid), ZOP_OK);
  EXPECT_EQ(take_steps(), "check check confirm");
  EXPECT_EQ(booked, std::vector<Bytes>(1, payload));
  EXPECT_TRUE(executed.empty());
}

TEST_F(UnitTest, IsSentByTheFormWithARecordButNotByTheOldOnes) {
  connect();
  ZOP_XSTRING value = {static_cast<u32>(payload.size()), payload.data()};
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"VALUE", ZOPTYPE_XSTRING, value), {}};
  const ZOP_EXT_PARAMETERS parameters = {.send = importing};
  EXPECT_EQ(ZopIndirectCallExExtU(client, &parameters, u"Z_BOOK", kTid), ZOP_OK);
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
  EXPECT_EQ(ZopIndirectCallU(), ZOP_CALL_NOT_SUPPORTED);
  EXPECT_EQ(ZopIndirectCallExtU(client, &parameters, u"Z_BOOK", kOtherTid), ZOP_CALL_NOT_SUPPORTED);
#pragma GCC diagnostic pop
  EXPECT_EQ(booked, std::vector<Bytes>(1, payload));
}

TEST_F(UnitTest, NamesItsUserAndPartnerToItsThread) {
  Unit unit;
  unit.add(u"Z_BOOK");
  auto& line = *static_cast<UnitStateLine*>(ItGupLineU(unit.state.get(), 1));
  set_padded(line.user, u"TWELVELETTER");
  set_padded(line.key.destination, u"PLANT");
  VEM_UC user[13] = {}, partner[33] = {};
  answer = [&](ZOP_HANDLE handle) { return zop_get_thread_hooks(user, partner), succeed(handle); };
  connect();
  ASSERT_EQ(ship(unit), ZOP_OK);
  EXPECT_EQ(user + (u" at " + trimmed(partner)), u"TWELVELETTER at PLANT");
}

TEST_F(UnitTest, ArrivesWholeWhereverItsLinesEnd) {
  std::vector<u32> sizes = {0, 1785, 1786, 100'000};
  for (u32 size = 1100; size < 1785; ++size) sizes.push_back(size);  // one ends with its line
  for (const ZopOpenInfo& info : {unicode_open_info(), narrow_open_info()}) {
    reconnect(info);
    for (const u32 size : sizes) {
      payload.resize(size);
      for (u32 at = 0; at < size; ++at) payload[at] = static_cast<u8>(at * 7 + at / 251);
      ASSERT_EQ(send(), ZOP_OK) << size;
      ASSERT_EQ(std::exchange(booked, {}), std::vector<Bytes>(1, payload)) << size;
      executed.clear();
    }
  }
}

TEST_F(UnitTest, ArrivesAlsoWhenItsCallerWritesInThePartnersCodePage) {
  for (const ZopOpenInfo& info : {unicode_open_info(), narrow_open_info()}) {
    reconnect(info);
    ASSERT_EQ(call(u"ZOP_PING"), ZOP_OK);
    ASSERT_EQ(ZopSetCodePageU(client, u"*"), ZOP_OK);
    EXPECT_EQ(call(u"ZOP_PING"), ZOP_OK);
    EXPECT_EQ(send(), ZOP_OK);
    EXPECT_EQ(std::exchange(booked, {}), std::vector<Bytes>(1, payload));
    executed.clear();
  }
}

TEST_F(UnitTest, FailsAndIsRolledBackHoweverItsFunctionFails) {
  const std::pair<ZOP_ONCALL, TextView> failures[] = {
      {[](ZOP_HANDLE h) { return ZopRaiseU(h, u"full"); }, u"FULL raised by external server"},
      {[](ZOP_HANDLE h) { return ZopRaiseErrorMessageU(h, u"E", nullptr, u"text"); }, u"E raised"},
      {[](ZOP_HANDLE h) { return ZopAbortU(h, u"gave up"), ZOP_RC{ZOP_OK}; }, u"gave up"},
      {[](ZOP_HANDLE h) { return ZopAbortU(h, u"gave up"), succeed(h); }, u"gave up"},
      {[](ZOP_HANDLE) -> ZOP_RC { return ZOP_FAILURE; }, u"aborted without message"},
      {[](ZOP_HANDLE) -> ZOP_RC { return ZOP_CLOSED; }, u"aborted without message"},
      {[](ZOP_HANDLE) -> ZOP_RC { return ZOP_OK; }, u"Z_BOOK has returned without an answer"},
      {[](ZOP_HANDLE h) { return ZopCloseU(h), ZOP_RC{ZOP_CLOSED}; }, u""},
      {[](ZOP_HANDLE h) { return ZopCloseU(h), ZOP_RC{ZOP_OK}; }, u""},
      {[](ZOP_HANDLE h) { return zop_call_partner(h, u"Z_CALL_BACK"); }, u""},
  };
  for (const auto& [fail, reason] : failures) {
    SCOPED_TRACE(&fail - &failures[0].first);
    reconnect();
    answer = fail;
    EXPECT_EQ(send(), ZOP_SYS_EXCEPTION);
    const ToldError error = ToldError::ask();
    EXPECT_NE(error.message.find(reason), TextView::npos) << testing::PrintToString(error);
    client = 0;  // freed by the question
    hang_up();
    EXPECT_EQ(take_steps(), "check book rollback");
  }
  EXPECT_TRUE(booked.empty());
  answer = succeed;
  reconnect();
  EXPECT_EQ(send(), ZOP_OK);
  EXPECT_EQ(booked.size(), 1u);
}

TEST_F(UnitTest, IsRolledBackBeforeItLetsAnExceptionOfItsProgramGoOn) {
  struct OutOfStock {};
  serve = [dispatch = serve](ZOP_HANDLE server) {
    try {
      return dispatch(server);
    } catch (const OutOfStock&) {
      self->note("caught", 0);
      return ZOP_RC{ZOP_FAILURE};
    }
  };
  answer = [](ZOP_HANDLE) -> ZOP_RC { throw OutOfStock(); };
  connect();
  EXPECT_NE(send(), ZOP_OK);
  hang_up();
  EXPECT_EQ(take_steps(), "check book rollback caught");
}

TEST_F(UnitTest, FailsWithAnUnknownFunctionACheckOrACommit) {
  const auto failure = [&](const VEM_UC* function) {
    connect();
    EXPECT_EQ(send(kTid, function), ZOP_SYS_EXCEPTION);
    const std::u16string message = ToldError::ask().message;
    client = 0;
    hang_up();
    return std::pair(take_steps(), message);
  };
  using Told = std::pair<std::string, std::u16string>;
  EXPECT_EQ(failure(u"Z_NONE"), Told("check rollback", u"Function Z_NONE is not available"));
  commit_fails = true;
  EXPECT_EQ(failure(u"Z_BOOK").first, "check book commit rollback");
  check_fails = true;
  EXPECT_EQ(failure(u"Z_BOOK"), Told("check", u"COMMUNICATION_FAILURE Cannot lock transaction"));
  EXPECT_TRUE(booked.empty());
}

TEST_F(UnitTest, IsExecutedOnceWhereverTheConnectionIsLost) {
  const struct {
    const char *lost, *broken, *first, *second;
  } cases[] = {
      {"check", "", "check rollback-closed", "check book commit"},
      {"book", "", "check book rollback-closed", "check book commit"},
      {"commit", "", "check book commit", "check"},
      {"", "check", "check book commit", "check"},
      {"", "commit", "check book commit", "check"},
  };
  for (const auto& with : cases) {
    SCOPED_TRACE(std::string(with.lost) + "/" + with.broken);
    lose_connection_at = with.lost;
    break_answer_at = with.broken;
    connect();
    EXPECT_NE(send(), ZOP_OK);
    hang_up();
    EXPECT_EQ(take_steps(), with.first);

    lose_connection_at = "confirm";
    break_answer_at = "";
    connect();
    EXPECT_EQ(send(), ZOP_OK);
    EXPECT_EQ(take_steps(), with.second);
    EXPECT_NE(ZopConfirmTransIDU(client, kTid), ZOP_OK);
    hang_up();
    EXPECT_EQ(take_steps(), "confirm");
    EXPECT_EQ(std::exchange(booked, {}).size(), 1u);
  }
}

TEST_F(UnitTest, TellsEachCallItsPlaceInEveryUnitOfAConnection) {
  std::vector<std::u16string> told;
  answer = [&](ZOP_HANDLE handle) {
    ZOP_CALL_INFO call;
    EXPECT_EQ(ZopGetCallInfoU(handle, &call), ZOP_OK);
    told.push_back(call.kind[0] + trimmed(call.function) + call.counter + call.tid +
                   trimmed(call.unit_text1));
    const OwnedTable calls = text_table(115);
    EXPECT_EQ(ZopGetLuwInfoU(handle, calls.get()), call.kind[0] == u'T' ? ZOP_OK : ZOP_FAILURE);
    if (call.kind[0] == u'T') {
      EXPECT_EQ(TextView(static_cast<ZOP_CALL_INFO*>(ItGetLineU(calls.get(), 2))->counter), u"2");
      EXPECT_EQ(ZopGetLuwInfoU(handle, text_table(100).get()), ZOP_INVALID_PARAMETER);
    }
    return succeed(handle);
  };
  connect();
  std::vector<std::u16string> expected;
  for (const VEM_UC* tid : {kTid, kOtherTid}) {
    Unit unit;
    for (const std::u16string number : {u"1", u"2"}) {
      unit.add(u"Z_BOOK", tid);
      expected.push_back(u"TZ_BOOK" + number + tid + u"QUEUE");
    }
    EXPECT_EQ(ship(unit), ZOP_OK);
  }
  EXPECT_EQ(call(u"Z_BOOK"), ZOP_OK);
  expected.push_back(u"SZ_BOOK");
  EXPECT_EQ(told, expected);
  ZOP_CALL_INFO call;
  EXPECT_EQ(ZopGetCallInfoU(client, &call), ZOP_FAILURE);
}

TEST_F(UnitTest, IsNeverCommittedWhenItsTablesAreDamaged) {
  const std::pair<void (*)(Unit&), const char*> damages[] = {
      {[](Unit& u) { ItDelLineU(u.data.get(), ItFillU(u.data.get())); }, "check book rollback"},
      {[](Unit& u) { u.add(u"Z_NONE"); }, "check book book rollback"},
      {[](Unit& u) { ItAppLineU(u.data.get()); }, "check book book rollback"},
      {[](Unit& u) { ItFreeU(u.data.get()); }, ""},
      {[](Unit& u) { ItFreeU(u.state.get()); }, ""},
  };
  Bytes large(4000, 7);
  const ZOP_PARAMETER importing[] = {{u"OTHER", 5, ZOPTYPE_BYTE, 4000, large.data()}, {}};
  for (const auto& [damage, expected] : damages) {
    Unit unit;
    unit.add(u"Z_BOOK");
    unit.add(u"Z_BOOK", kTid, nullptr, importing);
    damage(unit);
    connect();
    EXPECT_EQ(ship(unit), ZOP_SYS_EXCEPTION);
    hang_up();
    EXPECT_EQ(take_steps(), expected);
  }
}

TEST_F(UnitTest, KeepsItsIdWhenItsCallsReplayOrConfirmOthers) {
  static Unit inner;
  inner = {};
  Unit outer;
  inner.add(u"Z_BOOK", kOtherTid);
  ZopInstallFunctionU(
      u"Z_REPLAY",
      [](ZOP_HANDLE handle) {
        ZopGetDataU(handle, nullptr, nullptr);
        EXPECT_EQ(
            ZopPlaybackU(inner.data.get(), 132, handle, 3, inner.state.get(), nullptr, nullptr, 0),
            ZOP_OK);
        return succeed(handle);
      },
      nullptr);
  outer.add(u"Z_REPLAY");
  outer.add(u"Z_BOOK");
  outer.add(u"API_CLEAR_TID");
  std::vector<std::u16string> seen;
  answer = [&](ZOP_HANDLE handle) {
    TidText tid;
    EXPECT_EQ(ZopGetTransIDU(nullptr, tid), ZOP_OK);
    seen.push_back(tid);
    return succeed(handle);
  };
  connect();
  EXPECT_EQ(ship(outer), ZOP_OK);
  EXPECT_EQ(seen, (std::vector<std::u16string>{kOtherTid, kTid}));
  EXPECT_EQ(executed, (std::set<std::u16string>{kOtherTid, kTid}));
}

TEST_F(UnitTest, IsStillTheLastOneWhenAnotherHasBeenConfirmed) {
  connect();
  EXPECT_EQ(send(kTid), ZOP_OK);
  EXPECT_EQ(ZopConfirmTransIDU(client, kOtherTid), ZOP_OK);
  TidText tid = {};
  answer = [&](ZOP_HANDLE handle) { return ZopGetTransIDU(nullptr, tid), succeed(handle); };
  EXPECT_EQ(call(u"Z_BOOK"), ZOP_OK);
  EXPECT_EQ(TextView(tid), kTid);
}

TEST_F(UnitTest, CannotCarryAnother) {
  Unit inner, outer;
  inner.add(u"Z_BOOK", kOtherTid);
  outer.add(u"AZOP_DEST_SHIP", kTid, inner.tables().data());
  connect();
  EXPECT_EQ(ship(outer), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(ToldError::ask().message, u"Function AZOP_DEST_SHIP is not available");
  client = 0;
  hang_up();
  EXPECT_EQ(steps, "check rollback");
}

// What a table repeats is compressed in its call, and again with the unit.
TEST_F(UnitTest, CannotBringOutOfAllProportionToItsSize) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "230 MB take minutes here, in which the client's time runs out";
#endif
  static u32 lines;
  ZopInstallFunctionU(
      u"Z_LINES",
      [](ZOP_HANDLE handle) {
        ServedTables tables(ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, 1000, nullptr));
        const ZOP_RC rc = ZopGetDataU(handle, nullptr, tables.entries);
        if (rc == ZOP_OK) lines += ItFillU(tables.entries[0].ithandle);
        return rc != ZOP_OK ? rc : succeed(handle);
      },
      nullptr);
  const auto send_lines = [&](u32 count, u32 varied, u32 width = 1000) {
    reconnect();
    executed.clear();
    lines = 0;
    const OwnedTable table(ItCreateU(u"LINES", width, 0, 0));
    for (u32 line = 0; line < count; ++line) {
      auto* const bytes = static_cast<u8*>(ItAppLineU(table.get()));
      for (u32 at = 0; at < varied; ++at) bytes[at] = static_cast<u8>(line * at >> 3);
    }
    ZOP_TABLE tables[] = {entry(u"LINES", table, ZOPTYPE_BYTE), {}};
    return ZopIndirectCallExU(client, u"Z_LINES", nullptr, tables, kTid);
  };
  EXPECT_EQ(send_lines(20'000, 20), ZOP_OK);
  EXPECT_EQ(lines, 20'000u);
  EXPECT_EQ(send_lines(60'000, 0), ZOP_OK);
  EXPECT_EQ(lines, 60'000u);
  EXPECT_EQ(send_lines(300'000, 0, 100), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(lines, 0u);
}

TEST_F(UnitTest, CallsWhatIsInstalledForItsConnectionAlone) {
  prepare_server = [](ZopCntl& server) {
    ZopInstallFunctionExtU(server.handle, u"Z_OWN", book, nullptr);
  };
  connect();
  EXPECT_EQ(send(kTid, u"Z_OWN"), ZOP_OK);
  EXPECT_EQ(booked.size(), 1u);
}

TEST_F(UnitTest, CannotNameAFunctionByMoreThanItsName) {
  const std::u16string name(30, u'Z'), longer = name + u"_DRAFTS";
  ZopInstallFunctionU(name.c_str(), book, nullptr);
  connect();
  EXPECT_EQ(send(kTid, longer.c_str()), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(send(kTid, (name + u"  ").c_str()), ZOP_OK);
  Unit unit;
  unit.add(longer.c_str(), kOtherTid);
  EXPECT_EQ(ship(unit), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(ToldError::ask().message, u"Function " + longer + u" is not available");
  client = 0;
  EXPECT_EQ(booked.size(), 1u);
}

TEST_F(UnitTest, CannotCarryACallPastTheLogonHandler) {
  prepare_server = [](ZopCntl& server) {
    set_text(server.logon.user, u"GUEST");
    ZopInstallExternalLogonHandlerU(server.handle, [](ZOP_HANDLE, auto* call, VEM_UC*) -> i32 {
      return TextView(call->function) == u"Z_BOOK" && TextView(call->user) == u"GUEST";
    });
  };
  connect();
  EXPECT_EQ(send(), ZOP_SYS_EXCEPTION);
  hang_up();
  EXPECT_EQ(steps, "check rollback");
}

TEST_F(UnitTest, CallsThePlainCallbacksFirstAndLogsEveryStep) {
  zop_setenv_cached(u"TZOP_LOG", u"1");
  zop_setenv_cached(u"ZOP_CHECK_TID_LOG", u"1");
  EXPECT_EQ(ZopInstallTransactionControlU([](auto) { return self->note("CHECK", 0), 0; },
                                          [](auto) { self->note("COMMIT", 0); }, nullptr,
                                          [](auto) { self->note("CONFIRM", 0); }),
            1);
  answer = [](ZOP_HANDLE handle) {
    TidText tid;
    ZopGetTransIDU([](auto) { self->note("noted", 0); }, tid);
    return succeed(handle);
  };
  connect();
  EXPECT_EQ(send(), ZOP_OK);
  EXPECT_EQ(ZopConfirmTransIDU(client, kTid), ZOP_OK);
  EXPECT_EQ(ZopConfirmTransIDU(client, kTid), ZOP_OK);
  EXPECT_EQ(steps, "CHECK check book COMMIT commit CONFIRM confirm noted CONFIRM confirm");
  hang_up();
  std::ostringstream logs;
  for (const auto& file : std::filesystem::directory_iterator(folder.path)) {
    if (file.path().filename().string().starts_with("tzop"))
      logs << std::ifstream(file.path()).rdbuf();
  }
  for (const char* text : {"RECRDC", "CALLRC", "CHECK ", "PLAYBK", "COMMIT", "CONFMC", "CONFM ",
                           "TID=0A0000010001000000010001  TID_CHECK_RC=0  Fill(DATA)=1\n"}) {
    EXPECT_TRUE(contains(logs.str(), text)) << text;
  }
}

TEST_F(UnitTest, IsPlayedBackOnlyWithWhatItsFlagsAskFor) {
  Unit unit;
  unit.add(u"Z_BOOK");
  connect();
  const auto play = [&](ZOP_HANDLE handle, u32 flags, ITAB_H state, const VEM_UC* tid = nullptr) {
    zop_clear_message();
    const ZOP_RC rc = ZopPlaybackU(unit.data.get(), 132, handle, flags, state, tid, nullptr, 0);
    return rc == ZOP_OK ? u"done" : std::u16string(zop_get_message());
  };
  EXPECT_EQ(play(client, 1, nullptr), u"With/Without state");
  EXPECT_EQ(play(client, 3, text_table(23, {kTid}).get()), u"With empty state");
  EXPECT_EQ(play(client, 2, nullptr), u"No State+NoTID+CheckTID");
  EXPECT_EQ(play(0, 2, nullptr), u"NoHandle+No State+NoTID+CheckTID");
  EXPECT_EQ(play(client, 0, nullptr), u"done");
  EXPECT_EQ(play(client, 3, text_table(24, {kTid}).get()), u"done");
  EXPECT_EQ(play(client, 2, nullptr, kTid), u"done");
  EXPECT_EQ(steps, "book check book commit check");
  EXPECT_EQ(block_of(client).unit.state, nullptr);
}

}  // namespace unit_playback_test
