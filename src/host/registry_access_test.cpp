#include "host/registry_access.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/registry.h"

namespace registry_access_test {

TEST(RegistryAccess, ValuesAndSubkeys) {
  constexpr VEM_UC kRoot[] = u"HKEY_LOCAL_MACHINE";
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\Second\\Below");
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\first");
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM2");

  const VEM_UC data[] = u"abc";
  EXPECT_EQ(NTRegWriteValue(kRoot, u"software\\vem", u"Name", data, 1, sizeof data), 1);
  EXPECT_EQ(NTRegWriteValue(kRoot, u"software\\vem", u"Empty", data, 1, 0), 1);
  EXPECT_EQ(NTRegWriteValue(kRoot, u"missing", u"Name", data, 1, sizeof data), 0);
  VEM_UC buffer[5] = u"####";
  EXPECT_EQ(NTRegReadValue(kRoot, u"Software\\VEM", u"NAME", buffer + 1, sizeof data - 1), 0);
  EXPECT_EQ(NTRegReadValue(kRoot, u"Software\\VEM", u"Empty", buffer + 1, 8), 1);
  EXPECT_EQ(std::u16string(buffer), u"####");
  EXPECT_EQ(NTRegReadValue(kRoot, u"Software\\VEM", u"NAME", buffer, sizeof data), 1);
  EXPECT_EQ(std::u16string(buffer), data);

  VEM_UC** const names = NTRegEnumSubKeys(kRoot, u"Software\\VEM");
  ASSERT_NE(names, nullptr);
  EXPECT_EQ(std::u16string(names[0]), u"first");
  EXPECT_EQ(std::u16string(names[1]), u"Second");
  EXPECT_EQ(names[2], nullptr);
  NTRegFreeSubKeys(names);
  VEM_UC** const none = NTRegEnumSubKeys(kRoot, u"Software\\VEM2");
  EXPECT_EQ(none[0], nullptr);
  NTRegFreeSubKeys(none);
  EXPECT_EQ(NTRegEnumSubKeys(kRoot, u"missing"), nullptr);
  NTRegFreeSubKeys(nullptr);
}

}  // namespace registry_access_test
