/* zop.h
 * The interface of the Zop library, for programs in C (C11) and C++.
 *
 * Texts are UTF-16: arrays of VEM_UC that end with a zero, written as u"text". Every function may
 * be called from any thread.
 *
 * Runtime errors. A few failures have no return value: a table that cannot grow, or its misuse.
 * Such a call does not return. The library writes the error's id and parameters to standard error,
 * and
 *   - in the main thread ends the process by exit(255). The stack is not unwound.
 *   - in any other thread ends that thread, as pthread_exit does. Its stack is unwound: clean-up
 *     handlers and C++ destructors run, catch (...) must throw again, and a noexcept function on
 *     the stack aborts the process. If it was the last thread, the process ends with status 255.
 *
 * The end of the program. Threads may go on calling while main returns and the process ends. A
 * program that has loaded the library with dlopen may unload it when no thread is inside; once
 * other threads than the main one have used it, it may stay in memory until the process ends.
 *
 * Fork. When a process with one thread forks, both sides may go on using their tables. The child of
 * a process with several threads must call nothing of the library before it starts another program.
 */
#ifndef ZOP_ZOP_H
#define ZOP_ZOP_H

#include "zop/callbacks.h"
#include "zop/errors.h"
#include "zop/open_options.h"
#include "zop/structures.h"
#include "zop/tables.h"
#include "zop/types.h"

#endif
