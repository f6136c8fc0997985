#include "base/runtime_calls.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "platform/services.h"

namespace runtime_calls_test {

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

TEST(RuntimeCalls, CountItemsOnStreamsAndBytesOnDescriptors) {
  std::FILE* file = std::tmpfile();
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(RstrFwrite(u"abc", 2, 3, file), 3U);
  std::fflush(file);
  EXPECT_EQ(RstrWrite(fileno(file), u"de", 4), 4);
  lseek(fileno(file), 0, SEEK_SET);
  VEM_UC units[6] = {};
  EXPECT_EQ(RstrReadU16(fileno(file), units, 4), 8);
  EXPECT_EQ(std::u16string(units), u"abcd");
  std::fclose(file);
}

TEST(RuntimeCalls, SleepForSeconds) {
  static i64 woken;
  platform::services.monotonic_ns = [] { return i64{5}; };
  platform::services.sleep_until_ns = [](i64 deadline) { woken = deadline; };
  EXPECT_EQ(RstrSleep(5'000'000), 0);  // too many milliseconds for 32 bits
  EXPECT_EQ(woken, 5'000'000'000'000'005);
}

TEST(RuntimeCalls, SetAndTellTheLocale) {
  EXPECT_EQ(std::u16string(RstrSetlocale(2, nullptr)), u"C");
  EXPECT_EQ(std::u16string(RstrSetlocale(0, u"C.UTF-8")), u"C.UTF-8");
  EXPECT_EQ(std::u16string(RstrSetlocale(2, nullptr)), u"C.UTF-8");
  EXPECT_EQ(RstrSetlocale(2, u"nowhere"), nullptr);
  EXPECT_EQ(RstrSetlocale(6, nullptr), nullptr);
}

}  // namespace runtime_calls_test
