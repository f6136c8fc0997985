#include "core/connection_lifecycle.h"

#include <latch>
#include <thread>

#include "core/connection_buffer.h"
#include "core/connection_memory.h"
#include "core/freed_handles.h"
#include "core/hooks.h"
#include "core/output_queue.h"
#include "core/test_transport.h"
#include "platform/failing_allocations.h"
#include "tables/scarce_memory.h"
#include "text/character_classes.h"

namespace connection_lifecycle_test {

using Calls = std::vector<std::string>;
constexpr VEM_UC kHere[] = u"test";

u32 connections_in_use() {
  u32 count = 0;
  zop_for_each_connection([&](auto, auto&) { ++count; });
  return count;
}

struct ConnectionLifecycle : ConnectionTest {
  ScriptedTransport transport{8};
};

TEST_F(ConnectionLifecycle, AnOpenKeepsWhatTheDriverWroteBack) {
  transport.driver.open = [](ZopCntl*, ZopOpenInfo* info, ZopDriverBlock*, ZopOpenOptions*) {
    set_padded(info->host, u"chosen");
    set_padded(info->system_number, u"42");
    return 0;
  };
  transport.install();
  ZopOpenInfo info = ZopOpenInfo::blank();
  const ZopCntl& connection =
      block_of(ox_zopopen(u"", 0, 7, u"P", 1, kTypeGateway, &info, nullptr));
  EXPECT_EQ(text_of(connection.destination), u"<unknown>");
  EXPECT_EQ(text_of(connection.partner.host), u"chosen");
  EXPECT_EQ(connection.partner.system_number, 42);
  EXPECT_TRUE(connection.state.opened && connection.layout_variant);
  EXPECT_EQ(connection.role, kRoleClient);
}

TEST_F(ConnectionLifecycle, CompressionIsOfferedToAllButStartedServers) {
  ZopOpenInfo info = ZopOpenInfo::blank();
  EXPECT_EQ(block_of(transport.open(info)).compression_level, 3u);
  set_padded(info.host, u"%%ZOPSERVER%%program");
  EXPECT_EQ(block_of(transport.open(info)).compression_level, 0u);
  info.kind = u'R';
  EXPECT_EQ(block_of(transport.open(info)).compression_level, 3u);
}

TEST_F(ConnectionLifecycle, AnAcceptedConnectionReadsFirstAndKnowsItsConversation) {
  ScriptedTransport channel(8, kTypeChannel);
  const ZopCntl& connection = block_of(channel.accept());
  EXPECT_EQ(text_of(connection.destination), u"< accepted >");
  EXPECT_TRUE(connection.state.accepted && connection.state.reading);
  EXPECT_EQ(connection.conversation_id, (ConversationId{'1', '2', '3', '4', '5', '6', '7', '8'}));
  EXPECT_EQ(text_of(connection.own_kind), u"E");
  EXPECT_NE(connection.type_information.data, nullptr);
}

TEST_F(ConnectionLifecycle, WhyOpensFail) {
  const std::u16string name(128, u'x');
  ZopOpenInfo info = ZopOpenInfo::blank();
  EXPECT_EQ(ox_zopopen(name.data(), 128, 0, u"", 0, kTypeGateway, &info, nullptr), 0u);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_TOOLONG);
  EXPECT_EQ(connections_in_use(), 0u);

  transport.failures["open"] = ZOPIO_OK;
  EXPECT_EQ(transport.open(), 0u);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_SYSERROR);
  EXPECT_TRUE(last_error().failed.get()->state.closed);

  ScriptedTransport without_buffer(0);
  EXPECT_EQ(without_buffer.open(), 0u);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NO_BUFFER);
  EXPECT_EQ(without_buffer.accept(), 0u);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NO_BUFFER);
}

TEST_F(ConnectionLifecycle, RetriesThatNeverAskForTheErrorLeaveNoBlocksBehind) {
  const ZOP_HANDLE healthy = transport.open();
  transport.failures = {{"open", ZOPIO_ERROR_BUSY}, {"accept", ZOPIO_ERROR_BUSY}};
  std::jthread([&] {
    for (int attempt = 0; attempt < 50; ++attempt) {
      EXPECT_EQ(attempt % 2 ? transport.open() : transport.accept(), 0u);
      EXPECT_EQ(ox_zopwrite(healthy, "x", 1), ZOPIO_OK);
    }
    EXPECT_EQ(connections_in_use(), 2u);
  }).join();
  EXPECT_EQ(connections_in_use(), 1u);
  EXPECT_EQ(transport.count("close"), 50u);
}

