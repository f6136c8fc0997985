#include "core/uuids.h"

#include <gtest/gtest.h>

#include <numeric>
#include <set>

#include "platform/process.h"
#include "platform/services.h"

namespace uuids_test {

TEST(Uuids, TheTextFormGoesBothWays) {
  Uuid uuid;
  std::iota(uuid.begin(), uuid.end(), 0);
  UuidText text;
  EXPECT_EQ(TextView(zop_uuid_format(uuid, text)), u"{03020100-0504-0706-0809-0A0B0C0D0E0F}");
  Uuid parsed = {};
  EXPECT_FALSE(zop_uuid_from_string(u"{03020100-0504-0706-0809-0A0B0C0D0E", &parsed));
  EXPECT_TRUE(zop_uuid_is_null(&parsed));
  EXPECT_TRUE(zop_uuid_from_string(text, &parsed));
  EXPECT_EQ(parsed, uuid);
}

TEST(Uuids, RandomOnesDiffer) {
  platform::set_environment("VEM_SEQ_GUID", "NO");
  std::set<Uuid> made;
  for (int i = 0; i < 1000; ++i) {
    Uuid uuid;
    zop_uuid_create(&uuid);
    ASSERT_EQ(uuid[7] >> 4, 4);
    made.insert(uuid);
  }
  EXPECT_EQ(made.size(), 1000u);
}

TEST(Uuids, SequentialOnesAscendEvenWhileTheClockStands) {
  platform::set_environment("VEM_SEQ_GUID", "yEs");
  platform::services.wall_clock_ns = [] { return i64{1'700'000'000'000'000'000}; };
  Uuid before = {};
  for (int i = 0; i < 1000; ++i) {
    Uuid uuid;
    zop_uuid_create(&uuid);
    ASSERT_EQ(uuid[7] >> 4, 0xF);
    ASSERT_LT(before, uuid);
    before = uuid;
  }
}

TEST(Uuids, AnEmptyNodeIsFilled) {
  platform::services.random_bytes = [](std::span<u8> bytes) { std::ranges::fill(bytes, 0); };
  platform::services.wall_clock_ns = [] { return i64{1'700'000'000'000'000'000}; };
  Uuid uuid;
  zop_uuid_create(&uuid);
  EXPECT_LT(std::count(uuid.begin() + 10, uuid.end(), 0), 6);
}

}  // namespace uuids_test
