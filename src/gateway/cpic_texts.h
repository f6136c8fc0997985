// cpic_texts.h
// The layer's numbers and fields as text, for traces and messages.
#pragma once

#include "gateway/appc_header.h"
#include "gateway/cpic_codes.h"

// ---- Names -----------------------------------------------------------------------------------
// Each puts the name, or the number when there is none, into a buffer of kCpicNameRoom units and
// answers that text. Without a buffer: null, and an empty text from CpicRcName.
constexpr u32 kCpicNameRoom = 33;
const VEM_UC* CpicFuncName(u8 function, VEM_UC* buffer);
const VEM_UC* CpicRcName(u32 rc, VEM_UC* buffer);
const VEM_UC* VemRcName(i32 error, VEM_UC* buffer);
const VEM_UC* CpicStatusName(u32 status_received, VEM_UC* buffer);
const VEM_UC* CpicDataName(u32 data_received, VEM_UC* buffer);
const VEM_UC* CpicRtsName(u32 request_to_send, VEM_UC* buffer);
const VEM_UC* CpicCancelName(u32 cancel_type, VEM_UC* buffer);

// ---- Errors ----------------------------------------------------------------------------------
// The formats of an error number; empty when it has none.
const VEM_UC* CpicErrText(i32 error);
const VEM_UC* CpicErrDetail(i32 error);

// The thread's error record as text, or a text that says there is none.
const VEM_UC* CpicErrInfoText();
// Its error number: 0, or 20 and the number 0 without a record. error may be null.
i32 VEM_ICMGERR_RC(u32* error);

// ---- Fields ----------------------------------------------------------------------------------
// The same as GwCpNetToU16 (network_text_fields.h).
u32 CpicFieldToU16(VEM_UC* target, u32* length, u32 room, const void* source, u32 source_length,
                   bool terminate, bool stop_at_blank);

constexpr i32 CpicGetVersion() { return 3; }

namespace cpic {

// What the name functions rest on: writes the name, or the value when that is null.
const VEM_UC* write_name(const VEM_UC* name, u32 value, VEM_UC* buffer);

// For the arguments of a trace line or a failure: IdText(id).text
struct IdText {
  explicit IdText(const u8* conversation_id);
  VEM_UC text[appc::kIdLength + 1];
};

// A host or route without its passwords, and short enough for an error record. Null is empty.
struct HostText {
  explicit HostText(const VEM_UC* host);
  VEM_UC text[101];
};

// Name(CpicRcName, rc).text
struct Name {
  template <class Namer, class Value>
  Name(Namer namer, Value value) {
    namer(value, text);
  }
  VEM_UC text[160];  // also holds the names of all flags of a byte
};

}  // namespace cpic
