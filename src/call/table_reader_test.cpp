#include "call/table_reader.h"

#include "call/table_writer.h"
#include "call/test_partners.h"
#include "call/test_structures.h"
#include "compression/table_compression.h"
#include "tables/raised_error.h"
#include "tables/scarce_memory.h"

namespace table_reader_test {

using Lines = std::vector<Bytes>;
using TableReader = ReaderTest;
using TablesOf = AnyPartnerTest;
INSTANTIATE_TEST_SUITE_P(Partners, TablesOf, kAllPartners, testing::PrintToStringParamName());

void append(Bytes& bytes, const Bytes& more) {
  bytes.insert(bytes.end(), more.begin(), more.end());
}

Bytes plain(const Lines& lines) {
  Bytes bytes;
  for (const Bytes& line : lines) append(bytes, container(kIdLine, line));
  return bytes;
}

Bytes cut(const Lines& lines) {
  Bytes bytes;
  for (Bytes line : lines) {
    while (line.size() > 1 && line.back() == line[line.size() - 2]) line.pop_back();
    append(bytes, container(kIdCutLine, line));
  }
  return bytes;
}

Bytes pieces_of(const Lines& lines) {
  const OwnedTable table(ItCreateU(u"", lines[0].size(), 0, 0)), pieces(ItCreateU(u"", 250, 0, 0));
  for (const Bytes& line : lines) std::memcpy(ItAppLineU(table.get()), line.data(), line.size());
  EXPECT_EQ(ItCompress(pieces.get(), table.get()), 0);
  Bytes bytes;
  for (u32 line = 1; line <= ItFillU(pieces.get()); ++line) {
    const auto* piece = static_cast<const u8*>(ItGetLineU(pieces.get(), line));
    append(bytes, container(kIdCompressedPiece, Bytes(piece, piece + 250)));
  }
  return bytes;
}
Bytes compressed(const Lines& lines) { return pieces_of(lines) + container(kIdCompressedEnd); }

constexpr std::array kForms = {plain, cut, compressed};

ZOP_TYPEHANDLE number_and_name() {
  return install({{u"N", ZOPTYPE_INT, 4}, {u"T", ZOPTYPE_CHAR, 6}});
}

TEST_P(TablesOf, ArriveInEveryFormOnBothSides) {
  // A partner of four bytes a character has no layout for structures.
  const bool has_structures = partner.char_size != 4;
  const u32 type = has_structures ? number_and_name() : u32{ZOPTYPE_CHAR};
  Lines sent, expected;
  for (u32 n = 0; n < 700; ++n) {
    const std::u16string text = {VEM_UC(u'a' + n % 26), u' ', u' '};
    sent.push_back((has_structures ? partner.number(n) : Bytes{}) + partner.text(text));
    expected.push_back((has_structures ? kUnicode.number(n) : Bytes{}) + bytes_of(text));
    if (has_structures) sent.back().resize(partner.char_size == 2 ? 12 : 8);
  }
  for (const VEM_UC role : {kRoleClient, kRoleServer}) {
    for (const auto form : kForms) {
      connect(role);
      ZOP_TABLE& entry = want_table(u"T", type, has_structures ? 12 : 6);
      ItInsLineU(entry.ithandle, 1);
      ItInsLineU(entry.ithandle, 1);
      const Bytes lines = form(sent);
      const u32 width = sent[0].size();
      ASSERT_EQ(receive(partner.header() + partner.table(u"OTHER", width, 700) + lines +
                            partner.table(u"T", width, 700) + lines,
                        1001),
                RCV_OK);
      Lines got = lines_of(entry.ithandle);
      for (Bytes& line : got) line.resize(expected[0].size());
      EXPECT_TRUE(got == expected);
      EXPECT_EQ(entry.newitab, role == kRoleServer ? 1u : 0u);
      entry.name = u"DONE";
    }
  }
}

TEST_F(TableReader, ReadsTheLinesOfAKnownMessage) {
  i32 sum = 0;
  want(u"SUM", ZOPTYPE_INT, sum);
  const ITAB_H table = want_table(u"TAB", ZOPTYPE_INT, 4).ithandle;
  ASSERT_EQ(
      receive_unended(from_hex(
          "05 00 00 00 05 00  02 01 00 06 53 00 55 00 4D 00 02 01  02 03 00 04 FE FF FF FF "
          "02 03  03 01 00 06 54 00 41 00 42 00 03 01  03 02 00 08 00 00 00 04 00 00 00 02 "
          "03 02  03 04 00 02 07 00 03 04  03 04 00 04 04 03 02 01 03 04  FF FF 00 00 FF FF")),
      RCV_OK);
  EXPECT_EQ(sum, -2);
  EXPECT_EQ(lines_of(table), (Lines{{7, 0, 0, 0}, {4, 3, 2, 1}}));
}

TEST_F(TableReader, LinesAreBroughtToTheTablesWidth) {
  const ITAB_H table = want_table(u"T", ZOPTYPE_BYTE, 4).ithandle;
  const Bytes used_2 = container(kIdUsedLength, numbers({2}));
  const struct {
    u32 width;
    Bytes containers;
    Bytes line;
  } cases[] = {
      {4, container(kIdCutLine, {1, 2}), {1, 2, 2, 2}},
      {4, container(kIdCutLine), {0, 0, 0, 0}},
      {3, container(kIdCutLine, {1, 2}), {1, 2, 2, 0}},
      {2, container(kIdCutLine, {1, 2, 3, 4, 5}), {1, 2, 0, 0}},
      {0xFFFFFFFF, container(kIdCutLine, {1, 2}), {1, 2, 2, 2}},
      {0, container(kIdCutLine, {1, 2}), {1, 2, 2, 2}},
      {6, plain({{1, 2, 3, 4, 5, 6}}), {1, 2, 3, 4}},
      {6, compressed({{1, 2, 3, 4, 5, 6}}), {1, 2, 3, 4}},
      {4, used_2 + compressed({{1, 2, 3, 4}}), {1, 2, 0, 0}},
      {4, compressed({{1, 2, 3}}), {1, 2, 3, 0}},
  };
  for (const auto& [width, containers, line] : cases) {
    std::memset(ItAppLineU(table), 9, 4);
    ASSERT_EQ(receive(kUnicode.table(u"T", width, 1) + containers), RCV_OK);
    EXPECT_EQ(lines_of(table), Lines{line}) << width;
  }
  ASSERT_EQ(receive(kUnicode.table(u"T", 4, 0)), RCV_OK);
  EXPECT_EQ(ItFillU(table), 0u);
}

// It is that of the two-byte layout, and so longer than the partner's whole line.
TEST_F(TableReader, AUsedLengthDoesNotReachIntoTheNextLine) {
  const ITAB_H table = want_table(u"T", ZOPTYPE_CHAR, 12).ithandle;
  ASSERT_EQ(
      receive(kLatin.header() + kLatin.table(u"T", 3, 2) + container(kIdUsedLength, numbers({10})) +
              compressed({bytes_of("abc"), bytes_of("def")})),
      RCV_OK);
  EXPECT_EQ(lines_of(table), (Lines{bytes_of(u"abc   "), bytes_of(u"def   ")}));
}

TEST_F(TableReader, AServersTableHasThePartnersWidthButNoLessThanTheProgramReads) {
  connect(kRoleServer);
  ZOP_TABLE& bytes = want_table(u"B", ZOPTYPE_BYTE, 4);
  ZOP_TABLE& structures = want_table(u"S", number_and_name(), 12);
  ZOP_TABLE& texts = want_table(u"C", ZOPTYPE_CHAR, 6);
  bytes.itmode = ZOP_ITMODE_KEEPALIVE;
  structures.itmode = ZOP_ITMODE_BYVALUE;
  const Partner& p = kUnicode;
  ASSERT_EQ(receive(p.table(u"B", 7, 0) + p.table(u"S", 4, 1) + plain({p.number(5)}) +
                    p.table(u"C", 2, 1) + plain({p.text(u"a")})),
            RCV_OK);
  EXPECT_EQ(ItLengU(bytes.ithandle), 7u);
  EXPECT_EQ(lines_of(texts.ithandle), Lines{bytes_of(u"a  ")});
  EXPECT_EQ(lines_of(structures.ithandle), Lines{p.number(5) + bytes_of(u"   ") + Bytes(2)});
  EXPECT_EQ(bytes.newitab, 2u);
  EXPECT_EQ(structures.newitab, 3u);
}

TEST_F(TableReader, AServersRecordsNeedNoMoreRoomThanItHasDeclared) {
  connect(kRoleServer);
  const Partner& p = kUnicode;
  const Bytes line(4096, 7);
  const auto request = container(kIdDeltaRequest, numbers({1}));
  ZOP_TABLE& entry = want_table(u"T", number_and_name(), 12);
  entry.itmode = ZOP_ITMODE_KEEPALIVE;
  ASSERT_EQ(receive(p.table(u"T", 4096, 2, request) + plain({line, line})), RCV_OK);
  const ITAB_H table = entry.ithandle;
  EXPECT_EQ(ItLengU(table), 4096u);
  const auto expect_records_of = [&](u32 width) {
    Bytes record(16, 1), expected = record;
    std::fill_n(expected.begin(), width, 7);
    ASSERT_EQ(ItCpyLineU(table, 1, record.data()), 0);
    EXPECT_EQ(record, expected);
    ASSERT_EQ(ItPutLineU(table, 2, Bytes(width, 8).data()), 0);
    EXPECT_EQ(static_cast<const u8*>(ItGetLineU(table, 2))[width - 1], 8);
    EXPECT_EQ(static_cast<const u8*>(ItGetLineU(table, 2))[width], 7);
  };
  expect_records_of(12);

  // Another function may know it under another length, and then gets a copy.
  entry = {u"T", 1, ZOPTYPE_BYTE, 14};
  const Bytes object = container(kIdTableObject, numbers({1}));
  ASSERT_EQ(receive(container(kIdTableName, p.text(u"T")) + object), RCV_OK);
  ASSERT_EQ(entry.ithandle, table);
  EXPECT_EQ(entry.newitab, 4u);
  expect_records_of(12);
}

TEST_F(TableReader, AServersTableIsNotManyTimesWiderThanDeclared) {
  const struct {
    u32 declared, sent;
    ReceiveResult result;
  } cases[] = {
      {8, 4096, RCV_OK},
      {8, 4097, RCV_SYSTEM_FAILURE},
      {8, 2'000'000'000, RCV_SYSTEM_FAILURE},
      {1000, 8000, RCV_OK},
      {1000, 8001, RCV_SYSTEM_FAILURE},
      {0, 100'000, RCV_OK},
      {0xFFFFFFF0, 8, RCV_OK},
  };
  for (const auto& [declared, sent, result] : cases) {
    connect(kRoleServer);
    for (ZOP_TABLE& entry : tables) entry.name = u"DONE";
    want_table(u"T", ZOPTYPE_BYTE, declared);
    EXPECT_EQ(receive(kUnicode.table(u"T", sent, 0)), result) << declared << ' ' << sent;
  }
}

// Each function may know a table that was kept under another length, or as another type.
TEST_F(TableReader, AKeptTableHasToSuitEachFunctionThatGetsIt) {
  const struct {
    u32 width, type, declared;
    ReceiveResult result;
  } cases[] = {
      {4096, ZOPTYPE_BYTE, 8, RCV_OK},
      {4097, ZOPTYPE_BYTE, 8, RCV_SYSTEM_FAILURE},
      {2'000'000'000, ZOPTYPE_BYTE, 8, RCV_SYSTEM_FAILURE},
      {7, ZOPTYPE_BYTE, 8, RCV_SYSTEM_FAILURE},
      {100'000, ZOPTYPE_BYTE, 0, RCV_OK},
      {4, ZOPTYPE_INT, 4, RCV_OK},
      {8, ZOPTYPE_INT, 4, RCV_SYSTEM_FAILURE},
  };
  const auto name = container(kIdTableName, kUnicode.text(u"T"));
  for (const auto& [width, type, declared, result] : cases) {
    connect(kRoleServer);
    for (ZOP_TABLE& entry : tables) entry.name = u"DONE";
    ZOP_TABLE& entry = want_table(u"T", ZOPTYPE_BYTE, 0);
    entry.itmode = ZOP_ITMODE_KEEPALIVE;
    const auto request = container(kIdDeltaRequest, numbers({1}));
    ASSERT_EQ(receive(kUnicode.table(u"T", width, 0, request)), RCV_OK);
    entry = {u"T", 1, type, declared};
    EXPECT_EQ(receive(name + container(kIdTableObject, numbers({1}))), result)
        << width << ' ' << type << ' ' << declared;
  }
}

TEST_F(TableReader, NumbersAndDatesHaveTheirLengthOnBothSides) {
  const struct {
    u32 type, declared, less;
  } cases[] = {{ZOPTYPE_INT, 4, 2}, {ZOPTYPE_NUM, 8, 4}, {ZOPTYPE_DATE, 16, 14}};
  for (const auto& [type, declared, less] : cases) {
    for (const VEM_UC role : {kRoleClient, kRoleServer}) {
      for (const u32 width : {less, declared + 4}) {
        SCOPED_TRACE(testing::Message() << type << ' ' << char(role) << ' ' << width);
        connect(role);
        for (ZOP_TABLE& entry : tables) entry.name = u"DONE";
        want_table(u"T", type, declared);
        EXPECT_EQ(receive(kUnicode.table(u"T", width, 0)), RCV_OK);
        EXPECT_EQ(receive(kUnicode.table(u"T", width, 1) + plain({Bytes(width)})),
                  RCV_BAD_PARAMETER);
      }
    }
  }
}

// Programs declare digits with a terminator or without, and the other side may do the other.
TEST_P(TablesOf, DigitsMayBringATerminatorOrLackOne) {
  const struct {
    u32 type, units;
    TextView sent, arrived;  // the second is empty when the value is refused
  } cases[] = {
      {ZOPTYPE_NUM, 5, {u"12345\0", 6}, u"12345"},
      {ZOPTYPE_NUM, 5, u"12345 ", u"12345"},
      {ZOPTYPE_NUM, 5, u"123456", u""},
      {ZOPTYPE_NUM, 5, {u"12345\0\0", 7}, u""},
      {ZOPTYPE_NUM, 5, u"1234", {u"1234\0", 5}},
      {ZOPTYPE_NUM, 5, u"123", u""},
      {ZOPTYPE_DATE, 8, {u"20240229\0", 9}, u"20240229"},
      {ZOPTYPE_DATE, 8, u"202402290", u""},
      {ZOPTYPE_DATE, 8, u"2024022", u""},
      {ZOPTYPE_TIME, 6, u"235959 ", u"235959"},
      {ZOPTYPE_TIME, 6, u"23595", u""},
  };
  for (const auto& [type, units, text, expected] : cases) {
    const Bytes value = partner.text(text);
    const Bytes table = partner.table(u"T", value.size(), 2);
    Lines messages = {partner.parameter(u"V", value)};
    for (const auto form : kForms) messages.push_back(table + form({value, value}));
    for (const Bytes& message : messages) {
      for (const std::size_t piece_size : {std::size_t{16000}, std::size_t{3}}) {
        connect();
        for (ZOP_TABLE& entry : tables) entry.name = u"DONE";
        VEM_UC target[8] = {};
        parameters = {{u"V", 1, type, 2 * units, target}};
        const ITAB_H lines = want_table(u"T", type, 2 * units).ithandle;
        const bool fits = partner.char_size == 2 && !expected.empty();
        ASSERT_EQ(receive(partner.header() + message, piece_size),
                  fits ? RCV_OK : RCV_BAD_PARAMETER)
            << type << ' ' << text.size();
        if (!fits) continue;
        const bool is_table = ItFillU(lines) != 0;
        EXPECT_EQ(is_table ? lines_of(lines) : Lines(2, bytes_of(TextView(target, units))),
                  Lines(2, bytes_of(expected)));
      }
    }
  }
}

TEST_F(TableReader, ATableThatIsNamedTwiceIsMadeOnce) {
  connect(kRoleServer);
  const ZOP_TABLE& entry = want_table(u"T", ZOPTYPE_BYTE, 1);
  const Bytes first = kUnicode.table(u"T", 1, 1) + plain({{1}});
  ASSERT_EQ(receive(first), RCV_OK);
  const u32 blocks = blocks_in_use();
  ASSERT_EQ(receive(first + first + kUnicode.table(u"T", 1, 1) + plain({{2}})), RCV_OK);
  EXPECT_EQ(lines_of(entry.ithandle), Lines{{2}});
  EXPECT_EQ(blocks_in_use(), blocks);
}

TEST_F(TableReader, BadContainersEndOnlyTheirConnection) {
  const Partner& p = kBigUnicode;
  const Bytes name = container(kIdTableName, p.text(u"T"));
  const Bytes start = p.table(u"T", 4, 2);
  const Bytes piece = container(kIdCompressedPiece, Bytes(250, 1));
  Bytes damaged = compressed(Lines(300, {1, 2, 3, 4}));
  damaged[4 + 9] ^= 0x40;  // in the length that the stream's head tells
  const std::pair<Bytes, const VEM_UC*> cases[] = {
      {name + container(kIdTableInfo, Bytes(7)), u"CALL_FUNCTION_TABINFO"},
      {start + container(kIdUsedLength, Bytes(5)), u"CALL_FUNCTION_TABINFO"},
      {start + plain({Bytes(4)}), u"CALL_FUNCTION_TABINFO"},
      {start + piece, u"CALL_FUNCTION_TABINFO"},
      {start + container(kIdCompressedPiece), u"CALL_FUNCTION_LZ_WRONG_LENGTH"},
      {start + piece + container(kIdCompressedPiece, Bytes(9)), u"CALL_FUNCTION_LZ_WRONG_LENGTH"},
      {start + piece + container(kIdCompressedEnd), u"CALL_FUNCTION_LZ_EXPAND_ERROR"},
      {start + damaged, u"CALL_FUNCTION_LZ_EXPAND_ERROR"},
      {p.table(u"UNSIZED", 3, 1) + plain({Bytes(3)}), u"CALL_FUNCTION_ILLEGAL_INT_LEN"},
      {p.table(u"UNSIZED", 0, 1), u"CALL_FUNCTION_CREATE_TABLE"},
      {p.table(u"UNSIZED", 4, 0) + p.table(u"UNSIZED", 8, 0), u"CALL_FUNCTION_CREATE_TABLE"},
      {p.table(u"STRINGS", 8, 1), u"CALL_FUNCTION_ILLEGAL_DATA_TYP"},
      {name + container(kIdDeltaRequest, Bytes(3)), u"CALL_FUNCTION_DELTA_LENGTH"},
      {container(kIdDeltaLog, Bytes(11)), u"CALL_FUNCTION_DELTA_LENGTH"},
      {container(kIdDeltaLog, numbers({kDeltaAppend, 9, 1})), u"DELTA_NO_OBJECT"},
      {container(kIdDeltaConfirm, numbers({9})), u"DELTA_NO_OBJECT"},
      {name + container(kIdTableObject, numbers({9})), u"DELTA_NO_OBJECT"},
      {Bytes{0x03, 0x32, 0, 12, 1}, u"CALL_FUNCTION_READ_ERROR"},
  };
  for (const auto& [message, error_id] : cases) {
    connect(kRoleServer);
    for (ZOP_TABLE& entry : tables) entry.name = u"DONE";
    want_table(u"T", ZOPTYPE_INT, 4);
    want_table(u"UNSIZED", ZOPTYPE_INT, 0);
    want_table(u"STRINGS", ZOPTYPE_STRING, 8);
    SCOPED_TRACE(tables.size() / 3);
    EXPECT_EQ(receive(p.header() + message), RCV_SYSTEM_FAILURE);
    EXPECT_NE(TextView(zop_get_message()).find(error_id), TextView::npos);
    EXPECT_TRUE(!connection().in_use || connection().state.closed);
  }
}

TEST_F(TableReader, AFewBytesCannotAskForMuchMemory) {
  const Partner& p = kUnicode;
  const Bytes append_line = container(kIdDeltaLog, numbers({kDeltaAppend, 1, 1}));
  Bytes appends = p.table(u"T", 5'000'000, 0, container(kIdDeltaRequest, numbers({1})));
  for (int n = 0; n < 50; ++n) append(appends, append_line);
  const Bytes messages[] = {
      p.table(u"T", 0xFFFFFFFF, 1) + cut({{1}}),
      p.table(u"T", 1'000'000'000, 1) + plain({{1}}),
      p.table(u"T", 3'000'000, 100) + cut(Lines(100, {1})),
      p.table(u"T", 100'000, 1000) + cut(Lines(1000, {1})),
      p.table(u"T", 1'000'000'000, 1) + compressed({{1}}),
      kLatin.header() + kLatin.table(u"WIDE", 1, 1) + compressed({Bytes(100'000)}),
      appends,
  };
  for (const Bytes& message : messages) {
    connect(kRoleServer);
    for (ZOP_TABLE& entry : tables) entry.name = u"DONE";
    want_table(u"T", ZOPTYPE_BYTE, 0);
    want_table(u"WIDE", ZOPTYPE_BYTE, 10'000);
    u32 before, after;
    rstg_stat(nullptr, &before, nullptr, nullptr);
    EXPECT_EQ(receive(message), RCV_NO_MEMORY);
    rstg_stat(nullptr, &after, nullptr, nullptr);
    EXPECT_LT(i64{after} - before, 96 << 20);
  }
  connect();
  want_table(u"C", ZOPTYPE_BYTE, 1);
  EXPECT_EQ(receive_unended(p.table(u"C", 1, 1) + claim(kIdCompressedPiece, 0xFFFFFFF0)),
            RCV_CLOSED);
  u32 highest;
  rstg_stat(nullptr, nullptr, nullptr, &highest);
  EXPECT_LT(highest, 256u << 20);
}

TEST_F(TableReader, LinesAreCutBehindAWholeCharacter) {
  const TextView line = u"ab\U0001F600";
  const Bytes utf8 = bytes_of("ab\xF0\x9F\x98\x80");
  for (const auto form : kForms) {
    for (const Partner* partner : {&kUnicode, &kBigUnicode, &kUtf8}) {
      connect();
      for (ZOP_TABLE& entry : tables) entry.name = u"DONE";
      const ITAB_H table = want_table(u"T", ZOPTYPE_CHAR, 6).ithandle;
      const Lines lines(2, partner == &kUtf8 ? utf8 : partner->text(line));
      ASSERT_EQ(receive(partner->header() +
                        partner->table(u"T", static_cast<u32>(lines[0].size()), 2) + form(lines)),
                RCV_OK);
      EXPECT_EQ(lines_of(table), Lines(2, bytes_of(u"ab ")));
    }
  }
}

TEST_F(TableReader, LargeTablesOfEmptyLinesPass) {
  connect(kRoleServer);
  const ZOP_TABLE& unsized = want_table(u"U", ZOPTYPE_BYTE, 0);
  const ZOP_TABLE& declared = want_table(u"D", ZOPTYPE_BYTE, 4'000'000);
  ASSERT_EQ(receive(kUnicode.table(u"U", 14'000, 2000) + cut(Lines(2000, {0})) +
                    kUnicode.table(u"D", 4'000'000, 8) + cut(Lines(8, {0}))),
            RCV_OK);
  EXPECT_EQ(ItFillU(unsized.ithandle), 2000u);
  ItDeleteU(std::exchange(tables[0].ithandle, nullptr));
  EXPECT_EQ(ItFillU(declared.ithandle), 8u);
  ASSERT_EQ(receive(kUnicode.table(u"U", 100'000, 200) + compressed(Lines(200, Bytes(100'000)))),
            RCV_OK);
  EXPECT_EQ(ItFillU(unsized.ithandle), 200u);
  const ZOP_TABLE& wider = want_table(u"W", ZOPTYPE_BYTE, 200);
  ASSERT_EQ(receive(kUnicode.table(u"W", 20, 100'000) + compressed(Lines(100'000, Bytes(20)))),
            RCV_OK);
  EXPECT_EQ(ItFillU(wider.ithandle), 100'000u);
}

TEST_F(TableReader, ATableThatCannotGrowIsNoRuntimeError) {
  const Lines lines(300, Bytes(100, 1));
  for (const auto form : kForms) {
    const Bytes message =
        kUnicode.table(u"T", 100, 300, container(kIdDeltaRequest, numbers({1}))) + form(lines);
    ReceiveResult result = RCV_NO_MEMORY;
    u32 blocks = 0;
    for (; result == RCV_NO_MEMORY; ++blocks) {
      connect(kRoleServer);
      for (ZOP_TABLE& entry : tables) entry.name = u"DONE";
      want_table(u"T", ZOPTYPE_BYTE, 100);
      const ScarceMemory memory(blocks);
      ASSERT_EQ(error_of([&] { result = receive(message); }).id, u"");
    }
    EXPECT_GT(blocks, 5u);
    EXPECT_EQ(result, RCV_OK);
    EXPECT_TRUE(lines_of(tables.back().ithandle) == lines);
  }
}

TEST_F(TableReader, TellsTheRowThatCouldNotBeConverted) {
  const ITAB_H table = want_table(u"T", ZOPTYPE_CHAR, 4).ithandle;
  connection().conversion.ignore_errors = 0;
  connection().traced = true;
  Lines lines(9, bytes_of("ok"));
  lines[6] = {0xFF, 0xFF};
  EXPECT_EQ(receive(kUtf8.header() + kUtf8.table(u"T", 2, 9) + plain(lines)), RCV_CONVERSION);
  EXPECT_EQ(ItFillU(table), 6u);
  EXPECT_TRUE(contains(error_file(), "Could not convert row number 7  for table T"));
  EXPECT_TRUE(contains(trace_file(), "Number:        7\n"));
}

TEST_F(TableReader, OnlyAPartnerInThisProcessMayHandOverATable) {
  const OwnedTable source(ItCreateU(u"", 4, 0, 0));
  std::memcpy(ItAppLineU(source.get()), "abcd", 4);
  Bytes reference = kUnicode.number(reinterpret_cast<std::uintptr_t>(source.get()), 8);
  reference.resize(112);
  const Bytes message = kUnicode.table(u"T", 4, 1) + container(kIdTableReference, reference);
  const ITAB_H table = want_table(u"T", ZOPTYPE_BYTE, 2).ithandle;
  ASSERT_EQ(receive(message), RCV_OK);
  EXPECT_EQ(ItFillU(table), 0u);

  transport.emplace(16000, kTypeSameProcess);
  handle = transport->open();
  ASSERT_EQ(receive(message), RCV_OK);
  EXPECT_EQ(lines_of(table), Lines{bytes_of("ab")});
}

TEST_F(TableReader, MovesRunWhenValuesAndTablesAreWhole) {
  static u32 moves;
  move = [](void*, DescriptionKind*) { return u32{++moves == 4}; };
  i32 number;
  want(u"N", ZOPTYPE_INT, number);
  want_table(u"T", ZOPTYPE_BYTE, 1);
  const Bytes start = kUnicode.table(u"T", 1, 2);
  const Lines lines = {{1}, {2}};
  ASSERT_EQ(receive(kUnicode.parameter(u"N", Bytes(4)) + start + plain(lines) + start +
                    compressed(lines)),
            RCV_OK);
  EXPECT_EQ(moves, 3u);
  EXPECT_EQ(error_of([&] { receive(start + cut(lines)); }).id, u"ZOP_MOVE_ERROR");
}

Bytes change(u32 operation, u32 line, const Bytes& data) {
  return container(kIdDeltaLogMore, numbers({operation, 1, line})) + container(kIdDeltaData, data);
}

// One line that goes on behind the last field tells that the partner may have newer ones there. Of
// those in a longer line, none is kept.
TEST_F(TableReader, LinesGoBackWithTheirPaddingOnlyIfOneHasComeWithIt) {
  constexpr u32 kWidth = 12, kUsed = 10;
  const Bytes used(kUsed, 1), whole(kWidth, 1);
  const Bytes used_length = container(kIdUsedLength, numbers({kUsed}));
  const struct {
    Bytes containers;
    u32 returned;
  } cases[] = {
      {plain({used, used}), kUsed},
      {plain({whole, used}), kWidth},
      {plain({whole + Bytes{1}, used}), kUsed},
      {cut({whole, whole}), kWidth},
      {used_length + compressed({whole, whole}), kUsed},
      {compressed({whole, whole}), kWidth},
      {plain({used, used}) + change(kDeltaUpdate, 1, used), kUsed},
      {plain({used, used}) + change(kDeltaUpdate, 1, whole), kWidth},
  };
  const ZOP_TYPEHANDLE type = number_and_name();
  for (const auto& [containers, returned] : cases) {
    connect(kRoleClient);
    ZOP_TABLE& entry = want_table(u"T", type, kWidth);
    const Bytes start = kUnicode.table(u"T", kWidth, 2, container(kIdDeltaRequest, numbers({1})));
    ASSERT_EQ(receive(start + containers), RCV_OK);
    EXPECT_EQ(zop_length_to_send(connection(), entry.ithandle, type, 0, whole.data()), returned)
        << testing::PrintToString(containers);
    entry.name = u"DONE";
  }
}

// The front of a newer field would go back as if it were the whole.
TEST_F(TableReader, NothingOfALongerStructureStaysInThePadding) {
  const ZOP_TYPEHANDLE inner = install({{u"I", ZOPTYPE_INT, 4}, {u"C", ZOPTYPE_CHAR, 2}});
  const ZOP_TYPEHANDLE type = install({{u"N", ZOPTYPE_INT, 4}, {u"S", inner}});
  constexpr u32 kWidth = 12, kSentWidth = 16, kSentUsed = 14;
  const Bytes sent(kSentWidth, 1), expected = Bytes(10, 1) + Bytes(2);
  Bytes value(kWidth);
  want(u"V", type, value[0], kWidth);
  const ITAB_H table = want_table(u"T", type, kWidth).ithandle;
  const Bytes start = kUnicode.parameter(u"V", sent) +
                      kUnicode.table(u"T", kSentWidth, 1, container(kIdDeltaRequest, numbers({1})));
  for (const Bytes& lines :
       {plain({sent}), cut({sent}), compressed({sent}),
        container(kIdUsedLength, numbers({kSentUsed})) + compressed({sent}),
        plain({Bytes(kWidth)}) + change(kDeltaUpdate, 1, Bytes(kSentUsed, 1))}) {
    ASSERT_EQ(receive(start + lines), RCV_OK);
    EXPECT_EQ(lines_of(table), Lines{expected}) << testing::PrintToString(lines);
    EXPECT_EQ(value, expected);
  }
}

TEST_P(TablesOf, FollowTheirChanges) {
  const Partner& p = partner;
  const ITAB_H table = want_table(u"T", ZOPTYPE_CHAR, 4).ithandle;
  const u32 width = 2 * p.char_size;
  ASSERT_EQ(receive(p.header() + p.table(u"T", width, 2, container(kIdDeltaRequest, numbers({1}))) +
                    plain({p.text(u"aa"), p.text(u"bb")})),
            RCV_OK);
  ASSERT_EQ(
      receive(change(kDeltaAppend, 3, p.text(u"cc")) + change(kDeltaInsert, 1, p.text(u"dd")) +
              change(kDeltaUpdate, 3, p.text(u"ee")) +
              container(kIdDeltaLog, numbers({kDeltaDelete, 1, 2}))),
      RCV_OK);
  EXPECT_EQ(lines_of(table), (Lines{bytes_of(u"dd"), bytes_of(u"ee"), bytes_of(u"cc")}));

  ASSERT_EQ(receive(container(kIdDeltaFull, numbers({kDeltaRebuild, 1, 1})) +
                    container(kIdTableInfo, numbers({width, 1})) + cut({p.text(u"ff")})),
            RCV_OK);
  EXPECT_EQ(lines_of(table), Lines{bytes_of(u"ff")});

  ItDeleteU(std::exchange(tables[0].ithandle, nullptr));
  EXPECT_EQ(receive(change(kDeltaAppend, 2, p.text(u"gg"))), RCV_OK);
}

TEST_F(TableReader, AServerIsLinkedToTheCopyThatItHasKept) {
  connect(kRoleServer);
  ZOP_TABLE& entry = want_table(u"T", ZOPTYPE_BYTE, 1);
  entry.itmode = ZOP_ITMODE_KEEPALIVE;
  ASSERT_EQ(
      receive(kUnicode.table(u"T", 1, 1, container(kIdDeltaRequest, numbers({1}))) + plain({{1}})),
      RCV_OK);
  const ITAB_H kept = std::exchange(entry.ithandle, nullptr);
  entry.newitab = 0;
  entry.itmode = ZOP_ITMODE_BYVALUE;
  ASSERT_EQ(receive(container(kIdTableName, bytes_of(u"T")) +
                    container(kIdTableObject, numbers({1})) + change(kDeltaAppend, 2, {2})),
            RCV_OK);
  EXPECT_EQ(entry.ithandle, kept);
  EXPECT_EQ(entry.newitab, 4u);
  EXPECT_EQ(lines_of(kept), (Lines{{1}, {2}}));
}

TEST_F(TableReader, AChangedLineThatCannotBeConvertedFailsTheReceive) {
  want_table(u"T", ZOPTYPE_CHAR, 4);
  connection().conversion.ignore_errors = 0;
  EXPECT_EQ(
      receive(kUtf8.header() + kUtf8.table(u"T", 2, 0, container(kIdDeltaRequest, numbers({1}))) +
              change(kDeltaAppend, 1, {0xFF, 0xFF})),
      RCV_CONVERSION);
}

}  // namespace table_reader_test
