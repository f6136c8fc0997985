// logon_entry.h
// VEMLOGON_ID in a connect string names an entry of the logon front end, which supplies what the
// string leaves out. The entry's reader is a service (service_hooks.h).
#pragma once

#include "api/connect_string.h"

// Texts are empty, and single units 0, where the entry has none.
struct ZopLogonEntry {
  VEM_UC type;  // '2' a gateway's destination, '3' a system
  VEM_UC client[4];
  VEM_UC language[3];
  VEM_UC server_selection;  // '0' one application server, '1' a logon group
  VEM_UC system_name[101];
  VEM_UC message_server_host[1025];
  VEM_UC message_server_service[14];
  VEM_UC group[65];
  VEM_UC application_server[1025];
  VEM_UC system_number[3];
  VEM_UC destination[33];
  VEM_UC gateway_host[1025];
  VEM_UC gateway_service[33];
  VEM_UC route[1025];  // goes in front of the hosts
  VEM_UC qap_mode;     // '0' or '1'
  VEM_UC qap_qop;
  VEM_UC qap_lib[257];
  VEM_UC qap_partnername[257];
};

// Reads the entry that VEMLOGON_ID names, its routes among the rest. A host of the connect string's
// own stays as it is, without the entry's route. 0, or 1 with the reason as the error's message and
// the thread's.
i32 zop_openex_build_routes(ZopConnectParams* params, ZOP_ERROR_INFO_EX* error);
