#include "gateway/protected_conversation.h"

#include "gateway/program_arguments.h"
#include "gateway/test_connects.h"

namespace connect_test {
namespace protected_conversation_test {

class ProtectedConversation : public ConnectTest {
 protected:
  CpicConv* const conv = new_conversation("12345678");
  CpicQapData& own = *conv->qap_data;
  VEM_UC name[8] = {};
  u8 key[8] = {};
  u32 length = 0;
  u8 mode = 9;
};

TEST_F(ProtectedConversation, GivenSettingsWinOverArgumentsAndThoseOverTheEnvironment) {
  for (const char* variable : {"QAP_MODE", "QAP_PARTNERNAME", "QAP_MYNAME", "QAP_LIB", "QAP_QOP"}) {
    platform::set_environment(variable, "1");
  }
  platform::set_environment("QAP_ROLE", "INITIATOR");
  const VEM_UC* const arguments[] = {u"program", u"QAP_MYNAME=argument", u"QAP_QOP=3", nullptr};
  VEM_CMACCP(arguments);
  own.qop = 9;
  ASSERT_EQ(STIQapGetEnv(conv, 1, 0), 0u);
  EXPECT_EQ(own.mode, kQapModeOn);
  EXPECT_EQ(own.partnername, u"1"s);
  EXPECT_EQ(own.myname, u"argument"s);
  EXPECT_EQ(own.lib, u""s);
  EXPECT_EQ(own.qop, 9);
  EXPECT_EQ(own.role, kQapInitiator);
}

TEST_F(ProtectedConversation, RefusesSettingsThatDoNotFit) {
  for (const char* value : {"3", "256"}) {
    own = {};
    platform::set_environment("QAP_MODE", value);
    EXPECT_EQ(STIQapGetEnv(conv, 0, 1), 19u);
  }
  own.mode = kQapModeOn;
  platform::set_environment("QAP_LIB", std::string(257, 'l').c_str());
  EXPECT_EQ(STIQapGetEnv(conv, 0, 1), 19u);
  own.mode = kQapModeOff;
  EXPECT_EQ(STIQapGetEnv(conv, 0, 1), 0u);
}

TEST_F(ProtectedConversation, WithoutTheSecureLayerEveryAttemptFails) {
  for (int attempt = 0; attempt < 2; ++attempt) {
    EXPECT_EQ(STIQapSetUpInit(conv, u"test"), 20u);
    EXPECT_EQ(error_field(ERR_FLD_ERROR), "QAP not available (STIQapInit)");
  }
  EXPECT_EQ(VEM_CMNAMETOACLKEY(nullptr, u"n", key, 8, &length, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "768");
  EXPECT_EQ(VEM_CMQAPNAME(conv->convid, name, 8, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "765");
  EXPECT_EQ(VEM_CMQAPMODE(conv->convid, &mode, nullptr), 0u);
  EXPECT_EQ(mode, kQapModeOff);
}

TEST_F(ProtectedConversation, ASessionAnswersQuestionsAndEndsWithTheConversation) {
  static std::u16string partner;
  cpic::secure_layer.start = [](const VEM_UC*, const VEM_UC*, bool) { return true; };
  cpic::secure_layer.open_session = [](const CpicQapData& settings, u8) {
    partner = settings.partnername;
    return reinterpret_cast<QAP_HDL*>(&partner);
  };
  cpic::secure_layer.end_session = [](QAP_HDL*) {
    partner.clear();
    return 0;
  };
  cpic::secure_layer.partner_name = [](QAP_HDL*, const VEM_UC** result) {
    *result = partner.c_str();
    return true;
  };
  cpic::secure_layer.partner_key = [](QAP_HDL*, std::span<const u8>* result) {
    *result = {bytes_of("key"), 3};
    return true;
  };
  own = {.partnername = u"\"p:you\"", .mode = kQapModeOn};
  ASSERT_EQ(STIQapSetUpInit(conv, u"test"), 0u);

  EXPECT_EQ(VEM_CMQAPMODE(conv->convid, &mode, nullptr), 0u);
  EXPECT_EQ(mode, kQapModeOn);
  EXPECT_EQ(VEM_CMQAPNAME(conv->convid, name, 5, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "770");
  EXPECT_EQ(VEM_CMQAPNAME(conv->convid, name, 6, nullptr), 0u);
  EXPECT_EQ(name, u"p:you"s);
  EXPECT_EQ(VEM_CMACLKEY(conv->convid, key, 2, &length, nullptr), 20u);
  EXPECT_EQ(VEM_CMACLKEY(conv->convid, key, 3, &length, nullptr), 0u);
  EXPECT_EQ(std::string(key, key + length), "key");
  STIDEAL(conv);
  EXPECT_EQ(partner, u"");
}

}  // namespace protected_conversation_test
}  // namespace connect_test
