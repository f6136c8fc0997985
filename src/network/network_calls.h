// network_calls.h
// The calls of the layer for the rest of the library. Most stand with the subject they belong to;
// this header brings them all and adds the codes' names and texts, waiting on one handle, and names
// of hosts and services. Ports are in host order here.
#pragma once

#include "network/close_and_shutdown.h"
#include "network/connect_and_accept.h"
#include "network/control_messages.h"
#include "network/message_framing.h"
#include "network/network_handles.h"
#include "network/own_address_check.h"

// ---- Codes -----------------------------------------------------------------------------------
const VEM_UC* NiErrName(i32 code);  // "*** ERROR ***" for a code without a name
const VEM_UC* NiTxt(i32 code);      // may hold %s for the arguments of the error information
void NiErrSet(i32 code);            // records the code unless the thread's record says it already

// ---- Waiting ---------------------------------------------------------------------------------
// 0 when there is something to read (a connection to accept), or room to write; else NIETIMEOUT.
i32 NiPeek(NiHandle hdl, i32 timeout);
i32 NiWriteOK(NiHandle hdl, i32 timeout);
i32 NiRawPeek(NiHandle hdl, i32 timeout);  // the same past the buffered layer
i32 NiRawWriteOK(NiHandle hdl, i32 timeout);
void NiWait(i32 milliseconds);

// The handle's socket, after a pending connect has finished. It stays the handle's.
i32 NiGetRawSocket(NiHandle hdl, i32* socket);

// Bytes that have been written to the handle's socket and that the partner has yet to take; 0 also
// where that can't be told.
i64 NiUnsent(NiHandle hdl);

// ---- Hosts and services ----------------------------------------------------------------------
i32 NiMyHostName(VEM_UC* buffer, i32 length);
i32 NiMyHostAddr(u32* address);                      // where that name led when the layer started
i32 NiHostToAddr(const VEM_UC* host, u32* address);  // null: 127.0.0.1
const VEM_UC* NiAddrToHost(const u32* address);      // the dotted address when it has no name
i32 NiAddrToHostBuf(const u32* address, VEM_UC* buffer, i32 length);
i32 NiAddrToFqHostBuf(const u32* address, VEM_UC* buffer, i32 length);
i32 NiServToNo(const VEM_UC* service, u16* port);
const VEM_UC* NiNoToServ(u16 port);  // the number when it has no name
i32 NiNoToServBuf(u16 port, VEM_UC* buffer, i32 length);
bool NiAddrIsLocal(const u32* address);

// The lookups behind them: they start the layer when needed; ports are in network order.
i32 NiIHostToAddr(const VEM_UC* host, u32* address);
i32 NiIAddrToHostName(const u32* address, VEM_UC* buffer, i32 length, u8 fully_qualified);
i32 NiIServToNo(const VEM_UC* service, u16* port);
i32 NiINoToServName(u16 port, VEM_UC* buffer, i32 length);

// The cache of these lookups: its creation (kind, index size and six times in seconds) and its
// content as text; *complete is 0 when the buffer was too small for all of it.
i32 NiHSBufInit(const u8* option, u32 index_size, u32 host_life, u32 host_address_retry,
                u32 host_name_retry, u32 service_life, u32 service_number_retry,
                u32 service_name_retry);
i32 NiHsBufDump(VEM_UC* buffer, i32 length, u8* complete);

// ---- Datagrams -------------------------------------------------------------------------------
// Each thread has one handle to receive with and one to send with.
i32 NiDgBind(const VEM_UC* service, u16* port);        // service may be null: *port says which
i32 NiDgReceive(u8** data, i32* length, i32 timeout);  // good until the thread's next call
i32 NiDgSend(const void* data, i32 length, const VEM_UC* host, const VEM_UC* service, u16 port);
i32 NiDg2Send(const void* data, i32 length, const u32* address, const VEM_UC* service, u16 port);

// ---- Small things ----------------------------------------------------------------------------
void NiGetRelease(VEM_UC* buffer, i32 length);  // "640"
void NiTrcByteOrder();
// Fills in an IPv4 address and clears the second one; both may be null.
void NiIMakeSockAddr(platform::SocketAddress* first, platform::SocketAddress* second, u32 address,
                     u16 port);
