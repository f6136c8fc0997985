// settings.h
// The switches of the whole process. The library's start fills them from the environment, from the
// variables named here; a few can be changed later through the interface.
#pragma once

#include "core/shared_value.h"
#include "text/record_texts.h"

struct ZopSettings {
  SharedValue<bool> initialized;  // until then the interface answers ZOP_NOT_INITIALIZED

  SharedValue<i32> trace_level;        // ZOP_TRACE; not 0: every connection is traced
  SharedValue<i32> cpic_trace_level;   // CPIC_TRACE; the same
  SharedValue<i32> trace_dump_level;   // ZOP_TRACE_DUMP; not 0: with the values of parameters
  SharedValue<u32> hex_dump_limit;     // ZOP_TRACE_NO_HEX_DUMP; bytes of one buffer, 0: all
  SharedValue<i32> trace_time;         // ZOP_TRACE_TIME; 1: the steps of start and accept
  SharedValue<i32> statistics_level;   // ZOP_TRACE_STATISTIC
  SharedValue<i32> delta_trace_level;  // ZOP_DELTA_TRACE_LEVEL

  SharedValue<u32> ignore_conversion_errors = 1;  // ZOP_IGNORE_CONV_ERROR
  SharedValue<u32> replacement_char = u'#';       // ZOP_REPL_CHAR

  // Of partners with one byte a character that name none.
  SharedValue<CodePage> system_code_page = code_page_of(u"1100");

  SharedValue<bool> no_delta;            // ZOP_NO_DELTA
  SharedValue<bool> no_compress;         // ZOP_NO_COMPRESS
  SharedValue<bool> no_add_field;        // ZOP_NO_ADD_FIELD
  SharedValue<i32> wan_threshold = 251;  // ZOP_WAN_THRESHOLD; bytes from which to compress a table
  SharedValue<i32> no_uuid_check;        // ZOP_NO_UUID_CHECK; 1: only report, 2: nor send
  SharedValue<bool> safe_mode;           // ZOP_SAFE_MODE
  SharedValue<bool> exception_is_fatal;  // ZOP_EXCEPTION_ZENUK
  SharedValue<bool> no_unit_cleanup;     // ZOP_NO_TZOP_CLEANUP

  SharedValue<i32> max_registered_idle_s = 300;  // ZOP_MAX_REG_IDLE
  SharedValue<i32> logon_timeout_s = 60;         // ZOP_CONNECT_TIMEOUT

  // Null unless they are set. With both, fast local connections go through that system instead.
  SharedValue<const VEM_UC*> fallback_host;   // FZOP_FALLBACK_HOST
  SharedValue<const VEM_UC*> fallback_sysnr;  // FZOP_FALLBACK_SYSNR
};

inline constinit ZopSettings zop_settings;

inline bool zop_traces_all() {
  return zop_settings.trace_level != 0 || zop_settings.cpic_trace_level != 0;
}

inline bool zop_is_initialized() { return zop_settings.initialized; }
