// directory_streams.h
// No program's call leads here yet.
// The names in a directory, one after the other. Failures are told by errno.
#pragma once

#include <cstddef>

#include "platform/types.h"

struct DirectoryEntry {
  u16 name_length;
  VEM_UC name[260];
};
struct DirectoryStream;

// A new stream for NTCloseDir, or null: EFAULT without a path, ENOTDIR when there is no such
// directory, EMFILE, ENOMEM ...
DirectoryStream* NTOpenDir(const VEM_UC* path);

// The next entry, "." and ".." among them; valid until the next call with the stream. Null with
// errno 0 at the end, and with ENOMEM when the call has to be repeated.
const DirectoryEntry* NTReadDir(DirectoryStream* stream);

i32 NTCloseDir(DirectoryStream* stream);  // 0, or -1 without a stream
