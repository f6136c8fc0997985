// registered_server_driver.h
// The transport of a server that registers at a gateway: one connection serves the conversations
// that are passed to it, one after the other. What is not declared here is done as in
// gateway_connection_driver.h, and so are the results.
#pragma once

#include "core/transport_driver.h"

extern const ZopDriver zop_cpix_reg_ops;

i32 zop_reg_open(ZopCntl*, ZopOpenInfo*, ZopDriverBlock*, ZopOpenOptions*);  // does nothing: 0

// Takes a ZopRegistration and registers it. There is no conversation yet.
i32 zop_reg_accept(ZopDriverBlock* block, void* registration, u32 unused = 0);

// Both wait for a conversation unless one goes on. Listening keeps to the connection's time-out, in
// seconds, but a new caller's first data is awaited without limit.
i32 zop_reg_read(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);
i32 zop_reg_listen(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);

// Below 0 without limit. A caller that has to be refused is passed over; after any other failure
// the registration is gone.
i32 zop_reg_wait_conversation(ZopDriverBlock* block, i32 seconds);

// After $ZOP_MAX_REG_IDLE seconds without a caller: stops waiting, so that the next wait tells the
// gateway again and a dead connection shows.
i32 zop_reg_idle_check(ZopDriverBlock* block);

// After a reply: ends the conversation if the caller allows it, which frees the server for the
// next. 0, or the return code of a failed deallocation.
i32 zop_reg_flush_write(ZopDriverBlock* block);

// As VEM_CMNOREGTP and VEM_CMCANCREGTP (register_program.h). 0, or 1 with the record filled.
i32 zop_cpix_check_register_server(const VEM_UC* program_id, const VEM_UC* gwhost,
                                   const VEM_UC* gwserv, u32* total, u32* init, u32* waiting,
                                   u32* running, ZOP_ERROR_INFO_EX* error);
i32 zop_cpix_cancel_register_server(const VEM_UC* program_id, const VEM_UC* gwhost,
                                    const VEM_UC* gwserv, u32* total, u32* canceled,
                                    ZOP_ERROR_INFO_EX* error);
