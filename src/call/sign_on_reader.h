// sign_on_reader.h
// Who calls: the sign-on containers in the head of a call. The texts go into the connection (see
// "Who is who" in core/control_block.h), and so does the ticket for a program that judges logons.
// All other credentials are dropped.
#pragma once

#include "core/control_block.h"
#include "core/result_codes.h"

// What a head has told of its caller, as bits of connection.incoming.told.
enum LogonField : u32 {
  kLogonUser = 0x1,
  kLogonClient = 0x2,
  kLogonLanguage = 0x4,
  kLogonTransaction = 0x8,
  kLogonCredentials = 0x10,
  kLogonCallerUser = 0x20,
  kLogonCallerClient = 0x40,
  kLogonTicket = 0x80,
};
// The one for a container, else 0.
u32 zop_field_of_caller(u32 id);

// At the end of a head. Whoever signs on replaces the one before as a whole: what has not been told
// now is forgotten. A head without a sign-on is a further call of the same caller.
void zop_forget_untold(ZopCntl& connection);

// Stores the container in the connection. Sets *skip when it has left the data unread, as on
// connections that have no caller of their own.
GetCode zop_read_connect_part(ZOP_HANDLE handle, u32 id, u32 length, bool* skip);
