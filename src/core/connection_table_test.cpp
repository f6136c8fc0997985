#include "core/connection_table.h"

#include <thread>

#include "core/connection_buffer.h"
#include "core/freed_handles.h"
#include "core/test_transport.h"
#include "platform/failing_allocations.h"
#include "tables/scarce_memory.h"
#include "zop/client.h"

namespace connection_table_test {

using ConnectionTable = ConnectionTest;
using Handles = std::vector<ZOP_HANDLE>;

Handles take(u32 count) {
  Handles handles(count);
  std::ranges::generate(handles, open_new);
  return handles;
}
// As the library does by itself, and as ZopCloseU does.
void give_back(ZOP_HANDLE handle) { ox_zopfree(handle, u"test", __LINE__); }
void close(ZOP_HANDLE handle) {
  give_back(handle);
  zop_end_rest(handle);
}

TEST_F(ConnectionTable, HandlesAscendAndAClosedOneIsGivenLater) {
  EXPECT_EQ(take(3), (Handles{1, 2, 3}));
  close(2);
  EXPECT_EQ(take(2), (Handles{4, 5}));
  EXPECT_EQ(take(25).back(), 30u);
  EXPECT_EQ(open_new(), 2u);
  close(5);
  EXPECT_EQ(open_new(), 33u);
  EXPECT_EQ(take(29).back(), 62u);
  EXPECT_EQ(take(2), (Handles{5, 65}));
}

// Whether another thread can open a connection that gets the handle.
bool goes_to_others(ZOP_HANDLE handle) {
  bool found = false;
  std::jthread([&] {
    for (int opens = 0; opens < 100 && !found; ++opens) {
      const ZOP_HANDLE opened = open_new();
      found = opened == handle;
      close(opened);
    }
  }).join();
  return found;
}

TEST_F(ConnectionTable, AFreedHandleRestsUntilTheProgramClosesIt) {
  Handles handles = take(2);
  std::jthread([&] { handles.push_back(open_new()); }).join();
  std::jthread([&] { std::ranges::for_each(handles, give_back); }).join();
  open_new();
  for (const ZOP_HANDLE handle : handles) {
    EXPECT_FALSE(goes_to_others(handle));
    zop_end_rest(handle);
    EXPECT_TRUE(goes_to_others(handle));
  }
}

// Else a program that never closes what has failed would use them all up.
TEST_F(ConnectionTable, OfManyFreedHandlesOnlyTheLastRest) {
  const Handles handles = take(301);
  std::ranges::for_each(handles, give_back);
  EXPECT_TRUE(goes_to_others(handles[0]));
  EXPECT_FALSE(goes_to_others(handles[1]));
}

TEST_F(ConnectionTable, HandlesThatRestAreGivenBeforeAnOpenFails) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "A full table takes minutes here, and there is one thread";
#endif
  const Handles all = take(connection_table::kMaxGroups * connection_table::kSlots);
  EXPECT_EQ(open_new(), 0u);
  give_back(all[4711]);
  give_back(all[7]);
  EXPECT_EQ(take(3), (Handles{all[4711], all[7], 0}));
}

TEST_F(ConnectionTable, InventedHandlesHaveNoBlock) {
  EXPECT_EQ(zop_get_cntl_any(1), nullptr);
  take(31);
  for (const ZOP_HANDLE handle : {0u, 31u, 32u, 63u, 64u, 65u, 63998u, 64001u, 0xFFFFFFE1u}) {
    EXPECT_EQ(zop_get_cntl_any(handle), nullptr) << handle;
  }
  EXPECT_EQ(zop_get_cntl(33)->handle, 33u);
  EXPECT_NE(zop_get_cntl_any(34), nullptr);
  EXPECT_EQ(zop_get_cntl(34), nullptr);
}

