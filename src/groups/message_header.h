// message_header.h
// The header of a message in the three versions of the protocol. The client works with version 4
// (MsHead); messages of older servers are converted as they come and go.
#pragma once

#include "groups/message_records.h"

// Memory for a message: the longest in any version fits, before and after its conversion.
constexpr i32 kMsHeadLengthOfVersion2 = 228;
constexpr i32 kMsPacketBytes = kMsHeadLengthOfVersion2 + kMsMostBody;

constexpr i32 kMsOldNameLength = 20;  // before version 4

void MsIInitHeader(MsHead* header);  // from "-" to "-" in the attachment's domain, all else 0

// Converts a received message of at most kMsMostMessage bytes in place, in memory of
// kMsPacketBytes. *new_length is -1 for a message that is shorter than its header.
void MsIConvertHeaderIn(u8* message, i32 length, i32* new_length, u8 own_version,
                        u8 message_version);

// Writes a message in the form of an older peer into other memory of kMsPacketBytes.
void MsIConvertOldHeader(const u8* message, u8* out, i32 length, i32* new_length, u8 own_version,
                         u8 peer_version);
// Both answer what is to be sent: the message itself unless the peer is older. The first converts
// into memory of the module.
const u8* MsIConvertHeaderOut(const u8* message, i32 length, i32* new_length, u8 own_version,
                              u8 peer_version);
const u8* MsIConvertHeaderOut2(const u8* message, u8* out, i32 length, i32* new_length,
                               u8 own_version, u8 peer_version);

// Turn the texts of a whole header of any version out of EBCDIC and into it, if the client
// speaks_ebcdic. The first answers whether the eye-catcher came in EBCDIC.
bool MsBufConvertFromNet(u8* message);
void MsBufConvertToNet(u8* message);

namespace message_server {

bool has_eyecatcher(const u8* message);  // in ASCII or EBCDIC, in the first 12 bytes

// A name in a header; in memory it is a field of 40 units that blanks fill.
void write_name(u8 (&field)[kMsNameLength], const VEM_UC* name);
void read_name(const u8 (&field)[kMsNameLength], VEM_UC* name);
bool is_server_name(const VEM_UC* name);  // begins with "MSG_SERVER"

}  // namespace message_server
