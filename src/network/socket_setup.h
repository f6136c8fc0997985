// socket_setup.h
// Sockets of handles: creation with the layer's options, blocking mode, binding to a port or to a
// free one of the port range.
//
// Ports and addresses are in network byte order. Port 65535 asks for a free port of the range, 0
// for one of the system's choice. An address is a pointer to an IPv4 address; null means any.
#pragma once

#include "network/network_records.h"

constexpr u16 NI_PORT_SEARCH = 65535;

// Bits of the kind of NiISocket.
constexpr u8 NI_SOCKET_STREAM = 1;   // else datagram
constexpr u8 NI_SOCKET_LOCAL = 128;  // local-domain, else internet

// Gives the record a new socket in the record's blocking mode; an old one is closed. local 1: the
// record's second socket.
i32 NiISocket(NiHdlRec* rec, u8 kind, u8 local);
// Creates the socket when the record has none (its family and type tell which), then sets the
// layer's options. A socket that cannot be used is closed, and the record is then without one.
i32 NiIInitSocket(NiHandle hdl, SI_SOCK* sock);
// on 1: blocking. Without a socket the mode is kept for the next one.
i32 NiIBlockMode(NiHdlRec* rec, u8 on);

// Binds the record's socket; *port receives the port that it got.
i32 NiBind(NiHdlRec* rec, u16* port, const u32* address, u8 listening);
// One attempt: the step that NiBind repeats. named 1 (a port that someone asked for) lets the
// address be used again soon after its last use, and records NIESERV_USED.
i32 NiIBind(NiHdlRec* rec, u16* port, const u32* address, u8 named);

namespace network {

// Before a connection ends: lets the next search take its port while the system still remembers it.
void release_range_port(const NiHdlRec* rec);

}  // namespace network
