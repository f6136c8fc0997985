// protected_conversation.h
// Conversations that the secure layer protects: their settings, their sessions, and what can be
// asked about them. Their data passes protected_data.h.
// Results are return codes; rc may be null.
#pragma once

#include "gateway/conversation_table.h"

// Fills what the entry's settings leave open: from the program's arguments "QAP_MODE=" and so on if
// from_arguments is 1, else from the variables of those names. 19 for a value that is not allowed.
u32 STIQapGetEnv(CpicConv* conv, u8 from_arguments, u8 library_from_environment);
u32 STQapCheckMode(u8 mode);

// Give a conversation its session. After a failure it must not go on.
u32 STIQapInit(CpicConv* conv, u8 role);
u32 STIQapSetUpInit(CpicConv* conv, const VEM_UC* caller);  // none, and 0, when its mode is off
u32 STIQapSetUpAccp(CpicConv* conv);
i32 STIQapDone(CpicConv* conv);  // answers a code of the secure layer

// ---- Questions -------------------------------------------------------------------------------
u32 VEM_CMQAPMODE(const u8* conversation_id, u8* mode, u32* rc);  // a QapMode

// The partner's name and the key under which access lists know it; sizes in units and in bytes.
u32 VEM_CMQAPNAME(const u8* conversation_id, VEM_UC* name, i32 size, u32* rc);
u32 VEM_CMACLKEY(const u8* conversation_id, u8* key, i32 size, u32* key_length, u32* rc);

// One from the other. The library may be null; it counts only when the secure layer starts here.
u32 VEM_CMNAMETOACLKEY(const VEM_UC* library, const VEM_UC* name, u8* key, i32 size,
                       u32* key_length, u32* rc);
u32 VEM_CMACLKEYTONAME(const VEM_UC* library, const u8* key, u32 key_length, VEM_UC* name, i32 size,
                       u32* rc);
