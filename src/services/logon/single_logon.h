// single_logon.h
// The sign-on of TRUSTED=1: the process's user, with a ticket that rests on its domain.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

// A ZopTrustedLogon::put_identity: 0, or the IoCode of a failed write. Without a user, a
// fingerprint of its domain or a ticket it writes nothing and answers 0.
i32 zop_trust_single_login(ZOP_HANDLE handle);
