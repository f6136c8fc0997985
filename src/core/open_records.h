// open_records.h
// What an open or a registration hands down to the core and to the driver. The records go both
// ways: load balancing writes the chosen host, gateway and system number back into them.
#pragma once

#include <array>
#include <bit>
#include <cstddef>

#include "platform/types.h"
#include "zop/types.h"

// Fields padded with blanks and without terminators; a switch is on when it is not a blank. Drivers
// of other libraries read the record too, so every field keeps its place.
struct ZopOpenInfo {
  VEM_UC host[100];  // only where no ZopOpenOptions comes with it
  VEM_UC system_number[2];
  VEM_UC tp_host[32];  // where the gateway starts the program; load balancing: the gateway's host
  VEM_UC client[3];
  VEM_UC user[12];
  VEM_UC language;
  VEM_UC switches[3];
  VEM_UC application_server;  // 'R' when the partner is one
  // 'I' application server, 'C' earlier system, 'E' started, 'R' registered, 'F' local
  VEM_UC kind;
  VEM_UC unused1[38];
  VEM_UC delta_off;
  VEM_UC password[8];
  VEM_UC trace;
  VEM_UC plain_password;  // blank: it is sent scrambled
  VEM_UC group[64];
  VEM_UC unused2[100];
  VEM_UC gateway_service[32];
  VEM_UC system_name[8];
  VEM_UC unused3[12];
  VEM_UC option;
  VEM_UC unused4;
  VEM_UC qap_protected;
  VEM_UC unused5;
  VEM_UC wide_area;          // 'Y'
  VEM_UC partner_char_size;  // '1' or blank, '2', '4'
  VEM_UC conversion_errors;  // 'X' replace, 'D' refuse, else as the process is set
  VEM_UC replacement[8];     // hexadecimal
  VEM_UC bitmask[8];         // hexadecimal: further options
  VEM_UC unused6[230];

  static ZopOpenInfo blank();
};
static_assert(sizeof(ZopOpenInfo) == 673 * 2);
static_assert(offsetof(ZopOpenInfo, kind) == 154 * 2 && offsetof(ZopOpenInfo, password) == 194 * 2);
static_assert(offsetof(ZopOpenInfo, gateway_service) == 368 * 2);
static_assert(offsetof(ZopOpenInfo, option) == 420 * 2 &&
              offsetof(ZopOpenInfo, bitmask) == 435 * 2);

inline ZopOpenInfo ZopOpenInfo::blank() {
  std::array<VEM_UC, sizeof(ZopOpenInfo) / 2> units;
  units.fill(u' ');
  return std::bit_cast<ZopOpenInfo>(units);
}

// What is too long for the record above: strings with terminators.
struct ZopOpenOptions {
  u32 qap_mode;
  u32 qap_qop;
  VEM_UC qap_myname[257];
  VEM_UC qap_partnername[257];
  VEM_UC qap_lib[257];
  VEM_UC message_server_service[14];
  VEM_UC host[2049];  // of the application or message server, or the name of a program
  VEM_UC gateway_host[2050];
  u32 keep_case;  // 1: of user and password
};

// The argument of a registered server's accept: strings with terminators.
struct ZopRegistration {
  VEM_UC program_id[2049];
  VEM_UC gateway_host[2049];
  VEM_UC gateway_service[33];
  VEM_UC trace;  // 'X' or blank
  u32 qap_mode;
  u32 qap_qop;
  VEM_UC qap_myname[257];
  VEM_UC qap_lib[257];
};

// A logon that is proved by something other than a password.
struct ZopTrustedLogon {
  u32 kind;  // 0: none; 2: the identity of the system's user
  void* value;
  void (*close)(ZOP_HANDLE handle);        // once, when the connection is closed
  i32 (*put_identity)(ZOP_HANDLE handle);  // writes its containers into the sign-on; 0 when done
};
