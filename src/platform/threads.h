// threads.h
// No program's call leads here yet, except to the first three.
// Threads of the operating system. Their lock is in lock.h.
#pragma once

#include <memory>
#include <span>

#include "platform/types.h"

namespace platform {

// The system's number of the calling thread; fits 32 bits and is reused after its end.
u32 thread_number();
bool is_main_thread();  // in the child of a fork, that is the thread which forked

// Whether the calling thread, which now runs code of the program, has certainly left the function
// of the library that had this frame, as by longjmp. A signal's handler has not left what it has
// struck; functions that call the program's code must not ask.
bool has_left_frame(const void* frame);  // posix_call_stack.cpp

// A thread that others can wait for. The record belongs to the thread itself and to all who hold
// it. The thread has ended when its routine is over and the library has had its notice of that.
struct Thread;
using ThreadPointer = std::shared_ptr<Thread>;
using ThreadRoutine = u32 (*)(void* argument);

// Null: no memory or no thread to be had. A stack size of 0 takes the system's default.
ThreadPointer thread_start(ThreadRoutine routine, void* argument, u64 stack_size);
u32 thread_number_of(const Thread& thread);
bool thread_ended(const Thread& thread, u32* exit_code);       // does not wait
void thread_wait_any(std::span<const ThreadPointer> threads);  // returns when one of them has ended
// Acts when the thread reaches a cancellation point; its exit code is -1. false: it has ended.
bool thread_cancel(Thread& thread);

// Ends the calling thread and unwinds its stack. An exit code other than 0 is a failure: in the
// main thread it ends the process by end_process, and so it does after the end of the last thread.
[[noreturn]] void thread_exit(u32 exit_code);

}  // namespace platform
