// names_and_keys.h
// An identity has two forms: a printable name for people, such as "p:alice@EXAMPLE.COM", and an ACL
// key, bytes that tell it exactly. A name is a type's letter (u user, s service, p the mechanism's
// principal), optionally "/" and the adapter's short name, a colon, and the name itself. Whatever
// comes in is made canonical by the GSS-API library.
//
// The calls that end in _r copy, or answer QAPERR_BUFFER_TOO_SMALL. The others hand out pointers,
// which are good until the name changes or its session ends.
#pragma once

#include "security/security_records.h"

// ---- The own name. A null session is the default one, which later sessions inherit from. -------
// Only before the session has a role. No name means that of the default credentials.
i32 QapSetMyName(QAP_HDL* session, const char* name);
i32 QapSetMyAclKey(QAP_HDL* session, const u8* key, u32 length);
i32 QapGetMyName(QAP_HDL* session, const char** name);
i32 QapGetMyName_r(QAP_HDL* session, char* buffer, u32 size);
i32 QapGetMyAclKey(QAP_HDL* session, const u8** key, u32* length);
i32 QapGetMyAclKey_r(QAP_HDL* session, u8* buffer, u32 size, u32* length);

// ---- The partner. QAPERR_TRY_LATER while it is not yet known. ----------------------------------
i32 QapGetPeerName(QAP_HDL* session, const char** name);
i32 QapGetPeerAclKey(QAP_HDL* session, const u8** key, u32* length);

// ---- Conversions. Pointers are good until the thread's next one in the same direction. ---------
i32 QapAclKeyToName(const u8* key, u32 length, const char** name);
i32 QapAclKeyToName_r(const u8* key, u32 length, char* buffer, u32 size);
i32 QapNameToAclKey(const char* name, const u8** key, u32* length);
i32 QapNameToAclKey_r(const char* name, u8* buffer, u32 size, u32* length);
