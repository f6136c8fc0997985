#include "base/process_utilities.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "base/disk_utilities.h"
#include "base/quality_of_service.h"
#include "base/registry_access.h"
#include "platform/platform.h"
#include "platform/registry.h"

TEST(ProcessUtilities, ArgumentsAreKeptUntilTheyAreFreed) {
  i32 count = 0;
  VEM_UC** const arguments = NTGetArgv(&count);
  ASSERT_GE(count, 1);
  EXPECT_TRUE(std::u16string(arguments[0]).ends_with(u"base_tests"));
  EXPECT_EQ(arguments[count], nullptr);
  EXPECT_EQ(NTGetArgv(&count), arguments);
  NTFreeArgv();
  EXPECT_TRUE(std::u16string(NTGetArgv(&count)[0]).ends_with(u"base_tests"));
  NTFreeArgv();
}

TEST(ProcessUtilities, ProcessorsAreChosenFromAList) {
  const u32 self = platform::process_number();
  EXPECT_EQ(NTSetProcessCpu(self, u""), 1);
  testing::internal::CaptureStderr();
  EXPECT_EQ(NTSetProcessCpu(self, u"0,65,x1,99999999999"), 0);
  EXPECT_EQ(NTSetProcessCpu(0, u"1"), 0);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[NTSetProcessCpu] Can't set affinity mask (PID:" + std::to_string(self) +
                ") (RC=22)\n[NTSetProcessCpu] Can't open process (PID:0) (RC=3)\n");
  EXPECT_NE(NTSetProcessCpu(self, u"0,1,2,3,4,5,6,7,8"), 0);
  EXPECT_GE(NTGetProcessCpuTime(self), 0);
  EXPECT_EQ(NTGetProcessCpuTime(0), -1);
}

TEST(ProcessUtilities, PrioritiesAreNamed) {
  const u32 self = platform::process_number();
  EXPECT_EQ(NTSetProcessPrio(self, u""), 0);
  EXPECT_EQ(NTSetProcessPrio(self, u"normal"), 1);
  EXPECT_EQ(NTSetProcessPrio(self, u"LOW"), 1);
  testing::internal::CaptureStderr();
  EXPECT_EQ(NTSetProcessPrio(0, u"Low"), 0);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[NTSetProcessPrio] Can't open process (PID:0) (RC=3)\n");
}

TEST(ProcessUtilities, ShortWaitsAreExact) {
  for (u64 microseconds : {0, 300, 1500}) EXPECT_GE(NTMicroSleep(microseconds), microseconds);
}

TEST(ProcessUtilities, DatabaseKind) {
  platform::set_environment("DBMS_TYPE", "ORA");
  EXPECT_EQ(NTGetDbmsKind(), 2);
  platform::set_environment("DBMS_TYPE", "db2");
  EXPECT_EQ(NTGetDbmsKind(), 2);
}

TEST(ProcessUtilities, DisksAndDirectories) {
  namespace fs = std::filesystem;
  const fs::path directory = fs::temp_directory_path() / "disk_utilities";
  fs::create_directories(directory);
  fs::current_path(directory);

  u32 kilobytes = 0;
  EXPECT_EQ(NTDiskFreeKB(directory.u16string().c_str(), &kilobytes), 1);
  EXPECT_GT(kilobytes, 0u);
  EXPECT_EQ(NTDiskFreeKB(u"\\missing\\file", &kilobytes), 1);                // of the root
  EXPECT_EQ(NTDiskFreeKB(u"\\\\tmp\\disk_utilities\\file", &kilobytes), 1);  // of the share
  EXPECT_EQ(NTDiskFreeKB(u"\\\\tmp\\disk_utilities_\\file", &kilobytes), 0);
  EXPECT_EQ(NTDiskFreeKB(u"/missing/file", &kilobytes), 0);

  VEM_UC name[14];
  EXPECT_EQ(NTTempName(name), name);
  std::ofstream(fs::path(std::u16string(name))) << "x";
  EXPECT_NE(std::u16string(NTTempName(nullptr)), name);

  VEM_UC copy[100];
  EXPECT_EQ(NTCheckDirectory(u"/tmp/disk_utilities", copy), 0);
  EXPECT_EQ(std::u16string(copy), u"\\tmp\\disk_utilities");
  EXPECT_EQ(NTCheckDirectory(name, copy), 1);
  EXPECT_EQ(NTCheckDirectory(u"missing", copy), 2);
  fs::current_path("/");
  fs::remove_all(directory);
}

