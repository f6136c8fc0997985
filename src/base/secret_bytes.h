// secret_bytes.h
// Memory that may hold secrets, and keeps none when it is freed.
#pragma once

#include <cstring>
#include <memory>
#include <new>

#include "platform/types.h"

// Overwrites a secret with zeros, also when nothing reads it again.
inline void wipe_bytes(void* bytes, std::size_t length) {
  // Through this pointer the compiler cannot see that nothing reads the zeros.
  static void* (*const volatile fill)(void*, int, std::size_t) = std::memset;
  if (bytes != nullptr) fill(bytes, 0, length);
}

struct WipeAndFree {
  std::size_t length = 0;
  void operator()(u8* bytes) const {
    wipe_bytes(bytes, length);
    delete[] bytes;
  }
};
using SecretBytes = std::unique_ptr<u8[], WipeAndFree>;

inline SecretBytes make_secret_bytes(std::size_t length) {  // null without memory
  return {new (std::nothrow) u8[length], {length}};
}
