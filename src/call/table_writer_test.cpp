#include "call/table_writer.h"

#include <random>

#include "call/test_written_messages.h"
#include "compression/table_compression.h"
#include "tables/scarce_memory.h"

namespace table_writer_test {

class TableWriter : public WriterTest {
 protected:
  TableWriter() { connection().delta.off = true; }

  IoCode put(ITAB_H table, ZOP_TYPEHANDLE type = ZOPTYPE_BYTE) const {
    const ZOP_TABLE tables[] = {{u"T", 1, type, ItLengU(table), table}, {}};
    ZopCallCtx call = context();
    return zop_send_param_list(&call, nullptr, nullptr, tables);
  }
  // All behind the name.
  Containers form_of(ITAB_H table, ZOP_TYPEHANDLE type = ZOPTYPE_BYTE) {
    EXPECT_EQ(put(table, type), ZOPIO_OK);
    const Containers all = sent();
    return {all.begin() + 1, all.end()};
  }
  ITAB_H repeating(u32 count, const Bytes& line) {
    return table_with(static_cast<u32>(line.size()), std::vector<Bytes>(count, line));
  }
  Bytes expanded_line(const Containers& form, u32 number) {
    ITAB_H pieces = table_with(250);
    for (const Written& piece : form) {
      if (piece.id == kIdCompressedPiece) std::memcpy(ItAppLineU(pieces), piece.data.data(), 250);
    }
    Bytes line(form.at(0).number(0));
    ITAB_H lines = table_with(form[0].number(0));
    EXPECT_EQ(ItDecompress(lines, pieces), 0);
    EXPECT_EQ(ItFillU(lines), form[0].number(1));
    EXPECT_EQ(ItCpyLineU(lines, number, line.data()), 0);
    return line;
  }

