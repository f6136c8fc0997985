// transport_drivers.h
// The table of transports, one for each type of connection, and all that a driver may call back.
// transport_driver.h says what a driver must supply.
#pragma once

#include <array>

#include "core/transport_driver.h"

// Replaces the driver of that type, before connections of it exist. Answers its buffer size.
u32 zopio_register_driver(u32 driver_id, const ZopDriver& driver);

// All operations are null where none is registered.
const ZopDriver& zop_driver(const ZopCntl& connection);

// What all connections of a type have in common. Each type has its row in transport_drivers.cpp.
const VEM_UC* zop_type_name(u32 type);        // three letters; "???" for an unknown type
bool zop_type_layout(u32 type);               // they use the layout variant
bool zop_type_wide_area(u32 type);            // they count as slow lines
bool zop_type_names_conversations(u32 type);  // the driver's info is the name of a conversation
bool zop_type_tells_own_name(u32 type);       // the partner hears this program's name
bool zop_type_is_channel(u32 type);           // an object of the program's carries the messages

// Gives a new connection the driver of its type and a buffer. 0, or 1 with the error recorded.
i32 zop_select_driver(ZOP_HANDLE handle);

// The driver's name of the conversation: always terminated, and all zeros when there is none.
using DriverInfo = std::array<char, kDriverInfoSize + 1>;
DriverInfo zop_driver_info(ZopCntl& connection);
using DriverText = std::array<VEM_UC, kDriverInfoSize + 1>;
DriverText zop_driver_text(const DriverInfo& info);

// ---- For drivers -----------------------------------------------------------------------------
// Those that answer an i32 answer 0, or 1 when they have done nothing.
inline ZOP_HANDLE zop_drv_own_handle(const ZopDriverBlock* block) { return block->own_handle; }

// Carries out a DriverEvent and ignores other numbers. 2: no memory for what it asks.
i32 ox_drvstate(ZopDriverBlock* block, i32 event);

// Makes the connection's buffer exactly that large, and empty.
i32 zop_drv_resize_buffer(ZopDriverBlock* block, u32 size);

// Adds bytes to the buffer, if all fit.
i32 zop_drv_buffer_put(ZopDriverBlock* block, const void* bytes, u32 length);
i32 zop_buffer_put(ZopCntl* connection, const void* bytes, u32 length);

// Hands out the next unread bytes of the buffer, if there are so many.
i32 zop_drv_buffer_take(ZopDriverBlock* block, const u8** bytes, u32 length);
i32 zop_buffer_take(ZopCntl* connection, const u8** bytes, u32 length);

// The partner's version, byte order, float format, character form and code page digits, as numbers.
i32 zop_drv_transport_head(ZopDriverBlock* block, u8 (&head)[8]);

// These answer 0 for a connection that has been freed.
i32 zop_drv_trace_on(ZopDriverBlock* block);
i32 zop_drv_wait_timeout(ZopDriverBlock* block);  // as given to ox_zopwaitreq
i32 zop_drv_test_flag(ZopDriverBlock* block);
