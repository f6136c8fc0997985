#include "core/connection_buffer.h"

#include <thread>

#include "core/hooks.h"
#include "core/last_error.h"
#include "core/output_queue.h"
#include "core/test_transport.h"
#include "core/trace_files.h"
#include "platform/failing_allocations.h"
#include "tables/scarce_memory.h"

namespace connection_buffer_test {

using Calls = std::vector<std::string>;
using Pieces = std::vector<MessagePiece>;

Bytes pattern(std::size_t length) {
  Bytes bytes(length);
  for (std::size_t at = 0; at < length; ++at) bytes[at] = static_cast<u8>(at % 251 + 1);
  return bytes;
}
IoCode write(ZOP_HANDLE handle, const Bytes& bytes) {
  return ox_zopwrite(handle, bytes.data(), static_cast<u32>(bytes.size()));
}
Bytes read(ZOP_HANDLE handle, u32 length) {
  Bytes bytes(length);
  EXPECT_EQ(ox_zopread(handle, bytes.data(), length), ZOPIO_OK);
  return bytes;
}

struct ConnectionBuffer : ConnectionTest {
  ScriptedTransport transport{4};
};

TEST_F(ConnectionBuffer, AFullBufferLeavesOnlyWithTheNextByteOrTheFlush) {
  const ZOP_HANDLE handle = transport.open();
  write(handle, {1, 2, 3, 4});
  EXPECT_TRUE(transport.pieces.empty());
  write(handle, {5, 6, 7, 8, 9, 10, 11, 12});
  ox_zopflush(handle);
  ox_zopflush(handle);
  EXPECT_EQ(transport.pieces,
            (Pieces{{{1, 2, 3, 4}, false}, {{5, 6, 7, 8}, false}, {{9, 10, 11, 12}, true}}));
  EXPECT_EQ(transport.count("flush_write"), 2u);
  EXPECT_EQ(block_of(handle).statistics.write_bytes, 12);
}

TEST_F(ConnectionBuffer, ReadsAndSkipsSpanPiecesOfAnySize) {
  for (const std::size_t piece : {1, 3, 4}) {
    const ZOP_HANDLE handle = transport.accept();
    transport.serve({1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, piece);
    EXPECT_EQ(read(handle, 2), (Bytes{1, 2}));
    EXPECT_EQ(ox_zopread(handle, nullptr, 3), ZOPIO_OK);
    EXPECT_EQ(read(handle, 5), (Bytes{6, 7, 8, 9, 10}));
    EXPECT_EQ(block_of(handle).statistics.read_bytes, 10);
  }
}

TEST_F(ConnectionBuffer, APointerReadGivesWhatThePieceHolds) {
  const ZOP_HANDLE handle = transport.accept();
  transport.serve({1, 2, 3});
  const u8* bytes;
  u32 count;
  ASSERT_EQ(ox_zopread_ptr(handle, &bytes, 10, &count), ZOPIO_OK);
  EXPECT_EQ(Bytes(bytes, bytes + count), (Bytes{1, 2, 3}));
  EXPECT_EQ(ox_zopread_ptr(handle, &bytes, 10, &count), ZOPIO_ERROR_DEALLOCATED);
}

TEST_F(ConnectionBuffer, TurningRoundEndsTheOtherDirectionFirst) {
  const ZOP_HANDLE handle = transport.open();
  transport.serve({7, 8, 9});
  write(handle, {1});
  read(handle, 0);
  EXPECT_EQ(transport.calls, (Calls{"open", "write", "flush_write"}));
  read(handle, 1);
  write(handle, {2});
  ox_zopflush(handle);
  EXPECT_EQ(transport.calls,
            (Calls{"open", "write", "flush_write", "read", "flush_read", "write", "flush_write"}));
  EXPECT_EQ(transport.written(), (Bytes{1, 2}));
}

TEST_F(ConnectionBuffer, TheConnectHeaderLeadsEachMessageUntilThePartnerHasAnsweredIt) {
  zop_hooks.put_connect_header = [](ZOP_HANDLE handle) { return write(handle, {9, 9, 9, 9, 9}); };
  const ZOP_HANDLE handle = transport.open();
  for (const u8 message : {1, 2, 3}) {
    write(handle, {message});
    read(handle, 0);
    if (message == 2) block_of(handle).handshake_received = 523;
  }
  EXPECT_EQ(transport.written(), (Bytes{9, 9, 9, 9, 9, 1, 9, 9, 9, 9, 9, 2, 3}));
  EXPECT_EQ(block_of(handle).statistics.write_bytes, 13);

  zop_hooks.put_connect_header = [](ZOP_HANDLE) { return ZOPIO_ERROR_CONVERSION; };
  const ZOP_HANDLE other = transport.open();
  EXPECT_EQ(write(other, {1}), ZOPIO_ERROR_CONVERSION);
  EXPECT_EQ(ox_zopflush(other), ZOPIO_ERROR_CONVERSION);
}

struct DriverFailure {
  const char* operation;
  IoCode recorded;
  const VEM_UC* message;
  IoCode answered;
  bool ends;
};
constexpr DriverFailure kFailures[] = {
    {"write", ZOPIO_OK, u"", ZOPIO_ERROR_SYSERROR, false},
    {"write", ZOPIO_ERROR_DEALLOCATED, u"", ZOPIO_ERROR_DEALLOCATED, true},
    {"flush_write", ZOPIO_ERROR_BUSY, u"", ZOPIO_ERROR_BUSY, false},
    {"flush_write", ZOPIO_ERROR_DEALLOCATED, u"", ZOPIO_ERROR_DEALLOCATED, true},
    {"listen", ZOPIO_OK, u"", ZOPIO_ERROR_SYSERROR, false},
    {"listen", ZOPIO_ERROR_SYSERROR, u"line cut", ZOPIO_ERROR_MESSAGE, false},
    {"listen", ZOPIO_ERROR_DEALLOCATED, u"", ZOPIO_ERROR_DEALLOCATED, true},
    {"read", ZOPIO_OK, u"", ZOPIO_ERROR_SYSERROR, false},
    {"read", ZOPIO_ERROR_SYSERROR, u"no such program", ZOPIO_ERROR_MESSAGE, true},
    {"read", ZOPIO_ERROR_DEALLOCATED, u"gone", ZOPIO_ERROR_DEALLOCATED, true},
    {"read", ZOPIO_ERROR_CANCELLED, u"", ZOPIO_ERROR_CANCELLED, true},
};

// Up to the first failure.
IoCode exchange(ZOP_HANDLE handle) {
  if (const IoCode code = write(handle, pattern(6))) return code;
  if (const IoCode code = ox_zoplisten(handle); code != ZOPIO_NOTHING_ARRIVED) return code;
  return ox_zopread(handle, nullptr, 1);
}

void check_failures(bool sticky) {
  for (const DriverFailure& failure : kFailures) {
    for (const bool server : {false, true}) {
      SCOPED_TRACE(testing::Message() << failure.operation << failure.recorded << " " << server);
      ScriptedTransport transport(4);
      const ZOP_HANDLE handle = server ? transport.accept() : transport.open();
      zop_get_cntl(handle)->calls.awaited = 1;
      transport.failures[failure.operation] = failure.recorded;
      zop_set_message_quiet(u"%s", failure.message);
      zop_set_io_error(ZOPIO_ERROR_TOOLONG, 1);  // an old one, which is not the driver's
      EXPECT_EQ(exchange(handle), failure.answered);
      EXPECT_EQ(zop_get_globals()->last.io_error, failure.answered);
      EXPECT_EQ(transport.count("close"), failure.ends);
      EXPECT_EQ(transport.count("abort"), failure.ends && server);
      EXPECT_EQ(zop_get_cntl(handle) == nullptr, failure.ends && server);

      transport.failures.clear();
      transport.calls.clear();
      const IoCode ended = server ? ZOPIO_ERROR_NOHANDLE : ZOPIO_ERROR_DEALLOCATED;
      const IoCode next = sticky ? failure.answered : failure.ends ? ended : ZOPIO_OK;
      {
        const CurrentConnection none(0);
        zop_note_refusal(u"refused");
      }
      EXPECT_EQ(write(handle, {}), next);
      if (sticky && zop_get_cntl(handle)) {
        EXPECT_EQ(zop_get_globals()->last.io_error, failure.answered);
        EXPECT_EQ(TextView(zop_get_message()), failure.message);
      }
      EXPECT_EQ(ox_zopflush(handle), next);
      EXPECT_EQ(ox_zopread(handle, nullptr, 0), next);
      EXPECT_EQ(transport.calls.empty(), next != ZOPIO_OK);
    }
  }
}

TEST_F(ConnectionBuffer, ADriversFailureSticksAndALostPartnerEndsTheConnection) {
  check_failures(true);
}

TEST_F(ConnectionBuffer, WithoutTheCheckOfErrorStatesAConnectionTriesAgain) {
  platform::set_environment("zop_check_io_error_state", "-1");
  check_failures(false);
}

TEST_F(ConnectionBuffer, ASuccessfulCallOfTheDriverKeepsAnEarlierError) {
  const ZOP_HANDLE handle = transport.open();
  zop_set_io_error(ZOPIO_ERROR_CONVERSION, 77);
  EXPECT_EQ(write(handle, pattern(9)), ZOPIO_OK);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_CONVERSION);
  EXPECT_EQ(last_error().io_error_line, 77u);
}

TEST_F(ConnectionBuffer, AReadThatBringsNothingOrTooMuchFails) {
  transport.serve({});
  EXPECT_EQ(ox_zopread(transport.open(), nullptr, 1), ZOPIO_ERROR_NO_DATA);
  transport.driver.read = [](ZopDriverBlock*, u8*, u32 room, u32* received) {
    *received = room + 1;
    return 0;
  };
  EXPECT_EQ(ox_zopread(transport.open(), nullptr, 5), ZOPIO_ERROR_SYSERROR);
}

TEST_F(ConnectionBuffer, AConnectionThatEndsInsideItsDriverIsNotTouchedAgain) {
  const ZOP_HANDLE handle = transport.open();
  transport.driver.write = [](ZopDriverBlock* block, const u8*, u32, u32) {
    ox_zopfree(block->own_handle, u"test", __LINE__);
    return 0;
  };
  transport.install();
  EXPECT_EQ(write(handle, pattern(20)), ZOPIO_ERROR_DEALLOCATED);
}

TEST_F(ConnectionBuffer, NothingIsWrittenBehindAHeaderThatHasEndedTheConnection) {
  zop_hooks.put_connect_header = [](ZOP_HANDLE handle) {
    ox_zopfree(handle, u"test", __LINE__);
    return ZOPIO_OK;
  };
  EXPECT_EQ(write(transport.open(), {1}), ZOPIO_ERROR_DEALLOCATED);
  EXPECT_EQ(transport.count("write"), 0u);
}

TEST_F(ConnectionBuffer, RereadingReachesOnlyAMessagesFirstPiece) {
  const ZOP_HANDLE handle = transport.accept();
  transport.serve({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13});
  read(handle, 3);
  EXPECT_EQ(ox_zopreread(handle), ZOPIO_OK);
  EXPECT_EQ(read(handle, 8), pattern(8));
  zop_note_end_marker(block_of(handle));
  read(handle, 1);
  EXPECT_EQ(ox_zopreread(handle), ZOPIO_OK);
  EXPECT_EQ(read(handle, 5), (Bytes{9, 10, 11, 12, 13}));
  EXPECT_EQ(ox_zopreread(handle), ZOPIO_ERROR_INTERNAL);
}

TEST_F(ConnectionBuffer, ListeningCountsItsPollsAndLosesNothing) {
  zop_settings.trace_level = 1;
  const ZOP_HANDLE handle = transport.accept();
  transport.during["listen"] = [&] {
    EXPECT_EQ(zop_drv_wait_timeout(zop_get_drvblock(handle)), 5);
  };
  EXPECT_EQ(ox_zopwaitreq(handle, 5), ZOPIO_NOTHING_ARRIVED);
  transport.during.clear();
  transport.serve(pattern(6));
  EXPECT_EQ(ox_zoplisten(handle), ZOPIO_OK);
  EXPECT_EQ(ox_zoplisten(handle), ZOPIO_OK);
  EXPECT_EQ(read(handle, 6), pattern(6));
  EXPECT_TRUE(contains(trace_file(), ">>>> Listen/WaitForRequest (counter = 2)\n"));
  EXPECT_EQ(ox_zoplisten(9999), ZOPIO_ERROR_NOHANDLE);

  transport.driver.listen = nullptr;
  EXPECT_EQ(ox_zoplisten(transport.accept()), ZOPIO_NOT_SUPPORTED);
}

TEST_F(ConnectionBuffer, AWaitBringsAPieceAndCannotBeBegunTwice) {
  const ZOP_HANDLE handle = transport.accept();
  transport.serve({1, 2});
  EXPECT_EQ(ox_zopasync_wait(handle, false), ZOPIO_WAITING);
  EXPECT_EQ(read(handle, 2), (Bytes{1, 2}));
  write(handle, {3});
  EXPECT_EQ(ox_zopasync_wait(handle, true), ZOPIO_WAITING);
  EXPECT_EQ(ox_zopasync_wait(handle, true), ZOPIO_ERROR_ALREADY_WAITING);

  const ZOP_HANDLE abandoned = transport.accept();
  EXPECT_EQ(ox_zopasync_wait(abandoned, false), ZOPIO_ERROR_DEALLOCATED);
  EXPECT_EQ(zop_get_cntl(abandoned), nullptr);
}

TEST_F(ConnectionBuffer, ABufferThatCannotBeResizedTakesNoMoreBytes) {
  const ZOP_HANDLE handle = transport.open();
  write(handle, {1});
  {
    const FailingAllocation none(1);
    EXPECT_EQ(zop_resize_io_buffer(&block_of(handle), 100), 1);
  }
  EXPECT_EQ(write(handle, {1}), ZOPIO_ERROR_NO_BUFFER);
}

TEST_F(ConnectionBuffer, ClientAndServerTalkOnTwoThreads) {
  const TransportPair pair(100);
  std::jthread server([&] {
    const ZOP_HANDLE handle = pair.accept();
    while (ox_zopwaitreq(handle, -1) == ZOPIO_OK) {
      write(handle, read(handle, 250));  // and the rest of the request is dropped
      ox_zopflush(handle);
    }
    EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_DEALLOCATED);
    EXPECT_EQ(zop_get_cntl(handle), nullptr);
  });
  const ZOP_HANDLE client = pair.open();
  for (int call = 0; call < 20; ++call) {
    write(client, pattern(1000));
    EXPECT_EQ(read(client, 250), pattern(250));
  }
  ox_zopclose(client, u"test", __LINE__);
  EXPECT_TRUE(block_of(client).state.broken);
}

