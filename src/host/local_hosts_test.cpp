#include "host/local_hosts.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>

#include "platform/error_numbers.h"

namespace local_hosts_test {

std::atomic<bool> other_is_asked = false;

class LocalHosts : public testing::Test {
 protected:
  LocalHosts() {
    platform::services.own_host_name = [](std::string* name) {
      *name = "own";
      return true;
    };
    platform::services.host_by_name = [](const char* name, i32, platform::HostEntry* host) {
      const std::string asked = name;
      while (asked == "slow" && !other_is_asked) platform::sleep_ms(1);
      if (asked == "other") {
        other_is_asked = true;
        platform::sleep_ms(20);  // the slow answer comes first
      }
      if (asked == "missing") return i32{WSAHOST_NOT_FOUND};
      host->addresses = {asked == "other" ? "\x0a\x01\x01\x01" : "\x0a\x01\x01\x02"};
      if (asked == "own") host->addresses.push_back("\x7f\x01\x01\x01");
      host->name = asked;
      return 0;
    };
    platform::services.host_by_address = [](const void*, i32 length, i32,
                                            platform::HostEntry* host) {
      host->name = "canonical.example";
      return length == 4 ? 0 : i32{WSAHOST_NOT_FOUND};
    };
  }
};

TEST_F(LocalHosts, AreKnownByTheirAddresses) {
  u32 addresses[2] = {};
  i32 count = 0;
  EXPECT_EQ(NTGetLocalAddrs(addresses, 1, &count), 0);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(addresses[0], 0x0201010Au);
  EXPECT_EQ(addresses[1], 0u);
  EXPECT_EQ(NTIsLocalHost(u"alias"), 1);
  EXPECT_EQ(NTIsLocalHost(u"other"), 0);
  EXPECT_EQ(NTIsLocalHost(u"missing"), 0);
}

TEST_F(LocalHosts, ALateAnswerReachesNobody) {
  EXPECT_EQ(NTGetHostByNameTimeout(u"slow", 10), nullptr);
  const std::unique_ptr<platform::HostEntry> host(NTGetHostByNameTimeout(u"other", 5000));
  ASSERT_NE(host, nullptr);
  EXPECT_EQ(host->name, "other");
}

TEST_F(LocalHosts, LongNamesAreLookedUpWholeOrNotAtAll) {
  const std::unique_ptr<platform::HostEntry> host(
      NTGetHostByNameTimeout(std::u16string(255, u'a').c_str(), 5000));
  ASSERT_NE(host, nullptr);
  EXPECT_EQ(host->name, std::string(255, 'a'));
  EXPECT_EQ(NTGetHostByNameTimeout(std::u16string(256, u'a').c_str(), 5000), nullptr);
  EXPECT_EQ(NTGetHostByNameTimeout(u"missing", 5000), nullptr);
}

TEST_F(LocalHosts, ShortNames) {
  VEM_UC name[256];
  EXPECT_EQ(NTGetShortHostName(name, u"other"), 1);
  EXPECT_EQ(std::u16string(name), u"canonical");
  EXPECT_EQ(NTGetShortHostName(name, u"missing"), 0);
}

TEST_F(LocalHosts, ACopyOutlivesItsEntry) {
  platform::HostEntry* const copy = NTHostentCopy({"name", {"alias"}, 2, {"addr"}});
  ASSERT_NE(copy, nullptr);
  EXPECT_EQ(copy->name + copy->aliases.at(0) + copy->addresses.at(0), "namealiasaddr");
  NTHostentFree(copy);
}

}  // namespace local_hosts_test
