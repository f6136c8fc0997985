#include "codepages/host_hooks.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/time_of_day.h"
#include "codepages/converter_errors.h"
#include "codepages/log_lines.h"
#include "host/system_log.h"
#include "text/fields.h"
#include "text/formatted_text.h"

namespace {

void* allocate(i32, i32, const VEM_UC*, std::size_t size, i32 fill, i32) {
  void* const block = std::malloc(size);
  if (block && fill != kAllocUnfilled) std::memset(block, fill, size);
  return block;
}

i32 release(i32, void* block, i32 mark, i32) {
  if (mark != kFreeMark) return -1;
  std::free(block);
  return 0;
}

i32 log_record(VEM_UC kind, const VEM_UC* id, const VEM_UC* text) {
  constexpr std::u16string_view kRoutine[] = {u"CPS", u"CPT", u"E10", u"E12"};
  const bool routine = std::ranges::count(kRoutine, std::u16string_view(id, 3)) != 0;
  write_line(routine ? rscpgtw_get_text_writer(2) : write_log_line, u"Syslog: %c %-3.3s : %-64.64s",
             kind, id, text);
  return 0;
}

i32 log_text(const VEM_UC* text, i32 length) {
  write_line(write_log_line, u"Syslog: %.*s", std::clamp(length, 0, 192), text);
  return 0;
}

i32 log_parameters(i32 count, const SyslogParameter* parameters) {
  for (i32 i = 0; i < count; ++i)
    write_line(write_log_line, u"Syslog: p%d: %.*s", i + 1,
               std::clamp(parameters[i].length, 0, 188), parameters[i].text);
  return 0;
}

i32 wait_seconds(i32 seconds) {
  NTSleep(std::max(seconds, 0));
  return seconds;
}

void end_process(i32, const VEM_UC*, i32, i32, i32, const VEM_UC*, i32, const VEM_UC*, i32) {
  std::abort();
}

void no_parameter_info(const VEM_UC*, const VEM_UC** value, const VEM_UC** default_value) {
  if (value) *value = nullptr;
  if (default_value) *default_value = nullptr;
}

u32 own_code_page(VEM_UC* code_page) {
  std::copy_n(u"4103", 4, code_page);
  return RSCPENOOBJ;
}

u32 english(VEM_UC* language) {
  *language = u'E';
  return RSCPENOOBJ;
}

// Fits every slot: does nothing and answers false or null.
template <typename Result, typename... Arguments>
Result nothing(Arguments...) {
  return Result();
}

constexpr u8 kNoTraceFlags[2] = {};

}  // namespace

constinit HostHooks rscpHooks = {
    .alloc{allocate},
    .free{release},
    .syslog{log_record},
    .syslog_text{log_text},
    .syslog_parameters{log_parameters},
    .timestamp{RslgTimeStamp},
    .trace_flags{kNoTraceFlags},
    .sleep{wait_seconds},
    .developer_trace{nothing},
    .before_fatal{nothing},
    .warning{nothing},
    .trace_enter{nothing},
    .trace_leave{nothing},
    .trace_block_begin{nothing},
    .trace_block_end{nothing},
    .abort{end_process},
    .profile_parameter{nothing},
    .parameter_info{no_parameter_info},
    .default_code_page{own_code_page},
    .logon_language{english},
};

void write_syslog(VEM_UC kind, const VEM_UC* id, const VEM_UC* text) {
  VEM_UC field[kSyslogTextLength];
  strcpy_blankpadU16(field, text, kSyslogTextLength);
  rscpHooks.syslog(kind, id, field);
}

u32 rscpli__load_init(u32) { return TracedCall(u"rscpli__load_init").leave(0); }
u32 rscpflf__finish_loader(u32) { return 0; }

u32 rscpgdi__general_db_init() {
  if (converter_trace_flag_b()) std::fputs("rscpgdi__general_db_init ignored \n", stderr);
  return 0;
}

u32 rscpf1t__flush_one_table(const VEM_UC* table_name) {
  if (converter_trace_flag_a())
    fprintfU16(stderr,
               u"rscpf1t__flush_one_table: I guess db_ntab would have answered \"unbuffered\" for "
               u"table %s\n",
               table_name);
  return 0;
}

bool database_connected() {
  if (converter_trace_flag_a()) std::fputs("rscpccf: Connected to no Database.\n", stderr);
  return false;
}

u32 rscpctdd__check_tabin_DD(const VEM_UC*) {
  if (converter_trace_flag_b())
    std::fputs("rscpctdd__check_tabin_DD returned 2 without doing anything \n", stderr);
  return 2;
}

void describe_database_table(const VEM_UC*, VEM_UC* field, i32 n) {
  strcpy_blankpadU16(field, u"no info", n);
}