TEST_F(ConnectionTable, AFullTableServesAgainAfterAFree) {
  take(30);
  const ScarceMemory no_further_group(0);
  EXPECT_EQ(open_new(), 0u);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NOMEM);
  block_of(7).wide_area = true;
  const ConnectionRef former = ConnectionRef::of(block_of(7));
  give_back(7);
  EXPECT_EQ(open_new(), 7u);
  EXPECT_FALSE(block_of(7).wide_area);
  EXPECT_EQ(former.get(), nullptr);
}

TEST_F(ConnectionTable, AHandleFollowsTheThreadThatUsesIt) {
  const ZOP_HANDLE handle = open_new();
  std::jthread([&] {
    EXPECT_TRUE(zop_owner_check(handle));
    EXPECT_EQ(block_of(handle).owner, ThrGetCurrentId());
  }).join();
  EXPECT_FALSE(zop_handle_unusable(handle));
  EXPECT_TRUE(zop_owner_check(99));
  EXPECT_TRUE(zop_handle_unusable(99));
}

TEST_F(ConnectionTable, WithTheOwnerCheckAStrangerChangesNothing) {
  platform::set_environment("ZOP_OWNER_CHECK", "0");
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  std::jthread([&] {
    EXPECT_FALSE(zop_owner_check(handle));
    EXPECT_EQ(ox_zopwrite(handle, "x", 1), ZOPIO_ERROR_NOHANDLE);
    EXPECT_EQ(ox_zopwaitreq(handle, 9), ZOPIO_ERROR_NOHANDLE);
    EXPECT_EQ(ox_zopcancel(handle, kCancelHard), ZOPIO_ERROR_NOHANDLE);
    give_back(handle);
    give_back(0);
  }).join();
  EXPECT_FALSE(zop_owner_check(99));
  EXPECT_EQ(block_of(handle).wait_timeout, 0);
  EXPECT_EQ(ox_zopwrite(handle, "x", 1), ZOPIO_OK);
}

TEST_F(ConnectionTable, AWalkSelectsByStateAndGroupAndCanBeEnded) {
  ScriptedTransport transport;
  const Handles all = {transport.open(), transport.accept(), transport.open()};
  block_of(3).group_key = 7;
  block_of(3).state.broken = true;
  const auto walk = [](const u32* group, u32 select, u32 exclude) {
    Handles seen;
    const ConnectionVisitor note = [](ZOP_HANDLE handle, ZopCntl*, void* list, void*) {
      static_cast<Handles*>(list)->push_back(handle);
      return 0;
    };
    zop_iterate_handles(group, select, exclude, note, &seen, nullptr);
    return seen;
  };
  const u32 group = 7;
  EXPECT_EQ(walk(nullptr, kStatusInUse, 0), all);
  EXPECT_EQ(walk(&group, kStatusInUse, 0), Handles{3});
  EXPECT_EQ(walk(nullptr, kStatusOpened, kStatusBroken), Handles{1});
  EXPECT_EQ(walk(nullptr, kStatusReading, 0), Handles{2});
  const ConnectionVisitor stop = [](ZOP_HANDLE handle, ZopCntl*, void*, void*) -> i32 {
    return 40 + handle;
  };
  EXPECT_EQ(zop_iterate_handles(nullptr, kStatusInUse, 0, stop, nullptr, nullptr), 41);
}

