// What a caller of transactions sends to a system.
#include "api/transactional_calls.h"

#include <set>

#include "api/structure_installation.h"
#include "api/test_serving.h"
#include "api/unit_records.h"
#include "core/environment_cache.h"
#include "platform/services.h"

namespace transactional_calls_test {

using Texts = std::vector<std::u16string>;
constexpr VEM_UC kTid[] = u"0A0000010001000000010001";

// Stands in for a system: notes each call with its texts.
class TransactionalCallTest : public ServingTest {
 protected:
  TransactionalCallTest() {
    self = this;
    ZopInstallFunctionU(ZOP_ANY_FUNCTION, note_call, nullptr);
    ZopUninstallFunctionU(u"AZOP_DEST_SHIP");
    ZopUninstallFunctionU(u"API_CLEAR_TID");
    prepare_server = [](ZopCntl& server) { set_text(server.own_kind, u"3"); };
    connect();
    EXPECT_EQ(call(u"ZOP_PING"), ZOP_OK);
  }

  static ZOP_RC note_call(ZOP_HANDLE handle) {
    VEM_UC name[ZOP_NAME_UNITS], texts[4][129] = {};
    ZopGetNameU(handle, name);
    const ZOP_PARAMETER importing[] = {text_place(u"TID", texts[0]),
                                       text_place(u"TRANS_ID", texts[1]),
                                       text_place(u"EXT_TRANS_ID", texts[2]),
                                       text_place(u"EXT_TRANS_ID_LEN", texts[3]),
                                       {}};
    ServedTables tables(ZOP_TABLE_PARAM(u"STATE", ZOPTYPE_CHAR, 932, nullptr));
    if (const ZOP_RC rc = ZopGetDataU(handle, importing, tables.entries)) return rc;
    std::u16string& noted = self->calls.emplace_back(name);
    for (const auto& text : texts) noted += text[0] ? u" " + trimmed(text) : u"";
    self->state = texts_of(tables.entries[0].ithandle);
    if (self->raises) return ZopRaiseTablesU(handle, u"REFUSED", tables.entries);
    const ZOP_PARAMETER exporting[] = {
        text_parameter(u"TRANS_ID", u"T1"), text_parameter(u"ENQUEUED", self->enqueued), {}};
    return ZopSendDataU(handle, exporting, tables.entries);
  }

