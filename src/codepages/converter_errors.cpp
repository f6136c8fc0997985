#include "codepages/converter_errors.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <limits>

#include "codepages/error_box.h"
#include "codepages/host_hooks.h"
#include "codepages/log_lines.h"
#include "text/fields.h"
#include "text/formatted_text.h"

namespace {

using Text = std::u16string_view;

constexpr const VEM_UC* kModule = u"rscperr";
constexpr i32 kWarningLine = 1840;  // by which a host's trace knows these lines
constexpr u32 kFatalBoxes = 19;     // later fatal errors end the process without a box

constexpr ErrorCodeInfo kCodes[] = {
    {RSCPEINTERN, u"RSCPEINTERN  Some other internal error", u"001", true},
    {RSCPEIO, u"RSCPEIO      Some I/O error.", u"004", true},
    {RSCPEINVAL, u"RSCPEINVAL   Invalid arguments", u"005", true},
    {RSCPETOOLONG, u"RSCPETOOLONG The data was longer than the buffer.", u"006", false},
    {RSCPECALL, u"RSCPECALL    Illegal mixture of procedure calls.", u"007", true},
    {RSCPENOOBJ, u"RSCPENOOBJ   No such object", u"008", false},
    {RSCPEBUSY, u"RSCPEBUSY    Object is busy or locked", u"009", false},
    {RSCPEUNIQ, u"RSCPEUNIQ    Selects more than one object", u"010", false},
    {RSCPENOCONV, u"RSCPENOCONV  Wanted conversion not available.", u"012", false},
    {RSCPEBADO, u"RSCPEBADO    A handle is invalid or corrupted.", u"013", true},
    {RSCPEODATA, u"RSCPEODATA   There is no more data.", u"014", false},
    {RSCPEROLLBACK, u"RSCPEROLLBACK There happened a data base roll back", u"015", true},
};
constexpr ErrorCodeInfo kUnknownCode = {0, u"", u"   ", false};

void write_to_standard_error(const VEM_UC* text, i32 length) {
  fprintfU16(stderr, u"%*.*s\r\n", length, length, text);
}
void discard(const VEM_UC*, i32) {}

constexpr TextWriter kDefaultWriters[] = {write_to_standard_error, discard, discard};
std::atomic<TextWriter> writers[] = {kDefaultWriters[0], kDefaultWriters[1], kDefaultWriters[2]};
std::size_t writer_index(i32 number) { return number == 1 || number == 2 ? number - 1 : 2; }

// The number of flags that are set: 0, 1 (A) or 2 (A and B).
std::atomic<i32> trace_flags;
std::atomic<i32> on_error_flags;

std::atomic<bool> error_tracing;
ErrorCallback callback;
std::atomic<u32> all_errors;
std::atomic<u32> fatal_errors;

template <std::size_t n>
void store(VEM_UC (&field)[n], Text text) {
  std::fill(field + text.copy(field, n), field + n, u' ');
}

template <std::size_t n>
Text trimmed(const VEM_UC (&field)[n]) {
  return Text(field, fieldlenU16(field, n));
}

i32 length_of(Text text) { return static_cast<i32>(text.size()); }

Text counted_or_terminated(const VEM_UC* text, i32 length) {
  if (!text) return {};
  return length < 0 ? Text(text) : Text(text, length);
}

// "rscpmc" out of " $Id: //source/rscpmc.c#3 $".
Text module_name(Text name) {
  for (Text prefix : {u"@(#)", u" ", u"$Id:", u" "})
    if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
  if (name.starts_with(u'/')) name.remove_prefix(name.rfind(u'/', name.find_first_of(u" #\t")) + 1);
  return name.substr(0, name.find_first_of(u". #\t"));
}

// The entry for the next error: on top of the chain, or the first of a new one.
rscpErrEntry_t& next_entry(ConverterThreadRecord& thread, VEM_UC area) {
  i16& count = thread.errors.count;
  if (!thread.propagate) count = 0;
  rscpErrEntry_t& entry = thread.errors.entries[std::min<i32>(count, kErrorStackDepth - 1)];
  if (count < std::numeric_limits<i16>::max()) ++count;
  entry.area = area;
  entry.reported = 0;
  return entry;
}

rscpErrStack_t& push_area(VEM_UC area) {
  ConverterThreadRecord& thread = *rscptd_thread_data();
  next_entry(thread, area);
  thread.propagate = true;
  return thread.errors;
}

void forget_unrelated_sql(rscpErrStack_t& stack) {
  if (std::ranges::count(stack.entries, u'Q', &rscpErrEntry_t::area) != 0) return;
  store(stack.sql_text, {});
  stack.sql_code = 0;
}

void warn_host(const rscpErrEntry_t& entry, const VEM_UC* module, const VEM_UC* text, bool fatal) {
  Text name = module ? module_name(module).substr(0, 32) : u"?module?";
  VEM_UC line[384];
  snprintfTruncU16(line, std::size(line), u"rscpe__error %ld at %.*s(%d;%d) \"%.100s\" (%.*s,%.*s)",
                   entry.code, length_of(name), name.data(), entry.location, entry.line, text,
                   entry.parameter1_length, entry.parameter1, entry.parameter2_length,
                   entry.parameter2);
  if (fatal) rscpHooks.before_fatal();
  rscpHooks.warning(0, kModule, kWarningLine, line, -1);
}

[[noreturn]] void end_process(rscpErrStack_t& stack, const rscpErrEntry_t& entry) {
  std::fflush(stdout);
  if (++fatal_errors <= kFatalBoxes) rscpebs_error_box_stream(&stack, stderr);
  rscpesr_error_syslog_report(&stack);
  write_held_log_lines();

  VEM_UC message_class[std::size(entry.t100_class) + 1];
  rtrimcpyU16(message_class, entry.t100_class, std::size(entry.t100_class));
  i32 number = 0;
  for (VEM_UC digit : entry.t100_number)
    if (digit >= u'0' && digit <= u'9') number = number * 10 + (digit - u'0');
  rscpHooks.abort(entry.code == RSCPEBUSY ? 8 : 10, message_class, number, 0, 2, entry.parameter1,
                  entry.parameter1_length, entry.parameter2, entry.parameter2_length);
  std::abort();  // a host's hook has come back
}

u32 record_error(const ConverterFault& fault, VEM_UC area, u32 tolerated, const VEM_UC* module,
                 i32 line) {
  ConverterThreadRecord& thread = *rscptd_thread_data();
  rscpErrStack_t& stack = thread.errors;
  rscpErrEntry_t& entry = next_entry(thread, u'C');
  thread.propagate = false;
  all_errors.fetch_add(1, std::memory_order_relaxed);
  if (stack.error_number == 0) stack.error_number = errno;

  const ErrorCodeInfo& info = area == u'I' ? kUnknownCode : error_code_info(fault.code);
  const VEM_UC* const text = fault.text ? fault.text : u"?text?";
  entry.code = fault.code;
  entry.location = fault.location;
  entry.line = line;
  store(entry.module, module ? module_name(module) : u"?modul?");
  store(entry.t100_class, area == u'I' ? u"" : u"TS");
  store(entry.t100_number, info.t100_number);
  store(entry.tsl01, counted_or_terminated(fault.tsl01, std::size(entry.tsl01)));
  store(entry.parameter1, fault.parameter1);
  store(entry.parameter2, fault.parameter2);
  entry.parameter1_length = std::min(fault.parameter1.size(), std::size(entry.parameter1));
  entry.parameter2_length = std::min(fault.parameter2.size(), std::size(entry.parameter2));
  store(entry.text, text);
  forget_unrelated_sql(stack);

  const bool fatal = (tolerated & fault.code) == 0;
  if (error_tracing) {
    std::fputs("rscpe__error tracing:\n", stderr);
    rscpebs_error_box_stream(&stack, stderr);
  }
  if (rscpHooks.developer_trace()) warn_host(entry, module, text, fatal);
  if (info.logged_at_once) rscpesr_error_syslog_report(&stack);
  if (on_error_flags >= 1) rscpebx_error_box(&stack, rscpgtw_get_text_writer(1));
  if (on_error_flags >= 2 && callback.function) callback.function(error_callback().stream);
  if (fatal) end_process(stack, entry);
  return fault.code;
}

void log_own_error(const rscpErrEntry_t& entry) {
  constexpr i32 kParameters = 53;  // the module and the location take the rest
  const i32 first = std::min<i32>(entry.parameter1_length, kParameters);
  const i32 second = std::min<i32>(entry.parameter2_length, kParameters - first);
  VEM_UC text[kSyslogTextLength + 16];
  std::fill_n(text, kParameters, u' ');
  std::copy_n(entry.parameter2, second, std::copy_n(entry.parameter1, first, text));
  std::ranges::copy(entry.module, text + kParameters);
  sprintfU16(text + kParameters + std::size(entry.module), u"%3d", entry.location);
  rscpHooks.syslog(u'k', entry.tsl01, text);
}

void log_entry(const rscpErrStack_t& stack, const rscpErrEntry_t& entry) {
  if (entry.has_text()) {
    log_own_error(entry);
  } else if (entry.area == u'F' && stack.file_name[0] != u' ') {
    rscpHooks.syslog_text(stack.file_name, length_of(trimmed(stack.file_name)));
  } else if (entry.area == u'T' && !isblankfieldU16(stack.database_key, 3)) {
    const SyslogParameter key = {length_of(trimmed(stack.database_key)), stack.database_key};
    rscpHooks.syslog_parameters(1, &key);
  }
}

// A text that does not fit is cut. Answers its length.
template <std::size_t n>
i32 format_cut(VEM_UC (&buffer)[n], const VEM_UC* format, va_list arguments) {
  std::ranges::fill(buffer, 0);
  vswprintfU16(buffer, n, format, arguments);
  buffer[n - 1] = 0;
  return length_of(buffer);
}

}  // namespace

