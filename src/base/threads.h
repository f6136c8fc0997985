// threads.h
// Thread ids, thread-local keys with destructors, shared counters and thread-safe forms of calls
// of the C runtime. Every int answer is one of the codes below.
//
// The layer starts in single-threaded mode, in which the locks that it offers are skipped. The
// library's load switches it to multithreaded mode before anything else runs, and there it stays.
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
constexpr ThrKey kMostKeys = 128;  // at a time; THR_ERR_NO_RESOURCES beyond
using ThrKeyDestructor = void (*)(void* value);

// Start and stop.
int ThrInit();         // 0, also when already initialised
void ThrInitMT();      // ThrInit, then multithreaded mode
void ThrSetDllMode();  // ThrInit does not arrange for ThrExit at the end of the process
// Forgets all threads and goes back to single-threaded mode. Not for the library's unload notice:
// nobody can know that no other thread will call.
void ThrExit();
const VEM_UC* ThrErrText(int code);

namespace threads {
enum class Mode : u32 { kStopped, kSingleThreaded, kMultithreaded };
extern std::atomic<Mode> mode;
}  // namespace threads
inline u32 ThrIsMT() {
  return threads::mode.load(std::memory_order_relaxed) == threads::Mode::kMultithreaded;
}

// Thread ids. A thread is registered when it first asks for its id. Without memory it gets its id
// all the same, but the others cannot look it up.
ThrId ThrGetCurrentId();
int ThrIdEqual(ThrId a, ThrId b);
void ThrIdToStr(VEM_UC* buffer, ThrId id);  // the operating system's thread number, or "0"
int ThrUnregisterSelf();                    // the next question for the id gives a new one
ThrId ThrGetIdByOsId(u32 os_number);
u32 ThrGetOsId(ThrId id);
void renumber_forked_thread();  // in the child of a fork, where the thread has a new number

// Thread-local values. ThrKeyGet creates the key once and keeps the destructor given first
// (THR_ERR_EXISTS afterwards). Destructors run newest key first; the value can still be read
// meanwhile.
// Callers rely on: a get or set of a key that does not exist yet creates it without a destructor.
int ThrKeyGet(ThrKey* key, ThrKeyDestructor destructor);
int ThrKeyVarSet(ThrKey* key, void* value);
void* ThrKeyVarGet(ThrKey* key);
int ThrKeyDel(ThrKey* key);
void ThrKeyCallDestructors();  // Callers rely on: all run, with null where there is no value
void release_thread_values();  // only those with a value: what a thread's end leaves to do
// The destructors, then platform::thread_exit, which says what becomes of the process. It unwinds
// the stack: no frame on it is noexcept.
[[noreturn]] void ThrExitThread(int exit_code);

// Counters that several threads change; each answers the new value.
u32 ThrGlobSet(u32* counter, u32 value);
u32 ThrGlobInc(u32* counter);
u32 ThrGlobDec(u32* counter);

// The C runtime's calls without their static results.
std::tm* ThrLocaltime(const std::time_t* time, std::tm* result);
std::tm* ThrGmtime(const std::time_t* time, std::tm* result);
VEM_UC* ThrCtime(const std::time_t* time, VEM_UC* buffer);  // 26 units
VEM_UC* ThrAsctime(const std::tm* time, VEM_UC* buffer);    // 26 units
// Callers rely on: context and seed are not used and may be null; the state is the thread's own.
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

// No program's call leads here yet.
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
