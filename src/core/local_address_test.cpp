#include "core/local_address.h"

#include <gtest/gtest.h>

#include <cstring>

#include "core/hooks.h"
#include "tables/platform_description.h"

namespace local_address_test {

TEST(LocalAddress, StandsInTheSystemsDescriptionWithoutARestOfAnEarlierOne) {
  const TextView field(ox_GetSysFormat() + kInfoIpAddress.offset, kInfoIpAddress.length);
  zop_hooks.own_host_address = [](u32* address) { std::memcpy(address, "\xC0\xA8\x64\xC8", 4); };
  zop_set_local_ip();
  EXPECT_EQ(field, u"192.168.100.200");
  zop_hooks.own_host_address = nullptr;
  zop_set_local_ip();
  EXPECT_EQ(field, u"127.0.0.1      ");
}

}  // namespace local_address_test
