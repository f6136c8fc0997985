// local_hosts.h
// No program's call leads here yet.
// Whether a host is this one, and lookups of hosts within a time limit.
#pragma once

#include "platform/platform.h"
#include "platform/types.h"

// The IPv4 addresses of this host in network byte order, at most `maximum`. 0, or -1 when they
// cannot be looked up.
i32 NTGetLocalAddrs(u32* addresses, i32 maximum, i32* count);

// Whether a host name or dotted address has an address of this host: 1 or 0.
i32 NTIsLocalHost(const VEM_UC* host);

// The answer of a lookup, to be released with NTHostentFree; null without memory.
platform::HostEntry* NTHostentCopy(const platform::HostEntry& host);
void NTHostentFree(platform::HostEntry* host);

// Looks up a host in a thread of its own, which is left to itself when the time is over. Null then,
// when there is no such host, and for a name of more than 255 bytes; else a copy for NTHostentFree.
platform::HostEntry* NTGetHostByNameTimeout(const VEM_UC* name, u32 milliseconds);

// The canonical name of a host up to its first '.', in a buffer of kShortHostName units. 1, or 0
// when it cannot be had in 4 seconds.
constexpr std::size_t kShortHostName = 64;
i32 NTGetShortHostName(VEM_UC* short_name, const VEM_UC* name);
