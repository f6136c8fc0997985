// events_semaphores_rwlocks.h
// No program's call leads here yet.
// Three further ways for threads to wait for each other. Each object is set up with Init before its
// first use. In single-threaded mode nothing is locked, signalled or waited for.
//
// Time limits are in milliseconds: 0 does not wait, kThrForever has no limit. Answers are the codes
// of threads.h, THR_ERR_TIMEOUT when the time ran out.
#pragma once

#include <condition_variable>
#include <mutex>

#include "base/threads.h"

constexpr u32 kThrForever = 0xFFFFFFFF;

// An event lets one waiting thread go on for each signal; a signal that nobody waits for is kept.
struct ThrEvt {
  std::mutex mutex;
  std::condition_variable signal;
  bool signalled = false;
};

int ThrEvtInit(ThrEvt* event);
int ThrEvtSet(ThrEvt* event);
int ThrEvtReset(ThrEvt* event);
int ThrEvtWait(ThrEvt* event, u32 timeout);
int ThrEvtWaitKeep(ThrEvt* event, u32 timeout);  // leaves the event signalled for other waiters
int ThrEvtDelete(ThrEvt* event);

// A semaphore holds units, which threads take one at a time.
struct ThrSem {
  std::mutex mutex;
  std::condition_variable more;
  u32 count = 0;
};

int ThrSemInit(ThrSem* semaphore, u32 count);
int ThrSemPost(ThrSem* semaphore, u32 n);
int ThrSemWait(ThrSem* semaphore, u32 n);  // THR_ERR_NOT_SUPPORTED unless n is 1
int ThrSemDelete(ThrSem* semaphore);

// Many readers or one writer hold the lock. No reader enters while a writer waits.
struct ThrRwl {
  std::mutex mutex;
  std::condition_variable for_readers;
  std::condition_variable for_writers;
  i32 count = 0;  // readers, -1 for a writer
  u32 waiting_writers = 0;
};

int ThrRwlInit(ThrRwl* lock);
int ThrRwlReadLock(ThrRwl* lock, u32 timeout);
int ThrRwlWriteLock(ThrRwl* lock, u32 timeout);
int ThrRwlUnlock(ThrRwl* lock);
int ThrRwlDelete(ThrRwl* lock);
