// connect_to_gateway.h
// The first exchange on a connection to a gateway: what the connection is for, and who asks.
//
// Results are 0, a CpicError, or the code with which the gateway has refused. Time-outs are in ms,
// -1 waits without limit. The gateway is named by `host`, which may be a route, or without one by
// `address`. Whatever the result, a handle that is not -1 is open and the caller's to close.
#pragma once

#include "gateway/cpic_codes.h"

enum GwRequestType : u8 {
  GW_CHECK_GATEWAY = 1,
  GW_NORMAL_CLIENT = 3,
  GW_REMOTE_GATEWAY = 4,
  GW_SEND_INFO = 8,
  GW_REGISTER_TP = 11,
  GW_CONNECT_DISP = 13,
  GW_GET_NO_REGISTER_TP = 14,
  GW_VEM_WP_CLIENT = 15,
  GW_CANCEL_REGISTER_TP = 16,
};

// What each side can do.
enum GwAcceptInfo : u8 {
  GW_ACCEPT_EINFO = 0x01,
  GW_ACCEPT_PING = 0x02,
  GW_ACCEPT_QAP = 0x04,  // the conversation is a protected one
  GW_ACCEPT_CONN_EINFO = 0x08,
  GW_ACCEPT_CODE_PAGE = 0x10,
  GW_ACCEPT_NIPING = 0x20,
};

// Connects within the time-out. `program` is the own name or the one to register or ask about. The
// conversation id and the index (else 65535) are those that a started program was given. Null may
// be the own address (it is looked up), the id, the code page ("1100") and all results but the
// handles. These differ only after the old connect, which `compatibility` allows when no answer
// comes.
i32 GwIConnect(u8 type, const VEM_UC* host, const u32* address, const VEM_UC* service,
               const VEM_UC* own_host, const u32* own_address, const VEM_UC* program,
               const u8* conversation_id, i32* hdl, i32* hdl2, u8* header_version,
               u32* ping_pong_us, u8* accept_info, i32 timeout, u8 compatibility, u8* qap_accepted,
               u16 gateway_index, const VEM_UC* code_page, VEM_UC* gateway_code_page);

// Starts a connect on a buffered handle and sends the request, which stays good until the thread's
// next call. The caller sends what is not yet written after GW_CONNECT_TIMEOUT (a connect time-out
// of 0) and GW_TIMEOUT, and reads the answer.
i32 GwIAsyncConnSend(u8 type, const VEM_UC* host, const u32* address, const VEM_UC* service,
                     const VEM_UC* own_host, const u32* own_address, const VEM_UC* program,
                     i32* hdl, i32* hdl2, const u8** request, i32* request_length, i32* written,
                     i32 connect_timeout, i32 write_timeout, const VEM_UC* code_page);

// The request, of 64 bytes.
i32 GwIGenConnBuffer(u8* buffer, i32 size, i32* length, u8 type, const VEM_UC* own_host,
                     const u32* own_address, const VEM_UC* program, const u8* conversation_id,
                     u16 gateway_index, const VEM_UC* code_page);

// The answer. An error record that comes with a refusal becomes the thread's. All results but
// *echo (the gateway wants its answer back) may be null; the code page is 4 units, zeros for none.
i32 GwIConnCheckAnsw(const u8* answer, i32 length, u8* header_version, u8* accept_info, u8* echo,
                     u8* qap_accepted, VEM_UC* code_page);
inline constexpr auto& GwConnCheckAnsw = GwIConnCheckAnsw;

const VEM_UC* GwRouteHost(const VEM_UC* route);  // what follows its last "H/", or null
i32 GwRouteHostCount(const VEM_UC* route);       // of its "/H/"
