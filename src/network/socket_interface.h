// socket_interface.h
// One record and a few result codes in place of the system's sockets and error numbers, socket sets
// that stay sorted, and the memory of connects that are still under way.
//
// Operations answer an SiCode. A failed call leaves the system's number in the record's last_error.
// Addresses are 4 bytes for IPv4 and 16 for IPv6, ports 16 bits, both in network byte order.
#pragma once

#include <cstdio>

#include "network/network_records.h"
#include "platform/sockets.h"

enum SiCode : i32 {
  SI_OK = 0,
  SI_EINVAL = 1,
  SI_EINVAL_SOCK = 2,
  SI_EINVAL_FAMI = 3,
  SI_EINVAL_OPT = 4,
  SI_EINTR = 5,
  SI_ESYSCALL = 6,  // anything else: see last_error
  SI_EADDR_NAVAIL = 7,
  SI_EPORT_INUSE = 8,
  SI_ENET_UNREACH = 9,
  SI_ECONN_REFUSE = 10,
  SI_ECONN_INPROG = 11,
  SI_ECONN_BROKEN = 12,  // reset or aborted. Callers rely on: it has neither name nor text
  SI_ETIMEOUT = 13,      // also: the call would have to wait
  SI_EINTERN = 14,
  SI_ENOTIMPL = 15,
  SI_EMEMORY = 16,
};

// Values of last_error that no system call gives.
enum SiInternalError : i32 {
  SI_LAST_FAMILY = 2048,
  SI_LAST_OPTION = 2049,
  SI_LAST_LENGTH = 2050,
  SI_LAST_NOT_IMPLEMENTED = 2051,
  SI_LAST_UNKNOWN = static_cast<i32>(0x80004005),  // a connect failed without a number
};

// ---- Start and stop --------------------------------------------------------------------------
// Both do nothing when it is done already. *error: the system's number on failure; may be null.
i32 SiInit(i32* error);
i32 SiExit(i32* error);

// ---- One socket ------------------------------------------------------------------------------
i32 SiSocket(u32 family, u32 type, i32 protocol, SI_SOCK* rec);
i32 SiSocketIPv4(u32 type, SI_SOCK* rec);
i32 SiSocketIPv6(u32 type, SI_SOCK* rec);
i32 SiSocketUDS(u32 type, SI_SOCK* rec);  // always SI_EINVAL: there are no local-domain sockets
i32 SiClose(SI_SOCK* rec);                // leaves the record as it is; never call it twice
i32 SiBind(SI_SOCK* rec, const void* address, const u16* port);  // null: any
i32 SiListen(SI_SOCK* rec, i32 backlog);
i32 SiAccept(SI_SOCK* rec, void* address, u16* port, SI_SOCK* accepted);  // address, port: or null
// SI_ECONN_INPROG: goes on by itself; SiPeekPendConn tells how it ends.
i32 SiConnect(SI_SOCK* rec, const void* address, u16 port);
i32 SiShutdown(SI_SOCK* rec, i32 direction);
i32 SiGetSockName(SI_SOCK* rec, void* address, u16* port);
i32 SiGetPeerName(SI_SOCK* rec, void* address, u16* port);

struct SiVector {
  void* data;
  u32 length;
};
i32 SiSend(SI_SOCK* rec, const void* buffer, u32 length, i32* sent);
i32 SiSendV(SI_SOCK* rec, const SiVector* vector, u32 count, i32* sent);
i32 SiSendTo(SI_SOCK* rec, const void* buffer, u32 length, const void* address, u16 port,
             i32* sent);
i32 SiRecv(SI_SOCK* rec, void* buffer, u32 length, i32* received);
i32 SiRecvV(SI_SOCK* rec, const SiVector* vector, u32 count, i32* received);
i32 SiRecvFrom(SI_SOCK* rec, void* buffer, u32 length, void* address, u16* port, i32* received);

// Levels and options are those of platform/sockets.h. first points to a u8 for switches, else to a
// u32. second is used by linger (seconds) and the memberships (interface address), a u32 as well.
i32 SiGetSockOpt(SI_SOCK* rec, i32 level, i32 option, void* first, void* second);
i32 SiSetSockOpt(SI_SOCK* rec, i32 level, i32 option, const void* first, const void* second);
i32 SiGetBlockMode(SI_SOCK* rec, i32* mode);  // always SI_ENOTIMPL
i32 SiSetBlockMode(SI_SOCK* rec, i32 mode);   // 1: blocking
i32 SiGetCloseExec(SI_SOCK* rec, bool* flag);
i32 SiSetCloseExec(SI_SOCK* rec, bool flag);  // true: child processes do not inherit the socket

// ---- Socket sets -----------------------------------------------------------------------------
void SiFdZero(SI_FD_SET* set);
void SiFdSet(const SI_SOCK* rec, SI_FD_SET* set);  // nothing when the set is full
void SiFdClr(const SI_SOCK* rec, SI_FD_SET* set);
bool SiFdIsSet(const SI_SOCK* rec, const SI_FD_SET* set);

