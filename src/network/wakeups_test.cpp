#include "network/wakeups.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "network/close_and_shutdown.h"
#include "network/datagrams.h"
#include "network/network_calls.h"
#include "network/network_handles.h"
#include "platform/platform.h"

namespace wakeups_test {

class Wakeups : public testing::Test {
 protected:
  Wakeups() {
    EXPECT_EQ(NiWakeupOpen(&server), 0);
    EXPECT_EQ(NiWakeupAttach(server, &client), 0);
  }
  ~Wakeups() override {
    if (client != nullptr) NiWakeupDetach(&client);
    if (server != nullptr) NiWakeupClose(&server);
    NiICloseAll();
  }

  NiWakeupServerRec* server = nullptr;
  NiWakeupClientRec* client = nullptr;
};

TEST_F(Wakeups, AreCounted) {
  const NiHandle hdl = NiWakeupGetHdl(server);
  i32 count = -1;
  EXPECT_EQ(NiWakeupReceive(hdl, 1, &count), NIETIMEOUT);
  EXPECT_EQ(count, 0);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(NiWakeupExec(client), 0);
  EXPECT_EQ(NiPeek(hdl, 1000), 0);
  EXPECT_EQ(NiWakeupReceive(hdl, 0, &count), 0);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(NiWakeupReceive(hdl, 1, &count), 0);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(NiWakeupReceive(hdl, 1, nullptr), NIETIMEOUT);
}

TEST_F(Wakeups, AreOneByteOnly) {
  NiDgHdlSend(NiWakeupGetHdl(client), "vv", 2, nullptr);
  EXPECT_EQ(NiWakeupReceive(NiWakeupGetHdl(server), 1, nullptr), NIETOO_BIG);
  NiDgHdlSend(NiWakeupGetHdl(client), "w", 1, nullptr);
  EXPECT_EQ(NiWakeupReceive(NiWakeupGetHdl(server), 1, nullptr), NIETOO_BIG);
}

TEST_F(Wakeups, OutliveTheirServer) {
  NiWakeupClientRec* second = nullptr;
  EXPECT_EQ(NiWakeupAttach(server, &second), 0);
  EXPECT_EQ(NiWakeupGetClients(server), 2);
  NiWakeupServerRec* const open = server;
  EXPECT_EQ(NiWakeupOpen(&server), NIEINVAL);
  EXPECT_EQ(server, open);
  EXPECT_EQ(NiWakeupClose(&server), 0);
  EXPECT_EQ(server, nullptr);
  EXPECT_EQ(NiWakeupExec(client), NIECONN_BROKEN);
  EXPECT_EQ(NiWakeupDetach(&client), 0);
  EXPECT_EQ(NiWakeupExec(second), NIECONN_BROKEN);
  EXPECT_EQ(NiWakeupDetach(&second), 0);
  EXPECT_EQ(NiWakeupDetach(&second), NIEINVAL);
  EXPECT_EQ(NiWakeupGetHdl(client), kNoHandle);
}

// The client's handle is closed, its number in use by someone else.
TEST_F(Wakeups, NeverTouchAStrangersHandle) {
  const NiHandle hdl = NiWakeupGetHdl(client);
  EXPECT_EQ(NiCloseHandle(hdl), 0);
  NiHandle stranger;
  ASSERT_EQ(NiDgHdlCreate(&stranger), 0);
  ASSERT_EQ(stranger, hdl);
  EXPECT_EQ(NiWakeupExec(client), NIEINVAL);
  EXPECT_EQ(NiWakeupDetach(&client), 0);
  EXPECT_TRUE(nitab[stranger].in_use());
}

TEST_F(Wakeups, ComeFromManyThreads) {
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([this] {
      for (int i = 0; i < 20; ++i) {
        NiWakeupClientRec* own = nullptr;
        EXPECT_EQ(NiWakeupAttach(server, &own), 0);
        EXPECT_EQ(NiWakeupExec(own), 0);
        EXPECT_EQ(NiWakeupExec(client), 0);
        EXPECT_EQ(NiWakeupDetach(&own), 0);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  i32 count;
  EXPECT_EQ(NiWakeupReceive(NiWakeupGetHdl(server), 1, &count), 0);
  EXPECT_EQ(count, 160);
}

void expect_wakeup(NiHandle server, NiHandle client) {
  EXPECT_EQ(NiWakeupSend(client), 0);
  EXPECT_EQ(NiPeek(server, 5000), 0);
  EXPECT_EQ(NiWakeupReceive(server, 0, nullptr), 0);
  NiICloseAll();
}

TEST(WakeupHandles, MeetAtAPortOrService) {
  NiHandle server = kNoHandle;
  NiHandle client = kNoHandle;
  u16 port = 0;
  ASSERT_EQ(NiWakeupBindPort(&port, &server), 0);
  ASSERT_EQ(NiWakeupConnectPort(nullptr, port, &client), 0);
  expect_wakeup(server, client);

  const u32 address = NiHtonl(0x7F000002);
  port = 0;
  ASSERT_EQ(NiWakeupBindAddr(&address, &port, &server), 0);
  ASSERT_EQ(NiWakeupConnectPort(&address, port, &client), 0);
  expect_wakeup(server, client);

  const std::string number = std::to_string(port);
  const std::u16string service(number.begin(), number.end());
  ASSERT_EQ(NiWakeupBindServ(service.c_str(), &server), 0);
  ASSERT_EQ(NiWakeupConnectName(nullptr, service.c_str(), &client), 0);
  expect_wakeup(server, client);
}

TEST(WakeupHandles, SayWhichNameIsUnknown) {
  platform::services.host_by_name = [](const char*, i32, platform::HostEntry*) -> i32 {
    return WSAHOST_NOT_FOUND;
  };
  NiHandle hdl = 7;
  EXPECT_EQ(NiWakeupBindServ(u"nosuchservice", &hdl), NIESERV_UNKNOWN);
  EXPECT_EQ(hdl, kNoHandle);
  EXPECT_EQ(NiWakeupConnectName(u"nowhere", u"3300", &hdl), NIEHOST_UNKNOWN);
  EXPECT_EQ(NiWakeupConnectName(nullptr, nullptr, &hdl), NIEINVAL);
  EXPECT_EQ(NiWakeupBindServ(std::u16string(32, u'1').c_str(), &hdl), NIEINVAL);
}

}  // namespace wakeups_test
