// pass_connection.h
// Giving a connection or a listening handle to another process of this host, over a buffered
// connection to that process. The exchange runs in opcode messages while both sides read, select or
// write on the connecting handle; the new owner collects the handle with NiAccept after a read
// answered NIEACCEPT, the old one's handle answers NIEPASSED from then on.
//
//   8  to the new owner   what is passed: an NiPassInfo (4 and 7 are older forms without data)
//   5  to the old owner   the new owner's process number: the sockets can be sent
//   6  to the old owner   the sockets have arrived
//
// This is the way for new code. Below it are two pairs of calls for bare sockets, which exchange
// the same ticket (platform/sockets.h):
//
//                               answers  a full carrier     failures
//   NiPSendSock, NiPRecvSock    NiCode   waits up to 5 s    in the error record
//   SiSendSocket, SiRecvSocket  SiCode   by blocking mode   in last_error
//
// The exchange uses the first pair; the second completes the socket interface and has no caller.
#pragma once

#include "network/network_records.h"

// As it travels.
struct NiPassInfo {
  u8 reserved;
  u8 listening;
  u8 talkmode;   // used when buffering is 1
  u8 buffering;  // 0 none, 1 with the talk mode above, 2 as accept_init of the connecting handle
                 // says
  u8 blocking;
  u8 sockets;  // that follow: 1, or 2 for a listening handle with a local-domain socket
};
static_assert(sizeof(NiPassInfo) == 6);

// Begins to pass a handle. mirror 1 asks for its buffering, talk mode and blocking mode on the
// other side, any other value for a buffered, non-blocking handle in MESG_IO. 0 when the request
// was sent; NIEINVAL when the passed handle holds a message that was not read or written to its
// end.
i32 NiSendHandleEx(NiHandle connecting, NiHandle passed, i32 timeout, u8 mirror);

namespace network {

// Takes a step of the exchange for NiProcMsg: opcodes 4 to 8 with their data. The handle must be
// buffered and its partner local, the data of opcode 8 a whole NiPassInfo with 1 or 2 sockets.
i32 process_hand_over(NiHdlRec* rec, u8 opcode, const u8* data, u32 length);

}  // namespace network
