#include "network/name_lookup_cache.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "network/lookup_tables.h"
#include "network/network_calls.h"
#include "network/network_handles.h"
#include "network/system_lookups.h"
#include "platform/platform.h"
#include "trace/error_record.h"

namespace name_lookup_cache_test {

using testing::HasSubstr;
using testing::StartsWith;

constexpr u32 kServerAddress = NiHtonl(0x0A010203);

// The system's resolver as a test sees it: it knows one host and one service, counts the questions
// and can do something while it is asked.
int asked = 0;
i64 now = 1'709'208'000;
platform::HostEntry host;
platform::ServiceEntry service;
std::function<void()> meanwhile = [] {};

template <class Entry>
i32 answer(bool is_known, const Entry& known, Entry* entry) {
  ++asked;
  meanwhile();
  if (is_known) *entry = known;
  return is_known ? 0 : i32{WSAHOST_NOT_FOUND};
}

bool is_name_of(const std::string& name, const std::string& main_name,
                const std::vector<std::string>& aliases) {
  return name == main_name || std::ranges::find(aliases, name) != aliases.end();
}

class NameLookupCache : public testing::Test {
 protected:
  NameLookupCache() {
    host = {"server", {"10.9.9.9", "server.example", "www"}, 2, {"\x0a\x01\x02\x03"}};
    service = {"gateway", {"gw"}, NiHtons(3300), "tcp"};
    auto& services = platform::services;
    services.wall_clock_ns = [] { return now * 1'000'000'000; };
    services.host_by_name = [](const char* name, i32, platform::HostEntry* entry) {
      return answer(is_name_of(name, host.name, host.aliases), host, entry);
    };
    services.host_by_address = [](const void* address, i32, i32, platform::HostEntry* entry) {
      const std::string bytes(static_cast<const char*>(address), 4);
      return answer(bytes == host.addresses[0], host, entry);
    };
    services.service_by_name = [](const char* name, const char*, platform::ServiceEntry* entry) {
      return answer(is_name_of(name, service.name, service.aliases), service, entry);
    };
    services.service_by_port = [](u16 port, const char*, platform::ServiceEntry* entry) {
      return answer(port == service.port, service, entry);
    };
  }

  static i32 find_host(const std::u16string& name, NiLookupMode mode = NI_LOOKUP) {
    u32 address = 0;
    const i32 code = NiHsiGetHostAddr(name.c_str(), &address, mode);
    if (code == 0) {
      EXPECT_EQ(address, kServerAddress);
    }
    return code;
  }

  static std::u16string unknown_name(int number) {
    return {u'x', static_cast<VEM_UC>(u'a' + number)};
  }

  // The name, or the code of a failure.
  static std::u16string name_of(u32 address, bool qualified, NiLookupMode mode = NI_LOOKUP) {
    VEM_UC name[64];
    const i32 code = NiHsiGetHostName(&address, name, std::size(name), qualified, mode);
    return code == 0 ? name : u"code " + std::u16string(1, static_cast<VEM_UC>(u'0' - code));
  }

  static std::string dump() {
    VEM_UC text[16384];
    u32 length = std::size(text);
    EXPECT_EQ(NiHslDump(text, &length), 0);
    return std::string(text, text + length);
  }
};

TEST_F(NameLookupCache, AsksOnceForEachName) {
  EXPECT_EQ(find_host(u"server", NI_LOOKUP_CACHE_ONLY), NIEHOST_UNKNOWN);
  EXPECT_EQ(asked, 0);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(find_host(u"server"), 0);
    EXPECT_EQ(find_host(u"nowhere"), NIEHOST_UNKNOWN);
  }
  EXPECT_EQ(asked, 2);
  EXPECT_EQ(find_host(u"server", NI_LOOKUP_CACHE_ONLY), 0);
  EXPECT_EQ(find_host(u"Server", NI_LOOKUP_CACHE_ONLY), NIEHOST_UNKNOWN);
}

TEST_F(NameLookupCache, AsksAgainAfterTheClockWasSetBack) {
  EXPECT_EQ(find_host(u"nowhere"), NIEHOST_UNKNOWN);
  host.aliases[0] = "nowhere";
  now -= 3600;
  EXPECT_EQ(find_host(u"nowhere"), 0);
}

TEST_F(NameLookupCache, SaysWhatIsUnknownEachTime) {
  for (int i = 0; i < 2; ++i) {
    ErrClear();
    find_host(u"nowhere");
    EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), std::u16string(u"hostname 'nowhere' unknown"));
  }
  ErrClear();
  find_host(u"nowhere", NI_LOOKUP_CACHE_ONLY);
  EXPECT_FALSE(ErrHasInfo());
}