TEST_F(ConnectionLifecycle, AnOpenSurvivesEveryLackOfMemory) {
  zopio_register_driver(kTypeGateway, {.open = [](auto...) { return 0; }, .buffer_size = 100});
  // Loads the formatter and ICU, without which the process ends.
  zop_trace_error_line(u"start", toupperU16(u'a'));
  EXPECT_TRUE(survives_failing_allocations(
      [] {
        const ZOP_HANDLE handle = open_test_connection(kTypeGateway);
        ox_zopfree(0, kHere, __LINE__);
        return handle != 0;
      },
      true, {false}));
}

TEST_F(ConnectionLifecycle, EveryoneIsToldOnceAndInOrder) {
  static Calls* calls;
  calls = &transport.calls;
  zop_settings.trace_level = 1;
  const ZOP_HANDLE handle = transport.open();
  ZopCntl& connection = block_of(handle);
  connection.logon.trusted = {.kind = 2, .close = [](ZOP_HANDLE) { calls->push_back("trusted"); }};
  connection.object_table = this;
  zop_hooks.release_objects = [](ZopCntl*) { calls->push_back("objects"); };
  const ZOP_ON_HANDLE note = [](ZOP_HANDLE, u32, void* text) {
    calls->push_back(static_cast<const char*>(text));
  };
  char attached[] = "attached", own[] = "own";
  zop_attach_context(&connection, note, note, attached);
  zop_set_free_callback(&connection, own, note);

  ox_zopclose(handle, kHere, 11);
  ox_zopclose(handle, kHere, 12);
  EXPECT_EQ(*calls, (Calls{"open", "trusted", "close", "objects", "attached"}));
  EXPECT_EQ(ox_zopwrite(handle, "x", 1), ZOPIO_ERROR_DEALLOCATED);
  calls->clear();
  ox_zopfree(handle, kHere, 13);
  EXPECT_EQ(*calls, (Calls{"attached", "own"}));
  EXPECT_EQ(zop_get_cntl(handle), nullptr);
  EXPECT_TRUE(contains(trace_file(), "CLOSE test 11") && contains(trace_file(), "FREE test 13"));
  EXPECT_FALSE(contains(trace_file(), "CLOSE test 12"));
}

TEST_F(ConnectionLifecycle, AHandlerMayFreeItsConnectionAndOpenItsSuccessor) {
  const ZOP_HANDLE handle = transport.open();
  const ZOP_ON_HANDLE reopen = [](ZOP_HANDLE own, u32, void* scripted) {
    ox_zopfree(own, kHere, __LINE__);
    zop_end_rest(own);
    while (static_cast<ScriptedTransport*>(scripted)->open() != own) {
    }
  };
  zop_attach_context(&block_of(handle), reopen, nullptr, &transport);
  ox_zopfree(handle, kHere, __LINE__);
  EXPECT_EQ(transport.count("close"), 1u);
  EXPECT_EQ(ox_zopwrite(handle, "x", 1), ZOPIO_OK);
}

TEST_F(ConnectionLifecycle, ClosingReleasesAllMemoryAndLeavesNoSecretInIt) {
  static std::map<void*, u32> sizes;
  static int freed_with_secret;
  transport.open();
  const u32 blocks_before = blocks_in_use();
  rstg_set_allocator([](void* block, u32 size) -> void* {
    if (block) freed_with_secret += memmem(block, sizes[block], "SECRET", 6) != nullptr;
    if (size == 0) return std::free(block), nullptr;
    block = std::realloc(block, size);
    sizes[block] = size;
    return block;
  });
  ZopOpenInfo info = unicode_open_info();
  set_padded(info.password, u"SECRET");
  set_padded(info.host, u"/H/r/W/SECRET/H/h");
  set_padded(info.tp_host, u"/H/r/W/SECRET/H/h");
  const ZOP_HANDLE handle = transport.open(info);
  ZopCntl& connection = block_of(handle);
  const auto secret = [] { return std::memcpy(zop_resize(nullptr, 8), "SECRET", 6); };
  LogonData& logon = connection.logon;
  for (OwnedText* text :
       {&logon.ticket, &logon.certificate, &logon.external_identity, &logon.alias_user}) {
    *text = {static_cast<VEM_UC*>(secret()), 3};
  }
  for (OwnedBytes* bytes :
       {&connection.client_id.bytes, &connection.client_id.own, &connection.scratch,
        &connection.object_ids, &connection.partner.code_page_list, &connection.type_information}) {
    *bytes = {static_cast<u8*>(secret()), 6};
  }
  connection.object_call = zop_resize(nullptr, 8);
  ox_zopqueue(handle, kQueueStart);
  ox_zopwrite(handle, "SECRET  SECRET  ", 16);

  ox_zopclose(handle, kHere, __LINE__);
  rstg_reset_allocator();
  EXPECT_EQ(blocks_in_use(), blocks_before);
  EXPECT_EQ(freed_with_secret, 0);
  EXPECT_EQ(TextView(logon.password, 8), std::u16string(8, 0));
  ox_zopfree(handle, kHere, __LINE__);
  EXPECT_EQ(memmem(&connection, sizeof connection, u"SECRET", 12), nullptr);
}

