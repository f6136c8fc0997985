/* parameters.h
 * The arrays that describe the values and tables of a call (their records stand in types.h), and
 * the memory of values of any length. Nothing here touches a connection.
 *
 *     VEM_UC city[20];
 *     char *note = NULL;
 *     const ZOP_PARAMETER values[] = {ZOP_PARAM(u"CITY", ZOPTYPE_CHAR, city),
 *                                     ZOP_PARAM(u"NOTE", ZOPTYPE_STRING, note), ZOP_PARAM_END};
 *     ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"FLIGHTS", flight_type, sizeof(struct Flight), table),
 *                           ZOP_TABLE_END};
 */
#ifndef ZOP_PARAMETERS_H
#define ZOP_PARAMETERS_H

#include <stddef.h>

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Initialisers ----------------------------------------------------------------------------
 * They work out the lengths, so the name must be a literal and the variable the value itself, not a
 * pointer to it. It must not be const, even if it is only sent. That of a ZOPTYPE_STRING must be a
 * char*: an array of char compiles, and crashes. Every array needs its end. A server gives NULL for
 * the table. */
/* clang-format off */
#define ZOP_LITERAL_UNITS(literal) (sizeof(u"" literal) / sizeof(VEM_UC) - 1)

#define ZOP_PARAM(name, type, variable) \
  {name, ZOP_LITERAL_UNITS(name), type, sizeof(variable), &(variable)}
#define ZOP_PARAM_END {NULL, 0, 0, 0, NULL}

#define ZOP_TABLE_PARAM(name, line_type, line_bytes, table) \
  {name, ZOP_LITERAL_UNITS(name), line_type, line_bytes, table, ZOP_ITMODE_BYREFERENCE, 0}
#define ZOP_TABLE_END {NULL, 0, 0, 0, NULL, 0, 0}

/* Empty values. Receiving into a ZOP_BLOB that is only zeroed is a runtime error. */
#define ZOP_XSTRING_INIT {0, NULL}
#define ZOP_BLOB_INIT {9, ZOPTYPE_BYTE, 0, NULL}
/* clang-format on */

/* ---- Values of any length --------------------------------------------------------------------
 * A received ZOPTYPE_STRING is a new buffer, which the caller frees with ZopFreeStringU; the
 * pointer that stood there before is overwritten, not freed. A ZOP_XSTRING or ZOP_BLOB is resized
 * to what it receives, so it must be empty or have its bytes from the functions below; the caller
 * frees it by resizing it to 0. What is only sent may lie anywhere. */

/* Makes a string.
 * Answers     that many bytes and one for the terminator, all zero; NULL when memory is short.
 * Frees       the caller, with ZopFreeStringU, which ignores NULL. */
ZOP_API ZOP_USE_RESULT char* ZopAllocStringU(uint32_t length_bytes);
ZOP_API void ZopFreeStringU(char* string);

/* Gives a value that many bytes and keeps those that fit. A size of 0 or less frees them.
 * Answers     ZOP_OK, or ZOP_MEMORY_INSUFFICIENT and the value is empty. */
ZOP_API ZOP_RC ZopResizeXStringU(ZOP_XSTRING* value, int32_t size_bytes);

/* The same for a ZOP_BLOB, which must have begun as ZOP_BLOB_INIT.
 * Answers     ZOP_OK, or ZOP_FAILURE when memory is short. */
ZOP_API ZOP_RC ZopResizeBlobU(ZOP_BLOB* value, uint32_t size_bytes);

/* ---- XML documents ---------------------------------------------------------------------------
 * The address of a ZOPTYPE_XMLDATA is that of a char*, and its length counts the bytes behind that
 * pointer, so ZOP_PARAM does not fit. The bytes are UTF-8 and travel unchanged; without any,
 * nothing is sent. The entry's name does not travel: a document goes to the entry that is named as
 * its root element, in the same case, else to the one with the empty name, else it is dropped in
 * silence. A root with attributes or blanks in its start tag finds only the empty name.
 *
 *     const char *text = "<ORDER>42</ORDER>";
 *     char *order = NULL;
 *     ZOP_PARAMETER sent[] = {{u"ORDER", 5, ZOPTYPE_XMLDATA, 17, &text}, ZOP_PARAM_END};
 *     ZOP_PARAMETER received[] = {{u"ORDER", 5, ZOPTYPE_XMLDATA, 0, &order}, ZOP_PARAM_END};
 *
 * A receive may write the entry's length, so the array must not be const. Eight zeros follow each
 * document. Where the length is
 *   0            the document comes in a new block, and the length becomes that block's size. The
 *                caller frees it with ZopFreeStringU, also after a receive that has failed later,
 *                and sets the length back to 0 before the entry is used again.
 *   more         it is copied into the caller's block, which must have room for the zeros too.
 *   more, and the name is empty
 *                it is appended to the string in the caller's block, which grows as needed and must
 *                therefore come from ZopAllocStringU or an earlier receive.
 * A block that is too small, an entry of another type and a document without a readable root fail
 * the receive with ZOP_INVALID_PARAMETER and close the connection. So does a connection that is
 * lost within a document. A place that a parameter space keeps (below) always has the length 0. */

