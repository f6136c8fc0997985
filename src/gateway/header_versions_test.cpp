#include "gateway/header_versions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "gateway/test_conversation.h"

namespace header_versions_test {

TEST(HeaderVersions, EveryVersionTurnsIntoEveryOtherInFrontOfItsData) {
  constexpr i32 kLengths[] = {0, 76, 100, 100, 140, 80, 80};
  for (u8 from = 1; from <= 6; ++from) {
    for (u8 to = 1; to <= 6; ++to) {
      std::vector<u8> bytes(64 + kLengths[from] + 3);
      std::iota(bytes.begin(), bytes.end(), 1);
      bytes[64] = from;
      std::vector<u8> expected(bytes.begin() + 64, bytes.end() - 3);
      expected[0] = to;
      expected.resize(kLengths[to]);
      expected.insert(expected.end(), bytes.end() - 3, bytes.end());

      i32 length = kLengths[from] + 3;
      const u8* const start = GwOutCheck(&bytes[64], to, &length);
      EXPECT_EQ(start + length, bytes.data() + bytes.size());
      EXPECT_EQ(std::vector<u8>(start, start + length), expected) << +from << " to " << +to;
    }
  }
}

TEST(HeaderVersions, AnUnknownVersionChangesNothing) {
  u8 header[80] = {6};
  i32 length = 80;
  EXPECT_EQ(GwOutCheck(header, 7, &length), header);
  EXPECT_EQ(header[0], 6);
  EXPECT_EQ(length, 80);
}

TEST(HeaderVersions, AGatewaysOwnHeaderShowsInThreeLines) {
  const conversation_test::CapturedTrace trace(2);
  const GwReqHeader header = {1, 2, 3, 4, -5, 6, 7, 8};
  EXPECT_EQ(GwTraceReqHdr(u">", &header), 0);
  EXPECT_TRUE(trace.holds("> tid         4             uid  -5           mode  6\n"));
  EXPECT_TRUE(trace.holds("> appc_ca_blk 2             len  3            rq_id 7\n"));
  EXPECT_TRUE(trace.holds("> wait_f_answ 8             cmd  1         \n\n"));
}

}  // namespace header_versions_test
