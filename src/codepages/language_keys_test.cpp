#include "codepages/language_keys.h"

#include <gtest/gtest.h>

#include <string>

namespace language_keys_test {

std::u16string code_of(VEM_UC key) {
  std::u16string iso = u"??";
  return rscplki_langkey_to_iso(iso.data(), key) == 0 ? iso : u"refused";
}

// 0 when refused.
VEM_UC key_of(const VEM_UC* iso) {
  VEM_UC key = u'?';
  return rscpikl_iso_to_langkey(&key, iso) == 0 ? key : 0;
}

TEST(LanguageKeys, KeysAndCodes) {
  EXPECT_EQ(std::u16string(rscplka_langkey_alphabet()),
            u"&(),./:;0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdi");
  const std::pair<VEM_UC, const VEM_UC*> pairs[] = {
      {u'D', u"DE"}, {u'M', u"ZF"}, {u'&', u"Z9"}, {u'i', u"ID"}, {0xC138, u"XX"}, {0xAC00, u"  "}};
  for (const auto& [key, iso] : pairs) {
    EXPECT_EQ(code_of(key), iso);
    EXPECT_EQ(key_of(iso), key);
  }
  EXPECT_EQ(key_of(u"de"), u'D');
  EXPECT_EQ(key_of(u"xX"), 0xC138);
}

TEST(LanguageKeys, Refusals) {
  for (const VEM_UC key : {u'\0', u'e', u'é', u'\xABFF', u'\xCFFF'})
    EXPECT_EQ(code_of(key), u"refused");
  EXPECT_EQ(key_of(u"D\n"), 0);
  EXPECT_EQ(key_of(u"éA"), 0);
}

TEST(LanguageKeys, ALanguageWithItsOwnKeyHasNoPackedOne) {
  VEM_UC packed = 0;
  ASSERT_EQ(rscplk_pack_key(&packed, u"DE"), 0);
  EXPECT_EQ(code_of(packed), u"refused");
  std::u16string iso = u"??";
  EXPECT_EQ(rscplk_unpack_key(iso.data(), packed), 0);
  EXPECT_EQ(iso, u"DE");
}

}  // namespace language_keys_test
