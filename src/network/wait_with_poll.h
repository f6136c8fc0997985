// wait_with_poll.h
// No program's call leads here yet.
// Waiting for many handles over poll entries in place of socket sets. The socket interface has no
// poll here (SiPoll), so that every wait fails with NIEINTERN: use NiISelectImpl.
#pragma once

#include "network/network_records.h"
#include "network/socket_interface.h"

// As NiISelectImpl.
i32 NiUXSelectImpl(NI_MASK_T* read, NI_MASK_T* write, i32 timeout);
i32 NiIPoll(SI_POLL_FD* entries, u32 count, u32* ready, i32 timeout);

// NI_TO_OS makes entries for the handles of the masks (either may be null), two for a handle that
// is to be read and has a second socket: there must be room for all. index has one number for each
// handle of the layer, 0 before the call: that of its first entry, counted from 1. OS_TO_NI leaves
// in the masks what the entries report as ready. *count is the number of entries.
constexpr i32 NI_TO_OS = 0;
constexpr i32 OS_TO_NI = 1;
i32 NiTransToPoll(NI_MASK_T* read, NI_MASK_T* write, SI_POLL_FD* entries, i32* index, u32* count,
                  i32 mode);

// Entries as trace lines.
void NiDumpPollSet(const SI_POLL_FD* entries, u32 count);
void NiTracePollSet(const SI_POLL_FD* entries, const i32* index, u32 count);
