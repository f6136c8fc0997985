// gateway_connection_driver.h
// The transport of clients, and of servers that a gateway has started: one connection is one
// conversation. core/transport_driver.h says what the operations are for; they answer 0, 1 after a
// failure, and -1 where it is said. Any failure of the layer ends the conversation at once.
#pragma once

#include "core/transport_driver.h"
#include "gateway/driver_services.h"

extern const ZopDriver zop_cpix_ops;

constexpr u32 zop_cpix_buffer_size() { return 16000; }

// Takes the program's arguments (VEM_UC**), which name the conversation.
i32 zop_cpix_accept(ZopDriverBlock* block, void* argv, u32 unused = 0);

// The layer holds the first piece back, so that it can leave with the next receive. Flushing
// therefore sends nothing.
i32 zop_cpix_write(ZopDriverBlock* block, const u8* bytes, u32 length, u32 last);
i32 zop_cpix_flush_write(ZopDriverBlock* block);

// Callers rely on: listening only polls, whatever time it is given. -1: nothing has arrived.
i32 zop_cpix_read(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);
i32 zop_cpix_listen(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);
i32 zop_cpix_receive(ZopDriverBlock* block, u8* buffer, u32 room, u32* received, bool poll);
// The same within so many milliseconds; below 0 without limit.
i32 zop_cpix_receive_within(ZopDriverBlock* block, u8* buffer, u32 room, u32* received,
                            i32 timeout);
void zop_cpix_wait(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);  // does not

// Drops what the partner still sends, until it passes the right to send.
i32 zop_cpix_flush_read(ZopDriverBlock* block);

// The partner has ended the conversation. 0: with the end of a message, which is to be delivered.
// 1: with nothing, amid a message, or with a text that becomes the thread's message.
i32 zop_cpix_deallocated(ZopDriverBlock* block, u32 data_received, const u8* data, u32 length);

// Gives up the receive of the last listen. -1: the conversation has ended.
i32 zop_cpix_cancel(ZopDriverBlock* block, u32 soft);

// Ends the conversation, and a registration too.
void zop_cpix_close(ZopDriverBlock* block);
inline constexpr auto& zop_cpix_abort = zop_cpix_close;

void zop_cpix_error_info(ZopDriverBlock* block, ZOP_ERROR_INFO* info);
void zop_cpix_info(ZopDriverBlock* block, char* text);  // the conversation's id: 9 bytes
u32 zop_cpix_option(ZopDriverBlock* block, u32 option, u32 value);
