// named_values.h
// The message server keeps values under names of 20 units: ten integers, a text of 40 units, or a
// long text of 200. Here are the bodies of the records (AD_KWB_STRG) that ask for them and that
// answer. Names and values are fields: padded, without terminators. One thread at a time.
#pragma once

#include <array>

#include "groups/administration_blocks.h"

// Results, and the error numbers of answers.
enum AdStrgCode : i32 {
  AD_STRG_ERROR = 1,
  AD_STRG_INVALID_ARG = 2,
  AD_STRG_NOT_INITED = 3,  // never: the store is static
  AD_STRG_NOT_FOUND = 4,   // also ends a reading of all values
  AD_STRG_EXISTS = 5,
  AD_STRG_NO_ROOM = 8,
};
const VEM_UC* AdStrgErrorText(i32 code, VEM_UC* buffer);  // of kAdErrorTextUnits

namespace named_value {

constexpr i32 kNameUnits = 20;
constexpr i32 kTextUnits = 40;
constexpr i32 kIntegers = 10;
constexpr i32 kValueBytesOnWire = 76;

// A kind is an operation plus a type, or one of the two that follow them.
enum Operation : u8 { kReadAll = 10, kRead = 20, kWrite = 30, kDelete = 40, kCreate = 50 };
enum Type : u8 { kInteger = 1, kText = 2, kLongText = 3 };
constexpr u8 kind_of(Operation operation, Type type) { return u8{operation} + u8{type}; }
constexpr Operation operation_of(u8 kind) { return static_cast<Operation>(kind / 10 * 10); }
constexpr Type type_of(u8 kind) { return static_cast<Type>(kind % 10); }
constexpr bool is_known(u8 kind) {
  return operation_of(kind) >= kReadAll && operation_of(kind) <= kCreate &&
         type_of(kind) >= kInteger && type_of(kind) <= kLongText;
}
constexpr u8 kReadEverything = 10;
constexpr u8 kWriteToTrace = 90;

// The 100 units of a record's body, by their meaning.
struct Body {
  u8 kind;
  u8 name_length;
  u8 value_offset;  // of a piece of long text; when all are read, the first index
  u8 value_length;  // when all long texts are read, the most answers, or 0
  VEM_UC name[kNameUnits];
  VEM_UC value[78];  // integers are big-endian

  static Body of(const VEM_UC* units);
  void store(VEM_UC* units) const;
  std::array<i32, kIntegers> integers() const;
  void set_integers(const i32* values);
};
static_assert(sizeof(Body) == kAdBodyLength * sizeof(VEM_UC));

// The text value of a logon group. Numbers of two bytes are big-endian.
struct LgClassValue {
  VEM_UC eyecatcher[9];
  u8 version;
  u8 address[4];  // of the favourite server
  u8 unused1[4];
  u8 port[2];
  u8 not_carried;
  VEM_UC release[4];
  u8 group_id;  // this and the next three from version 2 on
  u8 favourite_type;
  u8 timeout[2];
  u8 logons[2];
  u8 unused2[10];

  static bool begins(const VEM_UC* value);  // whether a text is one
  static LgClassValue of(const VEM_UC* value);
};
static_assert(sizeof(LgClassValue) == 54);

// Whether a record belongs to a request to read: by opcode, kind and name.
bool answers(const AdWireRec& request, const AdWireRec& record);

}  // namespace named_value

void AdCvtRecKwbStrgToExt(const VEM_UC* body, u8* wire, u8 opcode);
void AdCvtRecKwbStrgToInt(const u8* wire, VEM_UC* body, u8 opcode);

// ---- Requests --------------------------------------------------------------------------------
// Each fills a body; AD_STRG_INVALID_ARG without one.
i32 AdtlStrgBldRqReadallText(VEM_UC* body);
i32 AdtlStrgBldRqReadText(VEM_UC* body, const VEM_UC* name);
i32 AdtlStrgBldRqWriteText(VEM_UC* body, const VEM_UC* name, const VEM_UC* value);
i32 AdtlStrgBldRqDelText(VEM_UC* body, const VEM_UC* name);
i32 AdtlStrgBldRqReadallIntg(VEM_UC* body);
i32 AdtlStrgBldRqReadIntg(VEM_UC* body, const VEM_UC* name);
i32 AdtlStrgBldRqWriteIntg(VEM_UC* body, const VEM_UC* name, const i32* values);
i32 AdtlStrgBldRqDelIntg(VEM_UC* body, const VEM_UC* name);  // this name is a string

// Each adds a record to the block begun last; AD_STRG_ERROR when that fails.
i32 AdtlStrgWriteRec(const AdRec* rec, u8** block, i32* length);
i32 AdtlStrgWrRqReadIntg(const VEM_UC* name, u8** block, i32* length);
i32 AdtlStrgWrRqCreateIntg(const VEM_UC* name, const i32* values, u8** block, i32* length);
i32 AdtlStrgWrRqDelIntg(const VEM_UC* name, u8** block, i32* length);

// ---- Answers ---------------------------------------------------------------------------------
// Name and text are good until the next call of either; lengths leave out the padding.
// AD_STRG_INVALID_ARG for the answer to another kind of request.
i32 AdtlStrgRspGetText(const VEM_UC* body, const VEM_UC** name, i32* name_max, i32* name_length,
                       const VEM_UC** value, i32* value_max, i32* value_length);
i32 AdtlStrgRspGetIntg(const VEM_UC* body, const VEM_UC** name, i32* name_max, i32* name_length,
                       i32* values);
