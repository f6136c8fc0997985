#include "groups/attachment.h"

#include <algorithm>

#include "groups/message_errors.h"
#include "groups/message_header.h"
#include "groups/message_names.h"
#include "groups/send_and_receive.h"
#include "network/address_texts.h"
#include "network/buffered_connect.h"
#include "network/handle_settings.h"
#include "network/message_packets.h"
#include "network/network_calls.h"
#include "text/fields.h"
#include "text/record_texts.h"

using namespace message_server;

namespace {

constexpr VEM_UC kTraceModule[] = u"msxxi";
constexpr VEM_UC kAttach[] = u"MsIAttachEx";

constexpr u8 kOldVersion = 3;
constexpr i32 kOldMostBody = 10000;
constexpr u8 kClusterDomain = 1;

struct Login {
  const VEM_UC* name;
  const VEM_UC* own_service;
  u8 types;
  const VEM_UC* host;
  const VEM_UC* service;
  u8 version;
  u8 domain;
  u8 iflag;
  std::span<const u8> data;
};

void become(const VEM_UC* name, u8 types) {
  strncpy_blankpadU16(attachment.own_name, kMsNameLength, name, length_within(name, kMsNameLength));
  attachment.own_types = types;
}

i32 close_handle() {
  attachment.is_attached = false;
  const NiHandle hdl = std::exchange(attachment.hdl, kNoHandle);
  return hdl == kNoHandle ? 0 : NiCloseHandle(hdl);
}

// A message about this client that is all header.
i32 announce(u8 iflag, u8 msgtype) {
  MsHead& header = attachment.header();
  header.msiflag = iflag;
  header.msgtype = msgtype;
  write_name(header.sender, attachment.own_name);
  return MsINiWrite(attachment.hdl, kMsHeadLength);
}

i32 announce_change(const VEM_UC* caller, u8 iflag, u8 value) {
  if (const i32 rc = require_attachment(caller); rc != 0) return rc;
  if (const i32 rc = MsIBufInit(); rc != 0) return rc;
  const i32 rc = announce(iflag, value);
  return rc == 0 || rc == kMsQueued ? 0 : detach_with(rc);
}

// ---- Login -----------------------------------------------------------------------------------
i32 start_network() {
  if (attachment.has_started_network) return 0;
  if (const i32 rc = NiInit(); rc != 0) {
    TRACE_ERROR(u"%s: NiInit failed (%s)", kAttach, NiErrName(rc));
    return network_failure(rc);
  }
  attachment.has_started_network = true;
  return 0;
}

i32 connect(const VEM_UC* caller, const Login& login) {
  if (attachment.is_attached) {
    TRACE_ERROR(u"%s: was already attached", caller);
    detach_with(0);
  }
  if (is_out_of_time()) return MSENOMSG;
  if (const i32 rc = start_network(); rc != 0) return rc;
  set_text(attachment.host, text_or_empty(login.host != nullptr ? NiSecStr(login.host) : nullptr));
  set_text(attachment.service, text_or_empty(login.service));
  attachment.domain = login.domain;
  attachment.peer_version = login.version;
  attachment.most_body = kMsMostBody;
  attachment.last_ni_code = 0;

  i32 rc = NiBufConnect(login.host, login.service, within_time_limit(attachment.long_timeout),
                        &attachment.hdl);
  if (rc != 0) {
    TRACE_ERROR(u"%s: NiBufConnect to %s/%s failed (rc=%s)", caller, attachment.host,
                attachment.service, NiErrName(rc));
    close_handle();  // of a connect that is still pending
    return network_failure(rc);
  }
  attachment.is_attached = true;
  rc = NiSetHdlParam(attachment.hdl, NIBUF_ALLOC_FUNC, reinterpret_cast<void*>(&MsIBufAlloc));
  return rc == 0 ? 0 : detach_with(network_failure(rc));
}

i32 send_login(const Login& login) {
  if (const i32 rc = MsIBufInit(); rc != 0) return rc;
  u16 port = 0;
  if (login.own_service != nullptr && login.own_service[0] != kMsNoName[0]) {
    const i32 rc = NiServToNo(login.own_service, &port);
    if (rc != 0) return detach_with(network_failure(rc));
  }
  MsHead& header = attachment.header();
  write_name(header.sender, login.name);
  FieldWriter(header.port).put_u16(0, port);
  header.msgtype = login.types;
  header.msiflag = login.iflag;
  std::ranges::copy(login.data, attachment.body());
  const i32 rc = MsINiWrite(attachment.hdl, kMsHeadLength + static_cast<i32>(login.data.size()));
  return rc == 0 ? 0 : detach_with(rc);
}

// Whether the current message, which has no error number, is a message server's answer.
i32 check_answer(i32 length) {
  VEM_UC sender[kMsNameLength + 1] = {};
  if (length >= kMsHeadLength) read_name(attachment.header().sender, sender);
  if (is_server_name(sender)) return 0;

  if (length >= kMsHeadLength) TRACE_ERROR(u"%s: answer not from MSG_SERVER (%s)", kAttach, sender);
  MsIHexDump(DpTrcHandle, attachment.current->data, std::min(length, kMsHeadLength));
  detach_with(0);
  return length < kMsHeadLength ? report_incomplete_header(length) : report_wrong_server(2);
}

void settle(const Login& login) {
  const u8 version = attachment.header().version;
  if (version > login.version) {
    TRACE(2, u"%s: msg_server version (%d) -> my version (%d)\n", kAttach, version, login.version);
  }
  attachment.peer_version = std::min(version, login.version);
  become(login.name, login.types);
  TRACE(2, u"%s: login to msg_server (version=%d) %s %s o.k.\n", kAttach, attachment.peer_version,
        attachment.host, attachment.service);
  if (attachment.own_name[0] != kMsNoName[0]) {
    TRACE(2, u"%s: myname=%.*s, myserv=%.*s, mytype=%s\n", kAttach, kMsNameLength,
          attachment.own_name, 20, login.own_service != nullptr ? login.own_service : u"<null>",
          Name(MsTypesText, login.types).text);
  }
}

// *answer_length is that of the body in the current packet.
i32 log_in(Login login, bool is_second_attempt, i32* answer_length) {
  if (const i32 rc = connect(kAttach, login); rc != 0) return rc;
  if (const i32 rc = send_login(login); rc != 0) return rc;

  i32 length = 0;
  i32 ni_code = 0;
  if (const i32 rc =
          MsINiRead(attachment.hdl, within_time_limit(attachment.long_timeout), &length, &ni_code);
      rc != 0) {
    if (ni_code != NIECONN_BROKEN && ni_code != NIEROUT_CONN_BROKEN) return detach_with(rc);
    close_handle();
    return MsIAttachOld(login.name, login.own_service, login.types, login.host, login.service);
  }

  const FieldReader answer(attachment.current->data, length);
  if (const i32 error = static_cast<i8>(answer.u8_at(offsetof(MsHead, mserrno))); error != 0) {
    detach_with(0);
    if (error != MSEWRONGVERSION) return report_refused_login(error);
    if (is_second_attempt) return error;
    login.version = kOldVersion;
    login.iflag = MS_LOGIN_2;
    login.data = {};
    i32 unwanted;
    const i32 rc = log_in(login, true, &unwanted);
    return rc == 0 ? 0 : detach_with(rc);
  }
  if (const i32 rc = check_answer(length); rc != 0) return rc;
  settle(login);
  *answer_length = length - kMsHeadLength;
  return 0;
}

// ---- Parameters ------------------------------------------------------------------------------
struct Parameter {
  i32 number;
  const VEM_UC* name;
  u32* value;  // null: the length of a message
};
constexpr Parameter kParameters[] = {
    {MSP_TIMEOUT_SHORT, u"ms_timeS", &attachment.short_timeout},
    {MSP_TIMEOUT_LONG, u"ms_timeL", &attachment.long_timeout},
    {MSP_BUFFER_LN, u"bufferln", nullptr},
    {MSP_TIMEOUT_RETRY, u"ms_timeR", &attachment.retry_timeout},
};

}  // namespace

