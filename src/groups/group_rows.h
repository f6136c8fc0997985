// group_rows.h
// What the logon-group layer knows of groups and of application servers. Texts are strings;
// addresses are dotted and ports decimal.
#pragma once

#include <array>
#include <memory>

#include "platform/types.h"

// Of the buffers that callers bring, terminator included.
constexpr i32 kLgAddressUnits = 32;
constexpr i32 kLgReleaseUnits = 4;
constexpr i32 kLgNameUnits = 41;
constexpr i32 kLgQapNameUnits = 257;

struct LgServerRec {
  VEM_UC name[kLgNameUnits];
  VEM_UC host[33];
  VEM_UC address[kLgAddressUnits];
  VEM_UC service[21];
  VEM_UC port[12];
  VEM_UC service_types[41];
};

struct LgServerQapRec : LgServerRec {
  VEM_UC qap_name[kLgQapNameUnits];  // empty when it has none
};

enum LgQapState : u8 { LG_QAP_NONE = 0, LG_QAP_FOUND = 1, LG_QAP_NOT_ASKED = 2 };

struct LgServerLbRec : LgServerRec {
  std::array<i32, 10> load;
  VEM_UC alternative[41];  // may hold "IP=address,"
  bool has_alternative;
  i32 random_key;  // its place in a round robin
  LgQapState qap_state;
  VEM_UC qap_name[kLgQapNameUnits];

  i32& quality() { return load[5]; }
  i32& delta() { return load[7]; }        // what one logon costs of the quality
  u32 groups() const { return load[8]; }  // the top bit is the group with id 1
};

// A group and its favourite: the server that the message server itself would name.
struct LgClassRec {
  VEM_UC name[21];
  VEM_UC address[kLgAddressUnits];
  VEM_UC port[12];
  VEM_UC release[kLgReleaseUnits];
};

struct LgClassQapRec : LgClassRec {
  VEM_UC qap_name[kLgQapNameUnits];
};

constexpr i32 kLgAnyVersion = -1;

struct LgGroupEntry : LgClassRec {
  // From the message server; all 0 for a group without load balancing.
  i32 timeout;  // seconds for which the figures hold
  i32 logons_left;
  i32 logons_per_read;
  i32 group_id;
  i32 favourite_type;  // above 200 round robin, else the best quality

  // In the group table alone.
  bool used;
  std::unique_ptr<VEM_UC[]> host;
  u16 service_number;
  std::unique_ptr<VEM_UC[]> routed_service;  // behind a router, where the number is only a checksum
  i32 version;
  i64 first_read;  // seconds of the wall clock
  i64 last_use;
  std::unique_ptr<LgServerLbRec[]> members;
  i32 member_count;
};
