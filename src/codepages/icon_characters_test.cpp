#include "codepages/icon_characters.h"

#include <gtest/gtest.h>

#include <csignal>
#include <set>
#include <string>

namespace icon_characters_test {

using namespace std::string_literals;

std::string form_of(u32 value) {
  const IconForm form = rscpicon_char_to_id(value);
  return {form.bytes, form.bytes + form.length};
}

TEST(IconCharacters, Values) {
  const std::pair<const char*, u32> icons[] = {
      {"00", 0x110100}, {"09", 0x110109}, {"0A", 0x11010A}, {"0Z", 0x110123}, {"10", 0x110124},
      {"zZ", 0x1109B7}, {"0a", 0x1109B8}, {"zz", 0x111003}, {"-0", 0},        {"0-", 0}};
  for (const auto& [id, value] : icons) EXPECT_EQ(rscpicon_id_to_char(id[0], id[1]), value) << id;
  EXPECT_EQ(form_of(0xFF1109B8), "\xF8\xFD\0\x30\0a"s);
  EXPECT_EQ(form_of(0x111004), form_of(kFirstIcon));
  EXPECT_EQ(form_of('A'), form_of(kFirstIcon));
  EXPECT_EQ(std::u16string(icon_value_text('0', 'a').digits), u"1109B8");
  EXPECT_EQ(std::u16string(icon_value_text('-', 'a').digits), first_icon_text());
}

TEST(IconCharacters, WalksDeliverEachIconOnce) {
  IconWalk units;
  IconWalk utf8;
  rscpiei__icon_enum_init(&units, 0);
  rscpi2i__icon2_enum_init(&utf8, 0);
  std::set<u32> values;
  std::u16string previous;
  std::u16string id = u"??";
  for (u32 value; rscpien__icon_enum_next(&units, &value, id.data()); previous = id) {
    values.insert(value);
    ASSERT_LT(previous, id);
    const char first = static_cast<char>(id[0]);
    const char second = static_cast<char>(id[1]);
    ASSERT_EQ(form_of(value), "\xF8\xFD\0"s + first + '\0' + second);
    u8 b[5];
    ASSERT_TRUE(rscpi2n__icon2_enum_next(&utf8, &value, b, b + 1, b + 2, b + 3, b + 4));
    ASSERT_EQ(std::string(b, b + 5), "\xEF\xA3\xBD"s + first + second);
  }
  EXPECT_EQ(values.size(), 3844u);
  EXPECT_EQ(units.count, 3844u);
}

TEST(IconCharacters, Sequences) {
  const struct {
    u16 form;
    std::u16string prefix;
    std::u16string suffix;
    std::string second_icon;
  } cases[] = {
      {kIconA, u"EF a3,BD", u"", "\xEF\xA3\xBD\x30\x31"},
      {kIconE, u"7C", u"7C", "\x7C\xF0\xF1\x7C"},
      {kIcon2h, u"F8FD", u"", "\xF8\xFD\0\x30\0\x31"s},
      {kIcon2l, u"FDF8", u"", "\xFD\xF8\x30\0\x31\0"s},
      {44, u"414", u"243", "ABC"},
      {44, std::u16string(40, u'4'), std::u16string(40, u'5'), "DDDDDDDDDDUUUUUUUUUUUU"},
  };
  for (const auto& [form, prefix, suffix, expected] : cases) {
    IconSequenceWalk walk;
    rscpisi__icon_seq_init(&walk, 0, form, prefix.data(), prefix.size(), suffix.data(),
                           suffix.size());
    const i32 needed = static_cast<i32>(expected.size());
    u8 bytes[30];
    u32 value = 0;
    i32 length = 0;
    EXPECT_FALSE(rscpisn__icon_seq_next(&walk, &value, bytes, needed - 1, &length));
    EXPECT_EQ(length, needed);
    for (int i = 0; i < 2; i++)
      ASSERT_TRUE(rscpisn__icon_seq_next(&walk, &value, bytes, needed, &length));
    EXPECT_EQ(value, kFirstIcon + 1);
    EXPECT_EQ(std::string(bytes, bytes + length), expected);
  }
}

TEST(IconCharacters, Symbols) {
  const std::pair<VEM_UC, const VEM_UC*> symbols[] = {
      {u' ', u"10FF03"}, {u'V', u"10FF1F"}, {u'W', u"10FF10"}};
  for (const auto& [key, text] : symbols)
    EXPECT_EQ(std::u16string(icon_symbol_of_unit(key)->value_text), text);
  EXPECT_EQ(icon_symbol_of_byte('E'), nullptr);
  EXPECT_EQ(icon_symbol_intro(0x120), nullptr);
  EXPECT_EQ(icon_symbol_intro(u'A')[3], 0x02);
}

TEST(IconCharacters, AbortEndsTheProcess) {
  EXPECT_EXIT(icon_abort(), testing::KilledBySignal(SIGABRT), "");
}

}  // namespace icon_characters_test
