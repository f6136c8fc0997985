// protected_conversation.h
// Conversations that the secure layer protects. That layer is reached through cpic::secure_layer;
// while it is not there, whatever needs it fails with 20 and the error C_QAP_NOT_AVAILABLE.
// Results are return codes; rc may be null.
#pragma once

#include <span>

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

// Protect what is to be sent, and unprotect what has come. The result is good until the session's
// next call. Both may shake hands with the partner first, in the entry's buffer at `header`, which
// can end the conversation (cpic::EntryWatch). An id that begins with a zero gets the gateway's.
u32 STIQapOut(u8* conversation_id, CpicConv* conv, u8* header, const void* data, i32 length,
              const u8** result, i32* result_length, const u8* extension, u32* rc);
u32 STIQapIn(u8* conversation_id, CpicConv* conv, u8* header, const void* data, i32 length,
             const u8** result, i32* result_length, u32* rc);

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

namespace cpic {

// Waits for the secure layer, which fills all slots when the library starts. A slot records its own
// failures for the thread, and takes qap_cs around its calls of that layer.
struct SecureLayer {
  // Starts the layer, once in a process; the library may be null or empty. False: it has failed.
  bool (*start)(const VEM_UC* call, const VEM_UC* library, bool as_initiator);
  QAP_HDL* (*open_session)(const CpicQapData& settings, u8 role);  // null: it has failed
  i32 (*end_session)(QAP_HDL* session);

  decltype(&STIQapOut) protect;
  decltype(&STIQapIn) unprotect;

  // Good while the session lasts. False: it has failed.
  bool (*partner_name)(QAP_HDL* session, const VEM_UC** name);
  bool (*partner_key)(QAP_HDL* session, std::span<const u8>* key);

  bool (*name_to_key)(const VEM_UC* name, u8* key, i32 size, u32* key_length);
  bool (*key_to_name)(const u8* key, u32 key_length, VEM_UC* name, i32 size);
};
inline constinit SecureLayer secure_layer = {};

}  // namespace cpic
