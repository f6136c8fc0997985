// connect_options.h
// From a parsed connect string to the options of an open, in three steps. Each completes the record
// of the string, into which the options point, and answers 0, or 1 with the reason as the error's
// message and the thread's.
#pragma once

#include "api/connect_string.h"
#include "api/protection_wish.h"
#include "zop/open_options.h"

// Client, user, password and language. TRUSTED=1 fills the caller's trusted logon, or else the own
// one, which is in use when its kind is not 0.
// Programs (TYPE=E) check no logon. They are sent $ZOP_EXTERNAL_LOGON as user and password, which
// is "QALPOM" unless it is set.
i32 zop_openex_fill_logon(ZopConnectParams* params, ZOP_OPTIONS* options,
                          ZopTrustedLogon* callers_logon, ZopTrustedLogon* own_logon,
                          ZOP_ERROR_INFO_EX* error);

// Trace, logon check and destination.
i32 zop_openex_check_dest(ZopConnectParams* params, ZOP_OPTIONS* options, ZOP_ERROR_INFO_EX* error);

// The mode, and the one of the zeroed records that belongs to it.
i32 zop_openex_fill_connopt(ZopConnectParams* params, ZOP_OPTIONS* options, ZOP_CONNOPT_CPIC* cpic,
                            ZOP_CONNOPT_CPIC_EXT* external, ZOP_EXT_DATA* extended,
                            ZOP_CONNOPT_VERSION_3* version3, ZOP_ERROR_INFO_EX* error);

// Points into the record. The open puts it together with the destination's.
ProtectionWish zop_wish_of(const ZopConnectParams& params);

// In spite of its name, it makes a new connection a client of the partner that info names, with the
// string's values, of which it then owns the credentials. trusted and params may be null. False
// without memory.
bool zop_set_partner_release(ZOP_HANDLE handle, const ZopTrustedLogon* trusted,
                             ZopConnectParams* params, const ZopOpenInfo* info, bool load_balanced,
                             u8 xml_options);
