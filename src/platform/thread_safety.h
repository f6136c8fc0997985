// thread_safety.h
// Tells the compiler which lock guards what, and it refuses whatever touches that without the lock.
// Only clang can check it: `./run locks` does. Other compilers see nothing of it.
//
//   constinit platform::Lock lock = {};
//   constinit u32 total GUARDED_BY(lock) = 0;        // touched only while the lock is held
//   void add(u32 amount) REQUIRES(lock) { total += amount; }  // called only while it is held
//
// A lambda is checked as a function of its own, without the locks of the function around it. One that
// touches guarded data and runs at once, under the same lock, says UNCHECKED_LOCKING. And clang
// overlooks a REQUIRES before a function body that begins with `try`: put that inside the braces.
#pragma once

#if defined(__clang__)
#define THREAD_SAFETY(attribute) __attribute__((attribute))
#else
#define THREAD_SAFETY(attribute)
#endif

#define GUARDED_BY(lock) THREAD_SAFETY(guarded_by(lock))
#define REQUIRES(lock) THREAD_SAFETY(requires_capability(lock))

// For locks and what takes them: a kind of lock, an object that holds one as long as it lives, and
// functions that take it (at once or not at all, with true as success) or leave it.
#define LOCK_TYPE THREAD_SAFETY(capability("lock"))
#define LOCK_HOLDER THREAD_SAFETY(scoped_lockable)
#define ACQUIRES(...) THREAD_SAFETY(acquire_capability(__VA_ARGS__))
#define TRY_ACQUIRES(...) THREAD_SAFETY(try_acquire_capability(true, __VA_ARGS__))
#define RELEASES(...) THREAD_SAFETY(release_capability(__VA_ARGS__))

// For a function whose locking the compiler cannot follow; but for lambdas, a comment says why.
#define UNCHECKED_LOCKING THREAD_SAFETY(no_thread_safety_analysis)
