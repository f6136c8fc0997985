// message_names.h
// The message server's codes and numbers as text, for traces and error information.
#pragma once

#include "groups/message_records.h"
#include "trace/trace.h"

// ---- Names -----------------------------------------------------------------------------------
// Each answers a constant or the buffer; a value without a name is written there in decimal.
constexpr i32 kMsTextUnits = 33;  // of such a buffer

const VEM_UC* MsITypesText(u8 types, VEM_UC* buffer);  // "DIA UPD ", or "-"
const VEM_UC* MsFlagText(i32 flag, VEM_UC* buffer);
const VEM_UC* MsIFlagText(i32 iflag, VEM_UC* buffer);  // without a name: "-" and eight blanks
const VEM_UC* MsParamText(i32 parameter, VEM_UC* buffer);
const VEM_UC* MsDumpText(i32 kind, VEM_UC* buffer);
const VEM_UC* MsReloadText(i32 kind, VEM_UC* buffer);
const VEM_UC* MsTextKindText(i32 kind, VEM_UC* buffer);
const VEM_UC* MsNodeKindText(i32 kind, VEM_UC* buffer);  // of a cluster's nodes
const VEM_UC* MsStateText(i32 state, VEM_UC* buffer);
const VEM_UC* MsLogonText(i32 type, VEM_UC* buffer);   // "MS_LOGON_DIAG"
const VEM_UC* MsILogonName(i32 type, VEM_UC* buffer);  // "DIAG"
i32 MsILogonFromName(const VEM_UC* name);              // of the short name, or -1
const VEM_UC* MsIOpcodeText(i32 opcode, VEM_UC* buffer);
// An MsCode or MsOpCode. A failure of the network has the name of the network's last code.
const VEM_UC* MsRcText(i32 code, VEM_UC* buffer);
const VEM_UC* MsRcName(i32 code, VEM_UC* buffer);  // the same, but "0" for 0

inline const VEM_UC* MsTypesText(u8 types, VEM_UC* buffer) { return MsITypesText(types, buffer); }
inline const VEM_UC* MsOpcodeText(i32 op, VEM_UC* buffer) { return MsIOpcodeText(op, buffer); }
inline const VEM_UC* MsErrorText(i32 code, VEM_UC* buffer) { return MsRcText(code, buffer); }

const VEM_UC* MsKeyToHex(const MsKey& key);  // good until the next call; "-" for a key of zeros
inline i32 MsGetVersion() { return kMsVersion; }

// ---- Dumps -----------------------------------------------------------------------------------
void MsIHexDump(DpHandle hdl, const u8* data, i32 length);  // in a frame, from trace level 2 on
void MsIHexLine(DpHandle hdl, const u8* data, i32 length, i32 offset);  // 16 bytes from the offset

// ---- Strings ---------------------------------------------------------------------------------
// The last place of the pattern, or null. An empty pattern is found at the start.
const VEM_UC* MsIStrRStr(const VEM_UC* text, const VEM_UC* pattern);
// Drops blanks and tabs at both ends, and all but the first of each run inside.
void MsIStrCompress(VEM_UC* text);

namespace message_server {

// For the arguments of a trace line: Name(MsErrorText, rc).text
struct Name {
  template <class Lookup, class Value>
  Name(Lookup lookup, Value value) : text(lookup(value, buffer)) {}
  Name(const Name&) = delete;
  VEM_UC buffer[kMsTextUnits];
  const VEM_UC* const text;
};

const VEM_UC* long_text(i32 code);  // for error information; it may be a format

void dump_at_any_level(DpHandle hdl, const u8* data, i32 length);

}  // namespace message_server
