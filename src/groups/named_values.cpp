#include "groups/named_values.h"

#include <cstring>

#include "base/big_endian.h"
#include "network/network_records.h"
#include "text/ascii_and_ebcdic.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"

using namespace named_value;

namespace {

constexpr VEM_UC kTraceModule[] = u"adtlxx";

// ---- The wire form ---------------------------------------------------------------------------
struct WireBody {
  u8 head[4];
  u8 name[kNameUnits];
  u8 value[kValueBytesOnWire];
};
static_assert(sizeof(WireBody) == kAdBodyLength);

struct WireGroup {
  u8 eyecatcher[9];
  u8 server[11];  // version, address and port
  u8 release[4];
  u8 balancing[16];
};
constexpr std::size_t kServerAt = offsetof(LgClassValue, version);
constexpr std::size_t kBalancingAt = offsetof(LgClassValue, group_id);
constexpr std::string_view kGroupEyecatcher = "LG_EYECAT";

template <std::size_t N>
void to_wire(const VEM_UC* text, u8 (&field)[N]) {
  AdStrToExt(text, text + N, field, field + N);
}
template <std::size_t N>
void from_wire(const u8 (&field)[N], VEM_UC* text) {
  AdStrToInt2(field, field + N, text, text + N);
}

u8* bytes_of(void* object) { return static_cast<u8*>(object); }

void group_to_wire(LgClassValue group, WireBody& wire) {
  WireGroup fields;
  to_wire(group.eyecatcher, fields.eyecatcher);
  std::memcpy(fields.server, bytes_of(&group) + kServerAt, sizeof fields.server);
  to_wire(group.release, fields.release);
  std::memcpy(fields.balancing, bytes_of(&group) + kBalancingAt, sizeof fields.balancing);
  if (administration::answering_in_ebcdic) {
    rscpc4_ascii_to_ebcdic(wire.name, sizeof wire.name);
    rscpc4_ascii_to_ebcdic(fields.eyecatcher, sizeof fields.eyecatcher);
    rscpc4_ascii_to_ebcdic(fields.release, sizeof fields.release);
  }
  std::memcpy(wire.value, &fields, sizeof fields);
}

void group_from_wire(const WireBody& wire, Body& body) {
  WireGroup fields;
  std::memcpy(&fields, wire.value, sizeof fields);
  LgClassValue group = LgClassValue::of(body.value);
  from_wire(fields.eyecatcher, group.eyecatcher);
  std::memcpy(bytes_of(&group) + kServerAt, fields.server, sizeof fields.server);
  from_wire(fields.release, group.release);
  std::memcpy(bytes_of(&group) + kBalancingAt, fields.balancing, sizeof fields.balancing);
  std::memcpy(body.value, &group, sizeof group);
}

bool holds_text(u8 kind) { return is_known(kind) && type_of(kind) != kInteger; }

void trace_body(const VEM_UC* caller, const Body& body) {
  if (!trace::is_on(1)) return;
  TRACE(3, u"%s TY %d, NL %d, VO %d, VL %d, NA %.*s\n", caller, body.kind, body.name_length,
        body.value_offset, body.value_length, kNameUnits, body.name);
  if (!is_known(body.kind)) {
    AD_TRACE(u"%s unknown STRG type %d\n", caller, body.kind);
  } else if (!holds_text(body.kind)) {
    const auto v = body.integers();
    TRACE(3, u"%s VAL %d %d %d %d %d %d %d %d %d %d\n", caller, v[0], v[1], v[2], v[3], v[4], v[5],
          v[6], v[7], v[8], v[9]);
  } else if (LgClassValue::begins(body.value)) {
    const LgClassValue group = LgClassValue::of(body.value);
    TRACE(3, u"LGFAV NA %.*s, EC %.9s, VE %d, AD %d.%d.%d.%d, SRV %d, RL %.4s\n", kNameUnits,
          body.name, group.eyecatcher, group.version, group.address[0], group.address[1],
          group.address[2], group.address[3], get16(group.port), group.release);
  } else {
    TRACE(3, u"%s VAL %.*s\n", caller, kValueBytesOnWire, body.value);
  }
}

// ---- Requests and answers --------------------------------------------------------------------
Body request(Operation operation, Type type, const VEM_UC* name = nullptr) {
  Body body = {.kind = kind_of(operation, type), .name_length = kNameUnits};
  if (operation != kDelete) body.value_length = type == kInteger ? kIntegers : kTextUnits;
  if (name != nullptr) std::copy_n(name, kNameUnits, body.name);
  return body;
}

Body request(Operation operation, const VEM_UC* name, const i32* values) {
  Body body = request(operation, kInteger, name);
  body.set_integers(values);
  return body;
}

i32 deliver(const Body& body, VEM_UC* units) {
  if (units == nullptr) return AD_STRG_INVALID_ARG;
  body.store(units);
  return 0;
}

i32 append(const Body& body, u8** block, i32* length) {
  AdRec rec = {.opcode = AD_KWB_STRG};
  body.store(rec.body);
  return AdtlStrgWriteRec(&rec, block, length);
}

constinit Body last_answer = {};

void describe(const VEM_UC* field, i32 units, const VEM_UC** text, i32* most, i32* length) {
  *text = field;
  *most = units;
  *length = static_cast<i32>(without_trailing_blanks(text_within(field, units)).size());
}

bool take_answer(const VEM_UC* units, Type type) {
  const Body body = Body::of(units);
  if (body.kind != kind_of(kRead, type) && body.kind != kind_of(kReadAll, type)) return false;
  last_answer = body;
  return true;
}

}  // namespace

