// stream_files.h
// Files in memory (zop/stream_files.h): a table of 1024-byte lines behind a table stream. Here
// stand the forms that are not exported; all answer a VEMIS_ code.
#pragma once

#include <memory>

#include "platform/types.h"
#include "zop/stream_files.h"

struct StreamFileCloser {
  void operator()(VEMIsHandle* stream) const { VEMIsCloseU(stream); }
};
using StreamFile = std::unique_ptr<VEMIsHandle, StreamFileCloser>;

// As the exported forms, except that a null stream is VEMIS_BAD_ARGUMENT.
i32 VEMIsCreate(VEMIsHandle** stream);
i32 VEMIsWrite(VEMIsHandle* stream, const void* bytes, u32 count);
i32 VEMIsRead(VEMIsHandle* stream, void* buffer, u32 count, u32* bytes_read);
i32 VEMIsSeek(VEMIsHandle* stream, i32 origin, i32 offset, u32* position);
i32 VEMIsTell(VEMIsHandle* stream, u32* position);

// The two halves of closing: the content, and then the handle alone.
void VEMIsClear(VEMIsHandle* stream);
void VEMIsFree(VEMIsHandle* stream);

// Makes a cleared stream an empty one again; one that is open stays as it is.
i32 VEMIsReopen(VEMIsHandle* stream);
bool VEMIsIsOpen(const VEMIsHandle* stream);
