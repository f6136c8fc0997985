/* client.h
 * Calling a function of a partner.
 *
 *     ZOP_ERROR_INFO_EX error;
 *     const VEM_UC *adder = u"TYPE=E TPNAME=adder GWHOST=host GWSERV=3300 PCS=2";
 *     ZOP_HANDLE connection = ZopOpenExU(adder, &error);
 *     if (connection == 0) return tell(error.message);
 *
 *     int32_t a = 2, b = 3, sum;
 *     const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
 *                                        ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
 *     const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
 *     VEM_UC *exception;
 *     ZOP_RC rc = ZopCallReceiveU(connection, u"Z_ADD", importing, exporting, NULL, &exception);
 *     if (rc != ZOP_OK) ZopLastErrorExU(&error);
 *     ZopCloseU(connection);
 *
 * The words are those of the called function: it imports what the caller sends and exports what the
 * caller receives. Changing parameters and tables go both ways. Any array may be NULL.
 *
 * A connection has one call at a time. While a reply is outstanding, other calls are refused with
 * ZOP_FAILURE, and so is a receive when none is: nothing is sent or lost, and the last error says
 * why. Whoever has opened a connection begins. The partner calls while it serves a call: a program
 * that wants to call first lets its caller make one call, and calls back in that as often as it
 * likes.
 *
 * Give each thread that calls a connection of its own: a call amid another thread's is refused too.
 * But while one waits for the partner, another may close, abort or cancel: the first one's function
 * then fails at once, and the connection ends.
 *
 * Whatever takes a connection and answers a ZOP_RC may also answer ZOP_NOT_INITIALIZED,
 * ZOP_NOT_OWNER or ZOP_INVALID_HANDLE, and has then done nothing. A connection that a failure has
 * closed keeps its handle until ZopCloseU, or until the thread asks for its last error (errors.h).
 * ZopCloseU is safe even then, however late it comes: no other connection gets the handle before,
 * unless some 300 others have failed since and none was closed.
 */
#ifndef ZOP_CLIENT_H
#define ZOP_CLIENT_H

#include "zop/errors.h"
#include "zop/parameters.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- What most programs need ---------------------------------------------------------------- */