// Each failure is printed, which frees the connection while the others take and give back handles.
TEST_F(ConnectionBuffer, ThreadsFailAndAskAndSwitchTracingWithoutHarmingEachOther) {
  transport.driver = {
      .open = [](auto...) { return 0; },
      .write = [](auto...) { return 0; },
      .read = [](auto...) { return 0; },
      .flush_write = [](auto...) { return 0; },
      .flush_read = [](auto...) { return 0; },
      .buffer_size = 8,
  };
  transport.install();
  std::jthread threads[4];
  for (auto& thread : threads) {
    thread = std::jthread([] {
      const ZOP_HANDLE kept = open_test_connection(kTypeGateway);
      for (int round = 0; round < 40; ++round) {
        const ZOP_HANDLE handle = open_test_connection(kTypeGateway);
        zop_set_trace(0, round % 2);
        EXPECT_EQ(write(handle, pattern(20)), ZOPIO_OK);
        EXPECT_EQ(ox_zopread(handle, nullptr, 1), ZOPIO_ERROR_NO_DATA);
        ZOP_ERROR_INFO_EX info;
        EXPECT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
        EXPECT_EQ(write(kept, pattern(3)), ZOPIO_OK);
      }
      ox_zopfree(kept, u"test", __LINE__);
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(zop_find_connection([](auto, auto&) { return true; }), 0u);
}

// ---- The output queue ------------------------------------------------------------------------
using OutputQueue = ConnectionTest;

TEST_F(OutputQueue, QueuedOutputLeavesAsIfItHadJustBeenWritten) {
  for (const u32 length : {1, 1000, 2048, 4096, 5000}) {
    SCOPED_TRACE(length);
    ScriptedTransport direct(1000), queued(1000, kTypeRegistered);
    const ZOP_HANDLE plain = direct.open(), handle = queued.open();
    const u32 blocks_before = blocks_in_use();
    write(plain, {7});
    write(handle, {7});
    ox_zopqueue(handle, kQueueStart);
    write(plain, pattern(length));
    write(handle, pattern(length));
    EXPECT_TRUE(queued.pieces.empty());
    if (length % 2048 == 0) ox_zopqueue(handle, kQueueSend);
    ox_zopflush(plain);
    EXPECT_EQ(ox_zopflush(handle), ZOPIO_OK);
    EXPECT_EQ(queued.pieces, direct.pieces);
    EXPECT_EQ(block_of(handle).statistics.write_bytes, length + 1);
    EXPECT_EQ(blocks_in_use(), blocks_before);
  }
}

TEST_F(OutputQueue, AServerWhosePartnerGoesWhileTheQueueIsSentIsFreed) {
  ScriptedTransport transport(1000);
  const ZOP_HANDLE handle = transport.accept();
  ox_zopqueue(handle, kQueueStart);
  write(handle, pattern(5000));
  transport.failures["write"] = ZOPIO_ERROR_DEALLOCATED;
  EXPECT_EQ(ox_zopflush(handle), ZOPIO_ERROR_DEALLOCATED);
  EXPECT_EQ(zop_get_cntl(handle), nullptr);
}

TEST_F(OutputQueue, AFailureStandsWhenTheEndOfTheConnectionHasClearedTheLastError) {
  ScriptedTransport transport(1000);
  const ZOP_HANDLE handle = transport.accept();
  ox_zopqueue(handle, kQueueStart);
  write(handle, pattern(5000));
  transport.failures["write"] = ZOPIO_ERROR_DEALLOCATED;
  transport.during["close"] = [] { last_error() = {}; };
  EXPECT_NE(ox_zopflush(handle), ZOPIO_OK);
}

TEST_F(OutputQueue, NothingIsSentWhenTheQueueCannotBeMadeOrCannotGrow) {
  ScriptedTransport transport(4);
  for (const u32 blocks : {0, 1, 2, 3, 5}) {
    const ZOP_HANDLE handle = transport.open();
    ox_zopqueue(handle, kQueueStart);
    const ScarceMemory scarce(blocks);
    EXPECT_EQ(write(handle, pattern(1 << 20)), ZOPIO_ERROR_NOMEM) << blocks;
    EXPECT_EQ(ox_zopflush(handle), ZOPIO_ERROR_NOMEM);
  }
  EXPECT_TRUE(transport.pieces.empty());
}

}  // namespace connection_buffer_test
