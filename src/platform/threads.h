// threads.h
// Threads of the operating system. Their lock is in lock.h.
#pragma once

#include <memory>
#include <span>

#include "platform/types.h"

namespace platform {

// The system's number of the calling thread; fits 32 bits and is reused after its end.
u32 thread_number();

// A slot with one value a thread; the system calls no destructors for it. false: none left.
bool thread_slot_create(u32* slot);
bool thread_slot_delete(u32 slot);
bool thread_slot_set(u32 slot, void* value);
void* thread_slot_get(u32 slot);

// A thread that others can wait for. The record belongs to the thread itself and to all who hold
// it.
struct Thread;
using ThreadPointer = std::shared_ptr<Thread>;
using ThreadRoutine = u32 (*)(void* argument);
ThreadPointer thread_start(ThreadRoutine routine, void* argument, u64 stack_size);  // null: failed
u32 thread_number_of(const Thread& thread);
bool thread_ended(const Thread& thread, u32* exit_code);
void thread_wait_any(std::span<const ThreadPointer> threads);  // returns when one of them has ended
bool thread_cancel(Thread& thread);            // acts when the thread reaches a cancellation point
[[noreturn]] void thread_exit(u32 exit_code);  // ends the calling thread; unwinds the stack

}  // namespace platform
