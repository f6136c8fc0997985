#include "base/ini_files.h"

#include <gtest/gtest.h>

#include <fstream>

#include "platform/test_folder.h"

namespace ini_files_test {

TEST(IniFile, FindsValuesAsWindowsDoes) {
  const TestFolder folder;
  std::ofstream(folder.path / "a.ini") << "\xEF\xBB\xBF[First]\r\n"
                                          "  Plain =  two words \r\n"
                                          "plain=second\r\n"
                                          ";hidden=1\r\n"
                                          "empty=\r\n"
                                          "no value\r\n"
                                          "[ second ] rest\n"
                                          "plain=a=b;c\n"
                                          "quoted=\" '\xC3\xA4' \"\n"
                                          "half=\"open\n"
                                          "last=\"";
  const IniFile file((folder.path / "a.ini").u16string().c_str());
  const struct {
    const VEM_UC *section, *key;
    std::optional<std::u16string_view> value;
  } cases[] = {
      {u"FIRST", u"pLAIN", u"two words"}, {u"first", u"empty", u""},
      {u"first", u";hidden", {}},         {u"first", u"no value", {}},
      {u"first", u"quoted", {}},          {u"third", u"plain", {}},
      {u"second", u"plain", u"a=b;c"},    {u"second", u"quoted", u" '\u00E4' "},
      {u"second", u"half", u"\"open"},    {u"second", u"last", u"\""},
  };
  for (const auto& c : cases) EXPECT_TRUE(file.value(c.section, c.key) == c.value) << &c - cases;
}

TEST(IniFile, WhatCannotBeReadIsEmpty) {
  EXPECT_FALSE(IniFile(u"/no/such/file.ini").value(u"", u""));
  EXPECT_FALSE(IniFile(u"/").value(u"", u""));
}

}  // namespace ini_files_test
