/* metadata.h
 * Asking a system for the interface of a function and the layout of a structure, and writing a C
 * header for that. A program that serves with this library has no answer to such questions, and
 * ends the connection. What is said at the top of client.h holds here too.
 *
 * Lengths and offsets are in bytes, and come for characters of one, two and four bytes (b1, b2,
 * b4). A program's own are those for two. Names are sent in upper case. The arrays of a row are
 * padded with blanks and have no terminator. ZopExidToZopTypeU (structures.h) reads a type letter.
 */
#ifndef ZOP_METADATA_H
#define ZOP_METADATA_H

#include <stdio.h>

#include "zop/structures.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Functions ------------------------------------------------------------------------------ */

/* A parameter, table or exception. The offsets place all of them in one area of the program. */
typedef struct {
  VEM_UC paramclass; /* 'I' imported by the function, 'E' exported, 'T' table, 'X' exception */
  VEM_UC parameter[30];
  VEM_UC tabname[30]; /* the structure or field whose type it has */
  VEM_UC fieldname[30];
  VEM_UC exid; /* the type letter */
  int32_t position;
  int32_t offset_b1, length_b1;
  int32_t offset_b2, length_b2;
  int32_t offset_b4, length_b4;
  int32_t decimals;
  VEM_UC default_value[21];
  VEM_UC paramtext[79]; /* zeros from a partner of release 3 */
  VEM_UC optional;      /* 'X' or a blank */
  uint8_t reserved[6];
} ZOP_U_FUNINT;
static_assert(sizeof(ZOP_U_FUNINT) == 424, "records must not be packed");

/* Asks for the interface of a function.
 * Takes       the places for a new table of ZOP_U_FUNINT, and for an exception's key or NULL.
 * Answers     as ZopCallReceiveU, with ZOP_EXCEPTION for an unknown function; ZOP_FAILURE also for
 *             lengths that are negative or add up to 2 GiB; ZOP_INVALID_PARAMETER;
 *             ZOP_MEMORY_INSUFFICIENT.
 * Frees       the caller, with ItDeleteU. After a failure there is no table. */
ZOP_API ZOP_RC ZopGetFunctionInfoAsTableU(ZOP_HANDLE connection, const VEM_UC* function,
                                          ITAB_H* parameters, VEM_UC** exception);

/* Works out the offsets of such a table anew, after the program has changed its rows. The partner
 * is not asked, and the name only stands in messages.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER with the reason in dev_zop.trc. A blank or unknown
 *             type letter gives that too, but all rows are placed. */
ZOP_API ZOP_RC ZopAlignFunctionInterfaceU(ZOP_HANDLE connection, const VEM_UC* function,
                                          ITAB_H parameters);

/* ---- Structures ----------------------------------------------------------------------------- */

typedef uint8_t ZOP_STRUCT_TYPE_ID[16];

/* A field. */
typedef struct {
  VEM_UC tabname[30];
  VEM_UC fieldname[30];
  int32_t position;
  VEM_UC exid; /* the type letter */
  int32_t decimals;
  int32_t offset_b1, length_b1;
  int32_t offset_b2, length_b2;
  int32_t offset_b4, length_b4;
  uint8_t reserved[4];
} ZOP_FLDS_U;
static_assert(sizeof(ZOP_FLDS_U) == 160, "records must not be packed");

/* Asks for the layout of a structure, or of the lines of a table type. An older partner knows only
 * the one for one byte a character: the others are then worked out here, and the id is zeros.
 * Takes       a name, of which 30 characters count, and places for: a new table of ZOP_FLDS_U; a
 *             second one, which is always 0 (may be NULL); ZOPTYPE_STRUCTURE or ZOPTYPE_ITAB; the
 *             three lengths; the id; an exception's key (may be NULL).
 * Answers     as ZopCallReceiveU; ZOP_FAILURE also for whatever fails with an older partner;
 *             ZOP_INVALID_PARAMETER; ZOP_MEMORY_INSUFFICIENT.
 * Frees       the caller, with ItDeleteU. After a failure there is no table. */
