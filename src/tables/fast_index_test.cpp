#include "tables/fast_index.h"

#include <numeric>
#include <set>

#include "platform/failing_allocations.h"
#include "tables/name_dictionary.h"

namespace fast_index_test {

u32 number(const void* key) { return *static_cast<const u32*>(key); }

class FastIndexTest : public testing::Test {
 protected:
  FastIndexTest() {
    std::iota(std::begin(keys), std::end(keys), 0);
    FastIndexNew(
        nullptr, [](const void* a, const void* b) -> int { return number(a) == number(b); },
        [](const void* key) { return number(key) / 4; },  // so that they collide
        [](void*, const void* entry) { return entry; }, &index);
  }
  ~FastIndexTest() override { FastIndexFree(index); }

  void insert(u32 from, u32 to) {
    for (u32 i = from; i < to; ++i) ASSERT_EQ(FastIndexInsert(index, &keys[i]), kFastIndexDone);
  }
  bool has(u32 key) {
    void* entry = nullptr;
    return FastIndexFind(index, &key, &entry) == kFastIndexDone && entry == &keys[key];
  }

  u32 keys[1000];
  FastIndex* index;
};

TEST_F(FastIndexTest, DoublesBeyondThreeQuartersAndKeepsItsEntries) {
  EXPECT_FALSE(has(0));
  insert(0, 193);
  EXPECT_EQ(index->size, 256u);
  insert(193, 194);
  EXPECT_EQ(index->size, 512u);
  insert(194, 999);
  u32 twin = 7;
  EXPECT_EQ(FastIndexInsert(index, &twin), kFastIndexDuplicate);
  EXPECT_EQ(index->used, 999u);
  for (u32 key = 0; key < 1000; ++key) EXPECT_EQ(has(key), key < 999) << key;
}

TEST_F(FastIndexTest, FindsEntriesBeyondMarksAndDropsManyMarksWithoutGrowing) {
  insert(0, 193);
  for (u32 key = 0; key < 65; ++key) EXPECT_EQ(FastIndexDelete(index, &key), kFastIndexDone);
  EXPECT_EQ(FastIndexDelete(index, &keys[0]), kFastIndexAbsent);
  for (u32 key = 0; key < 193; ++key) EXPECT_EQ(has(key), key >= 65) << key;
  insert(193, 194);
  EXPECT_EQ(index->size, 256u);
  EXPECT_EQ(index->used, 129u);
  EXPECT_EQ(index->rehashes, 1);
}

TEST_F(FastIndexTest, CountsItsSearches) {
  insert(0, 3);  // one home slot
  has(0);
  has(2);
  double lookups, hits, collisions, probes, grows, rehashes;
  FastIndexStatistics(index, &lookups, &hits, &collisions, &probes, &grows, &rehashes);
  EXPECT_EQ((std::vector{lookups, hits, collisions, probes, grows, rehashes}),
            (std::vector<double>{5, 1, 3, 5, 0, 0}));
}

TEST_F(FastIndexTest, HandsOutEachEntryOnce) {
  insert(0, 25);
  FastIndexIterator iterator;
  FastIndexIterBegin(index, &iterator);
  std::set<void*> seen;
  std::vector<u32> counts;
  void* entries[10];
  for (u32 count; FastIndexIterNext(&iterator, 10, entries, &count) == kFastIndexDone;) {
    counts.push_back(count);
    seen.insert(entries, entries + count);
  }
  EXPECT_EQ(counts, (std::vector<u32>{10, 10, 5}));
  EXPECT_EQ(seen.size(), 25u);
}

TEST(NameDictionary, FindsBothWaysAndTakesNoHalfEntry) {
  NameDictionary* const names = name_dictionary_new();
  EXPECT_EQ(name_dictionary_id(names, u"first"), 0x40000000);
  EXPECT_EQ(name_dictionary_id(names, u""), 0x40000001);
  EXPECT_EQ(name_dictionary_id(names, u"first"), 0x40000000);
  EXPECT_EQ(name_dictionary_name(names, 0x40000000), std::u16string_view(u"first"));
  EXPECT_EQ(name_dictionary_name(names, 5), nullptr);

  EXPECT_EQ(name_dictionary_add(names, u"second", 0x40000000), 1);
  EXPECT_EQ(name_dictionary_add(names, u"second", 5), 0);
  EXPECT_EQ(name_dictionary_id(names, u"second"), 5);

  names->next_id = 0x7FFFFFFD;
  EXPECT_EQ(name_dictionary_id(names, u"last"), 0x7FFFFFFD);
  EXPECT_EQ(name_dictionary_id(names, u"too late"), -1);
  name_dictionary_free(names);
}

TEST(NameDictionary, SurvivesWithoutMemory) {
  const auto road = []() -> i64 {
    NameDictionary* const names = name_dictionary_new();
    const i32 id = names != nullptr ? name_dictionary_id(names, u"name") : -1;
    name_dictionary_free(names);
    return id;
  };
  EXPECT_TRUE(survives_failing_allocations(road, 0x40000000, {-1}));
}

}  // namespace fast_index_test
