/* zop.h
 * The interface of the Zop library, for programs in C (C11) and C++.
 *
 * Include this header, and read the one for your task. Start with client.h or server.h.
 *
 *   Calling and serving
 *     client.h          open a connection to a server, a logon group or a program; call; close
 *     server.h          install functions, accept a connection, serve its calls
 *     transactions.h    calls that are executed exactly once
 *     errors.h          why a call has failed; types.h has all return codes
 *   What travels
 *     parameters.h      the values of a call, strings and XML documents; types.h has their types
 *     tables.h          tables; structures.h describes their lines; decimals.h packs numbers
 *     metadata.h        ask a system for a function's interface or a structure, or for a C header
 *   Who is there
 *     security.h        prove both sides and encrypt, as with Kerberos; what a server allows
 *     logon.h           the logon's time limit, new passwords, tickets, single logon
 *     attributes.h      who is at a connection's ends, its code pages, your own data on it
 *   Objects
 *     remote_objects.h  objects that a partner creates and calls, by drivers of your own
 *     com.h             for C++: tables as objects, and serving over a channel of your own
 *   The rest
 *     settings.h        traces and other switches of the process, and the environment's variables
 *     services.h        languages, unique ids, statistics, the developer trace
 *     front_end.h       start the program that shows a system's screens
 *     stream_files.h    files in memory
 *     open_options.h    older ways to open: from records or a command line
 *     callbacks.h       the types of the functions that a program hands in
 *     version.h         which library this is
 *
 * Texts are UTF-16: arrays of VEM_UC that end with a zero, written as u"text". Every function may
 * be called from any thread; a connection or a table is used by one thread at a time.
 *
 * Runtime errors. A few failures have no return value: a table that cannot grow, or its misuse; a
 * type handle that does not exist.
 * Such a call does not return, in whichever thread. The library writes a report into the file
 * dev_zop.trc in $ZOP_TRACE_DIR or the working directory, calls the program's error hook
 * (settings.h), breaks off all connections, names the error on standard error and ends the process
 * by abort(). The process also ends if the library finds no memory or descriptor at its first use,
 * or if its release of ICU is missing at the first function that needs it, such as an open. A
 * program that calls chroot calls ZopInitU before.
 *
 * Stack. A thread that opens connections, calls or serves needs 128 KB, and 512 KB where partners
 * call back: up to 64 calls of each side may lie within one another. What a program's own functions
 * and a GSS-API library take comes on top.
 *
 * Fibers. The last error, a wait and the user of a unit belong to the thread. So functions,
 * handlers and channels of the program must not switch to another fiber of their thread that uses
 * the library too: one would be taken for the other, also by the logon check.
 *
 * The environment. Most variables (settings.h) are read when the library is loaded, so before main
 * begins.
 *
 * The end of the program. Threads may go on calling while main returns and the process ends. A
 * program that has loaded the library with dlopen may unload it when no thread is inside; once
 * other threads than the main one have used it, it may stay in memory until the process ends.
 * Close all connections first: an unloading does not.
 *
 * Signals. A signal's handler must call nothing of the library, since the signal may have struck
 * amid that or malloc. Let it set a flag (server.h). A loop that accepts again looks at the flag
 * too: else it registers anew.
 *
 * Fork. When a process with one thread forks, both sides may go on using their tables. Connections
 * stay the parent's: closed by the child, they end for both, and the parent's next call may wait for
 * ever. So the child closes its own by their handles, and not all by ZopCloseU(0). The parent closes
 * its own before it ends: else they stay open at the gateway as long as the child lives, and callers
 * wait there. The child of a process with several threads must call nothing of the library before it
 * starts another program.
 */
#ifndef ZOP_ZOP_H
#define ZOP_ZOP_H

#include "zop/attributes.h"
#include "zop/callbacks.h"
#include "zop/client.h"
#include "zop/com.h"
#include "zop/decimals.h"
#include "zop/errors.h"
#include "zop/front_end.h"
#include "zop/logon.h"
#include "zop/metadata.h"
#include "zop/open_options.h"
#include "zop/parameters.h"
#include "zop/remote_objects.h"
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
