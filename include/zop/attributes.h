/* attributes.h
 * One connection: who is at its ends, its code pages, and the program's own data that hang on it.
 * What is said at the top of client.h holds here too.
 */
#ifndef ZOP_ATTRIBUTES_H
#define ZOP_ATTRIBUTES_H

#include "zop/callbacks.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- What most programs need ---------------------------------------------------------------- */

enum { ZOP_CODE_PAGE_UNITS = 5 }; /* four digits and a terminator */

/* Arrays of one unit are single characters; all others are texts with a terminator. A system is a
 * partner of type '2' or '3'. */
typedef struct {
  VEM_UC dest[65]; /* the partner's name */
  VEM_UC own_host[101];
  VEM_UC partner_host[101]; /* of a called program its TPNAME; of a calling one empty */
  VEM_UC systnr[3]; /* blanks unless the type is '3' */
  VEM_UC sysid[9];  /* "(extern)" unless the partner is a system */
  /* The logon, on a server that of the caller; blanks unless the partner is a system. */
  VEM_UC client[4];
  VEM_UC user[13];
  VEM_UC language[2];
  VEM_UC trace[1]; /* 'X' or a blank */
  VEM_UC iso_language[3];
  VEM_UC own_codepage[ZOP_CODE_PAGE_UNITS];
  VEM_UC header_codepage[ZOP_CODE_PAGE_UNITS]; /* as the partner has announced it */
  VEM_UC role[1];                              /* 'C' client, 'S' server */
  VEM_UC own_kind[1];                          /* as partner_type */
  VEM_UC own_release[5];
  VEM_UC partner_type[1]; /* '2', '3'; or a program: 'E' started, 'R' registered, 'F' local */
  VEM_UC partner_release[5];
  VEM_UC kernel_release[5];
  VEM_UC conversation_id[9];
  VEM_UC password_state[1]; /* 'M' must be changed, 'O' in order, 'N' changed or none; or a blank */
  VEM_UC partner_codepage[ZOP_CODE_PAGE_UNITS];
  VEM_UC partner_char_size[2]; /* bytes a character, as a digit */
  VEM_UC header_codepage2[ZOP_CODE_PAGE_UNITS];
  VEM_UC program_name[40]; /* the partner's; one of 40 characters ends in the next field */
  VEM_UC reserved[162];
} ZOP_ATTRIBUTES;
static_assert(sizeof(ZOP_ATTRIBUTES) == 1108, "ZOP_ATTRIBUTES");

/* Tells who is at the two ends. The partner's side is known once something has been received.
 * Answers     ZOP_OK, or for every failure ZOP_FAILURE with a record of zeros. */
ZOP_API ZOP_RC ZopGetAttributesU(ZOP_HANDLE connection, ZOP_ATTRIBUTES* attributes);

/* ---- The program's own data ----------------------------------------------------------------- */

/* Hangs a pointer on a connection. ON A REGISTERED SERVER IT STAYS FROM CALLER TO CALLER. Whoever
 * keeps a caller's session there must also keep the conversation_id of ZopGetAttributesU, and begin
 * a new session when that has changed: else one caller gets another's.
 * Takes       functions, or NULL, that get it when the connection is closed (maybe more than once)
 *             and when its handle is given back.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER when something hangs there already.
 * Frees       the caller, best in on_free. */
ZOP_API ZOP_RC ZopAttachContextU(ZOP_HANDLE connection, ZOP_ON_HANDLE on_close,
                                 ZOP_ON_HANDLE on_free, void* context);

/* Hands the pointer out. In a transactional call that may be the one of the connection which has
 * brought the unit; then *inherited is 1, else 0.
 * Answers     ZOP_OK, ZOP_FAILURE when there is none, or ZOP_INVALID_PARAMETER. */
ZOP_API ZOP_RC ZopGetAttachedContextU(ZOP_HANDLE connection, void** context, uint32_t* inherited);

/* Takes all three off again, and hands them out.
 * Answers     ZOP_OK, ZOP_FAILURE when there is none, or ZOP_INVALID_PARAMETER. */
ZOP_API ZOP_RC ZopDetachContextU(ZOP_HANDLE connection, ZOP_ON_HANDLE* on_close,
                                 ZOP_ON_HANDLE* on_free, void** context);

/* ---- Code pages ----------------------------------------------------------------------------- */

/* Sets the code page in which a partner of one byte a character is written to.
 * Takes       up to four digits, as COMM_CP= (client.h), or "*" for the one in which it writes.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER for a text that is missing or longer. */
ZOP_API ZOP_RC ZopSetCodePageU(ZOP_HANDLE connection, const VEM_UC* code_page);

/* Tells the code pages, the character that stands in for one that a code page lacks, whether it
 * does (*error_mode is not 0), and the partner's bytes a character.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER when any of the six is NULL. */
ZOP_API ZOP_RC ZopGetCodePagesInfoU(ZOP_HANDLE connection, VEM_UC own[ZOP_CODE_PAGE_UNITS],
                                    VEM_UC header[ZOP_CODE_PAGE_UNITS],
                                    VEM_UC partner[ZOP_CODE_PAGE_UNITS], VEM_UC* replacement,
                                    uint32_t* error_mode, uint32_t* partner_char_size);

#ifdef __cplusplus
}
#endif

#endif
