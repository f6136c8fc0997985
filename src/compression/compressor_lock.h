// compressor_lock.h
// The lock that the library's own users of compression hold while they take a handle or give it
// back, and never while they compress. An application may put a lock of its own in its place.
#pragma once

#include "platform/types.h"

void zop_compress_lock();
void zop_compress_unlock();

// The lock needs no set-up and outlives the library's end, at which threads may still use it.
inline void zop_compress_lock_init() {}
inline void zop_compress_lock_free() {}

// Called with 1 to lock and 0 to unlock; null returns to the library's lock. To be set while
// nothing is compressed.
using ZopCompressLockFunction = void (*)(i32 lock);
void zop_compress_set_lock_function(ZopCompressLockFunction function);

// A handle that is taken and given back under the lock. When none is to be had, every call with it
// answers CS_INVALID_HANDLE.
class CompressionHandle {
 public:
  CompressionHandle();
  ~CompressionHandle();
  CompressionHandle(const CompressionHandle&) = delete;
  CompressionHandle& operator=(const CompressionHandle&) = delete;

  i32 get() const { return handle_; }

 private:
  i32 handle_;
};