TEST(QualityOfService, PolicyHasTheLayoutOfItsProviders) {
  const std::string locator = "APP=XY";
  const std::unique_ptr<QosPolicy, void (*)(void*)> policy(
      NTQosPolicyBuild("name", locator.c_str()), std::free);
  ASSERT_EQ(policy->length, 40u + 16 + 12 + 12);
  EXPECT_EQ(policy->policies, policy.get() + 1);
  const std::string objects(reinterpret_cast<const char*>(policy.get() + 1), 16 + 12 + 12);
  using namespace std::string_literals;
  EXPECT_EQ(objects, "\xEB\x03\0\0\x28\0\0\0\x01\0\0\0\x1C\0\x03\0"s + "\0\x0B\x01\x01"s +
                         "APP=XY\0\0"s + "\0\x09\x02\x01"s + "name\0\0\0\0"s);
  EXPECT_EQ(NTQosPolicyBuild(nullptr, "x"), nullptr);
  const std::unique_ptr<QosPolicy, void (*)(void*)> cut(
      NTQosPolicyBuild("", std::string(70000, 'a').c_str()), std::free);
  EXPECT_EQ(cut->length, 40u + 16 + 132 + 8);
}

TEST(RegistryAccess, ValuesAndSubkeys) {
  constexpr VEM_UC kRoot[] = u"HKEY_LOCAL_MACHINE";
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\Second\\Below");
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\first");
  platform::create_registry_key(u"HKEY_LOCAL_MACHINE\\Software\\VEM2");

  const VEM_UC data[] = u"abc";
  EXPECT_EQ(NTRegWriteValue(kRoot, u"software\\vem", u"Name", data, 1, sizeof data), 1);
  EXPECT_EQ(NTRegWriteValue(kRoot, u"software\\vem", u"Empty", data, 1, 0), 1);
  EXPECT_EQ(NTRegWriteValue(kRoot, u"missing", u"Name", data, 1, sizeof data), 0);
  VEM_UC buffer[5] = u"####";
  EXPECT_EQ(NTRegReadValue(kRoot, u"Software\\VEM", u"NAME", buffer + 1, sizeof data - 1), 0);
  EXPECT_EQ(NTRegReadValue(kRoot, u"Software\\VEM", u"Empty", buffer + 1, 8), 1);
  EXPECT_EQ(std::u16string(buffer), u"####");
  EXPECT_EQ(NTRegReadValue(kRoot, u"Software\\VEM", u"NAME", buffer, sizeof data), 1);
  EXPECT_EQ(std::u16string(buffer), data);

  VEM_UC** const names = NTRegEnumSubKeys(kRoot, u"Software\\VEM");
  ASSERT_NE(names, nullptr);
  EXPECT_EQ(std::u16string(names[0]), u"first");
  EXPECT_EQ(std::u16string(names[1]), u"Second");
  EXPECT_EQ(names[2], nullptr);
  NTRegFreeSubKeys(names);
  VEM_UC** const none = NTRegEnumSubKeys(kRoot, u"Software\\VEM2");
  EXPECT_EQ(none[0], nullptr);
  NTRegFreeSubKeys(none);
  EXPECT_EQ(NTRegEnumSubKeys(kRoot, u"missing"), nullptr);
  NTRegFreeSubKeys(nullptr);
}
