#include "network/buffered_handles.h"

#include "network/buffered_test_fixture.h"
#include "network/handle_settings.h"
#include "network/output_queue.h"
#include "trace/error_record.h"
#include "trace/trace_test_fixture.h"

namespace buffered_handles_test {

using network_test::BufferedTest;
using network_test::message;

class BufferedHandles : public BufferedTest {
 protected:
  i32 set(u8 param, u32 value) { return NiSetHdlParam(hdl, param, &value); }
  i32 get(u8 param) {
    u32 value = 0xFFFFFFFF;
    const i32 rc = NiGetHdlParam(hdl, param, &value);
    return rc != 0 ? rc : static_cast<i32>(value);
  }
};

TEST_F(BufferedHandles, AreMadeOnce) {
  EXPECT_EQ(NiBufHdlInit(rec), NIEINTERN);
  EXPECT_EQ(rec->buf_ext, ext);
  EXPECT_EQ(set(NIHP_BUFFERED, 0), 0);
  EXPECT_EQ(rec->buf_ext, nullptr);
  EXPECT_EQ(set(NIHP_BUFFERED, 1), 0);
  EXPECT_NE(rec->buf_ext, nullptr);
}

TEST_F(BufferedHandles, StayBufferedWhileTheyHoldMessages) {
  peer.send(message("hello").substr(0, 6));
  EXPECT_EQ(read(20).rc, NIETIMEOUT);
  EXPECT_EQ(set(NIHP_BUFFERED, 0), NIEINVAL);
  peer.send("llo");
  EXPECT_EQ(read(), (Input{0, "hello"}));
  EXPECT_EQ(set(NIHP_BUFFERED, 0), 0);
}

TEST_F(BufferedHandles, KeepTheFirstErrorForTheUser) {
  ErrClear();
  EXPECT_EQ(NiBufErr(ext, NIECONN_BROKEN), NIECONN_BROKEN);
  EXPECT_EQ(NiBufErr(ext, NIETOO_BIG), NIETOO_BIG);
  ErrClear();
  EXPECT_EQ(read().rc, NIECONN_BROKEN);
  EXPECT_EQ(std::u16string(ErrGetFld(ERR_FLD_RC)), u"-6");
  EXPECT_EQ(read().rc, NIEINTERN);
  EXPECT_EQ(write("x"), NIEINTERN);
}

TEST_F(BufferedHandles, TellOfAnAnsweredPingOnce) {
  EXPECT_EQ(NiBufErr(ext, NIEPING), NIEPING);
  EXPECT_EQ(ext->bufstat, NIBUF_OK);
  EXPECT_EQ(NiBufCheckErr(ext, 2), 0);
  EXPECT_EQ(read().rc, NIEPING);
  EXPECT_EQ(read(0).rc, NIETIMEOUT);
}

TEST_F(BufferedHandles, HaveParameters) {
  const struct {
    u8 param;
    i32 preset;
    u32 value;
    i32 set_rc;
    i32 result;
  } cases[] = {
      {NIBUF_TALKMODE, MESG_IO, 3, NIEINVAL, MESG_IO},
      {NIBUF_TALKMODE, MESG_IO, RAW_IO, 0, RAW_IO},
      {NIBUF_QUEUE_MARK, 0, 1, 0, 0},
      {NIBUF_QUEUE_MAX, 0, 7, 0, 7},
      {NIBUF_QUEUE_WARN, 0, 300, 0, 300},
      {NIBUF_MAX_MESSAGE, NIBUF_MAXALLOC, 1000, 0, 1000},
      {NIBUF_HEAP_LIMIT, NIEINVAL, 1, NIEINVAL, NIEINVAL},
      {NIHP_BUFFERED, NIEINVAL, 2, NIEINVAL, NIEINVAL},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.param);
    EXPECT_EQ(get(c.param), c.preset);
    EXPECT_EQ(set(c.param, c.value), c.set_rc);
    EXPECT_EQ(get(c.param), c.result);
  }
  NiBufAllocFunc function = nullptr;
  EXPECT_EQ(NiGetHdlParam(hdl, NIBUF_ALLOC_FUNC, &function), 0);
  EXPECT_EQ(function, NiBufAlloc);
}

TEST_F(BufferedHandles, ReleaseWhatWaitsWhenTheyClose) {
  set(NIBUF_QUEUE_MAX, 5);
  block_output();
  EXPECT_EQ(write("one"), 0);
  EXPECT_EQ(write("two"), 0);
  EXPECT_EQ(NiBufQueueLen(ext), 2u);
  EXPECT_GT(network::packet_heap().used, 6u);
  EXPECT_EQ(NiCloseHandle(hdl), 0);
  EXPECT_EQ(network::packet_heap().used, 0u);
  EXPECT_EQ(network::buffered_handles, nullptr);
}

TEST_F(BufferedHandles, AreNotAskedByRawWaits) {
  peer.send(message("hello"));
  EXPECT_EQ(NiRawPeek(hdl, network_test::kPatience), 0);
  EXPECT_EQ(NiPeek(hdl, network_test::kPatience), 0);
  EXPECT_EQ(NiRawPeek(hdl, 0), NIETIMEOUT) << "the message has left the socket";
  NiBufHandshake(ext, true);
  EXPECT_EQ(NiWriteOK(hdl, 0), NIETIMEOUT);
  EXPECT_EQ(NiRawWriteOK(hdl, 0), 0);
}

class BufferedTrace : public BufferedHandles {
 protected:
  BufferedTrace() {
    CTrcThrInitFp(file.stream, 3);
    DpTrcSetFile(file.stream);
  }
  ~BufferedTrace() override {
    DpTraceLevel = 0;
    CTrcClose(file.stream);
  }
  TestFile file;
};

TEST_F(BufferedTrace, ShowsQueuesAndStates) {
  set(NIBUF_QUEUE_MAX, 5);
  block_output();
  write("one");
  write("three");
  NiBufErr(ext, NIECONN_BROKEN);
  const std::string text = file.written();
  EXPECT_THAT(text, testing::ContainsRegex("outque for hdl 1\n[^\n]*>[0-9A-F]{16} .[0-9]+.\n"
                                           "[^\n]*_[0-9A-F]{16} .3.\n[^\n]* [0-9A-F]{16} .5.\n"));
  EXPECT_THAT(text, testing::HasSubstr("bufstat of hdl 1 changed from OK to ERR\n"));
}

}  // namespace buffered_handles_test
