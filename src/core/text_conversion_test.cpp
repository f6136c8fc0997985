#include "core/text_conversion.h"

#include <fstream>
#include <optional>
#include <sstream>
#include <thread>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "core/test_containers.h"
#include "core/thread_block.h"
#include "platform/failing_allocations.h"
#include "platform/test_folder.h"
#include "tables/raised_error.h"
#include "trace/trace_test_fixture.h"

namespace text_conversion_test {

using testing::HasSubstr;
using testing::Not;

struct Converted {
  ConversionCode code;
  i32 consumed;
  Bytes bytes;
  bool operator==(const Converted&) const = default;
};

Converted convert(const Bytes& in, const VEM_UC* from, const VEM_UC* to, i32 room = 100,
                  std::optional<u32> substitute = {}, u32 dump_allowed = kDumpAllowed) {
  Converted result = {CNVSTR_OK, static_cast<i32>(in.size()), Bytes(std::max(room, 0))};
  result.code =
      ox_cnvstrFull(in.data(), &result.consumed, from, result.bytes.data(), &room, to,
                    substitute.has_value(), substitute.value_or(0), dump_allowed, nullptr);
  result.bytes.resize(result.code <= CNVSTR_BROKEN ? room : 0);
  return result;
}

class TextConversion : public TraceTest {
 protected:
  TextConversion() {
    ox_cnvrscp_init();
    DpTrcSetFile(file.stream);
    DpTrcSetLevel(1);
  }

