#include "gateway/protected_conversation.h"

#include "gateway/program_arguments.h"
#include "gateway/test_connects.h"
#include "security/test_mechanisms.h"

namespace connect_test {
namespace protected_conversation_test {

class ProtectedConversation : public ConnectTest {
 protected:
  CpicConv* const conv = new_conversation("12345678");
  CpicQapData& own = *conv->qap_data;
  VEM_UC name[8] = {};
  u8 key[40] = {};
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
  for (const char* value : {"3", "256", "2", "01", "yes", "on"}) {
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

TEST_F(ProtectedConversation, WithoutItsLibraryEveryAttemptFails) {
  for (int attempt = 0; attempt < 2; ++attempt) {
    EXPECT_EQ(STIQapSetUpInit(conv, u"test"), 20u);
    EXPECT_TRUE(error_field(ERR_FLD_ERROR).starts_with("Unable to load the GSS-API DLL"));
  }
  EXPECT_EQ(VEM_CMNAMETOACLKEY(nullptr, u"n", key, 8, &length, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "-1");
  EXPECT_EQ(VEM_CMQAPNAME(conv->convid, name, 8, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "765");
  EXPECT_EQ(VEM_CMQAPMODE(conv->convid, &mode, nullptr), 0u);
  EXPECT_EQ(mode, kQapModeOff);
}

TEST_F(ProtectedConversation, ASessionAnswersQuestionsAndEndsWithTheConversation) {
  const LoadedMechanism mechanism;
  own = {.partnername = u"\"p:you\"", .lib = u"libtest_mechanism.so", .mode = kQapModeOn};
  ASSERT_EQ(STIQapSetUpInit(conv, u"test"), 0u);

  EXPECT_EQ(VEM_CMQAPMODE(conv->convid, &mode, nullptr), 0u);
  EXPECT_EQ(mode, kQapModeOn);
  EXPECT_EQ(VEM_CMQAPNAME(conv->convid, name, 5, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "770");
  EXPECT_EQ(VEM_CMQAPNAME(conv->convid, name, 6, nullptr), 0u);
  EXPECT_EQ(name, u"p:you"s);
  const auto size = static_cast<i32>(acl_key("you").size());
  EXPECT_EQ(VEM_CMACLKEY(conv->convid, key, size - 1, &length, nullptr), 20u);
  EXPECT_EQ(VEM_CMACLKEY(conv->convid, key, size, &length, nullptr), 0u);
  EXPECT_EQ(std::string(key, key + length), acl_key("you"));
  const int objects = mechanism->live_objects;
  STIDEAL(conv);
  EXPECT_LT(mechanism->live_objects, objects);
}

TEST_F(ProtectedConversation, AnInactiveLayerGivesNoSessionThatWouldPassData) {
  const LoadedMechanism mechanism(stand_in::kAdapterMechanism);
  mechanism->adapter_id = 0;
  own = {.partnername = u"p:you", .lib = u"libtest_mechanism_adapter.so", .mode = kQapModeOn};
  for (const char* error : {"768", "-2"}) {
    EXPECT_EQ(STIQapSetUpInit(conv, u"test"), 20u);
    EXPECT_EQ(error_field(ERR_FLD_RC), error);
    EXPECT_EQ(conv->qap_hdl, nullptr);
  }
}

}  // namespace protected_conversation_test
}  // namespace connect_test