i32 MsAttach(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
             const VEM_UC* service) {
  return MsAttach2(name, own_service, types, host, service, 0);
}

i32 MsAttach2(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
              const VEM_UC* service, u8 domain) {
  return MsIAttach(name, own_service, types, host, service, kMsVersion, domain);
}

i32 MsAttachEx(const VEM_UC* name, const VEM_UC* host, const VEM_UC* service, bool short_form,
               const void* data, i32 data_length, std::span<u8> answer, i32* answer_length) {
  return MsIAttachEx(name, kMsNoName, 0, host, service, kMsVersion, kClusterDomain,
                     short_form ? MS_J2EE_LOGIN : MS_J2EE_LOGIN_2, data, data_length, answer,
                     answer_length);
}

i32 MsIAttach(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
              const VEM_UC* service, u8 version, u8 domain) {
  return MsIAttachEx(name, own_service, types, host, service, version, domain, MS_LOGIN_2, nullptr,
                     0, {}, nullptr);
}

i32 MsIAttachEx(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
                const VEM_UC* service, u8 version, u8 domain, u8 iflag, const void* data,
                i32 data_length, std::span<u8> answer, i32* answer_length) {
  if (answer_length != nullptr) *answer_length = 0;
  Login login = {name,   own_service, types, host, service, std::min(version, kMsVersion),
                 domain, iflag};
  if (data != nullptr && data_length > 0) {
    if (data_length > kMsMostBody) {
      TRACE_ERROR(u"%s: len %d", kAttach, data_length);
      return detach_with(MSEINVAL);
    }
    login.data = {static_cast<const u8*>(data), static_cast<u32>(data_length)};
  }
  i32 length = 0;
  const i32 rc = log_in(login, false, &length);
  if (length > 0)
    std::copy_n(attachment.body(), std::min<i64>(length, std::ssize(answer)), answer.begin());
  if (answer_length != nullptr) *answer_length = length;
  return rc;
}

