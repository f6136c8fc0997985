#include "network/pass_connection.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "network/buffered_handles.h"
#include "network/handle_settings.h"
#include "network/network_calls.h"
#include "network/test_handle.h"

namespace pass_connection_test {

using network_test::message;
using network_test::TestPeer;

NiHdlRec* handle_to_this_host(TestPeer socket) {
  NiHdlRec* const rec = network_test::connected_handle(std::move(socket));
  rec->flags |= NI_PARTNER_LOCAL;
  return rec;
}

// Both processes in one: the old owner and the new one with the connection between them, and a
// connection of the old owner to a client.
class PassConnection : public testing::Test {
 protected:
  PassConnection() {
    const TestPeer listener = TestPeer::listening();
    old_owner = handle_to_this_host(TestPeer::connected_to(listener.port()));
    new_owner = handle_to_this_host(listener.accept());
    client = TestPeer::connected_to(listener.port());
    passed = handle_to_this_host(listener.accept());
    EXPECT_EQ(NiBufHdlInit(old_owner), 0);
    EXPECT_EQ(NiBufHdlInit(new_owner), 0);
  }
  ~PassConnection() override { NiICloseAll(); }

  // Lets both sides work until the new owner has the handle.
  NiHandle take() {
    NiHandle taken = kNoHandle;
    for (int i = 0; i < 500 && taken == kNoHandle; ++i) {
      NiPeek(NiRecToHdl(new_owner), 2);
      NiPeek(NiRecToHdl(old_owner), 2);
      char byte;
      i32 read;
      if (NiRead(NiRecToHdl(new_owner), &byte, 1, 0, &read) == NIEACCEPT) {
        NiAccept(NiRecToHdl(new_owner), 2, &taken, nullptr);
      }
    }
    EXPECT_NE(taken, kNoHandle);
    NiPeek(NiRecToHdl(old_owner), 10);  // the new owner's confirmation
    return taken;
  }

  i32 pass(u8 mirror) {
    return NiSendHandleEx(NiRecToHdl(old_owner), NiRecToHdl(passed), 1000, mirror);
  }

  static std::string read_from(NiHandle hdl) {
    char buffer[100];
    i32 read = 0;
    EXPECT_EQ(NiRead(hdl, buffer, sizeof buffer, 1000, &read), 0);
    return std::string(buffer, static_cast<std::size_t>(read));
  }

