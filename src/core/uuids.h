// uuids.h
// Unique identifiers of 16 bytes: a u32 and two u16 in this machine's byte order, then 8 bytes, of
// which the last 6 are the node.
#pragma once

#include "core/control_block.h"

// A new one: random, or in ascending order when VEM_SEQ_GUID is "YES" at the first call. Answers 0.
i32 zop_uuid_create_sequential(Uuid* uuid);
inline i32 zop_uuid_create(Uuid* uuid) { return zop_uuid_create_sequential(uuid); }
inline i32 zop_uuid_create_obj(Uuid* uuid) { return zop_uuid_create_sequential(uuid); }

// Fills 6 bytes.
void zop_uuid_random_node(u8* node);

inline void zop_uuid_clear(Uuid* uuid) { *uuid = {}; }
inline bool zop_uuid_is_null(const Uuid* uuid) { return !uuid || *uuid == Uuid{}; }

// "{03020100-0504-0706-0809-0A0B0C0D0E0F}" for the bytes 0 to 15. Answers text.
using UuidText = VEM_UC[39];
VEM_UC* zop_uuid_format(const Uuid& uuid, UuidText& text);
inline VEM_UC* zop_uuid_to_string(const Uuid& uuid, UuidText& text) {
  return zop_uuid_format(uuid, text);
}

// False, and the UUID as it was, when the text has another form.
bool zop_uuid_from_string(const VEM_UC* text, Uuid* uuid);
