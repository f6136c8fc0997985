#include "network/system_lookups.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <string>

#include "network/address_texts.h"
#include "network/test_peer.h"
#include "platform/platform.h"
#include "platform/sockets.h"
#include "trace/error_record.h"

namespace system_lookups_test {

std::u16string error_field(ErrField field) { return ErrGetFld(field); }

TEST(SystemLookups, NameWhatCouldNotBeLookedUp) {
  platform::services.host_by_name = [](const char*, i32, platform::HostEntry*) -> i32 {
    return WSAHOST_NOT_FOUND;
  };
  platform::services.service_by_port = [](u16, const char*, platform::ServiceEntry*) -> i32 {
    return WSANO_DATA;
  };
  hostentU host;
  char buffer[1024];
  EXPECT_EQ(NiPGetHostByName2(u"nowhere", &host, buffer, sizeof buffer), NIEHOST_UNKNOWN);
  EXPECT_EQ(error_field(ERR_FLD_ERROR), u"hostname 'nowhere' unknown");
  EXPECT_EQ(error_field(ERR_FLD_DETAIL), u"NiPGetHostByName2: hostname 'nowhere' not found");
  EXPECT_EQ(error_field(ERR_FLD_ERRNO), u"");  // an answer, not a failed call

  serventU* service = nullptr;
  EXPECT_EQ(NiPGetServByPort(NiHtons(3300), &service), NIESERV_UNKNOWN);
  EXPECT_EQ(error_field(ERR_FLD_ERROR), u"service '0C.E4/3300' unknown");

  // A host whose own name does not resolve has its interfaces, and can start.
  u32 addresses[2];
  u32 count = 99;
  EXPECT_EQ(NiPGetHostAddrList(addresses, 2, &count), 0);
  EXPECT_EQ(count, network_test::outer_addresses().size());
}

TEST(SystemLookups, AskForMoreRoomWithoutRecordingIt) {
  platform::services.host_by_name = [](const char*, i32, platform::HostEntry* entry) -> i32 {
    *entry = {"here", {}, SI_AF_INET, {std::string("\x7F\0\0\1", 4), std::string("\n\0\0\1", 4)}};
    return 0;
  };
  hostentU host;
  char buffer[1024];
  EXPECT_EQ(NiPGetHostByName2(u"here", &host, buffer, 8), NIETOO_SMALL);
  EXPECT_FALSE(ErrHasInfo());
  EXPECT_EQ(NiPGetHostByName2(u"here", &host, buffer, sizeof buffer), 0);
  u32 address = 0;
  u32 count = 0;
  EXPECT_EQ(NiPGetHostAddrList(&address, 1, &count), 0);
  EXPECT_GE(count, 2u);
  EXPECT_EQ(address, kLoopbackAddress);
}

TEST(SystemLookups, CannotAskWithoutDescriptors) {
  const network::AddressText loads_the_formatter(0);
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit none = {0, limit.rlim_max};
  hostentU host;
  serventU service;
  char buffer[1024];
  setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_EQ(NiPGetHostByName2(u"localhost", &host, buffer, sizeof buffer), NIEINTERN);
  EXPECT_EQ(NiPGetServByName2(u"http", &service, buffer, sizeof buffer), NIEINTERN);
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(NiPGetHostByName2(u"localhost", &host, buffer, sizeof buffer), 0);
}

}  // namespace system_lookups_test
