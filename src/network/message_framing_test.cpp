#include "network/message_framing.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "network/handle_masks.h"
#include "network/network_calls.h"
#include "network/socket_primitives.h"
#include "network/test_handle.h"
#include "network/wait_for_sockets.h"
#include "trace/error_record.h"

namespace message_framing_test {

using network_test::message;
using std::string;

class MessageFraming : public testing::Test, protected network_test::TestHandle {
 protected:
  explicit MessageFraming(u32 receive_buffer = 0) : TestHandle(receive_buffer) {}

  // What one read gives, with its code and what is still pending.
  struct Result {
    i32 rc;
    string data;
    i32 pending;
    bool operator==(const Result&) const = default;
  };
  Result read(i32 size, i32 timeout = 1000) const {
    string buffer(static_cast<std::size_t>(size), 0);
    i32 received = -1;
    const i32 rc = NiRead(hdl, buffer.data(), size, timeout, &received);
    buffer.resize(static_cast<std::size_t>(received));
    return {rc, buffer, NiReadPending(hdl)};
  }
  i32 write(const string& body, i32 timeout = 1000) {
    return NiWrite(hdl, body.data(), static_cast<i32>(body.size()), timeout, &written);
  }

  i32 written = 0;
};

// Its peer takes little before writes have to wait.
class FramingToASlowPeer : public MessageFraming {
 protected:
  FramingToASlowPeer() : MessageFraming(4096) {}

