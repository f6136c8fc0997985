#include "call/structure_conversion.h"

#include <random>

#include "call/front_end_fields.h"
#include "call/structure_views.h"
#include "call/test_structures.h"
#include "core/test_containers.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"
#include "tables/raised_error.h"
#include "zop/tables.h"

namespace structure_conversion_test {

constexpr u8 kOld = 0xEE;

class StructureConversion : public ConnectionTest {
 protected:
  StructureConversion() {
    ox_cnvrscp_init();
    connection.own_code_page = code_page_of(u"4103");
    partner(1, u"1100");
  }
  ~StructureConversion() override { zop_types_free_all(); }

  void partner(u8 char_size, const VEM_UC* page, bool big_endian = false) {
    PartnerFormat& format = connection.format;
    format.char_size = char_size;
    format.header_code_page = format.code_page = code_page_of(page);
    format.byte_order = big_endian ? 2 : 1;
    format.float_format = 1;
    format.byte_order_differs = format.float_format_differs = big_endian;
    format.needs_conversion = format.code_page_differs = format.code_page != code_page_of(u"4103");
  }

  Bytes received(const FieldPlan& plan, const Bytes& bytes, GetCode expected = ZOPGET_OK,
                 Padding padding = Padding::kZeros) {
    Bytes target(plan.length(kOwnLayout), kOld);
    EXPECT_EQ(zop_convert_from_partner(connection, plan, bytes.data(), bytes.size(), target.data(),
                                       target.size(), padding),
              expected);
    return target;
  }

  Bytes sent(const FieldPlan& plan, const Bytes& value, IoCode expected = ZOPIO_OK) {
    Bytes converted(plan.length(layout_for(connection.format.char_size)), kOld);
    EXPECT_EQ(
        zop_convert_to_partner(connection, plan, value.data(), value.size(), converted.data()),
        expected);
    return converted;
  }

  // Offset and length of each element.
  static std::vector<u32> view(Layout layout, ZopValueInfo value) {
    u8 base[64];
    value.address = base;
    ZopValueInfo elements[5];
    u32 count = std::size(elements);
    zop_view_explode(layout, 1, &value, elements, &count);
    std::vector<u32> places;
    for (const ZopValueInfo& element : std::span(elements, count)) {
      places.push_back(static_cast<u8*>(element.address) - base);
      places.push_back(element.capacity);
    }
    return places;
  }

