// disk_utilities.h
// No program's call leads here yet.
// Questions about disks and directories.
#pragma once

#include "platform/types.h"

// The free space of the volume that holds a path, in units of 1024 bytes. 1, or 0 when it cannot be
// had. Of a path with backslashes its root counts: a drive, or the server and share.
i32 NTDiskFreeKB(const VEM_UC* path, u32* kilobytes);

// 0 when the path is a directory, which is then copied; 1 when it is a file, 2 when there is no
// such thing or it cannot be examined. Callers rely on: the copy has '\' for every '/'.
i32 NTCheckDirectory(const VEM_UC* path, VEM_UC* copy);

// A file name of at most 13 units that the current directory does not hold yet. Without a buffer it
// stands in one of the calling thread.
VEM_UC* NTTempName(VEM_UC* buffer);
