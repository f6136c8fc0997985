// Names, places, and what a program learns about a partner's functions and structures.
#include "core/trace_files.h"
#include "services/metadata/field_layout.h"
#include "services/metadata/test_metadata_server.h"

namespace metadata_test {

using Numbers = std::vector<std::array<i32, 6>>;  // offset and length in each layout

template <class Row>
Numbers places_in(ITAB_H table) {
  Numbers places;
  for (const Row& r : rows_of<const Row>(table)) {
    places.push_back(
        {r.offset_b1, r.length_b1, r.offset_b2, r.length_b2, r.offset_b4, r.length_b4});
  }
  return places;
}

// ---- Names and places ---------------------------------------------------------------------------

using FieldLayout = ConnectionTest;

TEST_F(FieldLayout, NamesBecomeIdentifiers) {
  const std::pair<TextView, TextView> cases[] = {
      {u"MARA", u"MARA"}, {u"/BIC/X", u"X_BIC_X_X"}, {u"1ABC", u"DG_ABC"}, {u"A-B", u"A_S_B"},
      {u"  ", u""},       {u" A_1 B", u"A_1"},       {u"#$%", u"N__D__P_"}};
  VEM_UC identifier[20];
  for (const auto& [name, expected] : cases) {
    EXPECT_EQ(ZopNormalizeTabOrFldNameU(name.data(), name.size(), identifier, 20), expected.size());
    EXPECT_EQ(TextView(identifier), expected);
  }
  identifier[4] = u'!';
  EXPECT_EQ(ZopNormalizeTabOrFldNameU(u"A-B", 3, identifier, 4), 3u);
  EXPECT_EQ(TextView(identifier, 5), TextView(u"A_S\0!", 5));
}

TEST_F(FieldLayout, PlacesThatCannotBeAreRefused) {
  const struct {
    VEM_UC letter;
    i32 char_size, end, offset, length;
    PlacingResult result;
  } cases[] = {{u'I', 1, 0, 2, 4, kBadPlace},      {u'I', 1, 1, 2, 4, kInsideAlignment},
               {u'I', 1, 8, 4, 4, kBadPlace},      {u'D', 2, 0, 0, 16, kPlaced},
               {u'D', 1, 0, 0, 16, kBadPlace},     {u'C', 4, 0, 2, 4, kBadPlace},
               {u'q', 1, 4, 4, 8, kPlaced},        {u'q', 1, 1, 4, 8, kInsideAlignment},
               {u'X', 1, 0, 0, -1, kBadPlace},     {u'X', 1, 8, 8, INT32_MAX, kBadPlace},
               {u'X', 3, 0, 0, 1, kNoSuchCharSize}};
  for (const auto& c : cases) {
    ZOP_FLDS_U row = {.fieldname = u"F"};
    place_of(row, c.char_size).offset = c.offset;
    place_of(row, c.char_size).length = c.length;
    LayoutState layout = {.end = c.end};
    Filler filler = {};
    EXPECT_EQ(Compute1Field(c.char_size, nullptr, true, {}, &filler, &layout, &row,
                            {.type = zop_meta_type_index(c.letter)}),
              c.result)
        << &c - cases;
  }
  EXPECT_TRUE(
      contains(error_file(), "genh:<>: \"c1 Alignment error at field F Offset 2, Align 4."));
}

TEST_F(FieldLayout, EachLetterHasItsAlignmentsAndLength) {
  const struct {
    TextView letters;
    i32 placement, alignment, length;  // for four bytes a character; 0: any length
  } cases[] = {{u"CN", 4, 4, 0},    {u"D", 4, 4, 32},  {u"T", 4, 4, 24}, {u"PXu", 1, 1, 0},
               {u"hF", 8, 8, 8},    {u"I", 4, 4, 4},   {u"s", 2, 2, 2},  {u"b", 1, 1, 1},
               {u"W", 2, 2, 0},     {u"12", 2, 2, 12}, {u"v", 8, 1, 0},  {u"q", 8, 4, 8},
               {u"rogylm", 4, 4, 8}};
  for (const auto& [letters, placement, alignment, length] : cases) {
    for (const VEM_UC letter : letters) {
      SCOPED_TRACE(static_cast<char>(letter));
      ZOP_FLDS_U row = {};
      LayoutState layout;
      const auto place_behind_a_byte = [&](i32 bytes) {
        row.length_b4 = bytes;
        layout = {.end = 1};
        Filler filler = {};
        return Compute1Field(4, nullptr, false, {}, &filler, &layout, &row,
                             {.type = zop_meta_type_index(letter)});
      };
      EXPECT_EQ(place_behind_a_byte(length + 4), length == 0 ? kPlaced : kBadPlace);
      ASSERT_EQ(place_behind_a_byte(length), kPlaced);
      EXPECT_EQ(std::pair(row.offset_b4, layout.alignment), std::pair(placement, alignment));
    }
  }
}

// ---- Functions ----------------------------------------------------------------------------------

class FunctionMetadata : public MetadataTest {
 protected:
  ZOP_RC ask(const VEM_UC* name = u"z_book") {
    ITAB_H result;
    const ZOP_RC rc = ZopGetFunctionInfoAsTableU(client, name, &result, &key);
    table.reset(result);
    return rc;
  }
  ZOP_U_FUNINT& row(u32 index) { return rows_of<ZOP_U_FUNINT>(table.get())[index]; }
  Numbers places() const { return places_in<ZOP_U_FUNINT>(table.get()); }

