// host_lookup.h
// Hosts and services by name, address and port, in 16-bit text. The plain forms answer in static
// records that the next call overwrites; the _r forms use the caller's record and buffer and may be
// called from any thread.
#pragma once

#include "platform/types.h"

// Longest names with their terminator: units of a result, bytes of UTF-8 of a name asked for.
constexpr int MAX_HOSTNAME_LN = 256;
constexpr int MAX_SERVNAME_LN = 32;
constexpr int MAX_SERVPROTONAME_LN = 8;
// Entries of a list, the null at its end included.
constexpr int MAX_ALIASES = 64;
constexpr int MAX_ADDRESSES = 64;
constexpr int MAX_IPADDR_LN = 16;

struct hostentU {
  VEM_UC* h_name;
  VEM_UC* h_aliases[MAX_ALIASES];
  i32 h_addrtype;  // 2 for IPv4, 23 for IPv6
  i32 h_length;    // of one address in bytes
  u8* h_addr_list[MAX_ADDRESSES];
};

struct serventU {
  VEM_UC* s_name;
  VEM_UC* s_aliases[MAX_ALIASES];
  // Network byte order in the low 16 bits. Callers rely on: the others repeat its sign.
  i32 s_port;
  VEM_UC* s_proto;
};

// No program's call leads here yet.
// Null when nothing was found: lookup_error() tells why. No host name asks for the own host, no
// protocol for any.
hostentU* gethostbynameU(const VEM_UC* name);
hostentU* gethostbyaddrU(const void* address, i32 length, i32 family);
serventU* getservbynameU(const VEM_UC* name, const VEM_UC* protocol);
serventU* getservbyportU(i32 port, const VEM_UC* protocol);

// The number (WSAHOST_NOT_FOUND, WSAENOBUFS without memory ...) of the calling thread's last failed
// lookup in a plain form.
i32 lookup_error();

// Null on failure with the reason in *error: ERANGE when the buffer is too small, RT_ENAMETOOLONG
// or RT_EILSEQ for a name that cannot be converted, else the lookup's number.
hostentU* gethostbyname_rU(const VEM_UC* name, hostentU* result, void* buffer, int length,
                           u32* error);
hostentU* gethostbyaddr_rU(const void* address, i32 address_length, i32 family, hostentU* result,
                           void* buffer, int length, u32* error);
serventU* getservbyname_rU(const VEM_UC* name, const VEM_UC* protocol, serventU* result,
                           void* buffer, int length, u32* error);
serventU* getservbyport_rU(i32 port, const VEM_UC* protocol, serventU* result, void* buffer,
                           int length, u32* error);
