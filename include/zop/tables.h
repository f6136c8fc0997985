/* tables.h
 * An internal table holds any number of lines of one fixed width: rows that a program fills, reads
 * and hands to remote functions, and that the library fills with their results.
 *
 *     ITAB_H table = ItCreateU(u"FLIGHTS", sizeof(struct Flight), 0, 0);
 *     struct Flight *flight = (struct Flight *)ItAppLineU(table);
 *     flight->seats = 180;
 *     ItDeleteU(table);
 *
 * Lines are numbered from 1. Inserting and deleting is fast anywhere in a table of any size, since
 * lines never move in memory: the address of a line stays good until that line is deleted or the
 * table is emptied or deleted. It is aligned to 8 bytes when the line width is a multiple of 8.
 *
 * A table belongs to the thread that has last changed it through these functions, or named it in a
 * call. Partners that keep a copy of it may change it in any call of that thread. In a call of
 * another thread, or once another thread has read the table, their changes reach it only if the
 * call names it. Else they are lost, and the next call that names the table brings the partner its
 * lines.
 *
 * It may be handed to another thread with the usual synchronisation, by itself or with connections.
 * The addresses of its lines don't tell the library of that: the new thread calls a function first.
 * One that a server keeps between its calls (ZOP_ITMODE_KEEPALIVE), or has not named in its answer,
 * goes to another thread only together with its connection: THE NEXT CALL MAY CHANGE IT. To hand a
 * call's table on by itself, get it with ZOP_ITMODE_BYVALUE.
 *
 * A handle of 0 is an empty table that takes no lines. Memory that runs out while a table grows is
 * a runtime error, and so is a line width of 0.
 */
#ifndef ZOP_TABLES_H
#define ZOP_TABLES_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Makes an empty table for lines of width bytes. expected is the number of lines it will probably
 * hold, or 0 when that is not known. The name and the memo only show in traces. Answers the table,
 * which the caller deletes with ItDeleteU, or 0 when memory is short. */
ZOP_API ITAB_H ItCreateU(const VEM_UC* name, uint32_t width, uint32_t expected, uint32_t memo);

/* Deletes the table with all its lines. The handle is no longer valid. Answers 0. */
ZOP_API int32_t ItDeleteU(ITAB_H table);

/* Deletes all lines and gives their memory back. The table can be filled again. Answers 0. */
ZOP_API int32_t ItFreeU(ITAB_H table);

/* Answers the address of a line for reading, or 0 when there is no such line. */
ZOP_API void* ItGetLineU(ITAB_H table, uint32_t line);

/* Copies a line to target, which has room for its width. In a table that the library has made for a
 * server, this and the next copy no more than the length that the server has declared. Answers 0,
 * or -1 when there is no such line. */
ZOP_API int32_t ItCpyLineU(ITAB_H table, uint32_t line, void* target);

/* Whoever moves or sorts the lines of such a table must move all of each, ItLengU bytes through
 * ItGetLineU and ItGupLineU. Else fields that only a newer caller knows return to it in the wrong
 * lines. */

/* Replaces the content of a line by that of source, which has its width. Answers 0, or -1 when
 * there is no such line. */
ZOP_API int32_t ItPutLineU(ITAB_H table, uint32_t line, const void* source);

/* Answers the address of a line whose content the caller is going to change, or 0 when there is no
 * such line. Only changes made this way, or by ItPutLineU, reach a partner that keeps a copy of the
 * table. */
ZOP_API void* ItGupLineU(ITAB_H table, uint32_t line);

/* Inserts a new line before the given one, or at the end for the number behind the last. The lines
 * behind it move up by one. Answers the address of the new line, which is filled with zeros, or 0
 * for any other number. */
ZOP_API void* ItInsLineU(ITAB_H table, uint32_t line);

/* Appends a new line and answers its address. The line is filled with zeros. */
ZOP_API void* ItAppLineU(ITAB_H table);

/* Deletes a line. The lines behind it move down by one. Answers 0, or 1 when there is no such
 * line. */
ZOP_API int32_t ItDelLineU(ITAB_H table, uint32_t line);

/* Answers the number of lines. */
ZOP_API uint32_t ItFillU(ITAB_H table);

/* Answers the width of a line in bytes. */
ZOP_API uint32_t ItLengU(ITAB_H table);

/* Keeps a name and an address of the caller's with the table, until it is emptied or deleted.
 * Neither is copied. Answers 0. */
ZOP_API int32_t ItRegTableU(ITAB_H table, const VEM_UC* name, void* user);

/* Stores the address given to ItRegTableU in *user, or 0 when there was none. Answers 0. */
ZOP_API int32_t ItUserDataU(ITAB_H table, void** user);

#ifdef __cplusplus
}
#endif

#endif