  std::string cache() {
    file.written();
    ox_cnvrscp_dump_cache(u"test", zop_get_globals());
    return file.written();
  }
};

TEST(TextConversionBeforeTheStart, IsARuntimeError) {
  EXPECT_EQ(error_of([] { convert({'a'}, u"1100", u"4103"); }).id, u"RUNT_ILLEGAL_SWITCH");
}

TEST_F(TextConversion, TellsHowFarItGot) {
  const Bytes text = bytes_of(u"ä中b");
  EXPECT_EQ(convert({0xE4, '\n'}, u"1100", u"4103"), (Converted{CNVSTR_OK, 2, bytes_of(u"ä\n")}));
  EXPECT_EQ(convert(text, u"4103", u"1100"), (Converted{CNVSTR_NOTCONV, 2, {0xE4}}));
  EXPECT_EQ(convert(text, u"4103", u"1100", 9, u'?'), (Converted{CNVSTR_OK, 6, {0xE4, '?', 'b'}}));
  EXPECT_EQ(convert(text, u"4103", u"4110", 4), (Converted{CNVSTR_OVERFLOW, 2, {0xC3, 0xA4}}));
  EXPECT_EQ(convert({'a', 0xE4, 0xB8}, u"4110", u"4103"),
            (Converted{CNVSTR_BROKEN, 1, bytes_of(u"a")}));
  EXPECT_EQ(convert({}, u"1100", u"9999", 0), (Converted{CNVSTR_OK, 0, {}}));
}

TEST_F(TextConversion, RefusesWhatCannotBeAndKeepsNoConverterForIt) {
  const struct {
    const VEM_UC *from, *to;
    i32 room;
    std::optional<u32> substitute;
    ConversionCode code;
    const char* line;
  } cases[] = {
      {u"1100", u"4103", -1, {}, CNVSTR_CALLERROR, "(*in_len >= 0) && (*out_len >= 0)"},
      {u"1100", u"4103", 0, {}, CNVSTR_CALLERROR, "(*in_len == 0) || (*out_len > 0)"},
      {nullptr, u"4103", 9, {}, CNVSTR_CALLERROR, "Assert failed: from_page"},
      {u"1100", nullptr, 9, {}, CNVSTR_CALLERROR, "Assert failed: to_page"},
      {u"11x0", u"4103", 9, {}, CNVSTR_CALLERROR, "isdigitU(from_page[0])"},
      {u"1100", u"*", 9, {}, CNVSTR_CALLERROR, "isdigitU(to_page[0])"},
      {u"1100", u"4103", 9, 0xFFFE, CNVSTR_CALLERROR, "SubstChar illegal: U+FFFE 1100 4103."},
      {u"1100", u"9999", 9, {}, CNVSTR_ABORT, "op=Activate slot=0"},
      {u"4103", u"1100", 9, u'中', CNVSTR_BAD_SUBSTITUTE, "Subst.char U+4E2D not convertible"},
  };
  DpTrcSetLevel(2);
  for (const auto& [from, to, room, substitute, code, line] : cases) {
    EXPECT_EQ(convert({'a', 0}, from, to, room, substitute).code, code) << line;
    EXPECT_THAT(file.written(), HasSubstr(line));
    EXPECT_THAT(cache(), Not(HasSubstr("  0. ")));
  }
}

TEST_F(TextConversion, ConvertsInPlaceWhateverTheLength) {
  for (const i32 length : {3, 2048, 5000}) {
    Bytes buffer(2 * length, 'x');
    i32 consumed = length, produced = 2 * length;
    EXPECT_EQ(ox_cnvstrFull(buffer.data(), &consumed, u"1100", buffer.data(), &produced, u"4103", 0,
                            0, kDumpAllowed, nullptr),
              CNVSTR_OK);
    EXPECT_EQ(buffer, bytes_of(std::u16string(length, u'x')));
  }
}

TEST_F(TextConversion, KeepsTwelveConvertersAndGivesThemUpInTurn) {
  const auto with = [](u32 substitute) {
    EXPECT_EQ(convert(bytes_of(u"中"), u"4103", u"1100", 9, substitute).bytes,
              Bytes(1, substitute));
  };
  for (int twice = 0; twice < 2; ++twice) convert({'a'}, u"1100", u"4103");
  for (u32 substitute = 'A'; substitute <= 'K'; ++substitute) with(substitute);
  EXPECT_THAT(cache(), HasSubstr("  0. 1100 4103. stop.\n"));
  EXPECT_THAT(cache(), HasSubstr(" 11. 4103 1100. substitute U+004B.\n"));
  for (const u32 substitute : {'L', 'C', 'M'}) with(substitute);
  EXPECT_THAT(cache(), HasSubstr("RoundRobin=2."));
  EXPECT_THAT(cache(), HasSubstr("  1. 4103 1100. substitute U+004D.\n"));
  with('A');
}

TEST_F(TextConversion, AFailedTextLeavesNoShiftStateToTheNext) {
  const Bytes text = bytes_of(u"a日b");
  const Converted whole = convert(text, u"4103", u"8200");
  ASSERT_EQ(whole.code, CNVSTR_OK);
  EXPECT_EQ(convert(bytes_of(u"日ก"), u"4103", u"8200").code, CNVSTR_NOTCONV);
  EXPECT_EQ(convert(text, u"4103", u"8200"), whole);
}

TEST_F(TextConversion, ASecretStandsInNoReport) {
  convert({'a'}, u"1100", u"4103");
  ASSERT_EQ(rscpso_set_option(kOptionTraceConversions, 1, kTolerateAll), 0u);
  const auto report = [this](u32 dump_allowed) {
    EXPECT_EQ(convert(bytes_of(u"pw中"), u"4103", u"1100", 9, {}, dump_allowed).code,
              CNVSTR_NOTCONV);
    std::string text = file.written();
    const rscpErrEntry_t* const error = newest_error(rscpges_get_error_stack());
    for (const auto* field : {&error->parameter1, &error->parameter2}) {
      text.append(std::begin(*field), std::end(*field));
    }
    return text;
  };
  const std::string open = report(kDumpAllowed);
  EXPECT_THAT(open, HasSubstr("rscpConvert CNVSTR_NOTCONV 4103 to 1100\nat 0x4 in buffer"));
  EXPECT_THAT(open, HasSubstr("0000 70007700 2d4e\n"));
  const std::string secret = report(kSecretText);
  EXPECT_THAT(secret, HasSubstr("Dump suppressed: by caller"));
  EXPECT_THAT(secret, Not(testing::ContainsRegex("70007700|2[dD]4[eE]|4[eE]2[dD]")));
  EXPECT_FALSE(rscptd_thread_data()->hide_data);
}

TEST_F(TextConversion, DumpsHaveALimit) {
  const Bytes bytes(2000, 0xAB);
  ox_cnvrscp_dump_data(bytes.data(), 2000, kDumpAllowed, 1030);
  EXPECT_EQ(file.written(), tag + "Dump suppressed: data(2000) larger than limit(1030).\n");
  ox_cnvrscp_dump_data(bytes.data(), 29, kDumpAllowed, 1030);
  EXPECT_THAT(file.written(), testing::EndsWith(" abababab\n" + tag + "001c ab\n"));
}

TEST_F(TextConversion, ThreadsConvertAtOnce) {
  std::jthread threads[4];
  for (auto& thread : threads) {
    thread = std::jthread([] {
      for (u32 substitute = 'A'; substitute <= 'Z'; ++substitute) {
        EXPECT_EQ(convert(bytes_of(u"中"), u"4103", u"1100", 9, substitute).bytes,
                  Bytes(1, substitute));
      }
    });
  }
}

TEST_F(TextConversion, AMissingPageIsToldOnceInTheErrorFileAndUsedWhenItIsThere) {
  const TestFolder folder;
  std::filesystem::current_path(folder.path);
  platform::set_environment("ZOP_TRACE_DIR", folder.path.c_str());
  testing::internal::CaptureStderr();
  for (int twice = 0; twice < 2; ++twice) {
    EXPECT_EQ(convert({'a'}, u"1102", u"4103").code, CNVSTR_ABORT);
    EXPECT_EQ(convert({'a', 0}, u"4103", u"1102").code, CNVSTR_ABORT);
    convert({'a'}, u"4000", u"4103", 9, 'A' + twice);
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  std::ostringstream told;
  told << std::ifstream(folder.path / "dev_zop.trc").rdbuf();
  const std::string text = told.str();
  EXPECT_THAT(text, HasSubstr(" Syslog: S1102.CPA\n"));
  EXPECT_EQ(text.find("1102", text.find("S1102.CPA") + 9), text.npos) << text;
  std::ofstream("S1102.CPA") << "TCP02\n00097 C1\n";
  EXPECT_EQ(convert({0xC1, 0}, u"1102", u"4103", 9, '?').bytes, bytes_of(u"a?"));
}

TEST_F(TextConversion, SurvivesFailingAllocations) {
  convert({'a'}, u"1100", u"0100");
  zop_globals_destroy(nullptr);
  EXPECT_TRUE(survives_failing_allocations(
      [] {
        static u8 text[5000];
        std::ranges::fill(text, 'a');
        i32 length = 5000, room = 5000;
        const ConversionCode code = ox_cnvstrFull(text, &length, u"1100", text, &room, u"0100", 0,
                                                  0, kDumpAllowed, nullptr);
        zop_globals_destroy(nullptr);
        return code;
      },
      CNVSTR_OK, {CNVSTR_ABORT}));
}

}  // namespace text_conversion_test