  OwnedTable table;
  VEM_UC* key = nullptr;
};

TEST_F(FunctionMetadata, PlacesEveryKindOfParameter) {
  interfaces[u"Z_BOOK"] = {
      {u'I', u"NAME", u'C', 20},   {u'X', u"FULL", u'C', 4},   {u'E', u"DAY", u'D', 16},
      {u'T', u"SEATS", u'u', 400}, {u'I', u"NOTE", u'g', 0},   {u'I', u"PRICE", u'P', 3},
      {u'I', u"ANY", u' ', 0},     {u'I', u"FLIGHT", u'u', 6}, {u'I', u"OLD", u' ', 12}};
  start();
  zop_set_trace(client, 1);
  ASSERT_EQ(ask(), ZOP_OK);
  EXPECT_EQ(places(), (Numbers{{0, 10, 0, 20, 0, 40},
                               {0, 0, 0, 0, 0, 0},
                               {16, 8, 24, 16, 40, 32},
                               {24, 8, 40, 8, 72, 8},
                               {32, 8, 48, 8, 80, 8},
                               {40, 3, 56, 3, 88, 3},
                               {48, 8, 64, 8, 96, 16},
                               {56, 6, 72, 6, 112, 12},
                               {64, 12, 80, 12, 128, 24}}));
  EXPECT_EQ((std::u16string{row(1).exid, row(6).exid, row(8).exid}), u"  u");
  EXPECT_EQ(name_in(row(0).paramtext), u"Text");
  EXPECT_EQ(row(0).position, 7);
  EXPECT_TRUE(contains(trace_file(), "I:NAME  :A_LONG_TABLE_NAME-FIELD\tC    2    10     0    20"));
}

TEST_F(FunctionMetadata, OlderPartnersCountSingleBytesAndKnowNoOptionalParameters) {
  interfaces[u"Z_BOOK"] = {{u'I', u"NAME", u'C', 10, u"'X'"}, {u'I', u"ANY", u' ', 0}};
  const struct {
    TextView release, tabname, text;
    VEM_UC optional;
  } cases[] = {{u"31H ", u"A_LONG_TAB", u"", u'X'},
               {u"46C ", u"A_LONG_TABLE_NAME", u"Text", u'X'},
               {u"500 ", u"A_LONG_TABLE_NAME", u"Text", u' '}};
  for (const auto& c : cases) {
    start_older_partner(c.release);
    ASSERT_EQ(ask(), ZOP_OK);
    EXPECT_EQ(places(), (Numbers{{0, 10, 0, 20, 0, 40}, {16, 8, 24, 16, 40, 32}}));
    EXPECT_EQ(without_trailing_blanks({row(0).tabname, 30}), c.tabname);
    EXPECT_EQ(name_in(row(0).paramtext), c.text);
    EXPECT_EQ(row(0).optional, c.optional);
    EXPECT_EQ(row(1).optional, u' ');
  }
}

TEST_F(FunctionMetadata, AnUnknownLetterIsReportedAndWidenedAsAStructure) {
  interfaces[u"Z_BOOK"] = {{u'I', u"ODD", u'?', 3}, {u'I', u"AT", u'T', 6}, {u'I', u"N", u'N', 5}};
  start_older_partner();
  testing::internal::CaptureStdout();
  ASSERT_EQ(ask(), ZOP_OK);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "\n#error  \"type ? unknown.\"\n");
  EXPECT_EQ(places(),
            (Numbers{{0, 3, 0, 6, 0, 12}, {8, 6, 8, 12, 16, 24}, {16, 5, 24, 10, 40, 20}}));
  EXPECT_EQ(ZopAlignFunctionInterfaceU(client, u"z_book", table.get()), ZOP_INVALID_PARAMETER);
  EXPECT_TRUE(contains(error_file(), " Unknown EXID ?\n"));
}

