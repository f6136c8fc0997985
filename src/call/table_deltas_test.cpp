#include "call/table_deltas.h"

#include <random>
#include <thread>

#include "call/table_delta_trace.h"
#include "call/table_reader.h"
#include "call/test_written_messages.h"
#include "platform/failing_allocations.h"
#include "tables/table_operations.h"

namespace table_deltas_test {

class TableDeltas : public WriterTest {
 protected:
  TableDeltas() { connection().compression_level = 0; }

  // The containers of a table parameter.
  Containers send(ITAB_H sent_table, ZOP_HANDLE on = 0, MessageDirection direction = kDirectionCall,
                  ZOP_TYPEHANDLE type = ZOPTYPE_INT1) {
    const ZOP_TABLE tables[] = {{u"T", 1, type, ItLengU(sent_table), sent_table}, {}};
    if (direction == kDirectionCall) delta_call_begins(on != 0 ? on : handle);
    ZopCallCtx call = context(direction, on);
    EXPECT_EQ(zop_send_param_list(&call, nullptr, nullptr, tables), ZOPIO_OK);
    return sent(on);
  }
  u32 share(ITAB_H shared, ZOP_HANDLE on = 0, ZOP_TYPEHANDLE type = ZOPTYPE_INT1) {
    const Written request = send(shared, on, kDirectionCall, type).at(1);
    EXPECT_EQ(request.id, kIdDeltaRequest);
    EXPECT_EQ(ox_confirm(on != 0 ? on : handle, request.number(0), kConfirmReceived), ZOPGET_OK);
    return request.number(0);
  }
  Containers log(ZOP_HANDLE on = 0) {
    EXPECT_EQ(ox_zopplog(on != 0 ? on : handle), ZOPIO_OK);
    return sent(on);
  }
  Containers notices() {
    delta_call_begins(handle);
    EXPECT_EQ(delta_send_pending(handle), ZOPIO_OK);
    return sent();
  }
  GetCode play(u32 id, u32 operation, u32 line, void** address = nullptr) const {
    const DeltaLogEntry change = {id, operation, line, 0};
    delta_set_enabled(handle, true);
    const GetCode code = ox_deltapb(handle, &change, address);
    delta_set_enabled(handle, false);
    return code;
  }
  static void set(void* line, u32 value) { *static_cast<u8*>(line) = static_cast<u8>(value); }
  static Bytes lines_of(ITAB_H of) {
    Bytes lines(ItFillU(of));
    for (u32 line = 0; line < lines.size(); ++line) ItCpyLineU(of, line + 1, &lines[line]);
    return lines;
  }
  static Written about(u16 container, u32 id) { return {container, numbers({id})}; }

