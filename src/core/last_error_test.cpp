#include "core/last_error.h"

#include <thread>

#include "core/connection_buffer.h"
#include "core/container_reader.h"
#include "core/freed_handles.h"
#include "core/receive_loop.h"
#include "core/test_transport.h"
#include "zop/client.h"

namespace last_error_test {

struct LastErrorReport : ConnectionTest {
  // A connection on which the thread has failed so.
  ZOP_HANDLE fail(IoCode io_error, GetCode get_error = ZOPGET_OK, const VEM_UC* message = u"") {
    const ZOP_HANDLE handle = transport.open();
    ox_zopwrite(handle, "x", 1);
    zop_set_io_error(io_error, 50);
    if (get_error != ZOPGET_OK) {
      last_error().get_error = get_error;
      last_error().get_error_id = 0x203;
      last_error().get_error_line = 481;
    }
    zop_set_message_quiet(u"%s", message);
    return handle;
  }
  ScriptedTransport transport;
  ZOP_ERROR_INFO_EX info;
  ZOP_ERROR_INFO old;
};

TEST_F(LastErrorReport, EachFailureIsReportedOnceAndThenItsConnectionIsFreed) {
  const struct {
    IoCode io_error;
    GetCode get_error;
    const VEM_UC* given;
    u32 group;
    TextView key, message;
  } cases[] = {
      {ZOPIO_ERROR_DEALLOCATED, ZOPGET_READ_ERROR, u"", 104, u"ZOP_ERROR_SYSTEM_FAILURE",
       u"IO HANDLE=1 DRV=EXT LINE=50 CODE=10 : GET ID=0203 LINE=481 CODE=3 \nZOP DRV=EXT OUTPUT"},
      {ZOPIO_ERROR_SYSERROR, ZOPGET_OK, u" ", 102, u"ZOP_ERROR_COMMUNICATION",
       u"the scripted transport failed"},
      {ZOPIO_ERROR_NOMEM, ZOPGET_OK, u"  short  ", 106, u"ZOP_ERROR_RESOURCE", u"short"},
      {ZOPIO_ERROR_CANCELLED, ZOPGET_OK, u"ended", 109, u"ZOP_ERROR_CANCELLED", u"ended"},
      {ZOPIO_ERROR_BUSY, ZOPGET_OK, u"later", 110, u"ZOP_ERROR_BUSY", u"later"},
      {ZOPIO_ERROR_NO_DATA, ZOPGET_OK, u"", 107, u"ZOP_ERROR_PROTOCOL", u"No data received"},
      {ZOPIO_ERROR_LOAD_BALANCING, ZOPGET_OK, u"no group", 102, u"ZOP_ERROR_COMMUNICATION",
       u"no group"},
      {ZOPIO_OK, ZOPGET_WRONG_PHASE, u"", 107, u"ZOP_ERROR_PROTOCOL",
       u"ZOP_GET6, GET ID=0203 LINE=481"},
      {ZOPIO_OK, ZOPGET_MESSAGE, u" dump", 104, u"ZOP_ERROR_SYSTEM_FAILURE", u" dump"},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(testing::Message() << one.io_error << " " << one.get_error);
    const ZOP_HANDLE handle = fail(one.io_error, one.get_error, one.given);
    for (const LastErrorMode mode : {kReadLastError, kClearLastError}) {
      ASSERT_EQ(zop_get_error_info_ex(&info, mode), 0);
      EXPECT_EQ(info.group, one.group);
      EXPECT_EQ(text_of(info.key), one.key);
      EXPECT_EQ(text_of(info.message), one.message);
      EXPECT_EQ(zop_get_cntl(handle) == nullptr, mode == kClearLastError ||
                                                     one.io_error == ZOPIO_ERROR_NO_DATA ||
                                                     one.io_error == ZOPIO_ERROR_LOAD_BALANCING);
    }
    EXPECT_EQ(zop_get_error_info_ex(&info, kClearLastError), 1);
  }
}

TEST_F(LastErrorReport, WithoutACodeOnlyAConnectionThatIsOverIsFreed) {
  const ZOP_HANDLE healthy = fail(ZOPIO_OK, ZOPGET_OK, u"a remark");
  ASSERT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
  EXPECT_EQ(text_of(info.message), u"a remark");
  EXPECT_NE(zop_get_cntl(healthy), nullptr);

  const ZOP_HANDLE broken = fail(ZOPIO_OK);
  block_of(broken).state.broken = true;
  EXPECT_EQ(zop_get_error_info(&old, kReadLastError), 1);
  EXPECT_EQ(zop_get_cntl(broken), nullptr);

  // A registered program ends the conversation with its reply.
  const ZOP_HANDLE answered = transport.open();
  transport.serve({1, 2});
  block_of(answered).calls.awaited = 1;
  ASSERT_EQ(ox_zoplisten(answered), ZOPIO_OK);
  block_of(answered).state.broken = true;
  last_error().failed = ConnectionRef::of(block_of(answered));
  EXPECT_EQ(zop_get_error_info_ex(&info, kReadLastError), 1);
  EXPECT_EQ(ox_zopread(answered, nullptr, 2), ZOPIO_OK);
  EXPECT_EQ(zop_get_error_info_ex(&info, kClearLastError), 1);
  EXPECT_EQ(zop_get_cntl(answered), nullptr);
}

// As after the reply of a registered program.
TEST_F(LastErrorReport, AConnectionThatHasEndedWithoutAFailureIsLeftAlone) {
  const ZOP_HANDLE ended = transport.open();
  ASSERT_EQ(ox_zopflush(ended), ZOPIO_OK);
  block_of(ended).state.broken = true;
  EXPECT_EQ(zop_get_error_info_ex(&info, kClearLastError), 1);
  const CurrentConnection none(0);
  zop_set_message_quiet(u"a remark");
  EXPECT_EQ(zop_get_error_info(&old, kClearLastError), 0);
  EXPECT_NE(zop_get_cntl(ended), nullptr);
}

// A callback amid the work on one connection uses the other.
TEST_F(LastErrorReport, AFailureIsThatOfTheConnectionBeingWorkedOn) {
  const ZOP_HANDLE used = transport.open();
  const ZOP_HANDLE failing = transport.open();
  const CurrentConnection outer(failing);
  {
    const CurrentConnection inner(used);
    zop_set_io_error(ZOPIO_ERROR_BUSY, __LINE__);
  }
  zopget_set_error(ZOPGET_BAD_PARAMETER, __LINE__);
  ASSERT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
  EXPECT_EQ(info.group, u32{ZOP_ERROR_PROTOCOL});
  EXPECT_NE(zop_get_cntl(used), nullptr);
  EXPECT_EQ(zop_get_cntl(failing), nullptr);
}

TEST_F(LastErrorReport, ALaterConnectionWithTheSameHandleIsLeftAlone) {
  const ZOP_HANDLE handle = fail(ZOPIO_ERROR_SYSERROR);
  ox_zopfree(handle, u"test", __LINE__);
  zop_end_rest(handle);
  while (open_new() != handle) {
  }
  ASSERT_EQ(zop_get_error_info(&old, kReadLastError), 0);
  EXPECT_EQ(text_of(old.message), u">>> invalid ZOP handle <<<");
  ASSERT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
  EXPECT_EQ(info.group, u32{ZOP_ERROR_PROGRAM});
  EXPECT_EQ(text_of(info.message), u"Invalid ZOP handle or connection already closed");
  EXPECT_NE(zop_get_cntl(handle), nullptr);
}

// As the headers' examples do it, but with a replacement already there, and after many attempts.
TEST_F(LastErrorReport, ClosingAConnectionThatTheLibraryHasFreedCostsNoStranger) {
  const auto costs_a_stranger = [&](ZOP_HANDLE freed) {
    EXPECT_EQ(zop_get_cntl(freed), nullptr);
    transport.failures["open"] = ZOPIO_ERROR_SYSERROR;
    for (int i = 0; i < 301; ++i) transport.open();
    transport.failures.clear();
    std::vector<ZOP_HANDLE> strangers(60);
    for (ZOP_HANDLE& stranger : strangers) stranger = transport.open();
    ZopCloseU(freed);
    return !std::ranges::all_of(strangers, zop_get_cntl);
  };
  const ZOP_HANDLE client = fail(ZOPIO_ERROR_SYSERROR);
  EXPECT_EQ(ZopLastErrorExU(&info), 0);
  EXPECT_FALSE(costs_a_stranger(client));

  const ZOP_HANDLE server = transport.accept();
  std::jthread([&] { EXPECT_EQ(ox_zopread(server, nullptr, 1), ZOPIO_ERROR_DEALLOCATED); }).join();
  EXPECT_FALSE(costs_a_stranger(server));
}

TEST_F(LastErrorReport, ABadHandleDoesNotCostTheConnectionThatWasUsedBefore) {
  const ZOP_HANDLE healthy = fail(ZOPIO_OK);
  EXPECT_EQ(ox_zopflush(999), ZOPIO_ERROR_NOHANDLE);
  ASSERT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
  EXPECT_EQ(info.group, u32{ZOP_ERROR_PROGRAM});
  EXPECT_EQ(ox_zopflush(healthy), ZOPIO_OK);
}

TEST_F(LastErrorReport, AnOldErrorDoesNotCostTheConnectionThatWasUsedSince) {
  const ZOP_HANDLE healthy = transport.open();
  for (const IoCode code : {ZOPIO_ERROR_SYSERROR, ZOPIO_ERROR_NO_DATA}) {
    ox_zopfree(fail(code), u"test", __LINE__);
    ASSERT_EQ(ox_zopflush(healthy), ZOPIO_OK);
    EXPECT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
    ASSERT_NE(zop_get_cntl(healthy), nullptr);
  }
}

TEST_F(LastErrorReport, AConnectionThatAnotherThreadHasTakenOverIsLeftToIt) {
  const ZOP_HANDLE handle = fail(ZOPIO_ERROR_BUSY);
  transport.serve({1});
  transport.during["read"] = [&, asker = zop_get_globals()->last] {
    std::jthread([&] {
      last_error() = asker;
      EXPECT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
    });
  };
  u8 byte = 0;
  EXPECT_EQ(ox_zopread(handle, &byte, 1), ZOPIO_OK);
  EXPECT_EQ(byte, 1);
}

TEST_F(LastErrorReport, AHandlerThatReconnectsNeitherHidesTheFailureNorPaysForIt) {
  static ZOP_HANDLE successor;
  const ZOP_HANDLE handle = transport.open();
  const ZOP_ON_HANDLE reconnect = [](ZOP_HANDLE, auto, void* partner) {
    const CurrentConnection none(0);  // as in ZopOpenExU
    zop_clear_message();
    successor = static_cast<ScriptedTransport*>(partner)->open();
  };
  zop_attach_context(&block_of(handle), reconnect, nullptr, &transport);
  transport.serve_failure(ZOPIO_ERROR_DEALLOCATED, u"shut down");
  EXPECT_EQ(ox_zopget(handle, kPhaseParameters, nullptr), ZOPGET_READ_ERROR);
  ASSERT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
  EXPECT_EQ(text_of(info.message), u"shut down");
  EXPECT_EQ(zop_get_cntl(handle), nullptr);
  EXPECT_NE(zop_get_cntl(successor), nullptr);
}

TEST_F(LastErrorReport, TheOlderRecordTakesWhatTheDriverKnows) {
  transport.error_text = u"  refused";
  transport.failures["open"] = ZOPIO_ERROR_SYSERROR;
  transport.open();
  last_error().io_error_line = 50;
  last_error().put_error_id = 0x101;
  last_error().put_error_line = 124;
  ASSERT_EQ(zop_get_error_info(&old, kClearLastError), 0);
  EXPECT_EQ(text_of(old.key), u"ZOP_IO5");
  EXPECT_EQ(text_of(old.status), u"ZOP DRV=EXT INPUT");
  EXPECT_EQ(text_of(old.message), u"refused  ");
  EXPECT_EQ(text_of(old.intstat), u"IO HANDLE=1 DRV=EXT LINE=50 CODE=5 : PUT ID=0101 LINE=124 ");
  EXPECT_EQ(zop_get_cntl(1), nullptr);

  transport.failures.clear();
  fail(ZOPIO_OK, ZOPGET_CHAIN_BROKEN, std::u16string(400, u'm').c_str());
  ASSERT_EQ(zop_get_error_info(&old, kClearLastError), 0);
  EXPECT_EQ(text_of(old.key), u"ZOP_GET4");
  EXPECT_EQ(text_of(old.intstat), u"GET ID=0203 LINE=481");
  EXPECT_EQ(TextView(old.message).size(), 255u);
  EXPECT_EQ(zop_get_error_info(&old, kClearLastError), 1);
}

TEST_F(LastErrorReport, BeforeTheStartThatIsTheError) {
  zop_settings.initialized = false;
  ASSERT_EQ(zop_get_error_info_ex(&info, kClearLastError), 0);
  EXPECT_EQ(text_of(info.message), u"ZOP subsystem not yet initialized");
  ASSERT_EQ(zop_get_error_info(&old, kClearLastError), 0);
  EXPECT_EQ(text_of(old.key), u"ZOP_NOT_INIT");
}

TEST_F(LastErrorReport, DetailsArePrintedForTracedConnectionsOnly) {
  transport.error_text = u"line down \n";
  transport.serve_failure(ZOPIO_OK);
  ox_zopread(transport.open(), nullptr, 1);
  EXPECT_TRUE(contains(error_file(), "Error ZOPIO_ERROR_SYSERROR in oxzopio : "));
  EXPECT_FALSE(contains(error_file(), "--->"));

  zop_settings.trace_level = 1;
  transport.serve_failure(ZOPIO_OK);
  ox_zopread(transport.open(), nullptr, 1);
  EXPECT_TRUE(contains(error_file(),
                       "---> ZOP MESSAGE/ERROR : 102\n*  ZOP_ERROR_COMMUNICATION\n*  line down\n"));

  transport.serve({});
  const ZOP_HANDLE silent = transport.open();
  EXPECT_EQ(ox_zopread(silent, nullptr, 1), ZOPIO_ERROR_NO_DATA);
  EXPECT_EQ(zop_get_cntl(silent), nullptr);
}

TEST_F(LastErrorReport, ADriverWritesItsOwnLines) {
  EXPECT_EQ(ZopGetLastErrorHandle(), 0u);
  const ZOP_HANDLE handle = fail(ZOPIO_ERROR_BUSY, ZOPGET_OK, u"try later");
  EXPECT_EQ(ZopGetLastErrorHandle(), handle);
  zop_trace_error_line_msg(u"Error in driver", 77);
  EXPECT_TRUE(error_file().ends_with("Error in driver : 77\ntry later\n"));
  zop_trace_text(0, u"100%s\n");
  EXPECT_TRUE(trace_file().ends_with("100%s\n"));
}

}  // namespace last_error_test