i32 MsIAttachOld(const VEM_UC* name, const VEM_UC* own_service, u8 types, const VEM_UC* host,
                 const VEM_UC* service) {
  static constexpr VEM_UC kName[] = u"MsIAttachOld";
  TRACE(2, u"%s: connect to %s / %s\n", kName, host != nullptr ? NiSecStr(host) : host, service);
  const Login login = {name, own_service, types, host, service, kOldVersion, 0, MS_LOGIN};
  if (const i32 rc = connect(kName, login); rc != 0) return rc;
  attachment.most_body = kOldMostBody;
  if (send_login(login) != 0) return kMsNetworkFailed;
  become(name, types);
  TRACE(2, u"%s: old login to msg_server (version=%d) %s %s o.k.\n", kName, kOldVersion,
        attachment.host, attachment.service);
  return 0;
}

i32 MsIAttachSelf() {
  become(kMsServerName, 0);
  attachment.domain = 0;
  attachment.is_attached = true;
  return 0;
}

i32 MsIDetach() {
  static constexpr VEM_UC kName[] = u"MsIDetach";
  if (!attachment.is_attached) {
    TRACE(3, u"%s called without being attached\n", kName);
    return 0;
  }
  const NiHandle hdl = attachment.hdl;
  if (attachment.last_ni_code == 0 && hdl != kNoHandle && NiWritePending(hdl) == 0) {
    if (const i32 rc = MsIBufInit(); rc != 0) return rc;
    if (const i32 rc = announce(MS_LOGOUT, 0); rc != 0) {
      TRACE_ERROR(u"%s: MsINiWrite (rc=%s)", kName, Name(MsErrorText, rc).text);
    }
    TRACE(2, u"%s: send logout to msg_server\n", kName);
  }
  attachment.is_attached = false;
  if (attachment.exit_function != nullptr) {
    TRACE(2, u"%s: call exit function\n", kName);
    attachment.exit_function(hdl);
  }
  close_handle();
  TRACE(2, u"%s: detach MS-system\n", kName);
  return 0;
}

i32 MsFreeResource() {
  attachment.exit_function = nullptr;
  return close_handle() == 0 ? 0 : -1;
}

i32 MsPrvGetHdl(NiHandle* hdl) { return MsPrvGetHdl2(hdl, nullptr); }

i32 MsPrvGetHdl2(NiHandle* hdl, MsExitFunction before_close) {
  if (const i32 rc = require_attachment(u"MsPrvGetHdl"); rc != 0) return rc;
  if (hdl != nullptr) *hdl = attachment.hdl;
  if (before_close != nullptr) attachment.exit_function = before_close;
  return 0;
}

i32 MsIModTypes(u8 types) {
  if (const i32 rc = announce_change(u"MsIModTypes", MS_MOD_MSGTYPES, types); rc != 0) return rc;
  TRACE(2, u"%s: change msgtypes from %s to %s\n", u"MsIModTypes",
        Name(MsTypesText, attachment.own_types).text, Name(MsTypesText, types).text);
  attachment.own_types = types;
  return 0;
}

i32 MsIModState(u8 state) {
  if (const i32 rc = announce_change(u"MsIModState", MS_MOD_STATE, state); rc != 0) return rc;
  TRACE(2, u"%s: change state to %s\n", u"MsIModState", Name(MsStateText, state).text);
  return 0;
}

i32 MsIParam(MsParamMode mode, i32 parameter, u32* value) {
  const bool is_set = mode == MsParamMode::kSet;
  const VEM_UC* const verb = is_set ? u"set" : u"get";
  const Parameter* const row = std::ranges::find(kParameters, parameter, &Parameter::number);
  if (value == nullptr || row == std::end(kParameters) || (is_set && row->value == nullptr)) {
    TRACE(1, u"%s: unknown %s param %d\n", u"MsIParam", verb, parameter);
    return MSEINVAL;
  }
  if (is_set) {
    *row->value = *value;
  } else {
    *value = row->value != nullptr ? *row->value : kMsMostMessage;
  }
  TRACE(2, u"%s: %s %s = %d\n", u"MsIParam", verb, row->name, *value);
  return 0;
}

namespace message_server {

i32 detach_with(i32 code) {
  // A detach without a packet notes a failure of the network, so the next one needs none.
  if (MsIDetach() != 0) MsIDetach();
  return code;
}

void end_client() {
  MsFreeResource();
  NiBufFree(&attachment.current);
  while (attachment.pooled > 0) NiBufFree2(&attachment.pool[--attachment.pooled]);
  if (std::exchange(attachment.has_started_network, false)) NiExit();
}

i32 require_attachment(const VEM_UC* caller) {
  if (attachment.is_attached) return 0;
  TRACE_ERROR(u"%s: not_attached", caller);
  return MSEINVAL;
}

}  // namespace message_server
