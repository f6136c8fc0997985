#include "compression/compressor_lock.h"

#include <atomic>

#include "compression/compression_handles.h"
#include "platform/lock.h"

namespace {

constinit platform::Lock compressor_lock = {};
constinit std::atomic<ZopCompressLockFunction> lock_function;

}  // namespace

// Either the library's lock or the application's is taken, which the compiler cannot tell.
void zop_compress_lock() UNCHECKED_LOCKING {
  if (const ZopCompressLockFunction function = lock_function) return function(1);
  platform::lock_enter(&compressor_lock);
}

void zop_compress_unlock() UNCHECKED_LOCKING {
  if (const ZopCompressLockFunction function = lock_function) return function(0);
  platform::lock_leave(&compressor_lock);
}

void zop_compress_set_lock_function(ZopCompressLockFunction function) { lock_function = function; }

CompressionHandle::CompressionHandle() {
  zop_compress_lock();
  CsRGetHandle(&handle_);
  zop_compress_unlock();
}

CompressionHandle::~CompressionHandle() {
  zop_compress_lock();
  CsRFreeHandle(handle_);
  zop_compress_unlock();
}
