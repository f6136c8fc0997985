#include "groups/group_layer.h"

#include "core/shown_texts.h"
#include "groups/attachment.h"
#include "groups/message_errors.h"
#include "network/address_texts.h"
#include "network/network_calls.h"
#include "platform/lasting.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "trace/error_record.h"

using namespace logon_groups;

namespace {

constexpr VEM_UC kTraceModule[] = u"lgxx";
constexpr VEM_UC kComponent[] = u"LG";

// ---- Codes -----------------------------------------------------------------------------------
struct CodeRow {
  i32 code;
  const VEM_UC* name;
  const VEM_UC* text;
};
constexpr VEM_UC kUnknownError[] = u"unknown error";
constexpr CodeRow kCodes[] = {
    {0, u"VEM_O_K", kUnknownError},
    {LGEINTERN, u"LGEINTERN", u"internal error"},
    {LGENOMEM, u"LGENOMEM", u"out of memory (%s)"},
    {LGEINVAL, u"LGEINVAL",
     u"internal error (this retcode should be handled by caller of LG-layer) , %s"},
    {LGETIMEOUT, u"LGETIMEOUT", u"timeout (%d msecs) while waiting for info from message server"},
    {LGENOQAPACTIVE, u"LGENOQAPACTIVE", u"QAP not active for server %s"},
    {LGEGRPNOTFOUND, u"LGEGRPNOTFOUND", u"Group %s not found"},
    {LGESRVNOTFOUND, u"LGESRVNOTFOUND", u"Server %s not found"},
    {LGENOSERVER, u"LGENOSERVER", u"no server found"},
    {LGENOGROUPS, u"LGENOGROUPS", u"no groups found"},
    {LGENOQAPACTIVEG, u"LGENOQAPACTIVEG", u"no server with QAP found for group %s"},
    {LGENOENT, u"LGENOENT", u"no entry found"},
    {LGEMSLAYER, u"LGEMSLAYER", u"error in MS-layer"},
    {LGENILAYER, u"LGENILAYER", u"error in NI-layer"},
};

const CodeRow* row_of(i32 code) {
  const CodeRow* const row = std::ranges::find(kCodes, code, &CodeRow::code);
  return row != std::end(kCodes) ? row : nullptr;
}

// The detail fills the placeholder of the code's text; without one it follows the operation's name.
void set_error(const VEM_UC* module, i32 line, const VEM_UC* operation, i32 code,
               const VEM_UC* detail) {
  constexpr i32 kLongestDetail = 256;
  const TextView text = LgErrorText(code);
  const std::size_t mark = text.find(u'%');
  if (mark == TextView::npos) {
    ErrSet(kComponent, 0, module, line, u"%s", code, u"%s%s%s", text.data(), operation,
           operation[0] != 0 && detail[0] != 0 ? u": " : u"", operation[0] != 0 ? detail : u"");
  } else {
    ErrSet(kComponent, 0, module, line, u"%.*s%.*s%s", code, u"%s", static_cast<i32>(mark),
           text.data(), kLongestDetail, detail, text.data() + mark + 2, operation);
  }
}

// ---- State -----------------------------------------------------------------------------------
struct Parameter {
  const VEM_UC* name;
  u32 value;
};
constinit Parameter parameters[] = {
    {u"lg_timeout", 10'000}, {u"lg_lb_timeout", 60'000}, {u"lg_lb_requests", 1000}};

Parameter* find_parameter(const VEM_UC* operation, u8 number) {
  if (number >= LG_TIMEOUT && number <= LG_LB_REQUESTS) return &parameters[number - LG_TIMEOUT];
  VEM_UC detail[24];
  sprintfU16(detail, u"unknown param %d", number);
  fail(operation, LGEINVAL, detail);
  return nullptr;
}

struct Layer {
  bool is_attached = false;
  std::unique_ptr<VEM_UC[]> host;  // both are there while it is attached
  std::unique_ptr<VEM_UC[]> service;
  bool probes_j2ee = false;
  i32 last_ms_code = 0;
  i32 last_ni_code = 0;
};
constinit platform::Lasting<Layer> layer;

bool is_inside_server() { return hooks.client_list.function != nullptr; }

void trace_attachment(const VEM_UC* format, const VEM_UC* operation) {
  TRACE(2, format, operation, shown_host(layer->host.get()), zop_shown(layer->service.get()));
}

i32 fail_for_time(const VEM_UC* operation) {
  const auto& patience = message_server::attachment.patience;
  const bool is_all_over = patience && patience->whole.remaining_ms() == 0;
  VEM_UC milliseconds[12];
  sprintfU16(milliseconds, u"%d", is_all_over ? patience->whole.timeout_ms() : timeout());
  return fail(operation, LGETIMEOUT, milliseconds);
}

i32 log_in() {
  layer->is_attached = true;  // so that the detach clears up after a failure
  const auto failed = [](const VEM_UC* call, i32 rc) {
    LgDetach();
    TRACE_ERROR(u"%s: %s (rc=%s)", u"LgIAttach", call, CodeName(MsErrorText, rc).text);
    return fail_in_client(rc);
  };
  if (const i32 rc = MsSetParam(MSP_TIMEOUT_SHORT, timeout()))
    return failed(u"MsSetParam TIME_S", rc);
  if (const i32 rc = MsSetParam(MSP_TIMEOUT_LONG, timeout()))
    return failed(u"MsSetParam TIME_L", rc);
  const i32 rc = MsAttach(u"-", u"-", 0, layer->host.get(), layer->service.get());
  if (rc == 0) return 0;
  const i32 code = failed(u"MsAttach", rc);
  if (!message_server::is_out_of_time()) return code;
  // A host that was not found or not reached is no silent server.
  for (const i32 reason : {NIEHOST_UNKNOWN, NIECONN_PENDING}) {
    if (message_server::thread_has_better_error(kNiComponent, reason))
      return fail_in_client(message_server::network_failure(reason));
  }
  return fail_for_time(u"LgIAttach");
}

template <typename Function>
void install(const VEM_UC* operation, Hook<Function>& hook, Function function, const VEM_UC* name) {
  hook.function = function;
  hooks.any = true;
  if (name != nullptr) set_text(hook.name, name);
  TRACE(2, u"%s: switch to internal mode (%p=%s)\n", operation, function, hook.name);
}

}  // namespace

