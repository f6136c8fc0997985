// host_hooks.h
// All that the converter asks of the program around it, as one table of replaceable functions.
// Nothing in this library replaces one: the defaults are the real behaviour. A host, or a test,
// sets its own before the converter's first use; they are read without a lock.
#pragma once

#include "platform/types.h"

// One slot: called like the function that it holds.
template <typename Function>
class HostHook {
 public:
  constexpr HostHook(Function* standard) : standard_(standard), current_(standard) {}
  operator Function*() const { return current_; }
  // Null restores the default. Answers what the slot holds now.
  Function* set(Function* function) { return current_ = function ? function : standard_; }

 private:
  Function* standard_;
  Function* current_;
};

constexpr i32 kAllocUnfilled = 222;  // the fill byte of alloc that leaves the block as it is
constexpr i32 kFreeMark = 254;       // without it, free refuses
constexpr i32 kSyslogTextLength = 64;

struct SyslogParameter {
  i32 length;
  const VEM_UC* text;
};

using TraceCookie = u64;  // zeroed by the caller, handed from enter to leave
using WarningHook = void(i32 zero, const VEM_UC* module, i32 line, const VEM_UC* text, i32 length);
using TraceEnterHook = void(const VEM_UC* function, i32 length, const VEM_UC* text, i32 text_length,
                            TraceCookie* cookie);
using TraceLeaveHook = void(u32 result, const VEM_UC* text, i32 text_length, TraceCookie* cookie);

struct HostHooks {
  // (kind, 0, tag of 8 units, size, fill byte, -1). Default: the C library; null without memory.
  HostHook<void*(i32 kind, i32 zero, const VEM_UC* tag, std::size_t size, i32 fill, i32 last)>
      alloc;
  // (kind, block, kFreeMark, -1): 0, or -1 for another mark.
  HostHook<i32(i32 kind, void* block, i32 mark, i32 last)> free;

  // The system log. Defaults: lines that begin with "Syslog: " (log_lines.h); the routine messages
  // CPS, CPT, E10 and E12 through text writer 2. id has 3 units, text kSyslogTextLength.
  HostHook<i32(VEM_UC kind, const VEM_UC* id, const VEM_UC* text)> syslog;
  HostHook<i32(const VEM_UC* text, i32 length)> syslog_text;
  HostHook<i32(i32 count, const SyslogParameter* parameters)> syslog_parameters;

  HostHook<void(VEM_UC* stamp)> timestamp;  // the local time as 16 digits, no terminator
  HostHook<const u8> trace_flags;           // the one data slot: byte 1 switches tracing on
  HostHook<i32(i32 seconds)> sleep;

  // The host's developer trace. Defaults: off, and nothing is done.
  HostHook<bool()> developer_trace;
  HostHook<void()> before_fatal;
  HostHook<WarningHook> warning;
  HostHook<TraceEnterHook> trace_enter;
  HostHook<TraceLeaveHook> trace_leave;
  HostHook<void(const VEM_UC* name, TraceCookie* cookie)> trace_block_begin;
  HostHook<void(TraceCookie* cookie)> trace_block_end;

  // Ends the process.
  HostHook<void(i32 severity, const VEM_UC* message_class, i32 message_number, i32 zero, i32 count,
                const VEM_UC* parameter1, i32 length1, const VEM_UC* parameter2, i32 length2)>
      abort;

  // The converter's own profile parameters. Defaults: none has a value.
  HostHook<const VEM_UC*(const VEM_UC* name)> profile_parameter;
  HostHook<void(const VEM_UC* name, const VEM_UC** value, const VEM_UC** default_value)>
      parameter_info;

  // Defaults: "4103" (4 units) and 'E'. Both answer RSCPENOOBJ, which callers ignore.
  HostHook<u32(VEM_UC* code_page)> default_code_page;
  HostHook<u32(VEM_UC* language)> logon_language;
};

extern constinit HostHooks rscpHooks;

inline WarningHook* rscpgwh_get_warning_hook() { return rscpHooks.warning; }
inline TraceEnterHook* rscpgte_get_trace_enter_hook() { return rscpHooks.trace_enter; }
inline TraceLeaveHook* rscpgtl_get_trace_leave_hook() { return rscpHooks.trace_leave; }

// A record for the system log; the text is cut or padded to its 64 units.
void write_syslog(VEM_UC kind, const VEM_UC* id, const VEM_UC* text);

// ---- Tracing through the host ------------------------------------------------------------------
inline bool host_traces() { return static_cast<const u8*>(rscpHooks.trace_flags)[1] != 0; }

// Brackets a function:   TracedCall trace(u"rscpi_init");  ...  return trace.leave(result);
class [[nodiscard]] TracedCall {
 public:
  explicit TracedCall(const VEM_UC* function) {
    if (host_traces()) [[unlikely]]
      rscpHooks.trace_enter(function, -1, nullptr, 0, &cookie_);
  }
  // Answers the result.
  u32 leave(u32 result, const VEM_UC* text = nullptr) {
    if (host_traces()) [[unlikely]]
      rscpHooks.trace_leave(result, text, text ? -1 : 0, &cookie_);
    return result;
  }

 private:
  TraceCookie cookie_ = 0;
};

// Brackets a block for as long as it lives.
class [[nodiscard]] TracedBlock {
 public:
  explicit TracedBlock(const VEM_UC* name) {
    if (host_traces()) rscpHooks.trace_block_begin(name, &cookie_);
  }
  ~TracedBlock() {
    if (host_traces()) rscpHooks.trace_block_end(&cookie_);
  }
  TracedBlock(const TracedBlock&) = delete;
  TracedBlock& operator=(const TracedBlock&) = delete;

 private:
  TraceCookie cookie_ = 0;
};

// ---- The database, of which this library has none ----------------------------------------------
// They say so on standard error when the converter's trace level asks for it.
u32 rscpli__load_init(u32 tolerated);                    // 0
u32 rscpflf__finish_loader(u32 tolerated);               // 0
u32 rscpgdi__general_db_init();                          // 0
u32 rscpf1t__flush_one_table(const VEM_UC* table_name);  // 0: never a roll-back
bool database_connected();                               // false
u32 rscpctdd__check_tabin_DD(const VEM_UC* table_name);  // 2
void describe_database_table(const VEM_UC* table_name, VEM_UC* field, i32 n);  // "no info"
