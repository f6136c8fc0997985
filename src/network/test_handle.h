// test_handle.h
// Handles for tests of the network room whose partner is a plain peer.
#pragma once

#include "network/network_handles.h"
#include "network/test_peer.h"

namespace network_test {

// Makes a handle of one end of a connection, as a connect or an accept does.
inline NiHdlRec* connected_handle(TestPeer own) {
  NiHdlRec* rec = nullptr;
  EXPECT_EQ(NiCreateHandle(own.release(), &rec), 0);
  rec->conn_kind = NI_KIND_STREAM;
  NiSetStat(rec, NI_CONNECTED);
  return rec;
}

struct TestHandle {
  explicit TestHandle(u32 receive_buffer = 0) : TestHandle(TestConnection(receive_buffer)) {}

  TestPeer peer;
  NiHdlRec* rec;
  NiHandle hdl;

 private:
  explicit TestHandle(TestConnection connection)
      : peer(std::move(connection.peer)),
        rec(connected_handle(std::move(connection.own))),
        hdl(NiRecToHdl(rec)) {}
};

}  // namespace network_test
