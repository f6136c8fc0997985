// blob_values.h
// The buffer of a ZOP_BLOB, which lies in the C heap. ZopResizeBlobU is here too.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

constexpr u32 kBlobClass = 9;  // ZOP_BLOB::kind

// A runtime error for a record that is no blob of characters or bytes.
void check_blob(const ZOP_BLOB* blob);

// Keeps the content as far as it fits; size 0 frees the buffer. The first leaves all as it is when
// memory is short. For the second that is a runtime error, and it checks the record.
[[nodiscard]] bool resize_blob_buffer(ZOP_BLOB* blob, u32 size);
void resizeBlob(ZOP_BLOB* blob, u32 size);