  ITAB_H table = table_with(1, {{10}, {20}});
};

TEST_F(TableDeltas, ASharedTableGoesAsItsChanges) {
  EXPECT_EQ(ids_of(send(table)), (Ids{0x0301, 0x0330, 0x0302, 0x0303, 0x0303}));
  EXPECT_EQ(share(table), 1u);  // whole again, as long as it is not confirmed
  set(ItGupLineU(table, 2), 21);
  ItDelLineU(table, 1);
  EXPECT_EQ(send(table), (Containers{{kIdTableName, bytes_of(u"T")}, about(kIdTableObject, 1)}));
  delta_note_parameter(handle, 1, u"T");
  EXPECT_EQ(send(table, 0, kDirectionReply), Containers{});
  EXPECT_EQ(log(), (Containers{{kIdDeltaLogMore, numbers({kDeltaUpdate, 1, 2})},
                               {kIdDeltaData, {21}},
                               {kIdDeltaLog, numbers({kDeltaDelete, 1, 1})}}));
  EXPECT_EQ(log(), Containers{});
}

TEST_F(TableDeltas, ACopyFollowsAnyRunOfChanges) {
  const ZOP_HANDLE sender = handle;
  share(table);
  handle = open();
  ITAB_H copy = table_with(1, {{10}, {20}});
  ASSERT_EQ(delta_receive_table(handle, 1, copy, nullptr), ZOPGET_OK);
  std::mt19937 random;
  for (int round = 0; round < 300; ++round) {
    for (u32 left = random() % (round % 50 == 0 ? 900 : 12); left != 0; --left) {
      const u32 line = static_cast<u32>(random() % (ItFillU(table) + 1) + 1);
      const u32 choice = random() % 100;
      void* changed = choice < 20   ? ItAppLineU(table)
                      : choice < 45 ? ItInsLineU(table, line)
                      : choice < 70 ? ItGupLineU(table, line)
                                    : nullptr;
      if (changed) set(changed, static_cast<u32>(random()));
      if (choice >= 70) ItDelLineU(table, line);
      if (choice == 99) ItFreeU(table);
    }
    void* line = nullptr;
    for (const Written& w : log(sender)) {
      if (w.id == kIdDeltaLog || w.id == kIdDeltaLogMore) {
        ASSERT_EQ(play(w.number(1), w.number(0), w.number(2), &line), ZOPGET_OK);
      }
      if (w.id == kIdDeltaData) set(line, w.data.at(0));
      if (w.id == kIdDeltaFull) {
        delta_set_enabled(handle, true);
        ItFreeU(copy);
      }
      if (w.id == kIdLine) set(ItAppLineU(copy), w.data.at(0));
    }
    ASSERT_EQ(lines_of(copy), lines_of(table)) << round;
  }
}

TEST_F(TableDeltas, WhatADeletedLineHeldDoesNotGoOut) {
  constexpr u8 kSecret = 99;
  share(table);
  set(ItAppLineU(table), kSecret);
  set(ItGupLineU(table, 2), kSecret);
  set(ItInsLineU(table, 1), 1);
  set(ItAppLineU(table), 2);
  for (const u32 line : {2, 3, 2}) ItDelLineU(table, line);
  ASSERT_EQ(lines_of(table), (Bytes{1, 2}));
  Bytes data;
  for (const Written& w : log()) {
    if (w.id == kIdDeltaData) data.push_back(w.data.at(0));
  }
  EXPECT_EQ(data, (Bytes{1, 2}));
}

TEST_F(TableDeltas, ChangedLinesHaveThePartnersLayout) {
  ITAB_H structures = table_with(8, {{1, 0, 0, 0, 'x', 0, 0xAA, 0xBB}});
  ITAB_H texts = table_with(4, {bytes_of(u"ab")});
  share(structures, 0, padded_structure());
  share(texts, 0, ZOPTYPE_CHAR);
  ItGupLineU(structures, 1);
  EXPECT_EQ(log().at(1).data, (Bytes{1, 0, 0, 0, 'x', 0}));
  use_narrow_partner();
  ItGupLineU(texts, 1);
  EXPECT_EQ(log().at(1).data, bytes_of("ab"));
}

TEST_F(TableDeltas, WhatThePartnerHasInThePaddingReturnsAlsoAfterACallBack) {
  const Bytes line = {1, 0, 0, 0, 'x', 0, 0xAA, 0xBB};
  ITAB_H brought = table_with(8, {line});
  const DELTA_INFO info = {.XTYP = TypeHandleToRudi(padded_structure()), .va_ulen = 1};
  ASSERT_EQ(delta_receive_table(handle, 1, brought, &info), ZOPGET_OK);
  note_received(brought, 8);
  notices();
  EXPECT_EQ(send(brought, 0, kDirectionCall, padded_structure()).at(1), about(kIdTableObject, 1));
  ItGupLineU(brought, 1);
  EXPECT_EQ(log().at(1).data, line);
}

TEST_F(TableDeltas, WhatAReplyHasBroughtInThePaddingReturnsWithAnyLaterChange) {
  const Bytes line = {1, 0, 0, 0, 'x', 0, 0xAA, 0xBB};
  ITAB_H sent = table_with(8, {line});
  share(sent, 0, padded_structure());
  note_received(sent, 8);
  ItGupLineU(sent, 1);
  EXPECT_EQ(log().at(1).data, line);
}

TEST_F(TableDeltas, TheChangeBehindFiveHundredMakesTheTableGoWhole) {
  share(table);
  for (int i = 0; i < 500; ++i) ItGupLineU(table, 1);
  EXPECT_EQ(log().size(), 1000u);
  for (int i = 0; i < 501; ++i) ItGupLineU(table, 1);
  EXPECT_EQ(log(), (Containers{{kIdDeltaFull, numbers({kDeltaRebuild, 1, 2})},
                               {kIdTableInfo, numbers({1, 2})},
                               {kIdLine, {10}},
                               {kIdLine, {20}}}));

  for (int i = 0; i < 500; ++i) ItGupLineU(table, 1);
  delta_hand_on(table);  // which is no change
  const Containers last = log();
  EXPECT_EQ(last.size(), 1001u);
  EXPECT_EQ(last.back(), about(kIdDeltaWithdraw, 1));
}

TEST_F(TableDeltas, AChangeBeforeTheConfirmationIsNotLost) {
  send(table);
  ItAppLineU(table);
  EXPECT_EQ(log(), Containers{});
  ox_confirm(handle, 1, kConfirmReceived);
  EXPECT_EQ(log().at(0).id, kIdDeltaFull);
}

TEST_F(TableDeltas, ChangesAreNotSentAgainBehindTheWholeTable) {
  share(table);
  ItAppLineU(table);
  ox_confirm(handle, 1, kConfirmWithdrawn);
  EXPECT_EQ(share(table), 1u);
  EXPECT_EQ(log(), Containers{});
}

TEST_F(TableDeltas, OfChangesOnBothSidesTheClientsOwnStay) {
  share(table);
  ItDelLineU(table, 1);
  ASSERT_EQ(play(1, kDeltaDelete, 2), ZOPGET_OK);
  EXPECT_EQ(lines_of(table), Bytes{20});
  EXPECT_EQ(log(), Containers{about(kIdDeltaWithdraw, 1)});
}

TEST_F(TableDeltas, EachConnectionHearsOfAChangeButTheOneThatBroughtIt) {
  const ZOP_HANDLE second = open(), third = open();
  for (const ZOP_HANDLE on : {handle, second, third}) share(table, on);
  ASSERT_EQ(play(1, kDeltaDelete, 1), ZOPGET_OK);
  EXPECT_EQ(log(), Containers{});
  EXPECT_EQ(ids_of(log(second)), Ids{kIdDeltaLog});

  ox_zopfree(second, u"test", __LINE__);
  ox_zopfree(handle, u"test", __LINE__);
  EXPECT_EQ(delta_head_get(table)->lgHANDLE, third);
  ItAppLineU(table);
  EXPECT_EQ(ids_of(log(third)), (Ids{kIdDeltaLog, kIdDeltaLogMore, kIdDeltaData}));
}

TEST_F(TableDeltas, TablesAreToldOfAMoveByTheirPlaceInTheChain) {
  const ZOP_HANDLE second = open();
  for (const ZOP_HANDLE on : {handle, second}) share(table, on);
  share(table_with(1));
  EXPECT_EQ(delta_unlink_head(handle, second), 2u);
  EXPECT_EQ(delta_unlink_leaf(handle, second), 0u);
  EXPECT_EQ(delta_unlink_head(second, handle), 0u);
  EXPECT_EQ(delta_unlink_leaf(second, handle), 1u);
  delta_mark_discarded(handle, 2);
  EXPECT_EQ(delta_unlink_head(handle, second), 1u);
}

TEST_F(TableDeltas, ATableWhoseChangesAreDroppedGoesWholeAgain) {
  ITAB_H unchanged = table_with(1);
  share(table);
  share(unchanged);
  ItAppLineU(table);
  delta_set_enabled(handle, true);
  delta_log_reset(handle);
  EXPECT_FALSE(delta_set_enabled(handle, false));  // logging had resumed
  EXPECT_EQ(log(), Containers{});
  EXPECT_EQ(send(table).at(1), about(kIdDeltaRequest, 1));
  EXPECT_EQ(send(unchanged).at(1), about(kIdTableObject, 2));

  delta_mark_discarded(handle, 2);
  ItAppLineU(unchanged);
  EXPECT_EQ(log(), Containers{});
  EXPECT_EQ(send(unchanged).at(1), about(kIdDeltaRequest, 2));
}

TEST_F(TableDeltas, ALaterConnectionWithTheHandleKnowsNothingOfTheTable) {
  share(table);
  ox_zopfree(handle, u"test", __LINE__);
  for (ZOP_HANDLE later; (later = open()) != handle;) ox_zopfree(later, u"test", __LINE__);
  EXPECT_EQ(share(table_with(1)), 1u);
  ItAppLineU(table);
  EXPECT_EQ(log(), Containers{});
  EXPECT_EQ(share(table), 2u);
}

TEST_F(TableDeltas, ADeletedTableIsWithdrawnOnceAndNeverTouched) {
  share(table);
  ItAppLineU(table);
  delete_table(table);
  EXPECT_EQ(notices(), Containers{about(kIdDeltaWithdraw, 1)});
  EXPECT_EQ(log(), Containers{});

  void* line = this;
  EXPECT_EQ(play(1, kDeltaAppend, 0, &line), ZOPGET_OK);
  EXPECT_EQ(line, nullptr);
  ITAB_H linked = nullptr;
  bool is_copy = false;
  EXPECT_EQ(delta_link_table(handle, 1, &linked, &is_copy), ZOPGET_INVALID);
  EXPECT_TRUE(get_object_by_handle(handle, 1)->discarded);
}

TEST_F(TableDeltas, WhatAPartnerInventsFailsOnlyTheReceive) {
  share(table);
  for (const u32 id : {0u, 2u, 0xFFFFFFFFu}) {
    EXPECT_EQ(play(id, kDeltaAppend, 0), ZOPGET_INVALID);
    EXPECT_EQ(ox_confirm(handle, id, kConfirmReceived), ZOPGET_INVALID);
    EXPECT_EQ(ox_confirm(handle, id, kConfirmWithdrawn), ZOPGET_OK);
  }
  for (const u32 operation : {kDeltaDelete, kDeltaInsert, kDeltaUpdate, kDeltaCorrection}) {
    for (const u32 line : {0u, 4u, ~0u}) EXPECT_EQ(play(1, operation, line), ZOPGET_INVALID);
  }
  for (const u32 operation : {0u, 1u, 9u, 12u, ~0u}) EXPECT_EQ(play(1, operation, 1), ZOPGET_OK);
  EXPECT_EQ(ox_confirm(handle, 3, kConfirmReject), ZOPGET_INVALID);
  EXPECT_EQ(ox_confirm(handle, 2, kConfirmReject), ZOPGET_OK);
  EXPECT_EQ(lines_of(table), (Bytes{10, 20}));
  EXPECT_EQ(log(), Containers{about(kIdDeltaWithdraw, 2)});
  for (const char* id : {"DELTA_NO_OBJECT", "DELTA_INVALID_LINE", "CALL_FUNCTION_OBJECT_ID"}) {
    EXPECT_NE(error_file().find(id), std::string::npos) << id;
  }
}

TEST_F(TableDeltas, SkippedIdsTakeNoMemory) {
  const i64 blocks = heap_blocks_in_use();
  ASSERT_EQ(delta_receive_table(handle, 0xFFFFFFFF, table, nullptr), ZOPGET_OK);
  EXPECT_LT(heap_blocks_in_use() - blocks, 10);
  EXPECT_EQ(notices(), Containers{about(kIdDeltaConfirm, 0xFFFFFFFF)});
  EXPECT_EQ(ids_of(send(table_with(1))), (Ids{kIdTableName, kIdTableInfo}));  // no id is left
}

TEST_F(TableDeltas, ATableThatIsOverwrittenLosesItsObject) {
  share(table);
  ASSERT_EQ(delta_receive_table(handle, 2, table, nullptr), ZOPGET_OK);
  EXPECT_EQ(notices(), (Containers{about(kIdDeltaWithdraw, 1), about(kIdDeltaWithdraw, 2)}));
  EXPECT_EQ(share(table), 1u);
  ASSERT_EQ(delta_receive_table(handle, 0, table, nullptr), ZOPGET_OK);
  EXPECT_FALSE(delta_is_shared(handle, table));
}

TEST_F(TableDeltas, AnIdThatIsOfferedAgainLeavesItsFormerTable) {
  ITAB_H later = table_with(1);
  ASSERT_EQ(delta_receive_table(handle, 1, table, nullptr), ZOPGET_OK);
  ASSERT_EQ(delta_receive_table(handle, 1, later, nullptr), ZOPGET_OK);
  delete_table(table);
  EXPECT_EQ(log(), Containers{about(kIdDeltaConfirm, 1)});
  EXPECT_EQ(table_of(delta_table_of(handle, 1)), later);
}

TEST_F(TableDeltas, AnObjectMovesToTheTableThatTheProgramBrings) {
  share(table);
  ITAB_H brought = table_with(1, {{99}});
  delta_set_enabled(handle, true);
  bool is_copy = false;
  ASSERT_EQ(delta_link_table(handle, 1, &brought, &is_copy), ZOPGET_OK);
  EXPECT_FALSE(is_copy);
  ASSERT_EQ(play(1, kDeltaDelete, 1), ZOPGET_OK);
  EXPECT_EQ(lines_of(brought), Bytes{20});
  EXPECT_EQ(lines_of(table), (Bytes{10, 20}));
  EXPECT_EQ(log(), Containers{});
}

TEST_F(TableDeltas, ALogWithAGapIsNeverSent) {
  share(table);
  {
    const FailingAllocation failing(1);
    ItGupLineU(table, 1);
  }
  EXPECT_EQ(ox_zopplog(handle), ZOPIO_ERROR_NOMEM);
}

TEST_F(TableDeltas, ShortMemoryWhileACallIsOutFailsOnlyItsReply) {
  connection().calls.awaited = 1;
  bool has_failed = true;
  for (u64 n = 1; has_failed; ++n) {
    ITAB_H sent_table = table_with(1, {{10}, {20}});
    share(sent_table);
    send(sent_table);
    const FailingAllocation failing(n);
    ItGupLineU(sent_table, 1);
    has_failed = failing.happened();
  }
  EXPECT_EQ(delta_receive_done(handle, ZOPGET_OK, true), ZOPGET_NO_MEMORY);
}

TEST_F(TableDeltas, ATableMayChangeWhileItsCallIsStillComposed) {
  share(table);
  for (int i = 0; i < 501; ++i) ItGupLineU(table, 1);
  connection().calls.awaited = 1;
  send(table);
  ItFreeU(table);
  ASSERT_NE(get_object_by_handle(handle, 1)->aside, nullptr);
  EXPECT_EQ(lines_of(get_object_by_handle(handle, 1)->aside.get()), (Bytes{10, 20}));
}

TEST_F(TableDeltas, TheObjectOfATableThatIsLeftToTheProgramEndsWithItsWithdrawal) {
  enum Withdrawal : u32 { kAmidTheCall = 1, kByThePartner, kByThisSide };
  connection().calls.owed = 1;
  const ZOP_TABLE made = {.newitab = 1};
  for (const u32 id : {kAmidTheCall, kByThePartner, kByThisSide}) {
    ITAB_H left = table_with(1);
    ASSERT_EQ(delta_receive_table(handle, id, left, nullptr), ZOPGET_OK);
    delta_note_parameter(handle, id, u"T", &made);
    if (id == kAmidTheCall) ox_confirm(handle, id, kConfirmWithdrawn);
    delta_end_parameters(handle);
    if (id == kByThePartner) ox_confirm(handle, id, kConfirmWithdrawn);
    if (id == kByThisSide) delta_check_answer(handle, table, u"T");
    log();
    EXPECT_EQ(delta_head_get(left)->lgHANDLE, 0u) << id;
  }
}

TEST_F(TableDeltas, AnotherThreadWithdrawsATableInsteadOfTouchingIt) {
  ITAB_H second = table_with(1, {{1}});
  share(table);
  share(second);
  ItAppLineU(table);
  std::jthread([&] {
    EXPECT_EQ(notices(), Containers{});
    EXPECT_EQ(log(), Containers{about(kIdDeltaWithdraw, 1)});
    EXPECT_EQ(play(2, kDeltaDelete, 1), ZOPGET_OK);
  }).join();
  EXPECT_EQ(notices(), Containers{about(kIdDeltaWithdraw, 2)});
  EXPECT_EQ(lines_of(second), Bytes{1});
  EXPECT_EQ(share(table), 1u);
}

TEST_F(TableDeltas, AnotherThreadMayReceiveTheAnswerToACall) {
  share(table);
  std::jthread([&] {
    const ZOP_TABLE named[] = {{u"T", 1, ZOPTYPE_INT1, 1, table}, {}};
    delta_expect_reply(handle, named);
    EXPECT_EQ(play(1, kDeltaDelete, 1), ZOPGET_OK);
  }).join();
  EXPECT_EQ(lines_of(table), Bytes{20});
}

// Else a partner that reads nothing would hold up all threads that the program has given a table.
TEST_F(TableDeltas, ATableMayChangeWhileItsLinesAreOnTheirWay) {
  share(table);
  for (int i = 0; i < 20'000; ++i) ItAppLineU(table);
  transport.during["write"] = [&, is_first = true]() mutable {
    if (std::exchange(is_first, false)) std::thread([&] { ItFreeU(table); }).join();
  };
  const Containers sent = log();
  EXPECT_EQ(std::ranges::count(sent, kIdLine, &Written::id), 20'002);
  EXPECT_EQ(log(), Containers{about(kIdDeltaWithdraw, 1)});
}

// For ThreadSanitizer above all.
TEST_F(TableDeltas, TablesChangeWhileAnotherThreadUsesAndClosesTheirConnection) {
  for (int round = 0; round < 20; ++round) {
    handle = open();
    ITAB_H doomed = table_with(1);
    share(table);
    share(doomed);
    const u32 lines = ItFillU(table);
    std::jthread other([&] {
      for (u32 i = 0; i < 50; ++i) {
        notices();
        log();
        play(1 + i % 2, kDeltaFree, 0);
      }
      ox_zopfree(handle, u"test", __LINE__);
    });
    for (int i = 0; i < 300; ++i) ItAppLineU(i % 2 ? table : doomed);
    delete_table(doomed);
    other.join();
    EXPECT_EQ(ItFillU(table), lines + 150);
  }
}

TEST_F(TableDeltas, StepsAreTraced) {
  connection().delta.trace_level = 2;
  delta_compaction = 1;
  share(table);
  ItDelLineU(table, 1);
  log();
  delta_dump_all(nullptr, handle);
  delete_table(table);
  delta_trace(kDeltaGetName, 7, {}, handle);
  delta_trace(static_cast<DeltaEvent>(46), 7, {}, handle);
  const std::string trace = trace_file();
  for (const char* line :
       {"==== Delta 1   1 REG.             0000", " (len 0, val 1)", "SEND TAB_NAME    T \n",
        "1 CONFIRMED\n", "1 LOG  DELETE LINE 1 INFO 0\n", "1 SEND DELTA-LOG   0000",
        "LOG DROPPED\n", "Handle [1] (cur)\n",
        "index 1, nxH [0] nxLOGO 0 rb 0 dc 0 cf 0 wd 0 pb 0\n",
        "compacting 1 entries, new base is 1\n", "7 GET TAB_NAME     name = NULL\n",
        "7 >> unknown type <<\n"}) {
    EXPECT_NE(trace.find(line), std::string::npos) << line;
  }
}

}  // namespace table_deltas_test
