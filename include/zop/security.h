/* security.h
 * Connections whose sides prove who they are and encrypt what they say; who may call what, and
 * which programs a partner may start. What is said at the top of client.h holds here too.
 */
#ifndef ZOP_SECURITY_H
#define ZOP_SECURITY_H

#include "zop/callbacks.h"
#include "zop/errors.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Protected connections ------------------------------------------------------------------ */

/* A GSS-API library, such as that of Kerberos, proves who both sides are and protects what they
 * say. Each side asks for it, a client in its connect string and a server in its arguments, and
 * refuses a partner that does not:
 *
 *     client              QAP_MODE=1 QAP_LIB=libgssapi_krb5.so.2 QAP_PARTNERNAME=p:orders@REALM
 *     registered server   -L libgssapi_krb5.so.2 -S p:orders@REALM
 *     started server      QAP_MODE=1 QAP_LIB=libgssapi_krb5.so.2 QAP_MYNAME=p:orders@REALM
 *
 * A server that the gateway starts takes the keywords behind the gateway's arguments, or from the
 * environment. Without QAP_MODE=1 it also serves clients IN THE CLEAR. Clients and registered
 * servers ignore the other keywords without QAP_MODE=1, or -S, -Q or -L of the server.
 *
 * An entry of vemlogon.ini (VEMLOGON_ID=) asks for protection by an Origin of MS_SEL_SERVER_QAP, or
 * MS_SEL_GROUPS_QAP for a logon group, with the partner in QAPName and the quality in QAPChoice. The
 * library comes from the string or $QAP_LIB. Without QAP_MODE= the string's other keywords may add
 * to that, but not weaken it. QAP_MODE=0 SWITCHES THE PROTECTION OFF, and 1 puts the string's
 * partner and quality in place of the entry's.
 *
 * Destinations (DEST=, -D) are protected if their section of vemzop.ini says so. Who also asks for
 * protection beside the destination may add names and a library that the section leaves open, and a
 * higher quality. The open or accept fails if the section gives no protection, or has another name
 * for the partner or the own side.
 *
 * Names need their "p:". With Kerberos the client needs a ticket (kinit) and the server its key
 * ($KRB5_KTNAME). An open that succeeds may have proved nothing yet: the first call then does, or
 * answers ZOP_SYS_EXCEPTION. A partner that does not finish this handshake in the time for a
 * connect (ZopSetSystemTimeoutU, logon.h), or a later one that renews it before what they agreed on
 * ends, loses the connection. But no time limit holds while the library itself waits for a key
 * server that is silent, and all protected connections of the process wait with it. In an open to a
 * logon group, the message server names the partner.
 *
 * QAP_QOP= and -Q give the least quality: 1 proves who the two are and no more, 2 also signs the
 * data, 3 encrypts it. Without them, or with 8, data is encrypted, though a server follows a client
 * that only signs. 9 stands for the most that this side allows, 7 for the least: a client then only
 * signs, unless the server asks for more. With -Q 1 anybody on the way can call in a client's name,
 * whatever that client asks for.
 *
 * QAP_MYNAME= and -S choose among the own credentials; a server needs -S if its process is a client
 * too. A process loads one library, the first that works. A program that has loaded Kerberos before
 * this library must end its threads' protected calls before main returns. Names are ASCII: a given
 * name with any other character is refused.
 *
 * A server also registers when its library or key is missing, or its name is malformed: only its
 * first caller reveals that, and sees no more than CM_SECURITY_NOT_VALID. So call a new server once
 * yourself.
 *
 * A server takes every client that can prove its name: what it may do is for the program to decide.
 * A trace that this side has asked for shows the values of a protected connection too, but never
 * its passwords. One that only the partner has asked for shows none. */

/* Tells whether a connection is protected (*mode is 1) or not (0); the name under which the partner
 * has proved itself; and that name as a key for lists of access rights. In a transactional call
 * they tell of the connection that has brought the unit. Before its first call, a client is told
 * the name that it has asked for.
 * Answers     ZOP_OK, ZOP_INVALID_PARAMETER, or ZOP_FAILURE: also for an unknown handle, and for
 *             the name and key of a connection that is not protected. */
ZOP_API ZOP_RC ZopQapModeU(ZOP_HANDLE connection, uint32_t* mode);
ZOP_API ZOP_RC ZopQapPartnerNameU(ZOP_HANDLE connection, VEM_UC* name, uint32_t name_units);
ZOP_API ZOP_RC ZopQapPartnerAclKeyU(ZOP_HANDLE connection, uint8_t* key, uint32_t room_bytes,
                                    uint32_t* key_bytes);

/* From a name to its key and back, without a connection.
 * Takes       the path of the security library first, and a record for the reason, or NULL, last.
 * Answers     ZOP_OK or ZOP_FAILURE. */
ZOP_API ZOP_RC ZopQapNameToAclKeyU(const VEM_UC* qap_lib, const VEM_UC* name, uint8_t* key,
                                   uint32_t room_bytes, uint32_t* key_bytes,
                                   ZOP_ERROR_INFO_EX* error);
ZOP_API ZOP_RC ZopQapAclKeyToNameU(const VEM_UC* qap_lib, const uint8_t* key, uint32_t key_bytes,
                                   VEM_UC* name, uint32_t name_units, ZOP_ERROR_INFO_EX* error);

/* ---- What a server allows ------------------------------------------------------------------- */

/* Has every call of a connection judged before it is served, also those of the library's own
 * functions and those inside a transactional unit. If the unit names another user than the caller,
 * its calls are judged for both.
 * Client and user are the caller's word, and the programs that call with this library (TYPE=E) all
 * arrive as 000 and QALPOM. To tell them apart, protect the connection and ask ZopQapPartnerNameU.
 * On a client both are empty: the server that calls it back has not signed on.
 * Takes       the judge (callbacks.h), or NULL for none.
 * Answers     ZOP_OK, ZOP_CALL_NOT_SUPPORTED for handle 0, or ZOP_INVALID_HANDLE. */
ZOP_API ZOP_RC ZopInstallExternalLogonHandlerU(ZOP_HANDLE connection, ZOP_ON_LOGON handler);

/* Says which programs any partner may start here with ZOP_START_PROGRAM, with arguments of its own
 * choice. At first it may start none. NULL ALLOWS EVERY PROGRAM. "dirodi" also allows the front end
 * (front_end.h).
 * Takes       beginnings of paths, separated by semicolons; blanks are dropped. "/opt/a" also
 *             allows "/opt/abc", so end a directory with its slash. A path with ".." never passes.
 * Answers     ZOP_OK, or ZOP_MEMORY_INSUFFICIENT and none is allowed. */
ZOP_API ZOP_RC ZopAllowStartProgramU(const VEM_UC* list);

#ifdef __cplusplus
}
#endif

#endif
