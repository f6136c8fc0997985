// Taking and leaving a lock that nobody else wants: the road of every call into the library.

#include <atomic>
#include <mutex>
#include <thread>

#include "base/named_locks.h"
#include "compare.h"

namespace {

ThrCSRec named_lock;
std::recursive_mutex recursive_mutex;

void compare_locks(const char* what) {
  bench::compare(
      what,
      [] {
        ThrCSLock(&named_lock);
        ThrCSUnlock(&named_lock);
      },
      "std::recursive_mutex",
      [] {
        recursive_mutex.lock();
        recursive_mutex.unlock();
      });
}

}  // namespace

int main() {
  ThrInitMT();
  compare_locks("free named lock, process of one thread");
  // Locks are cheaper before a process has its second thread.
  std::atomic<bool> stop = false;
  std::thread second([&stop] { stop.wait(false); });
  compare_locks("free named lock, process of several threads");
  stop = true;
  stop.notify_all();
  second.join();
}