// Else a moment without a free descriptor would make a name unknown for a while.
TEST_F(NameLookupCache, AsksAgainWhenTheSystemHadNoMeans) {
  platform::services.host_by_name = [](const char*, i32, platform::HostEntry*) -> i32 {
    ++asked;
    return WSAEMFILE;
  };
  EXPECT_EQ(find_host(u"server"), NIEINTERN);
  EXPECT_EQ(find_host(u"server"), NIEINTERN);
  EXPECT_EQ(asked, 2);
}

// A name server may be silent for a second only, as while the network comes up.
TEST_F(NameLookupCache, KeepsDefiniteAnswersOnly) {
  const auto resolver = platform::services;
  platform::services.host_by_name = [](const char*, i32, platform::HostEntry*) -> i32 {
    return WSATRY_AGAIN;
  };
  platform::services.host_by_address = [](const void*, i32, i32, platform::HostEntry*) -> i32 {
    return WSANO_RECOVERY;
  };
  EXPECT_EQ(find_host(u"server"), NIEHOST_UNKNOWN);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), std::u16string(u"hostname 'server' unknown"));
  EXPECT_EQ(name_of(kServerAddress, false), u"code 2");
  platform::services = resolver;
  EXPECT_EQ(find_host(u"server"), 0);
  EXPECT_EQ(name_of(kServerAddress, false), u"server");
}

TEST_F(NameLookupCache, KeepsFailuresTenSecondsAndAnswersADay) {
  find_host(u"server");
  find_host(u"nowhere");
  now += 10;
  find_host(u"nowhere");
  EXPECT_EQ(asked, 2);
  now += 1;
  find_host(u"nowhere");
  EXPECT_EQ(asked, 3);
  now += 86400 - 11;
  find_host(u"server");
  EXPECT_EQ(asked, 3);
  now += 1;
  find_host(u"server");
  EXPECT_EQ(asked, 4);

  NiHslSetRetryTimeout(0);
  find_host(u"nowhere");
  now += 86400;
  find_host(u"nowhere");
  EXPECT_EQ(asked, 5);
}

TEST_F(NameLookupCache, AsksAgainForAPeerThatCannotBeReached) {
  const auto ask_for_both = [](int expected) {
    u16 port = 0;
    asked = 0;
    EXPECT_EQ(find_host(u"server"), 0);
    EXPECT_EQ(NiHsiGetServNo(u"gateway", &port, NI_LOOKUP), 0);
    EXPECT_EQ(asked, expected);
  };
  ask_for_both(2);
  NiHslForgetPeer(kLoopbackAddress, 1);
  ask_for_both(0);
  NiHslForgetPeer(kServerAddress, service.port);
  ask_for_both(2);
  ask_for_both(0);
}

TEST_F(NameLookupCache, FindsFullAndCanonicalNames) {
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(name_of(kServerAddress, false), u"server");
    EXPECT_EQ(name_of(kServerAddress, true), u"server.example");
  }
  EXPECT_EQ(asked, 2);

  // An alias, or the other name, is no answer for the address.
  NiHslFlush();
  find_host(u"www");
  EXPECT_EQ(name_of(kServerAddress, false, NI_LOOKUP_CACHE_ONLY), u"code 2");
  find_host(u"server.example");
  EXPECT_EQ(name_of(kServerAddress, false, NI_LOOKUP_CACHE_ONLY), u"code 2");
  EXPECT_EQ(name_of(kServerAddress, true, NI_LOOKUP_CACHE_ONLY), u"server.example");
}

