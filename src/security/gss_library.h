// gss_library.h
// Loads the GSS-API library into the adapter slot. It is either an adapter library, which describes
// its mechanism through vemqap_init_adapter and names its functions vemgss_..., or a plain one with
// gss_... names, for which a built-in adapter is chosen. Under the layer's lock.
#pragma once

#include "security/security_records.h"

// A strict check also demands the export and import of contexts. The slot stays empty after a
// failure, and when the adapter asks to be ignored, which is none.
i32 QapPDLInit(const char* library_name, bool strict) REQUIRES(qap_lock);

// Releases what the adapter holds, then the library. The slot may be empty.
void unload_gss_library() REQUIRES(qap_lock);
