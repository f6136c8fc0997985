#include "call/iso_languages.h"

#include <gtest/gtest.h>

namespace iso_languages_test {

std::u16string key_of(const VEM_UC* iso) {
  VEM_UC key[2] = {u'?', u'?'};
  return zop_iso_lang_to_key(iso, key) == 0 ? key : u"none";
}

std::u16string iso_of(VEM_UC key) {
  VEM_UC iso[3] = {u'?', u'?', u'?'};
  zop_key_to_iso_lang(&key, iso);
  return iso;
}

TEST(IsoLanguages, ConvertBothWays) {
  EXPECT_EQ(key_of(u"DE"), u"D");
  EXPECT_EQ(key_of(u"x"), u"x");
  EXPECT_EQ(key_of(u"x "), u"x");
  EXPECT_EQ(key_of(u""), u"none");
  EXPECT_EQ(key_of(u"中文"), u"none");
  EXPECT_EQ(iso_of(u'E'), u"EN");
  EXPECT_EQ(iso_of(u'中'), u"中 ");
}

}  // namespace iso_languages_test
