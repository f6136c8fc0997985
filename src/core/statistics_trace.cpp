#include "core/statistics_trace.h"

#include "core/call_statistics.h"
#include "core/io_trace.h"
#include "core/trace_files.h"
#include "text/formatted_text.h"

namespace {

// One element of the top level. It is collected and written as a whole, so that a file which is
// started anew never divides it.
class Element {
 public:
  explicit Element(const VEM_UC* name) : name_(name) { open(name); }
  void write() {
    close(name_);
    zop_stx_printf(u"%s", text_);
  }

  void open(const VEM_UC* name) {
    line(u"%*s<%s>\n", name);
    indent_ += 2;
  }
  void close(const VEM_UC* name) {
    indent_ -= 2;
    line(u"%*s</%s>\n", name);
  }
  void text(const VEM_UC* name, const VEM_UC* value, i32 most_units) {
    line(u"%*s<%s>%.*s</%s>\n", name, most_units, value, name);
  }
  void number(const VEM_UC* name, double value) { line(u"%*s<%s>%.0lf</%s>\n", name, value, name); }
  void time(const VEM_UC* name, double ms) { line(u"%*s<%s>%.6lf ms</%s>\n", name, ms, name); }

 private:
  template <class... A>
  void line(Format<i32, const VEM_UC*, A...> format, A... values) {
    const int length =
        snprintfU16(text_ + length_, std::size(text_) - length_, format, indent_, u"", values...);
    if (length > 0) length_ += length;
  }

  const VEM_UC* name_;
  VEM_UC text_[4096];  // the longest has half of it
  u32 length_ = 0;
  i32 indent_ = 4;
};

constexpr i32 kDestinationUnits = 48;

const ZopCntl* reporting_connection(ZOP_HANDLE handle) {
  const ZopCntl* connection = zop_get_cntl(handle);
  return connection != nullptr && connection->statistics.stat_level != 0 ? connection : nullptr;
}

TextView reference_for(VEM_UC unit) {
  // clang-format off
  switch (unit) {
    case u'"': return u"&#x22;";
    case u'&': return u"&#x26;";
    case u'\'': return u"&#x27;";
    case u'<': return u"&#x3C;";
    case u'>': return u"&#x3e;";
    default: return {};
  }
  // clang-format on
}

// How much of an escaped text is shown: half a reference would spoil the whole document.
i32 whole_references(TextView escaped, i32 most_units) {
  const TextView shown = escaped.substr(0, most_units);
  const std::size_t last = shown.rfind(u'&');
  return last != shown.npos && shown.find(u';', last) == shown.npos ? last : most_units;
}

void add_write(Element& element, const ZopCallStatistics& s) {
  element.open(u"write");
  element.number(u"sent_bytes", s.sent_bytes);
  element.time(u"sending_time", s.send_time);
  element.close(u"write");
}

void add_read(Element& element, const ZopCallStatistics& s) {
  element.open(u"read");
  element.number(u"received_bytes", s.recv_bytes);
  element.time(u"receiving_time", s.recv_time);
  element.close(u"read");
}

}  // namespace

VEM_UC* zop_stx_xml_escape(const VEM_UC* text, VEM_UC buffer[kEscapedSize]) {
  constexpr u32 kLongestReference = 6;
  VEM_UC* end = buffer;
  for (; *text != 0 && end - buffer + kLongestReference < kEscapedSize; ++text) {
    const TextView reference = reference_for(*text);
    end = std::ranges::copy(reference.empty() ? TextView(text, 1) : reference, end).out;
  }
  *end = 0;
  return buffer;
}

void zop_stx_xml_handle_open(ZOP_HANDLE handle) {
  const ZopCntl* connection = reporting_connection(handle);
  if (connection == nullptr) return;
  VEM_UC destination[kEscapedSize];
  zop_stx_xml_escape(connection->partner.name, destination);

  Element element(u"handle_open");
  element.number(u"Nr", handle);
  element.text(u"Type", zop_stx_is_client(*connection) ? u"Client" : u"Server", 6);
  element.text(u"start", connection->statistics.start, 48);
  element.text(u"destination", destination, whole_references(destination, kDestinationUnits));
  element.text(u"UserID", connection->logon.user, 13);
  if (zop_stx_only_serves(*connection)) element.text(u"caller", connection->statistics.caller, 13);
  element.write();
}

void zop_stx_xml_handle_close(ZOP_HANDLE handle) {
  const ZopCntl* connection = reporting_connection(handle);
  if (connection == nullptr) return;
  const ZopCallStatistics& s = connection->statistics;
  Element element(u"handle_close");
  element.number(u"Nr", handle);
  element.number(u"th_dsum_rcv", s.recv_bytes_sum);
  element.number(u"th_dsum_snd", s.sent_bytes_sum);
  element.time(u"th_dsum_exe", s.exe_time_sum);
  element.time(u"th_dsum_rexe", s.rexe_time_sum);
  element.time(u"th_dsum_cal", s.call_time_sum);
  element.write();
}

// Callers rely on: the names in this element are not escaped.
void zop_stx_xml_call(ZOP_HANDLE handle, const VEM_UC* /*unused*/) {
  const ZopCntl* connection = reporting_connection(handle);
  if (connection == nullptr) return;
  const ZopCallStatistics& s = connection->statistics;
  Element element(u"FunctionCall");
  element.text(u"start", s.start, 48);
  element.text(u"destination", connection->partner.name, kDestinationUnits);
  if (zop_stx_only_serves(*connection)) element.text(u"caller", s.caller, 13);
  element.text(u"progname", s.program, 8);
  element.text(u"cprogname", s.remote_program_id, 8);
  element.text(u"function", s.function, 32);
  element.text(u"IP", s.own_ip, 16);
  element.text(u"dest", s.own_dest, 32);
  element.text(u"rip", s.partner_ip, 16);
  element.text(u"rdest", s.partner_dest, 32);
  element.text(u"zop_tid", s.tid, 24);
  element.text(u"conversation_id", zop_conversation_text(connection->conversation_id).data(), 8);
  element.number(u"calls", s.calls);
  element.time(u"sum_cal", s.call_time);
  if (zop_stx_is_calling(*connection)) {
    add_write(element, s);
    element.time(u"remote_exe_time", s.rexe_time);
    add_read(element, s);
  } else {
    add_read(element, s);
    element.time(u"execution_time", s.exe_time);
    add_write(element, s);
  }
  element.write();
}