/* Opens a connection and logs on. Unknown keywords are ignored. User and password are cut to 12 and
 * 8 characters, but names that say where the connection leads must fit.
 *
 *     ASHOST=host SYSNR=00 CLIENT=001 USER=me PASSWD="a b" LANG=EN   an application server
 *     Y5NAME=TST MSHOST=host GROUP=PUBLIC CLIENT=001 USER=...        a server of a logon group
 *     TYPE=E GWHOST=host GWSERV=3300 PCS=2 TPNAME=program.id         a registered program
 *     TYPE=E GWHOST=host GWSERV=3300 PCS=2 TPHOST=host TPNAME=/path  one that the gateway starts
 *     DEST=NAME CLIENT=001 USER=...                                  a section of vemzop.ini
 *
 * ASHOST, MSHOST and GWHOST also take a route through routers, with or without their ports and
 * passwords: /H/router/S/3299/W/password/H/host.
 *
 * PCS=2 says that the partner has two bytes a character, as all programs of this library have.
 * Without it the first call is made in a code page of one byte. What that lacks ARRIVES AS '#', and
 * the answer is ZOP_OK; only ZOP_IGNORE_CONV_ERROR=0 in the environment makes such a call fail.
 *
 * A registered program ends the connection with its reply, and goes on to its next caller. For more
 * than one call, first call its function ZOP_SET_REG_SERVER_PROPERTY with 'Y' in EXCLUSIV, a
 * ZOPTYPE_CHAR of one unit: it then serves nobody else. Call it again with 'N' before you close. A
 * connection that is closed before a reply has ended it, also without any call or with a unit that
 * is not confirmed (transactions.h), takes the program's registration along: until that is back,
 * the opens of others fail.
 *
 * An open has no time limit once the gateway has answered: while all programs of that id are busy,
 * it waits for minutes. Calls have none either, but a gateway that has gone without a word, or a
 * firewall that has forgotten the connection, ends them within 20 minutes. Where no name server
 * answers and /etc/hosts lacks this host's own name, the first open or accept of each process takes
 * ten seconds, also to a numeric address.
 *
 * A group is PUBLIC unless named. GROUP=any is the first one that the message server lists (with
 * QAP_MODE=1 a name like any other); GROUP=_A_N_Y_ leaves the choice of the server to it. The
 * message server listens at the port MSSERV=, or else at the service of /etc/services that has the
 * system's name (vemmsTST). It has ten seconds for each answer, and in all a minute and a second
 * for each server that it lists, or eleven minutes. What it says of the group is kept for as many
 * seconds and logons as it allows, and a host's address for a day, or until a connect to it fails.
 *
 * If the chosen server is down, the open fails. The next open gets another one where the group
 * takes turns; where it takes the best, that may be the same one dozens of times. The server's port
 * must have four digits. Its gateway has the port 100 above that, mostly 33NN; a protected open
 * goes to 48NN, where NN are the server's last two digits.
 *
 * QAP_MODE=1 protects the connection (security.h). Beside DEST, the string's TRACE and MSSERV are
 * ignored, and PCS, ICCE and CFIT hold only where the ini file has none. Protection is asked for in
 * that file.
 *
 * Takes       pairs, separated by blanks, tabs, line ends, commas or semicolons; a value that holds
 *             one of these stands in double quotes. Leave out a keyword that has no value:
 *             "PASSWD= LANG=EN" is refused. A password travels scrambled with a table of this
 *             library's own, so only its own servers can read it. Keywords may have any case.
 *             Further ones:
 *             TRACE=1          write a trace of this connection
 *             LCHECK=0         do not try the logon now; the first call does
 *             NEWPASS=         change the password; the new one cannot begin with a blank
 *             TOUPPER=0        user and both passwords keep their case; else they become upper case
 *             LANG=            only the first two letters count: the language's ISO code
 *             COMM_CP=         the code page of a partner with one byte a character (see below)
 *             ICCE=1 CFIT=2b   characters without a counterpart become this one (hexadecimal);
 *                              without CFIT, always #
 *             MYVEMSSO2= X509CERT= EXTIDDATA= EXTIDTYPE=      other ways to log on
 *             ALIAS_USER=      the user's other name, beside USER and PASSWD
 *             TRUSTED=1        log on as the process's user (logon.h)
 *             VEMLOGON_ID=     an entry of vemlogon.ini that supplies what the string leaves out
 *             GETSSO2=1        ask for a logon ticket (logon.h)
 *             USE_DIRODI=1     with a front end (front_end.h)
 *             WAN_CONN=1       the line is slow
 *             IDLE_TIMEOUT=    in seconds
 *             And a record for the reason of a failure, or NULL.
 * Answers     the connection, or 0. The error's group tells a fault of the string
 *             (ZOP_ERROR_PROGRAM) from one of the way (ZOP_ERROR_COMMUNICATION) or of the logon
 *             (ZOP_ERROR_LOGON_FAILURE, as which a fault of the ini file counts too). With
 *             ZOP_ERROR_BUSY nobody was there to take the call, and a later open may succeed.
 *             A process has room for 100 connections through gateways, or for $CPIC_MAX_CONV. A
 *             registered server takes two of them while it serves a caller.
 * Frees       the caller, with ZopCloseU. A failure leaves nothing open. */
ZOP_API ZOP_USE_RESULT ZOP_HANDLE ZopOpenExU(const VEM_UC* connect_string,
                                             ZOP_ERROR_INFO_EX* error);

