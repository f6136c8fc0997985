#include "core/varints.h"

#include <gtest/gtest.h>

#include <vector>

namespace varints_test {

TEST(Varints, TravelInOneToFiveBytesAndNeverBeyondTheEnd) {
  const std::pair<u32, std::vector<u8>> cases[] = {
      {0, {0}},
      {127, {0x7F}},
      {128, {0x80, 0x01}},
      {300, {0xAC, 0x02}},
      {(1 << 28) - 1, {0xFF, 0xFF, 0xFF, 0x7F}},
      {1 << 28, {0x80, 0x80, 0x80, 0x80, 0x01}},
      {0xFFFFFFFF, {0xFF, 0xFF, 0xFF, 0xFF, 0x0F}},
  };
  for (const auto& [value, bytes] : cases) {
    u8 written[kLongestVarint];
    u32 count, read;
    zop_varint_put(value, written, &count);
    EXPECT_EQ(std::vector(written, written + count), bytes);
    const u8* const end = bytes.data() + bytes.size();
    zop_varint_get(bytes.data(), end, &read, &count);
    EXPECT_EQ(read, value);
    EXPECT_EQ(count, bytes.size());
    EXPECT_EQ(zop_varint_get_ptr(bytes.data(), end - 1, &read), nullptr);
  }
}

TEST(Varints, TheFifthByteEndsANumber) {
  const std::vector<u8> bytes(9, 0xFF);
  u32 value;
  EXPECT_EQ(zop_varint_get_ptr(bytes.data(), bytes.data() + 9, &value), bytes.data() + 5);
}

}  // namespace varints_test
