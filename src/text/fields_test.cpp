#include "text/fields.h"

#include <gtest/gtest.h>

#include <string>

namespace fields_test {

TEST(Fields, ArePaddedOrCut) {
  const struct {
    const VEM_UC* source;
    i32 source_length;
    i32 size;
    std::u16string field;
  } cases[] = {
      {u"XY", 2, 5, u"XY   -"},   {u"XYZABC", 6, 5, u"XYZAB-"}, {u"", 0, 2, u"  ----"},
      {nullptr, 0, 5, u"     -"}, {u"XY", 2, 0, u"------"},     {u"XY", 2, -1, u"------"},
  };
  for (const auto& c : cases) {
    std::u16string from_string(6, u'-');
    std::u16string from_units(6, u'-');
    strcpy_blankpadU16(from_string.data(), c.source, c.size);
    strncpy_blankpadU16(from_units.data(), c.size, c.source, c.source_length);
    EXPECT_EQ(from_string, c.field);
    EXPECT_EQ(from_units, c.field);
  }
}

TEST(Fields, TextEndsWithItsLastNonBlank) {
  const struct {
    std::u16string field;
    i32 length;
  } cases[] = {{u"XY  Z   ", 5}, {u"         ", 0}, {u"X        ", 1}, {u"        X", 9}, {u"", 0}};
  for (const auto& c : cases) {
    const i32 n = static_cast<i32>(c.field.size());
    VEM_UC target[10];
    rtrimcpyU16(target, c.field.data(), n);
    EXPECT_EQ(fieldlenU16(c.field.data(), n), c.length);
    EXPECT_EQ(std::u16string(target), c.field.substr(0, static_cast<std::size_t>(c.length)));
    EXPECT_EQ(isblankfieldU16(c.field.data(), n), c.length == 0);
  }
  EXPECT_EQ(fieldlenU16(nullptr, 5), 0);
  EXPECT_EQ(ox_rtrimlenU16(u" ", -3), 0);
}

TEST(Fields, FirstWord) {
  VEM_UC word[10];
  EXPECT_EQ(wordcpyU16(word, u"XY ZW", 10), 2);
  EXPECT_EQ(std::u16string(word), u"XY");
  EXPECT_EQ(wordcpyU16(word, u"XY ZW", 1), 1);
  EXPECT_EQ(std::u16string(word), u"X");
  char bytes[10];
  EXPECT_EQ(wordcpyBytes(bytes, "XY", 10), 2);
  EXPECT_STREQ(bytes, "XY");
  EXPECT_EQ(wordcpyBytes(bytes, "XY", 0), 0);
  EXPECT_STREQ(bytes, "");
}

TEST(Fields, CompareWithStrings) {
  const struct {
    const VEM_UC* field;
    i32 n;
    const VEM_UC* string;
    bool equal;
    int order;
  } cases[] = {
      {u"XY   ", 5, u"XY", true, 0},     {u"XY   ", 5, u"XY ", false, -' '},
      {u"XY  ", 4, u"XYZ", false, -'Z'}, {u"XYZ ", 4, u"XY", false, 'Z'},
      {u"a", 1, u"b", false, -1},        {u"X\0", 2, u"X", false, 0},
      {u"  ", 2, u"", true, 0},          {u"X", 0, u"b", false, -'b'},
      {nullptr, 2, u"b", false, -'b'},   {u"  ", 2, nullptr, false, ' '},
      {nullptr, 0, nullptr, true, 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(fieldeqstrU16(c.field, c.string, c.n), c.equal);
    EXPECT_EQ(fieldcmpstrU16(c.field, c.string, c.n), c.order);
  }
}

TEST(Fields, CompareWithFields) {
  const struct {
    const VEM_UC* a;
    i32 na;
    const VEM_UC* b;
    i32 nb;
    bool equal;
    int order;
  } cases[] = {
      {u"XY   ", 5, u"XY", 2, true, 0},   {u"XYZ", 3, u"XY ", 3, false, 'Z'},
      {u"XY", 2, u"XYZ", 3, false, -'Z'}, {u"XA", 2, u"XB   ", 5, false, -1},
      {u"", 0, u"b", 1, false, -'b'},     {u"b", 1, u"", 0, false, 'b'},
      {nullptr, 0, u"b", 1, false, -'b'}, {nullptr, 0, nullptr, 0, true, 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(fieldeqU16(c.a, c.na, c.b, c.nb), c.equal);
    EXPECT_EQ(fieldcmpU16(c.a, c.na, c.b, c.nb), c.order);
  }
}

TEST(Fields, FilledWithOneValue) {
  EXPECT_TRUE(isfillfieldU16(u"zzzz", u'z', 4));
  EXPECT_FALSE(isfillfieldU16(u"zzyz", u'z', 4));
  EXPECT_TRUE(isfillfieldU16(u"y", u'z', 0));
  EXPECT_FALSE(isfillfieldBytes("zy", 'z', 2));
  const VEM_UC* const field = u"abab";
  EXPECT_EQ(fieldchrU16(field, u'b', 4), field + 1);
  EXPECT_EQ(fieldchrU16(field, u'b', 1), nullptr);
  EXPECT_EQ(fieldchrU16(field, u'a', -1), nullptr);
}

}  // namespace fields_test
