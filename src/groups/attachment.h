// attachment.h
// The process's one connection to a message server: login, logout and time-outs. Operations answer
// 0 or an MsCode; MsSetErrInfo (message_errors.h) makes error information of it.
//
//   if (MsAttach(u"-", u"-", 0, host, u"3600") != 0) ...
//   MsClientList(&list, &count, 5000, true);
//   MsDetach();
#pragma once

#include "groups/attachment_state.h"

// ---- Login -----------------------------------------------------------------------------------
// Each replaces the attachment that there is, and leaves none when it fails, unless for want of a
// packet. The name "-" is an anonymous client, the own service "-" none. host may be a route.
// A server that refuses version 4, or closes the connection on it, gets an older login.
i32 MsAttach(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
             const VEM_UC* service);
i32 MsAttach2(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
              const VEM_UC* service, u8 domain);
// The login of a cluster's node, with data. The answer's body is cut to the room that there is
// for it; *answer_length (may be null) is its whole length.
i32 MsAttachEx(const VEM_UC* name, const VEM_UC* host, const VEM_UC* service, bool short_form,
               const void* data, i32 data_length, std::span<u8> answer, i32* answer_length);

// What they rest on. version is that of the first attempt.
i32 MsIAttach(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
              const VEM_UC* service, u8 version, u8 domain);
i32 MsIAttachEx(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
                const VEM_UC* service, u8 version, u8 domain, u8 iflag, const void* data,
                i32 data_length, std::span<u8> answer, i32* answer_length);
i32 MsIAttachOld(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
                 const VEM_UC* service);  // is not answered
i32 MsIAttachSelf();                      // of the server itself, without a connection

// ---- Logout ----------------------------------------------------------------------------------
i32 MsIDetach();  // 0 also without an attachment; it stays when there is no packet for the logout
inline i32 MsDetach() { return MsIDetach(); }
i32 MsFreeResource();  // closes without a logout; 0 or -1

// ---- While attached --------------------------------------------------------------------------
inline bool MsIIsAttached() { return message_server::attachment.is_attached; }
inline bool MsIsAttached() { return MsIIsAttached(); }
inline i32 MsILastNiRc() { return message_server::attachment.last_ni_code; }
i32 MsPrvGetHdl(NiHandle* hdl);
i32 MsPrvGetHdl2(NiHandle* hdl, MsExitFunction before_close);

// No program's call leads here yet.
// Tell the server of new types of service, or a new state.
i32 MsIModTypes(u8 types);
i32 MsIModState(u8 state);
inline i32 MsModTypes(u8 types) { return MsIModTypes(types); }
inline i32 MsModState(u8 state) { return MsIModState(state); }

// ---- Parameters ------------------------------------------------------------------------------
enum MsParam : i32 {
  MSP_TIMEOUT_SHORT = 1,
  MSP_TIMEOUT_LONG = 2,
  MSP_BUFFER_LN = 3,  // cannot be set
  MSP_TIMEOUT_RETRY = 4,
};
enum class MsParamMode { kSet, kGet };
i32 MsIParam(MsParamMode mode, i32 parameter, u32* value);
inline i32 MsSetParam(i32 param, u32 value) { return MsIParam(MsParamMode::kSet, param, &value); }
inline i32 MsGetParam(i32 param, u32* value) { return MsIParam(MsParamMode::kGet, param, value); }

namespace message_server {

i32 detach_with(i32 code);  // ends the attachment, whatever happens, and answers the code
void end_client();          // gives back its packets and its share in the network layer
i32 require_attachment(const VEM_UC* caller);  // 0, or MSEINVAL and a line in the trace

}  // namespace message_server