// ---- Waiting ---------------------------------------------------------------------------------
// timeout in ms, below 0 without limit. Sets may be null; they come back with the ready sockets.
// *ready counts their entries, 0 when the time is over. A socket whose connect has failed counts as
// readable and writable. Without any socket the call sleeps for the time.
i32 SiSelect(SI_FD_SET* read, SI_FD_SET* write, SI_FD_SET* exceptions, i32 timeout, u32* ready,
             i32* error);
i32 SiSelectInt(SI_FD_SET* read, SI_FD_SET* write, SI_FD_SET* exceptions, i32 timeout, u32* ready,
                i32* error);  // without regard to connects

constexpr u32 SI_PEEK_READ = 1;
constexpr u32 SI_PEEK_WRITE = 2;
i32 SiPeek(SI_SOCK* rec, u32 what, i32 timeout);  // 0, SI_ETIMEOUT or a failure

// How the connect that SiConnect left under way stands: 0 established (or none was under way),
// SI_ETIMEOUT not finished, SI_EPORT_INUSE or SI_ECONN_REFUSE failed, with the reason in
// last_error.
i32 SiPeekPendConn(SI_SOCK* rec, i32 timeout);

enum SiPollEvent : u16 { SI_POLLIN = 1, SI_POLLOUT = 4, SI_POLLERR = 8, SI_POLLHUP = 16 };
struct SI_POLL_FD {
  i32 socket;
  u16 events;
  u16 revents;
};
i32 SiPoll(SI_POLL_FD* entries, u32 count, i32 timeout, u32* ready, i32* error);  // SI_ENOTIMPL

// ---- Handing a socket to another process -----------------------------------------------------
// carrier is a connection to that process, which has opened its door (platform/sockets.h).
// Not for new code: see pass_connection.h.
i32 SiSendSocket(SI_SOCK* carrier, i32 socket, u32 process);
i32 SiRecvSocket(SI_SOCK* carrier, SI_SOCK* rec);

// ---- Texts -----------------------------------------------------------------------------------
// No program's call leads here yet.
// Null for a value without a name or text.
const VEM_UC* SiErrText(i32 code);
const VEM_UC* SiErrName(i32 code);
const VEM_UC* SiFamilyName(const SI_SOCK* rec);
const VEM_UC* SiTypeName(const SI_SOCK* rec);
void SiLastErrorText(i32 last_error, VEM_UC* buffer, i32 length);
i32 SiTraceLastError(const SI_SOCK* rec);
i32 SiPrintPlatformInfo(std::FILE* stream);

// Operations by number, as error texts name them and the system call behind them.
enum SiFunction : u16 {
  SI_FN_INIT = 1,
  SI_FN_EXIT = 2,
  SI_FN_SOCKET = 3,
  SI_FN_SOCKET_IPV4 = 4,
  SI_FN_SOCKET_IPV6 = 5,
  SI_FN_SOCKET_UDS = 6,
  SI_FN_CLOSE = 7,
  SI_FN_BIND = 8,
  SI_FN_LISTEN = 9,
  SI_FN_ACCEPT = 10,
  SI_FN_CONNECT = 11,
  SI_FN_SEND = 12,
  SI_FN_SEND_V = 13,
  SI_FN_SEND_TO = 14,
  SI_FN_RECV = 15,
  SI_FN_RECV_V = 16,
  SI_FN_RECV_FROM = 17,
  SI_FN_SHUTDOWN = 18,
  SI_FN_GET_SOCK_NAME = 19,
  SI_FN_GET_PEER_NAME = 20,
  SI_FN_GET_SOCK_OPT = 21,
  SI_FN_SET_SOCK_OPT = 22,
  SI_FN_GET_BLOCK_MODE = 23,
  SI_FN_SET_BLOCK_MODE = 24,
  SI_FN_GET_CLOSE_EXEC = 25,
  SI_FN_SET_CLOSE_EXEC = 26,
  SI_FN_SELECT = 27,
  SI_FN_POLL = 28,
  SI_FN_PEEK = 29,
  SI_FN_PEEK_PEND_CONN = 30,
  SI_FN_SEND_SOCKET = 31,
  SI_FN_RECV_SOCKET = 32,
};
const VEM_UC* SiFuncName(u16 function);
const VEM_UC* SiOsCallName(u16 function);

// ---- For the other files of the room ---------------------------------------------------------
namespace network {

// The SiCode that a call answers for an error of the system, whose number the record keeps.
i32 si_result(SI_SOCK* rec, SiFunction function, i32 error);
const VEM_UC* last_error_text(i32 last_error);

void copy_set(const SI_FD_SET& from, SI_FD_SET* to);  // only what is in use

void connect_started(const SI_SOCK* sock);
void forget_connect(const SI_SOCK* sock);

}  // namespace network
