#include "groups/administration_records.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "base/profile_parameters.h"
#include "groups/named_values.h"
#include "text/formatted_text.h"
#include "text/utf8_strings_and_fields.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"adxx";

// ---- Opcodes and their bodies ----------------------------------------------------------------
// A field of the wire form that starts at byte k starts at unit k in memory.
struct Field {
  constexpr Field(u8 units = 0) : width(units) {}
  u8 width;
  bool is_text = true;
};
constexpr Field raw(u8 bytes) {
  Field field(bytes);
  field.is_text = false;
  return field;
}

void fields_to_wire(const VEM_UC* body, u8* wire, u8 opcode);
void fields_from_wire(const u8* wire, VEM_UC* body, u8 opcode);

struct Converters {
  AdCvtToExt to_wire;
  AdCvtToInt from_wire;
};
constexpr Converters kByFields = {fields_to_wire, fields_from_wire};
constexpr Converters kCopied = {AdCvtNoneToExt, AdCvtNoneToInt};
constexpr Converters kNamedValue = {AdCvtRecKwbStrgToExt, AdCvtRecKwbStrgToInt};

struct OpcodeRow {
  u8 opcode;
  const VEM_UC* name;
  Converters converters;
  Field fields[14];
};

#define NAMED(opcode) opcode, u"" #opcode
constexpr OpcodeRow kOpcodes[] = {
    {NAMED(AD_GENERAL), kByFields, {3, 3, 3, 3, 3, 13, 3, 3}},
    {NAMED(AD_PROFILE), kByFields, {100}},
    {NAMED(AD_WPSTAT), kByFields, {3, 4, 11, 5, 3, 3, 5, 5, 11, 8, 3, 12, 3, 10}},
    {NAMED(AD_QUEUE), kByFields, {4, 11, 11, 11, 11, 11}},
    {NAMED(AD_STARTSTOP), kByFields, {3, 20, 2, 64}},
    {NAMED(AD_WPCONF), kByFields, {3, 3, 3, 3, 3, 3}},
    {NAMED(AD_USRLST), kByFields, {3, 12, 12, 4, 8, 11, 3, 3, 11, 1}},
    {NAMED(AD_WPKILL), kByFields, {11, 1, 3, 12}},
    {NAMED(AD_TIMEINFO), kByFields, {11, 14, 6, 11}},
    {NAMED(AD_TM_RECONNECT), kByFields, {11, 5, 11, 5}},
    {NAMED(AD_ALRT_GET_STATE)},
    {NAMED(AD_ALRT_OPERATION)},
    {NAMED(AD_ALRT_SET_PARAM)},
    {NAMED(AD_DB_RECONNECT), kByFields, {32, 5}},
    {NAMED(AD_ECHO), kCopied},
    {NAMED(AD_MSGSERVER), kCopied},
    {NAMED(AD_KWB)},
    {NAMED(AD_KWB_STRG), kNamedValue},
    {NAMED(AD_EM)},
    {NAMED(AD_ES)},
    {NAMED(AD_DISPLACE), kByFields, {3, 3}},
    {NAMED(AD_MSBUF), kCopied},
    {NAMED(AD_AZOP_NOREQ), kByFields, {11, 11, 11, 11, 11, 11, raw(4), 20}},
    {NAMED(AD_ENQID_INFO), kCopied},
    {NAMED(AD_DEL_USER), kByFields, {50, 10, 11}},
    {NAMED(AD_SPO_ADM), kCopied},
    {NAMED(AD_NTAB_SYNC), kCopied},
    {NAMED(AD_SHARED_PARAMETER), kByFields, {96, raw(2)}},
    {NAMED(AD_RESET_TRACE), kCopied},
    {NAMED(AD_RESET_USR02), kByFields, {3, 12}},
    {NAMED(AD_WALL_CREATE), kCopied},
    {NAMED(AD_WALL_DELETE), kCopied},
    {NAMED(AD_WALL_MODIFY), kCopied},
    {NAMED(AD_SERVER_STATE), kCopied},
    {53, nullptr, kCopied},
    {NAMED(AD_SELFIDENT), kByFields, {100}},
    {NAMED(AD_DP_TRACE_CHANGE), kByFields, {11, raw(1)}},
    {NAMED(AD_DP_DUMP_NIHDL), kByFields, {11, raw(1)}},
    {NAMED(AD_DP_CALL_DELAYED), kByFields, {11}},
};
#undef NAMED

const OpcodeRow& row_of(i32 opcode) {
  static constexpr OpcodeRow kUnknown = {};
  const OpcodeRow* const row = std::ranges::find(kOpcodes, opcode, &OpcodeRow::opcode);
  return row != std::end(kOpcodes) ? *row : kUnknown;
}

void fields_to_wire(const VEM_UC* body, u8* wire, u8 opcode) {
  for (const Field field : row_of(opcode).fields) {
    if (field.is_text) {
      AdStrToExt(body, body + field.width, wire, wire + field.width);
    } else {
      std::memcpy(wire, body, field.width);
    }
    body += field.width;
    wire += field.width;
  }
}