/* ---- Parameter spaces ------------------------------------------------------------------------
 * Arrays for programs that learn their parameters while they run. Here the words are the program's
 * own: it sends its exports and receives its imports. Indexes count from 0, and an array ends at
 * the first entry that is not filled. Names are copied and need no terminator. */
typedef struct {
  uint32_t exports;
  ZOP_PARAMETER* export_params;
  uint32_t imports;
  ZOP_PARAMETER* import_params;
  uint32_t tables;
  ZOP_TABLE* table_params;
} ZOP_PARAM_SPACE;

/* Makes a space with that many empty entries.
 * Answers     NULL when memory is short.
 * Frees       the caller, with ZopFreeParamSpaceU. */
ZOP_API ZOP_USE_RESULT ZOP_PARAM_SPACE* ZopAllocParamSpaceU(uint32_t exports, uint32_t imports,
                                                            uint32_t tables);

/* Answers     ZOP_OK, or ZOP_FAILURE for NULL.
 * Frees       the space with its copies and buffers; not its tables, nor what strings point to. */
ZOP_API ZOP_RC ZopFreeParamSpaceU(ZOP_PARAM_SPACE* space);

/* Each fills one entry, in place of what it held.
 * Takes       a value to send, which is copied; the caller's place for one to receive; the length
 *             of a place that the space is to keep; a table, which stays the caller's. Of a string,
 *             ZOP_XSTRING or ZOP_BLOB only the pointer or record is kept, whatever the length.
 * Answers     ZOP_OK; ZOP_FAILURE for an index beyond the array, and in the third for a length of
 *             0; ZOP_MEMORY_INSUFFICIENT. */
ZOP_API ZOP_RC ZopAddExportParamU(ZOP_PARAM_SPACE* space, uint32_t index, const VEM_UC* name,
                                  uint32_t name_units, ZOP_TYPEHANDLE type, uint32_t value_bytes,
                                  const void* value);
ZOP_API ZOP_RC ZopAddImportParamU(ZOP_PARAM_SPACE* space, uint32_t index, const VEM_UC* name,
                                  uint32_t name_units, ZOP_TYPEHANDLE type, uint32_t value_bytes,
                                  void* target);
ZOP_API ZOP_RC ZopDefineImportParamU(ZOP_PARAM_SPACE* space, uint32_t index, const VEM_UC* name,
                                     uint32_t name_units, ZOP_TYPEHANDLE type,
                                     uint32_t value_bytes);
ZOP_API ZOP_RC ZopAddTableU(ZOP_PARAM_SPACE* space, uint32_t index, const VEM_UC* name,
                            uint32_t name_units, ZOP_TYPEHANDLE line_type, uint32_t line_bytes,
                            ITAB_H table);

/* Fetches a received value, once: the entry must be filled again before the next receive.
 * Takes       a target with room for the entry's length, or for such a pointer or record.
 * Answers     ZOP_OK, or ZOP_FAILURE when there is no such value, or no target.
 * Frees       the place that ZopDefineImportParamU has made. */
ZOP_API ZOP_RC ZopGetImportParamU(ZOP_PARAM_SPACE* space, uint32_t index, void* target);

/* Answers     the entry's table; NULL when it has none, or there is no such entry. */
ZOP_API ITAB_H ZopGetTableHandleU(const ZOP_PARAM_SPACE* space, uint32_t index);

/* ---- Older forms ---------------------------------------------------------------------------- */

/* The arrays of one side of a call. */
typedef struct {
  void* unused1;
  const ZOP_PARAMETER* send;
  void* unused2;
  const ZOP_PARAMETER* receive;
  void* unused3;
  ZOP_TABLE* tables;
} ZOP_EXT_PARAMETERS;

static_assert(sizeof(ZOP_PARAM_SPACE) == 48 && sizeof(ZOP_EXT_PARAMETERS) == 48,
              "records must not be packed");

#ifdef __cplusplus
}
#endif

#endif
