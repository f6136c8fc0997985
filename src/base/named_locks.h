// named_locks.h
// No program's call leads here yet.
// The thread layer's lock functions: a shell over platform::Lock that adds return codes, a tag and
// a check for an unlock too many. They do nothing while the layer is single-threaded, so the
// library's own data is guarded by platform::Lock itself; the rule stands in platform/lock.h.
#pragma once

#include "base/threads.h"
#include "platform/lock.h"

// Plain data: a zeroed record is a lock that has not been used yet.
struct ThrCSRec {
  u32 magic;  // "ENOD" once initialised
  i32 depth;  // entries now held
  i64 owner;
  platform::Lock lock;
  VEM_UC* tag;
};

int ThrCSInit(ThrCSRec* record, const VEM_UC* tag);
int ThrCSLock(ThrCSRec* record) ACQUIRES(record->lock);
int ThrCSUnlock(ThrCSRec* record) RELEASES(record->lock);  // one unlock too many ends the process
int ThrCSDelete(ThrCSRec* record);

// The same for a record that its owner sets up and takes back, in single-threaded mode too.
int ThrICSInit(ThrCSRec* record, const VEM_UC* tag);
int ThrICSLock(ThrCSRec* record) ACQUIRES(record->lock);
int ThrICSUnlock(ThrCSRec* record) RELEASES(record->lock);
int ThrICSDelete(ThrCSRec* record);

using ThrMutex = platform::Lock;

int ThrMtxInit(ThrMutex* mutex, const VEM_UC* name);
int ThrMtxLock(ThrMutex* mutex) ACQUIRES(mutex);
int ThrMtxUnlock(ThrMutex* mutex) RELEASES(mutex);
int ThrMtxDelete(ThrMutex* mutex);
