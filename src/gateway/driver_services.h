// driver_services.h
// What the rest of the library asks of the conversation layer beside the transports. Results are 0,
// or 1 with the thread's message set, unless said otherwise.
#pragma once

#include "core/control_block.h"
#include "zop/errors.h"

// ---- This host and this program --------------------------------------------------------------
// "localhost" when the system cannot tell. Zeros fill the room; a name that is cut has none. 0.
i32 zop_cpix_own_host_name(VEM_UC* buffer, u32 room);
void zop_cpix_own_host_addr(u32* address);  // in network order; 127.0.0.1 when it is unknown

// The address of the server that load balancing has chosen, into room for 16 units. Its length.
i32 zop_cpix_addr_text(const ZopDriverBlock* block, VEM_UC* buffer);
inline constexpr auto& zop_cpix_peer_addr = zop_cpix_addr_text;

// Writes the container with the program's name; nothing when the layer has none.
IoCode zop_cpix_send_own_name(ZOP_HANDLE handle);

// For the calling thread's connects; -1 waits without limit.
i32 zop_cpix_set_connect_timeout(i32 milliseconds);

// For a call that closes the connection when its time is over: a handshake before it keeps to that
// time. -1 lifts the limit.
void zop_cpix_limit_handshake(ZOP_HANDLE handle, i32 milliseconds);

// ---- Protected connections -------------------------------------------------------------------
// *mode becomes 1 or 0. With 1 the connection is marked as protected.
i32 zop_cpix_qap_mode(ZOP_HANDLE handle, u32* mode);

// As VEM_CMQAPNAME, VEM_CMACLKEY and the two conversions (protected_conversation.h).
i32 zop_cpix_qap_partner_name(ZOP_HANDLE handle, VEM_UC* name, i32 size);
i32 zop_cpix_qap_partner_aclkey(ZOP_HANDLE handle, u8* key, i32 size, u32* key_length);
i32 zop_cpix_qap_name_to_aclkey(const VEM_UC* library, const VEM_UC* name, u8* key, i32 size,
                                u32* key_length, ZOP_ERROR_INFO_EX* error);
i32 zop_cpix_qap_aclkey_to_name(const VEM_UC* library, const u8* key, u32 key_length, VEM_UC* name,
                                i32 size, ZOP_ERROR_INFO_EX* error);
