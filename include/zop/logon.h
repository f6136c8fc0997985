/* logon.h
 * What belongs to a connection's logon: its time limit, the ticket, and the keys and ids by which
 * systems know the caller.
 */
#ifndef ZOP_LOGON_H
#define ZOP_LOGON_H

#include "zop/callbacks.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Sets how long an open waits: the calling thread for its gateway, and every thread for each
 * answer to its logon, a change of the password included. The second limit counts whole seconds and
 * takes only values above 1000; it starts as the seconds of ZOP_CONNECT_TIMEOUT in the environment,
 * or as 60. Neither holds while a gateway waits for a busy program (client.h).
 * Takes       a time, or -1 to wait for the gateway without limit.
 * Answers     0, or 1 for any other number below 0. */
ZOP_API int32_t ZopSetSystemTimeoutU(int32_t milliseconds);

/* Names the function that ZopOpenExU asks when a partner demands a new password, in every thread.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER for NULL. */
ZOP_API ZOP_RC ZopRegisterPasswordChangerU(ZOP_ON_PASSWORD changer);

/* Hands out, once, the logon ticket that GETSSO2=1 in the connect string has asked for. A server
 * with a logon handler (ZopInstallExternalLogonHandlerU) gets the one that its caller has signed on
 * with, in each call until somebody signs on anew or the next caller comes.
 * Takes       room for 8699 units: the longest that a connect string can carry, and a terminator.
 * Answers     ZOP_OK; ZOP_FAILURE when there is none, or the partner has sent a longer one;
 *             ZOP_INVALID_HANDLE; ZOP_INVALID_PARAMETER. */
ZOP_API ZOP_RC ZopGetTicketU(ZOP_HANDLE connection, VEM_UC* ticket);

/* The key under which the partner holds locks for this connection. A new one leaves with the next
 * message.
 * Takes       up to 32 units; an empty key changes nothing. What is handed out is cut to its room
 *             and has a terminator.
 * Answers     ZOP_OK, ZOP_INVALID_HANDLE or ZOP_INVALID_PARAMETER. */
ZOP_API ZOP_RC ZopGetEnqueueKeyU(ZOP_HANDLE connection, VEM_UC* key, uint32_t key_units);
ZOP_API ZOP_RC ZopSetEnqueueKeyU(ZOP_HANDLE connection, const VEM_UC* key);

/* Copies the id that the caller has sent with ZopSetClientIdExU, or one of the older plain form. It
 * is there once ZopGetDataU has received the call.
 * Takes       a buffer and its size, which becomes the number of bytes copied: 0 when no id of that
 *             form has arrived. A longer id is cut.
 * Answers     ZOP_OK, ZOP_INVALID_HANDLE, ZOP_INVALID_PARAMETER, or ZOP_MEMORY_INSUFFICIENT when
 *             the id could not be kept. */
ZOP_API ZOP_RC ZopGetClientIdExU(ZOP_HANDLE connection, void* id, uint32_t* id_bytes);
ZOP_API ZOP_RC ZopGetClientIdU(ZOP_HANDLE connection, void* id, uint32_t* id_bytes);

/* ---- Single logon ----------------------------------------------------------------------------
 * With TRUSTED=1 in a connect string, the process's user in a Windows domain logs on without a
 * password. This system has no such accounts: the open then sends no identity, and these two fail
 * with a line in dev_zop.trc. Both answer 0, or 1 also when the text has no room. */

/* The security identifier of a user, in hexadecimal digits.
 * Takes       a user and a domain; NULL or an empty text stands for that of the process. */
ZOP_API int32_t ZopGetUserSidHexU(const VEM_UC* user, const VEM_UC* domain, VEM_UC* text,
                                  uint32_t text_units);

/* The 40 hexadecimal digits by which a server knows a domain that it trusts.
 * Takes       the domain, which becomes its full name if that fits; NULL or an empty text stands
 *             for that of the process. */
ZOP_API int32_t ZopGetDomainFingerprintHexU(VEM_UC* domain, uint32_t domain_units, VEM_UC* text,
                                            uint32_t text_units);

#ifdef __cplusplus
}
#endif

#endif
