#include "tables/tagged_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

#include "tables/raised_error.h"
#include "tables/scarce_memory.h"

namespace tagged_storage_test {

using testing::Each;
using testing::ElementsAre;
using testing::SizeIs;

u8* allocate(u64 size, u8 fill = 0) {
  return static_cast<u8*>(rstg_alloc_tagged(nullptr, 0, 253, u"test", size, fill));
}

u8* resize(u8* data, u64 size, u8 fill = 0) {
  return static_cast<u8*>(rstg_alloc_tagged(data, 0, 253, u"test", size, fill));
}

std::vector<u32> statistics() {
  std::vector<u32> values(4);
  rstg_stat(&values[0], &values[1], &values[2], &values[3]);
  return values;
}

TEST(TaggedStorage, CountsBlocksAndBytes) {
  u8* first = allocate(10);
  u8* second = allocate(20);
  u8* third = allocate(30);
  EXPECT_EQ(allocate(0), nullptr);
  rstg_free_tagged(second);
  rstg_free_tagged(nullptr);
  EXPECT_THAT(statistics(), ElementsAre(2, 40, 3, 60));

  first = resize(first, 5000);  // has to move, with a neighbour on one side
  third = resize(third, 5000);
  EXPECT_THAT(statistics(), ElementsAre(2, 10000, 3, 10000));
  EXPECT_EQ(rstg_check(4), 0);
  rstg_free_tagged(first);
  rstg_free_tagged(third);
  EXPECT_THAT(statistics(), ElementsAre(0, 0, 3, 10000));
}

TEST(TaggedStorage, FillsOnlyNewBytes) {
  u8* data = allocate(100, 7);
  EXPECT_THAT(std::vector<u8>(data, data + 100), Each(7));
  data = resize(data, 200, 8);
  EXPECT_THAT(std::vector<u8>(data, data + 100), Each(7));
  EXPECT_THAT(std::vector<u8>(data + 100, data + 200), Each(8));
  data = static_cast<u8*>(rstg_realloc_fill(0, data, 150, 300, 9, u"test"));
  EXPECT_THAT(std::vector<u8>(data + 100, data + 150), Each(8));
  EXPECT_THAT(std::vector<u8>(data + 150, data + 300), Each(9));
  rstg_free_tagged(data);
}

TEST(TaggedStorage, NoticesAnOverrun) {
  u8* data = allocate(10);
  u8* newer = allocate(10);
  data[10] = 1;
  EXPECT_EQ(rstg_check(4), -1);

  const struct {
    RaisedError error;
    const VEM_UC* id;
  } cases[] = {
      {error_of([=] { resize(data, 20); }), u"RSTG_REALLOC_ILLEGAL_ADDRESS"},
      {error_of([=] { rstg_free_tagged(data); }), u"RSTG_FREE_ILLEGAL_ADDRESS"},
      {error_of([=] { rstg_free_tagged(nullptr, kRstgEveryTag); }), u"RSTG_FREE_DESTROYED"},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(test.error.id, test.id);
    ASSERT_THAT(test.error.parameters, SizeIs(3));
    EXPECT_EQ(test.error.parameters[2], u"1");
  }

  data[10] = 255;
  std::memset(data - 40, 'x', 4);  // the mark of a live block
  const RaisedError error = error_of([=] { rstg_free_tagged(data); });
  EXPECT_THAT(error.parameters, ElementsAre(testing::_, u"2021161080", u"65535"));
  std::memcpy(data - 40, "LIXO", 4);
  rstg_free_tagged(data);
  (void)newer;  // went with the free by tag, which met it before the damage
  EXPECT_THAT(statistics(), ElementsAre(0, 0, 2, 20));
}

TEST(TaggedStorage, RefusesWhatItsRecordsCannotDescribe) {
  for (const u64 size : {kRstgMaxSize + 1, u64{1} << 32, ~u64{0}}) {
    EXPECT_EQ(error_of([=] { allocate(size); }).id, u"RSTG_GET_TOO_MUCH");
  }
  const ScarceMemory none(0);
  EXPECT_EQ(allocate(kRstgMaxSize), nullptr);  // is asked for, at least
}

TEST(TaggedStorage, ServesAfterItsEnd) {
  u8* data = allocate(10);
  rstg_exit();
  rstg_free_tagged(data);
  rstg_free_tagged(allocate(10));
  EXPECT_THAT(statistics(), ElementsAre(0, 0, 1, 10));
}

TEST(TaggedStorage, FreesByAreaAndTag) {
  rstg_get(1, 5, u"test", 10, 0);
  rstg_get(2, 5, u"test", 10, 0);
  rstg_get(2, 6, u"test", 10, 0);
  rstg_get(4, 5, u"test", 10, 0);
  rstg_free(1 | 2, nullptr, 5);
  EXPECT_EQ(statistics()[0], 2u);
  rstg_free(2, nullptr, kRstgEveryTag);
  EXPECT_EQ(statistics()[0], 1u);
  allocate(10);
  rstg_free_tagged(nullptr, rstg_std_tag());
  EXPECT_EQ(statistics()[0], 1u);
  rstg_free(4, nullptr, kRstgEveryTag);
  EXPECT_EQ(statistics()[0], 0u);
}

// An allocator that counts its blocks, and may have no memory.
int blocks = 0;
bool is_exhausted = false;
void* counting_allocator(void* block, u32 size) {
  if (size == 0) {
    --blocks;
    std::free(block);
    return nullptr;
  }
  if (is_exhausted) return nullptr;
  if (block == nullptr) ++blocks;
  return std::realloc(block, size);
}

TEST(TaggedStorage, LeavesEachBlockToItsAllocator) {
  u8* before = allocate(10);
  rstg_set_allocator(counting_allocator);
  EXPECT_EQ(rstg_get_allocator(), counting_allocator);
  u8* during = allocate(10);
  rstg_free_tagged(before);
  EXPECT_EQ(blocks, 1);

  is_exhausted = true;
  EXPECT_EQ(allocate(10), nullptr);
  EXPECT_EQ(resize(during, 20), nullptr);
  EXPECT_EQ(statistics()[1], 10u);
  is_exhausted = false;

  rstg_reset_allocator();
  EXPECT_EQ(rstg_get_allocator(), nullptr);
  during = resize(during, 20);
  u8* after = allocate(10);
  rstg_free_tagged(during);
  EXPECT_EQ(blocks, 0);
  rstg_free_tagged(after);
}

std::atomic<bool> others_are_served = false;

// Where freeing takes long, other threads need not wait.
void* slow_allocator(void* block, u32 size) {
  if (size > 0) return std::realloc(block, size);
  std::thread([] { others_are_served = rstg_check(4) == 0; }).detach();
  for (int tries = 0; tries < 1000 && !others_are_served; ++tries) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  std::free(block);
  return nullptr;
}

TEST(TaggedStorage, FreesABlockWhileOthersAreServed) {
  rstg_set_allocator(slow_allocator);
  rstg_free_tagged(allocate(10));
  EXPECT_TRUE(others_are_served);
}

TEST(TaggedStorage, ServesManyThreads) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (u32 size = 1; size < 500; ++size) {
        u8* data = resize(allocate(size), 2 * size);
        u8* other = allocate(size);
        rstg_free_tagged(data);
        rstg_free_tagged(other);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(rstg_check(4), 0);
  EXPECT_EQ(statistics()[0], 0u);
}

}  // namespace tagged_storage_test
