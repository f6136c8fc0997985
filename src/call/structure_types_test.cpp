#include "call/structure_types.h"

#include <thread>

#include "call/test_structures.h"
#include "core/test_transport.h"
#include "platform/failing_allocations.h"
#include "tables/raised_error.h"

namespace structure_types_test {

class StructureTypes : public ConnectionTest {
 protected:
  ~StructureTypes() override { zop_types_free_all(); }
};

const StructureDescriptor& structure(ZOP_TYPEHANDLE type) {
  return *zop_structure_of(TypeHandleToRudi(type));
}

// Offset, length and output length of each field, then the whole length.
std::vector<u32> shape(ZOP_TYPEHANDLE type, Layout layout) {
  std::vector<u32> numbers;
  for (const StructureComponent& field : structure(type).components(layout)) {
    numbers.insert(numbers.end(), {field.offset, field.length, field.output_length});
  }
  numbers.push_back(structure(type).heads[layout].length);
  return numbers;
}
using Shape = std::vector<u32>;

TEST_F(StructureTypes, FieldsLieWhereACompilerPutsThem) {
  const ZOP_TYPEHANDLE type = install({{u"B", ZOPTYPE_INT1, 1},
                                       {u"C", ZOPTYPE_CHAR, 20},
                                       {u"F", ZOPTYPE_FLOAT, 8},
                                       {nullptr, ZOPTYPE_BCD, 3, 2}});
  EXPECT_EQ(type, 31u);
  EXPECT_EQ(shape(type, kOwnLayout), (Shape{0, 1, 4, 2, 20, 10, 24, 8, 24, 32, 3, 7, 40}));
  EXPECT_EQ(shape(type, kNarrowLayout), (Shape{0, 1, 4, 1, 10, 20, 16, 8, 24, 24, 3, 7, 32}));
  EXPECT_EQ(structure(type).names(), u"B\tC\tF\t\t");
  EXPECT_EQ(ox_RudiResolve(structure(type).heads[kNarrowLayout].component),
            structure(type).components(kNarrowLayout).data());

  const ZOP_TYPEHANDLE wide = install({{u"B", ZOPTYPE_INT1, 1}, {u"W", ZOPTYPE_WIDE_2, 4}});
  EXPECT_EQ(shape(wide, kOwnLayout), (Shape{0, 1, 4, 2, 4, 0, 6}));

  const ZOP_TYPEHANDLE outer = install({{u"C", ZOPTYPE_CHAR, 2}, {u"S", type, 0}});
  EXPECT_EQ(shape(outer, kNarrowLayout), (Shape{0, 1, 2, 8, 32, 0, 40}));
  EXPECT_EQ(structure(outer).heads[kOwnLayout].leaves, 5);
}

TEST_F(StructureTypes, GivenOffsetsHoldUnlessTheyAreTooSmall) {
  const ZOP_TYPEHANDLE type =
      install_at_offsets({{u"C", ZOPTYPE_CHAR, 6, 0, 0}, {u"I", ZOPTYPE_INT, 4, 0, 12}});
  EXPECT_EQ(shape(type, kNarrowLayout), (Shape{0, 3, 6, 4, 4, 11, 8}));
  EXPECT_EQ(install_at_offsets({{u"C", ZOPTYPE_CHAR, 6, 0, 0}, {nullptr, ZOPTYPE_INT, 4, 0, 6}}),
            0u);
  EXPECT_TRUE(contains(error_file(), "field 1 (<anonymous>, t:8, l:4) offset 6 too small"));

  const ZOP_TYPEHANDLE unicode =
      install_unicode({{u"C", ZOPTYPE_CHAR, 0, 3, 0, 6, 0}, {u"N", ZOPTYPE_NUM, 0, 2, 3, 4, 6}});
  EXPECT_EQ(shape(unicode, kOwnLayout), (Shape{0, 6, 3, 6, 4, 2, 10}));
  EXPECT_EQ(shape(unicode, kNarrowLayout), (Shape{0, 3, 1, 3, 2, 1, 5}));
  EXPECT_EQ(shape(unicode, kWideLayout), shape(unicode, kOwnLayout));  // nobody tells another
  EXPECT_EQ(shape(install_unicode({{u"C", ZOPTYPE_CHAR, 0, 3, 0, 6, 0, 12, 0},
                                   {u"I", ZOPTYPE_INT2, 0, 2, 4, 2, 6, 2, 12}}),
                  kWideLayout),
            (Shape{0, 12, 6, 12, 2, 6, 16}));
  EXPECT_EQ(
      install_unicode({{u"C", ZOPTYPE_CHAR, 0, 3, 0, 6, 0}, {u"I", ZOPTYPE_INT, 0, 4, 3, 4, 8}}),
      0u);
  EXPECT_TRUE(contains(error_file(), "(at least 4 expected in sizeofR(VEM_UC) == 1 environment)"));
  // Programs may have given a wide text any place.
  EXPECT_NE(
      install_unicode({{u"C", ZOPTYPE_CHAR, 0, 3, 0, 6, 0}, {u"W", ZOPTYPE_WIDE_2, 0, 4, 3, 4, 6}}),
      0u);
}

TEST_F(StructureTypes, WhatADescriptorCannotHoldIsRefused) {
  EXPECT_NE(install({{u"X", ZOPTYPE_BYTE, kLongestStructure}}), 0u);
  EXPECT_EQ(install({{u"X", ZOPTYPE_BYTE, kLongestStructure + 1}}), 0u);
  EXPECT_EQ(install_at_offsets({{u"X", ZOPTYPE_BYTE, 2, 0, 0xFFFFFFFF}}), 0u);
  EXPECT_EQ(install({{u"S", ZOPTYPE_STRUCTURE, 8}}), 0u);
  const ZOP_TYPEHANDLE many = install(std::vector<ZOP_TYPE_ELEMENT>(256, {u"B", ZOPTYPE_INT1, 1}));
  EXPECT_EQ(install(std::vector<ZOP_TYPE_ELEMENT>(256, {u"S", many})), 0u);
}

TEST_F(StructureTypes, OnlyEqualStructuresShareAHandle) {
  const ZOP_TYPE_ELEMENT a = {u"A", ZOPTYPE_INT2, 2}, b = {u"B", ZOPTYPE_INT2, 2};
  const ZOP_TYPEHANDLE numbers = install({a, b});
  const ZOP_TYPEHANDLE renamed = install({b, a});
  const ZOP_TYPEHANDLE texts = install({{u"A", ZOPTYPE_CHAR, 2}, {u"B", ZOPTYPE_CHAR, 2}});
  EXPECT_EQ(install({a, b}), numbers);
  EXPECT_NE(renamed, numbers);
  u32 installed;
  double lookups, hits, other;
  zop_type_index_stats(&installed, &lookups, &hits, &other, &other, &other, &other);
  EXPECT_EQ(installed, 3u);
  EXPECT_EQ(hits, 1);
  EXPECT_GE(lookups, 4);
  EXPECT_NE(install({{u"P", ZOPTYPE_BCD, 8, 2}}), install({{u"P", ZOPTYPE_BCD, 8, 3}}));
  EXPECT_NE(install({{u"W", ZOPTYPE_WIDE_2, 8}}), install({{u"W", ZOPTYPE_WSTRING, 8}}));
  EXPECT_EQ(install({{u"S", numbers}}), install({{u"S", renamed}}));
  EXPECT_NE(install({{u"S", numbers}}), install({{u"S", texts}}));
}

TEST_F(StructureTypes, ThreadsThatInstallTheSameGetTheSameHandles) {
  constexpr u32 kStructures = 300;  // directory and index grow meanwhile
  std::vector<ZOP_TYPEHANDLE> handles[2];
  const auto work = [](std::vector<ZOP_TYPEHANDLE>* mine) {
    for (u32 length = 1; length <= kStructures; ++length) {
      mine->push_back(install({{u"X", ZOPTYPE_BYTE, length}}));
      EXPECT_EQ(structure(mine->back()).used_length(kOwnLayout), length);
    }
  };
  std::thread other(work, &handles[0]);
  work(&handles[1]);
  other.join();
  EXPECT_EQ(handles[0], handles[1]);
  EXPECT_EQ(handles[0].back(), 30 + kStructures);
}

TEST_F(StructureTypes, AnUnknownHandleIsARuntimeError) {
  install({{u"I", ZOPTYPE_INT, 4}});
  zop_types_free_all();
  const RaisedError error = error_of([] { install({{u"S", 31}}); });
  EXPECT_EQ(error.id, u"ZOPTYPE_UNKNOWN_HANDLE");
  EXPECT_EQ(error.parameters, (std::vector<std::u16string>{u"31", u"31", u"31"}));
}

TEST_F(StructureTypes, BuildingSurvivesWithoutMemory) {
  const auto road = []() -> i64 {
    const ZOP_TYPE_ELEMENT fields[] = {{u"A_RATHER_LONG_NAME", ZOPTYPE_INT, 4}};
    ZopTypeCandidate candidate;
    const DescriptorResult result = zop_new_struct_desc(fields, 1, &candidate, false);
    zop_type_desc_free(&candidate);
    return result;
  };
  EXPECT_TRUE(survives_failing_allocations(road, kDescriptorBuilt, {kDescriptorNoMemory}));
}

TEST_F(StructureTypes, TheUsedLengthLeavesOutTheClosingPadding) {
  const ZOP_TYPE_ELEMENT number = {u"I", ZOPTYPE_INT, 4};
  const RuntimeDataId padded = TypeHandleToRudi(install({number, {u"C", ZOPTYPE_CHAR, 2}}));
  const auto lengths = [](RuntimeDataId id) {
    u32 length, used;
    const i32 result = zop_type_lengths(kNarrowLayout, id, &length, &used);
    return Shape{static_cast<u32>(result), length, used};
  };
  EXPECT_EQ(lengths(padded), (Shape{0, 8, 6}));
  EXPECT_EQ(lengths(0), (Shape{1, 0, 0}));
  EXPECT_EQ(lengths(make_runtime_data_id(kDataBlockId, 999, 0)), (Shape{2, 0, 0}));
  EXPECT_EQ(lengths(zop_type_make_rudi(ZOPTYPE_STRUCTURE)), (Shape{3, 0, 0}));
  EXPECT_EQ(lengths(TypeHandleToRudi(install({number}))), (Shape{5, 0, 0}));
  zop_settings.no_add_field = true;
  EXPECT_EQ(lengths(padded), (Shape{99, 0, 0}));
}

TEST_F(StructureTypes, TheLineOfATableBecomesItsType) {
  ZopTypeDescription line = {
      .desc_kind = kDescribedByHandle, .desc_type = ZOPTYPE_ITAB, .handle = ZOPTYPE_INT};
  ZopValueInfo value;
  zop_valinfo_from_param(&value, nullptr, &line);
  EXPECT_EQ(value.type, ZOPTYPE_INT);
  EXPECT_TRUE(value.description.resolved);
  zop_valinfo_set_type(&value, nullptr, 4, ZOPTYPE_ITAB, zop_type_make_rudi(ZOPTYPE_ITAB));
  EXPECT_EQ(value.type, ZOPTYPE_STRUCTURE);
  EXPECT_EQ(zop_type_of_rudi(value.description.descriptor), ZOPTYPE_ITAB);
}

TEST(TypeCodes, CodesHaveNames) {
  const std::pair<u32, TextView> cases[] = {
      {0, u"ZOPTYPE_CHAR"}, {11, u""}, {30, u"ZOPTYPE_XSTRING"}, {31, u"*****"}};
  for (const auto& [code, expected] : cases) {
    const VEM_UC* name = nullptr;
    ASSERT_EQ(zop_type_name(code, &name), 0u);
    EXPECT_EQ(name, expected);
  }
}

TEST(TypeCodes, ValuesAreAsLongAsInTheRuntime) {
  for (u32 code = 0; code < kFirstInstalledType; ++code) {
    if (const u32 length = fixed_length(code)) {
      EXPECT_EQ(length, kBasicTypeTable[zop_type_to_runtime(code)].length) << code;
    }
  }
}

TEST(TypeCodes, LettersNameTypes) {
  const std::tuple<VEM_UC, u32, ZOP_RC> cases[] = {
      {u'C', 0, 0},  {u'b', 10, 0}, {u'W', 15, 0},  {u'u', 17, 0},  {u'v', 28, 0}, {u'g', 29, 0},
      {u'y', 30, 0}, {u'L', 5, 0},  {u'r', 14, 14}, {u'z', 14, 14}, {u'Q', 14, 1}, {0x143, 14, 1}};
  for (const auto& [letter, expected, code] : cases) {
    u32 type;
    EXPECT_EQ(ZopExidToZopTypeU(letter, &type), code) << int{letter};
    EXPECT_EQ(type, expected) << int{letter};
  }
  EXPECT_EQ(ZopExidToZopTypeU(u'C', nullptr), ZOP_INVALID_PARAMETER);
}

}  // namespace structure_types_test
