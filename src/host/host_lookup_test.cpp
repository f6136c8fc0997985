#include "host/host_lookup.h"

#include <cerrno>
#include <memory>
#include <string>

#include <gtest/gtest.h>

#include "platform/error_numbers.h"
#include "platform/platform.h"

namespace host_lookup_test {

// What the system answers, and the last name it was asked for.
platform::HostEntry host;
platform::ServiceEntry service;
std::string asked;

class HostLookup : public testing::Test {
 protected:
  void SetUp() override {
    host = {"server.example", {"alias", "gr\u00fcn"}, 2, {"\x7f\x01\x02\x03", "\x0a\x01\x02\x03"}};
    service = {"gateway", {"gw"}, 0xE40C, "tcp"};
    platform::services.host_by_name = [](const char* name, i32, platform::HostEntry* entry) {
      asked = name;
      *entry = host;
      return name == std::string("unknown") ? i32{WSAHOST_NOT_FOUND} : 0;
    };
    platform::services.service_by_name = [](const char* name, const char* protocol,
                                            platform::ServiceEntry* entry) {
      asked = std::string(name) + "/" + (protocol != nullptr ? protocol : "any");
      *entry = service;
      return 0;
    };
    platform::services.own_host_name = [](std::string* name) {
      *name = "myself";
      return true;
    };
  }
};

void expect_host(const hostentU* entry) {
  ASSERT_NE(entry, nullptr);
  EXPECT_EQ(entry->h_name, std::u16string(u"server.example"));
  EXPECT_EQ(entry->h_aliases[0], std::u16string(u"alias"));
  EXPECT_EQ(entry->h_aliases[1], std::u16string(u"gr\u00fcn"));
  EXPECT_EQ(entry->h_aliases[2], nullptr);
  EXPECT_EQ(entry->h_addrtype, 2);
  EXPECT_EQ(entry->h_length, 4);
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(entry->h_addr_list[0]) % 8, 0U);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(entry->h_addr_list[1]), 4), "\x0a\x01\x02\x03");
  EXPECT_EQ(entry->h_addr_list[2], nullptr);
}

TEST_F(HostLookup, FindsHostsAndTellsWhyNot) {
  expect_host(gethostbynameU(u"server"));
  EXPECT_EQ(asked, "server");
  expect_host(gethostbynameU(nullptr));
  EXPECT_EQ(asked, "myself");
  EXPECT_EQ(gethostbynameU(u"unknown"), nullptr);
  EXPECT_EQ(lookup_error(), WSAHOST_NOT_FOUND);
}

TEST_F(HostLookup, ByAddressOverwritesTheAnswerByName) {
  platform::services.host_by_address = [](const void* address, i32 length, i32,
                                          platform::HostEntry* entry) {
    *entry = {"reverse", {}, 2, {std::string(static_cast<const char*>(address), length)}};
    return 0;
  };
  const hostentU* const entry = gethostbynameU(u"server");
  ASSERT_EQ(gethostbyaddrU("addr", 4, 2), entry);
  EXPECT_EQ(entry->h_name, std::u16string(u"reverse"));
  EXPECT_EQ(std::string(reinterpret_cast<char*>(entry->h_addr_list[0]), entry->h_length), "addr");
  EXPECT_EQ(entry->h_aliases[0], nullptr);
}

TEST_F(HostLookup, FindsServicesOfAnyProtocol) {
  const serventU* entry = getservbynameU(u"gw", nullptr);
  ASSERT_NE(entry, nullptr);
  EXPECT_EQ(asked, "gw/any");
  EXPECT_EQ(entry->s_name, std::u16string(u"gateway"));
  EXPECT_EQ(entry->s_aliases[0], std::u16string(u"gw"));
  EXPECT_EQ(entry->s_proto, std::u16string(u"tcp"));
  EXPECT_EQ(static_cast<u16>(entry->s_port), 0xE40C);
  EXPECT_LT(entry->s_port, 0);
}

// The buffer begins at an odd address and has no byte more than is said.
TEST_F(HostLookup, StaysInsideTheCallersBuffer) {
  int first_that_fits = -1;
  for (int length = 0; length < 200; length++) {
    const auto buffer = std::make_unique<char[]>(static_cast<std::size_t>(length) + 1);
    hostentU result;
    u32 error = 0;
    if (gethostbyname_rU(u"server", &result, buffer.get() + 1, length, &error) != nullptr) {
      expect_host(&result);
      if (first_that_fits < 0) first_that_fits = length;
    } else {
      EXPECT_EQ(error, static_cast<u32>(ERANGE));
      EXPECT_LT(first_that_fits, 0);
    }
  }
  EXPECT_GT(first_that_fits, 0);
}

TEST_F(HostLookup, PlainFormsLimitWhatTheyReturn) {
  host.name = std::string(255, 'n');
  host.aliases.assign(63, "alias");
  host.addresses.assign(63, "addr");
  const hostentU* entry = gethostbynameU(u"server");
  ASSERT_NE(entry, nullptr);
  EXPECT_EQ(entry->h_aliases[62], std::u16string(u"alias"));
  EXPECT_EQ(entry->h_aliases[63], nullptr);
  EXPECT_EQ(entry->h_addr_list[63], nullptr);

  host.name += 'n';
  EXPECT_EQ(gethostbynameU(u"server"), nullptr);
  host.name = "n";
  host.aliases.emplace_back("one more");
  EXPECT_EQ(gethostbynameU(u"server"), nullptr);
  EXPECT_EQ(lookup_error(), RT_ENAMETOOLONG);
}

// Callers enlarge their buffer for as long as the error is ERANGE.
TEST_F(HostLookup, AnswersErangeForSmallBuffersAlone) {
  static char buffer[65536];
  hostentU result;
  u32 error = ERANGE;
  host.aliases.assign(70, "alias");
  host.addresses.assign(70, "addr");
  ASSERT_NE(gethostbyname_rU(u"server", &result, buffer, sizeof buffer, &error), nullptr);
  EXPECT_EQ(result.h_aliases[62], std::u16string(u"alias"));
  EXPECT_EQ(result.h_aliases[63], nullptr);
  EXPECT_EQ(result.h_addr_list[63], nullptr);

  host.name = "\xff";
  EXPECT_EQ(gethostbyname_rU(u"server", &result, buffer, sizeof buffer, &error), nullptr);
  EXPECT_EQ(error, static_cast<u32>(RT_EILSEQ));

  asked.clear();
  const std::u16string long_name(256, u'n');
  EXPECT_EQ(gethostbyname_rU(long_name.c_str(), &result, buffer, sizeof buffer, &error), nullptr);
  EXPECT_EQ(error, static_cast<u32>(RT_ENAMETOOLONG));
  EXPECT_EQ(asked, "");
}

}  // namespace host_lookup_test