TEST_F(NameLookupCache, LeavesNumbersForWhatHasNoName) {
  VEM_UC buffer[64];
  const u32 unknown = NiHtonl(0xC0000207);
  EXPECT_EQ(NiHsiGetHostName(&unknown, buffer, 64, false, NI_LOOKUP), NIEHOST_UNKNOWN);
  EXPECT_EQ(buffer, std::u16string(u"192.0.2.7"));
  EXPECT_EQ(NiHsiGetServName(NiHtons(4711), buffer, 64, NI_LOOKUP), NIESERV_UNKNOWN);
  EXPECT_EQ(buffer, std::u16string(u"4711"));
  EXPECT_EQ(NiHsiGetHostName(nullptr, buffer, 10, false, NI_LOOKUP), 0);
  EXPECT_EQ(buffer, std::u16string(u"localhost"));
  EXPECT_EQ(NiHsiGetHostName(nullptr, buffer, 9, false, NI_LOOKUP), NIETOO_SMALL);
}

TEST_F(NameLookupCache, TakesNumbersAsTheyAre) {
  struct {
    const VEM_UC* text;
    bool is_number;
  } hosts[] = {{u"10.1.2.3", true},          {u"0.0.0.0", true},   {u"10.1.2.3.4", false},
               {u"1.2.3.256", false},        {u" 1.2.3.4", false}, {u"1.2.3", false},
               {u"1.2.3.4294967297", false}, {u"1..2.3", false},   {u"", false}};
  for (const auto& [text, is_number] : hosts) {
    u32 address;
    asked = 0;
    EXPECT_EQ(NiHsiGetHostAddr(text, &address, NI_LOOKUP), is_number ? 0 : NIEHOST_UNKNOWN);
    EXPECT_EQ(asked, is_number ? 0 : 1);
  }
  u16 port = 0;
  EXPECT_EQ(NiHsiGetServNo(u"3299", &port, NI_LOOKUP), 0);
  EXPECT_EQ(port, NiHtons(3299));
  EXPECT_EQ(NiHsiGetServNo(u"3299x", &port, NI_LOOKUP), NIESERV_UNKNOWN);
  EXPECT_EQ(NiHsiGetServNo(u"65536", &port, NI_LOOKUP), NIESERV_UNKNOWN);
  u32 address = 0;
  EXPECT_EQ(NiHsiGetHostAddr(nullptr, &address, NI_LOOKUP), 0);
  EXPECT_EQ(address, kLoopbackAddress);
}

TEST_F(NameLookupCache, FindsServicesOfTcpOnly) {
  u16 port = 0;
  VEM_UC name[32];
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(NiHsiGetServNo(u"gw", &port, NI_LOOKUP), 0);
    EXPECT_EQ(port, NiHtons(3300));
    EXPECT_EQ(NiHsiGetServName(port, name, 32, NI_LOOKUP), 0);
    EXPECT_EQ(name, std::u16string(u"gw"));  // what the cache knows it by
  }
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(NiHsiGetServName(port, name, 2, NI_LOOKUP), NIETOO_SMALL);

  service = {"dns", {}, NiHtons(53), "udp"};
  for (int i = 0; i < 2; ++i) EXPECT_EQ(NiHsiGetServNo(u"dns", &port, NI_LOOKUP), NIEINTERN);
  EXPECT_EQ(asked, 3);  // not kept
}

TEST_F(NameLookupCache, RefusesAnswersWithoutAnIPv4Address) {
  host.addresses = {std::string(16, 'x')};
  host.family = 23;
  EXPECT_EQ(find_host(u"server"), NIEINTERN);
  host.family = 2;
  host.addresses.clear();
  EXPECT_EQ(find_host(u"server"), NIEINTERN);
  EXPECT_EQ(asked, 2);
}

