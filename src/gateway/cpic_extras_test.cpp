#include "gateway/cpic_extras.h"

#include "gateway/cpic_texts.h"
#include "gateway/test_conversation.h"

namespace cpic_extras_test {

using namespace conversation_test;

TEST(CpicExtras, NumbersWithoutANameShowThemselves) {
  const auto name = [](auto namer, u32 value) {
    return system_name(cpic::Name(namer, value).text);
  };
  EXPECT_EQ(name(CpicFuncName, 60), "CM_CANCELED");
  EXPECT_EQ(name(CpicFuncName, 61), "61");
  EXPECT_EQ(name(VemRcName, 731), "GW_SHUTDOWN");
  EXPECT_EQ(name(VemRcName, 736), "736");
  EXPECT_EQ(name(CpicRcName, 10001), "CM_VEM_TIMEOUT_RETRY");
  EXPECT_EQ(name(CpicDataName, 0xFFFFFFFF), "-1");
  EXPECT_EQ(name(CpicCancelName, 1), "VEM_CM_CANCEL_SOFT");
  EXPECT_EQ(name(CpicCancelName, 2), "2");
  EXPECT_EQ(system_name(CpicErrText(1)), "");
  EXPECT_EQ(system_name(CpicErrDetail(777)), "field = %s, rc=%d");
  EXPECT_EQ(system_name(CpicErrDetail(778)), "");
}

TEST(CpicExtras, TheErrorRecordCanBeReadBack) {
  u32 error = 1;
  EXPECT_EQ(VEM_ICMGERR_RC(&error), 20);
  EXPECT_EQ(error, 0u);
  EXPECT_EQ(system_name(CpicErrInfoText()), "no VEM ErrInfo available");

  EXPECT_EQ(STCNVO(nullptr, nullptr, nullptr), CM_PRODUCT_SPECIFIC_ERROR);
  const VEM_UC *component, *call;
  ASSERT_EQ(CpicErrGet(&component, {}, {}, {}, {}, &error, {}, &call, {}, {}, {}, {}, {}, {}),
            CM_OK);
  EXPECT_EQ(error, 776u);
  EXPECT_EQ(system_name(component), "CPIC with Unicode");
  EXPECT_EQ(system_name(call), "STCNVO");
}

TEST(CpicExtras, TheLogonRecordIsUpperCaseEbcdicInFixedFields) {
  const auto logon = [](u8* buffer, u32* length) {
    return VEM_CMLOGON(buffer, length, u"conn", u"CPIC", u'1', u"001", u"a_very_long_user", u"pw",
                       u"e", u"prog", nullptr, nullptr);
  };
  u8 small[74];
  u32 length = sizeof small;
  EXPECT_EQ(logon(small, &length), nullptr);
  const u8* const record = logon(nullptr, &length);
  ASSERT_EQ(length, 75u);
  std::u16string text(75, 0);
  CpicEbcdicToU16(text.data(), record, 75, nullptr);
  EXPECT_EQ(system_name(text.c_str()),
            "CONNCPIC1   001A_VERY_LONG_PW      E PROG" + std::string(34, ' '));
}

TEST(CpicExtras, FindsTheTextOfAFreeMessage) {
  u8 message[16];
  CpicU16ToEbcdic(message, u"FREE12345678  NO", 16, nullptr);
  u32 length = 12;
  EXPECT_EQ(CpicFreeText(message, &length), nullptr);
  length = 16;
  EXPECT_EQ(system_name(CpicFreeText(message, &length)), "NO");
  EXPECT_EQ(length, 2u);
}

TEST(CpicExtras, ConversionsByTableAreRefusedUnderTheirOwnNames) {
  const auto refused_call = [](u32 result) {
    EXPECT_EQ(result, CM_PRODUCT_SPECIFIC_ERROR);
    EXPECT_EQ(error_field(ERR_FLD_RC), "776");
    return error_field(ERR_FLD_SYSTEM_CALL);
  };
  u32 rc = 0;
  EXPECT_EQ(refused_call(STCNVI(nullptr, nullptr, &rc)), "STCNVI");
  EXPECT_EQ(rc, CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_EQ(refused_call(VEM_CMLOADCONVTAB(u"file", nullptr)), "VEM_CMLOADCONVTAB");
  EXPECT_EQ(refused_call(VEM_CMMODCONVTAB(u"file", nullptr)), "VEM_CMMODCONVTAB");
}

TEST(CpicExtras, SettingsWithoutAUseAreOnlyTraced) {
  const CapturedTrace trace(2);
  u32 rc = 1;
  EXPECT_EQ(CMSetTimeout(7), CM_OK);
  EXPECT_EQ(VEM_CMREPCHAR_UC(u'?', &rc), CM_OK);
  EXPECT_EQ(rc, CM_OK);
  EXPECT_TRUE(trace.holds("CMSetTimeout: set timeout to 7 sec\n"));
  EXPECT_TRUE(trace.holds("VEM_CMREPCHAR_UC: set default replace character to ?\n"));
}

TEST(CpicExtras, TextsEndAtTheirFirstBlankOrTheirRoom) {
  char field[8];
  u32 length = 0;
  EXPECT_EQ(CpicU16ToField(field, &length, sizeof field, u"äb cd", 5, true, true), 0u);
  EXPECT_STREQ(field, "äb");
  EXPECT_EQ(length, 4u);
  EXPECT_EQ(system_name(CpicTmpU16("äb cd", 5, true, false)), "äb c");

  VEM_UC text[8];
  for (const auto& [most, copy] : {std::pair{7, "abc"}, {2, "ab"}, {0, ""}}) {
    CpicFieldCopy(text, u"abc def", most);
    EXPECT_EQ(system_name(text), copy);
  }
  for (const auto& [room, release] : {std::pair{8, "640"}, {3, "64"}, {1, ""}}) {
    EXPECT_EQ(CpicGetRelease(text, room), CM_OK);
    EXPECT_EQ(system_name(text), release);
  }
  EXPECT_EQ(CpicGetRelease(text, 0), CM_PROGRAM_PARAMETER_CHECK);
  EXPECT_EQ(CpicGetRelease(nullptr, 8), CM_PROGRAM_PARAMETER_CHECK);
}

}  // namespace cpic_extras_test
