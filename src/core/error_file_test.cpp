#include "core/error_file.h"

#include <unistd.h>

#include <thread>

#include "core/environment_cache.h"
#include "core/test_traces.h"
#include "platform/threads.h"
#include "trace/trace.h"

namespace error_file_test {

const std::string kHeader =
    "\n**** ERROR file opened at 20240315 120000 UTC, VEM-REL 640,0,46 ZOP-VER 3 703795 MT-SL\n";

struct ErrorFile : ProtocolTraceTest {
  const std::string tag = "T:" + std::to_string(platform::thread_number()) + " ";
};

TEST_F(ErrorFile, MarksEachTextWithItsThreadAndEachNewSecond) {
  zop_error_printf(0, u"first %d\n", 1);
  pass_ms(1000);
  zop_error_file_printf(0, u"%s%n\n");
  zop_error_printf(0, u"%s\n", std::u16string(2000, u'x').c_str());
  EXPECT_EQ(error_file(), kHeader + tag + "first 1\n>TS> Fri Mar 15 12:00:01 2024\n" + tag +
                              "%s%n\n" + tag + std::string(1023, 'x'));
  EXPECT_EQ(trace_file(), "");
}

TEST_F(ErrorFile, APartnersTextStaysOneLine) {
  zop_set_partners_message(u"reason\nT:1 \x1B[2J\x9B");
  EXPECT_EQ(error_file(), kHeader + tag + "======> reason␊T:1 ␛[2J␡\n");
  EXPECT_EQ(TextView(zop_get_message()), u"reason\nT:1 \x1B[2J\x9B");
}

TEST_F(ErrorFile, AThreadThatTracesGetsTheTextToo) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  zop_set_trace(handle, 1);
  zop_error_printf(0, u"not yet\n");
  zop_error_printf(handle, u"of the handle\n");
  zop_error_printf(0, u"of none\n");
  EXPECT_TRUE(trace_file().ends_with("MT-SL\nof the handle\nof none\n")) << trace_file();
}

TEST_F(ErrorFile, JoinsItsNameToTheDirectory) {
  const std::u16string longest(242, u'd');
  const std::pair<std::u16string, std::u16string> cases[] = {{u"a", u"a/dev_zop.trc"},
                                                             {u"a/", u"a/dev_zop.trc"},
                                                             {u"a\\", u"a\\dev_zop.trc"},
                                                             {u"", u"dev_zop.trc"},
                                                             {longest, longest + u"/dev_zop.trc"},
                                                             {longest + u"d", u"dev_zop.trc"}};
  for (const auto& [directory, path] : cases) {
    zop_setenv_cached(u"ZOP_TRACE_DIR", directory.c_str());
    EXPECT_EQ(zop_get_error_file_name(), path);
    zop_error_file_exit();
  }
}

TEST_F(ErrorFile, ALimitBelowTheHeaderGivesEachTextAFreshFile) {
  platform::set_environment("ZOP_MAX_TRACE", "10");
  zop_error_printf(0, u"one\n");
  zop_error_printf(0, u"two\n");
  EXPECT_EQ(text_of_file(folder.path / "dev_zop.trc.log"), kHeader + tag + "one\n");
  EXPECT_EQ(text_of_file(folder.path / "dev_zop.trc"), kHeader + tag + "two\n");
}

TEST_F(ErrorFile, IsStartedAnewWhenItHasBeenRenamedOrRemoved) {
  const auto path = folder.path / "dev_zop.trc", old = folder.path / "dev_zop.trc.1";
  std::filesystem::current_path(folder.path);
  zop_setenv_cached(u"ZOP_TRACE_DIR", nullptr);
  zop_error_printf(0, u"one\n");
  std::filesystem::current_path("/");  // as daemons do
  std::filesystem::rename(path, old);
  zop_error_printf(0, u"two\n");
  std::filesystem::remove(path);
  zop_error_printf(0, u"three\n");
  EXPECT_EQ(text_of_file(old), kHeader + tag + "one\n");
  EXPECT_EQ(text_of_file(path), kHeader + tag + "three\n");
}

TEST_F(ErrorFile, IsOpenedAnewWhenTheProgramHasTakenItsDescriptor) {
  const int number = dup(0);  // the next free one
  close(number);
  zop_error_printf(0, u"one\n");
  ASSERT_EQ(close(number), 0);
  std::FILE* const data = std::fopen((folder.path / "data").c_str(), "w");
  ASSERT_EQ(fileno(data), number);
  zop_error_printf(0, u"two\n");
  std::fputs("record", data);
  EXPECT_EQ(std::fclose(data), 0);
  EXPECT_EQ(text_of_file(folder.path / "data"), "record");
  EXPECT_EQ(error_file(), kHeader + tag + "one\n" + kHeader + tag + "two\n");
}

TEST_F(ErrorFile, ALinkToASharedLogStaysAndSoDoesTheLog) {
  platform::set_environment("ZOP_MAX_TRACE", "10");
  const auto log = folder.path / "shared", link = folder.path / "dev_zop.trc";
  std::ofstream(log) << "of other programs\n";
  std::filesystem::create_symlink(log, link);
  zop_error_printf(0, u"one\n");
  zop_error_printf(0, u"two\n");
  EXPECT_TRUE(std::filesystem::is_symlink(link));
  EXPECT_EQ(text_of_file(log), "of other programs\n" + kHeader + tag + "one\n" + tag + "two\n");
}

TEST_F(ErrorFile, HasALimitAlsoWhereItCannotBeRenamed) {
  platform::set_environment("ZOP_MAX_TRACE", "10");
  std::filesystem::create_directories(folder.path / "dev_zop.trc.log" / "in the way");
  zop_error_printf(0, u"one\n");
  zop_error_printf(0, u"two\n");
  EXPECT_EQ(text_of_file(folder.path / "dev_zop.trc"), kHeader + tag + "two\n");
}

TEST_F(ErrorFile, LosesNoTextOfThreadsWhileItIsClosedAndUnloaded) {
  {
    std::jthread writers[4];
    for (auto& writer : writers) {
      writer = std::jthread([] {
        for (int i = 0; i < 200; ++i) zop_error_printf(0, u"a whole line\n");
      });
    }
    for (int i = 0; i < 100; ++i) i % 2 ? zop_close_error_file() : zop_error_file_exit();
  }
  EXPECT_EQ(count(error_file(), " a whole line\n"), 800u);
}

TEST_F(ErrorFile, TheStackTraceLeavesTheDeveloperTraceAStreamThatOutlivesAClose) {
  zopStackTrace(u"fatal");
  EXPECT_EQ(DpTrcGetLevel(), 0);
  zop_close_error_file();
  DpTrcSetLevel(1);
  TRACE(1, u"later\n");
  zopStackTrace(u"again");
  const std::string text = error_file();
  EXPECT_TRUE(text.starts_with(kHeader)) << text;
  EXPECT_EQ(count(text, "zopStackTrace fatal Fri Mar 15 12:00:00 2024\n"), 1u) << text;
  EXPECT_EQ(count(text, "C-STACK"), 1u);
  EXPECT_EQ(count(text, "Stack Back Trace"), 1u) << text;
  EXPECT_GT(count(text, "core_tests!"), 0u) << text;
  EXPECT_EQ(count(text, "later\n"), 1u);
}

}  // namespace error_file_test
