#include "network/own_addresses.h"

#include <gtest/gtest.h>

#include <string>

#include "network/test_peer.h"
#include "platform/platform.h"

namespace own_addresses_test {

std::string own_name;
platform::HostEntry own_host;

class OwnAddresses : public testing::Test {
 protected:
  OwnAddresses() {
    own_name = "myself";
    own_host = {"myself", {}, 2, {}};
    for (char last = 1; last <= 12; ++last) own_host.addresses.push_back({10, 0, 0, last});
    platform::services.own_host_name = [](std::string* name) {
      *name = own_name;
      return !own_name.empty();
    };
    platform::services.host_by_name = [](const char*, i32, platform::HostEntry* entry) {
      *entry = own_host;
      return own_host.addresses.empty() ? i32{WSAHOST_NOT_FOUND} : 0;
    };
  }
};

TEST_F(OwnAddresses, HoldMoreThanTen) {
  EXPECT_FALSE(NILOCALHOST::localCheck(kLoopbackAddress, true));
  EXPECT_EQ(NILOCALHOST::getMyAddress(), kLoopbackAddress);
  ASSERT_EQ(NILOCALHOST::init(), 0);
  EXPECT_EQ(NILOCALHOST::getMyAddress(), NiHtonl(0x0A000001));
  EXPECT_EQ(NILOCALHOST::init(), NI_ALREADY);
  EXPECT_TRUE(NILOCALHOST::localCheck(NiHtonl(0x0A000001), true));
  EXPECT_TRUE(NILOCALHOST::localCheck(NiHtonl(0x0A00000C), true));
  EXPECT_TRUE(NILOCALHOST::localCheck(kLoopbackAddress, true));
  EXPECT_FALSE(NILOCALHOST::localCheck(NiHtonl(0x0A00000D), true));
  EXPECT_EQ(NILOCALHOST::exit(), 0);
  EXPECT_FALSE(NILOCALHOST::localCheck(kLoopbackAddress, true));
}

// As in containers, whose own name leads nowhere.
TEST_F(OwnAddresses, WorkWithoutAny) {
  own_host.addresses.clear();
  ASSERT_EQ(NILOCALHOST::init(), 0);
  EXPECT_TRUE(NILOCALHOST::localCheck(kLoopbackAddress, true));
  EXPECT_FALSE(NILOCALHOST::localCheck(0, true));
}

TEST_F(OwnAddresses, GiveTheNameCutToTheBuffer) {
  ASSERT_EQ(NILOCALHOST::init(), 0);
  VEM_UC name[8] = u"-------";
  EXPECT_EQ(NILOCALHOST::getMyHostName(name, 7), 0);
  EXPECT_EQ(name, std::u16string(u"myself"));
  EXPECT_EQ(NILOCALHOST::getMyHostName(name, 6), NIETOO_SMALL);
  EXPECT_EQ(name, std::u16string(u"mysel"));
  EXPECT_EQ(NILOCALHOST::getMyHostName(name, 0), NIETOO_SMALL);
  EXPECT_EQ(name, std::u16string(u"mysel"));
  own_name.clear();
  EXPECT_EQ(NILOCALHOST::init(), NIEMYHOSTNAME);
}

TEST_F(OwnAddresses, IncludeTheInterfacesThatTheNameDoesNotLeadTo) {
  const std::vector<u32> interfaces = network_test::outer_addresses();
  if (interfaces.empty()) GTEST_SKIP() << "this host has the loopback address only";
  own_host.addresses = {{127, 0, 1, 1}};
  ASSERT_EQ(NILOCALHOST::init(), 0);
  for (const u32 address : interfaces) EXPECT_TRUE(NILOCALHOST::localCheck(address, true));
}

}  // namespace own_addresses_test
