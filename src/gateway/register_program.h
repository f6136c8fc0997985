// register_program.h
// A server program registers under a name at a gateway, which then passes it the conversations that
// callers open to that name (accept_conversation.h). Its handle is the socket of that connection.
// Results are return codes; rc may be null.
#pragma once

#include "gateway/conversation_table.h"

// The name becomes the program's own. qap_data may be null.
u32 VEM_CMREGTP2(const VEM_UC* tpname, const VEM_UC* gwhost, const VEM_UC* gwserv, u32* handle,
                 const CpicQapData* qap_data, u32* rc);
inline u32 VEM_CMREGTP(const VEM_UC* tpname, const VEM_UC* gwhost, const VEM_UC* gwserv,
                       u32* handle, u32* rc) {
  return VEM_CMREGTP2(tpname, gwhost, gwserv, handle, nullptr, rc);
}

// Ends a registration on which no conversation runs (else 19).
u32 VEM_CMUNREGTP(u32 handle, u32* rc);

// Tells the gateway that the program waits no longer (25 unless it does). After 20 the registration
// is gone.
u32 VEM_CMUNACCPTP(u32 handle, u32* rc);

// Count, and cancel, all registrations of a name at a gateway, whoever made them.
u32 VEM_CMNOREGTP(const VEM_UC* tpname, const VEM_UC* gwhost, const VEM_UC* gwserv, u32* total,
                  u32* init, u32* waiting, u32* running, u32* rc);
u32 VEM_CMCANCREGTP(const VEM_UC* tpname, const VEM_UC* gwhost, const VEM_UC* gwserv, u32* total,
                    u32* canceled, u32* rc);

// The end of every conversation (null: none): frees the entry and closes its connection. A passed
// conversation gives that back to its registration instead; when it cannot, that is marked as lost,
// and its next call ends it: until then its handle stays its own. The thread's error record stays.
void STIDEAL(CpicConv* conv);

namespace cpic {

// The registration of a handle, if it may run the function now. Clears the thread's error record.
u32 find_registration(const VEM_UC* call, u32 handle, u8 function, CpicConv** registration);

// Records that the call is not allowed in the registration's state, and answers the code.
u32 wrong_registration_state(const VEM_UC* call, const CpicConv* registration, u32 code);

// Ends a registration; the gateway is told unless it is lost. The thread's error record stays.
void withdraw_registration(CpicConv* registration);

// Closes an entry's connection without another word, and frees the entry.
i32 close_and_free(CpicConv* conv);  // a code of the network

// Connects an entry to a gateway and notes what that says of itself. A started program names its
// conversation and learns whether it is protected; others leave both null. A failure frees the
// entry.
u32 connect_entry(const VEM_UC* call, CpicConv* conv, u8 type, const VEM_UC* gwhost,
                  const VEM_UC* gwserv, const VEM_UC* program, const u8* conversation_id,
                  u8* is_protected);

}  // namespace cpic