TEST_F(ConnectionLifecycle, ClosingAllSparesServersAndOtherThreadsButFreeingAllDoesNot) {
  const ZOP_HANDLE client = transport.open(), server = transport.accept();
  ZOP_HANDLE foreign;
  std::jthread([&] { foreign = transport.open(); }).join();
  zop_close_nonzero(0);
  EXPECT_FALSE(block_of(client).state.closed);
  ox_zopclose(0, kHere, __LINE__);
  EXPECT_TRUE(block_of(client).state.closed);
  EXPECT_FALSE(block_of(server).state.closed || block_of(foreign).state.closed);
  zop_close_nonzero(server);
  EXPECT_TRUE(block_of(server).state.closed);
  ox_zopfree(0, kHere, __LINE__);
  EXPECT_EQ(connections_in_use(), 0u);
  EXPECT_EQ(transport.count("close"), 3u);
}

TEST_F(ConnectionLifecycle, FreeingAllTakesNoBufferFromAThreadThatWaitsInItsDriver) {
  const ZOP_HANDLE handle = transport.accept();
  std::latch waiting(1), freed(1);
  transport.during["read"] = [&] {
    waiting.count_down();
    freed.wait();
  };
  transport.serve({1, 2, 3});
  std::jthread server([&] { EXPECT_EQ(ox_zopread(handle, nullptr, 3), ZOPIO_OK); });
  waiting.wait();
  ox_zopfree(0, kHere, __LINE__);
  freed.count_down();
  server.join();
  EXPECT_TRUE(block_of(handle).state.unwanted);
  ox_zopfree(0, kHere, __LINE__);
  EXPECT_EQ(connections_in_use(), 0u);
}

TEST_F(ConnectionLifecycle, FreeingAllLeavesTheFreeingToThreadsThatWork) {
  const TransportPair pair(64);
  std::atomic<u32> ended = 0;
  const auto work = [&] {
    while (ended < 100) {
      const ZOP_HANDLE opened = pair.open();
      const HeldTurn turn(opened);
      if (zop_get_cntl(opened) == nullptr) continue;  // it was idle for a moment
      const ConnectionRef ref = ConnectionRef::of(block_of(opened));
      do {
        ASSERT_EQ(ox_zopwrite(ref.handle, "x", 1), ZOPIO_OK);
        ASSERT_NE(ref.get(), nullptr);
      } while (!ref.get()->state.unwanted && ended < 100);
      ox_zopfree(ref.handle, kHere, __LINE__);
      ++ended;
    }
  };
  std::jthread threads[] = {std::jthread(work), std::jthread(work), std::jthread(work)};
  while (ended < 100) ox_zopfree(0, kHere, __LINE__);
}

TEST_F(ConnectionLifecycle, AnAbortSendsWhatWasWrittenButNothingQueued) {
  EXPECT_EQ(ox_zopabort(0, kHere, __LINE__), ZOPIO_ERROR_NOHANDLE);
  const ZOP_HANDLE first = transport.open();
  ox_zopwrite(first, "x", 1);
  EXPECT_EQ(ox_zopabort(first, kHere, __LINE__), ZOPIO_ABORTED);
  EXPECT_EQ(transport.calls, (Calls{"open", "write", "flush_write", "abort", "close"}));
  EXPECT_EQ(ox_zopabort(first, kHere, __LINE__), ZOPIO_ERROR_NOHANDLE);

  const ZOP_HANDLE second = transport.open();
  transport.accept();
  ox_zopqueue(second, kQueueStart);
  ox_zopwrite(second, "more than a buffer", 18);
  EXPECT_EQ(ox_zopabort_all(second, kHere, __LINE__), ZOPIO_ABORTED);
  EXPECT_EQ(transport.written(), Bytes{'x'});
  EXPECT_EQ(connections_in_use(), 0u);
}

TEST_F(ConnectionLifecycle, WhatBecomesOfACancel) {
  static i32 answer;
  static u32 was_soft;
  transport.driver.cancel = [](ZopDriverBlock*, u32 soft) {
    was_soft = soft;
    return answer;
  };
  const struct {
    CancelMode mode;
    i32 answer;
    IoCode result;
  } cases[] = {{kCancelHard, 0, ZOPIO_OK},
               {kCancelSoft, 0, ZOPIO_OK},
               {kCancelAndClose, 0, ZOPIO_ERROR_DEALLOCATED},
               {kCancelHard, -1, ZOPIO_ERROR_DEALLOCATED},
               {kCancelSoft, 1, ZOPIO_ERROR_INTERNAL}};
  for (const auto& one : cases) {
    const ZOP_HANDLE handle = transport.open();
    ox_zopwrite(handle, "x", 1);
    block_of(handle).calls.awaited = 1;
    answer = one.answer;
    EXPECT_EQ(ox_zopcancel(handle, one.mode), one.result);
    EXPECT_EQ(was_soft, one.mode == kCancelSoft);
    const ZopCntl* left = zop_get_cntl(handle);
    ASSERT_EQ(left != nullptr, one.result == ZOPIO_OK);
    EXPECT_TRUE(!left || (left->calls.awaited == 0 && !left->state.message_started));
  }
  EXPECT_EQ(transport.count("write"), 5u);
}

