/* zop.h
 * The interface of the Zop library, for programs in C (C11) and C++.
 *
 * Texts are UTF-16: arrays of VEM_UC that end with a zero, written as u"text". Every function may
 * be called from any thread.
 *
 * Runtime errors. A few failures have no return value: a table that cannot grow, or its misuse.
 * Such a call does not return, in whichever thread. The library writes a report into the file
 * dev_zop.trc in $ZOP_TRACE_DIR or the working directory, calls the program's error hook
 * (settings.h), breaks off all connections, names the error on standard error and ends the process
 * by abort().
 *
 * The environment. Most variables are read when the library is loaded, so before main begins.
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

#include "zop/attributes.h"
#include "zop/callbacks.h"
#include "zop/client.h"
#include "zop/decimals.h"
#include "zop/errors.h"
#include "zop/front_end.h"
#include "zop/logon.h"
#include "zop/open_options.h"
#include "zop/parameters.h"
#include "zop/security.h"
#include "zop/server.h"
#include "zop/services.h"
#include "zop/settings.h"
#include "zop/stream_files.h"
#include "zop/structures.h"
#include "zop/tables.h"
#include "zop/transactions.h"
#include "zop/types.h"
#include "zop/version.h"

#endif