  ScriptedTransport transport;
  ZopCntl& connection = block_of(transport.open());
  const ZOP_TYPEHANDLE record = install({{u"NAME", ZOPTYPE_CHAR, 6},
                                         {u"COUNT", ZOPTYPE_INT, 4},
                                         {u"DIGITS", ZOPTYPE_NUM, 4},
                                         {u"SUM", ZOPTYPE_BCD, 2}});
  const FieldPlan records{record, 0};
  const Bytes own =
      bytes_of(u"aäc") + Bytes{0, 0, 1, 2, 3, 4} + bytes_of(u"42") + Bytes{1, 0x2D, 0, 0};
  const Bytes narrow = {'a', 0xE4, 'c', 0, 1, 2, 3, 4, '4', '2', 1, 0x2D};
};

using Places = std::vector<u32>;

TEST_F(StructureConversion, GoesToANarrowPartnerAndBack) {
  Bytes dirty = own;
  dirty[6] = dirty[19] = kOld;
  EXPECT_EQ(sent(records, dirty), narrow);
  EXPECT_EQ(received(records, narrow), own);
  EXPECT_EQ(received(records, narrow + Bytes(100, 7)), own);
  EXPECT_EQ(sent(FieldPlan(ZOPTYPE_CHAR, 4), bytes_of(u"äb")), (Bytes{0xE4, 'b'}));
}

TEST_F(StructureConversion, OnlyTheReceiverTurnsNumbers) {
  partner(1, u"1100", true);
  EXPECT_EQ(sent(records, own), narrow);
  Bytes turned = own;
  std::reverse(&turned[8], &turned[12]);
  EXPECT_EQ(received(records, narrow), turned);
}

TEST_F(StructureConversion, OnlyTextsAndBytesMayEndEarly) {
  partner(2, u"4103");
  const Bytes cut = received(records, {'a', 0, 0x4E});
  EXPECT_EQ(Bytes(&cut[0], &cut[6]), bytes_of(u"a  "));
  const Bytes terminated = received(records, Bytes(&own[0], &own[14]));
  EXPECT_EQ(Bytes(&terminated[12], &terminated[16]), bytes_of(u"4") + Bytes(2));
  for (const bool big_endian : {false, true}) {
    partner(2, big_endian ? u"4102" : u"4103", big_endian);
    for (const u32 size : {10, 13, 17}) {  // within the INT, the NUM and the BCD
      received(records, Bytes(&own[0], &own[size]), ZOPGET_BAD_PARAMETER);
    }
    partner(1, u"1100", big_endian);
    for (const u32 size : {6, 9, 11}) {
      received(records, Bytes(&narrow[0], &narrow[size]), ZOPGET_BAD_PARAMETER);
    }
  }
}

// An older partner's structure may end with padding, where a field has been added here.
TEST_F(StructureConversion, ThePaddingOfAShorterStructureIsNoPartOfTheNextField) {
  const FieldPlan plan(
      install({{u"I", ZOPTYPE_INT, 4}, {u"C", ZOPTYPE_CHAR, 6}, {u"N", ZOPTYPE_NUM, 8}}), 0);
  const Bytes number = {1, 2, 3, 4};
  const Bytes expected = number + bytes_of(u"abc0000") + Bytes(2);
  EXPECT_EQ(received(plan, number + Bytes{'a', 'b', 'c', 0}), expected);
  partner(2, u"4103");
  EXPECT_EQ(received(plan, number + bytes_of(u"abc") + Bytes(2)), expected);
  received(plan, number + bytes_of(u"abc") + Bytes(4), ZOPGET_BAD_PARAMETER);
}

TEST_F(StructureConversion, WhatLiesWhereAnOlderStructureHasPaddingIsAShorterField) {
  const auto lengthened = [](u32 type, u32 length) {
    return FieldPlan(
        install({{u"I", ZOPTYPE_INT, 4}, {u"C", ZOPTYPE_CHAR, 2}, {u"X", type, length}}), 0);
  };
  const Bytes begin = {1, 2, 3, 4, 'a', 0};
  partner(2, u"4103");
  const FieldPlan text = lengthened(ZOPTYPE_CHAR, 4);
  EXPECT_EQ(received(text, begin + bytes_of(u"X")), begin + bytes_of(u"X ") + Bytes(2));
  EXPECT_EQ(received(text, begin + bytes_of(u"X"), ZOPGET_OK, Padding::kAnyBytes),
            begin + bytes_of(u"  ") + Bytes(2));
  // An older program returns the front of what it was sent, and half a number is none.
  const std::pair<u32, Bytes> whole_or_none[] = {
      {ZOPTYPE_NUM, bytes_of(u"00")},
      {ZOPTYPE_DATE, bytes_of(u"00000000")},
      {ZOPTYPE_BCD, {0, 0, 0, 0x0C}},
  };
  for (const auto& [type, initial] : whole_or_none) {
    const Bytes target = received(lengthened(type, initial.size()), begin + bytes_of(u"4"));
    EXPECT_EQ(Bytes(&target[6], &target[6] + initial.size()), initial) << type;
  }
  // Nor does a text end within a character.
  const FieldPlan longer = lengthened(ZOPTYPE_CHAR, 8);
  const Bytes blank = begin + bytes_of(u"    ") + Bytes(2);
  EXPECT_EQ(received(longer, begin + Bytes{0x3D, 0xD8}), blank);
  partner(1, u"4110");
  EXPECT_EQ(received(longer, {1, 2, 3, 4, 'a', 'X', 'Y', 0xC3}), blank);
}

TEST_F(StructureConversion, FieldsThatDidNotArriveAreInitial) {
  const Bytes initial =
      bytes_of(u"ab ") + Bytes{0, 0, 0, 0, 0, 0} + bytes_of(u"00") + Bytes{0, 0x0C, 0, 0};
  EXPECT_EQ(received(records, {'a', 'b'}), initial);
  partner(2, u"4103");
  EXPECT_EQ(received(records, bytes_of(u"ab")), initial);
  EXPECT_EQ(received(records, Bytes(own.begin(), own.end() - 2)), own);
}

TEST_F(StructureConversion, TextsThatShrinkLeaveBlanks) {
  partner(1, u"4110");
  const Bytes target = received(records, {0xC3, 0xA4, 'b'});
  EXPECT_EQ(Bytes(&target[0], &target[6]), bytes_of(u"äb "));
}

// A page may need fewer bytes than one for each unit, or have no room for the last character.
TEST_F(StructureConversion, TextsThatEndEarlyThereLeaveThePartnersBlanks) {
  const struct {
    const VEM_UC* page;
    TextView text;
    Bytes expected;
  } cases[] = {
      {u"1100", u"😀ab", {'#', 'a', 'b', ' '}}, {u"0100", u"😀ab", {0x7B, 0x81, 0x82, 0x40}},
      {u"4110", u"ab中", {'a', 'b', ' '}},     {u"8000", u"ab中", {'a', 'b', ' '}},
      {u"8000", u"中中c", {0x92, 0x86, ' '}},
  };
  connection.conversion = {.ignore_errors = 1, .replacement = u'#'};
  for (const auto& [page, text, expected] : cases) {
    partner(1, page);
    const u32 length = 2 * text.size();
    EXPECT_EQ(sent(FieldPlan(ZOPTYPE_CHAR, length), bytes_of(text)), expected);
    const FieldPlan plan(install({{u"C", ZOPTYPE_CHAR, length}, {u"I", ZOPTYPE_INT1, 1}}), 0);
    EXPECT_EQ(sent(plan, bytes_of(text) + Bytes{7, 0}), expected + Bytes{7});
  }
  partner(4, u"4105");
  EXPECT_EQ(sent(FieldPlan(ZOPTYPE_CHAR, 4), bytes_of(u"😀")), (Bytes{0, 0xF6, 1, 0, ' ', 0, 0, 0}));
}

TEST_F(StructureConversion, WideTextsKeepTheirUnitsAtEveryPartner) {
  const FieldPlan plan(install({{u"I", ZOPTYPE_INT1, 1},
                                {u"W", ZOPTYPE_WIDE_2, 6},
                                {u"S", ZOPTYPE_WSTRING, 6},
                                {u"N", ZOPTYPE_INT1, 1}}),
                       0);
  const Bytes value = Bytes{1, 0} + bytes_of(u"ab ") + bytes_of(u"cd") + Bytes{0, 0, 2, 0};
  const Bytes turned = {1, 0, 0, 'a', 0, 'b', 0, ' ', 0, 'c', 0, 'd', 0, 0, 2, 0};
  partner(2, u"4102", true);
  EXPECT_EQ(received(plan, turned), value);
  partner(1, u"1100", true);
  EXPECT_EQ(received(plan, turned), value);
  partner(1, u"1100");
  EXPECT_EQ(sent(plan, value), value);
  EXPECT_EQ(received(plan, value), value);

  // An older partner knows only the first field, or has a shorter second one.
  const Bytes initial = Bytes{1, 0} + bytes_of(u"   ") + Bytes(8);
  for (const u8 char_size : {1, 2}) {
    partner(char_size, char_size == 1 ? u"1100" : u"4103");
    EXPECT_EQ(received(plan, {1}), initial);
    EXPECT_EQ(received(plan, {1, 0, ' ', 0}), initial);
  }
}

TEST_F(StructureConversion, FieldsInAndBehindNestedStructuresAreConverted) {
  const ZOP_TYPEHANDLE inner = install({{u"C", ZOPTYPE_CHAR, 2}, {u"S", ZOPTYPE_INT2, 2}});
  const FieldPlan plan(
      install({{u"A", inner}, {u"B", install({{u"IN", inner}})}, {u"F", ZOPTYPE_FLOAT, 8}}), 0);
  partner(2, u"4102", true);
  EXPECT_EQ(received(plan, {0, 'x', 1, 2, 0, 'y', 3, 4, 0x3F, 0xF8, 0, 0, 0, 0, 0, 0}),
            (Bytes{'x', 0, 2, 1, 'y', 0, 4, 3, 0, 0, 0, 0, 0, 0, 0xF8, 0x3F}));
  EXPECT_EQ(received(plan, {}), (Bytes{' ', 0, 0, 0, ' ', 0} + Bytes(10, 0)));
}

TEST_F(StructureConversion, ANestedStructureHasItsOwnPlacesAtThePartner) {
  const ZOP_TYPEHANDLE inner = install({{u"C", ZOPTYPE_CHAR, 4}, {u"I", ZOPTYPE_INT, 4}});
  const Bytes value = bytes_of(u"ab") + Bytes{1, 2, 3, 4} + bytes_of(u"cd");
  const FieldPlan plan(install({{u"S", inner}, {u"C", ZOPTYPE_CHAR, 4}}), 0);
  const Bytes there = {'a', 'b', 0, 0, 1, 2, 3, 4, 'c', 'd', 0, 0};
  EXPECT_EQ(sent(plan, value), there);
  EXPECT_EQ(received(plan, there), value);

  const auto in_place_of = [&](u32 length) {
    return FieldPlan(install_unicode({{u"S", inner, 0, length, 0, 8, 0, 12, 0},
                                      {u"C", ZOPTYPE_CHAR, 0, 2, length, 4, 8, 8, 12}}),
                     0);
  };
  EXPECT_EQ(sent(in_place_of(8), value), there);
  for (const u32 unknown : {4, 12}) {
    sent(in_place_of(unknown), value, ZOPIO_ERROR_CONVERSION);
    received(in_place_of(unknown), there, ZOPGET_STRUCTURE_CONVERSION);
  }
}

TEST_F(StructureConversion, FourBytesACharacterNeedPlacesThatWereTold) {
  partner(4, u"4105");
  const Bytes value = bytes_of(u"ab") + Bytes{1, 2, 3, 4};
  const Bytes there = {'a', 0, 0, 0, 'b', 0, 0, 0, 1, 2, 3, 4};
  const FieldPlan told(install_unicode({{u"C", ZOPTYPE_CHAR, 0, 2, 0, 4, 0, 8, 0},
                                        {u"I", ZOPTYPE_INT, 0, 4, 4, 4, 4, 4, 8}}),
                       0);
  EXPECT_EQ(sent(told, value), there);
  EXPECT_EQ(received(told, there), value);
  sent(records, own, ZOPIO_ERROR_CONVERSION);
  received(records, own, ZOPGET_STRUCTURE_CONVERSION);
  EXPECT_TRUE(contains(error_file(), "where the partner has its texts is not known"));

  const Bytes described = varints({2, ZOPTYPE_INT2, 2, ZOPTYPE_CHAR, 4});
  received(FieldPlan(described_value(nullptr, 6, described), 4), Bytes(6),
           ZOPGET_STRUCTURE_CONVERSION);
  const FieldPlan numbers(install({{u"I", ZOPTYPE_INT, 4}, {u"B", ZOPTYPE_BYTE, 4}}), 0);
  EXPECT_EQ(received(numbers, sent(numbers, Bytes(8, 7))), Bytes(8, 7));
  EXPECT_EQ(sent(FieldPlan(ZOPTYPE_CHAR, 4), bytes_of(u"ab")), Bytes(&there[0], &there[8]));
}

TEST_F(StructureConversion, AFailureNamesItsField) {
  connection.conversion = {};
  Bytes foreign = own;
  foreign[13] = 0x4E;
  sent(records, foreign, ZOPIO_ERROR_CONVERSION);
  EXPECT_EQ(zop_get_field_index(), 2);

  zop_set_field_index(0);
  partner(1, u"4110");
  received(records, {'a', 'b', 'c', 0, 0, 0, 0, 0, 0xFF, 0xFF}, ZOPGET_STRUCTURE_CONVERSION);
  EXPECT_EQ(zop_get_field_index(), 2);

  partner(1, u"1100");
  connection.conversion = {.ignore_errors = 1, .replacement = u'中'};
  sent(records, foreign, ZOPIO_ERROR_REPLACEMENT);
}

TEST_F(StructureConversion, WhatThePartnerCannotDescribeEndsOnlyTheReceive) {
  partner(2, u"4102", true);
  const Bytes unknown_type = varints({1, ZOPTYPE_NULL, 4});
  ZopValueInfo value = described_value(nullptr, 4, unknown_type);
  received(FieldPlan(value, 2), Bytes(4), ZOPGET_INVALID);
  EXPECT_TRUE(contains(error_file(), "CALL_FUNCTION_ILLEGAL_DATA_TYP 14\n"));
  value.description.desc_kind = kDescribedByTypeId;
  received(FieldPlan(value, 2), Bytes(4), ZOPGET_INVALID);
  EXPECT_TRUE(contains(error_file(), "CALL_FUNCTION_VIEW_DRIVER 3\n"));
  EXPECT_EQ(error_of([&] { zopext_get_len(kOwnLayout, &value, 2); }).id,
            u"CALL_FUNCTION_VIEW_DRIVER");
}

TEST_F(StructureConversion, NoAddressTravels) {
  const Bytes described = varints({2, ZOPTYPE_STRING, 8, ZOPTYPE_INT2, 2});
  const Bytes arrived = Bytes(8, 0) + Bytes{7, 7} + Bytes(2, 0);
  for (const u8 char_size : {1, 2}) {
    for (const bool big_endian : {false, true}) {
      partner(char_size, char_size == 1 ? u"1100" : big_endian ? u"4102" : u"4103", big_endian);
      const FieldPlan plan(described_value(nullptr, 12, described), char_size);
      EXPECT_EQ(received(plan, Bytes(10, 7)), arrived);
    }
  }
  EXPECT_EQ(sent(FieldPlan(ZOPTYPE_STRING, 8), Bytes(8, 7)), Bytes(8, 0));
}

TEST_F(StructureConversion, ReceivedDescriptionsAreBounded) {
  const Bytes refused[] = {
      {},
      {0x80},
      varints({2, ZOPTYPE_INT, 4, ZOPTYPE_INT}),
      varints({kMostDescribedFields + 1}) + Bytes(2 * kMostDescribedFields + 2),
      varints({1, ZOPTYPE_STRUCTURE, 4}),
      varints({1, 31, 4}),
      varints({1, ZOPTYPE_CHAR, 0x80000000}),
      varints({2, ZOPTYPE_BYTE, 0x7FFFFFF0, ZOPTYPE_BYTE, 0x80000020}),
  };
  for (const Bytes& description : refused) {
    EXPECT_EQ(zop_check_description(0, description), ZOPGET_INVALID) << &description - refused;
  }
  EXPECT_TRUE(contains(error_file(), "CALL_FUNCTION_VIEW_TOO_MUCH 5 10001\n"));
  EXPECT_EQ(zop_check_description(0, varints({1, ZOPTYPE_CHAR, 1000000})), ZOPGET_OK);
}

TEST_F(StructureConversion, NoDescriptionReachesBeyondItsTarget) {
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    const u8 char_size = 1 + round % 2;
    partner(char_size, char_size == 1 ? u"1100" : u"4102", true);
    Bytes description = {static_cast<u8>(random() % 6)};
    for (u32 i = random() % 12; i > 0; --i) {
      description.push_back(random() % 16 == 0 ? random() : random() % 11);
    }
    const Bytes bytes(random() % 40, 'a');
    const u32 capacity = random() % 40;
    Bytes target(capacity + 8, kOld);
    const FieldPlan plan(described_value(nullptr, capacity, description), char_size);
    zop_convert_from_partner(connection, plan, bytes.data(), bytes.size(), target.data(), capacity);
    ASSERT_EQ(Bytes(target.end() - 8, target.end()), Bytes(8, kOld)) << round;
    ASSERT_EQ(std::ranges::count(target, kOld), 8) << round;
  }
}

