// converter_errors.h
// How the converter reports a failure: one call records it on a small stack of the calling thread,
// sends it to the system log when its code asks for that, and answers the code, so that the caller
// can return it in turn. A code that the caller has not declared tolerable ends the process.
#pragma once

#include <cstdio>
#include <source_location>
#include <string_view>

#include "platform/types.h"

// ---- Codes: single bits, so that callers can combine them into masks. 0 is success. ------------
constexpr u32 RSCPEINTERN = 1;        // some other internal error
constexpr u32 RSCPEIO = 8;            // some I/O error
constexpr u32 RSCPEINVAL = 16;        // invalid arguments
constexpr u32 RSCPETOOLONG = 32;      // the data was longer than the buffer
constexpr u32 RSCPECALL = 64;         // illegal mixture of calls
constexpr u32 RSCPENOOBJ = 128;       // no such object
constexpr u32 RSCPEBUSY = 256;        // the object is busy or locked
constexpr u32 RSCPEUNIQ = 512;        // selects more than one object; a character cut short
constexpr u32 RSCPENOCONV = 2048;     // the wanted conversion is not available
constexpr u32 RSCPEBADO = 4096;       // a handle is invalid or corrupted
constexpr u32 RSCPEODATA = 8192;      // there is no more data
constexpr u32 RSCPEROLLBACK = 16384;  // a database roll-back

constexpr u32 kTolerateAll = ~u32{0};  // the mask under which no code ends the process

// The name under which converter objects and conversions report their faults.
constexpr VEM_UC kConverterModule[] = u"rscpc";

struct ErrorCodeInfo {
  u32 code;
  const VEM_UC* text;         // its name and what it means
  const VEM_UC* t100_number;  // in the message class "TS"
  bool logged_at_once;
};
const ErrorCodeInfo& error_code_info(u32 code);  // blank for an unknown code

// ---- The stack ---------------------------------------------------------------------------------
// Its texts are fields: padded with blanks, without a terminator.
struct rscpErrEntry_t {
  VEM_UC area;  // 'C' for the converter's own errors; see the area recorders below
  u32 code;
  VEM_UC module[8];
  i32 location;  // the caller's number for the place
  i32 line;
  VEM_UC t100_class[20];
  VEM_UC t100_number[3];
  VEM_UC tsl01[3];  // identifier of the message in the system log
  VEM_UC parameter1[64];
  u8 parameter1_length;
  VEM_UC parameter2[64];
  u8 parameter2_length;
  VEM_UC text[68];
  u8 reported;  // the system log has it

  // Entries of the other areas hold their letter alone.
  bool has_text() const { return area == u'C' || area == u'E' || area == u'I' || area == u'P'; }
};

constexpr i32 kErrorStackDepth = 5;

// A chain of errors, the deepest cause first. It keeps its first four; every later one takes the
// last entry, while count goes on.
struct rscpErrStack_t {
  i16 count;
  rscpErrEntry_t entries[kErrorStackDepth];
  i32 error_number;  // errno at the first error since the stack was cleared
  i32 rtab_code;
  i32 rsql_code;
  i32 ntab_code;
  i32 sql_code;
  VEM_UC sql_text[68];
  u8 rtab_bytes[2];
  VEM_UC table_name[30];
  VEM_UC database_key[30];
  VEM_UC file_name[72];

  i32 kept() const { return count < kErrorStackDepth ? count : kErrorStackDepth; }
};

// ---- What the converter keeps for each thread --------------------------------------------------
struct ConverterThreadRecord {
  // Set by the loader before it reads a code page; the first faulty row reports the error stack
  // and clears it.
  bool loader_mark;
  // The text being converted is a secret: reports give lengths only, never bytes or characters.
  bool hide_data;
  bool propagate;   // the next error joins the chain
  u64 input_bytes;  // converted, and not yet added to the cache's statistics
  u64 output_bytes;
  rscpErrStack_t errors;
};

inline ConverterThreadRecord* rscptd_thread_data() {
  static constinit thread_local ConverterThreadRecord record{};
  return &record;
}

// Keeps converted data out of this thread's reports for as long as it lives.
class [[nodiscard]] SecretConversion {
 public:
  explicit SecretConversion(bool secret = true) : before_(rscptd_thread_data()->hide_data) {
    rscptd_thread_data()->hide_data = before_ || secret;
  }
  ~SecretConversion() { rscptd_thread_data()->hide_data = before_; }
  SecretConversion(const SecretConversion&) = delete;
  SecretConversion& operator=(const SecretConversion&) = delete;

 private:
  bool before_;
};

