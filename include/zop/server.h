/* server.h
 * A server installs its functions, accepts a connection and dispatches its calls:
 *
 *     ZopInstallFunctionU(u"Z_ADD", add, u"Adds A and B.");
 *     ZOP_HANDLE connection = ZopAcceptExtU(u"-a adder -g gateway.example -x vemgw00");
 *     if (connection == 0) return tell_last_error();
 *     while (ZopDispatchU(connection) == ZOP_OK) continue;
 *     ZopCloseU(connection);
 *
 * A function gets the data of its call and answers once, with data or with an exception:
 *
 *     int32_t a = 0, b = 0, sum;
 *     const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
 *                                        ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
 *     const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
 *     ZOP_RC rc = ZopGetDataU(connection, importing, NULL);
 *     if (rc != ZOP_OK) return rc;
 *     if (__builtin_add_overflow(a, b, &sum)) return ZopRaiseU(connection, u"OVERFLOW");
 *     return ZopSendDataU(connection, exporting, NULL);
 *
 * To end on a signal, wait with a limit, and let the signal's handler set a flag:
 *
 *     while (!stopped) {
 *       const ZOP_RC rc = ZopWaitForRequestU(connection, 1);
 *       if (rc == ZOP_RETRY) continue;  // If the gateway has started this server, pause before that.
 *       if (rc != ZOP_OK || ZopDispatchU(connection) != ZOP_OK) break;
 *     }
 *     ZopCloseU(connection);  // Else the last answer may be lost.
 *
 * A registered server serves one caller after the other on its one connection. A caller that fails
 * can end that, so a server that is to last accepts again in a loop (examples/flight_server.c).
 * While it serves, it takes two of the process's 100 connections (client.h), so 50 such servers can
 * be busy at once. A caller for whom there is no room is refused.
 *
 * Before it answers, a server may call its caller back on the same connection (client.h), and the
 * caller may do the same in turn: each side serves up to 64 calls inside one another. What a
 * function has not received before is lost then. In a transactional call nobody can be called back,
 * nor from a logon handler. What is said at the top of client.h holds here too.
 *
 * A function without results answers too, with ZopSendDataU(connection, NULL, NULL).
 *
 * A function may also return and leave its answer to another thread, which may read the values and
 * call back too. It then returns ZOP_OK: if ZopCloseU(0) was called while it ran, any other code
 * ends the call, and its caller hears of a failure though the work is done. Only one may answer: a
 * second answer may pass for that of the next call. Meanwhile ZopListenU answers ZOP_RETRY. But
 * ZopDispatchU and ZopWaitForRequestU wait only for a read or write that has begun, and ZopCloseU
 * for an answer. Then they abort the call if it is still unanswered: its caller is told so, and the
 * other thread's next function fails. So such a server listens before it dispatches:
 *
 *     ZOP_RC rc;
 *     while ((rc = ZopListenU(connection)) == ZOP_RETRY) do_other_work();
 *     if (rc == ZOP_OK) rc = ZopDispatchU(connection);
 *
 * Functions, handlers and callbacks of the program may wait for other threads that use the
 * connection. A function that is left by longjmp must have answered before, and not be one of a
 * transactional unit: else its caller waits until the connection is closed by its handle.
 */
#ifndef ZOP_SERVER_H
#define ZOP_SERVER_H

#include "zop/errors.h"
#include "zop/parameters.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- What most programs need ---------------------------------------------------------------- */

/* Serves one call, and answers what ZopSendDataU or ZopRaiseU has answered. */
typedef ZOP_RC (*ZOP_ONCALL)(ZOP_HANDLE connection);

/* Makes a function callable on all connections, in place of an earlier one of that name. The
 * documentation is not copied: it must stay as long as the function is installed.
 * Takes       a name of up to 30 characters, whose case counts. ZOP_ANY_FUNCTION gets the calls for
 *             which ZopDispatchU finds nothing else, and learns their names from ZopGetNameU, or
 *             from ZopGetLongNameU if they may be longer. When it returns without asking, another
 *             thread may ask and answer; or the function that it has installed gets the call.
 *             A text for partners that ask what this server offers, or NULL.
 * Answers     ZOP_OK, ZOP_INVALID_PARAMETER (the name) or ZOP_FAILURE (memory). */
#define ZOP_ANY_FUNCTION u"%%USER_GLOBAL_SERVER"
ZOP_API ZOP_RC ZopInstallFunctionU(const VEM_UC* name, ZOP_ONCALL handler,
                                   const VEM_UC* documentation);

