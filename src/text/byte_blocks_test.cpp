#include "text/byte_blocks.h"

#include <gtest/gtest.h>

#include <string>

namespace byte_blocks_test {

TEST(ByteBlocks, Searches) {
  const char* const text = "xAyAz";
  EXPECT_EQ(ox_memmem(text, 5, "A", 1), text + 1);
  EXPECT_EQ(ox_memrmem(text, 5, "A", 1), text + 3);
  EXPECT_EQ(ox_memmem(text, 5, "", 0), text);
  EXPECT_EQ(ox_memrmem(text, 5, "", 0), text + 5);
  EXPECT_EQ(ox_memmem(text, 1, "xA", 2), nullptr);
  EXPECT_EQ(ox_memrmem(text, 5, "zz", 2), nullptr);
}

TEST(ByteBlocks, CommonPrefixOfEveryLength) {
  const std::string text(20, 'x');
  for (std::size_t length = 0; length < text.size(); length++) {
    std::string other = text;
    other[length] = 'y';
    EXPECT_EQ(ox_memeqlen(text.data(), other.data(), text.size()), length);
    EXPECT_EQ(ox_memspnBytes(other.data(), text.size(), 'x'), length);
  }
  EXPECT_EQ(ox_memeqlen(text.data(), text.data(), text.size()), text.size());
  EXPECT_EQ(ox_memspnBytes(text.data(), text.size(), 'x'), text.size());
}

TEST(ByteBlocks, Translations) {
  u8 next[256];
  for (int i = 0; i < 256; i++) next[i] = static_cast<u8>(i + 1);
  char text[] = "ab\xFF";
  memxlatBytes(text, 3, next);
  EXPECT_EQ(std::string(text, 3), std::string("bc\0", 3));
  EXPECT_EQ(ox_memcpynot(text, "\x0F\xFF", 2), text);
  EXPECT_EQ(std::string(text, 2), std::string("\xF0\0", 2));
}

TEST(ByteBlocks, EscapesOfBytesEndWhereTheNextDoesNotFit) {
  const struct {
    std::string bytes;
    std::size_t size;
    std::u16string output;
  } cases[] = {
      {{"A\0", 2}, 20, u"|\\x41\\0|"},
      {{"A\0", 2}, 6, u"|\\x41"},
      {"\xAB", 6, u"|\\xAB"},
      {"\xAB", 7, u"|\\xAB|"},
      {"\xAB", 4, u"|"},
      {"\xAB", 1, u""},
      {"", 3, u"||"},
      {"", 2, u"|"},
  };
  for (const auto& c : cases) {
    std::u16string output(c.size + 1, u'-');
    ox_escapeBytes(output.data(), c.size, c.bytes.data(), c.bytes.size());
    EXPECT_EQ(output.c_str(), c.output);
    EXPECT_EQ(output.back(), u'-');
  }
}

TEST(ByteBlocks, EscapesOfTextKeepWhatIsPrintable) {
  const std::u16string text = {u'a', 0x20AC, 0x0007, 0};
  const struct {
    std::size_t bytes;
    std::size_t size;
    std::u16string output;
  } cases[] = {
      {8, 40, u"|a\u20AC\\x0007\\0|"},
      {8, 9, u"|a\u20AC"},
      {4, 4, u"|a\u20AC"},
      {4, 3, u"|a"},
      {1, 40, u"|\\x61|"},  // half a unit is shown as a byte
      {2, 1, u""},
  };
  for (const auto& c : cases) {
    std::u16string output(c.size + 1, u'-');
    ox_escapeU16(output.data(), c.size, text.data(), c.bytes);
    EXPECT_EQ(output.c_str(), c.output);
    EXPECT_EQ(output.back(), u'-');
  }
  std::u16string output(40, u'-');
  ox_escapeU16(output.data(), output.size(), reinterpret_cast<const char*>(text.data()) + 1, 2);
  EXPECT_EQ(output.c_str(), std::u16string(u"|\\0\\xAC|"));  // an odd address
}

}  // namespace byte_blocks_test
