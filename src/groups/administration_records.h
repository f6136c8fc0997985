// administration_records.h
// One request to the message server's administration, or one answer: a head of four bytes and a
// body whose fields belong to the opcode. In memory the body has 100 units, on the wire 100 bytes.
// administration_blocks.h puts records together into messages. One thread at a time.
#pragma once

#include "platform/types.h"
#include "trace/trace.h"

enum AdOpcode : u8 {
  AD_GENERAL = 0,
  AD_PROFILE = 1,
  AD_WPSTAT = 2,
  AD_QUEUE = 3,
  AD_STARTSTOP = 4,
  AD_WPCONF = 5,
  AD_USRLST = 6,
  AD_WPKILL = 7,
  AD_TIMEINFO = 8,
  AD_TM_RECONNECT = 9,
  AD_ALRT_GET_STATE = 10,
  AD_ALRT_OPERATION = 11,
  AD_ALRT_SET_PARAM = 12,
  AD_DB_RECONNECT = 13,
  AD_ECHO = 14,
  AD_MSGSERVER = 15,
  AD_KWB = 20,
  AD_KWB_STRG = 21,
  AD_EM = 25,
  AD_ES = 26,
  AD_DISPLACE = 31,
  AD_MSBUF = 40,
  AD_AZOP_NOREQ = 41,
  AD_ENQID_INFO = 42,
  AD_DEL_USER = 43,
  AD_SPO_ADM = 44,
  AD_NTAB_SYNC = 45,
  AD_SHARED_PARAMETER = 46,
  AD_RESET_TRACE = 47,
  AD_RESET_USR02 = 48,
  AD_WALL_CREATE = 49,
  AD_WALL_DELETE = 50,
  AD_WALL_MODIFY = 51,
  AD_SERVER_STATE = 52,
  AD_SELFIDENT = 60,
  AD_DP_TRACE_CHANGE = 61,
  AD_DP_DUMP_NIHDL = 62,
  AD_DP_CALL_DELAYED = 63,
};

// The name of an opcode without one is good until the next such call.
const VEM_UC* AdOpcodeText(i32 opcode);

// ---- Records ---------------------------------------------------------------------------------
constexpr i32 kAdBodyLength = 100;

template <typename Unit>
struct AdRecordOf {
  u8 opcode;
  u8 serial;    // among the answers to one request, from 0
  u8 executed;  // 0 in a request, 1 in an answer
  u8 error;
  Unit body[kAdBodyLength];
};
using AdRec = AdRecordOf<VEM_UC>;
using AdWireRec = AdRecordOf<u8>;
static_assert(sizeof(AdWireRec) == 104);

void AdInitRec(AdRec* rec);            // a head of zeros, a body of blanks
i32 AdGetSelfIdentRecord(AdRec* rec);  // by which a sender introduces itself; answers 0

// What the opcode's converter does not write is blank; so is the body of an opcode without one.
void AdCvtRecToExt(const AdRec* rec, AdWireRec* wire);
void AdCvtRecToInt(const AdWireRec* wire, AdRec* rec);

// ---- Converters of bodies --------------------------------------------------------------------
using AdCvtToExt = void (*)(const VEM_UC* body, u8* wire, u8 opcode);
using AdCvtToInt = void (*)(const u8* wire, VEM_UC* body, u8 opcode);

void AdInitCvtFunctions();  // enters the library's own; the first record to be converted does so
i32 AdRegisterCvtFunctions(u8 opcode, AdCvtToExt to_wire, AdCvtToInt from_wire);  // answers 0
// -1 when none is entered.
i32 AdCallCvtToExt(u8 opcode, const VEM_UC* from, u8* to);
i32 AdCallCvtToInt(u8 opcode, const u8* from, VEM_UC* to);

// The first 100 bytes as they are.
void AdCvtNoneToExt(const VEM_UC* body, u8* wire, u8 opcode);
void AdCvtNoneToInt(const u8* wire, VEM_UC* body, u8 opcode);

// One text field, in UTF-8 on the wire. What does not fit is cut, and blanks fill the target.
void AdStrToExt(const VEM_UC* source, const VEM_UC* source_end, u8* target, u8* target_end);
void AdStrToInt2(const u8* source, const u8* source_end, VEM_UC* target, VEM_UC* target_end);

// ---- Tracing ---------------------------------------------------------------------------------
void AdReadTraceParam();  // "ad/TRACE": not 0 has AD_TRACE write from level 1 on

namespace administration {

i32 trace_level();

// On while an answer is converted for a partner that reads EBCDIC.
inline constinit bool answering_in_ebcdic = false;

}  // namespace administration

#define AD_TRACE(...)                                                       \
  do {                                                                      \
    if (trace::is_on(1)) TRACE(administration::trace_level(), __VA_ARGS__); \
  } while (false)