/* Makes a server's connection.
 * Takes       the program's name and its arguments, with NULL behind them. They are only read.
 *               -a ID -g HOST -x SERVICE  registers under that id at a gateway, where callers find
 *                                         it. With -t it is traced. -L LIBRARY, -S OWN_NAME and
 *                                         -Q QUALITY protect it (security.h).
 *               -D DESTINATION [-t]       as the first argument: the same, as vemzop.ini says
 *               -F PROFILE [-t]           as the first argument: serves fast local calls. That
 *                                         needs their driver, zidadoz.dll, a separate product.
 *               anything else             is what a gateway has given to a program that it started:
 *                                         it leads to one connection, once. The next accept is
 *                                         refused after a second.
 *             Values may follow their letters without a blank. The service vemgwNN is the port
 *             33NN, and vemgwNNs is 48NN. An id has at most 63 characters. Unknown options are
 *             ignored: with -l in place of -L nothing is protected. ZopQapModeU (security.h) tells
 *             a function whether its call is.
 * Answers     the connection, or 0: ZopLastErrorExU says why.
 * Frees       the caller, with ZopCloseU. */
ZOP_API ZOP_USE_RESULT ZOP_HANDLE ZopAcceptU(VEM_UC** argv);

/* The same from one text without the program's name. Double quotes keep blanks. */
ZOP_API ZOP_USE_RESULT ZOP_HANDLE ZopAcceptExtU(const VEM_UC* command_line);

/* Waits for one call and serves it with the function that is installed under its name. The library
 * has some of its own, such as ZOP_PING.
 * Answers     what the function answers; ZOP_CLOSED when the caller has gone; ZOP_FAILURE when
 *             there is no such function, which the caller is told; or as ZopGetNameU.
 * Connection  without such a function as after ZopAbortU; closed when no name could be read, or
 *             when the gateway has gone: without a word that takes up to 20 minutes to notice. */
ZOP_API ZOP_RC ZopDispatchU(ZOP_HANDLE connection);

/* Receives the values and tables of the call whose name has been read. That works once a call.
 * Takes       the places of the values; one that the call lacks keeps its content. For each table
 *             that the call brings, the library makes one and stores it in ithandle; of the others
 *             ithandle becomes 0. Its lines have at least the length leng, or that of the installed
 *             structure, and may be up to eight times as long, or 4 KB: so the longer structure of
 *             a newer caller returns to it whole (in its first call only with PCS=2, client.h). If
 *             that has another byte order, or all behind the installed structure is zero, as in a
 *             line added here, the caller finds its further fields blank or 0. Of such lines
 *             ItCpyLineU and ItPutLineU copy only that length. With a length of 0 the width is the
 *             caller's word: see ItLengU.
 * Answers     ZOP_OK
 *             ZOP_INVALID_PARAMETER  a length does not fit its type, and nothing was read; or a
 *                                    received value does not fit its place
 *             ZOP_CONVERSION, ZOP_MEMORY_INSUFFICIENT, ZOP_FAILURE; the last also, with nothing
 *             read, when no call has values that are still to be received
 * Frees       the library: its tables, with the answer that is given the same array, or at once
 *             after a failure. The caller, with ItDeleteU: those of a call that ends otherwise, by
 *             ZopAbortU, by an exception without them or by no answer. Also those of
 *             ZOP_ITMODE_KEEPALIVE, and what it receives into strings (parameters.h), both also
 *             after a failure. But a table with a newitab of 0 belongs to the function that has
 *             kept it, which deletes it once: A SECOND DELETE ENDS THE PROCESS. Any other newitab
 *             means a new table, and an earlier one is still the program's to delete.
 * Connection  closed after a failure, which the caller is told, unless nothing was read.
 * A table that is kept saves traffic when the gateway has started the server: later calls may bring
 * only its changes, and get the same table again, with a newitab of 0, or a copy if they declare
 * another length; one that declares lines which it cannot have fails. So change it only between the
 * data and the answer of a call, or when the connection has ended. If it is changed and then
 * deleted between two calls, the next call with it fails. It is one with the caller's: each message
 * takes changes of either to the other, parameter or not. So hand it to another thread only
 * together with the connection. A table that the answer hasn't named, and that is neither changed
 * nor deleted, comes again in the same way: so delete it once.
 * A table of the server's own that a call back has given to the caller is one with his too, if he
 * keeps it and sends it later: changed here between two calls, it arrives with other lines than he
 * has sent, and ZOP_OK. */
ZOP_API ZOP_RC ZopGetDataU(ZOP_HANDLE connection, const ZOP_PARAMETER* importing,
                           ZOP_TABLE* tables);