TEST_F(StructureConversion, ANarrowPartnersFieldsAndPaddingFindTheirPlaces) {
  const struct {
    Bytes description;
    Places own, narrow;
    u32 length;
  } cases[] = {
      {varints({2, ZOPTYPE_CHAR, 3, ZOPTYPE_INT, 4}), {0, 6, 8, 4}, {0, 3, 4, 4}, 12},
      {varints({3, ZOPTYPE_CHAR, 1, ZOPTYPE_PADDING, 1, ZOPTYPE_INT2, 2}),
       {0, 2, 2, 0, 2, 2},
       {0, 1, 1, 1, 2, 2},
       4},
      {varints({3, ZOPTYPE_CHAR, 1, ZOPTYPE_PADDING, 3, ZOPTYPE_CHAR, 1}),
       {0, 2, 2, 2, 4, 2},
       {0, 1, 1, 3, 4, 1},
       6},
      {varints({3, ZOPTYPE_INT, 4, ZOPTYPE_CHAR, 1, ZOPTYPE_PADDING, 3}),
       {0, 4, 4, 2, 6, 3},
       {0, 4, 4, 1, 5, 3},
       12},
  };
  for (const auto& expected : cases) {
    const ZopValueInfo value = described_value(nullptr, 64, expected.description);
    EXPECT_EQ(view(kOwnLayout, value), expected.own);
    EXPECT_EQ(view(kNarrowLayout, value), expected.narrow);
    EXPECT_EQ(zopext_get_len(kOwnLayout, &value, 1), expected.length);
  }
}

