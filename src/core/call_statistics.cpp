#include "core/call_statistics.h"

#include "base/release.h"
#include "core/hooks.h"
#include "core/io_trace.h"
#include "core/log_files.h"
#include "core/statistics_trace.h"
#include "core/trace_files.h"
#include "platform/clocks.h"
#include "tables/platform_description.h"
#include "text/formatted_text.h"

namespace {

bool writes_text(const ZopCntl& connection) {
  return connection.statistics.stat_level == kStatisticsInTrace;
}

const VEM_UC* side_of(const ZopCntl& connection) {
  return zop_stx_is_client(connection) ? u"*CLIENT > " : u"*SERVER > ";
}

// A line at the highest level, behind the connection's side.
#define REPORT(connection, format, ...)                                 \
  do {                                                                  \
    if (writes_text(connection)) [[unlikely]] {                         \
      zop_trace_printf(u"%s" format, side_of(connection), __VA_ARGS__); \
    }                                                                   \
  } while (false)

void write_switch(const ZopCntl& connection) {
  zop_trace_printf(u"%sSTATISTIC [%s]\n", side_of(connection),
                   connection.statistics.off ? u"OFF" : u"ON ");
}

// ---- Times and bytes ---------------------------------------------------------------------------
void clear_call(ZopCallStatistics& s) {
  s.read_bytes = s.write_bytes = 0;
  s.recv_bytes = s.sent_bytes = 0;
  s.start_write = s.end_read = 0;
  s.rexe_time = s.exe_time = s.call_time = s.send_time = s.recv_time = 0;
  set_text(s.tid, u"");
}

void start_call(ZopCntl& connection) {
  clear_call(connection.statistics);
  if (writes_text(connection)) zop_trace_puts(u"* INIT STATISTIC INFO\n");
}

// ---- Who takes part ----------------------------------------------------------------------------
TextView first_word(const VEM_UC* text, u32 length) {
  return text != nullptr ? up_to_blank(text_within(text, length)) : u"";
}

TextView own(SystemInfoField field) {
  return first_word(ox_GetSysFormat() + field.offset, field.length);
}

// A label asks for a line about it.
template <class Record, std::size_t N>
void note(ZOP_HANDLE handle, VEM_UC (Record::*field)[N], const VEM_UC* text, u32 length,
          const VEM_UC* label = nullptr) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  auto& stored = connection->statistics.*field;
  set_text(stored, first_word(text, length));
  if (label != nullptr) REPORT(*connection, u"GETINFO %s%s\n", label, +stored);
}

// ---- The block of text -------------------------------------------------------------------------
void write_sent(const ZopCallStatistics& s) {
  zop_trace_printf(u"| send   %5.0lf bytes in %20lf msec\n", s.sent_bytes, s.send_time);
}
void write_received(const ZopCallStatistics& s) {
  zop_trace_printf(u"| recv   %5.0lf bytes in %20lf msec \n", s.recv_bytes, s.recv_time);
}
void write_execution(double time) {
  zop_trace_printf(u"| | rem. exe. time      %20lf msec\n", time);
}

void write_as_caller(const ZopCntl& connection) {
  const ZopCallStatistics& s = connection.statistics;
  zop_trace_printf(u"| ip     %-35s %-35s \n", s.own_ip, s.partner_ip);
  zop_trace_printf(u"| host   %-35s %-35s \n", s.own_dest, s.partner_dest);
  write_sent(s);
  if (zop_stx_is_calling(connection)) write_execution(s.rexe_time);
  write_received(s);
}

void write_as_server(const ZopCallStatistics& s) {
  zop_trace_printf(u"| ip     %-35s   %-35s \n", s.partner_ip, s.own_ip);
  zop_trace_printf(u"|        %-35s   %-35s \n", s.partner_dest, s.own_dest);
  write_received(s);
  write_execution(s.exe_time);
  write_sent(s);
}

}  // namespace

// Every call reads the clock four times, so this is one reading and little more. It starts from the
// time of day, but does not follow when that is set.
double zop_stx_now_ms() {
  static const i64 offset_ns = platform::wall_clock_ns() - platform::monotonic_ns();
  return static_cast<double>((platform::monotonic_ns() + offset_ns) / 1000) / 1000;
}

