// posix_descriptors.h
// For the files of this folder that own descriptors.
#pragma once

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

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

// Owns a descriptor; -1 is none.
class Descriptor {
 public:
  explicit Descriptor(int number = -1) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() {
    if (number_ != -1) close_descriptor(number_);
  }
  int get() const { return number_; }
  int release() { return std::exchange(number_, -1); }

 private:
  int number_;
};

// Where a standard stream is closed, as in programs that a daemon starts, what is opened next gets
// its number, and all that is printed would go there. Takes a new descriptor, or -1, and answers
// one that stays clear of that.
inline int above_standard_streams(int descriptor) {
  if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
  const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int error = errno;
  close_descriptor(descriptor);
  errno = error;
  return moved;
}

}  // namespace platform
