#include "host/unc_paths.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/platform.h"
#include "platform/registry.h"

namespace unc_paths_test {

TEST(UncPaths, TailsReplaceASeparator) {
  const struct {
    const VEM_UC* path;
    const VEM_UC* joined;
  } cases[] = {{u"C:\\data\\", u"C:\\data\\x\\y"},
               {u"C:\\data/", u"C:\\data\\x\\y"},
               {u"C:\\data", u"C:\\data\\x\\y"},
               {u"", u"\\x\\y"}};
  for (const auto& c : cases) {
    std::u16string path = c.path;
    path.resize(40);
    NTPathAppendTail(path.data(), u"\\x\\y");
    EXPECT_EQ(std::u16string(path.c_str()), c.joined);
  }
}

TEST(UncPaths, OfLocalSharesBecomeLocalPaths) {
  platform::services.own_host_name = [](std::string* name) {
    *name = "server";
    return true;
  };
  platform::services.host_by_name = [](const char* name, i32, platform::HostEntry* host) {
    host->addresses = {std::string(name) == "other" ? "2222" : "1111"};
    return 0;
  };
  constexpr VEM_UC kShares[] =
      u"HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Services\\LanmanServer\\Shares";
  platform::create_registry_key(kShares);
  platform::RegistryValue share =
      platform::registry_text(std::u16string_view(u"Type=0\0Path=D:\\x\0", 17));
  share.type = platform::REG_MULTI_SZ;
  platform::set_registry_value(kShares, u"data", share);

  const struct {
    const VEM_UC* path;
    const VEM_UC* local;
  } cases[] = {
      {u"\\\\SERVER\\data\\a\\b", u"D:\\x\\a\\b"},
      {u"\\\\.\\data\\a", u"D:\\x\\a"},
      {u"\\\\alias\\data\\a", u"D:\\x\\a"},
      {u"\\\\other\\data\\a", u"\\\\other\\data\\a"},
      {u"\\\\server\\none\\a", u"\\\\server\\none\\a"},
      {u"\\\\server\\data", u"\\\\server\\data"},
      {u"C:\\data\\a", u"C:\\data\\a"},
  };
  for (const auto& c : cases) {
    std::u16string path = c.path;
    NTUncToLocalPath(path.data());
    EXPECT_EQ(std::u16string(path.c_str()), c.local);
  }
  VEM_UC short_buffer[4];
  EXPECT_EQ(NTShareGetPathReg(u"data", short_buffer, 4), -1);
}

}  // namespace unc_paths_test
