// posix_descriptors.h
// For the files of this folder that own descriptors.
#pragma once

#include <pthread.h>
#include <unistd.h>

namespace platform {

// As close(), which is a place where a killed thread begins to unwind its stack (thread_cancel). In
// a destructor that would end the process.
inline int close_descriptor(int descriptor) {
  int state;
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &state);
  const int result = close(descriptor);
  pthread_setcancelstate(state, nullptr);
  return result;
}

}  // namespace platform