/* The two ini files. Where everybody may write in the working directory, those in it must belong to
 * the own user, to root or to the directory's owner, or the open fails. In a program that has the
 * rights of another user, they must always belong to that user or to root.
 *
 * vemzop.ini lies in the working directory, unless $ZOP_INI names another file or its directory. A
 * section goes from its DEST line to the next. Lines that begin with a blank, *, /, # or ; are
 * comments, and unknown keywords are ignored. But the open fails when a keyword of protection is
 * indented, has other signs in it (QAP-MODE=1) or lacks the = before its value. Any other spelling
 * (QAP_MOD=1) is an unknown keyword, and leaves the connection in the clear: ZopQapModeU tells. No
 * line that counts may exceed 256 characters. With this section, a client opens
 * "TYPE=E DEST=ADDER", and a server registers with "-D ADDER":
 *
 *     DEST=ADDER
 *     TYPE=R
 *     PROGID=adder
 *     GWHOST=host
 *     GWSERV=3300
 *     PCS=2
 *
 * TYPE is R for a registered program; E for one that the gateway starts (TPHOST and TPNAME in place
 * of PROGID); A for an application server (ASHOST, SYSNR); B for a logon group (MSHOST, Y5NAME,
 * GROUP; there is no MSSERV, but a Y5NAME of four digits is the port).
 *
 * vemlogon.ini is $VEMLOGON_INI_FILE, or else lies in the working directory, in $ZOP_LOGON_INI_PATH
 * or in /etc/zop. It has a section for each field, and a line in it for each entry. This is what
 * VEMLOGON_ID=Production finds:
 *
 *     [Description]
 *     Item1=Production
 *     [System]
 *     Item1=3
 *     [Server]
 *     Item1=host
 *     [Database]
 *     Item1=00
 *     [Client]
 *     Item1=001
 *
 * Whoever changes such a file while programs run writes a new one, and renames it to the old name:
 * nobody then finds half of it, or none. Name vemlogon.ini by $VEMLOGON_INI_FILE: while one of its
 * other places lacks it, an entry of the same name in the next place counts. */

/* Partners with one byte a character. COMM_CP= in the connect string says which code page they
 * have; LANG= does not, and no section of vemzop.ini can:
 *
 *     1100 Western, without the euro sign   1804 Hebrew           8400 Chinese, simplified
 *     1160 Western, with it                 8000 Japanese         8300 Chinese, traditional
 *     1404 Eastern Europe                   8500 Korean           4110 UTF-8
 *
 * In structures and tables, a text has as many bytes there as it has units here. A kanji takes two,
 * and in UTF-8 three. WHAT HAS NO ROOM IS CUT, with ZOP_OK, whatever ZOP_IGNORE_CONV_ERROR says. If
 * the partner's field is longer, describe it by ZopInstallUnicodeStructureU (c1_length). */

/* Calls a function and waits for its reply. Without a place for the exception, an exception closes
 * the connection.
 * Takes       the values to send, the places of those to receive, tables that the caller has made,
 *             and the place for an exception's key. A table takes its lines along: if you use it
 *             again, empty it first (ItFreeU). A parameter that the reply lacks keeps its content;
 *             one that the caller has not listed is dropped.
 * Answers     ZOP_OK
 *             ZOP_EXCEPTION          the function has raised the exception *exception
 *             ZOP_CALL               the function calls back: serve that call (server.h), then go
 *                                    on waiting with ZopReceiveU. Before another call, or the
 *                                    answer of a function that has called, it must be served, or
 *                                    else refused with ZopAbortU or ZopCancelU.
 *             ZOP_SYS_EXCEPTION      the partner, or the way to it, has failed
 *             ZOP_CLOSED             the connection has ended, now or before
 *             ZOP_INVALID_PARAMETER  a length does not fit its type, and nothing was sent; or a
 *                                    received value does not fit its place
 *             ZOP_CONVERSION         a received text has no form here
 *             ZOP_FAILURE            the call could not be sent, or memory is short; or it was
 *                                    refused, as the top of this file says
 * Frees       the caller: its tables, and what it receives into strings (parameters.h). The key is
 *             the library's, and good until this thread's next receive.
 * Connection  stays open after the first three answers and when nothing was sent; else closed. The
 *             tables may then be empty or hold a part of the reply: to repeat the call, fill them
 *             anew first. */
ZOP_API ZOP_RC ZopCallReceiveU(ZOP_HANDLE connection, const VEM_UC* function,
                               const ZOP_PARAMETER* importing, const ZOP_PARAMETER* exporting,
                               ZOP_TABLE* tables, VEM_UC** exception);

