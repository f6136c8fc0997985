#include "gateway/conversation_table.h"

#include <thread>

#include "gateway/test_conversation.h"

namespace conversation_table_test {

using namespace conversation_test;
using namespace cpic_fn;

CpicConv* take_entry() {
  i32 index = -1;
  return STINewConv(u"test", &index) == CM_OK ? cpic::conversation_at(index) : nullptr;
}

TEST(ConversationTable, HasTheSizeThatWasAskedForFirst) {
  EXPECT_EQ(VEM_CMMAXCONV(-1), CM_PARAMETER_ERROR);
  platform::set_environment("CPIC_MAX_CONV", "2");
  ASSERT_EQ(cpic::ensure_set_up(true), CM_OK);
  EXPECT_EQ(VEM_CMMAXCONV(5), CM_OK);
  CpicConv* const first = take_entry();
  ASSERT_NE(take_entry(), nullptr);
  EXPECT_EQ(take_entry(), nullptr);
  EXPECT_EQ(error_field(ERR_FLD_ERROR), "max no of 2 conversations exceeded");
  STIInitConv(first);
  EXPECT_EQ(take_entry(), first);
}

TEST(ConversationTable, EvenTheFirstEntriesHaveTheSettingsOfEnvironmentAndThread) {
  platform::set_environment("CPIC_BUFFERING", "0");
  platform::set_environment("CPIC_TRACE_RAW", "1");
  platform::set_environment("CPIC_CONNECT_TIMEOUT", "1234");
  ASSERT_EQ(cpic::ensure_set_up(true), CM_OK);
  STIGetGlob()->connect_timeout = 77;
  const CpicConv* const conv = take_entry();
  EXPECT_EQ(conv->buffer_state, CPIC_BUFFER_DISABLED);
  EXPECT_EQ(conv->trace_raw, 1);
  EXPECT_EQ(conv->connect_timeout, 77);
  std::thread([] { EXPECT_EQ(take_entry()->connect_timeout, 1234); }).join();
}

TEST(ConversationTable, AnIdBelongsToOneEntryAndOnlyWhileThatIsInUse) {
  ASSERT_EQ(VEM_CMMAXCONV(3), CM_OK);
  CpicConv *first = take_entry(), *second = take_entry();
  const u8* const id = bytes_of("C0000001");
  ASSERT_EQ(cpic::remember_gateway(first, u"/H/router/P/secret/H/gate", u"3300"), CM_OK);
  ASSERT_TRUE(cpic::claim_conversation_id(first, id));
  EXPECT_FALSE(cpic::claim_conversation_id(second, id));
  EXPECT_FALSE(cpic::claim_conversation_id(second, bytes_of("        ")));
  EXPECT_EQ(STISearchConv(id, 0), first);
  EXPECT_EQ(STISearchConv(bytes_of("C0000002"), 0), nullptr);
  EXPECT_TRUE(STICheckDupConv(u"other", nullptr, id, 1));
  EXPECT_EQ(
      error_field(ERR_FLD_ERROR),
      "duplicate conversation id C0000001 from other/ and /H/router/P/***/H/gate/3300 received");

  const cpic::EntryWatch watch(first);
  EXPECT_FALSE(watch.released());
  STIInitConv(first);
  ASSERT_EQ(take_entry(), first);
  EXPECT_TRUE(watch.released());
  EXPECT_EQ(STISearchConv(id, 0), nullptr);
}

TEST(ConversationTable, ThreadsThatFightOverIdsFindTheirOwnEntries) {
  ASSERT_EQ(VEM_CMMAXCONV(4), CM_OK);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 2000; ++round) {
        const u8* const id = bytes_of(round % 2 == 0 ? "C0000001" : "C0000002");
        CpicConv* const conv = take_entry();
        ASSERT_EQ(cpic::remember_gateway(conv, u"gate", u"3300"), CM_OK);
        if (cpic::claim_conversation_id(conv, id)) {
          ASSERT_EQ(STISearchConv(id, 0), conv);
        } else {
          STICheckDupConv(u"gate", u"3300", id, 1);
        }
        STIInitConv(conv);
      }
    });
  }
}

TEST(ConversationTable, TheStateCheck) {
  const struct {
    u32 state;
    u8 interrupted, function;
    u32 code;
  } cases[] = {
      {0, CMSEND, cpic_fn::CMRCV, 20},
      {0, CMSEND, CMSEND, 0},
      {0, CMSEND, CMDEAL, 0},
      {0, CMSEND, CM_CANCEL, 0},
      {0, cpic_fn::CMRCV, CMALLC, 0},
      {0, CM_VEM_SYNC, CMSEND, 0},
      {0, CM_VEM_SYNC, CMFLUS, 20},
      {2, 0, CMSEND, 25},
      {2, 0, CM_ACCPTP, 0},
      {2, 0, CM_SENDERROR, 25},
      {2, CMSEND, CM_QAPMODE, 0},
      {2, CMSEND, CM_ACLKEY, 0},
      {2, CMSEND, CMSRT, 0},
      {2, 0, cpic_fn::CMRCV, 0},
  };
  for (const auto& [state, interrupted, function, code] : cases) {
    CpicConv conv = {.state = state, .interrupted_fn = interrupted};
    EXPECT_EQ(STIR3LocCheckState(conv.convid, function, &conv, nullptr), code) << int{function};
    EXPECT_EQ(conv.state, state == 2 && function == cpic_fn::CMRCV ? 1 : state);
  }
}

}  // namespace conversation_table_test
