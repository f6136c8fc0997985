#include "host/windows_accounts.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "platform/registry.h"

namespace windows_accounts_test {

TEST(WindowsAccounts, SecurityIdentifiersHaveATextForm) {
  const struct {
    Sid sid;
    u32 second;
  } administrators = {{1, 2, {0, 0, 0, 0, 0, 5}, {32}}, 544};
  VEM_UC text[52];
  u32 size = 100;
  EXPECT_FALSE(NTSidToText(&administrators.sid, text, &size));
  EXPECT_EQ(size, 104u);
  EXPECT_TRUE(NTSidToText(&administrators.sid, text, &size));
  EXPECT_EQ(std::u16string(text), u"S-1-5-32-544");

  const Sid large = {1, 1, {1, 2, 0, 0, 0, 255}, {0xFFFFFFFF}};
  EXPECT_TRUE(NTSidToText(&large, text, &size));
  EXPECT_EQ(std::u16string(text), u"S-1-0x0102000000ff-4294967295");
  const std::unique_ptr<Sid, void (*)(void*)> everyone(NTCreateEveryoneSid(), std::free);
  EXPECT_TRUE(NTSidToText(everyone.get(), text, &size));
  EXPECT_EQ(std::u16string(text), u"S-1-1-0");
}

TEST(WindowsAccounts, AdministratorOfASystem) {
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\ABC");
  EXPECT_EQ(NTGetAdmUser(u"ABC"), nullptr);
  platform::set_registry_value(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\ABC", u"AdmUser",
                               platform::registry_text(u"abcadm"));
  EXPECT_EQ(std::u16string(NTGetAdmUser(u"ABC")), u"abcadm");
}

}  // namespace windows_accounts_test