TEST_F(StructureConversion, AViewEndsWithWhatWasReceived) {
  ZopValueInfo value;
  zop_valinfo_set_type(&value, nullptr, 20, ZOPTYPE_STRUCTURE, TypeHandleToRudi(record));
  value.received = 10;
  EXPECT_EQ(view(kOwnLayout, value), (Places{0, 6, 8, 2}));
  const Bytes six_fields = varints({6}) + Bytes(12, ZOPTYPE_BYTE);
  EXPECT_EQ(error_of([&] { view(kOwnLayout, described_value(nullptr, 64, six_fields)); }).id,
            u"CALL_FUNCTION_VIEW_TOO_MUCH");
}

TEST_F(StructureConversion, ViewsConvertLikePlans) {
  Bytes bytes = narrow + Bytes(8, kOld);
  ZopValueInfo value;
  zop_valinfo_set_type(&value, bytes.data(), 20, ZOPTYPE_STRUCTURE, TypeHandleToRudi(record));
  value.received = narrow.size();
  EXPECT_EQ(zop_convert_view(connection.handle, &value, nullptr), ZOPGET_OK);
  EXPECT_EQ(bytes, own);

  Bytes back(narrow.size());
  ZopValueInfo sources[4], targets[4];
  u32 count = 4;
  value.received = 0;
  zop_view_explode(kOwnLayout, 1, &value, sources, &count);
  value.address = back.data();
  zop_view_explode(kNarrowLayout, 1, &value, targets, &count);
  EXPECT_EQ(zop_convert_struct_out(&connection, back.data(), bytes.data(), targets, sources, count,
                                   false, 0),
            kValueConverted);
  EXPECT_EQ(back, narrow);

  std::ranges::fill(bytes, 0);
  const i64 distance = std::intptr_t(back.data()) - std::intptr_t(bytes.data());
  const auto convert_in = [&](i64 expected_distance) {
    return zop_convert_struct_in(&connection, bytes.data(), back.data(), sources, targets, count,
                                 true, expected_distance);
  };
  EXPECT_EQ(convert_in(-distance), kValueMisplaced);
  EXPECT_EQ(convert_in(distance), kValueConverted);
  EXPECT_EQ(bytes, own);

  partner(2, u"4102");
  value.address = bytes.data();
  value.received = 20;
  const auto fails_on_digits = [](ZOP_HANDLE, ZopValueInfo* field) {
    return field->type == ZOPTYPE_NUM ? ZOPGET_FIELD_CONVERSION : ZOPGET_OK;
  };
  EXPECT_EQ(zop_convert_view(connection.handle, &value, fails_on_digits),
            ZOPGET_STRUCTURE_CONVERSION);
  EXPECT_EQ(zop_get_field_index(), 2);
  EXPECT_EQ(zop_check_guard_words(), 0u);
}

