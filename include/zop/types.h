/* types.h
 * What all parts of the interface share: texts, handles, return codes, the types of values, and
 * the records that describe the parameters of a call.
 */
#ifndef ZOP_TYPES_H
#define ZOP_TYPES_H

#include <assert.h>
#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

#define ZOP_API __attribute__((visibility("default")))
#define ZOP_DEPRECATED __attribute__((deprecated))
#define ZOP_USE_RESULT __attribute__((warn_unused_result))

typedef char16_t VEM_UC;         /* one UTF-16 unit */
typedef uint32_t ZOP_HANDLE;     /* a connection; 0 = none. A number, never a pointer */
/* A ZOPTYPE_, or from 31 on an installed structure; an unknown one is a runtime error (zop.h). */
typedef uint32_t ZOP_TYPEHANDLE;
typedef struct TABH* ITAB_H;     /* an internal table; 0 = none */

/* What most functions answer. After a failure the thread's last error tells more. */
typedef int32_t ZOP_RC;
enum {
  ZOP_OK = 0,
  ZOP_FAILURE = 1,
  ZOP_EXCEPTION = 2,     /* the called function raised an exception; its key is handed out */
  ZOP_SYS_EXCEPTION = 3, /* the partner or the way to it failed; the connection is closed */
  ZOP_CALL = 4,          /* the partner calls back: serve its call, then receive again */
  ZOP_INTERNAL_COM = 5,
  ZOP_CLOSED = 6, /* the connection is closed or broken */
  ZOP_RETRY = 7,  /* nothing has arrived yet */
  ZOP_NO_TID = 8,
  ZOP_EXECUTED = 9, /* the transaction was executed before */
  ZOP_SYNCHRONIZE = 10,
  ZOP_MEMORY_INSUFFICIENT = 11,
  ZOP_VERSION_MISMATCH = 12,
  ZOP_NOT_FOUND = 13,
  ZOP_CALL_NOT_SUPPORTED = 14,
  ZOP_NOT_OWNER = 15, /* ZOP_OWNER_CHECK is set and the connection is another thread's */
  ZOP_NOT_INITIALIZED = 16,
  ZOP_SYSTEM_CALLED = 17, /* the call was for a function of the library, which has served it */
  ZOP_INVALID_HANDLE = 18,
  ZOP_INVALID_PARAMETER = 19,
  ZOP_CANCELED = 20,
  ZOP_CONVERSION = 21,       /* a text has no form in the other side's code page */
  ZOP_INVALID_PROTOCOL = 22, /* the caller speaks a later version of the protocol */
  ZOP_TIMEOUT = 23           /* the time ran out; the connection is closed */
};

/* The types of values, each with the form that it has in a program. Those without one are reserved.
 * The length of a number, date or time must be exact; but for partners with 16-bit characters, one
 * side may have a terminator behind a ZOPTYPE_NUM and the other none. What arrives in ZOPTYPE_CHAR,
 * BYTE, WIDE_2 or WSTRING is cut to its place, with ZOP_OK; a WSTRING that fills it has no
 * terminator.
 * Both sides must declare the same, since NOBODY COMPARES THE TYPES: another type, or a structure's
 * fields in another order, can bring wrong values, with ZOP_OK. So can a NUM, BCD or date at a
 * structure's end, if that field is longer on one side. Of the texts, CHAR, WIDE_2 and WSTRING
 * understand each other, and a STRING only a STRING. */
