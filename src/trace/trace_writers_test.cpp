#include "trace/trace_writers.h"

#include <algorithm>
#include <cerrno>
#include <string>

#include "trace/trace_test_fixture.h"

namespace trace_writers_test {

constexpr VEM_UC kTraceModule[] = u"module";

TEST_F(TraceTest, log_lines) {
  DpTrcHandle = file.stream;
  const trace::LocationBracket bracket(kTraceModule, 12);
  const std::string location = " [module       12]\n";
  DpTrcLog(u"S71x", u"first", u"second", u"many   blanks %d", 7);
  EXPECT_EQ(file.written(), tag + "***LOG S71=> first, second (many blanks 7)" + location);
  const std::u16string text(200, u'x');
  DpTrcLogText(u"S71", u"%s", text.c_str());
  EXPECT_EQ(file.written(), tag + "***LOG S71=> " + std::string(99, 'x') + location);
  const DpHandle n = component(u'N');
  CTrcSetIndent(n, 2);
  DpTrcLogHdl(n, u"S71", u"%s", text.c_str());
  EXPECT_EQ(file.written(), tag + "N      ***LOG S71=> " + std::string(200, 'x') + location);
}

std::string records;

TEST_F(TraceTest, system_log_records_reach_the_host) {
  const trace::LocationBracket bracket(u"module", 123);
  DpSysLog(nullptr, u"p1", u"p2", u"nobody listens");
  DpTrcCallHook(u"nobody listens", 1);
  DpSetHooks(
      [](const void* value, i64 detail) {
        records += *static_cast<const char*>(value) + std::to_string(detail);
      },
      [](VEM_UC kind, const void* value, const VEM_UC* record) {
        records = std::string{static_cast<char>(kind), *static_cast<const char*>(value)};
        for (int i = 0; i < 64; ++i) records += static_cast<char>(record[i]);
      },
      [](VEM_UC* target, const VEM_UC* text, u32 width) {
        const std::u16string_view field = text;
        std::fill_n(target, width, u'_');
        field.copy(target, width);
      });
  const auto text = [](int length) { return std::u16string(length, u'x'); };
  const std::string location("module  123\0", 12);
  DpSysLog("v", u"p1", u"p2", u"%s", text(38).c_str());
  EXPECT_EQ(records, "mv" + std::string(38, 'x') + "p1_____p2_____" + location);
  DpSysLog("v", u"p1", u"p2", u"%s", text(39).c_str());
  EXPECT_EQ(records, "lv" + std::string(39, 'x') + std::string(13, '_') + location);
  DpSysLog("v", u"p1", u"p2", u"%s", text(53).c_str());
  EXPECT_EQ(records, " v" + std::string(53, 'x') + std::string(11, '_'));
  DpSysLogLoc(nullptr, "v", u"%s", text(50).c_str());
  EXPECT_EQ(records, " v" + std::string(50, 'x') + "module      12");
  DpSysLogLoc(nullptr, "v", u"x");
  EXPECT_EQ(records, " vxmodule      123" + std::string(48, '\0'));
  records.clear();
  DpTrcCallHook("v", 7);
  EXPECT_EQ(records, "v7");
  DpSetHooks(nullptr, nullptr, nullptr);
}

TEST_F(TraceTest, version_block) {
  const DpHandle a = component(u'A');  // level 1, below the line's
  EXPECT_EQ(CTrcVersion(a, 640, 1, 2, 3), -1);
  EXPECT_EQ(file.written(), "");
  const DpHandle m = component(u'M');
  EXPECT_EQ(CTrcVersionBlock(m, 640, 1, 2, 3, u"00", nullptr), 0);
  EXPECT_EQ(file.written(),
            "M sysno      00\n"
            "M systemid   562 (PC with Windows NT)\n"
            "M relno      640\n"
            "M patchlevel 1\n"
            "M patchno    2\n"
            "M intno      3\n"
            "M make:      multithreaded, Unicode, 64 bit\n"
            "M pid        " +
                std::to_string(platform::process_number()) + "\nM \n");
}

TEST_F(TraceTest, errno_text_and_discarded_text) {
  errno = EACCES;
  DpTrcErrnoText(file.stream);
  errno = 9999;
  DpTrcErrnoText(file.stream);
  EXPECT_EQ(file.written(), " (13: Permission denied) (9999) - illegal errno");
  EXPECT_EQ(DpTrcDiscard(file.stream, u"%d", 12345), 5);
  EXPECT_EQ(DpTrcDiscardA(file.stream, "%s", "text"), 4);
  EXPECT_EQ(file.written(), "");
}

}  // namespace trace_writers_test
