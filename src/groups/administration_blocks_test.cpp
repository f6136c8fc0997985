// Records, blocks, their execution, and the named values.
#include "groups/administration_blocks.h"

#include <cstring>

#include "groups/administration_executor.h"
#include "groups/named_value_store.h"
#include "text/ascii_and_ebcdic.h"
#include "text/record_texts.h"
#include "trace/trace_test_fixture.h"

namespace administration_blocks_test {

using named_value::Body;
using testing::ElementsAre, testing::HasSubstr;
using namespace std::string_literals;

AdRec record(u8 opcode, TextView body = u"") {
  AdRec rec = {.opcode = opcode};
  set_padded(rec.body, body);
  return rec;
}

std::string padded(std::string text, std::size_t width = 100) {
  text.resize(width, ' ');
  return text;
}

std::string on_wire(const AdRec& rec) {
  AdWireRec wire;
  AdCvtRecToExt(&rec, &wire);
  return {std::begin(wire.body), std::end(wire.body)};
}

AdRec in_memory(u8 opcode, const std::string& body) {
  AdWireRec wire = {.opcode = opcode};
  std::ranges::copy(padded(body), wire.body);
  AdRec rec;
  AdCvtRecToInt(&wire, &rec);
  return rec;
}

struct Block {
  u8* data = nullptr;
  i32 length = 0;
  std::string text() const { return {data, data + length}; }
};

Block block_of(std::initializer_list<AdRec> records) {
  Block block;
  AdWriteRec(nullptr, AD_FIRST, &block.data, &block.length);
  for (const AdRec& rec : records)
    EXPECT_EQ(AdWriteRec(&rec, AD_MORE, &block.data, &block.length), 0);
  return block;
}

std::vector<AdRec> records_of(Block block) {
  std::vector<AdRec> records;
  const AdRec* rec;
  for (u8 state = AD_FIRST;
       state != AD_LAST && !AdReadRec(block.data, block.length, &state, &rec);) {
    if (rec != nullptr) records.push_back(*rec);
  }
  return records;
}

std::vector<AdRec> executed(Block block) {
  Block answer;
  EXPECT_EQ(AdExecBlk(block.data, block.length, &answer.data, &answer.length), 0);
  return records_of(answer);
}

// ---- Records -----------------------------------------------------------------------------------
TEST(AdministrationRecords, EachLayoutEndsWhereItShould) {
  const std::pair<u8, std::size_t> cases[] = {
      {0, 34},  {1, 100}, {2, 86},   {3, 59},   {4, 89},  {5, 18},  {6, 68},  {7, 27},
      {8, 42},  {9, 32},  {13, 37},  {14, 100}, {25, 0},  {31, 6},  {41, 90}, {43, 71},
      {46, 98}, {48, 15}, {53, 100}, {60, 100}, {61, 12}, {62, 12}, {63, 11}, {200, 0}};
  for (const auto& [opcode, bytes] : cases) {
    EXPECT_EQ(on_wire(in_memory(opcode, std::string(100, 'x'))), padded(std::string(bytes, 'x')))
        << int{opcode};
  }
}

TEST(AdministrationRecords, EachTextFieldIsConvertedByItselfAndRawBytesNotAtAll) {
  EXPECT_EQ(on_wire(record(AD_DISPLACE, u"abüüxy")), padded("ab \xC3\xBCx"));
  EXPECT_EQ(text_within(in_memory(AD_PROFILE, "a\xFF").body, 3), u"a\uFFFD ");
  const AdRec mixed = in_memory(AD_AZOP_NOREQ, padded("", 66) + "\xFF\1\2\3z");
  EXPECT_EQ(std::memcmp(mixed.body + 66, "\xFF\1\2\3", 4), 0);
  EXPECT_EQ(mixed.body[70], u'z');
}

const std::string kGroupValue = "\x16\x14\0\x28"s + padded("PUBLIC", 20) +
                                "LG_EYECAT\2\x0A\x81\2\3\0\0\0\0\x0C\x8F"
                                "640 \1\xFA\1\x2C\0\x64\0\0\0\0\0\0\0\0\0\0"s;

TEST(AdministrationRecords, AGroupsValueCrossesFieldByField) {
  const AdRec rec = in_memory(AD_KWB_STRG, kGroupValue);
  const auto* const bytes = reinterpret_cast<const char*>(rec.body);
  EXPECT_EQ(std::string(bytes + 62, 11), "\2\x0A\x81\2\3\0\0\0\0\x0C\x8F"s);
  EXPECT_EQ(text_within(rec.body + 37, 4), u"640 ");
  EXPECT_EQ(std::string(bytes + 82, 6), "\1\xFA\1\x2C\0\x64"s);
  EXPECT_EQ(on_wire(rec), padded(kGroupValue));
}

TEST(AdministrationRecords, OpcodesAndCodesHaveNamesOrNumbers) {
  VEM_UC buffer[kAdErrorTextUnits];
  EXPECT_EQ(TextView(AdOpcodeText(21)), u"AD_KWB_STRG");
  EXPECT_EQ(TextView(AdOpcodeText(53)), u"AD_OPCODE_53");
  EXPECT_EQ(TextView(AdErrorText(-3, buffer)), u"ADEHEAD_DESTROYED");
  EXPECT_EQ(TextView(AdErrorText(-7, buffer)), u"-7");
  EXPECT_EQ(TextView(AdStrgErrorText(4, buffer)), u"4");
}

struct AdministrationTrace : TraceTest {
  AdministrationTrace() { DpTrcSetFile(file.stream); }
  ~AdministrationTrace() override { DpTrcSetFile(nullptr); }
};

TEST_F(AdministrationTrace, ItsParameterBringsConversionsDownToLevel1) {
  DpTraceLevel = 1;
  on_wire(record(AD_PROFILE));
  EXPECT_EQ(file.written(), "");
  platform::set_environment("ad_TRACE", "1");
  AdReadTraceParam();
  on_wire(record(AD_PROFILE));
  EXPECT_THAT(file.written(), HasSubstr("AdCvtRecToExt: opcode 1 (AD_PROFILE), ser 0, ex 0"));
  DpTraceLevel = 3;
  in_memory(AD_KWB_STRG, kGroupValue);
  EXPECT_THAT(file.written(), HasSubstr("EC LG_EYECAT, VE 2, AD 10.129.2.3, SRV 3215, RL 640 \n"));
}

TEST_F(AdministrationTrace, ABlockShowsSixRecordsBelowLevel3) {
  const AdRec rec = record(AD_ECHO);
  const Block block = block_of({rec, rec, rec, rec, rec, rec, rec});
  DpTraceLevel = 2;
  AdDumpBlk(block.data);
  const std::string text = file.written();
  EXPECT_THAT(text,
              HasSubstr("eyec AD-EYECATCH   vers 1   type AD_REQUEST   rec_size 104   rec_no 7\n"));
  EXPECT_THAT(text, testing::EndsWith(" 5 14  0  0  0  |  \n"));
  DpTraceLevel = 3;
  AdDumpBlk(block.data);
  EXPECT_THAT(file.written(), testing::EndsWith(" 6 14  0  0  0  |  \n"));
}

TEST(AdministrationRecords, AProgramMayEnterItsOwnConverters) {
  EXPECT_EQ(on_wire(record(AD_EM, u"ab")), padded(""));
  AdRegisterCvtFunctions(AD_EM, AdCvtNoneToExt, nullptr);
  EXPECT_EQ(on_wire(record(AD_EM, u"ab")).substr(0, 4), "a\0b\0"s);
  EXPECT_EQ(AdCallCvtToInt(AD_EM, nullptr, nullptr), -1);
}

// ---- Blocks ------------------------------------------------------------------------------------
TEST(AdministrationBlocks, NumberFields) {
  const std::pair<i32, std::string> written[] = {{-5, " -5"},   {0, "  0"},    {999, "999"},
                                                 {1000, "*00"}, {-100, "*00"}, {INT32_MIN, "*48"}};
  for (const auto& [value, expected] : written) {
    char field[3];
    EXPECT_EQ(AdIntToStr(value, field, 3), expected[0] == '*' ? -1 : 0);
    EXPECT_EQ(std::string(field, 3), expected);
  }
  const std::pair<std::string, i32> read[] = {
      {"   ", -1}, {" -12", -12}, {"12x3", 12}, {" -", -1}, {"04294967297", INT32_MAX}};
  for (const auto& [field, value] : read) EXPECT_EQ(AdStrToInt(field.data(), field.size()), value);
}

TEST(AdministrationBlocks, AllButNamedValuesFollowASelfIdentification) {
  Block block;
  AdRec rec = record(AD_PROFILE, u"abc");
  ASSERT_EQ(AdWriteRec(&rec, AD_FIRST, &block.data, &block.length), 0);
  const std::string sender =
      padded("", 19) + std::string(16, 0) + padded("", 8) + std::string(33, 0);
  EXPECT_EQ(block.text(), "AD-EYECATCH\0\1\1        104          2\x3C\0\0\0"s + padded(sender) +
                              "\1\0\0\0"s + padded("abc"));
  ASSERT_EQ(records_of(block).size(), 1u);
  EXPECT_EQ(records_of(block)[0].opcode, AD_PROFILE);
  EXPECT_EQ(records_of(block_of({record(AD_SELFIDENT)})).size(), 0u);

  rec.opcode = AD_KWB_STRG;
  AdtlStrgBldRqReadText(rec.body, u"PUBLIC              ");
  ASSERT_EQ(AdWriteRec(&rec, AD_FIRST, &block.data, &block.length), 0);
  EXPECT_EQ(block.text().substr(35),
            "1\x15\0\0\0\x16\x14\0\x28"s + padded("PUBLIC", 20) + std::string(76, 0));
}

TEST(AdministrationBlocks, HoldNoMoreThan295Records) {
  Block block;
  const AdRec rec = record(AD_PROFILE);
  EXPECT_EQ(AdWriteRec(&rec, AD_MORE, &block.data, &block.length), ADEBLKTOOLARGE);
  for (u8 mode = AD_FIRST; AdWriteRec(&rec, mode, &block.data, &block.length) == 0;) mode = AD_MORE;
  EXPECT_EQ(block.length, 36 + 295 * 104);
  EXPECT_EQ(records_of(block).size(), 294u);
  EXPECT_EQ(AdtlStrgWriteRec(&rec, &block.data, &block.length), AD_STRG_ERROR);
}

TEST(AdministrationBlocks, ThatLieAreRefused) {
  const std::string sound = block_of({record(AD_ECHO)}).text();
  const auto with = [&](std::size_t at, const std::string& part) {
    return std::string(sound).replace(at, part.size(), part);
  };
  for (const std::string& text :
       {with(11, " "), with(12, "\2"), with(22, "103"), with(35, "2"), with(35, " "),
        with(25, "  536870913"), with(25, " 4294967297"), sound + " ", sound.substr(0, 35), ""s}) {
    std::vector<u8> block(text.begin(), text.end());
    Block answer;
    u8 state = AD_FIRST;
    const AdRec* rec;
    EXPECT_EQ(AdReadRec(block.data(), block.size(), &state, &rec), ADEHEAD_DESTROYED) << text;
    EXPECT_EQ(AdExecBlk(block.data(), block.size(), &answer.data, &answer.length),
              ADEHEAD_DESTROYED);
  }
}

// ---- Execution ---------------------------------------------------------------------------------
TEST(AdministrationExecutor, AnswersEachRequestByItsFunction) {
  static int calls = 0;
  static std::vector<i32> observed;
  AdDefOpcode(AD_QUEUE, [](const VEM_UC*, VEM_UC*, u8* state) {
    *state = ++calls < 3 ? AD_MORE : AD_LAST;
    return 0x100 + calls;
  });
  AdRegisterExtStat([](i32 opcode) { observed.push_back(opcode); }, AD_BEFORE_EXECUTION);
  AdRegisterExtStat([](i32 opcode) { observed.push_back(-opcode); }, AD_AFTER_EXECUTION);
  AdActivateStat();
  AdRec done = record(AD_ECHO);
  done.executed = 1;

  const auto answers =
      executed(block_of({record(AD_ECHO, u"hello"), done, record(100), record(AD_QUEUE),
                         record(AD_PROFILE), record(AD_SELFIDENT)}));
  std::vector<std::array<int, 4>> heads;
  for (const AdRec& rec : answers)
    heads.push_back({rec.opcode, rec.serial, rec.executed, rec.error});
  EXPECT_EQ(
      heads,
      (decltype(heads){
          {14, 0, 1, 0}, {3, 0, 1, 1}, {3, 1, 1, 2}, {3, 2, 1, 3}, {1, 0, 1, 1}, {60, 0, 1, 0}}));
  EXPECT_EQ(text_within(answers.at(0).body, 6), u"hello ");
  EXPECT_THAT(observed, ElementsAre(14, -14, 3, -3, 1, -1, 60, -60));

  AdCounters counters;
  EXPECT_EQ(AdAccessOpcode(AD_QUEUE, AD_GET_COUNTERS, &counters), 0);
  EXPECT_EQ(counters.executions, 1u);
  EXPECT_EQ(AdAccessOpcode(AD_QUEUE, 3, &counters), ADEINVAL);
  EXPECT_EQ(AdDefOpcode(100, AdExecEcho), ADEINVAL);
}

TEST(AdministrationExecutor, CountsInMillionsWhileItIsAskedTo) {
  AdDefOpcode(AD_ECHO, AdExecEcho);
  const auto execute = [](i32 times) {
    constexpr i32 kInBlock = 250;
    const AdRec rec = record(AD_ECHO);
    Block block = block_of({}), answer;
    for (i32 i = 0; i < std::min(times, kInBlock); ++i)
      AdWriteRec(&rec, AD_MORE, &block.data, &block.length);
    for (; times > 0; times -= kInBlock)
      AdExecBlk(block.data, block.length, &answer.data, &answer.length);
    AdCounters counters;
    AdAccessOpcode(AD_ECHO, AD_GET_COUNTERS, &counters);
    return std::pair<i32, i32>(counters.millions, counters.executions);
  };
  AdActivateStat();
  EXPECT_EQ(execute(999'750), std::pair(0, 999'750));
  EXPECT_EQ(execute(249), std::pair(0, 999'999));
  EXPECT_EQ(execute(1), std::pair(1, 0));
  AdDeactivateStat();
  EXPECT_EQ(execute(1), std::pair(1, 0));
  AdCounters counters;
  EXPECT_EQ(AdAccessOpcode(AD_ECHO, AD_RESET_COUNTERS, &counters), 0);
  EXPECT_EQ(execute(0), std::pair(0, 0));
  AdClearFuncTable();
  EXPECT_EQ(executed(block_of({record(AD_ECHO)})).at(0).error, 1);
}

TEST(AdministrationExecutor, TakesItsOwnAnswerAndStopsAFunctionThatNeverEnds) {
  Block block = block_of({record(AD_QUEUE)}), answer;
  ASSERT_EQ(AdExecBlk(block.data, block.length, &answer.data, &answer.length), 0);
  ASSERT_EQ(AdExecBlk(answer.data, answer.length, &answer.data, &answer.length), 0);
  EXPECT_EQ(answer.text(), "AD-EYECATCH\0\1\2        104          0"s);

  AdDefOpcode(AD_QUEUE, [](const VEM_UC*, VEM_UC*, u8* state) { return i32{*state = AD_MORE}; });
  EXPECT_EQ(AdExecBlk(block.data, block.length, &answer.data, &answer.length), ADEBLKTOOLARGE);
}

TEST(AdministrationExecutor, AnswersInEbcdicWhoAsksInIt) {
  AdDefOpcode(AD_KWB_STRG, AdExecEcho);
  Block block = block_of({in_memory(AD_KWB_STRG, kGroupValue)}), answer;
  AdBlkHeadToEbcdic(reinterpret_cast<AdBlk*>(block.data));
  ASSERT_EQ(AdExecBlkConv(block.data, block.length, &answer.data, &answer.length, true), 0);
  EXPECT_EQ(answer.text().substr(0, 2) + answer.text().substr(34, 2), "\xC1\xC4\x40\xF1");
  EXPECT_EQ(answer.text().substr(44, 1) + answer.text().substr(72, 3), "\xD7\xE3\2\x0A");
}

// ---- Named values ------------------------------------------------------------------------------
TEST(NamedValues, EachBuilderWritesItsKindAndLengths) {
  const VEM_UC name[] = u"N                   ";
  const i32 values[10] = {0x01020304};
  AdRec rec = {.opcode = AD_KWB_STRG};
  const auto built = [&](i32 rc) { return rc == 0 ? on_wire(rec).substr(0, 28) : "failed"; };
  const std::string n = padded("N", 20), none(4, 0);
  EXPECT_EQ(built(AdtlStrgBldRqReadallText(rec.body)), "\x0C\x14\0\x28"s + std::string(24, 0));
  EXPECT_EQ(built(AdtlStrgBldRqReadallIntg(rec.body)), "\x0B\x14\0\x0A"s + std::string(24, 0));
  EXPECT_EQ(built(AdtlStrgBldRqReadIntg(rec.body, name)), "\x15\x14\0\x0A"s + n + none);
  EXPECT_EQ(built(AdtlStrgBldRqWriteIntg(rec.body, name, values)),
            "\x1F\x14\0\x0A"s + n + "\1\2\3\4");
  EXPECT_EQ(built(AdtlStrgBldRqDelText(rec.body, name)), "\x2A\x14\0\0"s + n + none);
  EXPECT_EQ(built(AdtlStrgBldRqDelIntg(rec.body, u"N")), "\x29\x14\0\0"s + n + none);
  EXPECT_EQ(AdtlStrgBldRqDelText(nullptr, name), AD_STRG_INVALID_ARG);
  Block block = block_of({});
  EXPECT_EQ(AdtlStrgWrRqDelIntg(name, &block.data, &block.length), 0);
  EXPECT_EQ(block.text().substr(36, 28), "\x15\0\0\0\x29\x14\0\0"s + n);
}

struct NamedValueStore : testing::Test {
  NamedValueStore() { AdDefOpcode(AD_KWB_STRG, AdXStrg); }

  static std::vector<AdRec> ask(u8 kind, TextView name = u"", TextView value = u"", u8 offset = 0,
                                u8 length = 0) {
    Body body = {kind, 20, offset, length};
    set_padded(body.name, name);
    set_padded(body.value, value);
    AdRec rec = {.opcode = AD_KWB_STRG};
    body.store(rec.body);
    return executed(block_of({rec}));
  }

  // "error kind name=value" for each answer.
  static std::vector<std::string> shown(const std::vector<AdRec>& answers) {
    std::vector<std::string> lines;
    for (const AdRec& answer : answers) {
      const Body body = Body::of(answer.body);
      const std::u16string text = std::u16string(up_to_blank(text_of(body.name))) + u"=" +
                                  std::u16string(up_to_blank(text_of(body.value)));
      lines.push_back(std::to_string(answer.error) + " " + std::to_string(body.kind) + " " +
                      std::string(text.begin(), text.end()));
    }
    return lines;
  }
};

TEST_F(NamedValueStore, CreatesWritesReadsAndDeletes) {
  EXPECT_EQ(ask(52, u"A", u"one").at(0).error, 0);
  EXPECT_EQ(ask(52, u"A", u"two").at(0).error, 5);
  EXPECT_THAT(shown(ask(22, u"A")), ElementsAre("0 22 A=one"));
  EXPECT_EQ(ask(21, u"A").at(0).error, 4);
  ask(32, u"B", u"three");
  ask(32, u"A", u"four");
  EXPECT_THAT(shown(ask(12)), ElementsAre("0 12 A=four", "0 12 B=three", "4 12 ="));
  EXPECT_EQ(ask(42, u"A").at(0).error, 0);
  EXPECT_EQ(ask(42, u"A").at(0).error, 4);
  ask(31, u"N", u"7");
  EXPECT_THAT(shown(ask(10)), ElementsAre("0 11 N=7", "0 12 B=three", "4 13 ="));
  EXPECT_EQ(ask(14).at(0).error, 1);
  EXPECT_EQ(ask(12, u"", u"", 200).at(0).error, 2);
}

TEST_F(NamedValueStore, IntegersTravelBigEndian) {
  const i32 values[10] = {1, 2, 3, 4, 5, 6, 7, 8, INT32_MIN, -1};
  const VEM_UC* const key = u"a_name_of_twenty_fiv";
  Block block = block_of({});
  AdtlStrgWrRqCreateIntg(key, values, &block.data, &block.length);
  EXPECT_EQ(block.text().substr(64, 8), "\0\0\0\1\0\0\0\2"s);
  AdtlStrgWrRqReadIntg(key, &block.data, &block.length);
  AdRec removal = {.opcode = AD_KWB_STRG};
  AdtlStrgBldRqDelIntg(removal.body, u"a_name_of_twenty_five_...");
  AdtlStrgWriteRec(&removal, &block.data, &block.length);
  const auto answers = executed(block);
  EXPECT_EQ(answers.at(2).error, 0);

  const VEM_UC* name;
  i32 most, length, read[10];
  EXPECT_EQ(AdtlStrgRspGetIntg(answers[0].body, &name, &most, &length, read), AD_STRG_INVALID_ARG);
  ASSERT_EQ(AdtlStrgRspGetIntg(answers[1].body, &name, &most, &length, read), 0);
  EXPECT_EQ(TextView(name, length), key);
  EXPECT_THAT(read, testing::ElementsAreArray(values));
}

TEST_F(NamedValueStore, AFullStoreRefusesMoreAndIsStillReadToItsEnd) {
  for (VEM_UC unit = 0; unit < 200; ++unit) {
    ASSERT_EQ(ask(31, std::u16string{VEM_UC('A' + unit / 20), VEM_UC('A' + unit % 20)}).at(0).error,
              0);
  }
  EXPECT_EQ(ask(31, u"MORE").at(0).error, 8);
  ask(32, u"T", u"text");
  const auto all = shown(ask(10));
  ASSERT_EQ(all.size(), 202u);
  EXPECT_EQ(all[200], "0 12 T=text");
}

TEST_F(NamedValueStore, LongTextsGoInPieces) {
  const std::string a(70, 'a'), b(70, 'b'), c(60, 'c');
  ask(53, u"L", std::u16string(70, u'a'), 0, 70);
  ask(33, u"L", std::u16string(70, u'b'), 70, 70);
  ask(33, u"L", std::u16string(70, u'c'), 140, 70);
  EXPECT_EQ(ask(33, u"L", u"x", 201, 1).at(0).error, 8);
  EXPECT_EQ(ask(33, u"L", u"x", 0, 200).at(0).error, 8);
  EXPECT_THAT(shown(ask(23, u"L")), ElementsAre("0 23 L=" + a, "0 23 L=" + b, "0 23 L=" + c));
  EXPECT_EQ(ask(13).size(), 3u);
  EXPECT_EQ(ask(13, u"", u"", 0, 2).size(), 2u);
  ask(33, u"L", u"x", 70, 1);
  EXPECT_THAT(shown(ask(13)), ElementsAre("0 13 L=" + a, "0 13 L=x", "0 13 L="));
}

TEST_F(AdministrationTrace, TheStoreIsWrittenWhateverTheLevel) {
  DpTraceLevel = 0;
  AdDefOpcode(AD_KWB_STRG, AdXStrg);
  NamedValueStore::ask(32, u"A", u"one");
  NamedValueStore::ask(31, u"N", TextView(u"\0\u0700", 2));
  NamedValueStore::ask(90);
  const std::string text = file.written();
  EXPECT_THAT(text, HasSubstr("   0 " + padded("N", 21) + "7\n"));
  EXPECT_THAT(text, HasSubstr("   0 " + padded("A", 21) + padded("one", 40) + "\n"));
  EXPECT_EQ(DpTraceLevel, 0);
}

}  // namespace administration_blocks_test
