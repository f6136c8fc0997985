// connection_lifecycle.h
// A connection from its open or accept to its free. Closing ends the transport and releases what
// the connection owns, but keeps its handle, so that the last error can still be asked; freeing
// closes and gives the handle back. Module and line are the caller's, for the trace.
#pragma once

#include "core/control_block.h"

// A client connection, or 0. The driver may write into the two records; options may be null. Names
// have fewer than 128 units. The block of a failed open or accept is freed when the thread asks for
// its last error, opens or accepts again, or ends.
ZOP_HANDLE ox_zopopen(const VEM_UC* destination, u32 destination_length, u32 group_key,
                      const VEM_UC* partner, u32 partner_length, u32 type, ZopOpenInfo* info,
                      ZopOpenOptions* options);

// A server connection, or 0. Argument and value go to the driver.
ZOP_HANDLE ox_zopaccept(u32 type, void* argument, u32 value);

// At the end of a function of the interface that has opened or accepted the connection: the program
// learns of it. Until then, another thread that closes all leaves it to the calling one.
ZOP_HANDLE zop_hand_out(ZOP_HANDLE handle);

// Frees the block of the calling thread's last failed open or accept, if it is still there.
void zop_free_failed_open();

// The transport of a connection that has ended while another thread, or a signal's handler of the
// own one, was still in it: closes it unless that is still so.
void zop_close_left_transport(ZopCntl& connection);

// Handle 0: the calling thread's client connections. An unusable handle is ignored.
void ox_zopclose(ZOP_HANDLE handle, const VEM_UC* module, u32 line);
i32 zop_close_nonzero(ZOP_HANDLE handle);  // 0

// Also closes the calling thread's trace files. Handle 0: as zop_free_all.
void ox_zopfree(ZOP_HANDLE handle, const VEM_UC* module, u32 line);

// Frees the connections of all threads, or with ZOP_OWNER_CHECK the own ones; before each, leave
// may tell its partner something. Those on which another thread is at work or waits are only marked
// as unwanted, but for servers that wait for their next caller. The same goes for one whose call
// this thread serves, unless leave is null: then it does not go on, as after a runtime error.
void zop_free_all(void (*leave)(ZOP_HANDLE), const VEM_UC* module, u32 line);
// Who begins to work on an unwanted one ends it, but for another thread's wait, and for a call that
// is served on it. Null when that has freed it.
ZopCntl* zop_close_unwanted(ZopCntl& connection);

// Sends what has been written, tells the driver, closes and frees; handle 0 closes and frees all.
// ZOPIO_ABORTED, or ZOPIO_ERROR_NOHANDLE.
IoCode ox_zopabort(ZOP_HANDLE handle, const VEM_UC* module, u32 line);
// The same without the queued output, and then all are closed and freed.
IoCode ox_zopabort_all(ZOP_HANDLE handle, const VEM_UC* module, u32 line);

enum CancelMode : u32 { kCancelHard = 0, kCancelSoft = 1, kCancelAndClose = 2 };

// Breaks off the running call, if there is one. ZOPIO_ERROR_DEALLOCATED when that has ended the
// connection and ZOPIO_ERROR_INTERNAL when the driver failed: in both cases it is freed.
// ZOPIO_REPLY_ARRIVED when the reply was quicker, and must be read first unless the connection ends
// anyway. ZOPIO_NOT_SUPPORTED, also for a server's calls back: its caller would lose more than
// that.
IoCode ox_zopcancel(ZOP_HANDLE handle, u32 mode);

// A request that only the driver understands; the output is zeroed first. The driver's answer, 0
// when it takes no requests, or ZOPIO_ERROR_NOHANDLE.
i32 ox_zopdrvctl(ZOP_HANDLE handle, u32 code, u32 value, u64 long_value, i32 output_length,
                 void* output);

// Whether the partner can forget what it keeps for this connection and still stay connected.
bool zop_partner_can_reset(const ZopCntl& connection);

// Makes it do so. ZOP_CLOSED when the connection was closed and freed instead: towards another
// program, and when part of a message has left already.
ZOP_RC ox_zopreset_send(ZOP_HANDLE handle, ZopCntl* connection, ZopDriverBlock* block);
ZOP_RC ox_zopreset_send_h(ZOP_HANDLE handle);
