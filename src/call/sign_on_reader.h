// sign_on_reader.h
// Who calls: the sign-on containers in the head of a call. The texts go into the connection (see
// "Who is who" in core/control_block.h), and for a program that checks logons into a ZopLogonData
// too.
#pragma once

#include "call/receive_descriptor.h"

// Bits of ZopLogonData::received.
enum LogonField : u32 {
  kLogonUser = 0x1,
  kLogonCredentials = 0x2,  // a password, a key, or both numbers
  kLogonClient = 0x4,
  kLogonLanguage = 0x8,
  kLogonPassword = 0x10,
  kLogonNumber1 = 0x20,
  kLogonNumber2 = 0x40,
  kLogonKey = 0x80,
  kLogonCallerUser = 0x100,
  kLogonCallerSystem = 0x200,
  kLogonTrustedKind = 0x400,
  kLogonCallerClient = 0x800,
  kLogonTransaction = 0x1000,
  kLogonTrustedTime = 0x2000,
  kLogonTrustedName = 0x4000,
  kLogonCallerProgram = 0x8000,
  kLogonTicket = 0x10000,  // this and the rest stand in the connection's LogonData
  kLogonCertificate = 0x40000,
  kLogonExternalIdentity = 0x80000,
  kLogonExternalIdentityKind = 0x100000,
};

// A text as it came, as far as it has room.
template <u32 kUnits>
struct RawLogonText {
  u8 bytes[kUnits * sizeof(VEM_UC)];
  u32 length;
};

// Its maker clears it, and wipes it afterwards (zop_wipe). Texts that have come are filled up with
// blanks and have no terminator.
struct ZopLogonData {
  VEM_UC client[3];
  VEM_UC client_copy[3];
  VEM_UC caller_client[3];
  VEM_UC language[1];
  VEM_UC user[12];
  VEM_UC user2[12];  // never filled, as caller_user2
  VEM_UC caller_program[128];
  VEM_UC caller_user[12];
  VEM_UC caller_user2[12];
  VEM_UC caller_system[8];
  VEM_UC transaction[20];
  VEM_UC password[8];
  VEM_UC trusted_time[14];
  VEM_UC trusted_kind[1];
  VEM_UC trusted_name[64];
  i32 number1;
  i32 number2;
  u8 key[24];
  u32 received;  // LogonField bits
  u8 marker;     // cleared with the user

  RawLogonText<3> raw_client;
  RawLogonText<3> raw_caller_client;
  RawLogonText<12> raw_user;
  RawLogonText<128> raw_caller_program;
  RawLogonText<12> raw_caller_user;
  RawLogonText<8> raw_caller_system;
  RawLogonText<20> raw_transaction;
  RawLogonText<14> raw_trusted_time;
  RawLogonText<64> raw_trusted_name;
};

// The LogonField bit for the containers that name a caller, else 0. A head collects them in
// connection.incoming.told.
u32 zop_field_of_caller(u32 id);
// At the end of a head. Whoever signs on replaces the one before as a whole: what has not been told
// now is forgotten. A head without a sign-on is a further call of the same caller.
void zop_forget_untold(ZopCntl& connection);

// Hands the container to the descriptor's logon callback, or else stores it in the connection. Sets
// *skip when it has left the data unread, as on connections that have no caller of their own.
GetCode zop_read_connect_part(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length,
                              bool* skip);

// The logon callback.
GetCode zop_read_logon_data(ZOP_HANDLE handle, ZopLogonData* logon, u32 id, u32 length);
