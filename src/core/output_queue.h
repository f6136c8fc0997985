// output_queue.h
// Output that is kept back in an internal table, to be sent later in one go. While a connection is
// spooled, its full buffers go there instead of to the driver.
#pragma once

#include "core/control_block.h"

enum QueueMode : u32 {
  kQueueSend = 0,   // writes what has been queued, and ends the spooling
  kQueueStart = 1,  // from now on
  kQueueDrop = 2,   // unless spooled: flushes the connection and forgets the queue
};

// Ignores a connection that is unknown or closed. A failure stays as the connection's error state.
void ox_zopqueue(ZOP_HANDLE handle, QueueMode mode);

// Both answer 0, or 1 with the error recorded.
i32 ox_zopspool(ZOP_HANDLE handle, const void* bytes, u32 length);
i32 ox_zopflush_queue(ZOP_HANDLE handle);

void zop_drop_output_queue(ZopCntl* connection);
