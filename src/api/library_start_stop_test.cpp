#include "api/library_start_stop.h"

#include <latch>
#include <thread>

#include "api/fatal_error_report.h"
#include "api/structure_installation.h"
#include "api/test_library.h"
#include "call/owned_table.h"
#include "codepages/cache/converter_cache.h"
#include "compression/compression_debug.h"
#include "compression/table_compression.h"
#include "platform/notices.h"
#include "tables/platform_description.h"
#include "tables/runtime_error.h"
#include "zop/zop.h"

namespace library_start_stop_test {

using platform::set_environment;
using testing::KilledBySignal;

class LibraryStart : public UnstartedLibraryTest {
 protected:
  static TextView system_info(SystemInfoField field) {
    return without_trailing_blanks({ox_GetSysFormat() + field.offset, field.length});
  }
  // Each of the parts, and in this order.
  void expect_in_error_file(std::initializer_list<std::string_view> parts) const {
    const std::string text = error_file();
    std::size_t at = 0;
    for (const std::string_view part : parts) {
      at = text.find(part, at);
      ASSERT_NE(at, text.npos) << part << " in\n" << text;
    }
  }
};

TEST_F(LibraryStart, AttachingAloneIsQuietAndLeavesCallsRefused) {
  ZopProcessAttach(nullptr);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
  EXPECT_EQ(cache_state(), kCacheFresh);
  EXPECT_EQ(ZopListenU(1), ZOP_NOT_INITIALIZED);
  EXPECT_EQ(ZopDispatchU(1), ZOP_NOT_INITIALIZED);
  EXPECT_EQ(ZopInstallFunctionExtU(1, u"Z_A", nullptr, nullptr), ZOP_NOT_INITIALIZED);
  ZopInitU();
  EXPECT_EQ(ZopListenU(1), ZOP_INVALID_HANDLE);
}

TEST_F(LibraryStart, DescribesThisSystemAndWritesNoFile) {
  ZopInitU();
  EXPECT_EQ(cache_state(), kCacheInitialised);
  EXPECT_NE(zop_system_types.unit_data, 0u);
  EXPECT_EQ(system_info(kInfoProgramKind), u"(extern)");
  EXPECT_EQ(system_info(kInfoSystemName), u"Linux");
  EXPECT_EQ(std::ranges::count(system_info(kInfoIpAddress), u'.'), 3);
  u32 size;
  EXPECT_EQ(system_info(kInfoOwnName), zop_init_hook_slot(&size));
  EXPECT_FALSE(system_info(kInfoOwnName).empty());
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

TEST_F(LibraryStart, RunsOnceForThreadsThatComeTogether) {
  set_environment("ZOP_TRACE_INIT", "1");
  std::latch together(6);
  std::vector<std::thread> threads;
  for (int t = 0; t < 6; ++t) {
    threads.emplace_back([&] {
      together.arrive_and_wait();
      ZopInitU();
      EXPECT_TRUE(zop_is_initialized());
    });
  }
  for (std::thread& thread : threads) thread.join();
  const std::string text = error_file();
  ASSERT_TRUE(contains(text, "ZopInit() done\n"));
  EXPECT_EQ(text.find("ZopInit() done"), text.rfind("ZopInit() done"));
}

TEST_F(LibraryStart, WritesItsStepsAtLevelOne) {
  set_environment("ZOP_TRACE_TIME", "1");
  ZopInitU();
  expect_in_error_file({"-> ZopInitInternal", "--> rscpi_init", "<- zopCsUnlock", "<- ZopInit\n"});
}

TEST_F(LibraryStart, WritesNoStepsAtLevelTwo) {
  set_environment("ZOP_TRACE_TIME", "2");
  ZopInitU();
  EXPECT_EQ(error_file(), "");
}

TEST_F(LibraryStart, ReadsTheEnvironmentOnce) {
  set_environment("ZOP_REPL_CHAR", "2A");
  set_environment("ZOP_TRACE_NO_HEX_DUMP", "8");
  set_environment("ZOP_IGNORE_CONV_ERROR", "0");
  set_environment("ZOP_NO_COMPRESS", "256");
  set_environment("ZOP_CONNECT_TIMEOUT", "0");
  set_environment("ZOP_MAX_REG_IDLE", "99999999999999999999");
  set_environment("ZOP_TRACE_ITAB", "1");
  set_environment("CS_DEBUG", "4");
  ZopProcessAttach(nullptr);
  set_environment("ZOP_WAN_THRESHOLD", "7");
  ZopInitU();
  EXPECT_EQ(zop_settings.replacement_char, u32{'*'});
  EXPECT_EQ(zop_settings.hex_dump_limit, 512u);
  EXPECT_EQ(zop_settings.ignore_conversion_errors, 0u);
  EXPECT_TRUE(zop_settings.no_compress);
  EXPECT_EQ(zop_settings.logon_timeout_s, 60);
  EXPECT_EQ(zop_settings.max_registered_idle_s, INT32_MAX);
  EXPECT_EQ(zop_settings.wan_threshold, 251);
  EXPECT_EQ(CsRDebugFlags(), 4u);
  ItDeleteU(ItCreateU(u"WATCHED", 4, 0, 0));
  EXPECT_TRUE(contains(trace_file(), "WATCHED"));
}

TEST_F(LibraryStart, SendsTheComplaintsOfTheDecompressorToTheErrorFile) {
  ZopInitU();
  const OwnedTable damaged(ItCreateU(u"PACKED", 250, 0, 0)), lines(ItCreateU(u"LINES", 10, 0, 0));
  std::memset(ItAppLineU(damaged.get()), 0x7F, 250);
  EXPECT_NE(ItDecompress(lines.get(), damaged.get()), 0);
  EXPECT_NE(error_file(), "");
}

// ---- Unloading ----------------------------------------------------------------------------------

TEST_F(LibraryStart, UnloadingAloneEndsEverythingAndALateCallerStartsAnew) {
  ZopInitU();
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  platform::library_notices.unload(true);
  EXPECT_EQ(cache_state(), kCacheFresh);
  EXPECT_EQ(ZopListenU(handle), ZOP_NOT_INITIALIZED);

  EXPECT_EQ(ZopInstallFunctionU(u"Z_LATE", nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(ZopListenU(handle), ZOP_INVALID_HANDLE);
  EXPECT_EQ(ZopListenU(transport.open()), ZOP_RETRY);
}

TEST_F(LibraryStart, UnloadingAmongThreadsTakesNothingAway) {
  set_environment("ZOP_TRACE_INIT", "1");
  ZopInitU();
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  platform::library_notices.before_unload();
  platform::library_notices.thread_end();
  platform::library_notices.unload(false);
  EXPECT_TRUE(contains(error_file(), "ZopProcessDetach() called\n"));
  EXPECT_EQ(cache_state(), kCacheInitialised);
  std::thread([&] { EXPECT_EQ(ZopListenU(handle), ZOP_RETRY); }).join();
}

// ---- A runtime error ----------------------------------------------------------------------------

void note(const VEM_UC* text) { zop_error_printf(0, u"noted: %s\n", text); }

TEST_F(LibraryStart, ARuntimeErrorInAnyThreadIsReportedAndEndsTheProcess) {
  const auto fail = [] {
    const ZOP_ENV environment = {.error_hook = note};
    ZopEnvironmentU(&environment);
    ScriptedTransport transport;
    transport.during["close"] = [] { note(u"closed"); };
    std::thread([&] {
      transport.open();
      zop_set_message_quiet(u"the last words");
      ox_zenukPar(2, u"%s", std::u16string(100, u'x').c_str());
      ox_zenuk(u"convert", u"CODEPAGE_GONE", 42, u"$Id: src/core/long_module_name.cpp#1 $");
    }).join();
  };
  EXPECT_EXIT(fail(), KilledBySignal(SIGABRT), "runtime error CODEPAGE_GONE");
  expect_in_error_file({std::string(63, '*') + "\n", "* VEM error code : CODEPAGE_GONE\n",
                        "ZUMPLARO", "* function/module/line : convert/long_mod/42\n",
                        "* Parameters\n", "* 1: " + std::string(76, 'x') + "\n", "PATH_TO_CODEPAGE",
                        "message : the last words\n", "closing all connections",
                        "noted: CODEPAGE_GONE", "noted: closed", "aborting process",
                        "zopStackTrace CODEPAGE_GONE"});
}

TEST_F(LibraryStart, AReportThatTheDiskDoesNotTakeGoesToStandardError) {
  std::filesystem::remove(folder.path / "dev_zop.trc");
  std::filesystem::create_symlink("/dev/full", folder.path / "dev_zop.trc");
  const auto fail = [] {
    ZopProcessAttach(nullptr);
    ox_zenuk(u"call", u"CODEPAGE_GONE", 1, u"plain");
  };
  EXPECT_EXIT(fail(), KilledBySignal(SIGABRT),
              "VEM error code : CODEPAGE_GONE(.|\n)*the report is in the lines above");
}

TEST_F(LibraryStart, TheReportNeedsNoStartAndSurvivesAnErrorInsideItself) {
  const auto fail = [] {
    ZopProcessAttach(nullptr);
    zop_application_error_hook = [](const VEM_UC*) { ItCreateU(u"T", 0, 0, 0); };
    ox_zenuk(u"call", u"CALL_FUNCTION_REMOTE_ERROR", 1, u"plain");
  };
  EXPECT_EXIT(fail(), KilledBySignal(SIGABRT), "runtime error TSV_TNEW_ENTRY_ZERO_LENGTH");
  expect_in_error_file({"DX47", "call/plain/1\n", "closing all connections"});
  EXPECT_FALSE(contains(error_file(), "Parameters"));
  EXPECT_FALSE(contains(error_file(), "zop error information"));
}

}  // namespace library_start_stop_test
