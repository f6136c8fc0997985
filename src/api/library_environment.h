// library_environment.h
// The variables of the environment that are read once, when the library is attached.
#pragma once

#include "platform/types.h"

// Fills zop_settings (core/settings.h) and points the traces of tables and of compression at the
// protocol's. A variable that is not set changes nothing.
void zop_read_environment();

// The system that stands in for the fast local driver: FZOP_FALLBACK_HOST and FZOP_FALLBACK_SYSNR.
struct FastFallback {
  VEM_UC host[101];
  VEM_UC system_number[3];
};
const FastFallback* zop_fast_fallback();  // null unless both are set
