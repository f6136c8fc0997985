#include "tables/elementary_types.h"

#include <gtest/gtest.h>

#include "tables/raised_error.h"

namespace elementary_types_test {

TEST(ElementaryTypes, EachUsualLengthHasItsDescriptor) {
  const struct {
    u32 type, length, decimals, index;
  } cases[] = {
      {0, 2, 0, 286},   {0, 200, 0, 385}, {0, 201, 0, 385}, {6, 10, 0, 390}, {4, 100, 0, 585},
      {2, 16, 14, 285}, {2, 1, 0, 46},    {2, 0, 3, 34},    {2, 0, 0, 2},    {1, 16, 0, 1},
      {8, 0, 0, 8},     {17, 40, 0, 17},  {30, 0, 0, 30},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ox_XtypElementIndex(c.type, c.length, c.decimals), c.index)
        << c.type << " " << c.length << " " << c.decimals;
  }
}

TEST(ElementaryTypes, OthersAreRuntimeErrors) {
  const struct {
    u32 type, length, decimals;
  } cases[] = {{1, 8, 0},   {14, 0, 0}, {11, 4, 0}, {0, 1, 0},  {0, 202, 0},
               {4, 101, 0}, {2, 17, 0}, {2, 1, 15}, {2, 0, 15}, {12, 101, 0},
               {26, 4, 0},  {31, 0, 0}, {22, 8, 0}, {5, 0, 0}};
  for (const auto& c : cases) {
    EXPECT_EQ(error_of([&] { ox_XtypElementIndex(c.type, c.length, c.decimals); }).id,
              u"SYSTEM_TYPE_NOT_ELEMENTARY")
        << c.type << " " << c.length << " " << c.decimals;
  }
}

// Every generated descriptor must describe the very type that leads to it.
TEST(ElementaryTypes, DescriptorsFitTheirIndex) {
  for (u32 i = 31; i < kElementaryTypes; i++) {
    const TypeDescriptor& type = *ox_XtypInit(i);
    if (type.length == 0 && type.decimals == 0) continue;  // found as the basic packed type
    EXPECT_EQ(ox_XtypElementIndex(type.type, type.length, type.decimals), i);
  }

  const TypeDescriptor& text = *ox_XtypInit(300);
  EXPECT_EQ(text.type, 0u);
  EXPECT_EQ(text.alignment, 2u);
  EXPECT_EQ(text.length, 30u);
  EXPECT_EQ(text.output_length, 15u);
  EXPECT_TRUE(text.is_text);

  EXPECT_EQ(ox_XtypInit(31 + 15 * 8 + 2)->output_length, 17u);  // sign, point and 15 digits
  EXPECT_EQ(ox_XtypInit(23)->check_a, ox_XtypInit(0)->check_a);
  EXPECT_NE(ox_XtypInit(25)->check_a, ox_XtypInit(0)->check_a);
  EXPECT_EQ(ox_XtypInit(14)->link, 0xFFFFFFFFu);
}

TEST(ElementaryTypes, DictionaryNamesLeadToTypes) {
  u8 type = 99;
  EXPECT_EQ(ox_XtypOfDictType(u"SRST", &type), 0);
  EXPECT_EQ(type, 20);
  EXPECT_EQ(ox_XtypOfDictType(u"CHARS", &type), 4);
  EXPECT_EQ(type, 20);
}

}  // namespace elementary_types_test