const VEM_UC* AdStrgErrorText(i32 code, VEM_UC* buffer) {
  static constexpr const VEM_UC* kNames[] = {u"VEM_O_K", u"AD_STRG_ERROR", u"AD_STRG_INVALID_ARG",
                                             u"AD_STRG_NOT_INITED"};
  if (code >= 0 && code <= AD_STRG_NOT_INITED) {
    sprintfU16(buffer, u"%s", kNames[code]);
  } else {
    sprintfU16(buffer, u"%d", code);
  }
  return buffer;
}

Body Body::of(const VEM_UC* units) {
  Body body;
  std::memcpy(&body, units, sizeof body);
  return body;
}

void Body::store(VEM_UC* units) const { std::memcpy(units, this, sizeof *this); }

std::array<i32, kIntegers> Body::integers() const {
  std::array<i32, kIntegers> values;
  std::memcpy(values.data(), value, sizeof values);
  for (i32& number : values) number = static_cast<i32>(NiNtohl(number));
  return values;
}

void Body::set_integers(const i32* values) {
  u32 big_endian[kIntegers];
  std::transform(values, values + kIntegers, big_endian, NiHtonl);
  std::memcpy(value, big_endian, sizeof big_endian);
}

bool LgClassValue::begins(const VEM_UC* value) {
  return std::equal(kGroupEyecatcher.begin(), kGroupEyecatcher.end(), value);
}

LgClassValue LgClassValue::of(const VEM_UC* value) {
  LgClassValue group;
  std::memcpy(&group, value, sizeof group);
  return group;
}

bool named_value::answers(const AdWireRec& request, const AdWireRec& record) {
  if (record.opcode != request.opcode) return false;
  // That is how an executor without a store refuses.
  if (record.error != 0 && std::ranges::count(record.body, ' ') == kAdBodyLength) return true;
  const auto asked = std::bit_cast<WireBody>(request.body);
  const auto given = std::bit_cast<WireBody>(record.body);
  const u8 kind = asked.head[0];
  return given.head[0] == kind &&
         (operation_of(kind) == kReadAll || std::ranges::equal(given.name, asked.name));
}

void AdCvtRecKwbStrgToExt(const VEM_UC* units, u8* bytes, u8) {
  const Body body = Body::of(units);
  trace_body(u"AdCvtRecKwbStrgToExt", body);
  WireBody wire;
  std::memcpy(&wire, bytes, sizeof wire);
  std::memcpy(wire.head, &body, sizeof wire.head);
  to_wire(body.name, wire.name);
  if (!holds_text(body.kind)) {
    std::memcpy(wire.value, body.value, sizeof wire.value);
  } else if (LgClassValue::begins(body.value)) {
    group_to_wire(LgClassValue::of(body.value), wire);
  } else {
    to_wire(body.value, wire.value);
  }
  std::memcpy(bytes, &wire, sizeof wire);
}

