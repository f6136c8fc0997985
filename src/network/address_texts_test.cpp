#include "network/address_texts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "network/network_calls.h"
#include "trace/trace_test_fixture.h"

namespace address_texts_test {

using testing::HasSubstr;

TEST(AddressTexts, ShowAddressesAndPorts) {
  const u32 address = NiHtonl(0xC0A80001);
  EXPECT_EQ(NiAdrToStr(&address), std::u16string(u"192.168.0.1"));
  EXPECT_EQ(NiSrvToStrL(NiHtons(80)), std::u16string(u"00.50/0080"));
  EXPECT_EQ(NiAdrToStr(nullptr), std::u16string(u"0.0.0.0"));
  EXPECT_EQ(NiSrvToStrL(NiHtons(65535)), std::u16string(u"FF.FF/65535"));
  EXPECT_EQ(NiSrvToStr(NiHtons(3300)), std::u16string(u"3300"));

  VEM_UC buffer[16];
  EXPECT_EQ(NiAdrToStr2(&address, buffer, 16), 0);
  EXPECT_EQ(NiAdrToStr2(&address, buffer, 15), NIETOO_SMALL);
  EXPECT_EQ(NiSrvToStr2(1, buffer, 5), NIETOO_SMALL);
  EXPECT_EQ(NiSrvToStrL2(1, nullptr, 12), NIEINVAL);
  EXPECT_EQ(NiCpStrToU16("a\xE4", buffer, 3), 0);
  EXPECT_EQ(buffer, std::u16string(u"a\xE4"));
  EXPECT_EQ(NiCpStrToU16("abc", buffer, 3), NIETOO_SMALL);
}

TEST(AddressTexts, KnowTheOwnHost) {
  const u32 foreign = NiHtonl(0xCB007101);  // 203.0.113.1, which no host has
  for (const u32* address : {&kLoopbackAddress, &foreign, static_cast<const u32*>(nullptr)}) {
    EXPECT_EQ(NiLocalCheck(address), address == &kLoopbackAddress);
    EXPECT_EQ(NiAddrIsLocal(address), address == &kLoopbackAddress);
  }
}

TEST(AddressTexts, HideThePasswordsOfRoutes) {
  const struct {
    const VEM_UC* route;
    const VEM_UC* shown;
  } cases[] = {
      {u"/H/a/P/one/H/b/W/two/H/c/S/3300", u"/H/a/P/***/H/b/W/***/H/c/S/3300"},
      {u"/H/a/W/two/H/b/P/one", u"/H/a/W/***/H/b/P/***"},
      {u"/H/a/P/with/slash/es/H/b", u"/H/a/P/***/H/b"},
      {u"/H/a/S/1/P/two/S/parts/H/b/P/one/S/3300", u"/H/a/S/1/P/***/H/b/P/***/S/3300"},
      {u"/H/a/P/", u"/H/a/P/***"},
      {u"/H/a/P//H/b", u"/H/a/P/***/H/b"},
      {u"/H/a/W/one/P/two/W/three", u"/H/a/W/***/P/***/W/***"},
      {u"/h/a/p/with/H/slashes/h/b/S/1/p/two", u"/h/a/p/***/h/b/S/1/p/***"},
      {u"/H/a/P/my/h/own/H/b", u"/H/a/P/***/H/b"},
      {u"/P", u"/P"},
      {u"plain", u"plain"},
      {u"", u""},
  };
  for (const auto& [route, shown] : cases) EXPECT_EQ(NiSecStr(route), std::u16string(shown));
}

TEST(AddressTexts, NeverShowARouteThatIsTooLong) {
  const std::u16string longest = u"/H/" + std::u16string(252, u'h');
  EXPECT_EQ(NiSecStr(longest.c_str()), longest);
  EXPECT_EQ(NiSecStr((longest + u"h").c_str()), std::u16string(u"*** ERROR ***"));
  // The stars can take more room than the password.
  VEM_UC buffer[8];
  EXPECT_EQ(NiSecStr2(u"h/P/x", buffer, 8), 0);
  EXPECT_EQ(NiSecStr2(u"hh/P/x", buffer, 8), NIETOO_SMALL);
  EXPECT_EQ(NiSecStr2(nullptr, buffer, 8), NIEINVAL);
}

using AddressTrace = TraceTest;

TEST_F(AddressTrace, NamesPeers) {
  DpTrcSetFile(file.stream);
  platform::SocketAddress address = {.port = NiHtons(3300), .ipv4 = kLoopbackAddress};
  NiTrcSockAddr(address, u"from:");
  EXPECT_THAT(file.written(), HasSubstr("from: host 127.0.0.1, port 0C.E4/3300, fam 2"));
  address.family = SI_AF_INET6;
  address.ipv6[15] = 1;
  NiTrcSockAddr(address, u"to:");
  EXPECT_THAT(file.written(), HasSubstr("to: host 0000:0000:0000:0000:0000:0000:0000:0001, port"));
}

}  // namespace address_texts_test
