#include "base/system_log_stubs.h"

#include <ctime>
#include <string>

#include <gtest/gtest.h>

#include "platform/platform.h"

TEST(SystemLog, TimeStampsAreSixteenDigits) {
  platform::set_environment("TZ", "UTC0");
  tzset();
  static i64 now;
  platform::services.wall_clock_ns = [] { return now * 1'000'000'000; };
  const struct {
    i64 seconds;
    const VEM_UC* stamp;
  } cases[] = {{946684799, u"1999123123595900"}, {4102444800, u"2100010100000000"}};
  for (const auto& c : cases) {
    now = c.seconds;
    std::u16string stamp(17, u'x');
    RslgTimeStamp(stamp.data());
    EXPECT_EQ(stamp, c.stamp + std::u16string(u"x"));
  }
}

TEST(SystemLog, ModuleNamesComeFromSourceIdentifications) {
  const struct {
    const VEM_UC* identification;
    const VEM_UC* name;
  } cases[] = {{u"@(#) $Id: //base/src/rslg0.c#1 $", u"rslg0   "},
               {u"rslg0", u"rslg0   "},
               {u"seven77.c", u"seven77 "},
               {u"/src/longer_name.c", u"longer_name.c"},
               {u"", u"        "}};
  for (const auto& c : cases) EXPECT_EQ(std::u16string(RslgModuleName(c.identification)), c.name);
}

TEST(RuntimeCalls, WriteUtf8AndUnits) {
  std::FILE* file = std::tmpfile();
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(RstrPutsU16(u"gr\u00fcn", file), 4);
  EXPECT_EQ(RstrPutNewline(file, 1), '\n');
  std::rewind(file);
  char bytes[16] = {};
  EXPECT_EQ(RstrFread(bytes, 1, sizeof bytes, file), 6U);
  EXPECT_STREQ(bytes, "gr\u00fcn\n");

  const int descriptor = fileno(file);
  EXPECT_EQ(RstrWriteU16(descriptor, u"abc", 3), 6);
  EXPECT_EQ(RstrRead(descriptor, bytes, 1), 0);
  std::fclose(file);
}

TEST(RuntimeCalls, SetAndTellTheLocale) {
  EXPECT_EQ(std::u16string(RstrSetlocale(2, nullptr)), u"C");
  EXPECT_EQ(std::u16string(RstrSetlocale(0, u"C.UTF-8")), u"C.UTF-8");
  EXPECT_EQ(std::u16string(RstrSetlocale(2, nullptr)), u"C.UTF-8");
  EXPECT_EQ(RstrSetlocale(2, u"nowhere"), nullptr);
  EXPECT_EQ(RstrSetlocale(6, nullptr), nullptr);
}