/* The same with a time limit, which holds until the partner begins to answer or to call back. It
 * does not hold while the call is being sent: one of more than 64 KB waits for as long as the
 * partner reads nothing.
 * Answers     also ZOP_TIMEOUT. The partner may still carry the call out.
 * Connection  closed after ZOP_TIMEOUT. */
ZOP_API ZOP_RC ZopCallReceiveTimedU(ZOP_HANDLE connection, const VEM_UC* function,
                                    const ZOP_PARAMETER* importing, const ZOP_PARAMETER* exporting,
                                    ZOP_TABLE* tables, VEM_UC** exception, uint32_t milliseconds);

/* Ends a connection, for other threads too: a function that waits there fails at once. But an
 * answer that is being written leaves first, as long as the caller goes on taking it; one that is
 * not begun is lost. No silent partner holds this up for more than three seconds, and none that
 * sends slowly for more than thirty.
 * 0 ends all, and every wait for a caller, for which it takes a tenth of a second. That includes
 * the servers of other parts of the program: a part that only calls closes by its handles. But a
 * thread that serves a call, is in a function or awaits a reply finishes that, and only its next
 * function fails. 0 DOES NOT WAIT FOR IT: join the threads before main returns. If a partner stands
 * still amid a message, only a close by the handle ends the connection.
 * Takes       any handle; one that is not in use is ignored.
 * Connection  closed, and its handle may be given to a later one. */
ZOP_API void ZopCloseU(ZOP_HANDLE connection);

/* ---- A call in two steps -------------------------------------------------------------------- */

/* Makes a call and does not wait, unless more than 64 KB are on their way to a gateway that reads
 * nothing. One of up to 16 KB may leave only when ZopReceiveU waits for its reply. To have several
 * partners work at the same time, let ZopListenU (server.h) follow each ZopCallU: that sends it.
 * Takes       as ZopCallReceiveU.
 * Answers     ZOP_OK, ZOP_INVALID_PARAMETER (nothing was sent), ZOP_CLOSED or ZOP_FAILURE.
 * Connection  closed after ZOP_FAILURE, unless the call was refused. */
ZOP_API ZOP_RC ZopCallU(ZOP_HANDLE connection, const VEM_UC* function,
                        const ZOP_PARAMETER* importing, ZOP_TABLE* tables);

/* Waits for the reply to a call. Calls back to installed functions are served meanwhile.
 * Takes, answers, frees and connection: as ZopCallReceiveU. The tables are those of the call. They
 * may have changed since, or be in other calls: the reply takes the place of all their lines. One
 * that is left out here stays as it is, so it may be another thread's by now. But leave the tables
 * of earlier calls as they are meanwhile: if the server has kept one and calls back with it, it
 * arrives with other lines than were sent, and ZOP_OK. */
ZOP_API ZOP_RC ZopReceiveU(ZOP_HANDLE connection, const ZOP_PARAMETER* exporting, ZOP_TABLE* tables,
                           VEM_UC** exception);

/* ---- With changing parameters --------------------------------------------------------------- */

/* As the three above.
 * Takes       also parameters that are sent and then overwritten by the reply.
 * Answers     in place of ZOP_FAILURE the reason where one is known: ZOP_MEMORY_INSUFFICIENT,
 *             ZOP_CONVERSION or ZOP_CLOSED. */
ZOP_API ZOP_RC ZopCallReceiveExU(ZOP_HANDLE connection, const VEM_UC* function,
                                 const ZOP_PARAMETER* importing, const ZOP_PARAMETER* exporting,
                                 const ZOP_PARAMETER* changing, ZOP_TABLE* tables,
                                 VEM_UC** exception);
ZOP_API ZOP_RC ZopCallExU(ZOP_HANDLE connection, const VEM_UC* function,
                          const ZOP_PARAMETER* importing, const ZOP_PARAMETER* changing,
                          ZOP_TABLE* tables);
ZOP_API ZOP_RC ZopReceiveExU(ZOP_HANDLE connection, const ZOP_PARAMETER* exporting,
                             const ZOP_PARAMETER* changing, ZOP_TABLE* tables, VEM_UC** exception);

