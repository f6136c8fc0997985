#include "api/structure_installation.h"

#include "api/test_library.h"
#include "call/structure_types.h"
#include "zop/zop.h"

namespace structure_installation_test {

using StructureInstallation = UnstartedLibraryTest;

u32 length_of(ZOP_TYPEHANDLE type) {
  u32 length, used;
  EXPECT_EQ(zop_type_lengths(Layout{}, TypeHandleToRudi(type), &length, &used), kLengthsKnown);
  return length;
}

TEST_F(StructureInstallation, StartsTheLibraryAndGivesEqualFieldsOneHandle) {
  const ZOP_TYPE_ELEMENT fields[] = {{u"NAME", ZOPTYPE_CHAR, 6}, {u"PRICE", ZOPTYPE_FLOAT, 8}};
  const ZOP_TYPE_ELEMENT2 placed[] = {{u"NAME", ZOPTYPE_CHAR, 6, 0, 0},
                                      {u"PRICE", ZOPTYPE_FLOAT, 8, 0, 16}};
  ZOP_TYPEHANDLE first, again, other;
  ASSERT_EQ(ZopInstallStructureU(u"ITEM", fields, 2, &first), ZOP_OK);
  ASSERT_EQ(ZopInstallStructureU(nullptr, fields, 2, &again), ZOP_OK);
  ASSERT_EQ(ZopInstallStructure2U(u"ITEM", placed, 2, &other), ZOP_OK);
  EXPECT_TRUE(zop_is_initialized());
  EXPECT_EQ(first, again);
  EXPECT_EQ(length_of(first), 16u);
  EXPECT_EQ(length_of(other), 24u);
}

TEST_F(StructureInstallation, RefusesALengthThatItsTypeCannotHave) {
  const std::pair<ZOP_TYPE_ELEMENT, std::string_view> cases[] = {
      {{u"A", ZOPTYPE_INT, 8}, "entry.length = 8 expected 4"},
      {{u"A", ZOPTYPE_DATE, 8}, "entry.length = 8 expected 16"},
      {{nullptr, ZOPTYPE_TIME, 6}, "entry.name =<NULL>"},
      {{u"A", ZOPTYPE_CHAR, 1}, "sizeofR(ZOP_CHAR)"},
      {{u"A", ZOPTYPE_NUM, 0}, "sizeofR(ZOP_NUM)"},
  };
  for (const auto& [field, reason] : cases) {
    const ZOP_TYPE_ELEMENT2 placed[] = {{u"GOOD", ZOPTYPE_INT1, 1, 0, 0},
                                        {field.name, field.type, field.length, 0, 8}};
    ZOP_TYPEHANDLE type;
    EXPECT_EQ(ZopInstallStructureU(u"S", &field, 1, &type), ZOP_INVALID_PARAMETER);
    EXPECT_EQ(ZopInstallStructure2U(u"S", placed, 2, &type), ZOP_INVALID_PARAMETER);
    EXPECT_TRUE(contains(error_file(), reason)) << reason;
  }
}

TEST_F(StructureInstallation, RefusesWhatIsMissingOrOverlapsAlsoWhenTraced) {
  ZopSetTraceU(0, ZOP_TRACE_ON);
  const ZOP_TYPE_ELEMENT2 overlap[] = {{u"A", ZOPTYPE_INT, 4, 0, 0}, {u"B", ZOPTYPE_INT, 4, 0, 0}};
  ZOP_TYPEHANDLE type;
  EXPECT_EQ(ZopInstallStructure2U(u"S", overlap, 2, &type), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopInstallStructure2U(u"S", overlap, 0, &type), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopInstallStructure2U(u"S", overlap, 1, nullptr), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopInstallStructureU(u"S", nullptr, 1, &type), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopInstallUnicodeStructureU(u"S", nullptr, 1, 0, nullptr, &type),
            ZOP_INVALID_PARAMETER);
  ZopSetTraceU(0, ZOP_TRACE_OFF);  // the unloading would write a trace when the folder is gone
}

TEST_F(StructureInstallation, RefusesFieldsThatWouldHoldAnAddress) {
  for (const u32 type : {ZOPTYPE_STRING, ZOPTYPE_XSTRING, ZOPTYPE_BLOB, ZOPTYPE_XMLDATA,
                         ZOPTYPE_ITAB, ZOPTYPE_IUNKNOWN, ZOPTYPE_STUB, ZOPTYPE_CORBA_OBJECT}) {
    const ZOP_TYPE_ELEMENT field = {u"P", type, 8};
    const ZOP_TYPE_ELEMENT2 placed = {u"P", type, 8, 0, 0};
    const ZOP_UNICODE_TYPE_ELEMENT unicode = {u"P", type, 0, 8, 0, 8, 0, 8, 0};
    ZOP_TYPEHANDLE handle;
    EXPECT_EQ(ZopInstallStructureU(u"S", &field, 1, &handle), ZOP_CALL_NOT_SUPPORTED);
    EXPECT_EQ(ZopInstallStructure2U(u"S", &placed, 1, &handle), ZOP_CALL_NOT_SUPPORTED);
    EXPECT_EQ(ZopInstallUnicodeStructureU(u"S", &unicode, 1, 0, nullptr, &handle),
              ZOP_CALL_NOT_SUPPORTED);
    EXPECT_TRUE(contains(error_file(), "(P, t:" + std::to_string(type) + ") holds an address"));
  }
}

TEST_F(StructureInstallation, TheLibrarysOwnHaveTheLengthsThatPartnersExpect) {
  ASSERT_EQ(zop_install_fields_structure(), ZOP_OK);
  EXPECT_EQ(length_of(zop_system_types.fields), 140u);
  EXPECT_EQ(length_of(zop_system_types.unit_data), 1918u);
}

}  // namespace structure_installation_test
