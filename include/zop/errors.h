/* errors.h
 * What went wrong: every thread keeps its last error.
 */
#ifndef ZOP_ERRORS_H
#define ZOP_ERRORS_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { ZOP_KEY_UNITS = 33 }; /* of the key of an error or exception, with its terminator */

/* The groups of errors. The key of an error is the name of its group, except for an exception,
 * which has its own. */
enum {
  ZOP_ERROR_PROGRAM = 101,       /* the program asked for what cannot be: a wrong length, say */
  ZOP_ERROR_COMMUNICATION = 102, /* the way to the partner failed; but a connection that is lost
                                    while its partner is awaited counts as 104 */
  ZOP_ERROR_LOGON_FAILURE = 103,
  ZOP_ERROR_SYSTEM_FAILURE = 104, /* at the partner or in the library */
  ZOP_ERROR_APPLICATION_EXCEPTION = 105,
  ZOP_ERROR_RESOURCE = 106,
  ZOP_ERROR_PROTOCOL = 107,
  ZOP_ERROR_CANCELLED = 109, /* an administrator has ended the registration */
  /* Nobody is registered under the id, or the server has no room. So it is with every open while a
   * server starts again: a later one may succeed. */
  ZOP_ERROR_BUSY = 110
};

typedef struct {
  uint32_t group; /* a ZOP_ERROR_ */
  VEM_UC key[ZOP_KEY_UNITS];
  VEM_UC message[513];
} ZOP_ERROR_INFO_EX;

/* The older record. After many failures its key or its message is empty. */
typedef struct {
  VEM_UC key[ZOP_KEY_UNITS];
  VEM_UC status[128];
  VEM_UC message[256];
  VEM_UC intstat[128];
} ZOP_ERROR_INFO;

static_assert(sizeof(ZOP_ERROR_INFO_EX) == 1096 && sizeof(ZOP_ERROR_INFO) == 1090, "error records");

/* Tells why the calling thread's last call of the library has failed, and forgets it: ask once,
 * right after the failure, since after a success what it tells means nothing. An exception can be
 * asked for again until the next call. With ZOP_INVALID_PARAMETER it names the value that does not
 * fit, or the function. A question that finds nothing, such as ZopGetAttachedContextU with
 * ZOP_FAILURE, leaves what an earlier failure has to tell.
 * Takes       the record to fill, which gets a key and a message in any case.
 * Answers     0, or 1 when nothing is known.
 * Connection  the one that has failed is as after ZopCloseU; after a mere refusal it goes on. */
ZOP_API int32_t ZopLastErrorExU(ZOP_ERROR_INFO_EX* error);

/* The same in the older record. */
ZOP_API int32_t ZopLastErrorU(ZOP_ERROR_INFO* error);

/* Looks whether something has written beyond the library's blocks of memory, tables among them.
 * With ZOP_SAFE_MODE=1 in the environment every function that takes a connection does so first, and
 * answers ZOP_MEMORY_INSUFFICIENT for damage; but ZopListenU and ZopWaitForRequestU do not.
 * Takes       a record for the finding, or NULL.
 * Answers     0, or 1 for damage. */
ZOP_API int32_t ZopHealthCheckU(ZOP_ERROR_INFO_EX* error);

#ifdef __cplusplus
}
#endif

#endif