/* ---- The connection ------------------------------------------------------------------------- */

/* Breaks off the running call, if there is one. Success is ZOP_CANCELED, not ZOP_OK. The function
 * runs on to its end, and its answer is dropped. One that calls back waits there until the
 * connection ends; but when ZOP_CALL has told of that, the call back is refused, and the connection
 * ends. So does a protected one, and one on which another thread waits for its partner. Within a
 * function there is nothing to break off, nor while another thread reads or answers a call. It
 * waits for the gateway to confirm, without a limit unless the connection is to end.
 * Takes       a ZOP_CANCEL_.
 * Answers     ZOP_CANCELED; ZOP_CLOSED when the connection has ended, as asked for or not;
 *             ZOP_CALL_NOT_SUPPORTED when its transport cannot cancel, or a server calls back;
 *             ZOP_FAILURE.
 * Connection  stays open after ZOP_CANCELED and ZOP_CALL_NOT_SUPPORTED; else it has ended. But two
 *             kinds of program end it after ZOP_CANCELED, so that the next call fails: a registered
 *             one that serves others too (ZopOpenExU), and one that was still reading the call. */
enum { ZOP_CANCEL_HARD, ZOP_CANCEL_SOFT, ZOP_CANCEL_CLOSE };
ZOP_API ZOP_RC ZopCancelU(ZOP_HANDLE connection, uint32_t cancel_type);

/* Makes the partner forget what earlier calls have left with it, as before another user's calls.
 * Answers     ZOP_OK; ZOP_CLOSED when the partner cannot do that, or the connection had ended; or
 *             the failure of the call that asks for it.
 * Connection  after ZOP_CLOSED as after ZopCloseU. */
ZOP_API ZOP_RC ZopCleanupContextU(ZOP_HANDLE connection);

/* Tells whether a connection can be used, as far as this side knows. Nothing is sent, and the
 * thread's last error stays as it is.
 * Takes       a record for the reason, or NULL.
 * Answers     ZOP_OK, ZOP_CLOSED or ZOP_INVALID_HANDLE. */
ZOP_API ZOP_RC ZopIsValidHandleU(ZOP_HANDLE connection, ZOP_ERROR_INFO_EX* error);

/* Switches the conversion of received texts; the next message tells the partner. While it is off, a
 * ZOPTYPE_CHAR value that arrives stays as it came, at both ends. All that is sent is still
 * converted, and so are other types, structures and tables: for bytes there is ZOPTYPE_BYTE.
 * Takes       ZOP_CONVERSION_OFF, or any other number for on.
 * Answers     ZOP_OK.
 * Connection  from now on its tables travel whole, and no longer as their changes. */
enum { ZOP_CONVERSION_ON, ZOP_CONVERSION_OFF };
ZOP_API ZOP_RC ZopCharConversionU(ZOP_HANDLE connection, int32_t mode);

/* Sends an id of the caller's with the next message, by which systems follow a call on its way.
 * Takes       bytes, which are copied. A length of 0 withdraws an id that has not left yet.
 * Answers     ZOP_OK, ZOP_INVALID_PARAMETER (no bytes) or ZOP_MEMORY_INSUFFICIENT. */
ZOP_API ZOP_RC ZopSetClientIdExU(ZOP_HANDLE connection, const void* id, uint32_t id_bytes);

/* ---- Older forms ---------------------------------------------------------------------------- */

/* As ZopCallReceiveU, ZopCallU and ZopReceiveU.
 * Takes       the arrays in one record, and a buffer that the exception's key is copied to, or
 *             NULL.
 * Connection  stays open after an exception, also without a buffer. */
ZOP_API ZOP_RC ZopCallReceiveExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters,
                                  const VEM_UC* function, VEM_UC exception[ZOP_KEY_UNITS]);
ZOP_API ZOP_RC ZopCallExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters,
                           const VEM_UC* function);
ZOP_API ZOP_RC ZopReceiveExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters,
                              VEM_UC exception[ZOP_KEY_UNITS]);

#ifdef __cplusplus
}
#endif

#endif