// ---- Times and bytes ---------------------------------------------------------------------------
void zop_stx_open_start(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  ZopCallStatistics& s = connection->statistics;
  sprintfU16(s.start, u"%s %s", log_files::opening_time(platform::wall_clock_seconds()).data(),
             kLibraryRelease);
  s.off = false;
  clear_call(s);
  s.end_write = s.start_read = s.calls = 0;
  s.recv_bytes_sum = s.sent_bytes_sum = 0;
  s.rexe_time_sum = s.exe_time_sum = s.call_time_sum = s.send_time_sum = s.recv_time_sum = 0;
  if (writes_text(*connection)) zop_trace_printf(u"* OPEN START: %.48s\n", s.start);
}

void zop_stx_call_start(ZOP_HANDLE handle) {
  if (ZopCntl* connection = zop_get_cntl(handle)) start_call(*connection);
}

double ox_zopstartwrite(ZOP_HANDLE handle, const VEM_UC* text) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return 0;
  ZopCallStatistics& s = connection->statistics;
  if (zop_stx_is_client(*connection)) start_call(*connection);
  s.calls += 1;
  s.start_write = zop_stx_now_ms();
  if (s.end_read <= 0) return 0;

  const double worked = s.start_write - s.end_read;
  s.exe_time += worked;
  REPORT(*connection, u"%s\n", text);
  REPORT(*connection, u"SWRITE [EndRead...StartWrite] Time %lf\n", worked);
  return worked;
}

void ox_zopendwrite(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  ZopCallStatistics& s = connection->statistics;
  const bool serves = !zop_stx_is_client(*connection);
  s.end_write = zop_stx_now_ms();
  const double time = s.end_write - s.start_write;
  s.sent_bytes += s.write_bytes;
  s.send_time += time;
  if (serves && s.end_write >= s.start_read) {
    s.call_time = s.end_write - s.start_read;
    REPORT(*connection, u"EWRITE [StartRead...EndWrite] Calling Time %lf\n", s.call_time);
  }
  REPORT(*connection, u"EWRITE [StartWrite...EndWrite] %.0lf * Time %lf\n", double(s.write_bytes),
         time);
  s.write_bytes = 0;
  if (serves) zop_stx_call_end(handle, u"ox_zopendwrite");
  if (zop_hooks.message_written != nullptr) zop_hooks.message_written(handle);
}

void ox_zopstartread(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  ZopCallStatistics& s = connection->statistics;
  if (!zop_stx_is_client(*connection)) start_call(*connection);
  s.start_read = zop_stx_now_ms();
  if (s.end_write > 0) {
    REPORT(*connection, u"SREAD [EndWrite...StartRead] Time %lf\n", s.start_read - s.end_write);
  }
}

void ox_zopendread(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  ZopCallStatistics& s = connection->statistics;
  const bool calls = zop_stx_is_client(*connection);
  s.end_read = zop_stx_now_ms();
  if (calls && s.start_write <= s.end_read) {
    s.call_time = s.end_read - s.start_write;
    REPORT(*connection, u"EREAD [StartWrite...EndRead] Calling Time %lf\n", s.call_time);
  }
  const double time = s.end_read - s.start_read;
  s.recv_bytes += s.read_bytes;
  s.recv_time += time;
  REPORT(*connection, u"EREAD [StartRead...EndRead] %lf * Time %lf\n", double(s.read_bytes), time);
  s.read_bytes = 0;
  if (calls) zop_stx_call_end(handle, u"ox_zopendread");
}

void zop_stx_call_end(ZOP_HANDLE handle, const VEM_UC* text) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr || connection->state.closed) return;
  ZopCallStatistics& s = connection->statistics;
  s.recv_bytes_sum += s.recv_bytes;
  s.sent_bytes_sum += s.sent_bytes;
  s.rexe_time_sum += s.rexe_time;
  s.exe_time_sum += s.exe_time;
  s.call_time_sum += s.call_time;
  s.send_time_sum += s.send_time;
  s.recv_time_sum += s.recv_time;
  if (!s.off) zop_stx_complete(handle);
  if (writes_text(*connection)) zop_stx_trace_call(handle, text);
  if (s.stat_level >= kStatisticsOfCalls) zop_stx_xml_call(handle, text);
}

void zop_stx_add_rexe(ZOP_HANDLE handle, double ms) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  connection->statistics.rexe_time += ms;
  REPORT(*connection, u"GETINFO REXE %lf\n", ms);
}

void zop_stx_switch(ZOP_HANDLE handle, u32 off) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  connection->statistics.off = (off & 1) != 0;
  const u32 least_level = zop_stx_is_client(*connection) ? kStatisticsInTrace : kStatisticsOfCalls;
  if (connection->statistics.stat_level >= least_level) write_switch(*connection);
}

