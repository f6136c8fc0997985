#include "network/handle_options.h"

#include <gtest/gtest.h>

#include <string>

#include "network/network_handles.h"
#include "network/test_peer.h"
#include "trace/error_record.h"

namespace handle_options_test {

using network_test::TestPeer;

class HandleOptions : public testing::Test {
 protected:
  HandleOptions() {
    NiHdlRec* rec;
    EXPECT_EQ(NiCreateHandle(TestPeer::listening().release(), &rec), 0);
    hdl = NiRecToHdl(rec);
  }
  ~HandleOptions() override { NiICloseAll(); }

  NiHandle hdl;
};

TEST_F(HandleOptions, ComeBackAsSet) {
  u8 on = 0;
  EXPECT_EQ(NiSetSO_KeepAlive(hdl, 1), 0);
  EXPECT_EQ(NiGetSO_KeepAlive(hdl, &on), 0);
  EXPECT_EQ(on, 1);
  EXPECT_EQ(NiSetTCP_NoDelay(hdl, 1), 0);
  on = 0;
  EXPECT_EQ(NiGetTCP_NoDelay(hdl, &on), 0);
  EXPECT_EQ(on, 1);
  for (const u8 reuse : {1, 0}) {
    EXPECT_EQ(NiSetSO_ReuseAddr(hdl, reuse), 0);
    EXPECT_EQ(NiGetSO_ReuseAddr(hdl, &on), 0);
    EXPECT_EQ(on, reuse);
  }

  u32 value = 0;
  EXPECT_EQ(NiSetSO_Linger(hdl, 1, 7), 0);
  EXPECT_EQ(NiGetSO_Linger(hdl, &on, &value), 0);
  EXPECT_EQ(value, 7U);
  EXPECT_EQ(NiSetSO_RcvBuf(hdl, 20000), 0);
  EXPECT_EQ(NiGetSO_RcvBuf(hdl, &value), 0);
  EXPECT_GE(value, 20000U);
}

TEST_F(HandleOptions, RefuseMissingPlacesAndHandles) {
  u8 on;
  EXPECT_EQ(NiGetSO_Linger(hdl, &on, nullptr), NIEINVAL);
  EXPECT_EQ(NiGetSO_SndBuf(hdl, nullptr), NIEINVAL);
  EXPECT_EQ(NiSetSO_KeepAlive(hdl + 1, 1), NIEINVAL);
}

TEST_F(HandleOptions, TellWhichOneFailed) {
  platform::socket_close(nitab[hdl].sock.socket);
  EXPECT_EQ(NiSetSO_SndBuf(hdl, 1000), NIEINVAL);
  EXPECT_NE(std::u16string(ErrGetFld(ERR_FLD_DETAIL)).find(u"SOL_SOCKET-SO_SNDBUF"),
            std::u16string::npos);
  EXPECT_EQ(ErrGetFld(ERR_FLD_SYSTEM_CALL), std::u16string(u"setsockopt"));
}

}  // namespace handle_options_test
