// cpic_settings.h
// Small services around conversations: routes, protocol letters, names, time-outs and switches.
// Results are return codes unless said otherwise; rc may be null.
#pragma once

#include "gateway/cpic_codes.h"

// Splits a route to an application server, "/H/router/H/host/S/vemdp07", into that host (lu), its
// service (tp) and the route and service of its gateway. A route without a service takes it from
// `tp`, and tp_out stays. False, with nothing written, when a part is missing or too long. The
// results have room for kMaxLuName, kMaxTpName, kMaxLuName and kMaxGatewayService units and a
// terminator (cpic_setup.h), and may be the arguments' own buffers.
bool STIAnalyzeRoute(const VEM_UC* route, const VEM_UC* tp, VEM_UC* lu_out, VEM_UC* tp_out,
                     VEM_UC* gwhost_out, VEM_UC* gwserv_out);

// Whether it is one of the letters C, E, F, I and R; another is recorded as an error.
bool STICheckProtocol(VEM_UC letter);
// The appc::Protocol of a letter, or with to_internal 0 the letter of one. Else 0, and 19 in *rc.
u8 STIConvProtocol(VEM_UC value, u32* rc, u8 to_internal);

// ---- The program -----------------------------------------------------------------------------
u32 STSLTP(const VEM_UC* name, const i32* length, u32* rc);  // sets its own name
// *length: the units of the buffer; becomes the length of the name, which is cut to fit.
u32 VEM_CMGETOWNNAME(VEM_UC* buffer, i32* length, u32* rc);

// Of a program that a gateway has started, from its arguments.
u32 VEM_CMGWHOST(const VEM_UC** gwhost, u32* rc);
u32 VEM_CMGWSERV(const VEM_UC** gwserv, u32* rc);
i32 STIGetArgIdx();  // the number behind "IDX=", or 65535

u32 VEM_CMUSEUDS(i32 on);  // local-domain sockets; counts only before the layer's set-up
u32 VEM_CMUSESIDEINFO(i32 on, u32* rc);

// ---- Time-outs -------------------------------------------------------------------------------
// In ms; all bits set (VEM_CMBLOCK) waits without limit, other negative values are refused with 20.
u32 VEM_CMTIMEOUT(u32 timeout, u32* rc);                              // of the thread's receives
u32 VEM_CMCONNECTTIMEOUT(u32 timeout, u32* rc);                       // of the thread's connects
u32 VEM_CMTIMEOUT2(const u8* conversation_id, i32 timeout, u32* rc);  // in place of the first

// ---- Conversations and gateways --------------------------------------------------------------
// The socket, and the network's handle, on which a conversation's answers arrive.
u32 VEM_CMHANDLE(const u8* conversation_id, i32* socket, u32* rc);
u32 VEM_CMNIHANDLE(const u8* conversation_id, i32* hdl, u32* rc);

// Accepts the receive types 0 and 1; the layer has no use for either.
u32 STSRT(const u8* conversation_id, const u32* receive_type, u32* rc);

// Two numbers that a gateway tells about itself.
u32 VEM_STINFO(const VEM_UC* gwhost, const VEM_UC* gwserv, u32 gwinfo[2], u32* rc);