// ---- Who takes part ----------------------------------------------------------------------------
void zop_stx_set_prog_func(ZOP_HANDLE handle, const VEM_UC* function, u32 function_length,
                           const VEM_UC* program, u32 program_length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  ZopCallStatistics& s = connection->statistics;
  if (function != nullptr && TextView(function, function_length) == u"%_REMOTE_PROGID%") {
    set_text(s.remote_program_id, first_word(program, program_length));
    REPORT(*connection, u"GETINFO PROG %.8s\n", s.program);
  } else {
    set_text(s.function, first_word(function, function_length));
    set_text(s.program, first_word(program, program_length));
    REPORT(*connection, u"GETINFO PROG %.8s\n", s.program);
    REPORT(*connection, u"GETINFO FUNC %.32s\n", s.function);
  }
  if (zop_hooks.call_started != nullptr) zop_hooks.call_started(handle);
}

void zop_stx_set_ip(ZOP_HANDLE handle, const VEM_UC* text, u32 length) {
  note(handle, &ZopCallStatistics::own_ip, text, length);
}

void zop_stx_set_own_dest(ZOP_HANDLE handle, const VEM_UC* text, u32 length) {
  note(handle, &ZopCallStatistics::own_dest, text, length);
}

void zop_stx_set_rip(ZOP_HANDLE handle, const VEM_UC* text, u32 length) {
  note(handle, &ZopCallStatistics::partner_ip, text, length, u"RIP   ");
}

void zop_stx_set_cdest(ZOP_HANDLE handle, const VEM_UC* text, u32 length) {
  note(handle, &ZopCallStatistics::partner_dest, text, length, u"CDEST ");
}

void zop_stx_set_caller(ZOP_HANDLE handle, const VEM_UC* text, u32 length) {
  note(handle, &ZopCallStatistics::caller, text, length, u"ZOP CALLER  ");
}

void zop_stx_set_dest(ZOP_HANDLE handle, const VEM_UC* text, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  PartnerIdentity& partner = connection->partner;
  partner.name_length = set_text(partner.name, first_word(text, length));
  if (zop_is_trace_on(*connection)) REPORT(*connection, u"GETINFO DEST  %s\n", partner.name);
}

void zop_stx_set_conv_id(ZOP_HANDLE handle, const void* eight_bytes) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  ConversationId& id = connection->conversation_id;
  std::copy_n(static_cast<const u8*>(eight_bytes), id.size(), id.begin());
}

void zop_fill_own_sysinfo(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  ZopCallStatistics& s = connection->statistics;
  if (is_unset(s.own_ip)) set_text(s.own_ip, own(kInfoIpAddress));
  if (is_unset(s.own_dest)) set_text(s.own_dest, own(kInfoOwnName));
}

void zop_stx_complete(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  zop_fill_own_sysinfo(handle);
  PartnerIdentity& partner = connection->partner;
  if (is_unset(partner.name) || partner.name[0] == u'<') {
    partner.name_length = set_text(partner.name, connection->statistics.own_dest);
  }
  ConversationId& id = connection->conversation_id;
  if (id[0] == 0 || id[0] == ' ') zop_get_driver_info(handle, &id);
}

// ---- Reports -----------------------------------------------------------------------------------
void zop_stx_trace_call(ZOP_HANDLE handle, const VEM_UC* text) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (connection == nullptr || connection->statistics.stat_level == 0) return;
  const ZopCallStatistics& s = connection->statistics;
  zop_trace_printf(u"*> %s\n", text);
  write_switch(*connection);
  zop_trace_printf(u"| start            %.48s\n", s.start);
  zop_trace_printf(u"| user: %s tid %s\n", connection->logon.user, s.tid);
  zop_trace_printf(u"| prog: %s --> func: %s\n", s.program, s.function);
  zop_trace_printf(u"| %.0lf calls; CON_ID: %s\n| \n", s.calls,
                   zop_conversation_text(connection->conversation_id).data());
  zop_trace_puts(u"|        Client                              Server \n");
  const bool only_serves = zop_stx_only_serves(*connection);
  if (only_serves) {
    write_as_server(s);
  } else {
    write_as_caller(*connection);
  }
  zop_trace_printf(u"| sumcal                %20lf msec \n", s.call_time);
  if (only_serves) zop_trace_printf(u"* caller.......... %s\n", s.caller);
  zop_trace_printf(u"*dest %.48s", connection->partner.name);
}