TEST_F(FunctionMetadata, MayBeTheFirstCallOfAConnection) {
  interfaces[u"Z_BOOK"] = {{u'I', u"COUNT", u'I', 4}};
  connect();
  ASSERT_EQ(ask(), ZOP_OK);
  EXPECT_EQ(places(), (Numbers{{0, 4, 0, 4, 0, 4}}));
  EXPECT_EQ(name_in(row(0).tabname), u"A_LONG_TABLE_NAME");
}

TEST_F(FunctionMetadata, MayBeTheOnlyCallOfARegisteredProgram) {
  interfaces[u"Z_BOOK"] = {{u'I', u"COUNT", u'I', 4}};
  start_program_of_one_call();
  ASSERT_EQ(ask(), ZOP_OK);
  EXPECT_EQ(places(), (Numbers{{0, 4, 0, 4, 0, 4}}));
  EXPECT_EQ(name_in(row(0).tabname), u"A_LONG_TABLE_NAME");
}

TEST_F(FunctionMetadata, FailuresGiveNoTable) {
  interfaces = {{u"EMPTY", {}},
                {u"NEGATIVE", {{u'I', u"A", u'X', -1}}},
                {u"HUGE", {{u'I', u"A", u'C', 1 << 30}}}};
  start();
  EXPECT_EQ(ask(), ZOP_EXCEPTION);
  EXPECT_EQ(text_or_empty(key), u"FU_NOT_FOUND");
  EXPECT_EQ(ask(nullptr), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ask(u"NEGATIVE"), ZOP_FAILURE);
  EXPECT_EQ(ask(u"HUGE"), ZOP_FAILURE);
  EXPECT_EQ(table, nullptr);
  ASSERT_EQ(ask(u"EMPTY"), ZOP_OK);
  EXPECT_EQ(ItFillU(table.get()), 0u);
}