  const Bytes structure = {1, 0, 0, 0, 'x', 0, 0xAA, 0xBB};
};

TEST_F(TableWriter, ACutLineKeepsTheFirstByteOfItsClosingRun) {
  for (u32 different = 0; different < 30; ++different) {
    Bytes line(30, ' ');
    if (different != 0) line[different - 1] = 'A';
    EXPECT_EQ(form_of(repeating(1, line)).at(1),
              (Written{kIdCutLine, Bytes(line.begin(), line.begin() + different + 1)}));
  }
}

TEST_F(TableWriter, PlainLinesGoInTheirLogicalOrder) {
  connection().compression_level = 0;
  ITAB_H table = table_with(2, {{1, 1}, {3, 3}});
  std::memset(ItInsLineU(table, 2), 2, 2);
  EXPECT_EQ(form_of(table), (Containers{{kIdTableInfo, numbers({2, 3})},
                                        {kIdLine, {1, 1}},
                                        {kIdLine, {2, 2}},
                                        {kIdLine, {3, 3}}}));
  EXPECT_EQ(form_of(table_with(2)), (Containers{{kIdTableInfo, numbers({2, 0})}}));
  EXPECT_EQ(form_of(repeating(2, Bytes(70000, 5))).at(2), (Written{kIdLine, Bytes(70000, 5)}));
}

TEST_F(TableWriter, ThePaddingBehindTheLastFieldStaysHome) {
  EXPECT_EQ(form_of(repeating(1, structure), padded_structure()),
            (Containers{{kIdTableInfo, numbers({8, 1})}, {kIdLine, {1, 0, 0, 0, 'x', 0}}}));
  const Containers compressed = form_of(repeating(1000, structure), padded_structure());
  EXPECT_EQ(compressed.at(1), (Written{kIdUsedLength, numbers({6})}));
  EXPECT_EQ(expanded_line(compressed, 1000), structure);
}

TEST_F(TableWriter, ANarrowPartnerGetsEveryFormInItsLayout) {
  use_narrow_partner();
  EXPECT_EQ(form_of(repeating(1, bytes_of(u"ABC   ")), ZOPTYPE_CHAR),
            (Containers{{kIdTableInfo, numbers({6, 1})}, {kIdCutLine, bytes_of("ABC ")}}));
  EXPECT_EQ(form_of(repeating(1, structure), padded_structure()).at(1),
            (Written{kIdLine, {1, 0, 0, 0, 'x'}}));
  EXPECT_EQ(form_of(repeating(1000, structure), padded_structure()).at(1),
            (Written{kIdUsedLength, numbers({5})}));
  EXPECT_EQ(expanded_line(form_of(repeating(1000, bytes_of(u"ABCD")), ZOPTYPE_CHAR), 1000),
            bytes_of("ABCD"));

  connection().conversion.ignore_errors = 0;
  for (const u32 count : {1, 4000, 1}) {
    EXPECT_EQ(put(repeating(count, bytes_of(u"\u4E00")), ZOPTYPE_CHAR), ZOPIO_ERROR_CONVERSION);
  }
}

// Behind the 6 bytes that this program knows, a line of the partner's may have further fields.
TEST_F(TableWriter, ThePartnersOwnFieldsGoBackUnlessTheyAreEmptyOrForeign) {
  const Bytes known = {1, 0, 0, 0, 'x', 0}, empty = known + Bytes(6),
              full = known + Bytes(5) + Bytes{7}, padded = known + Bytes{7, 7},
              stray = padded + Bytes(4);
  const auto lines_of = [&](std::vector<Bytes> lines) {
    Containers form = form_of(table_with(12, lines), padded_structure());
    std::vector<Bytes> sent_lines;
    for (auto line = form.begin() + 1; line != form.end(); ++line) {
      EXPECT_EQ(line->id, kIdLine);
      sent_lines.push_back(line->data);
    }
    return sent_lines;
  };
  EXPECT_EQ(lines_of({empty, empty}), (std::vector{known, known}));
  EXPECT_EQ(lines_of({full, empty}), (std::vector{full, known}));
  EXPECT_EQ(lines_of({stray, empty}), (std::vector{padded, known}));
  std::vector<Bytes> many(1000, full);
  many.back() = empty;
  EXPECT_EQ(lines_of(many).back(), known);
  connection().format.needs_conversion = true;
  EXPECT_EQ(lines_of({full, empty}), (std::vector{known, known}));
  zop_settings.no_add_field = true;
  connection().compression_level = 0;
  EXPECT_EQ(lines_of({full, empty}), (std::vector{full, empty}));
}

TEST_F(TableWriter, OnlyWhatIsLargeAndShrinksIsCompressed) {
  const auto compresses = [&](ITAB_H table) {
    return form_of(table).back().id == kIdCompressedEnd;
  };
  EXPECT_TRUE(compresses(repeating(8000, {1})));
  EXPECT_FALSE(compresses(repeating(7999, {1})));
  Bytes noise(9000);
  std::ranges::generate(noise, std::mt19937());
  EXPECT_FALSE(compresses(repeating(1, noise)));

  connection().wide_area = true;
  EXPECT_TRUE(compresses(repeating(251, {1})));
  EXPECT_FALSE(compresses(repeating(250, {1})));
  connection().no_compression = true;
  EXPECT_FALSE(compresses(repeating(8000, {1})));
}

TEST_F(TableWriter, WithoutMemoryForCompressionTheLinesGoAsTheyAre) {
  ITAB_H table = repeating(100, Bytes(80, 1));
  for (u32 blocks = 0; blocks < 8; ++blocks) {
    const ScarceMemory scarce(blocks);
    const Containers form = form_of(table);
    EXPECT_EQ(form.size(), form.back().id == kIdCompressedEnd ? 3u : 101u);
  }
}

TEST_F(TableWriter, AFailedPieceIsFinal) {
  Bytes noise(20000);
  std::ranges::generate(noise, std::mt19937());
  transport.failures["write"] = ZOPIO_ERROR_SYSERROR;
  bool not_sent = true;
  EXPECT_EQ(zop_send_table_lz(handle, repeating(1, noise + Bytes(9000)), 0, 29000, 29000,
                              ZOPTYPE_BYTE, nullptr, &not_sent),
            ZOPIO_ERROR_SYSERROR);
  EXPECT_FALSE(not_sent);
}

TEST_F(TableWriter, APartnerInTheSameProcessGetsTheHandle) {
  ScriptedTransport same_process(16000, kTypeSameProcess);
  const ZOP_HANDLE near = same_process.open();
  ITAB_H table = repeating(3, {1, 2});
  ASSERT_EQ(zop_send_table_param(near, table, ZOPTYPE_BYTE, 0, nullptr), ZOPIO_OK);
  ox_zopflush(near);
  Bytes reference(112);
  std::memcpy(reference.data(), &table, sizeof(ITAB_H));
  EXPECT_EQ(containers_in(same_process.written()),
            (Containers{{kIdTableInfo, numbers({2, 3})}, {kIdTableReference, reference}}));
}

}  // namespace table_writer_test
