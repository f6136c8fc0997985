// unc_paths.h
// No program's call leads here yet.
// Paths like u"\\\\host\\share\\file" that name a file of this host by one of its network shares.
#pragma once

#include "platform/types.h"

// Joins a path and a tail that begins with its own separator, which replaces one at the path's end.
void NTPathAppendTail(VEM_UC* path, const VEM_UC* tail);

// 1 when the path names a share of this host: its name, and the rest from the separator on, in
// buffers of the path's size. Else 0.
i32 NTSplitLocalUnc(const VEM_UC* path, VEM_UC* share, VEM_UC* rest);

// The folder behind a share, as the registry has it. 0, or -1 when it is unknown or longer than the
// capacity.
i32 NTShareGetPathReg(const VEM_UC* share, VEM_UC* path, u32 capacity);

// Replaces such a path by the local one when that is known and shorter.
void NTUncToLocalPath(VEM_UC* path);