void fields_from_wire(const u8* wire, VEM_UC* body, u8 opcode) {
  for (const Field field : row_of(opcode).fields) {
    if (field.is_text) {
      AdStrToInt2(wire, wire + field.width, body, body + field.width);
    } else {
      std::memcpy(body, wire, field.width);
    }
    body += field.width;
    wire += field.width;
  }
}

// ---- Conversion ------------------------------------------------------------------------------
constinit struct {
  Converters of[256];
  bool has_own;
} converters = {};

template <typename From, typename To>
void convert(const VEM_UC* caller, const AdRecordOf<From>& from, AdRecordOf<To>& to,
             i32 (*convert_body)(u8, const From*, To*)) {
  if (!converters.has_own) AdInitCvtFunctions();
  AD_TRACE(u"%s: opcode %d (%s), ser %d, ex %d, errno %d\n", caller, from.opcode,
           AdOpcodeText(from.opcode), from.serial, from.executed, from.error);
  to = {from.opcode, from.serial, from.executed, from.error};
  std::ranges::fill(to.body, To{' '});
  if (convert_body(from.opcode, from.body, to.body) != 0) {
    TRACE_ERROR(u"%s: unknown opcode %d, ser %d, ex %d, errno %d\n", caller, from.opcode,
                from.serial, from.executed, from.error);
  }
}

constinit std::optional<i32> trace_parameter;

}  // namespace

const VEM_UC* AdOpcodeText(i32 opcode) {
  if (const VEM_UC* const name = row_of(opcode).name) return name;
  static VEM_UC numbered[24];
  sprintfU16(numbered, u"AD_OPCODE_%d", opcode);
  return numbered;
}

void AdInitRec(AdRec* rec) {
  *rec = {};
  std::ranges::fill(rec->body, u' ');
}

i32 AdGetSelfIdentRecord(AdRec* rec) {
  AdInitRec(rec);
  rec->opcode = AD_SELFIDENT;
  // Two fields of 35 and 40 units that name nobody, and a terminator.
  std::fill(rec->body + 19, rec->body + 35, u'\0');
  std::fill(rec->body + 43, rec->body + 76, u'\0');
  TRACE(2, u"%s: >%s<\n", u"AdGetSelfIdentRecord", rec->body);
  return 0;
}

void AdCvtRecToExt(const AdRec* rec, AdWireRec* wire) {
  convert(u"AdCvtRecToExt", *rec, *wire, AdCallCvtToExt);
}

void AdCvtRecToInt(const AdWireRec* wire, AdRec* rec) {
  convert(u"AdCvtRecToInt", *wire, *rec, AdCallCvtToInt);
}

void AdInitCvtFunctions() {
  converters.has_own = true;
  for (const OpcodeRow& row : kOpcodes) {
    const auto [to_wire, from_wire] = row.converters;
    if (to_wire != nullptr) AdRegisterCvtFunctions(row.opcode, to_wire, from_wire);
  }
}

i32 AdRegisterCvtFunctions(u8 opcode, AdCvtToExt to_wire, AdCvtToInt from_wire) {
  const auto remark = [](bool copies) { return copies ? u"(AdCvtNone)" : u""; };
  AD_TRACE(u"%s( %d(%s), %p%s,%p%s)\n", u"AdRegisterCvtFunctions", opcode, AdOpcodeText(opcode),
           to_wire, remark(to_wire == AdCvtNoneToExt), from_wire,
           remark(from_wire == AdCvtNoneToInt));
  converters.of[opcode] = {to_wire, from_wire};
  return 0;
}

i32 AdCallCvtToExt(u8 opcode, const VEM_UC* from, u8* to) {
  if (converters.of[opcode].to_wire == nullptr) return -1;
  converters.of[opcode].to_wire(from, to, opcode);
  return 0;
}

i32 AdCallCvtToInt(u8 opcode, const u8* from, VEM_UC* to) {
  if (converters.of[opcode].from_wire == nullptr) return -1;
  converters.of[opcode].from_wire(from, to, opcode);
  return 0;
}

void AdCvtNoneToExt(const VEM_UC* body, u8* wire, u8) { std::memcpy(wire, body, kAdBodyLength); }
void AdCvtNoneToInt(const u8* wire, VEM_UC* body, u8) { std::memcpy(body, wire, kAdBodyLength); }

void AdStrToExt(const VEM_UC* source, const VEM_UC* source_end, u8* target, u8* target_end) {
  rscpuc3_u2c_pad(&target, target_end, &source, source_end);
}

void AdStrToInt2(const u8* source, const u8* source_end, VEM_UC* target, VEM_UC* target_end) {
  rscpuc3_c2u_pad(&target, target_end, &source, source_end);
}

void AdReadTraceParam() {
  i32 level = 0;
  if (const VEM_UC* const value = ParamGet(u"ad/TRACE")) sscanfU16(value, u"%d", &level);
  trace_parameter = level;
}

i32 administration::trace_level() {
  if (!trace_parameter) AdReadTraceParam();
  return !trace::is_on(2) && *trace_parameter != 0 ? 1 : 2;
}
