// other_gateway_connects.h
// No program's call leads here yet, except to GwIOldConnect.
// The rarer ways to talk to a gateway. Results, time-outs and handles as in connect_to_gateway.h.
#pragma once

#include "gateway/cpic_codes.h"

// For old gateways: a datagram names two ports of this side, and the gateway connects to both.
// The two addresses and the conversation id may be null.
i32 GwIOldConnect(const VEM_UC* host, const u32* address, const VEM_UC* service,
                  const VEM_UC* own_host, const u32* own_address, const VEM_UC* program,
                  const u8* conversation_id, i32* read_hdl, i32* write_hdl, i32 timeout);

// As the dispatcher of this host's system, on a buffered handle. Answers a code of the network.
i32 GwDpNiConnect(i32* hdl);

// As a work process, which names itself by two numbers.
i32 GwConnectVemWp(u16 short_number, const VEM_UC* host, const VEM_UC* service, i32* hdl,
                   u32 long_number, u32* gateway_process);

// Whether a gateway takes connections.
i32 GwCheck2(const VEM_UC* host, const VEM_UC* service, i32 timeout);
inline i32 GwCheck(const VEM_UC* host, const VEM_UC* service) {
  return GwCheck2(host, service, 10000);
}

// Four bytes that a gateway tells about itself, in the order in which they came.
i32 GwInfo(const VEM_UC* host, const VEM_UC* service, u32* information);
