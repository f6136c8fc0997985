// windows_accounts.h
// No program's call leads here yet.
// Accounts, rights and user environments as Windows has them. Where a call would change or read
// those of the system it answers that it could not: this system has other ones.
#pragma once

#include "platform/types.h"

// A security identifier.
struct Sid {
  u8 revision;  // 1
  u8 count;     // of sub-authorities, at most 15
  u8 authority[6];
  u32 sub_authorities[1];  // as many as count says
};

Sid* NTCreateEveryoneSid();  // for free(); null without memory

// "S-1-5-32-544". The size in bytes has to be 56 and 24 for each sub-authority. false: it is
// smaller (then it is set, with errno ERANGE), or the identifier is not valid (EINVAL).
bool NTSidToText(const Sid* sid, VEM_UC* text, u32* size);

// Access lists and descriptors: none.
inline void* NTGetProgramFileDacl() { return nullptr; }
inline void* NTGetProgramFileSD() { return nullptr; }
inline void* NTGetEveryoneSD() { return nullptr; }

// Rights of the process: not changed, 0.
inline i32 NTProcessGrantEveryone(u32 /*access*/) { return 0; }
inline i32 NTSetPrivilege(const VEM_UC* /*privilege*/, i32 /*enable*/) { return 0; }

// The user who administers a system, as the registry has it; null when it is unknown. Valid until
// the next call.
const VEM_UC* NTGetAdmUser(const VEM_UC* system_id);

// Environments that the system keeps for users: none are loaded.
inline i32 NTLoadUserEnvironment(const VEM_UC* /*user*/, const VEM_UC* /*target_key*/,
                                 VEM_UC** /*environment*/) {
  return 0;
}
inline i32 NTApplySystemEnvironment(const VEM_UC* /*system_id*/, i32 /*copy*/) { return -1; }
inline i32 NTReloadSystemEnvironment() { return 0; }
