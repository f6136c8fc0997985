#include "trace/error_record.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "platform/error_numbers.h"
#include "platform/platform.h"
#include "text/test_output.h"
#include "trace/error_record_exchange.h"

namespace error_record_test {

using Text = std::u16string;

Text field(i32 position) { return ErrGetFld(position); }

u32 record_length() {
  VEM_UC* record;
  u32 length;
  ErrGetAttr(&record, &length);
  return length;
}

// What a call writes to the trace.
template <typename Call>
std::string traced(i32 level, Call call) {
  return written_by([&](std::FILE* file) {
    DpTrcHandle = file;
    DpTraceLevel = level;
    call();
    DpTraceLevel = 0;
    DpTrcHandle = nullptr;
  });
}

TEST(ErrorRecord, HoldsWhatWasSet) {
  ErrSetLocation(u"%s on local host", u"TEST");
  EXPECT_EQ(ErrSet(u"NI", 37, u"nixx", 0, u"(12345)no service %s at %d", -3, u"(67890)host %s",
                   u"vemgw00", 3300, u"alpha"),
            ERR_OK);
  const Text expected[ERR_FIELDS] = {u"*ERR*",
                                     u"1",
                                     u"no service vemgw00 at 3300",
                                     u"-3",
                                     u"NI",
                                     u"640",
                                     u"37",
                                     u"nixx",
                                     u"",
                                     u"host alpha",
                                     field(ERR_FLD_TIME),
                                     u"",
                                     u"",
                                     u"",
                                     u"1",
                                     u"TEST on local host",
                                     u"12345",
                                     u"vemgw00;;;;3300",
                                     u"67890",
                                     u"alpha",
                                     u"*ERR*"};
  for (i32 i = 0; i < ERR_FIELDS; i++) EXPECT_EQ(field(i), expected[i]) << i;
  EXPECT_EQ(field(ERR_FLD_TIME).size(), 24u);
  EXPECT_EQ(field(21), u"");
  EXPECT_EQ(field(-1), u"*ERR*");

  EXPECT_EQ(ErrSetSys(u"NI", 0, nullptr, 5, 0, u"100%% of %s", 0, nullptr, u"connect",
                      WSAECONNREFUSED, field(ERR_FLD_COMPONENT).c_str()),
            ERR_OK);
  EXPECT_EQ(field(ERR_FLD_ERROR), u"100% of NI");
  EXPECT_EQ(field(ERR_FLD_RC) + field(ERR_FLD_VERSION) + field(ERR_FLD_MODULE), u"");
  EXPECT_EQ(field(ERR_FLD_ERRNO), u"10061");
  EXPECT_EQ(field(ERR_FLD_ERRNO_TEXT), u"WSAECONNREFUSED: Connection refused");
  EXPECT_EQ(field(ERR_FLD_COUNTER), u"2");
  EXPECT_EQ(field(ERR_FLD_ERROR_MSG_NO) + field(ERR_FLD_ERROR_VARGS), u"");

  EXPECT_TRUE(ErrHasInfo());
  EXPECT_EQ(ErrClear(), ERR_OK);
  EXPECT_FALSE(ErrHasInfo());
  EXPECT_EQ(field(ERR_FLD_ERROR), u"");
  EXPECT_EQ(ErrGetLocation(), Text(u"TEST on local host"));
}

TEST(ErrorRecord, HandsItsFieldsOutAtOnce) {
  ErrSetLocation(u"here");
  ErrSetSys(u"NI", 37, u"nixx", 5, 0, u"(12345)no %s", -3, u"(67890)at %s", u"connect",
            WSAECONNREFUSED, u"service", u"alpha");
  constexpr i32 kOrder[] = {4, 6, 7, 8, 2, 3, 9, 11, 12, 15, 10, 5, 13, 14, 16, 17, 18, 19};
  const VEM_UC* some[14];
  const VEM_UC* all[18];
  const auto get = []<std::size_t... i>(auto reader, ErrOut texts, std::index_sequence<i...>) {
    return reader(texts + i...);
  };
  ASSERT_EQ(get(ErrGet, some, std::make_index_sequence<14>()), ERR_OK);
  ASSERT_EQ(get(ErrGetAll, all, std::make_index_sequence<18>()), ERR_OK);
  for (int i = 0; i < 14; i++) EXPECT_EQ(some[i], field(kOrder[i])) << i;
  for (int i = 0; i < 18; i++) EXPECT_EQ(all[i], field(kOrder[i])) << i;

  ErrClear();
  EXPECT_EQ(get(ErrGetAll, all, std::make_index_sequence<18>()), ERR_NO_INFO);
  for (const VEM_UC* text : all) EXPECT_EQ(text, Text());
}

TEST(ErrorRecord, ColonsStayInTheTextThatTheyBelongTo) {
  ErrSet(u"C", 0, nullptr, 0, u"(00001)cannot bind to %s", -1, u"(00002)port %d", u"::", 3300);
  EXPECT_EQ(field(ERR_FLD_ERROR), u"cannot bind to ::");
  EXPECT_EQ(field(ERR_FLD_ERROR_VARGS), u"::");
  EXPECT_EQ(field(ERR_FLD_DETAIL), u"port 3300");
  EXPECT_EQ(field(ERR_FLD_DETAIL_VARGS), u"3300");

  // The detail finds its arguments behind those of every kind.
  ErrSet(u"C", 0, nullptr, 0, u"%.1f::::%*d%%%I64d %S", -1, u"%.1f %s", 1.5, 2, 7, i64{8}, "a", 2.5,
         u"b");
  EXPECT_EQ(field(ERR_FLD_ERROR), u"1.5:::: 7%8 a");
  EXPECT_EQ(field(ERR_FLD_DETAIL), u"2.5 b");

  // Behind a format that cannot be followed, nobody knows where they begin.
  ErrSet(u"C", 0, nullptr, 0, unchecked_format(u"%y"), -1, u"(00002)%s", 1, u"b");
  EXPECT_EQ(field(ERR_FLD_DETAIL), u"%s");
  EXPECT_EQ(field(ERR_FLD_DETAIL_VARGS), u"");
}

// Under a sanitizer this also shows that a thread's record ends with it.
TEST(ErrorRecord, BelongsToItsThread) {
  std::vector<std::thread> threads;
  for (i32 number = 1; number <= 4; number++) {
    threads.emplace_back([number] {
      for (i32 round = 0; round < 100; round++) ErrSet(u"C", 0, nullptr, 0, u"", number, nullptr);
      EXPECT_EQ(ErrGetFld(ERR_FLD_RC), Text(1, static_cast<VEM_UC>(u'0' + number)));
      EXPECT_EQ(field(ERR_FLD_COUNTER), u"100");
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_FALSE(ErrHasInfo());
}

TEST(ErrorRecord, TakesExactly500Units) {
  ErrSet(u"C", 0, nullptr, 0, u"", 1, nullptr);
  const Text fitting(ERR_MAX_LENGTH - record_length(), u'x');
  EXPECT_EQ(ErrSet(u"C", 0, nullptr, 0, u"%s", 1, nullptr, fitting.c_str()), ERR_OK);
  EXPECT_EQ(record_length(), ERR_MAX_LENGTH);
  EXPECT_EQ(field(ERR_FLD_ERROR), fitting);
  EXPECT_EQ(ErrReplace(ERR_FLD_COMPONENT, u"CC"), ERR_TOO_LARGE);
  EXPECT_EQ(field(ERR_FLD_COMPONENT), u"C");

  const std::string trace = traced(1, [&] {
    EXPECT_EQ(ErrSet(u"C", 0, nullptr, 0, u"%sy", 1, nullptr, fitting.c_str()), ERR_TOO_LARGE);
  });
  EXPECT_NE(trace.find("ErrISetSys: error info too large"), trace.npos);
  EXPECT_NE(trace.find("COMPONENT   C\n"), trace.npos);
  EXPECT_FALSE(ErrHasInfo());

  const Text huge(100'000, u'x');
  EXPECT_EQ(ErrSet(u"C", 0, nullptr, 0, u"%s", 1, u"%s", huge.c_str(), u"detail"), ERR_TOO_LARGE);
  EXPECT_FALSE(ErrHasInfo());
}

TEST(ErrorRecord, ReplacesFields) {
  EXPECT_EQ(ErrReplace(ERR_FLD_ERROR, u"none"), ERR_NO_INFO);
  ErrSet(u"C", 1, u"m", 2, u"(00001)%s", 3, u"detail", u"old");
  for (const i32 position : {-1, 0, 1, 10, 20, 21}) {
    EXPECT_EQ(ErrReplace(position, u"x"), ERR_BAD_POSITION) << position;
  }

  EXPECT_EQ(ErrReplace(ERR_FLD_DETAIL, u"(00002)%d of %s", 5, u"ten"), ERR_OK);
  EXPECT_EQ(field(ERR_FLD_DETAIL), u"5 of ten");
  EXPECT_EQ(field(ERR_FLD_DETAIL_MSG_NO), u"00002");
  EXPECT_EQ(field(ERR_FLD_DETAIL_VARGS), u"5;;;;ten");
  EXPECT_EQ(ErrReplace(ERR_FLD_ERROR, u"plain %s", u"text"), ERR_OK);
  EXPECT_EQ(field(ERR_FLD_ERROR), u"plain text");
  EXPECT_EQ(field(ERR_FLD_ERROR_MSG_NO) + field(ERR_FLD_ERROR_VARGS), u"");

  EXPECT_EQ(ErrReplace(ERR_FLD_RC, 0), ERR_OK);
  EXPECT_EQ(field(ERR_FLD_RC), u"");
  EXPECT_EQ(ErrReplace(ERR_FLD_ERRNO, 12), ERR_OK);
  EXPECT_EQ(field(ERR_FLD_ERRNO), u"12");
  EXPECT_NE(field(ERR_FLD_ERRNO_TEXT), u"");
  EXPECT_EQ(ErrReplace(ERR_FLD_ERRNO, 0), ERR_OK);
  EXPECT_EQ(field(ERR_FLD_ERRNO), u"0");
  EXPECT_EQ(field(ERR_FLD_ERRNO_TEXT), u"");
  EXPECT_EQ(ErrReplace(ERR_FLD_LOCATION, u"at %s", field(ERR_FLD_ERROR).c_str()), ERR_OK);
  EXPECT_EQ(field(ERR_FLD_LOCATION), u"at plain text");
  EXPECT_EQ(ErrReplace(ERR_FLD_MODULE, u"100%s"), ERR_OK);  // a text, not a format
  EXPECT_EQ(field(ERR_FLD_MODULE), u"100%s");
  EXPECT_EQ(field(ERR_FLD_END), u"*ERR*");
}

TEST(ErrorRecord, PrintsFoldedLines) {
  EXPECT_EQ(ErrGetInfoTxt(), Text());
  platform::services.wall_clock_ns = [] { return i64{951'782'400} * 1'000'000'000; };
  platform::set_environment("TZ", "UTC");
  const Text solid(130, u'x');
  const Text words = Text(50, u'a') + u" " + Text(20, u'b');
  ErrSet(u"C", 7, nullptr, 0, u"%s", -1, u"%s", solid.c_str(), words.c_str());
  EXPECT_EQ(ErrGetInfoTxt(), u"\nERROR       " + Text(62, u'x') +      //
                                 u"\n            " + Text(62, u'x') +  //
                                 u"\n            xxxxxx\n"
                                 u"\nTIME        Tue Feb 29 00:00:00 2000"
                                 u"\nRELEASE     640"
                                 u"\nCOMPONENT   C"
                                 u"\nVERSION     7"
                                 u"\nRC          -1"
                                 u"\nDETAIL      " +
                                 Text(50, u'a') + u"\n            " + Text(20, u'b') +
                                 u"\nCOUNTER     1\n");

  const std::string trace = traced(1, [] { EXPECT_EQ(ErrTrace(DpTrcHandle), ERR_OK); });
  EXPECT_NE(trace.find("*  COMPONENT   C\n"), trace.npos) << trace;
  EXPECT_NE(trace.find("*              bbbb"), trace.npos) << trace;
  EXPECT_EQ(traced(0, [] { EXPECT_EQ(ErrTrace(DpTrcHandle), ERR_OK); }), "");
  ErrClear();
  traced(1, [] { EXPECT_EQ(ErrTrace(DpTrcHandle), ERR_NO_INFO); });
}

TEST(ErrorRecord, WritesLogLinesOfSystemErrors) {
  const std::string trace = traced(1, [] {
    ErrSetSys(u"NI", 1, u"krn/ni/nixxi", 77, 1, u"failed", -1, u"NiConnect", u"connect",
              WSAECONNREFUSED);
  });
  EXPECT_NE(trace.find("***LOG Q0I=> NiConnect: connect (10061: WSAECONNREFUSED: Connection "
                       "refused) [krn/ni/nixxi 77]\n"),
            trace.npos)
      << trace;
}

TEST(ErrorRecord, CopiesShortTexts) {
  VEM_UC buffer[8];
  EXPECT_EQ(ErrGetErrnoTxt(WSAECONNREFUSED, buffer, 0), nullptr);
  EXPECT_EQ(ErrGetErrnoTxt(WSAECONNREFUSED, buffer, 8), Text(u"WSAECON"));
  ErrGetRelease(buffer, 3);
  EXPECT_EQ(buffer, Text(u"64"));

  std::vector<u8> bytes(4);
  ErrPutU32BE(bytes.data(), 0x010203F4);
  EXPECT_EQ(bytes, (std::vector<u8>{1, 2, 3, 0xF4}));
}

}  // namespace error_record_test
