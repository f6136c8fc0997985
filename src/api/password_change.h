// password_change.h
// Changes the password of a connection's user at the partner.
#pragma once

#include "core/control_block.h"

// The code of the call that has failed, or ZOP_OK. The values stand in no trace.
ZOP_RC zop_changepass(ZopCntl* connection, ZOP_HANDLE handle, const VEM_UC* user,
                      const VEM_UC* password, const VEM_UC* new_password);

// What ZopRegisterPasswordChangerU has been given, or null.
ZOP_ON_PASSWORD zop_password_changer();