TEST_F(StructureConversion, EachTypeHasItsInitialContents) {
  const std::pair<u32, Bytes> cases[] = {
      {ZOPTYPE_CHAR, bytes_of(u"  ")}, {ZOPTYPE_TIME, bytes_of(u"000000")},
      {ZOPTYPE_BCD, {0, 0, 0x0C}},     {ZOPTYPE_INT2, {0, 0}},
      {ZOPTYPE_WIDE_4, {32, 0, 0, 0}}, {ZOPTYPE_STRING, Bytes(8, kOld)},
  };
  for (const auto& [type, expected] : cases) {
    Bytes bytes(expected.size(), kOld);
    ZopValueInfo value;
    zop_valinfo_init(&value, bytes.data(), bytes.size(), type);
    EXPECT_EQ(zop_clear_value(&value, 2), type == ZOPTYPE_STRING ? ZOPGET_CONVERSION : ZOPGET_OK);
    EXPECT_EQ(bytes, expected) << type;
  }
  Bytes bytes(20, kOld);
  ZopValueInfo value;
  zop_valinfo_set_type(&value, bytes.data(), 20, ZOPTYPE_STRUCTURE, TypeHandleToRudi(record));
  EXPECT_EQ(zop_clear_value(&value, 1), ZOPGET_OK);
  EXPECT_EQ(bytes, (bytes_of(u"   ") + Bytes(6, 0) + bytes_of(u"00") + Bytes{0, 0x0C, 0, 0}));
}

