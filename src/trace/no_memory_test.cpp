// The main roads of this room while memory runs out.

#include <string_view>

#include "platform/failing_allocations.h"
#include "text/character_classes.h"
#include "trace/call_stack_dump.h"
#include "trace/error_record.h"
#include "trace/error_record_exchange.h"
#include "trace/hex_dump.h"
#include "trace/output_watch.h"
#include "trace/trace_test_fixture.h"
#include "trace/trace_writers.h"

namespace no_memory_test {

using namespace std::literals;

constexpr VEM_UC kTraceModule[] = u"module";
constexpr i64 kWrong = 1;

class TraceWithoutMemory : public TraceTest {
 protected:
  TraceWithoutMemory() {
    initIcuInSharedLib();  // the process ends when that fails, for whatever reason
    DpTrcHandle = file.stream;
  }
};

TEST_F(TraceWithoutMemory, an_error_record_is_whole_or_stays_as_it_was) {
  const auto road = []() -> i64 {
    ErrClear();
    int rc = ErrSetLocation(u"somewhere in %s", u"a test");
    if (rc != ERR_OK) return rc;
    rc = ErrSetSys(u"C", 1, u"module", 2, 1, u"(00001)no way to %S", -1, u"(00002)port %08d",
                   u"connect", 2, "a partner far away", 3300);
    if (rc != ERR_OK) return ErrHasInfo() ? kWrong : rc;
    EXPECT_TRUE(ErrGetFld(ERR_FLD_ERROR) == u"no way to a partner far away"sv);
    EXPECT_TRUE(ErrGetFld(ERR_FLD_DETAIL_VARGS) == u"00003300"sv);

    rc = ErrReplace(ERR_FLD_ERROR, u"(00003)%s is gone", u"the partner");
    EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR) == u"the partner is gone"sv, rc == ERR_OK);
    EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR_VARGS) == u"the partner"sv, rc == ERR_OK);
    if (rc != ERR_OK) return rc;

    u8 bytes[ERR_MAX_LENGTH];
    u32 length = 0;
    EXPECT_EQ(ErrCpIntToNet(bytes, &length, sizeof bytes), ERR_OK);
    EXPECT_EQ(ErrCpNetToInt(bytes, length), ERR_OK);
    VEM_UC message[8];
    EXPECT_FALSE(ErrGetTxt(u"00003", u'E', message, 8));
    ErrGetInfoTxtLang(u'E');
    return ErrTrace(DpTrcHandle);
  };
  EXPECT_TRUE(survives_failing_allocations(road, ERR_OK, {ERR_NO_MEMORY}));
}

TEST_F(TraceWithoutMemory, lines_are_written_or_left_out) {
  for (const VEM_UC letter : u"BCDEFGHIJKLM"sv) component(letter);
  DpSetHooks(
      nullptr, [](VEM_UC, const void*, const VEM_UC*) {}, nullptr);
  const auto road = []() -> i64 {
    const int rc = DpTrcAddPattern(u"a line with", nullptr);
    TRACE(2, u"a line with %S\n", "a text of the other width");
    DpTrcA(DpTrcHandle, "a line with %S\n", u"a text of the other width");
    errno = ENOENT;
    TRACE_SYSTEM_ERROR(u"a call failed");
    DpTrcHex(DpTrcHandle, u"bytes", "0123456789abcdefgh", 18, DP_HEX_PLAIN);
    DpSysLogLoc(nullptr, nullptr, u"a record for the host");
    const VEM_UC* old = nullptr;
    EXPECT_EQ(CTrcSetComps(u"bcdefghijk", 3, -1, &old, nullptr), 0);
    DpTrcClearPatterns();
    EXPECT_EQ(DpLockCount(), 0);
    return rc;
  };
  EXPECT_TRUE(survives_failing_allocations(road, 0, {-1}));
}

TEST_F(TraceWithoutMemory, a_dump_writes_what_it_has) {
  StkDbgAddThread(platform::thread_number(), nullptr);
  const StkDbgException exception{0xC0000094};
  {
    const FailingAllocation no_memory(1, FailingAllocation::kAndAllLater);
    StkDbgRunFilter([] { DpTrcCStack(DpTrcHandle); }, &exception);
  }
  const std::string text = file.written();
  EXPECT_THAT(text, testing::HasSubstr("Exception : c0000094"));
  EXPECT_THAT(text, testing::HasSubstr("Error: Exception has been raised in a Exception handling"));
}

}  // namespace no_memory_test