TEST_F(NameLookupCache, ResolvesLongNamesWithoutKeepingThem) {
  for (const std::size_t length : {59, 60}) {
    host.name = std::string(length, 'h');
    const std::u16string name(length, u'h');
    asked = 0;
    EXPECT_EQ(find_host(name), 0);
    EXPECT_EQ(find_host(name), 0);
    EXPECT_EQ(asked, length == 59 ? 1 : 2);
    EXPECT_EQ(find_host(name, NI_LOOKUP_CACHE_ONLY), length == 59 ? 0 : NIEHOST_UNKNOWN);
    NiHslFlush();
    EXPECT_EQ(name_of(kServerAddress, false).size(), length);
  }
}

TEST_F(NameLookupCache, GrowsTheRoomForLargeAnswers) {
  host.aliases.assign(60, std::string(200, 'a'));
  host.addresses.assign(70, host.addresses[0]);
  EXPECT_EQ(find_host(u"server"), 0);
}

TEST_F(NameLookupCache, OverwritesTheOldestOf100Answers) {
  for (int i = 0; i < 100; ++i) find_host(unknown_name(i));
  find_host(unknown_name(0));
  EXPECT_EQ(asked, 100);
  find_host(u"server");
  find_host(unknown_name(1));
  EXPECT_EQ(asked, 101);
  find_host(unknown_name(0));
  EXPECT_EQ(asked, 102);
}

// What was remembered of an expired answer may be gone when the system has answered.
TEST_F(NameLookupCache, SurvivesChangesWhileTheSystemIsAsked) {
  for (int i = 0; i < 90; ++i) find_host(unknown_name(i));
  find_host(u"server");
  now += 86401;
  meanwhile = [] { NiHslSetIndexSize(2); };
  EXPECT_EQ(find_host(u"server"), 0);
  meanwhile = [] {};
  EXPECT_EQ(find_host(u"server", NI_LOOKUP_CACHE_ONLY), 0);

  now += 86401;
  meanwhile = [] {
    meanwhile = [] {};
    NiHslFlush();
    find_host(u"nowhere");
  };
  EXPECT_EQ(find_host(u"server"), 0);
  EXPECT_EQ(find_host(u"server", NI_LOOKUP_CACHE_ONLY), 0);
  asked = 0;
  EXPECT_EQ(find_host(u"nowhere"), NIEHOST_UNKNOWN);
  EXPECT_EQ(asked, 0);
}

TEST_F(NameLookupCache, ShowsItsTables) {
  find_host(u"server");
  find_host(u"www");
  find_host(u"nowhere");
  name_of(kServerAddress, true);
  name_of(NiHtonl(0xC0000207), false);
  u16 port;
  NiHsiGetServNo(u"gateway", &port, NI_LOOKUP);
  const std::string text = dump();
  EXPECT_THAT(text, StartsWith("---------------------------------------\n#   status  t addr "));
  EXPECT_THAT(text, HasSubstr("0   VALID   H 10.1.2.3         server\n"
                              "1   VALID   A 10.1.2.3         www\n"
                              "2   UNKNOWN   -                nowhere\n"
                              "3   VALID   F 10.1.2.3         server.example\n"
                              "4   UNKNOWN   192.0.2.7        -\n"));
  EXPECT_THAT(text, HasSubstr("\n0   VALID     0C.E4/3300       gateway\n"));

  VEM_UC small[100];
  u32 length = std::size(small);
  EXPECT_EQ(NiHslDump(small, &length), NIETOO_SMALL);
  EXPECT_EQ(length, 0U);
}

TEST_F(NameLookupCache, WorksWithoutTables) {
  EXPECT_EQ(NiHslInit(0, 0, 0, 0, 0, 0, 0, 0), 0);
  EXPECT_EQ(NiHslInit(0, 10, 0, 0, 0, 0, 0, 0), NI_ALREADY);
  find_host(u"server");
  EXPECT_EQ(find_host(u"server"), 0);
  EXPECT_EQ(asked, 2);
  EXPECT_THAT(dump(), HasSubstr("host/servbufs have zero len"));
  NiHslExit();
  EXPECT_EQ(NiHslFlush(), NI_ALREADY);
  EXPECT_EQ(NiHslGetIndexSize(), 0U);
}

