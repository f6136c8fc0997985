// system_lookups.h
// The system's lookups of hosts and services with NiCodes as answers. name_lookup_cache.h is what
// the rest of the room asks.
#pragma once

#include "host/host_lookup.h"
#include "network/network_records.h"

// The plain form answers a static entry that the next lookup overwrites; the one with a 2 fills the
// caller's entry and buffer, and answers NIETOO_SMALL (not recorded) when the buffer is too short.
// NIEHOST_UNKNOWN or NIESERV_UNKNOWN when nothing is found, NI_NO_ANSWER when that may be different
// in a moment, NIEINTERN when the system had no means to ask. Services are those of tcp; ports in
// network byte order.
i32 NiPGetHostByName(const VEM_UC* name, hostentU** entry);
i32 NiPGetHostByName2(const VEM_UC* name, hostentU* entry, void* buffer, i32 length);
i32 NiPGetHostByAddr(const u32* address, hostentU** entry);
i32 NiPGetHostByAddr2(const u32* address, hostentU* entry, void* buffer, i32 length);
i32 NiPGetServByName(const VEM_UC* name, serventU** entry);
i32 NiPGetServByName2(const VEM_UC* name, serventU* entry, void* buffer, i32 length);
i32 NiPGetServByPort(u16 port, serventU** entry);
i32 NiPGetServByPort2(u16 port, serventU* entry, void* buffer, i32 length);

i32 NiPMyHostName(VEM_UC* buffer, i32 length);  // length in units; NIEMYHOSTNAME
// The IPv4 addresses of the own host name, then those of the other interfaces. *count may exceed
// the capacity: ask again with more room.
i32 NiPGetHostAddrList(u32* addresses, u32 capacity, u32* count);
