#include "network/network_handles.h"

#include <gtest/gtest.h>

#include <latch>
#include <thread>
#include <vector>

#include "network/buffered_handles.h"
#include "network/handle_settings.h"
#include "network/name_lookup_cache.h"
#include "network/network_calls.h"
#include "network/own_addresses.h"
#include "network/test_peer.h"
#include "trace/trace_test_fixture.h"

namespace network_handles_test {

using network_test::TestPeer;
using testing::AllOf;
using testing::HasSubstr;

NiHandle new_handle(i32 socket = -1) {
  NiHdlRec* rec = nullptr;
  EXPECT_EQ(NiCreateHandle(socket, &rec), 0);
  return NiRecToHdl(rec);
}

TEST(NetworkHandles, ReuseTheNumberThatWasGivenBackLast) {
  for (NiHandle expected = 1; expected <= 7; ++expected) EXPECT_EQ(new_handle(), expected);
  EXPECT_EQ(NiCloseHandle(3), 0);
  EXPECT_EQ(NiCloseHandle(5), 0);
  EXPECT_EQ(new_handle(), 5);
  EXPECT_EQ(new_handle(), 3);
  EXPECT_EQ(new_handle(), 8);
}

TEST(NetworkHandles, AFullTableClosesTheSocketThatGetsNoHandle) {
  ASSERT_EQ(NiInit3(2), 0);
  EXPECT_EQ(new_handle(), 1);
  const TestPeer listener = TestPeer::listening();
  TestPeer client = TestPeer::connected_to(listener.port());
  const TestPeer partner = listener.accept();

  NiHdlRec* rec = nullptr;
  EXPECT_EQ(NiCreateHandle(client.release(), &rec), NIEINVAL);
  EXPECT_TRUE(partner.at_end());
}

TEST(NetworkHandles, TheLayerRunsUntilItsLastUserLeaves) {
  EXPECT_EQ(NiInit3(0), NIEINVAL);
  EXPECT_EQ(NiInit3(NI_FD_SETSIZE + 1), NIEINVAL);
  EXPECT_EQ(NiInit2(-1), NIEINVAL);
  EXPECT_EQ(NiThrInit(), NI_ALREADY);

  EXPECT_EQ(NiInit3(NI_FD_SETSIZE), 0);
  EXPECT_EQ(NiInit3(5), NI_ALREADY);
  EXPECT_EQ(NiInit2(5), 0);
  EXPECT_EQ(NiInit(), 0);
  EXPECT_EQ(ni_max_hdls, static_cast<i32>(NI_FD_SETSIZE));
  for (int user = 0; user < 3; ++user) EXPECT_EQ(NiExit(), 0);
  EXPECT_EQ(NiThrInit(), 0);
  EXPECT_EQ(NiExit(), 0);
  EXPECT_EQ(NiThrInit(), NI_ALREADY);
  EXPECT_EQ(NiExit(), NI_ALREADY);

  EXPECT_EQ(NiInit(), 0);  // and can be started again, however often it was stopped
  EXPECT_EQ(ni_max_hdls, 2048);
}

TEST(NetworkHandles, StoppingClosesOpenHandlesAndStartsNothing) {
  ASSERT_EQ(NiInit(), 0);
  u16 port = 0;
  NiHandle listener = kNoHandle;
  ASSERT_EQ(Ni2Listen(&port, &listener), 0);  // has a buffered extension
  const TestPeer peer = TestPeer::connected_to(NiHtons(port));
  ASSERT_EQ(NiIAccept(NiHdlToRec(listener), 1000), 0);
  const NiHandle unconnected = new_handle();

  EXPECT_EQ(NiExit(), 0);
  EXPECT_TRUE(peer.at_end());
  EXPECT_EQ(network::buffered_handles, nullptr);
  EXPECT_EQ(NiExit(), NI_ALREADY) << "the stop has started the layer again";
  EXPECT_EQ(NiCloseHandle(listener), NIEINVAL);
  EXPECT_EQ(NiCloseHandle(unconnected), NIEINVAL);
}

TEST(NetworkHandles, SeveralThreadsCanBeTheFirstUser) {
  constexpr int kThreads = 8;
  std::latch together(kThreads);
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&together] {
      together.arrive_and_wait();
      const NiHandle hdl = new_handle();
      EXPECT_GT(hdl, 0);
      EXPECT_NE(NiIGetThrGlob(), nullptr);
      u32 address = 0;
      EXPECT_EQ(NiHostToAddr(u"127.0.0.1", &address), 0);
      EXPECT_EQ(address, kLoopbackAddress);
      EXPECT_EQ(NiCloseHandle(hdl), 0);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(NiExit(), 0);  // together they are one user
  EXPECT_EQ(NiExit(), NI_ALREADY);
}

// While one thread still starts the layer, another that starts it too must not go ahead.
TEST(NetworkHandles, AStartIsCompleteForWhoeverAskedForIt) {
  platform::services.own_host_name = [](std::string* name) {
    platform::sleep_ms(50);
    *name = "localhost";
    return true;
  };
  std::latch together(2);
  const auto start = [&together] {
    together.arrive_and_wait();
    EXPECT_EQ(NiInit(), 0);
    EXPECT_TRUE(NILOCALHOST::localCheck(kLoopbackAddress, true));
  };
  std::thread other(start);
  start();
  other.join();
}

TEST(NetworkHandles, AReferenceDoesNotFollowTheNumberToAnotherConnection) {
  const NiHandle hdl = new_handle();
  const NiHdlRef reference = NiHdlRef::to(NiHdlToRec(hdl));
  EXPECT_EQ(reference.resolve(), NiHdlToRec(hdl));
  NiCloseHandle(hdl);
  EXPECT_EQ(reference.resolve(), nullptr);
  EXPECT_EQ(new_handle(), hdl);
  EXPECT_EQ(reference.resolve(), nullptr);
  EXPECT_EQ(NiHdlRef().resolve(), nullptr);
}

TEST(NetworkHandles, FindSocketAndHandleFromEachOther) {
  TestPeer listener = TestPeer::listening();
  const i32 socket = listener.release();
  const NiHandle hdl = new_handle(socket);
  i32 found_socket = 0;
  EXPECT_EQ(NiHdlToSock(hdl, &found_socket), 0);
  EXPECT_EQ(found_socket, socket);
  NiHandle found = kNoHandle;
  EXPECT_EQ(NiSockToHdl(socket, &found), 0);
  EXPECT_EQ(found, hdl);

  NiCloseHandle(hdl);
  EXPECT_EQ(NiHdlToSock(hdl, &found_socket), NIEINVAL);
  EXPECT_EQ(found_socket, -1);
  EXPECT_EQ(NiSockToHdl(socket, &found), NIEINVAL);
  EXPECT_EQ(found, kNoHandle);
}

TEST(NetworkHandles, OfAThreadEndWithIt) {
  NiHandle hdl = kNoHandle;
  std::thread([&hdl] {
    u16 port = 0;
    ASSERT_EQ(NiDgBind(nullptr, &port), 0);
    ASSERT_EQ(NiIDgGetHdl(&hdl), 0);
    EXPECT_TRUE(NiHdlToRec(hdl)->in_use());
  }).join();
  EXPECT_FALSE(NiHdlToRec(hdl)->in_use());
}

TEST(NetworkHandles, OfAThreadCanBeClosedEarlier) {
  u16 port = 0;
  ASSERT_EQ(NiDgBind(nullptr, &port), 0);
  ASSERT_EQ(NiDg2Send("hi", 2, &kLoopbackAddress, nullptr, port), 0);
  EXPECT_EQ(NiIDgClose(), 0);
  EXPECT_FALSE(handle_is_in_use(1));
  EXPECT_FALSE(handle_is_in_use(2));
}

TEST(NetworkHandles, AFailedStartClosesTheSocketAndLeavesAnEarlierCache) {
  platform::services.own_host_name = [](std::string*) { return false; };
  network_test::TestConnection connection;
  NiHdlRec* rec = nullptr;
  EXPECT_EQ(NiCreateHandle(connection.own.release(), &rec), NIEMYHOSTNAME);
  EXPECT_TRUE(connection.peer.at_end());

  ASSERT_EQ(NiHslInit(0, 7, 0, 0, 0, 0, 0, 0), 0) << "the start has left its own cache";
  EXPECT_EQ(NiInit(), NIEMYHOSTNAME);
  EXPECT_EQ(NiHslGetIndexSize(), 7u);
}

class HandleTrace : public TraceTest {
 protected:
  HandleTrace() {
    for (int i = 0; i < 3; ++i) new_handle();
    NiCloseHandle(2);
    DpTrcSetFile(file.stream);
    file.written();
  }
};

TEST_F(HandleTrace, ASecondTableIsNotBuiltOverHandlesInUse) {
  EXPECT_EQ(NiIInit(100), 0);
  EXPECT_THAT(file.written(), AllOf(HasSubstr("NiIInit: NI already initialized"),
                                    HasSubstr("HANDLE   = 1 "), HasSubstr("HANDLE   = 3 ")));
  EXPECT_EQ(new_handle(), 2);
  EXPECT_EQ(new_handle(), 4);
  EXPECT_EQ(NiIExit(), 0);
  EXPECT_FALSE(handle_is_in_use(1));
}

TEST_F(HandleTrace, ListsHandlesAndMasks) {
  NiTstWalk();
  EXPECT_EQ(file.written(), tag + "handle 1: NiTstWalk\n" + tag + "handle 3: NiTstWalk\n");
  const NI_MASK_T mask = {.hdl_count = 3, .words = {1 << 3, 1 << 8}};
  NiTrcMask(&mask, u"m");
  EXPECT_EQ(file.written(),
            tag + "m: hdl 3\n" + tag + "m: hdl 40\n" + tag + "m: m->hdl_count 3 but found 2\n");
}

TEST_F(HandleTrace, IsSwitchedForAllOrOne) {
  NiTraceAllOn();
  const u8 off = 0;
  NiISetTraceAll(1, &off);
  NiISetTraceAll(3, nullptr);
  EXPECT_FALSE(NiHdlGetTrace(1));
  EXPECT_TRUE(NiHdlGetTrace(3));
  DpTraceLevel = 1;
  for (const NiHandle hdl : {1, 3}) NiSetStat(NiHdlToRec(hdl), NI_LISTEN);
  EXPECT_EQ(file.written(), tag + "NiSetStat: state hdl 3 NI_LISTEN\n");
  NiTraceAllOff();
  EXPECT_FALSE(NiHdlGetTrace(3));
}

}  // namespace network_handles_test