enum {
  ZOPTYPE_CHAR = 0,  /* VEM_UC[n], padded with blanks, no terminator */
  ZOPTYPE_DATE = 1,  /* VEM_UC[8]: YYYYMMDD */
  ZOPTYPE_BCD = 2,   /* uint8_t[1..16]: a packed decimal number */
  ZOPTYPE_TIME = 3,  /* VEM_UC[6]: HHMMSS */
  ZOPTYPE_BYTE = 4,  /* uint8_t[n] */
  ZOPTYPE_ITAB = 5,  /* the line of a table */
  ZOPTYPE_NUM = 6,   /* VEM_UC[n]: digits */
  ZOPTYPE_FLOAT = 7, /* double */
  ZOPTYPE_INT = 8,   /* int32_t */
  ZOPTYPE_INT2 = 9,  /* int16_t */
  ZOPTYPE_INT1 = 10, /* uint8_t */
  ZOPTYPE_DATE_1 = 12,
  ZOPTYPE_DATE_2 = 13,
  ZOPTYPE_NULL = 14,
  ZOPTYPE_WIDE_2 = 15, /* VEM_UC[n], sent without its trailing blanks */
  ZOPTYPE_WIDE_4 = 16,
  ZOPTYPE_STRUCTURE = 17,
  ZOPTYPE_OXIL4OBJECT = 18,
  ZOPTYPE_IUNKNOWN = 19, /* void*: an object (remote_objects.h) */
  ZOPTYPE_WSTRING = 20,  /* VEM_UC[n], sent up to its terminator */
  ZOPTYPE_VEMAUTOMATION = 21,
  ZOPTYPE_STUB = 22,
  ZOPTYPE_WIRE_OBJECT = 23,
  ZOPTYPE_BLOB = 24,         /* ZOP_BLOB */
  ZOPTYPE_CORBA_OBJECT = 25, /* void*: an object of a second driver */
  ZOPTYPE_PADDING = 26,
  ZOPTYPE_UNICODE = 27,
  ZOPTYPE_XMLDATA = 28, /* char*: an XML document (parameters.h) */
  ZOPTYPE_STRING = 29,  /* char*: UTF-8 with a terminator */
  ZOPTYPE_XSTRING = 30  /* ZOP_XSTRING */
};

/* One value of a call. Functions take arrays of these, which end at a name or address of 0. The
 * length must be one that the type can have; that of a STRING, XSTRING or BLOB is not looked at, as
 * these know their own. */
typedef struct {
  const VEM_UC* name; /* needs no terminator */
  uint32_t nlen;      /* of the name, in units: at most 132 */
  uint32_t type;      /* a ZOP_TYPEHANDLE */
  uint32_t leng;      /* of the value, in bytes */
  void* addr;
} ZOP_PARAMETER;

/* What becomes of a table that the library makes for a server when a call brings its lines. */
enum {
  ZOP_ITMODE_BYREFERENCE, /* the reply deletes it */
  ZOP_ITMODE_BYVALUE,     /* the same, and it is the server's own copy for this call */
  ZOP_ITMODE_KEEPALIVE    /* it stays, and the server deletes it */
};

/* One table of a call. Functions take arrays of these, which end at a name of 0. */
typedef struct {
  const VEM_UC* name; /* needs no terminator */
  uint32_t nlen;      /* of the name, in units: at most 132 */
  uint32_t type;      /* of a line: a ZOP_TYPEHANDLE */
  uint32_t leng;      /* of a line, in bytes */
  ITAB_H ithandle;    /* a client brings its table; for a server the library makes one */
  uint32_t itmode;    /* a ZOP_ITMODE_ */
  uint32_t newitab;   /* the library's note of who deletes the table; starts as 0 */
} ZOP_TABLE;

/* Bytes of any length. */
typedef struct {
  uint32_t length;
  uint8_t* data;
} ZOP_XSTRING;

typedef struct {
  uint32_t kind;    /* 9 */
  uint32_t subkind; /* ZOPTYPE_CHAR, whose units every partner gets unconverted, or ZOPTYPE_BYTE */
  uint32_t length;  /* in bytes */
  uint8_t* data;
} ZOP_BLOB;

/* The records are read as they lie in memory: a program must not pack them. */
static_assert(sizeof(ZOP_PARAMETER) == 32 && sizeof(ZOP_TABLE) == 40, "records must not be packed");
static_assert(sizeof(ZOP_XSTRING) == 16 && sizeof(ZOP_BLOB) == 24, "records must not be packed");

#endif
