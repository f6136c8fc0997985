#include <gtest/gtest.h>

#include "platform/failing_allocations.h"
#include "zop/zop.h"

namespace parameter_spaces_test {

TEST(ParameterSpaces, KeepCopiesOfNamesAndOfValuesToSend) {
  ZOP_PARAM_SPACE* const space = ZopAllocParamSpaceU(2, 0, 1);
  VEM_UC name[] = u"COUNTER";
  i32 value = 7;
  const auto table = reinterpret_cast<ITAB_H>(&value);
  ASSERT_EQ(ZopAddExportParamU(space, 0, name, 5, ZOPTYPE_INT, 4, &value), ZOP_OK);
  ASSERT_EQ(ZopAddExportParamU(space, 1, u"", 0, ZOPTYPE_INT, 4, &value), ZOP_OK);
  ASSERT_EQ(ZopAddTableU(space, 0, name, 7, ZOPTYPE_INT, 4, table), ZOP_OK);
  name[0] = value = 0;
  const ZOP_PARAMETER& entry = space->export_params[0];
  EXPECT_EQ(std::u16string_view(entry.name, entry.nlen), u"COUNT");
  EXPECT_EQ(*static_cast<i32*>(entry.addr), 7);
  EXPECT_EQ(space->export_params[1].name, nullptr);
  EXPECT_EQ(space->table_params[1].name, nullptr);
  EXPECT_EQ(ZopGetTableHandleU(space, 0), table);

  EXPECT_EQ(ZopGetTableHandleU(space, 1), nullptr);
  EXPECT_EQ(ZopAddExportParamU(space, 2, u"N", 1, ZOPTYPE_INT, 4, &value), ZOP_FAILURE);
  EXPECT_EQ(ZopAddImportParamU(space, 0, u"N", 1, ZOPTYPE_INT, 4, &value), ZOP_FAILURE);
  EXPECT_EQ(ZopFreeParamSpaceU(space), ZOP_OK);
  EXPECT_EQ(ZopFreeParamSpaceU(nullptr), ZOP_FAILURE);
}

TEST(ParameterSpaces, FreeExactlyWhatTheyHaveMade) {
  const i64 before = heap_blocks_in_use();
  ZOP_PARAM_SPACE* const space = ZopAllocParamSpaceU(0, 3, 0);
  i32 callers = 5, fetched = 0;
  ASSERT_EQ(ZopDefineImportParamU(space, 0, u"OLD", 3, ZOPTYPE_INT, 4), ZOP_OK);
  ASSERT_EQ(ZopAddImportParamU(space, 0, u"CALLERS", 7, ZOPTYPE_INT, 4, &callers), ZOP_OK);
  ASSERT_EQ(ZopDefineImportParamU(space, 1, u"FETCHED", 7, ZOPTYPE_INT, 4), ZOP_OK);
  ASSERT_EQ(ZopDefineImportParamU(space, 2, u"LEFT", 4, ZOPTYPE_INT, 4), ZOP_OK);
  *static_cast<i32*>(space->import_params[1].addr) = 6;
  for (u32 index : {0, 1}) {
    EXPECT_EQ(ZopGetImportParamU(space, index, &fetched), ZOP_OK);
    EXPECT_EQ(fetched, 5 + static_cast<i32>(index));
    EXPECT_EQ(ZopGetImportParamU(space, index, &fetched), ZOP_FAILURE);
  }
  ZopFreeParamSpaceU(space);
  EXPECT_EQ(heap_blocks_in_use(), before);
}

TEST(ParameterSpaces, AndStringsSurviveAShortageOfMemory) {
  const auto road = [] {
    ZOP_PARAM_SPACE* const space = ZopAllocParamSpaceU(1, 1, 1);
    if (space == nullptr) return ZOP_RC{ZOP_MEMORY_INSUFFICIENT};
    ZOP_XSTRING bytes = ZOP_XSTRING_INIT;
    ZOP_RC rc = ZopAddExportParamU(space, 0, u"E", 1, ZOPTYPE_BYTE, 2, "ab");
    if (rc == ZOP_OK) rc = ZopDefineImportParamU(space, 0, u"I", 1, ZOPTYPE_INT, 4);
    if (rc == ZOP_OK) rc = ZopAddTableU(space, 0, u"T", 1, ZOPTYPE_INT, 4, nullptr);
    if (rc == ZOP_OK) rc = ZopResizeXStringU(&bytes, 10);
    if (rc == ZOP_OK) rc = ZopResizeXStringU(&bytes, 5000);
    EXPECT_EQ(bytes.length, rc == ZOP_OK ? 5000u : 0u);
    ZopResizeXStringU(&bytes, -1);
    ZopFreeParamSpaceU(space);
    return rc;
  };
  EXPECT_TRUE(survives_failing_allocations(road, ZOP_OK, {ZOP_MEMORY_INSUFFICIENT}));
}

}  // namespace parameter_spaces_test