const ErrorCodeInfo& error_code_info(u32 code) {
  const auto* const found = std::ranges::find(kCodes, code, &ErrorCodeInfo::code);
  return found == std::end(kCodes) ? kUnknownCode : *found;
}

u32 report_fault(const VEM_UC* module, u32 tolerated, const ConverterFault& fault,
                 std::source_location place) {
  return record_error(fault, u'C', tolerated, module, static_cast<i32>(place.line()));
}

u32 rscpe__error(u32 code, VEM_UC area, u32 tolerated, const VEM_UC* module, i32 location, i32 line,
                 const VEM_UC* text, const VEM_UC* tsl01, const VEM_UC* parameter1, i32 length1,
                 const VEM_UC* parameter2, i32 length2) {
  return record_error({code, location, tsl01, text, counted_or_terminated(parameter1, length1),
                       counted_or_terminated(parameter2, length2)},
                      area, tolerated, module, line);
}

FaultText::FaultText(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  format_cut(units_, format, arguments);
  va_end(arguments);
}

void rscpeta_error_rtab(i32 code, u8 first, u8 second, const VEM_UC* table_name,
                        const VEM_UC* database_key) {
  rscpErrStack_t& stack = push_area(u'T');
  stack.rtab_code = code;
  stack.rtab_bytes[0] = first;
  stack.rtab_bytes[1] = second;
  store(stack.table_name, counted_or_terminated(table_name, std::size(stack.table_name)));
  store(stack.database_key, counted_or_terminated(database_key, std::size(stack.database_key)));
}

