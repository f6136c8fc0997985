// threads.h
// Thread ids, thread-local keys with destructors, shared counters and thread-safe forms of calls
// of the C runtime. Every int answer is one of the codes below.
//
// The layer starts in single-threaded mode, in which all its locks are skipped. The library's load
// switches it to multithreaded mode before anything else runs.
#pragma once

#include <atomic>
#include <ctime>

#include "platform/types.h"

enum ThrCode : i32 {
  THR_ERR_OK = 0,
  THR_ERR_STILL_ALIVE = 1,
  THR_ERR_INVALID_PARAM = 2,
  THR_ERR_EXISTS = 3,
  THR_ERR_INTERNAL = 4,
  THR_ERR_INVALID_ID = 5,
  THR_ERR_INVALID_KEY = 6,
  THR_ERR_NO_MEMORY = 7,
  THR_ERR_NOT_INIT = 8,
  THR_ERR_NOT_LOCKED = 9,
  THR_ERR_NOT_OWNER = 10,
  THR_ERR_NOT_SUPPORTED = 11,
  THR_ERR_OS = 12,
  THR_ERR_DEADLOCK = 13,
  THR_ERR_NO_RESOURCES = 14,
  THR_ERR_TIMEOUT = 15,
};

using ThrId = i64;  // counts up from 1 and is never used again; its low 32 bits name a thread
constexpr ThrId kNoThread = -1;

// A module's thread-local slot: a static variable that starts as kNoKey.
using ThrKey = u32;
constexpr ThrKey kNoKey = 0xFFFFFFFF;
using ThrKeyDestructor = void (*)(void* value);

// Start and stop.
int ThrInit();         // 0, also when already initialised
void ThrInitMT();      // ThrInit, then multithreaded mode
void ThrSetDllMode();  // the library's unload calls ThrExit, not the end of the process
void ThrExit();        // forgets all threads and goes back to single-threaded mode
const VEM_UC* ThrErrText(int code);

namespace threads {
enum class Mode : u32 { kStopped, kSingleThreaded, kMultithreaded };
extern std::atomic<Mode> mode;
}  // namespace threads
inline u32 ThrIsMT() {
  return threads::mode.load(std::memory_order_relaxed) == threads::Mode::kMultithreaded;
}

// Thread ids. A thread is registered when it first asks for its id.
ThrId ThrGetCurrentId();
int ThrIdEqual(ThrId a, ThrId b);
void ThrIdToStr(VEM_UC* buffer, ThrId id);  // the operating system's thread number, or "0"
int ThrUnregisterSelf();                    // the next question for the id gives a new one
ThrId ThrGetIdByOsId(u32 os_number);
u32 ThrGetOsId(ThrId id);
bool other_threads_known();  // whether any but the calling thread is registered

// Thread-local values. ThrKeyGet creates the key once and keeps the destructor given first
// (THR_ERR_EXISTS afterwards). A get or set of a key that does not exist yet creates it without a
// destructor. Destructors run newest key first; the value can still be read meanwhile.
int ThrKeyGet(ThrKey* key, ThrKeyDestructor destructor);
int ThrKeyVarSet(ThrKey* key, void* value);
void* ThrKeyVarGet(ThrKey* key);
int ThrKeyDel(ThrKey* key);
void ThrKeyCallDestructors();  // all of them, with null where the thread has no value
void release_thread_values();  // only those with a value: what a thread's end leaves to do
[[noreturn]] void ThrExitThread(int exit_code);  // unwinds the stack: no frame on it is noexcept

// Counters that several threads change; each answers the new value.
u32 ThrGlobSet(u32* counter, u32 value);
u32 ThrGlobInc(u32* counter);
u32 ThrGlobDec(u32* counter);

// The C runtime's calls without their static results.
std::tm* ThrLocaltime(const std::time_t* time, std::tm* result);
std::tm* ThrGmtime(const std::time_t* time, std::tm* result);
VEM_UC* ThrCtime(const std::time_t* time, VEM_UC* buffer);  // 26 units
VEM_UC* ThrAsctime(const std::tm* time, VEM_UC* buffer);    // 26 units
VEM_UC* ThrWcstok(VEM_UC* text, const VEM_UC* delimiters, VEM_UC** context);
int ThrRand(u32* seed);
VEM_UC* ThrStrerror(int error, VEM_UC* buffer, int length);

// Starting and joining threads, in multithreaded mode. The library itself starts none. Only started
// threads can be joined and killed; they keep their id until that, or until their end if detached.
struct ThrAttr {
  u32 unused;
  u32 detach_state;  // 2 starts the thread detached
  u64 stack_size;    // 0 takes the system's default
};
using ThrRoutine = u32 (*)(void* argument);

int ThrCreate(const ThrAttr* attr, ThrRoutine routine, void* argument, ThrId* id);
int ThrCreateDefault(ThrRoutine routine, void* argument, ThrId* id);
inline int ThrCreate2(const ThrAttr* attr, ThrRoutine routine, void* argument, ThrId* id) {
  return ThrCreate(attr, routine, argument, id);
}
int ThrDetach(ThrId id);
int ThrKill(ThrId id);                    // acts when the thread reaches a cancellation point
int ThrGetExitCode(ThrId id, u32* code);  // THR_ERR_STILL_ALIVE while it runs
int ThrJoin(ThrId id, u32* code);         // kNoThread joins every thread
int ThrWaitAny(ThrId* id, u32* code);     // THR_ERR_DEADLOCK when there is none to wait for
