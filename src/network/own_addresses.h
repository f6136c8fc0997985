// own_addresses.h
// The own host's name and IPv4 addresses, read once when the layer starts: they tell quickly
// whether a partner runs on this host.
#pragma once

#include "network/network_records.h"

struct NILOCALHOST {
  // NIEMYHOSTNAME without a host name, NI_ALREADY when the list exists, NIEINTERN when it cannot be
  // built.
  static i32 init();
  static i32 exit();
  // NIETOO_SMALL, and the name cut short, when the buffer's length units do not hold it.
  static i32 getMyHostName(VEM_UC* buffer, u32 length);
  // Where the name leads, in network byte order; the loopback address when there is no list.
  static u32 getMyAddress();
  // Whether the address, in network byte order, is in the list. The loopback address always is.
  static bool localCheck(u32 address, bool quiet);
};
