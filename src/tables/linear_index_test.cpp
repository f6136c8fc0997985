#include "tables/linear_index.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "tables/raised_error.h"
#include "tables/scarce_memory.h"

namespace linear_index_test {

using testing::ElementsAre;

struct FreeIndex {
  void operator()(TsvLinear* index) const { ox_LinearFree(index); }
};
using Index = std::unique_ptr<TsvLinear, FreeIndex>;

Index identity(u32 fill, u32 capacity) {
  return Index(ox_LinearFromPhysIndex(0, fill, capacity, 1));
}

std::vector<u32> lines(const Index& index) {
  return {index->entries, index->entries + index->fill};
}
std::vector<u32> free_slots(const Index& index) {
  return {index->entries + index->fill, index->entries + index->capacity};
}

TEST(LinearIndex, InsertsLinesAnywhere) {
  const Index index = identity(4, 10);
  EXPECT_EQ(ox_LinearInsert(index.get(), 5, 1), 4u);
  EXPECT_EQ(ox_LinearInsert(index.get(), 2, 1), 5u);
  EXPECT_EQ(ox_LinearInsert(index.get(), 1, 3), 6u);
  EXPECT_THAT(lines(index), ElementsAre(6, 7, 8, 0, 5, 1, 2, 3, 4));
  EXPECT_THAT(free_slots(index), ElementsAre(9));
}

TEST(LinearIndex, UsesTheSlotsOfDeletedLinesFirst) {
  const Index index = identity(6, 8);
  ox_LinearDelete(index.get(), 3, 1);
  ox_LinearDelete(index.get(), 5, 1);
  EXPECT_THAT(lines(index), ElementsAre(0, 1, 3, 4));
  EXPECT_THAT(free_slots(index), ElementsAre(5, 2, 6, 7));
  EXPECT_EQ(ox_LinearInsert(index.get(), 2, 3), 5u);
  EXPECT_THAT(lines(index), ElementsAre(0, 5, 2, 6, 1, 3, 4));

  ox_LinearDelete(index.get(), 2, 2);
  EXPECT_THAT(free_slots(index), ElementsAre(5, 2, 7));
  ox_LinearDelete(index.get(), 3, 100);  // no more than there are
  EXPECT_THAT(lines(index), ElementsAre(0, 6));
  EXPECT_THAT(free_slots(index), ElementsAre(1, 3, 4, 5, 2, 7));
}

TEST(LinearIndex, GrowsAndCopies) {
  Index index = identity(3, 4);
  ox_LinearMove(index.get(), 3, 1);
  index.reset(ox_LinearResize(index.release(), 6));
  EXPECT_THAT(lines(index), ElementsAre(2, 0, 1));
  EXPECT_THAT(free_slots(index), ElementsAre(3, 4, 5));

  const Index copy(ox_LinearCopy(7, index.get()));
  ox_LinearSetIdentity(2, 3, index.get());
  EXPECT_THAT(lines(index), ElementsAre(0, 1));
  EXPECT_THAT(lines(copy), ElementsAre(2, 0, 1));
  EXPECT_THAT(free_slots(copy), ElementsAre(3, 4, 5));
  EXPECT_EQ(copy->tag, 7u);
}

TEST(LinearIndex, MakesScratchLists) {
  u64 memory[8];
  TsvLinear* on_stack = ox_LinearInit(16, memory);
  TsvLinear* on_heap = ox_LinearNewTemp(9);
  for (TsvLinear* list : {on_stack, on_heap}) {
    EXPECT_EQ(list->capacity, 9u);
    EXPECT_EQ(list->fill, 0u);
    EXPECT_EQ(list->tag, kScratchIndexTag);
    for (u32 i = 0; i < list->capacity; ++i) list->entries[i] = i;
  }
  ox_LinearFreeTemp(on_heap);
}

TEST(LinearIndex, ReportsItsMemory) {
  const Index index = identity(0, 16);
  u64 allocated, used;
  ox_LinearStorInfo(index.get(), &allocated, &used);
  EXPECT_EQ(allocated, 92u);
  EXPECT_EQ(used, 28u);
}

TEST(LinearIndex, RaisesWhatItCannotDo) {
  const RaisedError mode = error_of([] { ox_LinearFromPhysIndex(0, 1, 1, 3); });
  EXPECT_EQ(mode.id, u"RUNT_ILLEGAL_SWITCH");
  EXPECT_THAT(mode.parameters, ElementsAre(u"3"));

  const ScarceMemory none(0);
  const RaisedError memory = error_of([] { ox_LinearNew(0, 10); });
  EXPECT_EQ(memory.function, u"ox_LinearNew");
  EXPECT_EQ(memory.id, u"TSV_LIN_ALLOC_FAILED");
  EXPECT_THAT(memory.parameters, ElementsAre(u"68", u"Session memory"));
}

}  // namespace linear_index_test
