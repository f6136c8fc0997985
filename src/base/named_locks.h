// named_locks.h
// Two kinds of mutual exclusion. The named lock is recursive, lives in zeroed static storage and
// needs no set-up; one guards each global table of the library. The plain mutex is set up by its
// owner. Both do nothing while the thread layer is single-threaded.
#pragma once

#include "base/threads.h"
#include "platform/platform.h"

// Plain data: a zeroed record is a lock that has not been used yet.
struct ThrCSRec {
  u32 magic;  // "ENOD" once initialised
  i32 depth;  // entries now held
  i64 owner;
  platform::Lock section;
  VEM_UC* tag;
};

int ThrCSInit(ThrCSRec* lock, const VEM_UC* tag);
int ThrCSLock(ThrCSRec* lock);
int ThrCSUnlock(ThrCSRec* lock);  // one unlock too many ends the process
int ThrCSDelete(ThrCSRec* lock);

// The same for a record that its owner sets up and takes back, in single-threaded mode too.
int ThrICSInit(ThrCSRec* lock, const VEM_UC* tag);
int ThrICSLock(ThrCSRec* lock);
int ThrICSUnlock(ThrCSRec* lock);
int ThrICSDelete(ThrCSRec* lock);

using ThrMutex = platform::Lock;

int ThrMtxInit(ThrMutex* mutex, const VEM_UC* name);
int ThrMtxLock(ThrMutex* mutex);
int ThrMtxUnlock(ThrMutex* mutex);
int ThrMtxDelete(ThrMutex* mutex);

// Holds a named lock as long as it lives. A runtime error may unwind the stack, so every lock that
// spans more than a few plain lines is held this way.
class [[nodiscard]] NamedLockGuard {
 public:
  explicit NamedLockGuard(ThrCSRec& lock) : lock_(lock) { ThrCSLock(&lock_); }
  ~NamedLockGuard() { ThrCSUnlock(&lock_); }
  NamedLockGuard(const NamedLockGuard&) = delete;
  NamedLockGuard& operator=(const NamedLockGuard&) = delete;

 private:
  ThrCSRec& lock_;
};
