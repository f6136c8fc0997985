#include "tables/runtime_data_ids.h"

#include <gtest/gtest.h>

#include <vector>

#include "tables/elementary_types.h"
#include "tables/raised_error.h"

namespace runtime_data_ids_test {

using Texts = std::vector<std::u16string>;

TEST(RuntimeDataIds, NameBlocksAndTypes) {
  const RuntimeDataId first = ox_RudiAlloc(32);
  EXPECT_EQ(first, make_runtime_data_id(3, 24, 0));
  u8* block = static_cast<u8*>(ox_RudiResolve(first));
  EXPECT_EQ(std::vector<u8>(block, block + 32), std::vector<u8>(32, 0));
  EXPECT_EQ(ox_RudiResolve(ox_RudiAdd(first, 16)), block + 16);

  const auto* text = static_cast<const TypeDescriptor*>(ox_RudiResolve(ox_RudiOfType(0, 30, 0)));
  EXPECT_EQ(text->length, 30u);
  EXPECT_EQ(ox_RudiSet(6, 99, 7), make_runtime_data_id(6, 0, 7));
}

TEST(RuntimeDataIds, WrongOnesAreRuntimeErrors) {
  const RuntimeDataId block = ox_RudiAlloc(8);
  const RuntimeDataId freed = ox_RudiAlloc(8);
  ox_RudiFree(ox_RudiAdd(freed, 4));  // not the block's own id
  EXPECT_NE(ox_RudiResolve(freed), nullptr);
  ox_RudiFree(freed);
  ox_RudiFree(block);  // the first block of all stays
  EXPECT_NE(ox_RudiResolve(block), nullptr);

  for (const RuntimeDataId id :
       {freed, RuntimeDataId{0}, make_runtime_data_id(3, 23, 0),
        make_runtime_data_id(3, 24 + 16384, 0), make_runtime_data_id(6, 0, kElementaryTypes)}) {
    EXPECT_EQ(error_of([&] { ox_RudiResolve(id); }).id, u"SYSTEM_RUDI_INVALID");
  }

  const Texts invalid = {u"07.000005.0000001F"}, overflow = {u"3", u"16777216", u"0"};
  EXPECT_EQ(error_of([] { ox_RudiAdd(make_runtime_data_id(7, 5, 0x1F), 1); }).parameters, invalid);
  const RaisedError wide = error_of([] { ox_RudiSet(3, 16777216, 0); });
  EXPECT_EQ(wide.id, u"SYSTEM_RUDI_OVERFLOW");
  EXPECT_EQ(wide.parameters, overflow);
  EXPECT_EQ(error_of([] { ox_RudiSet(5, 1, 0); }).id, u"SYSTEM_RUDI_ILLEGAL_MODE");
}

TEST(RuntimeDataIds, FreedSlotsAreUsedAgainWhenTheTableIsFull) {
  std::vector<RuntimeDataId> ids;
  while (const RuntimeDataId id = ox_RudiAlloc(1)) ids.push_back(id);
  ASSERT_EQ(ids.size(), 16384u);
  ox_RudiFree(ids[300]);
  ox_RudiFree(ids[100]);
  EXPECT_EQ(ox_RudiAlloc(1), ids[100]);
  EXPECT_EQ(ox_RudiAlloc(1), ids[300]);
  EXPECT_EQ(ox_RudiAlloc(1), 0u);

  ox_RudiExit();
  EXPECT_EQ(ox_RudiAlloc(1), ids[0]);
}

}  // namespace runtime_data_ids_test
