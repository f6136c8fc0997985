#include "trace/trace_lines.h"

#include <cerrno>
#include <thread>
#include <vector>

#include "trace/trace_test_fixture.h"

namespace trace_lines_test {

constexpr VEM_UC kTraceModule[] = u"module";

TEST_F(TraceTest, time_line_comes_once_a_second_for_all_handles) {
  TestFile other;
  ++now;
  DpTrc(file.stream, u"first\n");
  DpTrc(other.stream, u"second\n");
  EXPECT_EQ(file.written(), tag + "Thu Feb 29 12:00:01 2024\n" + tag + "first\n");
  EXPECT_EQ(other.written(), tag + "second\n");

  // At level 1 an empty line sets it off.
  DpTraceLevel = 1;
  const DpHandle n = component(u'N');
  ++now;
  DpTrcTimeNoThr(n);
  EXPECT_EQ(file.written(), "N  \nN Thu Feb 29 12:00:02 2024\n");
  ++now;
  DpTrcTimeNoThr(file.stream);
  EXPECT_EQ(file.written(), "\nThu Feb 29 12:00:03 2024\n");
}

TEST_F(TraceTest, component_lines_carry_letter_and_indent) {
  const DpHandle a = component(u'a'), m = component(u'm');
  CTrcSetParam(a, CTP_LEVEL, 2);
  file.written();
  CTrcSetIndent(a, 1);
  struct Case {
    DpHandle hdl;
    const VEM_UC* text;
    const char* expected;
  };
  const Case cases[] = {
      {a, u"begun", "A    begun"},
      {a, u", ended\n", ", ended\n"},
      {a, u"begun", "A    begun"},
      {m, u"another\n", "\nM  another\n"},
      {a, u"1\n2\n3\n", "A    1\nA    2\nA    3\n"},
      {a, u"1\n2\n\r", "A    1\nA    2\n\r"},
      {a, u"1\n\r2", "A    1\nA    \r2"},
      {m, u"1\n2\n", "\nM  1\nM  2\n"},
      {file.stream, u"1\n2\n", "1\n2\n"},
  };
  for (const Case& c : cases) {
    DpTrcBare(c.hdl, c.text);
    EXPECT_EQ(file.written(), c.expected);
  }
  CTrcSetIndent(a, 20);
  DpTrcBare(a, u"text\n");
  EXPECT_EQ(file.written(), "A  " + std::string(31, ' ') + "text\n");
}

TEST_F(TraceTest, component_shows_lines_up_to_its_own_level) {
  const DpHandle a = component(u'A');  // level 1
  TRACE_TO(a, 1, u"one");
  TRACE_TO(a, 2, u"two");
  EXPECT_EQ(file.written(), "A  " + tag + "one");
  DpTrcErrNoThr(a, u"error");
  EXPECT_THAT(file.written(), testing::StartsWith("A  *** ERROR => error ["));
  {
    const trace::LineBracket bracket(1);
    TRACE_TO(a, 2, u"two");
    DpTrcBare(a, u"still level 1\n");
  }
  EXPECT_EQ(file.written(), "still level 1\n");
  CTrcSetParam(a, CTP_LEVEL, 0);
  file.written();
  DpTrcErr(a, u"error");
  EXPECT_EQ(file.written(), "");
}

TEST_F(TraceTest, somebodys_wish_fills_a_file_only_to_its_limit_and_leaves_standard_error_alone) {
  const auto write = [](DpHandle hdl) { TRACE_TO(hdl, 3, u"%s", u"0123456789\n"); };
  write(file.stream);
  DpTrcFollowWish(3, std::ftell(file.stream) + 2 * (tag.size() + 11));
  for (int i = 0; i < 5; ++i) write(file.stream);
  EXPECT_EQ(file.written(), tag + "0123456789\n" + tag + "0123456789\n");
  EXPECT_EQ(DpTrcGetLevel(), 2);

  testing::internal::CaptureStderr();
  DpTrcFollowWish(3, INT64_MAX);
  write(nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");

  DpTrcFollowWish(3, INT64_MAX);
  DpTrcSetLevel(1);  // the program's own decision stays
  DpTrcEndWish();
  EXPECT_EQ(DpTrcGetLevel(), 1);
}

TEST_F(TraceTest, long_lines_are_cut) {
  const std::u16string text(9000, u'x');
  const std::string warning = "\n*** WARNING => data was truncated\n";
  DpTrcBare(file.stream, u"%s", text.c_str());
  EXPECT_EQ(file.written(), std::string(8191, 'x') + warning);
  DpTrcBareA(file.stream, "%s", std::string(9000, 'x').c_str());
  EXPECT_EQ(file.written(), std::string(8191, 'x') + warning);
  DpTrcErrNoThr(file.stream, u"%s", text.c_str());
  EXPECT_EQ(file.written(), "*** ERROR => " + std::string(8178, 'x') + warning);
}

TEST_F(TraceTest, lines_whose_format_cannot_be_followed_are_dropped) {
  DpTrcBare(file.stream, u"an earlier and longer line\n");
  file.written();
  DpTrcBare(file.stream, unchecked_format(u"begun %y\n"));
  DpTrcBareA(file.stream, unchecked_format("begun %y\n"));
  DpTrcErrNoThr(file.stream, unchecked_format(u"begun %y"));
  const std::string text = file.written();
  EXPECT_THAT(text, testing::StartsWith("*** ERROR => vsnprintfU returned -1, errno="));
  EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 3);
  EXPECT_THAT(text, testing::Not(testing::HasSubstr("begun")));
  EXPECT_THAT(text, testing::Not(testing::HasSubstr("earlier")));
}

TEST_F(TraceTest, error_lines_end_with_the_location) {
  DpTrcHandle = file.stream;
  TRACE_ERROR(u"broken %d\n", 7);
  const std::string location = " [module       " + std::to_string(__LINE__ - 1) + "]\n";
  EXPECT_EQ(file.written(), tag + "*** ERROR => broken 7" + location);

  errno = ENOENT;
  TRACE_LOCATED(DpSysErrNoThr, u"open");
  EXPECT_EQ(errno, ENOENT);
  EXPECT_THAT(file.written(),
              testing::StartsWith("*** ERROR => open (2: No such file or directory) [module    "));
  errno = 9999;
  TRACE_LOCATED(DpSysErrNoThr, u"open");
  EXPECT_THAT(file.written(), testing::StartsWith("*** ERROR => open (9999: illegal errno) ["));

  // A format has at most 1024 characters.
  DpTrcErrNoThr(file.stream, std::u16string(1100, u'x').c_str());
  EXPECT_THAT(file.written(), testing::StartsWith("*** ERROR => Dptrc fmt string truncated\n"
                                                  "*** ERROR => " +
                                                  std::string(1024, 'x') + " ["));
}

TEST_F(TraceTest, writers_differ_in_what_stands_around_the_text) {
  using Wide = void (*)(DpHandle, const VEM_UC*, ...);
  using Narrow = void (*)(DpHandle, const char*, ...);
  struct Case {
    Wide wide;
    Narrow narrow;
    bool time, thread;
    const char* prefix;
  };
  const Case cases[] = {
      {unchecked::DpTrc, unchecked::DpTrcA, true, true, ""},
      {unchecked::DpTrcNoThr, unchecked::DpTrcNoThrA, true, false, ""},
      {unchecked::DpTrcNoTime, unchecked::DpTrcNoTimeA, false, true, ""},
      {unchecked::DpTrcBare, unchecked::DpTrcBareA, false, false, ""},
      {unchecked::DpTrcErr, unchecked::DpTrcErrA, true, true, "*** ERROR => "},
      {unchecked::DpTrcErrNoThr, unchecked::DpTrcErrNoThrA, true, false, "*** ERROR => "},
      {unchecked::DpTrcWarn, unchecked::DpTrcWarnA, true, true, "*** WARNING => "},
      {unchecked::DpTrcWarnNoThr, unchecked::DpTrcWarnNoThrA, true, false, "*** WARNING => "},
      {unchecked::DpSysErr, unchecked::DpSysErrA, true, true, "*** ERROR => "},
      {unchecked::DpSysErrNoThr, unchecked::DpSysErrNoThrA, true, false, "*** ERROR => "},
  };
  now = 1'709'208'100;
  for (const Case& c : cases) {
    const std::string shown_tag = c.thread ? tag : "";
    const std::string expected = shown_tag + c.prefix + "a text";
    ++now;
    c.wide(file.stream, u"a %s", u"text");
    const std::string first = file.written();
    EXPECT_EQ(first.find("Thu Feb 29 12:01:"), c.time ? shown_tag.size() : first.npos);
    EXPECT_THAT(first, testing::HasSubstr(expected));
    c.narrow(file.stream, "a %s", "text");
    EXPECT_THAT(file.written(), testing::StartsWith(expected));
  }
}

template <class Char>
void write_list(void (*writer)(DpHandle, const Char*, va_list), DpHandle hdl, const Char* format,
                ...) {
  va_list arguments;
  va_start(arguments, format);
  writer(hdl, format, arguments);
  va_end(arguments);
}

TEST_F(TraceTest, only_narrow_writers_of_argument_lists_add_time_and_thread) {
  const struct {
    void (*wide)(DpHandle, const VEM_UC*, va_list);
    void (*narrow)(DpHandle, const char*, va_list);
    std::string text;
  } cases[] = {
      {DpTrcV, DpTrcAV, "line 7"},
      {DpTrcErrV, DpTrcErrAV, "*** ERROR => line 7 ["},
      {DpTrcWarnV, DpTrcWarnAV, "*** WARNING => line 7 ["},
  };
  for (const auto& c : cases) {
    ++now;
    write_list(c.wide, file.stream, u"line %d", 7);
    EXPECT_THAT(file.written(), testing::StartsWith(c.text));
    write_list(c.narrow, file.stream, "line %d", 7);
    EXPECT_THAT(file.written(), testing::HasSubstr(" 2024\n" + tag + c.text));
  }
}

TEST_F(TraceTest, lines_of_several_threads_stay_whole) {
  DpTrcHandle = component(u'M');
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int line = 0; line < 100; ++line) {
        TRACE(2, u"plain\n");
        TRACE_ERROR(u"error %d", __LINE__);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  const std::string text = file.written();
  const auto lines = std::count(text.begin(), text.end(), '\n');
  EXPECT_EQ(lines, 800);
  EXPECT_EQ(DpLockCount(), 0);
}

}  // namespace trace_lines_test
