// receive_descriptor.h
// What one receive is to fill, and how far it has got. It lives on the stack of whoever runs the
// receive loop, be it for the head of a call or for parameters:
//
//   ZopRecvDesc descriptor;  // without braces, which would clear a kilobyte of texts
//   descriptor.function_name = buffer;
//   ox_zopget(handle, kPhaseCallHead, &descriptor);
#pragma once

#include <span>
#include <vector>

#include "call/delta_records.h"
#include "call/owned_table.h"
#include "call/value_info.h"
#include "core/receive_handlers.h"

// Says where the parameter or table in descriptor->name goes: it fills the cleared value and
// answers 0, or answers anything else for one that is not wanted. For a table, value->kind is
// kParameterTable and value->address its handle, unless it sets descriptor->table_entry.
// Kind 2 may only be the partner's request for a parameter; then nothing is stored.
using ZopFindCallback = u32 (*)(ZopRecvDesc* descriptor, ZopValueInfo* value, u32 kind);

// A remote object or one of its members has been named; name_kind tells which.
using ZopNamedCallback = void (*)(ZopRecvDesc* descriptor);

// The container that named something last.
enum NameKind : u32 {
  kNotNamed = 0,
  kNamedByText = 1,      // name
  kNamedByWideText = 2,  // name2 and member_id
  kNamedByIndex = 3,     // param_id
  kNamedMethod = 4,      // name2, as the next two
  kNamedPropertyGet = 5,
  kNamedPropertySet = 6,
  kNamedObject = 7,  // object_id
};

// What the lines of a table are for.
enum DeltaMode : u32 {
  kOrdinaryReceive = 0,
  kLinkOnly = 1,  // none come: this side has a copy already
  kRebuild = 2,   // they replace that copy
};

// Of a parameter or table. Cut, it could be that of another.
constexpr u32 kLongestParameterName = 132;

// The texts have no terminator and hold anything behind their lengths, which count units.
struct ZopRecvDesc {
  // ---- The head of a call ----
  std::span<VEM_UC> function_name;  // takes name_length units, which leave one free
  bool sign_on_mode2 = false;       // these containers have come
  bool sign_on_mode3 = false;

  // ---- Parameters: from the caller ----
  ZopFindCallback find = nullptr;  // null: nothing is wanted
  ZopNamedCallback named = nullptr;
  bool drops_values() const { return !find && !named; }  // whatever they are
  void* context = nullptr;
  VEM_UC* exception_buffer = nullptr;  // only the error callback uses it
  ZopCntl* cntl = nullptr;
  u32 serial = 0;  // of that connection, whose block may become another's

  // ---- From the find callback ----
  // The library is to make the table and put it into this entry. Its newitab is 0, unless this
  // receive has made one for it already.
  ZOP_TABLE* table_entry = nullptr;
  // The program's entry for the value, whose length an XML document changes.
  const ZOP_PARAMETER* parameter_entry = nullptr;
  // The program is asked for each name, so each value is traced as it comes.
  bool dynamic = false;
  u32 delta_reg_flags = 0;

  // ---- What the partner has said of the next value ----
  NameKind name_kind = kNotNamed;
  u32 param_kind = 0;
  u32 param_id = 0;
  u32 member_id = 0;
  u32 item_count = 0;  // of a remote object's call: its flags
  void* object_id = nullptr;
  ZopTypeDescription parameter_description = {};  // as it came; kind 0: none did
  ZopTypeDescription current = {};  // of the value or line; its kind is the move's status
  u32 name_length = 0;
  u32 name2_length = 0;
  VEM_UC name[kLongestParameterName + 1];
  VEM_UC name2[kLongestParameterName + 2];  // this one has a terminator too

  // ---- The table being received ----
  ITAB_H table = nullptr;  // null: its lines are dropped
  u32 line_type = 0;
  u32 lines = 0;             // still to come
  u32 line_length = 0;       // in this side's layout
  u32 sent_line_length = 0;  // in the partner's
  u32 used_length = 0;       // of a compressed line; 0: all of it
  u32 declared_width = 0;    // of a line, as far as the program has chosen it
  OwnedTable lz_table;       // the compressed pieces so far
  MoveCallback table_move = nullptr;
  void* table_move_context = nullptr;
  DeltaMode delta_state = kOrdinaryReceive;
  ZOP_HANDLE delta_handle = 0;
  u32 delta_id = 0;
  DeltaLogEntry delta_op = {};
  std::vector<ArrivedChange> changes;
  std::vector<u8> changed_lines;

  // For the bound on what a partner can make this side allocate (line_allowance.h).
  double bytes_before = 0;  // that the connection had read when this receive began
  u64 line_memory = 0;

  // The places that hold a string of this receive, which a second value of their name must free.
  std::vector<void*> filled_strings;
  // The text that XML documents are appended to has no zero in so many bytes.
  u32 appended_xml = 0;

  // ---- How it has ended ----
  bool mark_seen = false;  // kIdReceiveMark
  bool parameters_begun = false;
  u8 message_length = 0;
  u8 message_id_length = 0;
  u8 exception_length = 0;
  VEM_UC message[128];
  VEM_UC message_id[32];
  VEM_UC exception[32];
};