TEST_F(ConnectionTable, OneContextCanBeAttachedAtATime) {
  ZopCntl* connection = zop_get_cntl(open_new());
  const ZOP_ON_HANDLE handler = [](ZOP_HANDLE, u32, void*) {};
  ZOP_ON_HANDLE on_close, on_free;
  void* context;
  EXPECT_EQ(zop_attach_context(nullptr, handler, handler, this), ZOP_INVALID_HANDLE);
  EXPECT_EQ(zop_attach_context(connection, nullptr, handler, nullptr), ZOP_OK);
  EXPECT_EQ(zop_attach_context(connection, handler, nullptr, this), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(zop_get_attached_context(connection, &context), ZOP_FAILURE);
  EXPECT_EQ(zop_detach_context(connection, &on_close, nullptr, &context), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(zop_detach_context(connection, &on_close, &on_free, &context), ZOP_OK);
  EXPECT_TRUE(!on_close && on_free == handler && !context);
  EXPECT_EQ(zop_detach_context(connection, &on_close, &on_free, &context), ZOP_FAILURE);
  EXPECT_EQ(zop_attach_context(connection, nullptr, nullptr, this), ZOP_OK);
  EXPECT_EQ(zop_get_attached_context(connection, &context), ZOP_OK);
  EXPECT_EQ(context, this);
}

TEST_F(ConnectionTable, TheScratchBufferSurvivesAGrowthThatFails) {
  const ZOP_HANDLE handle = open_new();
  EXPECT_EQ(zop_get_cntl_buffer(handle, 0), nullptr);
  zop_get_cntl_buffer(handle, 10)[1023] = 42;
  u8* grown = zop_get_cntl_buffer(handle, 2000);
  EXPECT_EQ(block_of(handle).scratch.length, 2000u);
  EXPECT_EQ(zop_get_cntl_buffer(handle, 0xFFFFFFFF), nullptr);
  {
    const FailingAllocation none(1);
    EXPECT_EQ(zop_get_cntl_buffer(handle, 5000), nullptr);
  }
  EXPECT_EQ(zop_get_cntl_buffer(handle, 500), grown);
  EXPECT_EQ(grown[1023], 42);
}

TEST_F(ConnectionTable, ARestoredStateGivesAFreedHandleAgain) {
  open_new();
  ZopHandleTableState state;
  EXPECT_EQ(zop_handle_table_save(&state), 64u);
  take(3);
  zop_handle_table_restore(&state);
  EXPECT_EQ(open_new(), 5u);
  give_back(2);
  zop_end_rest(2);
  zop_handle_table_restore(&state);
  EXPECT_EQ(open_new(), 2u);
}

TEST_F(ConnectionTable, StartsAnewAfterAnUnloadButStaysAtAnExitWithThreads) {
  zop_handle_table_init();
  const u32 blocks_before = blocks_in_use();
  ScriptedTransport transport;
  transport.open();
  take(40);
  zop_free_handle_table(false);
  EXPECT_EQ(ox_zopwrite(1, "x", 1), ZOPIO_OK);
  zop_free_handle_table(true);
  EXPECT_EQ(blocks_in_use(), blocks_before);
  EXPECT_EQ(zop_get_cntl_any(1), nullptr);
  EXPECT_EQ(transport.open(), 1u);
}

TEST_F(ConnectionTable, ThreadsOpenLookUpAndCloseAllTheirOwnAtOnce) {
  const TransportPair pair(64);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 20; ++round) {
        Handles mine(12);
        for (ZOP_HANDLE& handle : mine) handle = pair.open();
        for (const ZOP_HANDLE handle : mine) ASSERT_EQ(ox_zopwrite(handle, "x", 1), ZOPIO_OK);
        ox_zopclose(0, u"test", __LINE__);
        for (const ZOP_HANDLE handle : mine) {
          ASSERT_TRUE(block_of(handle).state.closed);
          give_back(handle);
        }
      }
    });
  }
  threads.clear();
  EXPECT_EQ(zop_find_connection([](auto, auto&) { return true; }), 0u);
}

TEST_F(ConnectionTable, ThreadsReplaceWhatTheyHaveLostBeforeTheyCloseIt) {
  const TransportPair pair(64);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 100; ++round) {
        const ZOP_HANDLE lost = pair.open();
        give_back(lost);
        const ZOP_HANDLE fresh = pair.open();
        ZopCloseU(lost);
        ASSERT_EQ(ox_zopwrite(fresh, "x", 1), ZOPIO_OK);
        ZopCloseU(fresh);
      }
    });
  }
}

}  // namespace connection_table_test
