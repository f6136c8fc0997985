// buffered_select.h
// No program's call leads here yet, except to NiBufCheck.
// Waiting for buffered handles. A socket alone does not say whether one is ready: the layer may
// hold a message already, or the socket may bring half of one, or one that is the layer's own.
#pragma once

#include "network/buffered_handles.h"
#include "network/socket_interface.h"

// Waits for sockets; those of buffered handles are reported only when there is something for the
// caller. Both sets receive what is ready, *ready how many entries that is. The originals are equal
// copies of the sets.
i32 NiBufSelect(u32* ready, SI_FD_SET* read_set, SI_FD_SET* write_set,
                const SI_FD_SET* read_original, const SI_FD_SET* write_original, i32 timeout);
// The same over poll entries (wait_with_poll.h), which nothing can wait for here: NIEINTERN.
i32 NiBufPoll(SI_POLL_FD* entries, const i32* index, u32 count, u32* ready, i32 timeout);

// Direction 1: is there something to read (*count: its bytes)? Direction 2: can a message be
// written? NIETIMEOUT: not within the time-out. count may be null.
i32 NiBufCheck(NiBufExt* ext, i32 timeout, u32* count, i32 direction);

// For a caller with a wait of its own. *interest: 1 wait for reading, 2 for writing, or both.
// Answers *ready_kind when it is ready without waiting (1, or 3 after a failure), else the state.
u32 NiBufWaitMask(NiBufExt* ext, u32* ready_kind, u32* interest, u8* ready);
// Masks of 1 reading and 2 writing: moves data for what is wanted, then says what of the report
// mask is ready and what to wait for.
void NiBufPollMask(NiBufExt* ext, u32 wanted, u32 report, u32* wait, u32* ready);
