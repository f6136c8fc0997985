// system_functions.h
// The functions through which a partner reaches the library's services. Their rows, with those of
// transaction ids, program start and front-end start, are zop_system_functions
// (installed_functions.h).
#pragma once

#include "zop/types.h"

ZOP_RC zop_create_instance_handler(ZOP_HANDLE handle);       // SYSTEM_CREATE_INSTANCE
ZOP_RC zop_invoke_handler(ZOP_HANDLE handle);                // SYSTEM_INVOKE
ZOP_RC set_reg_server_property_function(ZOP_HANDLE handle);  // ZOP_SET_REG_SERVER_PROPERTY
ZOP_RC zop_system_id_handler(ZOP_HANDLE handle);             // ZOP_TRUSTED_SYSTEM_SECURITY

// Installs ZOP_START_GUI anew. Answers as ZopInstallFunctionU.
ZOP_RC zop_install_start_gui();
