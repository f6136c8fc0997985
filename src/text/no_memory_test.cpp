// The main roads of this room while memory runs out.

#include <unistd.h>

#include <cerrno>
#include <string_view>

#include "platform/error_numbers.h"
#include "platform/failing_allocations.h"
#include "platform/platform.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "text/formatter_library.h"
#include "text/unicode_messages.h"
#include "text/unicode_startup.h"
#include "text/utf8_streams.h"

namespace no_memory_test {

using namespace std::literals;

constexpr i64 kWrong = -1;

class TextWithoutMemory : public testing::Test {
 protected:
  TextWithoutMemory() {
    nlsui_loadLibu16();  // the process ends when that fails, for whatever reason
    nlsui_setTraceLevels([](const char*, std::size_t) { return 0; }, U16AUX_HIGH);
  }
};

TEST_F(TextWithoutMemory, FormattingAndScanningFail) {
  const auto road = []() -> i64 {
    VEM_UC text[40];
    errno = 0;
    if (swprintfU16(text, 40, u"%S", "3.14159265358979323846264") < 0) return errno;
    double value = 0;
    if (sscanfU16(text, u"%lf", &value) < 0) return errno;
    char bytes[40];
    if (snprintfTerm(bytes, 40, "%S", text) < 0) return errno;
    if (swprintfU16(text, 40, unchecked_format(u"%y is reported")) >= 0) return kWrong;
    return value > 3.14 && bytes == "3.14159265358979323846264"sv ? 0 : kWrong;
  };
  EXPECT_TRUE(survives_failing_allocations(road, 0, {ENOMEM}));
}

TEST_F(TextWithoutMemory, FilesDoNotOpen) {
  const auto road = []() -> i64 {
    constexpr VEM_UC kPath[] = u"\\dev\\.\\.\\.\\.\\.\\null";
    std::FILE* stream = fopenU(kPath, u"w");
    if (stream == nullptr) return errno;
    fputsU16(u"a line\n", stream);
    std::fclose(stream);
    const int descriptor = openU(kPath, platform::OPEN_WRITE);
    if (descriptor < 0) return errno;
    close(descriptor);
    return 0;
  };
  EXPECT_TRUE(survives_failing_allocations(road, 0, {ENOMEM}));
}

TEST_F(TextWithoutMemory, ReportsNeedNone) {
  std::FILE* stream = std::tmpfile();
  std::fputs("read before the bad byte \xFF", stream);
  std::rewind(stream);
  VEM_UC text[40];
  int point, negative;
  char path[MAX_PATH_LN];

  const FailingAllocation no_memory(1, FailingAllocation::kAndAllLater);
  EXPECT_EQ(fgetsU16(text, 40, stream), nullptr);
  EXPECT_EQ(nlsui_Utf8ToU16Chk(text, "before the bad byte \xFF", 40, "f", 1, "g", "a", "n"), -1);
  EXPECT_EQ(nlsui_Utf8ToU16Chk(text, "too long", 4, "f", 1, "g", "a", "n"), 4);
  u16aux_outOfMemory("a function", "f", 1);
  EXPECT_EQ(errno, ENOMEM);
  EXPECT_NE(*strerrorU(ENOENT), 0);
  EXPECT_TRUE(excvtU(0.5, 20, &point, &negative) == u"50000000000000000000"sv);
  write_startup_trace(STARTUP_LOW, "module", 1, "a line of the start-up trace");
  nlsui_joinPath("a rather long folder", "name", path);
  EXPECT_STREQ(path, "a rather long folder\\name");
  std::fclose(stream);
}

}  // namespace no_memory_test
