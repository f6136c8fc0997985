/* front_end.h
 * Functions of a system may show screens in a front end beside the connection. USE_DIRODI in the
 * connect string has one started; these calls are for programs that want to start it themselves.
 * For a connection without such a wish a client starts none. A server starts one for a caller only
 * if $DIRODI names it or ZopAllowStartProgramU (security.h) allows "dirodi".
 *
 * The library brings no front end. It starts "dirodi" from the PATH, or at a system's request the
 * program that $DIRODI names, and waits up to three minutes for a line on its standard output:
 * "ZOP_OK", "ZOP_OK." with a connect string, of which 265 characters count, or "ZOP_ERROR=" with a
 * message. Without a line end, the answer counts when a second has passed.
 */
#ifndef ZOP_FRONT_END_H
#define ZOP_FRONT_END_H

#include "zop/errors.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { ZOP_GUI_CONNECT_UNITS = 513, ZOP_GUI_MESSAGE_UNITS = 129 }; /* with their terminators */

/* Asks the system for a front end. With ZOP_GUI_BY_PROGRAM no connection of the process can have
 * one started by the library until this call returns.
 * Takes       a ZOP_GUI_BY_; whether the debugger is wanted; 1 for a front end that is shown, 2 for
 *             one that is hidden after each call; with ZOP_GUI_BY_PROGRAM, "PROGID=... GWHOST=...
 *             GWSERV=..." for one on another host, or NULL; a record for the reason, or NULL.
 * Answers     ZOP_OK. If the connect string is not empty then, the system waits: start the front
 *             end with it and call ZopGuiReturnU. It may hold the passwords of routers.
 *             ZOP_FAILURE, ZOP_INVALID_HANDLE, ZOP_INVALID_PARAMETER, or as ZopCallReceiveU.
 * Connection  as after ZopCloseU when a front end on another host was there already, and when the
 *             system asks for anything else. Closed after a time-out (ZOP_CANCELED). */
enum { ZOP_GUI_BY_LIBRARY, ZOP_GUI_BY_PROGRAM };
ZOP_API ZOP_RC ZopGuiPrepareU(ZOP_HANDLE connection, int32_t mode, int32_t debug, int32_t use_gui,
                              const VEM_UC* remote_front_end,
                              VEM_UC connect_string[ZOP_GUI_CONNECT_UNITS],
                              ZOP_ERROR_INFO_EX* error);

/* Starts the front end with a command line, such as that connect string.
 * Takes       places for the two texts that ZopGuiReturnU needs. The message stays empty when the
 *             front end has been started. */
ZOP_API void ZopGuiStartU(const VEM_UC* command_line, VEM_UC message[ZOP_GUI_MESSAGE_UNITS],
                          VEM_UC connect_string[ZOP_GUI_CONNECT_UNITS]);

/* Tells the waiting system how the start has gone, and waits until it has finished.
 * Answers and connection: as ZopSendDataU and ZopReceiveU. */
ZOP_API ZOP_RC ZopGuiReturnU(ZOP_HANDLE connection, const VEM_UC* message,
                             const VEM_UC* connect_string, ZOP_ERROR_INFO_EX* error);

/* Answers     1 when the partner has started a front end for the connection, or the library has
 *             prepared one with ZOP_GUI_BY_LIBRARY; else 0. */
ZOP_API int32_t ZopGuiCheckU(ZOP_HANDLE connection);

#ifdef __cplusplus
}
#endif

#endif