// ---- Reporting ---------------------------------------------------------------------------------
struct ConverterFault {
  u32 code;
  i32 location;
  const VEM_UC* tsl01;  // 3 units
  const VEM_UC* text;
  std::u16string_view parameter1 = {};  // at most 64 units of each are kept
  std::u16string_view parameter2 = {};
};

// Records the fault and answers its code; does not return when the mask has no bit of the code.
//   return report_fault(kModule, tolerated, {RSCPEINVAL, 12, u"F24", u"text", u"name&"});
u32 report_fault(const VEM_UC* module, u32 tolerated, const ConverterFault& fault,
                 std::source_location place = std::source_location::current());

// A text or parameter of a fault with values in it (formatted_text.h); what is too long is cut.
//   {RSCPEINTERN, 17, u"F24", u"too small", FaultText(u"cachesize&%ld&?&", size)}
class FaultText {
 public:
  explicit FaultText(const VEM_UC* format, ...);
  operator const VEM_UC*() const { return units_; }
  operator std::u16string_view() const { return units_; }
  const VEM_UC* c_str() const { return units_; }

 private:
  VEM_UC units_[256];
};

// The long form. module is a name or a text like u" $Id: //source/rscpmc.c#3 $"; a length of -1
// means a terminated parameter. Area 'I' stores no message class and number and logs nothing at
// once.
u32 rscpe__error(u32 code, VEM_UC area, u32 tolerated, const VEM_UC* module, i32 location, i32 line,
                 const VEM_UC* text, const VEM_UC* tsl01, const VEM_UC* parameter1, i32 length1,
                 const VEM_UC* parameter2, i32 length2);

// The thread's next error goes on top of the present ones instead of starting a new chain.
inline void rscpepr_error_propagate() { rscptd_thread_data()->propagate = true; }

// Area recorders: an entry for a failure of another layer, on top of which the next error lands.
void rscpeta_error_rtab(i32 code, u8 first, u8 second, const VEM_UC* table_name,
                        const VEM_UC* database_key);                        // 'T'; 30 units each
void rscpena_error_ntab(i32 code);                                          // 'N'
void rscpesa_error_rsql(i32 code);                                          // 'S'
void rscpeqa_error_sql(i32 code, const VEM_UC* text, i32 length);           // 'Q'
void rscpefe_error_file_errno(i32 number, const VEM_UC* name, i32 length);  // 'F'; < 1: terminated
void rscpepa_error_push_area(VEM_UC area);

inline rscpErrStack_t* rscpges_get_error_stack() { return &rscptd_thread_data()->errors; }
void rscpecs_error_clear_stack(rscpErrStack_t* stack);
void clear_error_entry(rscpErrEntry_t* entry);
inline void rscpecl_error_clear() { rscpecs_error_clear_stack(rscpges_get_error_stack()); }

// The newest entry, null for an empty stack; the code of the first, RSCPEINVAL without a stack.
const rscpErrEntry_t* newest_error(const rscpErrStack_t* stack);
u32 first_error_code(const rscpErrStack_t* stack);

u32 errors_recorded();  // by all threads of the process

// Parameters of faults: a number, and a failed table access with its key.
inline FaultText number_parameter_text(i32 number) { return FaultText(u"%5ld", number); }
inline FaultText table_access_text(const VEM_UC* table, i32 operation, i32 code, const VEM_UC* key,
                                   i32 key_length) {
  return FaultText(u"%s&%d&%ld&%.*s&", table, operation, code, key_length, key);
}

// Sends the entries that the system log does not have yet to its hooks, the newest first.
void rscpesr_error_syslog_report(rscpErrStack_t* stack);

// ---- Text writers: how reports and traces leave the converter, a line a call -------------------
using TextWriter = void (*)(const VEM_UC* text, i32 length);

// Writer 1 writes to standard error; 2 and 3 discard. Any other number means 3.
TextWriter rscpgtw_get_text_writer(i32 number);
TextWriter set_text_writer(i32 number, TextWriter writer);  // the one before; null: the default

// One formatted line through a writer; at most 511 units of it.
void write_line(TextWriter writer, const VEM_UC* format, ...);

// ---- Switches of the process -------------------------------------------------------------------
// A level below 1 clears both flags, 1 sets flag A, more sets A and B. The answer is the number of
// flags that were set before.
i32 rscpstl_set_trace_level(i32 level);
bool converter_trace_flag_a();
bool converter_trace_flag_b();
// Flag A prints the box of every error through writer 1, flag B also calls the error callback.
i32 rscpsoe_set_on_error(i32 level);

struct ErrorCallback {
  void (*function)(std::FILE* stream);
  std::FILE* stream;  // null: standard error
};
void set_error_callback(ErrorCallback callback);
ErrorCallback error_callback();
void set_error_tracing(bool on);  // every error's box goes to standard error
