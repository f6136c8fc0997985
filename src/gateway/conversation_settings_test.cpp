#include "gateway/conversation_settings.h"

#include "gateway/test_conversation.h"

namespace conversation_settings_test {

using namespace conversation_test;
using ConversationSettings = ConversationTest;

std::string padded(std::string text, std::size_t width, char filler = ' ') {
  text.resize(width, filler);
  return text;
}

TEST_F(ConversationSettings, TextsTravelInTheirFieldsUpToTheirLimits) {
  const struct {
    decltype(&STSPLN) set;
    u8 request;
    u32 limit;
    std::string function_part, data;
  } cases[] = {
      {STSTPN, 13, 64, "abc     " + four_bytes(3), padded("abc", 64)},
      {STSPLN, 15, 128, "abc     " + four_bytes(3), padded(padded("abc", 128), 144, 0)},
      {STSCSP, 17, 8, "abc     " + four_bytes(3), ""},
      {STSCSU, 19, 12, "abc         " + four_bytes(3), ""},
  };
  for (const auto& [set, code, limit, function_part, data] : cases) {
    u32 length = 3;
    ASSERT_EQ(set(id, u"abc", &length, nullptr), CM_OK);
    const std::string sent = request();
    EXPECT_EQ(request_of(sent), code);
    EXPECT_EQ(sent[10], code == 15);
    EXPECT_EQ(sent[30], data.empty() ? 0 : 4);
    EXPECT_EQ(sent.substr(48, 28), padded(function_part, 28, 0));
    EXPECT_EQ(sent.substr(80), data);

    length = limit + 1;
    EXPECT_EQ(set(id, std::u16string(length, u'x').c_str(), &length, nullptr), CM_PARAMETER_ERROR);
    const std::string value = std::to_string(length) + " (max: " + std::to_string(limit) + ") )";
    EXPECT_TRUE(error_field(ERR_FLD_ERROR).ends_with(value));
    EXPECT_EQ(set(id, std::u16string(limit, u'ä').c_str(), &limit, nullptr), CM_PARAMETER_ERROR);
    EXPECT_EQ(error_field(ERR_FLD_RC), "777");
    EXPECT_EQ(set(id, nullptr, &limit, nullptr), CM_PARAMETER_ERROR);
    EXPECT_EQ(set(id, std::u16string(limit, u'x').c_str(), &limit, nullptr), CM_OK);
    request();
  }
}

TEST_F(ConversationSettings, TheHeaderTraceShowsATextAsFarAsItsFieldGoes) {
  const CapturedTrace trace(2);
  conv->trace_appchdr = 1;
  const u32 length = 10;
  for (const auto set : {STSTPN, STSPLN, STSCSU})
    ASSERT_EQ(set(id, u"abcdefghij", &length, nullptr), CM_OK);
  for (const char* line :
       {"TP          : abcdefgh\n", "TP len      : 10\n", "long TP     : abcdefghij",
        "LU          : abcdefgh\n", "long LU     : abcdefghij", "Sec Usr     : abcdefghij\n",
        "SecUsrLn    : 10\n"}) {
    EXPECT_TRUE(trace.holds(line)) << line;
  }
}

TEST_F(ConversationSettings, TypesHaveTheirRanges) {
  for (const auto& [set, code, highest] :
       {std::tuple{&STSCST, 21, 2u}, std::tuple{&STSCT, 23, 1u}}) {
    const u32 beyond = highest + 1;
    EXPECT_EQ(set(id, &beyond, nullptr), CM_PARAMETER_ERROR);
    ASSERT_EQ(set(id, &highest, nullptr), CM_OK);
    const std::string sent = request();
    EXPECT_EQ(request_of(sent), code);
    EXPECT_EQ(number_at(sent, 48), highest);
  }
}

TEST_F(ConversationSettings, TheTpNameIsNoLongerThanWhatArrivedAndWhatFits) {
  const struct {
    std::string data;
    u32 claimed;
    std::u16string name;
  } cases[] = {{std::string(200, 'x'), 200, std::u16string(64, u'x')},
               {"ORDERS", 60, u"ORDERS"},
               {"ORDERS", 3, u"ORD"},
               {"", 6, u""}};
  for (const auto& [data, claimed, expected] : cases) {
    answer(with(answer_with(0, data), 48, four_bytes(claimed)));
    VEM_UC name[64];
    u32 length = 99;
    ASSERT_EQ(STETPN(id, name, &length, nullptr), CM_OK);
    EXPECT_EQ(std::u16string(name, length), expected);
  }
}

TEST_F(ConversationSettings, SynchronisingLeavesHeldDataAndTheAnswerOfAReceiveAlone) {
  ASSERT_EQ(send("held"), CM_OK);
  answer(answer_with(0, "noise"));
  ASSERT_EQ(STSYNC(id, nullptr), CM_OK);
  EXPECT_EQ(request_of(request()), appc::VEM_SYNC);
  set_timeout(0);
  ASSERT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(request().substr(80, 4), "held");
  EXPECT_EQ(STSYNC(id, nullptr), CM_PROGRAM_STATE_CHECK);
}

TEST_F(ConversationSettings, SynchronisingLearnsOfTheEnd) {
  answer(answer_with(CM_DEALLOCATED_NORMAL));
  EXPECT_EQ(STSYNC(id, nullptr), CM_DEALLOCATED_NORMAL);
  EXPECT_TRUE(is_gone());
}

}  // namespace conversation_settings_test
