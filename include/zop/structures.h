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

/* Writes the name of a type, such as "ZOPTYPE_CHAR", or for an installed structure its handle as
 * eight hexadecimal digits. The buffer has size units, at least 22. Returns ZOP_OK, or
 * ZOP_INVALID_PARAMETER for a buffer that is missing or smaller. */
ZOP_API ZOP_RC ZopTypeToStringU(ZOP_TYPEHANDLE type, VEM_UC* buffer, uint32_t size);

#ifdef __cplusplus
}
#endif

#endif
