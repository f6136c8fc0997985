// front_end_setup.h
// Asks an application server for its debugger, or for a front end beside the connection.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

// Sends the logon options; with debug or use_gui (a FrontEndMode) also proves the logon and has the
// front end started: where the text says, or else $ZOP_REMOTE_GUI, or else here. The code of the
// call that failed; ZOP_CALL when the partner calls back. It closes nothing itself.
ZOP_RC initZopVersion3(ZOP_HANDLE handle, i32 debug, i32 use_gui, const VEM_UC* remote_front_end);

// 0, also when there is nothing to tell; 1 when the write has failed.
i32 zop_send_logon_options(ZOP_HANDLE handle, i32 use_gui);

// The text is null or "PROGID=... GWHOST=... GWSERV=...". The code of the call, or ZOP_FAILURE with
// the thread's message set for a wrong text.
ZOP_RC zop_remote_gui_init(ZOP_HANDLE handle, const VEM_UC* option_text, i32 debug, i32 use_gui);