ZOP_API ZOP_RC ZopGetStructureInfoAsTableU(ZOP_HANDLE connection, const VEM_UC* name,
                                           ITAB_H* fields, ITAB_H* second, uint32_t* type,
                                           uint32_t* length_b1, uint32_t* length_b2,
                                           uint32_t* length_b4, ZOP_STRUCT_TYPE_ID id,
                                           VEM_UC** exception);

/* The same as an array for ZopInstallUnicodeStructureU.
 * Takes       install: not 0 to have that done too, unless the place for the handle is NULL. The
 *             two reserved places may be NULL, and become 0.
 * Answers     also as ZopExidToZopTypeU for a field without a type here; and when installing, as
 *             that.
 * Frees       the caller, with ZopReleaseStructInfoU. After a failure there is no array. */
ZOP_API ZOP_RC ZopGetStructureInfoFlatU(ZOP_HANDLE connection, const VEM_UC* name, uint32_t install,
                                        uint32_t* reserved_count, void** reserved, uint32_t* count,
                                        ZOP_UNICODE_TYPE_ELEMENT** fields, uint32_t* type,
                                        uint32_t* length_b1, uint32_t* length_b2,
                                        uint32_t* length_b4, ZOP_STRUCT_TYPE_ID id,
                                        ZOP_TYPEHANDLE* handle, VEM_UC** exception);

/* Frees that array with its names, and the reserved block. Either may be NULL. */
ZOP_API void ZopReleaseStructInfoU(ZOP_UNICODE_TYPE_ELEMENT* fields, void* reserved);

/* ---- Headers -------------------------------------------------------------------------------- */

/* Writes a header that declares a structure. A program includes it behind this one, and in one of
 * its files installs the structure, here FLIGHT:
 *
 *     #define ZOP_DEFINE_U_STRUCTURE
 *     #include "flight.h"
 *     ZopInstallUnicodeStructureU(u"FLIGHT", Description_U_FLIGHT, ENTRIES_OF_U_FLIGHT, 0, NULL,
 *                                 &type);
 *
 * The templates that ZOP_DEFINE_TYPE asks for are not part of this library. A field whose type
 * letter ZopExidToZopTypeU does not know BECOMES CHARACTERS OF A WRONG SIZE, with ZOP_OK: only a
 * line on standard output tells.
 * Takes       an open stream; or the name of a file, which is replaced, or "-" for standard output.
 * Answers     as ZopGetStructureInfoAsTableU; ZOP_FAILURE also for a layout that contradicts itself
 *             and a file that cannot be opened or written. A header that has failed ends with an
 *             #error line. */
ZOP_API ZOP_RC ZopStructureToFileU(ZOP_HANDLE connection, const VEM_UC* name, FILE* stream);
ZOP_API ZOP_RC ZopStructureToFileByNameU(ZOP_HANDLE connection, const VEM_UC* name,
                                         const VEM_UC* file_name);

/* Turns a system's name into the identifier that such a header uses: "/BIC/X" into "X_BIC_X_X".
 * Takes       a name, which ends at a blank, a terminator or its length. Three units for each of
 *             its own and one more are always room enough; in less the identifier is cut.
 * Answers     the length of the identifier, which is terminated; 0 for NULL. */
ZOP_API uint32_t ZopNormalizeTabOrFldNameU(const VEM_UC* name, uint32_t name_units,
                                           VEM_UC* identifier, uint32_t identifier_units);

/* The words of those headers. Only the fillers for two bytes a character take room. */
typedef VEM_UC VEM_CHAR;
typedef uint8_t VEM_BCD;
typedef uint8_t VEM_RAW;
typedef int16_t VEM_SHORT;
typedef int32_t VEM_INT;
typedef double VEM_DOUBLE;
typedef int32_t intR; /* a number of bytes */
typedef int32_t intU; /* a number of characters */
#define CCQ_CAST(type) (type)
#define sizeofR(object) sizeof(object)
#define cU(literal) u##literal
#define zop_padd_4_1bperC(number)
#define zop_padd_4_2bperC(number) VEM_RAW zop_filler_##number;
#define zop_padd_4_4bperC(number)
#define zop_padd_4_1bperCF(number, bytes)
#define zop_padd_4_2bperCF(number, bytes) VEM_RAW zop_filler_##number[bytes];
#define zop_padd_4_4bperCF(number, bytes)

#ifdef __cplusplus
}
#endif

#endif
