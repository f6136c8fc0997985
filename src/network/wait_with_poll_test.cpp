#include "network/wait_with_poll.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "network/handle_masks.h"
#include "network/network_handles.h"
#include "network/test_peer.h"
#include "trace/trace_test_fixture.h"

namespace wait_with_poll_test {

using network_test::TestPeer;

struct Masks {
  NI_MASK_T read = {};
  NI_MASK_T write = {};
};

NiHdlRec* handle_with_socket() {
  NiHdlRec* rec = nullptr;
  EXPECT_EQ(NiCreateHandle(TestPeer::listening().release(), &rec), 0);
  return rec;
}

TEST(WaitWithPoll, TranslatesMasksToEntriesAndBack) {
  NiHdlRec* const both = handle_with_socket();
  NiHdlRec* const with_second = handle_with_socket();
  with_second->local_sock.socket = TestPeer::listening().release();
  NiHdlRec* const reused = handle_with_socket();
  Masks masks;
  for (const NiHdlRec* rec : {both, with_second, reused}) {
    network::add_handle(&masks.read, NiRecToHdl(rec));
  }
  network::add_handle(&masks.write, NiRecToHdl(both));

  std::array<SI_POLL_FD, 8> entries = {};
  std::vector<i32> index(NI_FD_SETSIZE);
  u32 count = 0;
  const auto translate = [&](i32 mode) {
    return NiTransToPoll(&masks.read, &masks.write, entries.data(), index.data(), &count, mode);
  };
  ASSERT_EQ(translate(NI_TO_OS), 0);
  ASSERT_EQ(count, 4u);
  EXPECT_EQ(entries[0].events, SI_POLLIN | SI_POLLOUT);
  EXPECT_EQ(entries[2].socket, with_second->local_sock.socket);

  for (SI_POLL_FD& entry : entries) entry.revents = SI_POLLIN;
  entries[0].revents = SI_POLLOUT;
  entries[1].revents = 0;  // only the second socket is ready
  network::install_socket(reused, {.socket = TestPeer::listening().release()});
  ASSERT_EQ(translate(OS_TO_NI), 0);
  EXPECT_EQ(masks.read.hdl_count, 1u);
  EXPECT_TRUE(network::has_handle(masks.read, NiRecToHdl(with_second)));
  EXPECT_EQ(masks.write.hdl_count, 1u);
  EXPECT_TRUE(network::has_handle(masks.write, NiRecToHdl(both)));
  EXPECT_EQ(translate(2), NIEINVAL);
}

TEST(WaitWithPoll, CannotWait) {
  NI_MASK_T read = {};
  EXPECT_EQ(NiUXSelectImpl(&read, nullptr, 0), NIEINTERN);
  EXPECT_EQ(NiUXSelectImpl(nullptr, nullptr, 0), NIEINVAL);
  i32 error = 0;
  EXPECT_EQ(SiPoll(nullptr, 0, 0, nullptr, &error), SI_ENOTIMPL);
  EXPECT_EQ(error, SI_LAST_NOT_IMPLEMENTED);
}

using PollTrace = TraceTest;

TEST_F(PollTrace, ShowsTheEntries) {
  handle_with_socket()->local_sock.socket = 71;
  const SI_POLL_FD entries[] = {{70, SI_POLLIN, SI_POLLIN | SI_POLLHUP}, {71, SI_POLLIN, 0}};
  std::vector<i32> index(NI_FD_SETSIZE);
  index[1] = 1;
  DpTrcSetFile(file.stream);
  file.written();
  NiDumpPollSet(entries, 1);
  EXPECT_THAT(
      file.written(),
      testing::EndsWith("index 0: socket 70, events = 1 revents = 17 (POLLIN POLLHUP ... \n"));
  NiTracePollSet(entries, index.data(), 2);
  EXPECT_EQ(file.written(),
            tag + "NI POLL SET: hdl 1 index 1 socket 70, events = 1 revents = 17\n" + tag +
                "                   index 2 socket 71, events = 1 revents = 0\n");
}

}  // namespace wait_with_poll_test
