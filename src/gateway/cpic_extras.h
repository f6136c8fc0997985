// cpic_extras.h
// No program's call leads here yet, except to CpicLogonBufFree and CpicLogonKeyDelete.
// The rest of the conversation interface, for programs that use it directly. Results are return
// codes.
#pragma once

#include "gateway/cpic_codes.h"
#include "trace/error_record.h"

// ---- The thread's error record ---------------------------------------------------------------
// Its fields; those that are null are left out. 20 without a record.
u32 VEM_ICMGERR(VEM_UC language, ErrOut component, ErrOut version, ErrOut module, ErrOut line,
                ErrOut error, u32* rc, ErrOut detail, ErrOut system_call, ErrOut error_number,
                ErrOut location, ErrOut time, ErrOut release, ErrOut errno_text, ErrOut counter);
inline constexpr auto& CpicErrGetLang = VEM_ICMGERR;
u32 CpicErrGet(ErrOut component, ErrOut version, ErrOut module, ErrOut line, ErrOut error, u32* rc,
               ErrOut detail, ErrOut system_call, ErrOut error_number, ErrOut location, ErrOut time,
               ErrOut release, ErrOut errno_text, ErrOut counter);

// ---- Partners on older hosts -----------------------------------------------------------------
// Builds their logon record, in upper-case EBCDIC, in the buffer of *length bytes or, without one,
// in the thread's own. Answers the record and its length; null when the buffer is too small.
constexpr u32 kLogonRecordLength = 75;
u8* VEM_CMLOGON(u8* buffer, u32* length, const VEM_UC* request, const VEM_UC* type, VEM_UC version,
                const VEM_UC* client, const VEM_UC* user, const VEM_UC* password,
                const VEM_UC* language, const VEM_UC* program, const VEM_UC* options, u32* rc);
void CpicLogonBufFree(void* buffer);  // wipes the thread's own record
inline void CpicLogonKeyDelete() {}   // that record needs no key here

// The text of their message "FREE", 511 units at most, and its length; null for any other. It is
// good until the thread's next call.
const VEM_UC* CpicFreeText(const void* message, u32* length);

u32 CpicU16ToEbcdic(void* target, const VEM_UC* source, i32 length, u32* rc);
u32 CpicEbcdicToU16(VEM_UC* target, const void* source, i32 length, u32* rc);

// ---- Fields ----------------------------------------------------------------------------------
// The same as GwCpU16ToNet and GwNetToU16Static (network_text_fields.h).
u32 CpicU16ToField(void* target, u32* length, u32 room, const VEM_UC* source, u32 source_length,
                   bool terminate, bool stop_at_blank);
const VEM_UC* CpicTmpU16(const void* source, u32 length, bool terminate, bool stop_at_blank);

// The first word, n units at most, terminated.
void CpicFieldCopy(VEM_UC* target, const VEM_UC* source, i32 n);

// ---- Others ----------------------------------------------------------------------------------
u32 CpicGetRelease(VEM_UC* buffer, i32 room);

// Accepted; the layer has no use for either value.
u32 CMSetTimeout(i32 seconds);
u32 VEM_CMREPCHAR_UC(VEM_UC character, u32* rc);

// Conversions by table are refused: 20.
u32 STCNVO(void* buffer, const u32* length, u32* rc);
u32 STCNVI(void* buffer, const u32* length, u32* rc);
u32 VEM_CMLOADCONVTAB(const VEM_UC* file, u32* rc);
u32 VEM_CMMODCONVTAB(const VEM_UC* file, u32* rc);
