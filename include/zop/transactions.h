/* transactions.h
 * Calls that are executed exactly once, whatever happens to the connection. Such a call travels as
 * a unit of work under a transaction id, and has no results. The caller makes an id, and then takes
 * two steps. Each is repeated until it succeeds, after a pause and on a new connection:
 *
 *     VEM_UC tid[ZOP_TID_UNITS] = {0};
 *     ZopCreateLocalTransIDU(tid);  // Store it with the data.
 *     while (ZopIndirectCallExU(connection, u"Z_BOOK", importing, tables, tid) != ZOP_OK) {
 *       connection = open_again(connection);
 *     }
 *     // Store that the unit has arrived. FROM NOW ON NEVER SEND IT AGAIN, even after a restart:
 *     while (ZopConfirmTransIDU(connection, tid) != ZOP_OK) connection = open_again(connection);
 *
 * Leave the loop at ZOP_INVALID_PARAMETER: nothing was sent. A unit that the server always refuses
 * would be repeated for ever too, and each refusal ends the registration of a registered server. So
 * a server that refuses for good accepts the unit, and reports the refusal by other means.
 *
 * The server remembers the ids, in storage that outlasts it (ZopInstallTransactionControl2U), and
 * for some time after they are confirmed (ZOP_ON_CONFIRM2). A server that does not may execute a
 * unit as often as it is sent. What is said at the top of client.h holds here too.
 */
#ifndef ZOP_TRANSACTIONS_H
#define ZOP_TRANSACTIONS_H

#include "zop/callbacks.h"
#include "zop/errors.h"
#include "zop/parameters.h"