void rscpena_error_ntab(i32 code) { push_area(u'N').ntab_code = code; }
void rscpesa_error_rsql(i32 code) { push_area(u'S').rsql_code = code; }

void rscpeqa_error_sql(i32 code, const VEM_UC* text, i32 length) {
  rscpErrStack_t& stack = push_area(u'Q');
  stack.sql_code = code;
  store(stack.sql_text, counted_or_terminated(text, length));
  for (VEM_UC control : {u'\n', u'\t', u'\r'}) std::ranges::replace(stack.sql_text, control, u' ');
}

void rscpefe_error_file_errno(i32 number, const VEM_UC* name, i32 length) {
  rscpErrStack_t& stack = push_area(u'F');
  stack.error_number = number;
  store(stack.file_name, counted_or_terminated(name, length < 1 ? -1 : length));
}

void rscpepa_error_push_area(VEM_UC area) { push_area(area); }

void clear_error_entry(rscpErrEntry_t* entry) {
  *entry = {.area = u' '};
  store(entry->module, {});
  store(entry->t100_class, {});
  store(entry->t100_number, {});
  store(entry->tsl01, {});
  store(entry->parameter1, {});
  store(entry->parameter2, {});
  store(entry->text, {});
}

void rscpecs_error_clear_stack(rscpErrStack_t* stack) {
  *stack = {};
  for (rscpErrEntry_t& entry : stack->entries) clear_error_entry(&entry);
  store(stack->sql_text, {});
  store(stack->table_name, {});
  store(stack->database_key, {});
  store(stack->file_name, {});
}

const rscpErrEntry_t* newest_error(const rscpErrStack_t* stack) {
  return stack && stack->count > 0 ? &stack->entries[stack->kept() - 1] : nullptr;
}

u32 first_error_code(const rscpErrStack_t* stack) {
  return stack ? stack->entries[0].code : RSCPEINVAL;
}

u32 errors_recorded() { return all_errors; }

void rscpesr_error_syslog_report(rscpErrStack_t* stack) {
  for (i32 i = stack->kept(); i-- > 0;) {
    rscpErrEntry_t& entry = stack->entries[i];
    if (!entry.reported) log_entry(*stack, entry);
    entry.reported = 1;
  }
}

TextWriter rscpgtw_get_text_writer(i32 number) { return writers[writer_index(number)]; }

TextWriter set_text_writer(i32 number, TextWriter writer) {
  const std::size_t index = writer_index(number);
  return writers[index].exchange(writer ? writer : kDefaultWriters[index]);
}

void write_line(TextWriter writer, const VEM_UC* format, ...) {
  if (writer == discard) return;
  VEM_UC line[512];
  va_list arguments;
  va_start(arguments, format);
  const i32 length = format_cut(line, format, arguments);
  va_end(arguments);
  writer(line, length);
}

i32 rscpstl_set_trace_level(i32 level) { return trace_flags.exchange(std::clamp(level, 0, 2)); }
bool converter_trace_flag_a() { return trace_flags >= 1; }
bool converter_trace_flag_b() { return trace_flags >= 2; }
i32 rscpsoe_set_on_error(i32 level) { return on_error_flags.exchange(std::clamp(level, 0, 2)); }

void set_error_callback(ErrorCallback new_callback) { callback = new_callback; }
ErrorCallback error_callback() {
  return {callback.function, callback.stream ? callback.stream : stderr};
}
void set_error_tracing(bool on) { error_tracing = on; }
