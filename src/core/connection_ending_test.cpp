#include "core/connection_ending.h"

#include <latch>
#include <thread>

#include "core/container_writer.h"
#include "core/test_containers.h"
#include "core/test_transport.h"

namespace connection_ending_test {

class ConnectionEnding : public ConnectionTest {
 protected:
  ScriptedTransport transport;
};

Bytes abort_message(TextView text) {
  return container(kIdErrorName, bytes_of(u"ZOP_EXTERNAL_ABORT")) +
         container(kIdMessageText, bytes_of(text)) + container(kIdEnd);
}

TEST_F(ConnectionEnding, ACloseFreesTheHandleAndNamesItsCaller) {
  const ZOP_HANDLE handle = transport.open(), other = transport.open();
  block_of(handle).traced = true;
  zopClose(handle, u"caller", 12);
  EXPECT_EQ(transport.count("close"), 1u);
  EXPECT_EQ(zop_get_cntl(handle), nullptr);
  EXPECT_NE(zop_get_cntl(other), nullptr);
  EXPECT_NE(trace_file().find("in file: caller, line: 12"), std::string::npos);
}

TEST_F(ConnectionEnding, AnAbortTellsThePartnerWhy) {
  const std::u16string too_long(600, u'x');
  const std::pair<const VEM_UC*, TextView> cases[] = {
      {u"no such function", u"no such function"},
      {nullptr, u"External server aborted without message"},
      {u"", u"External server aborted without message"},
      {too_long.c_str(), TextView(too_long).substr(0, 511)},
  };
  for (const auto& [given, sent] : cases) {
    ScriptedTransport partner;
    const ZOP_HANDLE handle = partner.open();
    zopAbort_ex(handle, given, u"test", 1);
    EXPECT_EQ(partner.written(), abort_message(sent));
    EXPECT_EQ(partner.count("abort"), 1u);
    EXPECT_EQ(zop_get_cntl(handle), nullptr);
  }
}

TEST_F(ConnectionEnding, ATracedAbortNamesItsCallerAndEndsItsBlock) {
  const ZOP_HANDLE handle = transport.open();
  block_of(handle).traced = true;
  zopAbort_ex(handle, u"100%s", u"caller", 12);
  EXPECT_TRUE(contains(trace_file(),
                       ">>>> zopAbort called by ZOP Library in file: caller, line: 12\n"
                       "        handle = 1\n        text = 100%s\n"));
  EXPECT_TRUE(trace_file().ends_with("<<<< ZopAbort\n\n"));
}

TEST_F(ConnectionEnding, AnAbortEndsAConnectionThatCannotBeWrittenTo) {
  ox_zopput_set_errhook([] { ADD_FAILURE(); });
  for (const IoCode code : {ZOPIO_ERROR_SYSERROR, ZOPIO_ERROR_DEALLOCATED}) {
    for (const bool server : {false, true}) {
      ScriptedTransport partner(8);
      partner.failures["write"] = code;
      const ZOP_HANDLE handle = server ? partner.accept() : partner.open();
      zopAbort_ex(handle, u"why", u"test", 1);
      EXPECT_EQ(zop_get_cntl(handle), nullptr);
      EXPECT_EQ(partner.count("close"), 1u);
    }
  }
}

// Its thread stands still behind a read, as in a debugger.
TEST_F(ConnectionEnding, AnAbortSparesTheBufferThatAThreadStillReadsInto) {
  constexpr WaitKind kRead = {[](i32) {}, [](i32) { return i64{0}; }, [](i32) {}};
  const ZOP_HANDLE handle = transport.open();
  std::latch reads(1), goes_on(1);
  std::jthread reader([&] {
    const HeldTurn turn(handle);
    const Wait outer = block_of(handle).turn.begin_wait({&kRead});
    reads.count_down();
    goes_on.wait();
    block_of(handle).turn.end_wait(outer);
  });
  reads.wait();
  zopAbort_ex(handle, u"why", u"test", 1);
  EXPECT_NE(block_of(handle).io.start, nullptr);
  EXPECT_EQ(transport.calls, std::vector<std::string>{"open"});
  goes_on.count_down();
}

TEST_F(ConnectionEnding, AnAbortMarksAPlaybackAsFailed) {
  ScriptedTransport playback(100, kTypePlayback);
  const ZOP_HANDLE handle = playback.open();
  zopAbort_ex(handle, u"100% wrong", u"test", 1);
  EXPECT_TRUE(zop_get_cntl(handle)->driver.play.failed);
  EXPECT_EQ(TextView(zop_get_message()), u"100% wrong");
  EXPECT_TRUE(playback.pieces.empty());
}

TEST_F(ConnectionEnding, NeitherTouchesWhatIsNotItsToEnd) {
  const ZOP_HANDLE handle = transport.open();
  const auto try_both = [handle] {
    zopClose(handle, u"test", 1);
    zopAbort_ex(handle, u"why", u"test", 1);
  };
  zopAbort_ex(0, u"why", u"test", 1);
  connection_table::owner_check = true;
  std::thread(try_both).join();
  zop_settings.initialized = false;
  try_both();
  EXPECT_EQ(transport.calls, std::vector<std::string>{"open"});
}

}  // namespace connection_ending_test