const VEM_UC* LgRcText(i32 code, VEM_UC* buffer) {
  if (const CodeRow* const row = row_of(code)) return row->name;
  sprintfU16(buffer, u"%d", code);
  return buffer;
}

const VEM_UC* LgErrorText(i32 code) {
  const CodeRow* const row = row_of(code);
  return row != nullptr ? row->text : kUnknownError;
}

void LgSetErrInfo(i32 code) {
  if (code == LGEMSLAYER) {
    MsSetErrInfo(layer->last_ms_code);
  } else if (code == LGENILAYER) {
    NiErrSet(layer->last_ni_code);
  } else if (!message_server::thread_has_better_error(kComponent, code)) {
    set_error(nullptr, 0, u"", code, u"?");
  }
}

i32 LgIErrText(VEM_UC* buffer, i32 length) {
  const TextView text = ErrHasInfo() ? ErrGetInfoTxt() : u"";
  if (length > 0) buffer[text.copy(buffer, length - 1)] = 0;
  return ErrHasInfo() ? 0 : -1;
}

i32 LgSetParam(u8 number, u32 value) {
  Parameter* const parameter = find_parameter(u"LgSetParam", number);
  if (parameter == nullptr) return LGEINVAL;
  parameter->value = value;
  TRACE(2, u"LgSetParam: set %s to %d\n", parameter->name, value);
  return 0;
}

i32 LgGetParam(u8 number, u32* value) {
  const Parameter* const parameter = find_parameter(u"LgGetParam", number);
  if (parameter == nullptr) return LGEINVAL;
  if (value != nullptr) *value = parameter->value;
  return 0;
}

void LgGetJ2eeInfo(bool wanted) {
  layer->probes_j2ee = wanted;
  TRACE(2, u"%s: get j2ee info = %s\n", u"LgGetJ2eeInfo", wanted ? u"TRUE" : u"FALSE");
}

i32 LgIAllocAdm(const VEM_UC* host, const VEM_UC* service) {
  const VEM_UC* const me = u"LgIAllocAdm";
  if (host == nullptr) return fail(me, LGEINVAL, u"mshost = NULL");
  if (service == nullptr) return fail(me, LGEINVAL, u"msserv = NULL");
  layer->host = copy_of(me, host);
  layer->service = layer->host ? copy_of(me, service) : nullptr;
  if (!layer->service) layer->host.reset();
  return layer->host ? 0 : LGENOMEM;
}

i32 LgIAttach(const VEM_UC* host, const VEM_UC* service) {
  const VEM_UC* const me = u"LgIAttach";
  if (is_inside_server()) return 0;
  if (layer->is_attached) {
    if (host == nullptr || (service != nullptr && text_or_empty(layer->host.get()) == host &&
                            text_or_empty(layer->service.get()) == service)) {
      trace_attachment(u"%s: already attached to (%s/%s)\n", me);
      return host == nullptr ? 0 : log_in();
    }
    if (service != nullptr) {
      trace_attachment(u"%s: detach from (%s/%s)\n", me);
      LgDetach();
    }
  }
  if (const i32 rc = LgIAllocAdm(host, service)) {
    TRACE_ERROR(u"%s: LgIAllocAdm(%s,%s) failed (rc=%s)\n", me, shown_host(host),
                zop_shown(service), CodeName(LgRcText, rc).text);
    return rc;
  }
  return log_in();
}

