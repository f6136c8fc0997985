// builtin_functions.h
// What every server answers about itself, and its tests of a connection. Their rows, with that of
// AZOP_DEST_SHIP (unit_playback.h), are zop_builtin_functions (installed_functions.h).
//
// A partner chooses the width of the tables that these fill. Lines are cut or padded to it, but a
// table whose lines are many times wider than their content takes none, nor does a wider one take
// many lines.
#pragma once

#include "zop/services.h"

ZOP_RC zop_system_info_handler(ZOP_HANDLE handle);  // ZOP_SYSTEM_INFO
ZOP_RC zop_ping_handler(ZOP_HANDLE handle);         // ZOP_PING
ZOP_RC zop_ping2_handler(ZOP_HANDLE handle);        // ZOP_PING2: checks lines and sends them back
ZOP_RC zop_docu_handler(ZOP_HANDLE handle);         // ZOP_DOCU: lists what it may call
ZOP_RC zop_dp_test_handler(ZOP_HANDLE handle);      // ZOP_DP_TEST: tells the fields of a table

// Replaces the table's lines by the names and documentation of what the connection may call, the
// last row first.
void zop_docu_fill(ITAB_H table, ZOP_HANDLE handle);
