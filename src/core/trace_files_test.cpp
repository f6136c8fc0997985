#include "core/trace_files.h"

#include <thread>

#include "core/environment_cache.h"
#include "core/test_traces.h"
#include "platform/failing_allocations.h"
#include "text/formatted_text.h"
#include "text/utf8.h"
#include "trace/trace.h"

namespace trace_files_test {

namespace fs = std::filesystem;

const std::string kHeader =
    "\n**** Trace file opened at 20240315 120000 UTC, VEM-REL 640,0,46 ZOP-VER 3 703795 MT-SL\n";

struct TraceFiles : ProtocolTraceTest {
  static std::string name(const char* prefix) {
    char text[60];
    std::snprintf(text, sizeof text, "%s%.5d_%05d.trc", prefix, platform::process_number(),
                  static_cast<int>(ThrGetCurrentId()));
    return text;
  }
  static void write_lines(int lines) {
    for (int i = 0; i < lines; ++i) zop_trace_puts(u"a line of the trace\n");
  }
};

TEST_F(TraceFiles, WritesAHeaderAndATimeLineForEachNewSecond) {
  zop_trace_printf(u"%s %d\n", u"größer", 1);
  pass_ms(1000);
  zop_trace_puts(u"100%s\n");
  zop_trace_printf_l3(u"detail\n");
  EXPECT_EQ(text_of_file(folder.path / name("zop")),
            kHeader + "größer 1\n>TS> Fri Mar 15 12:00:01 2024\n100%s\ndetail\n");
}

TEST_F(TraceFiles, TheGateEvaluatesNothingForAConnectionThatIsNotTraced) {
  ScriptedTransport transport;
  const ZOP_HANDLE plain = transport.open(), traced = transport.open();
  zop_set_trace(traced, 1);
  int evaluated = 0;
  for (const ZOP_HANDLE handle : {0u, 31u, 0xFFFFFFFFu, plain, traced}) {
    ZOP_TRACE(handle, u"%u:%d\n", handle, ++evaluated);
  }
  EXPECT_EQ(trace_file(), kHeader + std::to_string(traced) + ":1\n");
}

TEST_F(TraceFiles, TheSwitchOfTheProcess) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  const struct {
    i32 on;
    bool all, connection, dump;
  } steps[] = {{1, true, true, false},
               {2, true, false, false},
               {3, true, true, true},
               {1, true, true, true},
               {0, false, false, false}};
  for (const auto& step : steps) {
    SCOPED_TRACE(step.on);
    zop_set_trace(0, step.on);
    EXPECT_EQ(zop_is_trace_on(0), step.all);
    EXPECT_EQ(block_of(handle).traced, step.connection);
    EXPECT_EQ(block_of(transport.open()).traced, step.connection);
    EXPECT_EQ(zop_settings.trace_dump_level, step.dump);
    EXPECT_EQ(zop_getenv_number(u"ZOP_TRACE", -1), step.on);
  }
  zop_settings.cpic_trace_level = 1;
  zop_set_trace(0, 0);
  EXPECT_TRUE(zop_is_trace_on(0));
}

TEST_F(TraceFiles, LooksAtTheSizeAtEvery101stLine) {
  platform::set_environment("ZOP_MAX_TRACE", "1000");
  const fs::path path = folder.path / name("zop"), old = path.string() + ".log";
  std::ofstream(old) << "older";
  write_lines(100);
  EXPECT_EQ(text_of_file(old), "older");
  zop_trace_puts(u"next\n");
  EXPECT_EQ(count(text_of_file(old), "a line"), 100u);
  EXPECT_EQ(text_of_file(path), kHeader + "next\n");
}

TEST_F(TraceFiles, LooksAtTheSizeAtEachOpening) {
  platform::set_environment("ZOP_MAX_TRACE", "1000");
  for (int i = 0; i < 100; ++i) {
    write_lines(1);
    zop_stx_printf(u"<a/>\n");
    zop_close_thread_traces(zop_get_globals());
  }
  for (const char* const prefix : {"zop", "zopstx"}) {
    const fs::path path = folder.path / name(prefix);
    EXPECT_LT(fs::file_size(path), 1200u);
    EXPECT_LT(fs::file_size(path.string() + ".log"), 1200u);
  }
}

TEST_F(TraceFiles, WhatPartnersWishForHasOneBudget) {
  platform::set_environment("ZOP_MAX_TRACE", "-1");
  const std::u16string megabyte(1 << 20, u'x');
  ScriptedTransport transport;
  const ZOP_HANDLE own = transport.open();
  zop_set_trace(own, 1);
  for (int caller = 0; caller < 10; ++caller) {
    std::thread([&] {
      const ZOP_HANDLE handle = transport.open();
      ox_drvstate(&block_of(handle).driver, kEventTraceOn);
      for (int i = 0; i < 10; ++i) {
        zop_set_current(*zop_get_globals(), handle);
        ZOP_TRACE(handle, u"%s\n", megabyte.c_str());
        zop_close_thread_traces(zop_get_globals());
      }
    }).join();
  }
  std::uintmax_t total = 0;
  for (const auto& file : fs::directory_iterator(folder.path)) total += file.file_size();
  EXPECT_EQ(total >> 20, 64u);
  zop_set_current(*zop_get_globals(), own);
  ZOP_TRACE(own, u"its own\n");
  EXPECT_EQ(text_of_file(folder.path / name("zop")), kHeader + "its own\n");
}