/* Answers the call with its results. The answer may leave only when the server next waits: call
 * ZopListenU before any other work, and it leaves at once.
 * Takes       the values to send, and the tables of ZopGetDataU. One whose ithandle is 0 is not
 *             sent: to fill a table that the call did not bring, put in one of your own. But where
 *             the call has brought one, copy your lines into that: A TABLE THAT TAKES ITS PLACE IS
 *             DELETED IN ITS STEAD.
 * Answers     ZOP_OK, ZOP_INVALID_PARAMETER (nothing was sent), ZOP_CONVERSION, ZOP_CLOSED,
 *             ZOP_MEMORY_INSUFFICIENT or ZOP_FAILURE; the last also, with nothing sent, when no
 *             call is to be answered.
 * Frees       the library: the tables that it has made, whose ithandle becomes 0.
 * Connection  closed after a failure, unless nothing was sent. */
ZOP_API ZOP_RC ZopSendDataU(ZOP_HANDLE connection, const ZOP_PARAMETER* exporting,
                            ZOP_TABLE* tables);

/* Answers the call with an exception. A function that has tables needs the second form.
 * Takes       the key, which is sent in upper case; callers keep 32 characters of it. The tables of
 *             ZopGetDataU, whose lines are not sent; but what has been changed in one may reach the
 *             caller, unless it is of ZOP_ITMODE_BYVALUE.
 * Answers, frees and connection: as ZopSendDataU. In a transactional call the whole unit fails. */
ZOP_API ZOP_RC ZopRaiseU(ZOP_HANDLE connection, const VEM_UC* exception);
ZOP_API ZOP_RC ZopRaiseTablesU(ZOP_HANDLE connection, const VEM_UC* exception, ZOP_TABLE* tables);

/* As ZopRaiseTablesU.
 * Takes       also a message for the user of a calling system, of which 200 characters are sent. A
 *             program that calls with this library never sees it. */
ZOP_API ZOP_RC ZopRaiseErrorMessageU(ZOP_HANDLE connection, const VEM_UC* exception,
                                     ZOP_TABLE* tables, const VEM_UC* text);

/* Gives up: the caller gets ZOP_SYS_EXCEPTION with the text as its error message.
 * Takes       a text, or NULL. Of 511 characters that are sent, this library's callers get 128.
 * Connection  as after ZopCloseU. In a transactional call it stays, and the whole unit fails. */
ZOP_API void ZopAbortU(ZOP_HANDLE connection, const VEM_UC* text);

/* ---- A loop that has other work too --------------------------------------------------------- */

/* Sends what has been written, and tells without waiting whether a call, or on a client a reply,
 * has begun to arrive.
 * Answers     ZOP_OK: dispatch or receive it; ZOP_RETRY: not yet, or nothing is to come, as on a
 *             client that awaits no reply and while a call is to be answered; ZOP_CLOSED;
 *             ZOP_FAILURE. */
ZOP_API ZOP_RC ZopListenU(ZOP_HANDLE connection);

/* The same, but a registered server waits for a caller and its call. Any other connection answers
 * at once: pause before you ask again. A call that a function has left unanswered is aborted.
 * Takes       seconds, or ZOP_WAIT_FOREVER. */
enum { ZOP_WAIT_FOREVER = -1 };
ZOP_API ZOP_RC ZopWaitForRequestU(ZOP_HANDLE connection, int32_t wait_seconds);

/* ---- More on installing and registering ----------------------------------------------------- */

/* As ZopInstallFunctionU, for one connection and the transactional units that arrive on it, as long
 * as it has its handle. It replaces a function of that name that all connections had: the others
 * lose it. */
ZOP_API ZOP_RC ZopInstallFunctionExtU(ZOP_HANDLE connection, const VEM_UC* name, ZOP_ONCALL handler,
                                      const VEM_UC* documentation);

/* Removes the first function of that name, whichever connection it is for. Calls that have reached
 * it go on.
 * Answers     ZOP_OK, also when there is none. */
ZOP_API ZOP_RC ZopUninstallFunctionU(const VEM_UC* name);

/* Asks a gateway how many servers are registered under an id, and how many of them are new, wait
 * for a caller, and serve one. This and the next wait for as long as the gateway is silent.
 * Answers     ZOP_OK, or ZOP_FAILURE with the reason in *error. */
ZOP_API ZOP_RC ZopCheckRegisterServerU(const VEM_UC* program_id, const VEM_UC* gateway_host,
                                       const VEM_UC* gateway_service, uint32_t* total,
                                       uint32_t* initial, uint32_t* waiting, uint32_t* running,
                                       ZOP_ERROR_INFO_EX* error);

/* Makes a gateway end those registrations, whichever process has made them. The servers learn it as
 * ZOP_ERROR_CANCELLED, and should then end.
 * Answers     the same. */