TEST_F(StructureConversion, AFrontEndGetsTheFieldsWithoutPadding) {
  const ITAB_H fields = ItCreateU(u"fields", sizeof(FrontEndField), 0, 0);
  const ITAB_H layouts = ItCreateU(u"layouts", sizeof(FrontEndFieldLayouts), 0, 0);
  u32 length = 0;
  EXPECT_EQ(zop_get_meta_4_gui(&connection, &length, fields, layouts), ZOP_CALL_NOT_SUPPORTED);

  const Bytes described = varints({3, ZOPTYPE_CHAR, 3, ZOPTYPE_PADDING, 1, ZOPTYPE_INT, 4});
  ZopTypeDescription description = described_value(nullptr, 0, described).description;
  connection.type_information = {reinterpret_cast<u8*>(&description), sizeof description};
  static_cast<FrontEndField*>(ItAppLineU(fields))->name[0] = u'N';
  EXPECT_EQ(zop_get_meta_4_gui(&connection, &length, fields, layouts), ZOP_OK);
  EXPECT_EQ(length, 12u);
  ASSERT_EQ(ItFillU(fields), 2u);
  const auto& text = *static_cast<FrontEndField*>(ItGetLineU(fields, 1));
  EXPECT_EQ((Places{text.name[0], text.letter, text.offset, text.length}),
            (Places{'N', 'C', 0, 6}));
  const auto& number = *static_cast<FrontEndFieldLayouts*>(ItGetLineU(layouts, 2));
  EXPECT_EQ(
      (Places{number.name[59], number.number, number.letter, number.narrow_offset, number.offset}),
      (Places{' ', 2, 'I', 4, 8}));

  description = {.desc_kind = kDescribedPlainly, .desc_type = ZOPTYPE_NUM, .desc_length = 5};
  EXPECT_EQ(zop_get_meta_4_gui(&connection, &length, fields, nullptr), ZOP_OK);
  EXPECT_EQ(length, 10u);
  description = {.desc_kind = kDescribedByPartner};
  EXPECT_EQ(zop_get_meta_4_gui(&connection, &length, fields, nullptr), ZOP_FAILURE);
  connection.type_information = {};
  ItDeleteU(fields);
  ItDeleteU(layouts);
}

}  // namespace structure_conversion_test
