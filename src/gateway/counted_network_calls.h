// counted_network_calls.h
// The network calls of the connects to a gateway. Arguments and results are the network layer's;
// they are counted while a host of the library has installed an active record.
#pragma once

#include <atomic>

#include "network/network_records.h"

struct GwStatistics {
  struct Count {
    u32 millions;
    u32 units;
  };
  struct Traffic {
    Count operations;
    Count timeouts;
    Count bytes;
    u32 seconds;
    u32 microseconds;
    u32 shortest;  // microseconds; 0: none yet
    u32 longest;
  };
  u8 active;
  u32 host_to_address_failures;
  u32 address_to_host_failures;
  u32 service_to_number_failures;
  u32 number_to_service_failures;
  Traffic reads;
  Traffic writes;
  u32 ni_errors;
};
extern constinit std::atomic<GwStatistics*> gw_statistics;  // the library installs none

i32 GwWrite(NiHandle hdl, const void* buffer, i32 length, i32 timeout, i32* written);
i32 GwRead(NiHandle hdl, void* buffer, i32 size, i32 timeout, i32* read);
i32 GwDgReceive(u8** data, u32* length, i32 timeout);
i32 GwHostToAddr(const VEM_UC* host, u32* address);
const VEM_UC* GwAddrToHost(const u32* address);
i32 GwServToNo(const VEM_UC* service, u16* port);
const VEM_UC* GwNoToServ(u16 port);

// Never counted.
i32 GwNiConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl);
i32 GwNiBufConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl);
i32 GwNiAccept(NiHandle hdl, i32 timeout, NiHandle* accepted, u32* partner_address);

// No program's call leads here yet.
void GwSetNoNameLookup(u32 on);                // GwAddrToHost answers the dotted address
void GwNiSetResolveTimeout(u32 milliseconds);  // lookups that take longer are traced
void GwNiSetResolveTimeoutFunc();              // lookups are timed by the statistics clock