TEST_F(FunctionMetadata, ChangedRowsArePlacedAnewEvenWhenOneIsWrong) {
  interfaces[u"Z_BOOK"] = {{u'I', u"A", u'X', 1}, {u'X', u"B", u' ', 0}, {u'I', u"C", u'X', 1}};
  start();
  ASSERT_EQ(ask(), ZOP_OK);
  row(0).length_b2 = 9;
  row(2).exid = u'h';
  EXPECT_EQ(ZopAlignFunctionInterfaceU(client, u"z_book", table.get()), ZOP_OK);
  EXPECT_EQ(places(), (Numbers{{0, 1, 0, 9, 0, 1}, {}, {8, 8, 16, 8, 8, 8}}));
  row(0).exid = u' ';
  row(0).length_b1 = 20;
  EXPECT_EQ(ZopAlignFunctionInterfaceU(client, u"z_book", table.get()), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(row(2).offset_b1, 24);
  EXPECT_TRUE(contains(error_file(), "ZopAlignFunctionInterface, Z_BOOK line 1 A "));
  EXPECT_EQ(ZopAlignFunctionInterfaceU(client, u"", text_table(4, {u"I"}).get()),
            ZOP_INVALID_PARAMETER);
}

// ---- Structures ---------------------------------------------------------------------------------

class StructureMetadata : public MetadataTest {
 protected:
  StructureMetadata() {
    structures[u"LINE"] = {
        {16, 24, 44}, {{u"NAME", u'C', 0, 10, 0, 20, 0, 40}, {u"N", u'I', 12, 4, 20, 4, 40, 4}}};
    structures[u"LINES"] = structures[u"LINE"];
    structures[u"LINES"].fields.insert(structures[u"LINES"].fields.begin(), {u"", u'L'});
  }

  ZOP_RC ask(const VEM_UC* name) {
    ITAB_H result;
    const ZOP_RC rc =
        ZopGetStructureInfoAsTableU(client, name, &result, nullptr, &type, &lengths[0], &lengths[1],
                                    &lengths[2], id.data(), &key);
    table.reset(result);
    return rc;
  }
  ZOP_RC ask_flat(const VEM_UC* name, bool install) {
    return ZopGetStructureInfoFlatU(client, name, install, nullptr, nullptr, &count, &elements,
                                    &type, &lengths[0], &lengths[1], &lengths[2], id.data(),
                                    &handle, &key);
  }
  Numbers places() const { return places_in<ZOP_FLDS_U>(table.get()); }
  std::vector<std::u16string> names() const {
    std::vector<std::u16string> all;
    for (auto& row : rows_of<const ZOP_FLDS_U>(table.get()))
      all.emplace_back(name_in(row.fieldname));
    return all;
  }
  void expect_line(const VEM_UC* name, u32 expected_type) {
    ASSERT_EQ(ask(name), ZOP_OK);
    EXPECT_EQ(type, expected_type);
    EXPECT_EQ(places(), (Numbers{{0, 10, 0, 20, 0, 40}, {12, 4, 20, 4, 40, 4}}));
    EXPECT_EQ(lengths, structures[u"LINE"].lengths);
    EXPECT_EQ(key, nullptr);
  }

  OwnedTable table;
  u32 type, count, handle;
  PerLayout<u32> lengths;
  Uuid id;
  ZOP_UNICODE_TYPE_ELEMENT* elements;
  VEM_UC* key;
};

TEST_F(StructureMetadata, OfAStructureAndOfATableType) {
  start();
  zop_set_trace(client, 1);
  expect_line(u"line", ZOPTYPE_STRUCTURE);
  expect_line(u"lines", ZOPTYPE_ITAB);
  EXPECT_EQ(id, structures[u"LINE"].id);
  EXPECT_EQ(asked, (std::vector<std::u16string>{kUnicode, u"LINE", u"LINES", u"LINES", u"LINE"}));
  EXPECT_TRUE(contains(trace_file(), "(LINES): T 2 fields l_1:16 l_2:24 l_4:44\n"));
}

TEST_F(StructureMetadata, MayBeTheOnlyCallOfARegisteredProgram) {
  start_program_of_one_call();
  expect_line(u"LINE", ZOPTYPE_STRUCTURE);
  hang_up();
  start_program_of_one_call();
  EXPECT_EQ(ask(u"NONE"), ZOP_EXCEPTION);
  EXPECT_EQ(text_or_empty(key), u"TABLE_NOT_ACTIVE");
}

TEST_F(StructureMetadata, AnUnknownNameKeepsTheFirstException) {
  start();
  EXPECT_EQ(ask(std::u16string(40, u'a').c_str()), ZOP_EXCEPTION);
  EXPECT_EQ(text_or_empty(key), u"TABLE_NOT_ACTIVE");
  EXPECT_EQ(asked.back(), std::u16string(30, u'A'));
  EXPECT_EQ(table, nullptr);
  EXPECT_EQ(ask(nullptr), ZOP_INVALID_PARAMETER);
}

TEST_F(StructureMetadata, OlderPartnersAreProbedOnceAndTheirLayoutsWorkedOut) {
  for (const TextView release : {u"46C ", u"31H "}) {
    start_older_partner(release);
    asked.clear();
    expect_line(u"LINE", ZOPTYPE_STRUCTURE);
    EXPECT_EQ(TextView(zop_get_message()), u"");
    expect_line(u"LINES", ZOPTYPE_ITAB);
    EXPECT_EQ(id, Uuid{});
    EXPECT_EQ(asked, (std::vector<std::u16string>{kUnicode, u"LINE", u"LINES"}));
    EXPECT_EQ(ask(u"NONE"), ZOP_FAILURE);
    EXPECT_EQ(text_or_empty(key), u"NOT_FOUND");
  }
}

TEST_F(StructureMetadata, ASubstructureKeepsItsAlignmentInAllLayouts) {
  structures[u"S"] = {
      {24}, {{u"A", u'C', 0, 1}, {u"SUB", u'u', 8, 16}, {u"B", u'C', 8, 1}, {u"F", u'F', 16, 8}}};
  start_older_partner();
  ASSERT_EQ(ask(u"S"), ZOP_OK);
  EXPECT_EQ(names(), (std::vector<std::u16string>{u"A", u"B", u"F"}));
  EXPECT_EQ(places(), (Numbers{{0, 1, 0, 2, 0, 4}, {8, 1, 8, 2, 8, 4}, {16, 8, 16, 8, 16, 8}}));
}

TEST_F(StructureMetadata, RepeatedNamesGetThoseOfTheirSubstructures) {
  std::vector<Field> fields = {{u"X", u'X', 0, 1},
                               {u"OUTER", u'u', 1, 3},
                               {u"INNER", u'u', 1, 1},
                               {u"X", u'X', 1, 1},
                               {u"X", u'X', 2, 1}};
  fields.insert(fields.end(), 12, {u"A_NAME_OF_THIRTY_CHARACTERS_30", u'u', 3, 1});
  fields.insert(fields.end(), {{u"X", u'X', 3, 1}, {u"Y", u'X', 4, 1}});
  structures[u"S"] = {{5}, fields};
  start_older_partner();
  ASSERT_EQ(ask(u"S"), ZOP_OK);
  EXPECT_EQ(names(), (std::vector<std::u16string>{u"X", u"OUTER-INNER-X", u"OUTER-X",
                                                  u"F0018OF_THIRTY_CHARACTERS_30-X", u"Y"}));
}

TEST_F(StructureMetadata, ALayoutThatContradictsItselfGivesNoTable) {
  structures = {{u"LENGTH", {{5}, {{u"A", u'I', 0, 4}}}},
                {u"OVERLAP", {{3}, {{u"A", u'X', 0, 2}, {u"B", u'X', 1, 2}}}},
                {u"HUGE", {{1 << 30}, {{u"A", u'C', 0, 1 << 30}}}}};
  start_older_partner();
  for (const VEM_UC* name : {u"LENGTH", u"OVERLAP", u"HUGE"}) {
    EXPECT_EQ(ask(name), ZOP_FAILURE);
    EXPECT_EQ(table, nullptr);
  }
  EXPECT_TRUE(contains(error_file(), "genh:LENGTH: \"FinalChecks\""));
}

TEST_F(StructureMetadata, AsAnArrayThatIsInstalled) {
  start();
  ASSERT_EQ(ask_flat(u"LINE", true), ZOP_OK);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(TextView(elements[1].name), u"N");
  const ZOP_UNICODE_TYPE_ELEMENT same[] = {{u"NAME", ZOPTYPE_CHAR, 0, 10, 0, 20, 0, 40, 0},
                                           {u"N", ZOPTYPE_INT, 0, 4, 12, 4, 20, 4, 40}};
  ZOP_TYPEHANDLE expected;
  ASSERT_EQ(ZopInstallUnicodeStructureU(u"LINE", same, 2, 0, nullptr, &expected), ZOP_OK);
  EXPECT_EQ(handle, expected);
  ZopReleaseStructInfoU(elements, nullptr);
}

TEST_F(StructureMetadata, AStringCanBeDescribedButNotInstalled) {
  structures[u"DEEP"] = {{8, 8, 8}, {{u"S", u'g', 0, 8, 0, 8, 0, 8}}};
  structures[u"ODD"] = {{8, 8, 8}, {{u"S", u'?', 0, 8, 0, 8, 0, 8}}};
  start();
  ASSERT_EQ(ask_flat(u"DEEP", false), ZOP_OK);
  EXPECT_EQ(elements[0].type, ZOPTYPE_STRING);
  ZopReleaseStructInfoU(elements, nullptr);
  EXPECT_EQ(ask_flat(u"DEEP", true), ZOP_CALL_NOT_SUPPORTED);
  EXPECT_TRUE(contains(error_file(), "field 0 (S, t:29) holds an address"));
  EXPECT_EQ(std::tuple(count, elements, handle), std::tuple(0u, nullptr, u32{ZOPTYPE_NULL}));
  EXPECT_EQ(ask_flat(u"ODD", false), ZOP_FAILURE);
  EXPECT_TRUE(contains(error_file(), "ZopGetStructInfo (ODD) line 1 invalid Exid ?"));
}

}  // namespace metadata_test
