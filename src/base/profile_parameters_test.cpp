#include "base/profile_parameters.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/platform.h"

namespace profile_parameters_test {

TEST(ProfileParameters, AreReadFromTheEnvironment) {
  const std::string long_name(99, 'p');
  platform::set_environment("ad_TRACE", "3");
  platform::set_environment(long_name.c_str(), "long");

  EXPECT_EQ(std::u16string(ParamGet(u"ad/TRACE")), u"3");
  EXPECT_EQ(std::u16string(ParamGet(u"ad_TRACE")), u"3");
  EXPECT_EQ(std::u16string(ParamGet(std::u16string(120, u'p').c_str())), u"long");
  EXPECT_EQ(ParamGet(u"ad/OTHER"), nullptr);
  EXPECT_EQ(ParamGet(nullptr), nullptr);
}

TEST(ProfileParameters, SystemNumberHasTwoUnits) {
  const struct {
    const char* value;
    std::u16string number;
  } cases[] = {{nullptr, u"00"}, {"", u"00"}, {"7", {u'7', 0}}, {"42", u"42"}, {"428", u"42"}};
  for (const auto& c : cases) {
    platform::set_environment("VEMSYSTEM", c.value);
    VEM_UC number[3] = u"??";
    ParamGetSystemNo(number);
    EXPECT_EQ(std::u16string(number, 2), c.number);
    EXPECT_EQ(number[2], 0);
  }
}

TEST(ProfileParameters, HaveNoFurtherInformation) {
  const VEM_UC* value = u"old";
  u8 flag = 1;
  u64 number = 1;
  ParamGetInfo(u"ad/TRACE", &value, nullptr, &number, nullptr, nullptr, nullptr, nullptr, nullptr,
               nullptr, nullptr, &flag, nullptr);
  EXPECT_EQ(value, nullptr);
  EXPECT_EQ(number, 0u);
  EXPECT_EQ(flag, 0);
  platform::set_environment("ad_TRACE", "3");
  EXPECT_EQ(ParamGetDefault(u"ad/TRACE"), nullptr);
  EXPECT_EQ(ParamGetZero(), 0);
}

TEST(ProfileParameters, KeepOnePair) {
  ParamSetPair(7, u64{1} << 40);
  u32 first = 0;
  u64 second = 0;
  EXPECT_EQ(ParamGetPair(&first, &second), u64{1} << 40);
  EXPECT_EQ(std::pair(first, second), std::pair(7u, u64{1} << 40));
}

}  // namespace profile_parameters_test
