#include "api/option_list.h"

#include <gtest/gtest.h>

#include "text/utf8.h"

namespace option_list_test {

class OptionList : public testing::Test {
 protected:
  std::string text() const {
    OptionListText written;
    zop_opt_to_string(&list, written);
    return *utf8_from_text(written);
  }
  std::string parse(const std::string& options) {
    OptionListError error;
    const i32 result = zop_opt_parse(&list, text_from_utf8(options).c_str(), error);
    return result == 0 ? text() : *utf8_from_text(error);
  }

  ZopOptionList list;
};

TEST_F(OptionList, IsWrittenBackSorted) {
  EXPECT_EQ(parse(";other = \"two words\",Key=1 a=,z=\"x\""), "a= key=1 other=\"two words\" z=x ");
  EXPECT_EQ(parse("a=1 somethinglong"), "no value for option somethin");
  EXPECT_EQ(parse("a=\"never closed"), "string not terminated at never ...");
  EXPECT_EQ(list.count, 0u);
}

TEST_F(OptionList, FindsChangesAndRemoves) {
  parse("b=2 d=4");
  EXPECT_EQ(zop_opt_set(&list, u"C", u"x;y"), 0);
  EXPECT_EQ(zop_opt_set(&list, u"B", u"22"), 0);
  EXPECT_EQ(zop_opt_set(&list, u"d", nullptr), 0);
  EXPECT_EQ(zop_opt_set(&list, u"a", nullptr), 0);
  EXPECT_EQ(text(), "b=22 c=\"x;y\" ");

  const VEM_UC *key, *value;
  EXPECT_EQ(zop_opt_get(&list, u"a", &value), 1);
  ASSERT_EQ(zop_opt_get(&list, u"c", &value), 0);
  EXPECT_EQ(utf8_from_text(value), "x;y");
  ASSERT_EQ(zop_opt_at(&list, 2, &key, &value), 0);
  EXPECT_EQ(value, nullptr);
  EXPECT_EQ(zop_opt_at(&list, 3, &key, &value), 1);
}

TEST_F(OptionList, RefusesWhatHasNoRoom) {
  std::string many;
  for (int i = 0; i < 126; ++i) many += "k" + std::to_string(i) + "=1 ";
  parse(many);
  EXPECT_EQ(zop_opt_set(&list, u"a", u"1"), 0);
  EXPECT_EQ(zop_opt_set(&list, u"b", u"1"), 1);
  parse(many + "a=1 b=1 c=1");
  EXPECT_EQ(list.count, 128u);

  const std::string full = "a=" + std::string(6141, 'v');
  EXPECT_EQ(parse(full + "v"), "options too long");
  parse(full);
  EXPECT_EQ(zop_opt_set(&list, u"a", u""), 1);
  EXPECT_EQ(zop_opt_set(&list, u"b", u"1"), 1);
  EXPECT_EQ(text(), full + " ");
}

}  // namespace option_list_test