  static inline TransactionalCallTest* self;
  Texts calls, state;
  TextView enqueued = u" ";
  bool raises = false;
  ZOP_ERROR_INFO_EX error;
};

TEST_F(TransactionalCallTest, DescribesTheCallAndItsQueue) {
  std::u16string line = kTid + (u"EXTERNAL" + std::u16string(24, u' ')) + u"00000001        Z_F";
  EXPECT_EQ(ZopIndirectCallExU(client, u"Z_F", nullptr, nullptr, kTid), ZOP_OK);
  EXPECT_EQ(state, Texts{line});
  EXPECT_EQ(containers(sent_by(kRoleClient), 0x0504).size(), 1u);

  const std::u16string long_name = u"Z_F" + std::u16string(27, u'X');
  EXPECT_EQ(ZopQueueInsertU(client, long_name.c_str(), nullptr, nullptr,
                            u"abcdefghijklmnopqrstuvwxyz0123", 42, kTid),
            ZOP_OK);
  line.append(27, u'X').resize(255, u' ');
  EXPECT_EQ(state, Texts{line + u"IABCDEFGHIJKLMNOPQRSTUVWX000000000000000000000042"});
}

TEST_F(TransactionalCallTest, SendsNothingWithoutAnIdOrAWholeRecording) {
  i32 number;
  const ZOP_PARAMETER wrong[] = {{u"N", 1, ZOPTYPE_INT, 3, &number}, {}};
  sent_by(kRoleClient);
  for (const VEM_UC* tid : std::initializer_list<const VEM_UC*>{nullptr, u"", u"   "}) {
    EXPECT_EQ(ZopIndirectCallExU(client, u"Z_F", nullptr, nullptr, tid), ZOP_INVALID_PARAMETER);
    EXPECT_EQ(ZopConfirmTransIDU(client, tid), ZOP_INVALID_PARAMETER);
  }
  for (const VEM_UC* name :
       std::initializer_list<const VEM_UC*>{nullptr, u"", u"Z_A_NAME_OF_THIRTY_ONE_LETTERS_"}) {
    EXPECT_EQ(ZopIndirectCallExU(client, name, nullptr, nullptr, kTid), ZOP_INVALID_PARAMETER);
  }
  EXPECT_EQ(ZopIndirectCallExU(client, u"Z_F", wrong, nullptr, kTid), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopIndirectCallExU(999, u"Z_F", nullptr, nullptr, kTid), ZOP_FAILURE);
  EXPECT_EQ(sent_by(kRoleClient), Bytes{});
  raises = true;
  EXPECT_EQ(ZopIndirectCallExU(client, u"Z_F", nullptr, nullptr, kTid), ZOP_EXCEPTION);
  raises = false;
  EXPECT_EQ(ZopIndirectCallExU(client, u"Z_F", nullptr, nullptr, kTid), ZOP_OK);
}

TEST_F(TransactionalCallTest, ChecksAndConfirmsAnId) {
  EXPECT_EQ(ZopCheckTransIDU(client, kTid), ZOP_OK);
  enqueued = u"X";
  EXPECT_EQ(ZopCheckTransIDU(client, u"A"), ZOP_EXECUTED);
  EXPECT_EQ(ZopConfirmTransIDU(client, u"A"), ZOP_OK);
  EXPECT_EQ(containers(sent_by(kRoleClient), 0x0513).size(), 1u);
  zop_setenv_cached(u"ZOP_NO_AZOPMODE", u"1");
  zop_settings.no_unit_cleanup = true;
  EXPECT_EQ(ZopConfirmTransIDU(client, u"B"), ZOP_OK);
  EXPECT_EQ(containers(sent_by(kRoleClient), 0x0513).size(), 0u);
  EXPECT_EQ(calls, (Texts{std::u16string(u"API_CHECK_TID ") + kTid, u"API_CHECK_TID A",
                          u"API_CLEAR_TID A", u"SYSTEM_RESET_ZOP_SERVER", u"API_CLEAR_TID B"}));
}

TEST_F(TransactionalCallTest, DrivesASystemsTransaction) {
  VEM_UC id[ZOP_TX_ID_UNITS];
  EXPECT_EQ(ZopTxStartU(client, nullptr, 0, id, &error), ZOP_OK);
  EXPECT_EQ(ZopTxPrepareToCommitU(client, u"EXTra", 3, id, &error), ZOP_OK);
  EXPECT_EQ(ZopTxCommitU(client, u"EXT", 3, id, nullptr), ZOP_OK);
  EXPECT_EQ(ZopTxAbortU(client, nullptr, 0, id, &error), ZOP_OK);
  EXPECT_EQ(ZopTxStartU(client, u"EXT", 33, id, &error), ZOP_FAILURE);
  EXPECT_EQ(error.group, ZOP_ERROR_PROGRAM);
  EXPECT_EQ(calls,
            (Texts{u"TH_TX_TRANS_ID", u"TH_TX_PREPARE T1 EXT 0003", u"TH_TX_COMMIT T1 EXT 0003",
                   u"SYSTEM_RESET_ZOP_SERVER", u"TH_TX_ABORT T1", u"SYSTEM_RESET_ZOP_SERVER"}));
  raises = true;
  EXPECT_EQ(ZopTxCommitU(client, nullptr, 0, id, &error), ZOP_EXCEPTION);
  EXPECT_EQ(TextView(error.key), u"REFUSED");
  set_text(block_of(client).partner.release, u"31I");
  EXPECT_EQ(ZopTxCommitU(client, nullptr, 0, id, &error), ZOP_FAILURE);
  EXPECT_EQ(error.group, ZOP_ERROR_SYSTEM_FAILURE);
}

TEST(TransactionIds, NeverRepeatWhateverTheClockDoes) {
  static i64 second = 0x12345678;
  platform::services.wall_clock_ns = [] { return second * 1'000'000'000; };
  std::set<std::u16string> ids;
  for (u32 made = 0; made < 140'000; ++made) {
    std::u16string id(ZOP_TID_LENGTH, u'?');
    ASSERT_EQ(ZopCreateLocalTransIDU(id.data()), ZOP_OK);
    if (made == 0) {
      EXPECT_TRUE(id.ends_with(u"123456780000"));
    }
    if (made == 70'000) --second;
    ASSERT_TRUE(ids.insert(id).second) << made;
  }
}

using CallersIds = ServingTest;

// A server may pass its callers' units on, to the partner that gets its own.
TEST_F(CallersIds, AreNoneOfTheServersOwn) {
  platform::services.wall_clock_ns = [] { return i64{1'000'000'000}; };
  connect();
  TidText own = {}, callers = {};
  ASSERT_EQ(ZopCreateLocalTransIDU(own), ZOP_OK);
  ASSERT_EQ(ZopCreateTransIDU(client, callers), ZOP_OK);
  EXPECT_NE(TextView(own), TextView(callers));
}

TEST(TransactionIds, BeginBehindThoseOfAnEarlierLoadInTheSameSecond) {
  platform::services.wall_clock_ns = [] { return i64{0x12345678} * 1'000'000'000 + 500'000'000; };
  TidText tid = {};
  ASSERT_EQ(ZopCreateLocalTransIDU(tid), ZOP_OK);
  EXPECT_TRUE(TextView(tid).ends_with(u"123456788000"));
}

// Not even in its copy in another container, where address and process number may be the same.
TEST(TransactionIds, AreThoseOfTheirProcessAlone) {
  const auto drawn = [] {
    TidText tid = {};
    ZopCreateLocalTransIDU(tid);
    return std::u16string(tid, 8);
  };
  const std::u16string own = drawn();
  EXPECT_NE(drawn(), own);  // or a copy would go on with it
  EXPECT_EXIT(std::_Exit(drawn() == own), testing::ExitedWithCode(false), "");
}

TEST(TransactionIds, AreGuidsInBase41) {
  using Words = std::array<u32, 4>;
  const std::pair<Words, TextView> pairs[] = {
      {{0, 1, 40, 41}, u"00000000000100000-000010"},
      {{0x12345678, 4156341210, 0, 0}, u"2Q3IGVZZZZZZ000000000000"}};
  Words back;
  for (const auto& [words, text] : pairs) {
    TidText tid;
    ZopGuidToTidU(reinterpret_cast<const u8*>(words.data()), tid);
    EXPECT_EQ(tid, text);
    const std::vector unterminated(text.begin(), text.end());
    ZopTidToGuidU(unterminated.data(), reinterpret_cast<u8*>(back.data()));
    EXPECT_EQ(back, words);
  }
  ZopTidToGuidU(u"------?????1", reinterpret_cast<u8*>(back.data()));
  EXPECT_EQ(back, (Words{455136944, 1, 0, 0}));
}

}  // namespace transactional_calls_test