TEST_F(TraceFiles, WhatLiesInTheFolderCountsWhenAPartnerWishesForATrace) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  ox_drvstate(&block_of(handle).driver, kEventTraceOn);
  const fs::path of_another = folder.path / "zop00001_00001.trc.log";
  std::ofstream{of_another};
  fs::resize_file(of_another, 65 << 20);
  ZOP_TRACE(handle, u"too much\n");
  EXPECT_FALSE(fs::exists(folder.path / name("zop")));
  fs::remove(of_another);
  pass_ms(1000);
  ZOP_TRACE(handle, u"again\n");
  EXPECT_EQ(count(text_of_file(folder.path / name("zop")), "again\n"), 1u);
}

TEST_F(TraceFiles, NoLimitKeepsOneFile) {
  platform::set_environment("ZOP_MAX_TRACE", "-1");
  write_lines(250);
  EXPECT_EQ(count(text_of_file(folder.path / name("zop")), "a line"), 250u);
}

TEST_F(TraceFiles, FallsBackToTheWorkingDirectory) {
  const fs::path too_long = folder.path / std::string(220, 'd');
  fs::create_directory(too_long);
  fs::current_path(folder.path);
  for (const fs::path& directory : {folder.path / "missing", too_long}) {
    zop_setenv_cached(u"ZOP_TRACE_DIR", directory.u16string().c_str());
    zop_trace_puts(u"here\n");
    zop_close_thread_traces(zop_get_globals());
    EXPECT_EQ(text_of_file(name("zop")), kHeader + "here\n");
    zop_remove_trace_files();
    EXPECT_FALSE(fs::exists(name("zop")));
  }
}

TEST_F(TraceFiles, EveryStatisticsFileIsAWholeDocument) {
  platform::set_environment("ZOP_MAX_TRACE", "10");
  fs::path path;
  std::thread([&] {
    path = folder.path / name("zopstx");
    for (int i = 0; i < 101; ++i) zop_stx_printf(u"<n>%d</n>\n", i);
  }).join();
  EXPECT_EQ(text_of_file(path),
            "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n"
            "<trc:TRACEFILE xmlns:trc=\"urn:zop:statistics\">\n<n>100</n>\n</trc:TRACEFILE>\n");
  EXPECT_TRUE(text_of_file(path.string() + ".log").ends_with("<n>99</n>\n</trc:TRACEFILE>\n"));
}

TEST_F(TraceFiles, EchoesIntoTheDeveloperTrace) {
  DpTrcSetLevel(2);
  testing::internal::CaptureStderr();
  zop_trace_printf(u"%s %d\n", u"%s", 5);
  EXPECT_EQ(count(testing::internal::GetCapturedStderr(), "ZOP %s 5\n"), 1u);
}

TEST_F(TraceFiles, HexDumpFillsItsLastLine) {
  EXPECT_EQ(traced_by([] { zop_trace_dump(4, "Hello\n\xE4\x80 world!!?", 17); }),
            "    000000 | 48656C6C 6F0AE480 20776F72 6C642121 |Hello.ä. world!!|\n"
            "    000010 | 3F000000 00000000 00000000 00000000 |?...............|\n");
}

TEST_F(TraceFiles, MovesToAnotherDirectory) {
  const fs::path other = folder.path / "other";
  fs::create_directory(other);
  zop_trace_puts(u"before\n");
  zop_error_printf(0, u"early\n");
  zop_set_trace_dir((folder.path.u16string() + u"/").c_str());  // the same
  zop_set_trace_dir(other.u16string().c_str());
  zop_trace_puts(u"after\n");
  EXPECT_EQ(count(trace_file(), "New trace written in directory\n\t>" + other.string() + "<\n"),
            1u);
  EXPECT_EQ(count(error_file(), "Closing error file."), 1u);
  EXPECT_EQ(text_of_file(other / name("zop")), kHeader + "after\n");
  EXPECT_TRUE(text_of_file(other / "dev_zop.trc").ends_with(">" + folder.path.string() + "<\n"));
}

TEST_F(TraceFiles, WritesIntoAFileThatItIsGiven) {
  zop_trace_puts(u"before\n");
  platform::set_environment("ZOP_MAX_TRACE", "1");
  ASSERT_EQ(zop_set_thread_trace_file(std::fopen((folder.path / "given").c_str(), "w")), ZOPIO_OK);
  write_lines(150);
  EXPECT_EQ(count(text_of_file(folder.path / "given"), "a line"), 150u);
}

TEST_F(TraceFiles, AStatisticsFileIsCompletedBeforeAnotherTakesItsPlace) {
  zop_open_stat_trace();
  ASSERT_EQ(zop_set_stat_trace_file(std::fopen((folder.path / "given").c_str(), "w")), ZOPIO_OK);
  zop_stx_printf(u"<a/>\n");
  EXPECT_TRUE(statistics_file().ends_with("statistics\">\n</trc:TRACEFILE>\n"));
  EXPECT_EQ(text_of_file(folder.path / "given"), "<a/>\n");
}

TEST_F(TraceFiles, LosesOnlyLinesWhenMemoryRunsOut) {
  VEM_UC digit[2];
  sprintfU16(digit, u"%d", 1);  // loads the formatter, without which nothing runs
  EXPECT_TRUE(survives_failing_allocations(
      [] {
        zop_trace_puts(u"line\n");
        zop_stx_printf(u"<a/>\n");
        zop_error_printf(0, u"error\n");
        zop_error_file_exit();
        zop_globals_destroy(nullptr);
        return 0;
      },
      0, {}));
}

}  // namespace trace_files_test