void AdCvtRecKwbStrgToInt(const u8* bytes, VEM_UC* units, u8) {
  WireBody wire;
  std::memcpy(&wire, bytes, sizeof wire);
  Body body = Body::of(units);
  std::memcpy(&body, wire.head, sizeof wire.head);
  from_wire(wire.name, body.name);
  if (!holds_text(body.kind)) {
    std::memcpy(body.value, wire.value, sizeof wire.value);
  } else if (std::equal(kGroupEyecatcher.begin(), kGroupEyecatcher.end(), wire.value)) {
    group_from_wire(wire, body);
  } else {
    from_wire(wire.value, body.value);
  }
  trace_body(u"AdCvtRecKwbStrgToInt", body);
  body.store(units);
}

i32 AdtlStrgBldRqReadallText(VEM_UC* body) { return deliver(request(kReadAll, kText), body); }

i32 AdtlStrgBldRqReadText(VEM_UC* body, const VEM_UC* name) {
  return deliver(request(kRead, kText, name), body);
}

i32 AdtlStrgBldRqWriteText(VEM_UC* body, const VEM_UC* name, const VEM_UC* value) {
  Body filled = request(kWrite, kText, name);
  std::copy_n(value, kTextUnits, filled.value);
  return deliver(filled, body);
}

i32 AdtlStrgBldRqDelText(VEM_UC* body, const VEM_UC* name) {
  return deliver(request(kDelete, kText, name), body);
}

i32 AdtlStrgBldRqReadallIntg(VEM_UC* body) { return deliver(request(kReadAll, kInteger), body); }

i32 AdtlStrgBldRqReadIntg(VEM_UC* body, const VEM_UC* name) {
  return deliver(request(kRead, kInteger, name), body);
}

i32 AdtlStrgBldRqWriteIntg(VEM_UC* body, const VEM_UC* name, const i32* values) {
  return deliver(request(kWrite, name, values), body);
}

i32 AdtlStrgBldRqDelIntg(VEM_UC* body, const VEM_UC* name) {
  Body filled = request(kDelete, kInteger);
  set_padded(filled.name, text_within(name, kNameUnits));
  return deliver(filled, body);
}

i32 AdtlStrgWriteRec(const AdRec* rec, u8** block, i32* length) {
  const i32 rc = AdWriteRec(rec, AD_MORE, block, length);
  if (rc == 0) return 0;
  TRACE_ERROR(u"AdWriteRec: AdWriteRec (rc=%d)", rc);
  return AD_STRG_ERROR;
}

i32 AdtlStrgWrRqReadIntg(const VEM_UC* name, u8** block, i32* length) {
  return append(request(kRead, kInteger, name), block, length);
}

i32 AdtlStrgWrRqCreateIntg(const VEM_UC* name, const i32* values, u8** block, i32* length) {
  return append(request(kCreate, name, values), block, length);
}

i32 AdtlStrgWrRqDelIntg(const VEM_UC* name, u8** block, i32* length) {
  return append(request(kDelete, kInteger, name), block, length);
}

i32 AdtlStrgRspGetText(const VEM_UC* body, const VEM_UC** name, i32* name_max, i32* name_length,
                       const VEM_UC** value, i32* value_max, i32* value_length) {
  if (!take_answer(body, kText)) return AD_STRG_INVALID_ARG;
  describe(last_answer.name, kNameUnits, name, name_max, name_length);
  describe(last_answer.value, kTextUnits, value, value_max, value_length);
  return 0;
}

i32 AdtlStrgRspGetIntg(const VEM_UC* body, const VEM_UC** name, i32* name_max, i32* name_length,
                       i32* values) {
  if (!take_answer(body, kInteger)) return AD_STRG_INVALID_ARG;
  describe(last_answer.name, kNameUnits, name, name_max, name_length);
  std::ranges::copy(last_answer.integers(), values);
  return 0;
}
