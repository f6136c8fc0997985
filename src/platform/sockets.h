// sockets.h
// Sockets of the operating system, in the numbering that the library speaks. posix_sockets.cpp and
// posix_socket_passing.cpp supply it; system headers for sockets are included nowhere else.
//
// Operations answer 0 or a SocketError (platform/error_numbers.h). Child processes inherit no
// socket, and a broken connection raises no signal. A call waits only when its socket is in
// blocking mode, as new sockets are, and SOCKET_NO_WAIT is not given.
#pragma once

#include <span>
#include <vector>

#include "platform/error_numbers.h"
#include "platform/types.h"

enum SiFamily : u32 { SI_AF_UNIX = 1, SI_AF_INET = 2, SI_AF_INET6 = 23 };
enum SiType : u32 { SI_SOCK_STREAM = 1, SI_SOCK_DGRAM = 2, SI_SOCK_RAW = 3 };
enum SiDirection : i32 { SI_SHUT_RECEIVE = 0, SI_SHUT_SEND = 1, SI_SHUT_BOTH = 2 };

// Socket options: levels, then the options of each.
enum SiOptionLevel : i32 { SI_SOL_SOCKET = 0xFFFF, SI_IPPROTO_IP = 0, SI_IPPROTO_TCP = 6 };
enum SiSocketOption : i32 {
  SI_SO_REUSEADDR = 4,
  SI_SO_KEEPALIVE = 8,
  SI_SO_LINGER = 128,
  SI_SO_SNDBUF = 0x1001,
  SI_SO_RCVBUF = 0x1002,
  SI_SO_ERROR = 0x1007,
};
enum SiIpOption : i32 {
  SI_IP_MULTICAST_IF = 9,
  SI_IP_MULTICAST_TTL = 10,
  SI_IP_MULTICAST_LOOP = 11,
  SI_IP_ADD_MEMBERSHIP = 12,
  SI_IP_DROP_MEMBERSHIP = 13,
};
enum SiTcpOption : i32 {
  SI_TCP_NODELAY = 1,
  SI_TCP_KEEPIDLE = 3,  // seconds
  SI_TCP_KEEPCNT = 16,
  SI_TCP_KEEPINTVL = 17,  // seconds
};

namespace platform {

// An internet address and port, both in network byte order.
struct SocketAddress {
  u32 family = SI_AF_INET;
  u16 port = 0;
  u32 ipv4 = 0;      // for SI_AF_INET
  u8 ipv6[16] = {};  // for SI_AF_INET6
  bool operator==(const SocketAddress&) const = default;
};

// Appends the IPv4 addresses of this host's interfaces, without the loopback addresses.
i32 interface_addresses(std::vector<u32>* addresses);

i32 socket_open(u32 family, u32 type, i32 protocol, i32* socket);
i32 socket_close(i32 socket);  // closes whatever the answer: never call it again
i32 socket_set_blocking(i32 socket, bool blocking);
i32 socket_inherited(i32 socket, bool* inherited);  // by child processes
i32 socket_set_inherited(i32 socket, bool inherited);

i32 socket_bind(i32 socket, const SocketAddress& address);
i32 socket_listen(i32 socket, i32 backlog);
i32 socket_accept(i32 socket, SocketAddress* peer, i32* accepted);
// WSAEWOULDBLOCK: the connect goes on by itself. Watch for SOCKET_WRITABLE and SOCKET_FAILED.
i32 socket_connect(i32 socket, const SocketAddress& address);
// Ends a datagram socket's tie to its partner, and to the own address that the system chose for
// that partner. It keeps its port.
i32 socket_disconnect(i32 socket);
i32 socket_shutdown(i32 socket, i32 direction);
i32 socket_name(i32 socket, SocketAddress* address);
i32 socket_peer_name(i32 socket, SocketAddress* address);

// ---- Data ------------------------------------------------------------------------------------
enum SocketFlag : u32 { SOCKET_NO_WAIT = 1, SOCKET_PEEK = 2 };

// Sends two areas as one; the second may be null. *sent may be less than both have.
i32 socket_send(i32 socket, const void* first, u32 first_length, const void* second,
                u32 second_length, u32 flags, i32* sent);
// 0 with *received 0: the partner has closed the connection.
i32 socket_receive(i32 socket, void* buffer, u32 length, u32 flags, i32* received);
i32 socket_unsent(i32 socket, i32* bytes);  // which the partner has yet to take

// One datagram. A null target sends to the connected partner. WSAEMSGSIZE from the second: the
// datagram was longer than the buffer, which holds its beginning.
i32 socket_send_to(i32 socket, const void* buffer, u32 length, const SocketAddress* target,
                   i32* sent);
i32 socket_receive_from(i32 socket, void* buffer, u32 length, SocketAddress* sender, i32* received);

// ---- Options ---------------------------------------------------------------------------------
// All that is known of an option. There is one table of them, in posix_sockets.cpp.
struct SocketOption {
  i32 level;
  i32 option;  // no two levels share a number
  const VEM_UC* name;
  bool is_switch = false;   // the first value; else it is a number
  bool has_second = false;  // the seconds of linger, the interface address of a membership
};
const SocketOption* find_socket_option(i32 option);  // or null

// WSAENOPROTOOPT for an option that is not known at this level.
i32 socket_option(i32 socket, i32 level, i32 option, u32* first, u32* second);
i32 socket_set_option(i32 socket, i32 level, i32 option, u32 first, u32 second);

// ---- Waiting ---------------------------------------------------------------------------------
enum SocketEvent : u16 {
  SOCKET_READABLE = 1,  // data, a connection to accept, or the end of the connection
  SOCKET_WRITABLE = 4,
  SOCKET_FAILED = 8,  // a connect has failed; the socket is then not writable
};
struct SocketWait {
  i32 socket;
  u16 wanted;  // SocketEvent bits
  u16 ready;   // those that have come
};
// Waits until one of the sockets is ready, for at most timeout ms (below 0: without limit).
// *ready_count is 0 when the time is over. Leaves a socket's pending error where it is.
i32 socket_wait(std::span<SocketWait> sockets, i32 timeout, i32* ready_count);

// ---- Sockets for another process -------------------------------------------------------------
// A process of the same user on this host can be given an open socket. It opens its door first and
// tells the giver its process number. What the giver then gets as a ticket travels to the taker,
// who gets the socket for it, once.
struct SocketTicket {
  u8 bytes[628];
};
i32 socket_open_door();
i32 socket_give(i32 socket, u32 process, SocketTicket* ticket);
i32 socket_take(const SocketTicket& ticket, i32* socket, u32* family, u32* type);

}  // namespace platform
