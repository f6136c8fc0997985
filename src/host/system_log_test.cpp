#include "host/system_log.h"

#include <ctime>
#include <string>

#include <gtest/gtest.h>

#include "platform/platform.h"

namespace system_log_test {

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

}  // namespace system_log_test
