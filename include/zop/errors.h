/* errors.h
 * What went wrong: every thread keeps its last error.
 */
#ifndef ZOP_ERRORS_H
#define ZOP_ERRORS_H

#include "zop/types.h"

/* The groups of errors. The key of an error is the name of its group, except for an exception,
 * which has its own. */
enum {
  ZOP_ERROR_PROGRAM = 101,       /* the program asked for something that cannot be */
  ZOP_ERROR_COMMUNICATION = 102, /* the way to the partner failed */
  ZOP_ERROR_LOGON_FAILURE = 103,
  ZOP_ERROR_SYSTEM_FAILURE = 104, /* at the partner or in the library */
  ZOP_ERROR_APPLICATION_EXCEPTION = 105,
  ZOP_ERROR_RESOURCE = 106,
  ZOP_ERROR_PROTOCOL = 107,
  ZOP_ERROR_CANCELLED = 109,
  ZOP_ERROR_BUSY = 110
};

typedef struct {
  uint32_t group; /* a ZOP_ERROR_ */
  VEM_UC key[33];
  VEM_UC message[513];
} ZOP_ERROR_INFO_EX;

/* The older record. */
typedef struct {
  VEM_UC key[33];
  VEM_UC status[128];
  VEM_UC message[256];
  VEM_UC intstat[128];
} ZOP_ERROR_INFO;

static_assert(sizeof(ZOP_ERROR_INFO_EX) == 1096 && sizeof(ZOP_ERROR_INFO) == 1090, "error records");

#endif