i32 LgIDetach(const VEM_UC* host) {
  const VEM_UC* const me = u"LgIDetach";
  if (is_inside_server()) return 0;
  if (host == nullptr && layer->host) {
    trace_attachment(u"%s: don't detach from (%s/%s)\n", me);
    return 0;
  }
  MsDetach();
  if (layer->host) {
    trace_attachment(u"%s: detach from %s/%s\n", me);
  } else {
    TRACE(2, u"%s: reset lg_attached flag\n", me);
  }
  layer->is_attached = false;
  layer->host.reset();
  layer->service.reset();
  return 0;
}

i32 LgAttach(const VEM_UC* host, const VEM_UC* service) {
  if (layer->is_attached) {
    trace_attachment(u"%s: attached to %s/%s => LgDetach()\n", u"LgAttach");
    LgDetach();
  }
  return LgIAttach(host, service);
}

i32 LgDetach() {
  if (layer->is_attached) {
    LgIDetach(layer->host.get());
    layer->probes_j2ee = false;
  } else {
    TRACE(2, u"%s: not attached\n", u"LgDetach");
  }
  return 0;
}

void LgMsGetList(LgListHook function, const VEM_UC* name) {
  install(u"LgMsGetList", hooks.client_list, function, name);
}
void LgMsSetMsChkVhost(LgServerFilter function, const VEM_UC* name) {
  install(u"LgMsSetMsChkVhost", hooks.accepts_server, function, name);
}
void LgMsSetMsChkVhost2(LgFavouriteFilter function, const VEM_UC* name) {
  install(u"LgMsSetMsChkVhost2", hooks.accepts_favourite, function, name);
}
void LgMsGetQap(LgNameHook function, const VEM_UC* name) {
  install(u"LgMsGetQap", hooks.qap_name, function, name);
}
void LgMsGetNameByIpadr(LgNameHook function, const VEM_UC* name) {
  install(u"LgMsGetNameByIpadr", hooks.server_name, function, name);
}

namespace logon_groups {

i32 timeout() { return static_cast<i32>(parameters[0].value); }
bool probes_j2ee() { return layer->probes_j2ee; }

Attachment::Attachment(const VEM_UC* operation, const VEM_UC* host, const VEM_UC* service)
    : rc(LgIAttach(host, service)), host_(host) {
  if (rc != 0) TRACE_ERROR(u"%s: LgIAttach(rc=%s)", operation, CodeName(LgRcText, rc).text);
}

Attachment::~Attachment() {
  if (rc == 0) LgIDetach(host_);
}

i32 fail(const VEM_UC* operation, i32 code, const VEM_UC* detail, Place place) {
  set_error(kTraceModule, static_cast<i32>(place.line()), operation, code, detail);
  return code;
}

i32 fail_for_memory(const VEM_UC* operation, const VEM_UC* allocator, std::size_t bytes) {
  constexpr i32 kNoMemory = 12;
  VEM_UC reason[64], detail[128];
  snprintfTruncU16(detail, std::size(detail), u"%s %I64d bytes failed (%s)", allocator, bytes,
                   ErrGetErrnoTxt(kNoMemory, reason, std::size(reason)));
  TRACE_SYSTEM_ERROR(u"%s: %s %I64d", operation, allocator, bytes);
  return fail(operation, LGENOMEM, detail);
}

i32 fail_in_network(i32 ni_code) {
  layer->last_ni_code = ni_code;
  return LGENILAYER;
}

i32 fail_in_client(i32 ms_code) {
  layer->last_ms_code = ms_code;
  return LGEMSLAYER;
}

i32 fail_to_ask(const VEM_UC* operation, const VEM_UC* call, i32 ms_code) {
  TRACE_ERROR(u"%s: %s (rc=%s)", operation, call, CodeName(MsErrorText, ms_code).text);
  const bool is_missing = ms_code == MSENOMSG || ms_code == MSEWAKEUP;
  return is_missing ? fail_for_time(operation) : fail_in_client(ms_code);
}

i32 require(const VEM_UC* operation, std::initializer_list<Argument> arguments) {
  const VEM_UC* complaint = nullptr;
  for (const Argument& argument : arguments) {
    if (argument.value == nullptr) complaint = argument.complaint;
  }
  return complaint != nullptr ? fail(operation, LGEINVAL, complaint) : 0;
}

std::unique_ptr<VEM_UC[]> copy_of(const VEM_UC* operation, const VEM_UC* text) {
  const std::size_t units = TextView(text).size() + 1;
  std::unique_ptr<VEM_UC[]> copy(new (std::nothrow) VEM_UC[units]);
  if (copy) {
    std::copy_n(text, units, copy.get());
  } else {
    fail_for_memory(operation, u"strdupU", units - 1);
  }
  return copy;
}

bool is_plain_host(std::u16string_view text) {
  const auto is_allowed = [](VEM_UC unit) { return unit > u' ' && unit <= u'~' && unit != u'/'; };
  return !text.empty() && std::ranges::all_of(text, is_allowed);
}

const VEM_UC* shown_host(const VEM_UC* host) { return NiSecStr(zop_shown(host)); }

}  // namespace logon_groups
