#include "base/time_values.h"

#include <ctime>
#include <string>

#include <gtest/gtest.h>

#include "platform/platform.h"

namespace time_values_test {

std::u16string text_of(void (*format)(RstrTimeVal, VEM_UC*, i32), RstrTimeVal value, i32 width) {
  VEM_UC text[64];
  format(value, text, width);
  return text;
}

TEST(TimeValues, ShowTheTimeOfDayInEveryWidth) {
  platform::set_environment("TZ", "UTC0");
  tzset();
  const RstrTimeVal time = {946684799, 123456};
  const struct {
    i32 width;
    const VEM_UC* text;
  } cases[] = {{0, u"23:59:59.123456"},
               {17, u"  23:59:59.123456"},
               {12, u"23:59:59.123"},
               {10, u"23:59:59.1"},
               {9, u" 23:59:59"},
               {8, u"23:59:59"},
               {7, u"*******"},
               {-12, u"23:59:59.123"},
               {-20, u"31.12.1999  23:59:59"},
               {-26, u"31.12.1999 23:59:59.123456"},
               {-28, u"  31.12.1999 23:59:59.123456"}};
  for (const auto& c : cases) EXPECT_EQ(text_of(RstrFormatTime, time, c.width), c.text) << c.width;
}

TEST(TimeValues, ShowDurationsInEveryWidth) {
  const struct {
    RstrTimeVal value;
    i32 width;
    const VEM_UC* text;
  } cases[] = {{{12, 500000}, 0, u"12.500000"},
               {{12, 500000}, 11, u"  12.500000"},
               {{12, 500000}, 5, u"12.50"},
               {{12, 500000}, 4, u"12.5"},
               {{12, 500000}, 3, u" 12"},
               {{12, 500000}, 2, u"12"},
               {{12, 500000}, 1, u"*"},
               {{-12, -500000}, 5, u"-12.5"},
               {{1234567890, 0}, 12, u"1234567890.0"},
               {{1234567890, 0}, 9, u"*********"},
               {{0, 50000}, 0, u"0.050000"},
               {{0, 50000}, 9, u"  .050000"},
               {{0, 50000}, 4, u".050"},
               {{0, 50000}, 1, u"0"},
               {{0, -50000}, 0, u"-0.050000"},
               {{0, -50000}, 10, u" -0.050000"},
               {{0, -50000}, 8, u"-.050000"},
               {{0, -50000}, 4, u"-.05"},
               {{0, -50000}, 2, u"**"}};
  for (const auto& c : cases) {
    EXPECT_EQ(text_of(RstrFormatDuration, c.value, c.width), c.text) << c.width;
  }
}

void expect_value(RstrTimeVal value, i32 seconds, i32 microseconds) {
  EXPECT_EQ(value.seconds, seconds);
  EXPECT_EQ(value.microseconds, microseconds);
}

TEST(TimeValues, CarryTheSignInBothFields) {
  RstrTimeVal result;
  RstrTimeAdd(&result, {1, 600000}, {2, 700000});
  expect_value(result, 4, 300000);
  RstrTimeAdd(&result, {0, -200000}, {0, -300000});
  expect_value(result, 0, -500000);
  RstrTimeSub(&result, {1, 200000}, {2, 700000});
  expect_value(result, -1, -500000);
  RstrTimeDiff(&result, {1, 200000}, {2, 700000});
  expect_value(result, 0, 0);
  result = {3, 0};
  RstrTimeHalve(&result);
  expect_value(result, 1, 500000);
  result = {-3, -500000};
  RstrTimeHalve(&result);
  expect_value(result, -1, -750000);
  RstrTimeDayBack(&result);
  expect_value(result, -86401, -750000);
  RstrTimeDayFwd(&result);
  expect_value(result, -1, -750000);
}

}  // namespace time_values_test
