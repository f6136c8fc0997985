// connection_queries.h
// No program's call leads here yet, except to zop_output_state.
// Searches and descriptions of connections, for hosts of the library and for diagnosis. Those that
// walk the table read other threads' connections: call them while none is being opened or freed.
#pragma once

#include "core/control_block.h"

// The first open connection of that type whose driver names it so; it becomes the thread's current
// one. 0: none.
ZOP_HANDLE zop_find_by_driver_info(ConnectionType type, const ConversationId& id);

// The first open client connection to that destination; 0 when there is none, or when it is broken
// and has been freed. Clears the thread's last error.
ZOP_HANDLE zop_find_open_handle(const VEM_UC* destination, u32 length, u32 group_key);

// Counts open client connections and frees the broken ones. A null filter lets all pass.
u32 zop_count_open_handles(const VEM_UC* partner, u32 length, const u32* group_key);

// ZOP_INVALID_HANDLE for an unknown handle.
ZOP_RC zop_set_layout_flag(ZOP_HANDLE handle);
ZOP_RC zop_get_layout_flag(ZOP_HANDLE handle, bool* variant);

// Whether a message is being written, and whether more than one buffer has been.
IoCode zop_output_state(ZOP_HANDLE handle, bool* writing, bool* sent);

// A line about the handle behind the given one, good until the thread's next call; null at the end
// of the table.
const VEM_UC* zop_dump_handle(ZOP_HANDLE handle);
inline constexpr VEM_UC kHandleDumpHeader[] =
    u"NO DESTINATION      TYP  C BSIZE TRANSHEAD        COMPR HOST            HANDSHAKE         "
    u"STATE DRIVERINFO ";

// "type/name of the conversation" into text, and the name as the driver gives it into area, which
// has kDriverInfoSize bytes.
void ox_zopinfo(ZOP_HANDLE handle, VEM_UC (&text)[65], char* area);

// Dumps what the connection's buffer holds into the thread's trace, up to an end marker. Only from
// kBufferDumpLevel on, which the library itself never sets.
void zop_dump_last_buffer(ZOP_HANDLE handle);
constexpr i32 kBufferDumpLevel = 1;
inline constinit SharedValue<i32> zop_debug_level;