ZOP_API ZOP_RC ZopCancelRegisterServerU(const VEM_UC* program_id, const VEM_UC* gateway_host,
                                        const VEM_UC* gateway_service, uint32_t* total,
                                        uint32_t* cancelled, ZOP_ERROR_INFO_EX* error);

/* ---- Serving by name, without installing functions ------------------------------------------ */

enum { ZOP_NAME_UNITS = 31 }; /* of a function's name with its terminator */

/* Waits for a call, or takes the one that ZOP_CALL has announced. Calls of installed functions, the
 * library's own among them, are served meanwhile.
 * Takes       a buffer for the name. A call whose name does not fit is refused as that of an
 *             unknown function.
 * Answers     ZOP_OK; ZOP_CLOSED when the caller has gone; ZOP_CONVERSION, ZOP_INVALID_PROTOCOL,
 *             ZOP_FAILURE; or the failure of an installed function. ZOP_FAILURE also on a client
 *             whose reply has come instead, and can still be received.
 * Connection  closed when no name could be read for another reason, and when it does not fit. */
ZOP_API ZOP_RC ZopGetNameU(ZOP_HANDLE connection, VEM_UC name[ZOP_NAME_UNITS]);

/* The same, but it returns after each call.
 * Answers     also ZOP_SYSTEM_CALLED: an installed function has served it, and there is no name. */
ZOP_API ZOP_RC ZopGetNameExU(ZOP_HANDLE connection, VEM_UC name[ZOP_NAME_UNITS]);

/* The same two for names of up to 512 characters. */
ZOP_API ZOP_RC ZopGetLongNameU(ZOP_HANDLE connection, VEM_UC* name, uint32_t name_units);
ZOP_API ZOP_RC ZopGetLongNameExU(ZOP_HANDLE connection, VEM_UC* name, uint32_t name_units);

/* ---- Functions whose parameters are not known beforehand ------------------------------------ */

/* Is asked where the parameter or table of that name goes, maybe more than once. The name has no
 * terminator. What it hands out must stay in place until it is asked again or the receive ends;
 * arrays until the receive ends. */
typedef int32_t (*ZOP_ON_PARAMETER)(void* user, const VEM_UC* name, uint32_t name_units,
                                    ZOP_PARAMETER** parameter, ZOP_TABLE** table);
enum {
  ZOP_TAKE_NOTHING,   /* the value is dropped; so it is with any other answer */
  ZOP_TAKE_PARAMETER, /* *parameter has been set */
  ZOP_TAKE_TABLE,     /* *table has been set */
  ZOP_TAKE_ARRAYS     /* both are arrays as for ZopGetDataU; the callback is not asked again */
};

/* As ZopGetDataU.
 * Takes       a callback in place of the arrays, and its first argument.
 * Frees       the caller, after a failure: the tables in the entries of ZOP_TAKE_TABLE. */
ZOP_API ZOP_RC ZopDynamicGetDataU(ZOP_HANDLE connection, ZOP_ON_PARAMETER on_parameter, void* user);

/* For a front end, inside that callback: installs the structure that the partner has described for
 * the value that it is about to send.
 * Takes       a table with lines of at least 140 bytes, which gets a line for each field. Lines
 *             that exist already name their fields, with 30 characters from byte 60 on.
 * Answers     ZOP_OK with the value's length in lengths[0] and its type; ZOP_CALL_NOT_SUPPORTED
 *             when there is no description; ZOP_INVALID_PARAMETER, ZOP_MEMORY_INSUFFICIENT,
 *             ZOP_FAILURE. */
ZOP_API ZOP_RC ZopGetMetaDaten4GUIU(ZOP_HANDLE connection, ITAB_H fields, uint32_t lengths[3],
                                    ZOP_TYPEHANDLE* type);

/* ---- Other programs ------------------------------------------------------------------------- */

/* Starts a program and does not wait for it. It is no child of the caller, and has neither its
 * terminal nor its open files. But a caller that is the first process of a container inherits it:
 * have an init there, or wait for it.
 * Takes       the program and its arguments, separated by blanks; double quotes keep blanks, and \"
 *             is a double quote. No shell is involved. A buffer for the reason, or NULL.
 * Answers     0, or 1 when it could not be started. So it is with "$SHELL/" and a document. */
ZOP_API int32_t ZopExecProgramU(const VEM_UC* command, VEM_UC* error, uint32_t error_units);

/* ---- Older forms ---------------------------------------------------------------------------- */

/* As ZopGetDataU and ZopSendDataU.
 * Takes       the arrays in one record. */
ZOP_API ZOP_RC ZopGetDataExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters);
ZOP_API ZOP_RC ZopSendDataExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters);

#ifdef __cplusplus
}
#endif

#endif
