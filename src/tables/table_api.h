// table_api.h
// The exported operations on internal tables (zop/zop.h), and where their calls are traced.
#pragma once

#include "platform/types.h"
#include "zop/zop.h"

// Writes a text made by the format language of text/formatted_text.h.
using TableTraceHook = void (*)(const VEM_UC* format, ...);

// Traces the making, emptying and deleting of tables from now on; null ends it.
void ox_tSetTraceHook(TableTraceHook hook);
