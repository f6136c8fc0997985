/* structures.h
 * Structures: values and table lines of several fields.
 */
#ifndef ZOP_STRUCTURES_H
#define ZOP_STRUCTURES_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* A field that lies where a C compiler puts it. */
typedef struct {
  const VEM_UC* name;
  uint32_t type;   /* a ZOP_TYPEHANDLE */
  uint32_t length; /* in bytes */
  uint32_t decimals;
} ZOP_TYPE_ELEMENT;

/* A field with its place. */
typedef struct {
  const VEM_UC* name;
  uint32_t type;
  uint32_t length;
  uint32_t decimals;
  uint32_t offset;
} ZOP_TYPE_ELEMENT2;

/* A field with its length and place in bytes where a character has one, two and four bytes. */
typedef struct {
  const VEM_UC* name;
  uint32_t type;
  uint32_t decimals;
  uint32_t c1_length, c1_offset;
  uint32_t c2_length, c2_offset;
  uint32_t c4_length, c4_offset;
} ZOP_UNICODE_TYPE_ELEMENT;

static_assert(sizeof(ZOP_TYPE_ELEMENT) == 24 && sizeof(ZOP_UNICODE_TYPE_ELEMENT) == 40, "fields");

/* Describes a structure to the library, and starts that. The handle is the type of parameters and
 * table lines of that form, and of fields in other structures. Equal fields give the same handle.
 * Takes       a name for traces, and the fields in their order, which are copied. A field's type
 *             from 31 on that is no handle is a runtime error.
 * Answers     ZOP_OK; ZOP_INVALID_PARAMETER, with the reason in dev_zop.trc, for no fields, a
 *             length that does not fit its type, overlapping fields, or more than 262,143 bytes;
 *             ZOP_CALL_NOT_SUPPORTED, also with the reason, for a field that would hold an
 *             address: of a STRING, XSTRING, BLOB, XMLDATA, table or object, which travel only as
 *             parameters of their own; ZOP_MEMORY_INSUFFICIENT.
 * Frees       nobody: the handle is good in all threads until the library is unloaded. A process
 *             takes 16,383 different ones. */
ZOP_API ZOP_RC ZopInstallStructureU(const VEM_UC* name, const ZOP_TYPE_ELEMENT* fields,
                                    uint32_t count, ZOP_TYPEHANDLE* type);
ZOP_API ZOP_RC ZopInstallStructure2U(const VEM_UC* name, const ZOP_TYPE_ELEMENT2* fields,
                                     uint32_t count, ZOP_TYPEHANDLE* type);

/* The same with the places that partners of other character sizes use. The functions above work out
 * those of one byte a character, as a compiler would; texts within a structure reach a partner of
 * four only by this one, and are else ZOP_CONVERSION. So is a structure within this one whose place
 * at the partner has not the length of its own layout there. Lengths are not checked against types.
 * The two arguments behind the count are not read. */
ZOP_API ZOP_RC ZopInstallUnicodeStructureU(const VEM_UC* name,
                                           const ZOP_UNICODE_TYPE_ELEMENT* fields, uint32_t count,
                                           uint32_t unused, const uint8_t* structure_id,
                                           ZOP_TYPEHANDLE* type);

/* Writes the name of a type, such as "ZOPTYPE_CHAR", or for an installed structure its handle as
 * eight hexadecimal digits.
 * Takes       a buffer of at least 22 units.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER for one that is missing or smaller. */
ZOP_API ZOP_RC ZopTypeToStringU(ZOP_TYPEHANDLE type, VEM_UC* buffer, uint32_t buffer_units);

/* Stores the ZOPTYPE_ that a system means by a letter, such as ZOPTYPE_CHAR for 'C'.
 * Answers     ZOP_OK or ZOP_INVALID_PARAMETER; or, with ZOPTYPE_NULL as the type,
 *             ZOP_CALL_NOT_SUPPORTED for one that cannot travel, ZOP_FAILURE for an unknown one. */
ZOP_API ZOP_RC ZopExidToZopTypeU(VEM_UC letter, uint32_t* type);

#ifdef __cplusplus
}
#endif

#endif