  NiHdlRec* old_owner;
  NiHdlRec* new_owner;
  NiHdlRec* passed;
  TestPeer client;
};

TEST_F(PassConnection, GivesTheConnectionAway) {
  EXPECT_EQ(NiBufHdlInit(passed), 0);
  ASSERT_EQ(pass(0), 0);
  const NiHandle taken = take();
  client.send(message("hello"));
  EXPECT_EQ(read_from(taken), "hello");
  EXPECT_EQ(NiHdlGetBlockmode(taken), 0);

  char byte;
  i32 read;
  EXPECT_EQ(NiRead(NiRecToHdl(passed), &byte, 1, 0, &read), NIEPASSED);
  EXPECT_EQ(NiCloseHandle(NiRecToHdl(passed)), 0);
  client.send(message("still there"));
  EXPECT_EQ(read_from(taken), "still there");

  // The connection between the owners is free for messages again, and for the next handle.
  EXPECT_EQ(NiWrite(NiRecToHdl(old_owner), "next", 4, 1000, &read), 0);
  EXPECT_EQ(read_from(NiRecToHdl(new_owner)), "next");
}

TEST_F(PassConnection, KeepsItsModesWhenAsked) {
  EXPECT_EQ(NiBufHdlInit(passed), 0);
  passed->buf_ext->talkmode = RAW_IO;
  ASSERT_EQ(pass(1), 0);
  const NiHandle taken = take();
  u32 talkmode = 0;
  EXPECT_EQ(NiGetHdlParam(taken, NIBUF_TALKMODE, &talkmode), 0);
  EXPECT_EQ(talkmode, RAW_IO);
  EXPECT_EQ(NiHdlGetBlockmode(taken), 1);
}

TEST_F(PassConnection, PassesPlainHandles) {
  ASSERT_EQ(pass(1), 0);
  const NiHandle taken = take();
  NiBufExt* extension;
  EXPECT_EQ(NiIGetXhdl(taken, &extension), NIEINVAL);
  client.send(message("plain"));
  EXPECT_EQ(read_from(taken), "plain");
}

TEST_F(PassConnection, PassesListeningHandles) {
  passed = handle_to_this_host(TestPeer::listening());
  platform::SocketAddress address;
  ASSERT_EQ(platform::socket_name(passed->sock.socket, &address), 0);
  NiSetStat(passed, NI_LISTEN);
  ASSERT_EQ(pass(0), 0);
  const NiHandle taken = take();
  const TestPeer late_client = TestPeer::connected_to(address.port);
  NiHandle accepted;
  ASSERT_EQ(NiAccept(taken, 1000, &accepted, nullptr), 0);
  late_client.send(message("listened"));
  EXPECT_EQ(read_from(accepted), "listened");
}

TEST_F(PassConnection, SurvivesACloseUnderTheOldOwnersReader) {
  ASSERT_EQ(pass(1), 0);
  const NiHandle taken = take();
  std::thread reader([this] {
    char byte;
    i32 read;
    EXPECT_EQ(NiRead(NiRecToHdl(passed), &byte, 1, 5000, &read), NIEINVAL);
  });
  platform::sleep_ms(20);
  EXPECT_EQ(NiCloseHandle(NiRecToHdl(passed)), 0);
  client.send(message("hello"));
  reader.join();
  EXPECT_EQ(read_from(taken), "hello");
}

TEST_F(PassConnection, TalksToThisHostOnly) {
  old_owner->flags &= ~NI_PARTNER_LOCAL;
  EXPECT_EQ(pass(0), NIEINVAL);
  EXPECT_EQ(NiSendHandleEx(NiRecToHdl(passed), NiRecToHdl(old_owner), 0, 0), NIEINVAL);
}

TEST_F(PassConnection, LetsPingsPassBetween) {
  EXPECT_EQ(NiCheck(NiRecToHdl(new_owner), 1000), 0);
  ASSERT_EQ(pass(0), 0);
  EXPECT_EQ(NiCheck(NiRecToHdl(old_owner), 1000), 0);
  const NiHandle taken = take();
  client.send(message("hello"));
  EXPECT_EQ(read_from(taken), "hello");
}

// What was read ahead stays in this process; passed on, the connection would lack it.
TEST_F(PassConnection, KeepsHandlesThatHoldMessages) {
  EXPECT_EQ(NiBufHdlInit(passed), 0);
  client.send(message("early"));
  EXPECT_EQ(NiPeek(NiRecToHdl(passed), 1000), 0);
  EXPECT_EQ(pass(0), NIEINVAL);
  EXPECT_EQ(read_from(NiRecToHdl(passed)), "early");
  EXPECT_EQ(pass(0), 0);
}

// Nobody but a process of this host can make a program take connections, nor with half a request.
TEST_F(PassConnection, IsNotStartedByStrangers) {
  const NiPassInfo info = {.buffering = 1, .sockets = 1};
  const struct {
    bool is_local;
    i32 length;
    u8 sockets;
  } requests[] = {{false, 6, 1}, {true, 5, 1}, {true, 6, 3}, {true, 6, 0}};
  for (const auto& request : requests) {
    new_owner->flags &= ~NI_PARTNER_LOCAL;
    if (request.is_local) new_owner->flags |= NI_PARTNER_LOCAL;
    NiPassInfo sent = info;
    sent.sockets = request.sockets;
    EXPECT_EQ(NiSendMsg(old_owner, 1000, NIOP_PASS_PARAMETERS, &sent, request.length), 0);
    char byte;
    i32 read;
    EXPECT_EQ(NiRead(NiRecToHdl(new_owner), &byte, 1, 20, &read), NIETIMEOUT);
    EXPECT_EQ(new_owner->pass_info, nullptr);
    EXPECT_EQ(new_owner->buf_ext->bufstat, NIBUF_OK);
  }
}

TEST_F(PassConnection, NeedsTheWholeNumberOfTheNewOwner) {
  ASSERT_EQ(pass(0), 0);
  EXPECT_EQ(NiSendMsg(new_owner, 1000, NIOP_PASS_PROCESS, "abc", 3), 0);
  char byte;
  i32 read;
  EXPECT_EQ(NiRead(NiRecToHdl(old_owner), &byte, 1, 1000, &read), NIEINVAL);
}

// The handle is closed before the new owner answers, and its number goes to another connection.
TEST_F(PassConnection, NeverPassesAStrangersConnection) {
  ASSERT_EQ(pass(0), 0);
  const NiHandle number = NiRecToHdl(passed);
  EXPECT_EQ(NiCloseHandle(number), 0);
  const TestPeer listener = TestPeer::listening();
  const TestPeer stranger = TestPeer::connected_to(listener.port());
  ASSERT_EQ(NiRecToHdl(handle_to_this_host(listener.accept())), number);
  NiPeek(NiRecToHdl(new_owner), 100);
  char byte;
  i32 read;
  EXPECT_EQ(NiRead(NiRecToHdl(old_owner), &byte, 1, 1000, &read), NIEINTERN);
  stranger.send(message("mine"));
  EXPECT_EQ(read_from(number), "mine");
}

// Also when the new owner has said something that the old one has yet to read.
TEST_F(PassConnection, TheNextOneWaitsForTheOneUnderWay) {
  for (const int messages : {0, 3}) {
    SCOPED_TRACE(messages);
    for (int i = 0; i < messages; ++i) {
      EXPECT_EQ(NiWrite(NiRecToHdl(new_owner), &"abc"[i], 1, 1000, nullptr), 0);
    }
    ASSERT_EQ(pass(0), 0);
    std::thread taker([this] {
      platform::sleep_ms(20);
      NiHandle taken = kNoHandle;
      EXPECT_EQ(NiAccept(NiRecToHdl(new_owner), 5000, &taken, nullptr), 0);
    });
    const i32 rc = NiSendHandleEx(NiRecToHdl(old_owner), NiRecToHdl(passed), 5000, 0);
    taker.join();
    ASSERT_EQ(rc, 0);
    for (int i = 0; i < messages; ++i) {
      EXPECT_EQ(read_from(NiRecToHdl(old_owner)), std::string(1, "abc"[i]));
    }
    take();
  }
}

TEST_F(PassConnection, LetsAPingInPiecesPassBetween) {
  ASSERT_EQ(pass(0), 0);
  for (const char byte : message(std::string("NI_PING\0", 8))) {
    NiPeek(NiRecToHdl(new_owner), 2);
    EXPECT_EQ(NiRawWrite(NiRecToHdl(old_owner), &byte, 1, 1000, nullptr), 0);
  }
  take();
}

}  // namespace pass_connection_test