#ifdef __cplusplus
extern "C" {
#endif

/* An id has 24 characters. What takes one reads no more, and needs no terminator behind them. */
enum { ZOP_TID_LENGTH = 24, ZOP_TID_UNITS = ZOP_TID_LENGTH + 1 };

/* ---- What most callers need ----------------------------------------------------------------- */

/* Makes a new id from random digits, the time and a counter. No terminator is written.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER for NULL. */
ZOP_API ZOP_RC ZopCreateLocalTransIDU(VEM_UC tid[ZOP_TID_LENGTH]);

/* Has a function executed once. After any answer but ZOP_OK it may or may not have been: send it
 * again with the same id.
 * Takes       the values and tables to send, which stay as they are, and the id.
 * Answers     ZOP_OK                 the partner has the unit, by this call or an earlier one
 *             ZOP_INVALID_PARAMETER  no name or one of more than 30 characters, no id, or a length
 *                                    that does not fit its type
 *             ZOP_SYS_EXCEPTION      the function has failed or is unknown, or the way has failed
 *             or as ZopCallReceiveU. ZOP_FAILURE is also the answer for a connection that is gone.
 * Connection  as after ZopCallReceiveU. */
ZOP_API ZOP_RC ZopIndirectCallExU(ZOP_HANDLE connection, const VEM_UC* function,
                                  const ZOP_PARAMETER* importing, ZOP_TABLE* tables,
                                  const VEM_UC* tid);

/* Tells the partner that it may forget an id. Sent again after this, the unit may be executed
 * again. A confirmation that has failed may be repeated.
 * Answers     as ZopCallReceiveU; ZOP_INVALID_PARAMETER for no id.
 * Connection  a system also forgets what earlier calls have left with it. */
ZOP_API ZOP_RC ZopConfirmTransIDU(ZOP_HANDLE connection, const VEM_UC* tid);

/* ---- What most servers need ----------------------------------------------------------------- */

/* For each unit that arrives the library calls check; then, if that answers 0, the unit's functions
 * and commit, or rollback when one of these has failed. A function fails by an exception, by
 * ZopAbortU, by any answer but ZOP_OK, and when it sends none (server.h). What it throws goes on
 * after the rollback. Confirm comes later, perhaps on another connection.
 *
 * The id is a partner's text: check it before it becomes part of a path or a query. So is the user
 * that a logon handler is told for the unit's functions: judge AZOP_DEST_SHIP itself as well. */
enum {
  ZOP_TID_NEW = 0,      /* and locked now: a unit may arrive again while it is being executed */
  ZOP_TID_EXECUTED = 1, /* or any number above 0: the caller is told of success */
  ZOP_TID_FAILED = -1   /* or any number below 0: the connection is aborted */
};
typedef int32_t (*ZOP_ON_CHECK_TID2)(const VEM_UC* tid, ZOP_HANDLE connection);
/* Stores the work and the id as one. Answers 0; after any other answer rollback follows. */
typedef int32_t (*ZOP_ON_COMMIT2)(const VEM_UC* tid, ZOP_HANDLE connection);
/* Undoes the work and unlocks the id. Unless still_open is 1, the handle must not be used. */
typedef void (*ZOP_ON_ROLLBACK2)(const VEM_UC* tid, ZOP_HANDLE connection, int32_t still_open);
/* The caller has done with the id. Forget it only when no earlier copy of the unit can still
 * arrive, for example after a day. The caller may have repeated the unit elsewhere because this
 * server stood still: it then finds the first copy, and executes it again. */
typedef void (*ZOP_ON_CONFIRM2)(const VEM_UC* tid, ZOP_HANDLE connection);

/* Sets all four for the whole process, before units are served. Each may be NULL.
 * Answers     1 when $TZOP_LOG has switched the log of transactions on, else 0. It cannot fail. */
ZOP_API int32_t ZopInstallTransactionControl2U(ZOP_ON_CHECK_TID2 check, ZOP_ON_COMMIT2 commit,
                                               ZOP_ON_ROLLBACK2 rollback, ZOP_ON_CONFIRM2 confirm);

typedef struct {
  VEM_UC function[31]; /* in a unit padded with blanks */
  VEM_UC counter[8];   /* its place in the unit, in digits from "1" on */
  VEM_UC tid[ZOP_TID_UNITS];
  VEM_UC unit_text1[25]; /* the name of its queue, or blanks */
  VEM_UC unit_text2[25]; /* its number there */
  VEM_UC kind[1];        /* 'T' in a unit; 'S' a synchronous call, which has only the function */
} ZOP_CALL_INFO;
static_assert(sizeof(ZOP_CALL_INFO) == 230, "ZOP_CALL_INFO");

/* Tells a function which call it is serving.
 * Answers     ZOP_OK; ZOP_FAILURE when the connection is no server's, or the unit does not list
 *             the call; ZOP_INVALID_PARAMETER. */
ZOP_API ZOP_RC ZopGetCallInfoU(ZOP_HANDLE connection, ZOP_CALL_INFO* call);

/* Lists all calls of the unit that is being served, without their kind.
 * Takes       a table with lines of ZOP_CALL_INFO, to which they are appended.
 * Answers     ZOP_OK; ZOP_FAILURE outside a unit; ZOP_INVALID_PARAMETER for no table or narrower
 *             lines; ZOP_MEMORY_INSUFFICIENT. */
ZOP_API ZOP_RC ZopGetLuwInfoU(ZOP_HANDLE connection, ITAB_H calls);

/* ---- Queues, and more on ids ---------------------------------------------------------------- */

/* As ZopIndirectCallExU.
 * Takes       also the name of the partner's queue, of which 24 characters are sent in upper case,
 *             or NULL for none; and the unit's number in it. */
ZOP_API ZOP_RC ZopQueueInsertU(ZOP_HANDLE connection, const VEM_UC* function,
                               const ZOP_PARAMETER* importing, ZOP_TABLE* tables,
                               const VEM_UC* queue, int32_t counter, const VEM_UC* tid);

/* Has the partner make a new id. No terminator is written.
 * Answers and connection: as ZopCallReceiveU. */
ZOP_API ZOP_RC ZopCreateTransIDU(ZOP_HANDLE connection, VEM_UC tid[ZOP_TID_LENGTH]);

/* Asks a system whether it holds the unit. A program has no such function (API_CHECK_TID) unless it
 * has installed one.
 * Answers     ZOP_EXECUTED when it does, ZOP_OK when it does not; or as ZopCallReceiveU. */
ZOP_API ZOP_RC ZopCheckTransIDU(ZOP_HANDLE connection, const VEM_UC* tid);

/* An id from 16 bytes, with a terminator, and back. Only ids that were made this way survive the
 * way back: characters other than 0-9, A-Z and #@&$- count as 0.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER for NULL. */
ZOP_API ZOP_RC ZopGuidToTidU(const uint8_t guid[16], VEM_UC tid[ZOP_TID_UNITS]);
ZOP_API ZOP_RC ZopTidToGuidU(const VEM_UC* tid, uint8_t guid[16]);

/* Serves recorded calls with the installed functions, as for a unit that has arrived.
 * Takes       the lines of the recording, and the bytes in front of the data of each: 132 in a
 *             unit. The connection in whose name they are served. ZOP_PLAYBACK_ flags. The unit's
 *             state table, or else an id or NULL. A comment, of which 72 characters count.
 * Answers     ZOP_OK, also when it was executed before or there is no table of lines;
 *             ZOP_FAILURE when what the flags ask for is missing; ZOP_CLOSED when there are no
 *             lines or the check has failed; ZOP_SYS_EXCEPTION when the commit has; or the failure
 *             of a function.
 * Connection  after ZOP_CLOSED as after ZopAbortU. */
enum {
  ZOP_PLAYBACK_WITH_STATE = 1, /* id, caller and user stand in the state table */
  ZOP_PLAYBACK_CHECK_TID = 2   /* with check, commit and rollback */
};
ZOP_API ZOP_RC ZopPlaybackU(ITAB_H data, uint32_t prefix_bytes, ZOP_HANDLE connection,
                            uint32_t flags, ITAB_H state, const VEM_UC* tid, const VEM_UC* comment,
                            uint32_t comment_units);

/* ---- A system's own transaction, driven from outside ---------------------------------------- */

enum { ZOP_TX_ID_UNITS = 128 }; /* padded with blanks, no terminator */

/* Starts a transaction of a system of release 4.0A or later. The release is known after the logon
 * check of the open, or after a first call.
 * Takes       the caller's name for it, of up to 32 characters, or a length of 0; the place for the
 *             system's id; a record for the reason of a failure, or NULL.
 * Answers     ZOP_FAILURE for an unknown handle, another partner or a longer name;
 *             ZOP_INVALID_PARAMETER; or as ZopCallReceiveU.
 * Connection  closed and freed when the call has failed by anything but an exception. */
ZOP_API ZOP_RC ZopTxStartU(ZOP_HANDLE connection, const VEM_UC* external_id,
                           uint32_t external_id_units, VEM_UC transaction_id[ZOP_TX_ID_UNITS],
                           ZOP_ERROR_INFO_EX* error);

/* Its further steps. After a commit or abort the system is made to forget what the calls have left
 * with it; when only that fails, the answer is a failure although the step has been taken.
 * Takes, answers and connection: as ZopTxStartU, with the id that it has received. */
ZOP_API ZOP_RC ZopTxPrepareToCommitU(ZOP_HANDLE connection, const VEM_UC* external_id,
                                     uint32_t external_id_units,
                                     const VEM_UC transaction_id[ZOP_TX_ID_UNITS],
                                     ZOP_ERROR_INFO_EX* error);
ZOP_API ZOP_RC ZopTxCommitU(ZOP_HANDLE connection, const VEM_UC* external_id,
                            uint32_t external_id_units,
                            const VEM_UC transaction_id[ZOP_TX_ID_UNITS], ZOP_ERROR_INFO_EX* error);
ZOP_API ZOP_RC ZopTxAbortU(ZOP_HANDLE connection, const VEM_UC* external_id,
                           uint32_t external_id_units, const VEM_UC transaction_id[ZOP_TX_ID_UNITS],
                           ZOP_ERROR_INFO_EX* error);

/* ---- Older forms ---------------------------------------------------------------------------- */

/* As ZopInstallTransactionControl2U, but this commit cannot fail. Where both sets are installed,
 * each of these is called before its twin. */
typedef int32_t (*ZOP_ON_CHECK_TID)(const VEM_UC* tid);
ZOP_API int32_t ZopInstallTransactionControlU(ZOP_ON_CHECK_TID check, ZOP_ON_TID commit,
                                              ZOP_ON_TID rollback, ZOP_ON_TID confirm);

/* Tells the id of the last unit that this thread has served. It stays until it is confirmed, so a
 * synchronous call may see it too; ZopGetCallInfoU tells them apart.
 * Takes       a function, or NULL, that gets the id of this thread's next confirmation.
 * Answers     ZOP_OK, ZOP_NO_TID, ZOP_INVALID_PARAMETER or ZOP_MEMORY_INSUFFICIENT. */
ZOP_API ZOP_RC ZopGetTransIDU(ZOP_ON_TID on_confirm, VEM_UC tid[ZOP_TID_UNITS]);

/* As ZopIndirectCallExU.
 * Takes       the arrays in one record. */
ZOP_API ZOP_RC ZopIndirectCallExExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters,
                                     const VEM_UC* function, const VEM_UC* tid);

/* Answers     ZOP_CALL_NOT_SUPPORTED, always: use ZopIndirectCallExU. */
ZOP_API ZOP_DEPRECATED ZOP_RC ZopIndirectCallU(void);
ZOP_API ZOP_DEPRECATED ZOP_RC ZopIndirectCallExtU(ZOP_HANDLE connection, ...);

#ifdef __cplusplus
}
#endif

#endif
