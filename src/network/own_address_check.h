// own_address_check.h
// No program's call leads here yet.
// The test whether a name of this host leads back to it, for programs that tell partners their
// name.
#pragma once

#include "network/network_records.h"

// Whether a listening socket can be bound to the address of the host name (null: the own one) and,
// with connect 1, a connection to it arrives; NIEMYHOST_VERIFY if not. *address receives the
// address; it may be null.
i32 NiIMyAdrVerify(const VEM_UC* host, u32* address, u8 connect);

i32 NiMyAdrVerify(const VEM_UC* host, u32* address);  // with a connection
i32 NiMyAdrCheck(const VEM_UC* host, u32* address);   // without