TEST_F(NameLookupCache, ServesManyThreads) {
  platform::services.host_by_name = [](const char*, i32, platform::HostEntry* entry) {
    *entry = host;
    return 0;
  };
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([t] {
      for (int i = 0; i < 300; ++i) {
        EXPECT_EQ(find_host(u"h" + std::u16string(i % 20 + t, u'x')), 0);
        if (i % 50 == 0) NiHslSetIndexSize(static_cast<u32>(i % 7));
        if (i % 70 == 0) NiHslExit();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(NameLookupCache, AnswersThePublicCalls) {
  const u8 kinds[] = {0, 1};
  EXPECT_EQ(NiHSBufInit(&kinds[0], 5, 0, 0, 0, 0, 0, 0), NIEINTERN);
  ASSERT_EQ(NiHSBufInit(&kinds[1], 5, 0, 30, 0, 0, 0, 0), 0);
  VEM_UC text[1000];
  EXPECT_EQ(NiAddrToHost(&kServerAddress), std::u16string(u"server"));
  EXPECT_EQ(NiAddrToHostBuf(&kServerAddress, text, 7), 0);
  EXPECT_EQ(text, std::u16string(u"server"));
  EXPECT_EQ(NiAddrToFqHostBuf(&kServerAddress, text, 14), NIETOO_SMALL);
  EXPECT_EQ(NiAddrToFqHostBuf(&kServerAddress, text, 15), 0);
  EXPECT_EQ(text, std::u16string(u"server.example"));
  EXPECT_EQ(NiNoToServBuf(3300, text, 8), 0);
  EXPECT_EQ(text, std::u16string(u"gateway"));
  EXPECT_EQ(NiNoToServ(4711), std::u16string(u"4711"));
  EXPECT_EQ(NiNoToServBuf(3300, nullptr, 8), NIEINVAL);
  EXPECT_EQ(NiHslGetIndexSize(), 5u) << "the start of the layer keeps the cache";
  EXPECT_EQ(NiHslGetRetryTimeout(), 30u);

  for (const i32 length : {1000, 150}) {
    u8 complete = 9;
    EXPECT_EQ(NiHsBufDump(text, length, &complete), 0);
    EXPECT_EQ(complete, length == 1000);
    EXPECT_EQ(std::u16string(text).find(u"gateway") != std::u16string::npos, length == 1000);
  }
}

TEST_F(NameLookupCache, CanBeAnother) {
  auto* const own = new NIHSL;
  own->init(3, 0, 0, 0, 0, 0, 0);
  ASSERT_EQ(NiHslSet(own), 0);
  NIHSL second;
  EXPECT_EQ(NiHslSet(&second), NI_ALREADY);
  EXPECT_EQ(find_host(u"server"), 0);
  u32 address = 0;
  EXPECT_EQ(own->getHostAddr(u"server", &address, NI_LOOKUP_CACHE_ONLY), 0);
}

TEST_F(NameLookupCache, IsPassedByThePlainLookups) {
  hostentU* found = nullptr;
  ASSERT_EQ(NiPGetHostByName(u"www", &found), 0);
  EXPECT_EQ(found->h_name, std::u16string(u"server"));
  EXPECT_EQ(NiPGetHostByName(u"nowhere", &found), NIEHOST_UNKNOWN);
  ASSERT_EQ(NiPGetHostByAddr(&kServerAddress, &found), 0);
  EXPECT_EQ(found->h_name, std::u16string(u"server"));
  EXPECT_EQ(NiPGetHostByAddr(&kLoopbackAddress, &found), NIEHOST_UNKNOWN);
  serventU* named = nullptr;
  ASSERT_EQ(NiPGetServByName(u"gw", &named), 0);
  EXPECT_EQ(static_cast<u16>(named->s_port), NiHtons(3300));
  EXPECT_EQ(NiPGetServByName(u"none", &named), NIESERV_UNKNOWN);
  EXPECT_EQ(asked, 6);
}

}  // namespace name_lookup_cache_test