  // Leaves no room for another byte; answers how many it took.
  std::size_t fill_output() const {
    std::size_t filled = 0;
    while (const std::size_t more = network_test::TestPeer::fill(rec->sock.socket)) {
      filled += more;
      platform::sleep_ms(50);  // until the system has moved all that it can to the peer's side
    }
    return filled;
  }
};

TEST_F(MessageFraming, PutsTheLengthBeforeTheBody) {
  EXPECT_EQ(write("0123456789"), 0);
  EXPECT_EQ(written, 10);
  EXPECT_EQ(peer.receive(14), string("\0\0\0\x0a", 4) + "0123456789");
  EXPECT_EQ(write(""), 0);
  EXPECT_EQ(peer.receive(4), string(4, '\0'));
  EXPECT_EQ(NiRawWrite(hdl, "raw", 3, 1000, &written), 0);
  EXPECT_EQ(peer.receive(3), "raw");
}

TEST_F(MessageFraming, SendsNoHeaderForAMissingBody) {
  EXPECT_EQ(NiWrite(hdl, nullptr, 5, 100, &written), NIEINVAL);
  EXPECT_EQ(write("good"), 0);
  EXPECT_EQ(peer.receive(8), message("good"));
}

TEST_F(MessageFraming, DeliversMessagesWhateverPiecesTheyArriveIn) {
  const string body(300, 'b');
  std::thread sender([&] { peer.send(message(body) + message("") + message("end"), 7, 0); });
  EXPECT_EQ(read(1000), (Result{0, body, 0}));
  EXPECT_EQ(read(1000), (Result{0, "", 0}));
  EXPECT_EQ(read(1000), (Result{0, "end", 0}));
  sender.join();
  EXPECT_EQ(rec->in_msgs, 3u);
  EXPECT_EQ(rec->in_octets, 303u);
}

TEST_F(MessageFraming, HandsOutABodyThatDoesNotFitInParts) {
  const string body = string(40, 'a') + string(40, 'b') + string(20, 'c');
  peer.send(message(body) + message("next"));
  EXPECT_EQ(read(40), (Result{NIETOO_SMALL, string(40, 'a'), 60}));
  EXPECT_EQ(read(0), (Result{NIETOO_SMALL, "", 60}));
  EXPECT_EQ(read(40), (Result{NIETOO_SMALL, string(40, 'b'), 20}));
  EXPECT_EQ(read(40), (Result{0, string(20, 'c'), 0}));
  EXPECT_EQ(read(40), (Result{0, "next", 0}));
}

TEST_F(MessageFraming, GoesOnWhereATimeoutStoppedIt) {
  const string bytes = message("0123456789");
  peer.send(bytes.substr(0, 2));
  EXPECT_EQ(read(100, 20), (Result{NIETIMEOUT, "", 0}));
  peer.send(bytes.substr(2, 5));
  EXPECT_EQ(read(100, 20), (Result{NIETIMEOUT, "012", 7}));
  peer.send(bytes.substr(7));
  EXPECT_EQ(read(100), (Result{0, "3456789", 0}));
}

TEST_F(MessageFraming, RefusesANegativeLength) {
  for (const char* header : {"\xff\xff\xff\xff", "\x80\0\0\0"}) {
    peer.send(string(header, 4));
    EXPECT_EQ(read(100), (Result{NIEINTERN, "", 0}));
  }
  peer.send(message("good"));
  EXPECT_EQ(read(100), (Result{0, "good", 0}));
}

TEST_F(MessageFraming, NamesThePartnerThatBrokeTheConnection) {
  rec->peer_addr = kLoopbackAddress;
  rec->peer_port = peer.port();
  peer.reset();
  EXPECT_EQ(read(100), (Result{NIECONN_BROKEN, "", 0}));
  const std::u16string detail = ErrGetFld(ERR_FLD_DETAIL);
  EXPECT_EQ(detail.substr(0, 19), u"NiPRead (127.0.0.1/");
  EXPECT_EQ(write("x"), NIECONN_BROKEN);
}

TEST_F(MessageFraming, ReadsOnceACallInSingleReadMode) {
  ASSERT_EQ(NiISetSingleRead(hdl, 1), 0);
  EXPECT_EQ(NiIGetSingleRead(hdl), 1);
  peer.send(message("hello") + message("") + message("x"));
  EXPECT_EQ(read(100), (Result{NIETIMEOUT, "", 5}));
  EXPECT_EQ(read(100), (Result{0, "hello", 0}));
  EXPECT_EQ(read(100), (Result{0, "", 0})) << "an empty message has no body to come back for";
  EXPECT_EQ(read(100), (Result{NIETIMEOUT, "", 1}));
}

TEST_F(MessageFraming, TheEndOfALongMessageIsNeverAPing) {
  const string ping("NI_PING\0", 8);
  peer.send(message("data" + ping));
  EXPECT_EQ(read(4), (Result{NIETOO_SMALL, "data", 8}));
  EXPECT_EQ(read(100), (Result{0, ping, 0}));
  peer.send(message(ping));
  EXPECT_EQ(read(100), (Result{NIEPING, "", 0}));
  EXPECT_EQ(peer.receive(12), message(string("NI_PONG\0", 8)));
}

TEST_F(MessageFraming, SurvivesTransfersOfAnySize) {
  ni_fragment_limit = 5;
  const string body = "The quick brown fox jumps over the lazy dog";
  i32 done = 0;
  for (i32 rc = NIETIMEOUT; rc == NIETIMEOUT; done += written) {
    rc = write(body.substr(static_cast<std::size_t>(done)));
    ASSERT_TRUE(rc == 0 || rc == NIETIMEOUT);
    EXPECT_EQ(NiWritePending(hdl), static_cast<i32>(body.size()) - done - written);
  }
  EXPECT_EQ(peer.receive(body.size() + 4), message(body));

  peer.send(message(body));
  string received;
  for (i32 rc = NIETIMEOUT; rc == NIETIMEOUT;) {
    const Result part = read(100);
    rc = part.rc;
    received += part.data;
  }
  EXPECT_EQ(received, body);
}

TEST_F(FramingToASlowPeer, AWriteEndsInTimeAndWaitsForItsRest) {
  const string body(8'000'000, 'x');
  const auto start = platform::monotonic_ns();
  EXPECT_EQ(write(body, 50), NIETIMEOUT);  // the socket itself is in blocking mode
  EXPECT_LT(platform::monotonic_ns() - start, 2'000'000'000);
  const i32 first = written;
  EXPECT_EQ(NiWritePending(hdl), 8'000'000 - first);

  EXPECT_EQ(write(body), NIEINVAL) << "not what is missing";
  EXPECT_EQ(NiCheck(hdl, 0), NIETIMEOUT) << "a ping must not break into the message";

  std::thread reader([&] { EXPECT_EQ(peer.receive(8'000'004), message(body)); });
  EXPECT_EQ(write(body.substr(static_cast<std::size_t>(first)), 5000), 0);
  EXPECT_EQ(first + written, 8'000'000);
  reader.join();
}

TEST_F(FramingToASlowPeer, APingThatCouldNotLeaveGivesWay) {
  const std::size_t filled = fill_output();
  EXPECT_EQ(NiCheck(hdl, 0), NIETIMEOUT);
  std::thread reader([&] {
    peer.receive(filled);
    EXPECT_EQ(peer.receive(9), message("hello"));
  });
  EXPECT_EQ(write("hello"), 0);
  reader.join();
}

TEST_F(FramingToASlowPeer, APingThatCannotBeAnsweredDoesNoHarm) {
  const string ping("NI_PING\0", 8);
  const std::size_t filled = fill_output();
  peer.send(message(ping) + message("data"));
  EXPECT_EQ(read(100), (Result{NIEPING, "", 0}));
  EXPECT_EQ(read(100), (Result{0, "data", 0}));
  peer.receive(filled);
  peer.send(message(ping));
  EXPECT_EQ(read(100), (Result{NIEPING, "", 0}));
  EXPECT_EQ(peer.receive(12), message(string("NI_PONG\0", 8)));
}

TEST_F(MessageFraming, ShowsTheRestOfWhatBeganLikeAControlMessage) {
  const string bytes = message("NI_PINGx");
  peer.send(bytes.substr(0, 8));
  ASSERT_EQ(read(100, 20).rc, NIETIMEOUT);
  peer.send(bytes.substr(8));
  ASSERT_EQ(read(3), (Result{NIETOO_SMALL, "NI_", 5}));
  EXPECT_EQ(NiPeek(hdl, 0), 0);
  EXPECT_EQ(NiRawPeek(hdl, 0), 0);
  const TestHandle idle;
  NI_MASK_T mask = {};
  network::add_handle(&mask, hdl);
  network::add_handle(&mask, idle.hdl);
  EXPECT_EQ(NiISelectImpl(&mask, nullptr, NI_BLOCK), 0);
  EXPECT_EQ(mask.hdl_count, 1u);
  EXPECT_TRUE(network::has_handle(mask, hdl));
  EXPECT_EQ(read(100), (Result{0, "PINGx", 0}));
  EXPECT_EQ(NiPeek(hdl, 0), NIETIMEOUT);
}

TEST_F(MessageFraming, KnowsAControlMessageWhereverItIsCut) {
  const string ping("NI_PING\0", 8);
  const string report = string("NI_RTERR\0\x25\0\0\xff\xff\xff\xa6", 16) + string(8, '\0');
  const string almost = report.substr(0, 16) + "and data";
  const struct {
    string body;
    i32 rc;
    string data;
  } cases[] = {{ping, NIEPING, ""},
               {report, NIEROUT_HOST_UNKNOWN, ""},
               {"NI_PINGx", 0, "NI_PINGx"},
               {almost, 0, almost}};
  for (const auto& c : cases) {
    const string bytes = message(c.body);
    for (std::size_t cut = 1; cut < bytes.size(); ++cut) {
      SCOPED_TRACE(c.body + " cut at " + std::to_string(cut));
      peer.send(bytes.substr(0, cut));
      ASSERT_EQ(NiPeek(hdl, 1000), 0);
      const Result first = read(100, 0);
      ASSERT_EQ(first.rc, NIETIMEOUT);
      ASSERT_EQ(first.data.size() + first.pending, cut < 4 ? 0 : c.body.size());
      peer.send(bytes.substr(cut));
      const Result second = read(100);
      ASSERT_EQ(second.rc, c.rc);
      ASSERT_EQ(first.data + second.data, c.data);
      ASSERT_TRUE(c.body != ping || peer.receive(12) == message(string("NI_PONG\0", 8)));
    }
  }
}

}  // namespace message_framing_test