TEST_F(ConnectionLifecycle, ACancelAsksTheDriverOnlyWhileAReplyIsAwaited) {
  const ZOP_HANDLE server = transport.accept();
  EXPECT_EQ(ox_zopcancel(server, kCancelHard), ZOPIO_OK);
  block_of(server).calls = {.awaited = 1, .owed = 1};
  EXPECT_EQ(ox_zopcancel(server, kCancelHard), ZOPIO_NOT_SUPPORTED);
  EXPECT_EQ(ox_zopcancel(server, kCancelAndClose), ZOPIO_ERROR_DEALLOCATED);

  const ZOP_HANDLE client = transport.open();
  block_of(client).calls = {.awaited = 1, .owed = 1};
  transport.serve({1, 2});
  EXPECT_EQ(ox_zopcancel(client, kCancelHard), ZOPIO_OK);
  block_of(client).calls.owed = 0;
  EXPECT_EQ(ox_zopcancel(client, kCancelHard), ZOPIO_REPLY_ARRIVED);
  EXPECT_EQ(ox_zopread(client, nullptr, 2), ZOPIO_OK);
  EXPECT_EQ(transport.count("cancel"), 0u);
}

TEST_F(ConnectionLifecycle, ACancelThatTheDriverLacksLeavesTheReplyToBeRead) {
  transport.driver.cancel = nullptr;
  transport.serve({1, 2});
  const ZOP_HANDLE handle = transport.open();
  ox_zoplisten(handle);
  EXPECT_EQ(ox_zopcancel(handle, kCancelHard), ZOPIO_NOT_SUPPORTED);
  EXPECT_EQ(ox_zopread(handle, nullptr, 2), ZOPIO_OK);
}

TEST_F(ConnectionLifecycle, AControlRequestStartsFromAClearedAnswer) {
  u32 output = 99;
  EXPECT_EQ(ox_zopdrvctl(transport.open(), 3, 0, 0, sizeof output, &output), 0);
  EXPECT_EQ(output, 0u);
  transport.driver.control = [](ZopDriverBlock*, u32 code, u32, u64, i32, void*) -> i32 {
    return code;
  };
  EXPECT_EQ(ox_zopdrvctl(transport.open(), 3, 0, 0, 0, nullptr), 3);
  EXPECT_EQ(ox_zopdrvctl(99, 3, 0, 0, 0, nullptr), 4);
}

TEST_F(ConnectionLifecycle, AResetDependsOnThePartnerAndOnWhatHasLeft) {
  static bool called;
  zop_hooks.call_and_receive = [](ZOP_HANDLE, const VEM_UC* function) -> ZOP_RC {
    called = TextView(function) == u"SYSTEM_RESET_ZOP_SERVER";
    return ZOP_OK;
  };
  const struct {
    const VEM_UC *kind, *release;
    u32 written;
    bool calls;
    ZOP_RC result;
  } cases[] = {{u"3", u"46C", 8, true, ZOP_OK},      {u"3", u"46C", 9, false, ZOP_CLOSED},
               {u"3", u"31I", 0, false, ZOP_OK},     {u"2", u"50", 0, false, ZOP_OK},
               {u"E", u"640", 0, false, ZOP_CLOSED}, {u"R", u"640", 0, false, ZOP_CLOSED}};
  for (const auto& one : cases) {
    const ZOP_HANDLE handle = transport.open();
    set_text(block_of(handle).partner.kind, one.kind);
    set_text(block_of(handle).partner.release, one.release);
    ox_zopwrite(handle, "123456789", one.written);
    called = false;
    EXPECT_EQ(ox_zopreset_send_h(handle), one.result);
    EXPECT_EQ(called, one.calls);
    EXPECT_EQ(zop_get_cntl(handle) == nullptr, one.result == ZOP_CLOSED);
  }
  EXPECT_EQ(transport.count("abort"), 1u);
}

TEST_F(ConnectionLifecycle, AnExceptionOfADriverPassesThroughAndLosesNoBlock) {
  transport.during["open"] = [] { throw 1; };
  EXPECT_THROW(transport.open(), int);
  transport.during.clear();
  EXPECT_NE(transport.open(), 0u);
  EXPECT_EQ(connections_in_use(), 1u);
}

}  // namespace connection_lifecycle_test
