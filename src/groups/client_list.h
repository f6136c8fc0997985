// client_list.h
// Who is connected to the message server.
#pragma once

#include "groups/message_records.h"

// One client. The texts are fields that blanks fill.
struct vem_msxxlist {
  VEM_UC name[kMsNameLength];
  VEM_UC host[32];
  VEM_UC service[20];
  u8 types;  // none: the client is no server
  u8 address_bytes[4];
  u8 port_bytes[2];
  u8 state;  // MsStateText

  u32 address() const { return message_server::FieldReader(address_bytes, 4).address_at(0); }
  u16 port() const { return message_server::FieldReader(port_bytes, 2).u16_at(0); }  // host order
};
static_assert(sizeof(vem_msxxlist) == 192);

// Answers 0, an MsCode or the server's MsOpCode. The list is good until the next one is asked for.
// The time-out is for all of it; a list that stays incomplete ends the attachment.
i32 MsClientList(const vem_msxxlist** list, i32* count, i32 timeout, bool servers_only);
// With both request and request_length it only writes the request there: 4 bytes.
i32 MsIClientList(const vem_msxxlist** list, i32* count, i32 timeout, bool servers_only,
                  u8* request, i32* request_length);
i32 MsClientListBuf(u8* request, i32* request_length);
i32 MsClientListAsync();  // sends the request and leaves the answer to the caller

// One whole entry of an answer; -1 for a version that is unknown or above the client's.
i32 MsConvMsxxlist(vem_msxxlist* record, i32 client_version, const u8* entry, i32 entry_version);

// A client as seven lines of text: into the trace, or into a text of kMsClientTextUnits and seven
// times the length of the prefix (may be null), which begins each line.
enum MsPrintMode : u32 { kMsPrintToTrace = 1, kMsPrintLength = 2 };
constexpr i32 kMsClientTextUnits = 320;
void MsPrintClient(const vem_msxxlist* record);
void MsIPrintClient(const vem_msxxlist* record, VEM_UC* text, i32* length, u32 mode,
                    const VEM_UC* prefix);

namespace message_server {
void free_client_list();
}
