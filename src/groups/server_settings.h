// server_settings.h
// Questions to the message server in administration blocks: a parameter of its profile, its time.
//
// Both answer the error number of the server's record, of which 0, 3 and 6 come with a result;
// else an MsCode or AdCode. They wait for MSP_TIMEOUT_LONG; MSENOMSG then ends the attachment.
#pragma once

#include "groups/administration_blocks.h"

// name has up to 100 units. value needs room for 100, and stays as it is without a result.
i32 MsGetProfileValue(const VEM_UC* name, VEM_UC* value);
// time_text gets 15 units and short_text 6, without terminators. Each result may be null.
i32 MsGetTimeInfo(VEM_UC* time_text, i64* first_number, VEM_UC* short_text, i32* last_number);

// The requests alone, as AdWriteRec delivers them.
i32 MsAdBldProfile(u8** block, i32* length, const VEM_UC* name);
i32 MsAdBldMsgServer(u8** block, i32* length);  // for the list of clients
i32 MsAdBldTimeInfo(u8** block, i32* length);

i32 MsAdRecData(const AdRec* rec, const VEM_UC** body, u8* executed);  // answers 0
inline i64 MsAdAtoi(const VEM_UC* field, i32 width) {                  // -1 without a number
  return administration::number_in(field, width);
}
