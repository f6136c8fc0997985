// The main roads of this room, with memory that runs out at each of their allocations.
#include <cerrno>
#include <cstdlib>
#include <string_view>

#include "host/address_space.h"
#include "host/directory_streams.h"
#include "host/disk_utilities.h"
#include "host/host_lookup.h"
#include "host/local_hosts.h"
#include "host/memory_map_report.h"
#include "host/memory_report.h"
#include "host/process_signals.h"
#include "host/process_utilities.h"
#include "host/quality_of_service.h"
#include "host/registry_access.h"
#include "host/system_identification.h"
#include "host/unc_paths.h"
#include "host/unix_services.h"
#include "host/windows_accounts.h"
#include "platform/error_numbers.h"
#include "platform/failing_allocations.h"
#include "platform/registry.h"
#include "text/formatted_text.h"
#include "text/text_case.h"

namespace out_of_memory_test {

constexpr VEM_UC kRoot[] = u"HKEY_LOCAL_MACHINE";
constexpr VEM_UC kHost[] = u"a-host-with-a-long-name";

// Too long for the room that a string has in itself.
i32 found_host(platform::HostEntry* host) {
  *host = {.name = "a-host-with-a-long-name.example", .addresses = {"\x0a\x01\x01\x01"}};
  return 0;
}

class OutOfMemory : public testing::Test {
 protected:
  OutOfMemory() {
    // The formatter and ICU are loaded at first use, and the process ends when that fails.
    VEM_UC text[20];
    sprintfU16(text, u"%d", strcasecmpU16(u"a", u"B"));
    platform::services.own_host_name = [](std::string* name) {
      *name = "a-host-with-a-long-name";
      return true;
    };
    platform::services.host_by_name = [](const char*, i32, platform::HostEntry* host) {
      return found_host(host);
    };
    platform::services.host_by_address = [](const void*, i32, i32, platform::HostEntry* host) {
      return found_host(host);
    };
  }
  ~OutOfMemory() override { platform::services = services_; }

 private:
  const platform::Services services_ = platform::services;
};

// For a road that tells whether all its calls succeeded.
testing::AssertionResult survives(bool (*road)()) {
  return survives_failing_allocations(road, true, {false});
}

TEST_F(OutOfMemory, Arguments) {
  static const std::size_t expected = platform::process_arguments().size();
  EXPECT_TRUE(survives([] {
    i32 count = -1;
    VEM_UC** const arguments = NTGetArgv(&count);
    EXPECT_EQ(static_cast<std::size_t>(count), arguments != nullptr ? expected : 0);
    if (arguments == nullptr) return false;
    EXPECT_TRUE(std::u16string_view(arguments[0]).ends_with(u"host_tests"));
    NTFreeArgv();
    return true;
  }));
}

TEST_F(OutOfMemory, Directories) {
  const auto road = [] {
    DirectoryStream* const stream = NTOpenDir(u"/proc/self/ns/../ns");
    if (stream == nullptr) return errno;
    while (NTReadDir(stream) != nullptr) continue;
    const int error = errno;
    NTCloseDir(stream);
    return error;
  };
  EXPECT_TRUE(survives_failing_allocations(road, 0, {ENOMEM}));
}

TEST_F(OutOfMemory, Paths) {
  EXPECT_TRUE(survives([] {
    constexpr VEM_UC kPath[] = u"/proc/self/ns/../ns";
    VEM_UC copy[50], share[50], rest[50];
    VEM_UC unc[] = u"\\\\a-host-with-a-long-name\\share\\file";
    u32 kilobytes;
    NTUncToLocalPath(unc);
    return NTDiskFreeKB(kPath, &kilobytes) == 1 && NTCheckDirectory(kPath, copy) == 0 &&
           NTDirName(kPath) != nullptr && NTSplitLocalUnc(unc, share, rest) == 1;
  }));
}

TEST_F(OutOfMemory, Registry) {
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\ABC");
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\DEF");
  EXPECT_TRUE(survives([] {
    VEM_UC** const names = NTRegEnumSubKeys(kRoot, u"Software\\VEM");
    if (names == nullptr) return false;
    EXPECT_TRUE(names[1] != nullptr && names[2] == nullptr);
    NTRegFreeSubKeys(names);
    return NTRegWriteValue(kRoot, u"Software\\VEM\\ABC", u"AdmUser", u"me", 1, 6) == 1 &&
           NTGetAdmUser(u"ABC") != nullptr;
  }));
}

TEST_F(OutOfMemory, Hosts) {
  const auto road = [] {
    if (gethostbynameU(nullptr) != nullptr) gethostbyaddrU("\x0a\x01\x01\x01", 4, 2);
    return lookup_error();
  };
  EXPECT_TRUE(survives_failing_allocations(road, 0, {WSAENOBUFS}));
  EXPECT_TRUE(survives([] {
    u32 address;
    i32 count;
    return NTGetLocalAddrs(&address, 1, &count) == 0 && NTIsLocalHost(kHost) == 1;
  }));
  const FailingAllocation failure(1);
  VEM_UC name[kShortHostName];
  EXPECT_EQ(NTGetShortHostName(name, kHost), 0);
}

TEST_F(OutOfMemory, QuestionsAboutTheSystem) {
  EXPECT_TRUE(survives([] {
    SystemIdentification system;
    NTPerfFigures figures[4];
    VEM_UC text[60];
    QosPolicy* const policy = NTQosPolicyBuild("a program with a long name", "a locator");
    std::free(policy);
    EXPECT_EQ(NTUname(&system), 0);
    EXPECT_EQ(NTGetDbmsKind(), 0);
    EXPECT_EQ(NTGetProcessType(0, text, text, text), 1);
    EXPECT_EQ(NTPdhGetPhys(figures), 0);
    EXPECT_GT(figures[0].first, 0u);
    return policy != nullptr &&
           NTMemProfileDefault(u"50% of all that there is", u"rdisp/pg_shm", text) == 1;
  }));
}

// Their allocations are too many to try each.
TEST_F(OutOfMemory, Reports) {
  std::FILE* const stream = std::tmpfile();
  for (u64 n = 1; n < 3000; n += n / 2 + 1) {
    for (const auto report : {NTMemDiagnostic, NTHeapDump, NTVmDumpAll}) {
      const FailingAllocation failure(n, FailingAllocation::kAndAllLater);
      EXPECT_NO_THROW(report(stream)) << n;
    }
  }
  std::fclose(stream);

  const FailingAllocation failure(1, FailingAllocation::kAndAllLater);
  EXPECT_EQ(NTModulesLoad(), 0);
  EXPECT_EQ(NTFindFreeRange(0, 1, 0), 0u);
}

}  // namespace out_of_memory_test
