/* callbacks.h
 * Functions of the program that the library keeps with a connection or a thread, and calls.
 */
#ifndef ZOP_CALLBACKS_H
#define ZOP_CALLBACKS_H

#include "zop/types.h"

/* A connection is closed or freed. The second argument is always 0. */
typedef void (*ZOP_ON_HANDLE)(ZOP_HANDLE connection, uint32_t zero, void* context);

/* A step of the transaction with that id. */
typedef void (*ZOP_ON_TID)(const VEM_UC* tid);

/* With failed NULL, the partner demands a new password: write it into the buffer, or leave that
 * empty to go on, and answer 0; any other answer ends the open. What holds for NEWPASS= (client.h)
 * holds for it too. Else a change has failed, and there is no buffer. */
typedef int32_t (*ZOP_ON_PASSWORD)(void* failed, VEM_UC* new_password, uint32_t buffer_bytes);

/* Who calls which function. */
typedef struct {
  VEM_UC function[513];
  VEM_UC client[4];
  VEM_UC language[2];
  VEM_UC user[13];
  VEM_UC transaction_id[21];
  VEM_UC reserved[31];
} ZOP_AUTHORITY;
static_assert(sizeof(ZOP_AUTHORITY) == 1168, "ZOP_AUTHORITY");

/* Answers 0 to allow the call. Any other answer ends the connection, and the caller is told the
 * message. For the calls of a transactional unit, it is the connection that has brought the unit.
 */
typedef int32_t (*ZOP_ON_LOGON)(ZOP_HANDLE connection, const ZOP_AUTHORITY* call,
                                VEM_UC message[256]);

#endif
