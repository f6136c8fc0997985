#include "core/secret_filter.h"

#include <gtest/gtest.h>

#include <string>

#include "core/container_ids.h"

namespace secret_filter_test {

std::string two(u32 number) { return {static_cast<char>(number >> 8), static_cast<char>(number)}; }

std::string container(u16 id, const std::string& data) {
  const u32 length = static_cast<u32>(data.size());
  const std::string head = length < kLongLengthMark
                               ? two(length)
                               : two(kLongLengthMark) + two(length >> 16) + two(length);
  return two(id) + head + data + two(id);
}

std::string shown(SecretFilter& filter, std::string bytes, bool all_values = false,
                  std::size_t piece = 16) {
  for (std::size_t at = 0; at < bytes.size(); at += piece) {
    filter.hide({reinterpret_cast<u8*>(&bytes[at]), std::min(piece, bytes.size() - at)},
                all_values);
  }
  return bytes;
}

TEST(SecretFilter, HidesTheDataOfSecretContainersHoweverTheyAreDivided) {
  const auto message = [](char secret) {
    return container(kIdUser, "MILLER") + container(kIdPassword, std::string(8, secret)) +
           container(kIdIssuedTicket, "") + container(kIdValue, container(kIdPassword, "value")) +
           container(kIdLogonTicket, std::string(70000, secret)) + container(kIdEnd, "") +
           container(kIdScrambledPassword, std::string(12, secret));
  };
  for (const std::size_t piece : {1, 2, 3, 7, 100000}) {
    SecretFilter filter;
    EXPECT_TRUE(shown(filter, message('s'), false, piece) == message('*')) << piece;
  }
}

TEST(SecretFilter, HidesAllValuesOfASecretCallButNotTheirNames) {
  const auto message = [](const std::string& value) {
    return container(kIdParameterName, "PASSWORD") + container(kIdValue, value) +
           container(kIdLine, value) + container(kIdCompressedPiece, value);
  };
  SecretFilter filter;
  EXPECT_EQ(shown(filter, message("abc"), true), message("***"));
  EXPECT_EQ(shown(filter, message("abc"), false), message("abc"));
}

TEST(SecretFilter, HidesAllBehindABrokenFrameUntilTheNextMessage) {
  SecretFilter filter;
  const std::string broken = two(kIdUser) + two(1) + "U" + two(kIdClient);
  EXPECT_EQ(shown(filter, broken + "anything"), broken + "********");
  filter.begin_message();
  EXPECT_EQ(shown(filter, container(kIdUser, "U")), container(kIdUser, "U"));
}

}  // namespace secret_filter_test
