#include "groups/send_and_receive.h"

#include <algorithm>
#include <cstring>

#include "groups/message_errors.h"
#include "groups/message_header.h"
#include "groups/message_names.h"
#include "network/buffered_input.h"
#include "network/network_calls.h"
#include "network/output_queue.h"

using namespace message_server;

namespace {

constexpr VEM_UC kTraceModule[] = u"msxxi";

bool is_name(const VEM_UC* name) { return name != nullptr && name[0] != kMsNoName[0]; }

// ---- Sending ---------------------------------------------------------------------------------
struct Part {
  const void* data;
  i32 length;
};

i32 check_flag(const VEM_UC* caller, const VEM_UC* receiver, u8 flag) {
  if (const i32 rc = require_attachment(caller); rc != 0) return rc;
  const bool is_anonymous = !is_name(attachment.own_name);
  if (is_anonymous && flag == MS_REQUEST && !is_server_name(receiver)) {
    TRACE_ERROR(u"%s: inval_request(noname)", caller);
  } else if (is_anonymous && flag != MS_ONE_WAY && flag != MS_REQUEST && flag != MS_ADMIN) {
    TRACE_ERROR(u"%s: inval_request(noname,msflag=%d)", caller, flag);
  } else if (flag == MS_REPLY && is_server_name(receiver)) {
    TRACE_ERROR(u"%s: inval_requesti(MS_REPLY)", caller);
  } else {
    return 0;
  }
  return MSEINVAL;
}

bool fit_a_body(i32 length1, i32 length2) {
  return length1 >= 0 && length2 >= 0 && i64{length1} + length2 <= attachment.most_body;
}

// Writes a message with a header as given, from this client. *length is that of its body.
i32 send(const VEM_UC* caller, const MsHead& header, Part first, Part second, i32* length) {
  // The parts may lie in the message received last, which so stays until they are copied.
  const network::HeldPacket received(std::exchange(attachment.current, nullptr));
  if (const i32 rc = MsIBufInit(); rc != 0) return rc;
  attachment.header() = header;
  write_name(attachment.header().sender, attachment.own_name);
  *length = 0;
  for (const Part& part : {first, second}) {
    if (part.data == nullptr) continue;
    std::memcpy(attachment.body() + *length, part.data, part.length);
    *length += part.length;
  }
  const i32 rc = MsINiWrite(attachment.hdl, kMsHeadLength + *length);
  if (rc == 0 || rc == kMsQueued) return rc;
  TRACE_ERROR(u"%s: MsINiWrite (rc=%s)", caller, Name(MsErrorText, rc).text);
  return detach_with(rc);
}

MsHead header_for(const VEM_UC* receiver, u8 types, u8 flag, u8 iflag) {
  MsHead header;
  MsIInitHeader(&header);
  write_name(header.receiver, receiver);
  header.msgtype = types;
  header.msflag = flag;
  header.msiflag = iflag;
  return header;
}

i32 send_by_name(const VEM_UC* caller, Part first, Part second, const VEM_UC* name, MsKey key,
                 u8 flag) {
  if (!is_name(name)) {
    TRACE_ERROR(u"%s: name invalid", caller);
    return MSEWRONGNAME;
  }
  if ((flag == MS_REQUEST || flag == MS_REPLY) && key == MsKey{} && !is_server_name(name)) {
    TRACE_ERROR(u"%s: msflag=%s, but mskey = %s", caller, Name(MsFlagText, flag).text,
                MsKeyToHex(key));
    return MSEINVAL;
  }
  return MsISnd2(first.data, first.length, second.data, second.length, name, 0, &key, flag,
                 MS_SEND_NAME, 0);
}

bool has_types(const VEM_UC* caller, u8 types) {
  if (types == 0) TRACE_ERROR(u"%s: type %d invalid", caller, types);
  return types != 0;
}

i32 send_by_type(Part first, Part second, u8 types, u8 iflag) {
  MsKey key = {};
  return MsISnd2(first.data, first.length, second.data, second.length, kMsNoName, types, &key,
                 MS_ONE_WAY, iflag, 0);
}

// The current message as the peer reads it.
i32 packet_for_peer(i32 length, network::HeldPacket* packet) {
  if (attachment.peer_version >= kMsVersion) {
    *packet = network::HeldPacket(std::exchange(attachment.current, nullptr));
    (*packet)->len = length;
    return 0;
  }
  TRACE(2, u"transform data to ( %d >> %d )\n", kMsVersion, attachment.peer_version);
  if (const i32 rc = MsIBufAlloc(packet->variable(), length, u"MS_BUF"); rc != 0) {
    TRACE_ERROR(u"%s: MsIBufAlloc rc=%s", u"MsINiWrite", Name(MsErrorText, rc).text);
    return rc;
  }
  MsIConvertOldHeader(attachment.current->data, (*packet)->data, length, &(*packet)->len,
                      kMsVersion, attachment.peer_version);
  return 0;
}

// ---- Receiving -------------------------------------------------------------------------------
void dump_beginning() {
  constexpr i32 kMostShown = 64;
  const NiBufPacket& packet = *attachment.current;
  dump_at_any_level(DpTrcHandle, packet.data, std::min(packet.len, kMostShown));
}

i32 receive_packet(NiHandle hdl, i32 timeout) {
  NiBufFree(&attachment.current);
  const i32 rc = NiBufReceive(hdl, &attachment.current, timeout);
  // Packets have some room to spare, which the conversion of a header needs.
  return rc == 0 && attachment.current->len > kMsMostMessage ? NIETOO_BIG : rc;
}

i32 give_up_reading(NiHandle hdl, i32 rc, i32 ni_code) {
  static constexpr VEM_UC kName[] = u"MsIReadFromHdl";
  if (ni_code == 0) {
    TRACE_ERROR(u"%s: MsINiRead (rc=%s)", kName, Name(MsErrorText, rc).text);
  } else {
    TRACE_ERROR(u"%s: NiRead (rc=%s)", kName, NiErrName(ni_code));
  }
  return hdl == attachment.hdl ? detach_with(rc) : rc;
}

i32 check_receiver(const MsHead& header) {
  if (header.msiflag == MS_SEND_NAME) {
    VEM_UC receiver[kMsNameLength];
    read_name(header.receiver, receiver);
    const i32 length = attachment.peer_version < kMsVersion ? kMsOldNameLength : kMsNameLength;
    if (std::equal(receiver, receiver + length, attachment.own_name)) return 0;
    TRACE_ERROR(u"%s: name ? (%.*s / %.*s)", u"MsIReceive", length, receiver, length,
                attachment.own_name);
    return MSEWRONGNAME;
  }
  if (header.msiflag == MS_SEND_TYPE && (header.msgtype & attachment.own_types) == 0) {
    TRACE_ERROR(u"%s: type ? (%d %d)", u"MsIReceive", header.msgtype, attachment.own_types);
    return MSEWRONGTYPE;
  }
  return 0;
}

}  // namespace

i32 MsSndName(const void* data, i32 length, const VEM_UC* name, const MsKey& key, u8 flag) {
  return send_by_name(u"MsSndName", {data, length}, {}, name, key, flag);
}

i32 MsSnd2Name(const void* data1, i32 length1, const void* data2, i32 length2, const VEM_UC* name,
               const MsKey& key, u8 flag) {
  return send_by_name(u"MsSnd2Name", {data1, length1}, {data2, length2}, name, key, flag);
}

i32 MsSndType(const void* data, i32 length, u8 types) {
  if (!has_types(u"MsSndType", types)) return MSEWRONGTYPE;
  return send_by_type({data, length}, {}, types, MS_SEND_TYPE);
}

i32 MsSnd2Type(const void* data1, i32 length1, const void* data2, i32 length2, u8 types) {
  if (!has_types(u"MsSnd2Type", types)) return MSEINVAL;
  return send_by_type({data1, length1}, {data2, length2}, types, MS_SEND_TYPE);
}

i32 MsSndTypeAck(const void* data, i32 length, u8 types) {
  if (!has_types(u"MsSndTypeAck", types)) return MSEWRONGTYPE;
  return send_by_type({data, length}, {}, types, MS_SEND_TYPE_ACK);
}

i32 MsSnd2TypeAck(const void* data1, i32 length1, const void* data2, i32 length2, u8 types) {
  if (!has_types(u"MsSnd2TypeAck", types)) return MSEINVAL;
  return send_by_type({data1, length1}, {data2, length2}, types, MS_SEND_TYPE_ACK);
}

i32 MsSndTypeOnce(const void* data, i32 length, u8 types, u8 flag, VEM_UC* receiver) {
  if (!has_types(u"MsSndTypeOnce", types)) return MSEWRONGTYPE;
  if (flag != MS_ONE_WAY && flag != MS_REQUEST) {
    TRACE_ERROR(u"%s: inval_request(msflag=%d)", u"MsSndTypeOnce", flag);
    return MSEINVAL;
  }
  return MsISndTypeOnce(data, length, types, flag, receiver);
}

i32 MsISndTypeOnce(const void* data, i32 length, u8 types, u8 flag, VEM_UC* receiver) {
  static constexpr VEM_UC kName[] = u"MsISndTypeOnce";
  if (receiver != nullptr) std::ranges::copy(kMsNoName, receiver);
  if (const i32 rc = check_flag(kName, kMsNoName, flag); rc != 0) return rc;
  if (!fit_a_body(length, 0)) {
    TRACE_ERROR(u"%s: len %d", kName, length);
    return MSEINVAL;
  }
  const i32 rc = send(kName, header_for(kMsNoName, types, flag, MS_SEND_TYPE_ONCE), {data, length},
                      {}, &length);
  if (rc != 0 && rc != kMsQueued) return rc;
  TRACE(2, u"send msg (len %d+%d) to MSG_SERVER, type %d\n", kMsHeadLength, length, types);
  if (flag != MS_REQUEST) return rc;

  Message answer;
  if (const i32 error = receive_until(NI_BLOCK, &answer); error != 0) return error;
  TRACE(2, u"request given to %-.*s\n", kMsNameLength, answer.sender);
  if (receiver != nullptr) std::ranges::copy(answer.sender, receiver);
  return 0;
}

i32 MsSndAdmin(const void* block, i32 length, const MsKey& key) {
  MsKey own_key = key;
  return MsISnd2(block, length, nullptr, 0, kMsNoName, 0, &own_key, MS_ADMIN, MS_ADM_OPCODES, 0);
}

i32 MsSndNameOrType(const VEM_UC* name, u8 types, bool soft) {
  MsKey key = {};
  return MsISnd2(nullptr, 0, nullptr, 0, is_name(name) ? name : kMsNoName, types, &key, MS_ONE_WAY,
                 is_name(name) ? MS_SEND_NAME : MS_SEND_TYPE, soft ? MSESOFTSHUTDOWN : MSESHUTDOWN);
}

i32 MsISnd2(const void* data1, i32 length1, const void* data2, i32 length2, const VEM_UC* name,
            u8 types, MsKey* key, u8 flag, u8 iflag, i32 error) {
  static constexpr VEM_UC kName[] = u"MsISnd2";
  if (const i32 rc = check_flag(kName, name, flag); rc != 0) return rc;
  if (!fit_a_body(length1, length2)) {
    if (flag != MS_REPLY) {
      TRACE_ERROR(u"%s: len1/2 %d/%d", kName, length1, length2);
      return MSEINVAL;
    }
    TRACE_ERROR(u"%s (Reply): len1/2 %d/%d", kName, length1, length2);
    error = MSEREPLYTOOLARGE;
    data1 = data2 = nullptr;
  }
  MsHead header = header_for(name, types, flag, iflag);
  header.mserrno = static_cast<i8>(error);
  header.mskey = *key;
  i32 length = 0;
  const i32 rc = send(kName, header, {data1, length1}, {data2, length2}, &length);
  if (rc != 0 && rc != kMsQueued) return rc;
  TRACE(2, u"send msg (len %d+%d) to name %10.10s, type %d, key %s\n", kMsHeadLength, length, name,
        types, MsKeyToHex(*key));
  if (iflag != MS_SEND_TYPE_ACK) return rc;

  Message acknowledgement = {.key = *key};
  const i32 result = receive_until(NI_BLOCK, &acknowledgement);
  *key = acknowledgement.key;
  TRACE(2, u"%s: data %swritten to all server\n", kName, result == 0 ? u"" : u"can't be ");
  return result;
}

i32 MsINiWrite(NiHandle hdl, i32 length) {
  static constexpr VEM_UC kName[] = u"MsINiWrite";
  network::HeldPacket packet;
  if (const i32 rc = packet_for_peer(length, &packet); rc != 0) return rc;
  length = packet->len;

  i32 rc = NiBufSend(hdl, packet.variable(), within_time_limit(attachment.short_timeout));
  if (rc == 0 || rc == NIEQUE_FULL) TRACE(2, u"%s: sent %d bytes\n", kName, length);
  if (const i32 retry = attachment.retry_timeout; rc == NIETIMEOUT && packet && retry != 0) {
    if (retry == NI_BLOCK) {
      TRACE(1, u"%s: blocking on write after timeout\n", kName);
    } else {
      TRACE(1, u"%s: retrying for %d ms after timeout\n", kName, retry);
    }
    rc = NiBufSend(hdl, packet.variable(), within_time_limit(retry));
    if (rc == 0) {
      TRACE(1, u"%s: blocking write finished\n", kName);
      TRACE(2, u"%s: sent %d bytes (2.try)\n", kName, length);
    }
  }
  if (rc == 0) return 0;
  if (rc == NIEQUE_FULL) return kMsQueued;
  TRACE_ERROR(u"%s: NiBufSend (rc=%s)", kName, NiErrName(rc));
  return network_failure(rc);
}

i32 MsINiRead(NiHandle hdl, i32 timeout, i32* length, i32* ni_code) {
  static constexpr VEM_UC kName[] = u"MsINiRead";
  *ni_code = receive_packet(hdl, timeout);
  if (*ni_code != 0) {
    // The network hands on what MsIBufAlloc answers, which has noted the true reason.
    const bool lacks_packet = *ni_code == kMsNetworkFailed && attachment.last_ni_code == NIEINTERN;
    if (lacks_packet) *ni_code = NIEINTERN;
    TRACE(1, u"%s: NiBufReceive failed (%s)\n", kName, NiErrName(*ni_code));
    network_failure(*ni_code);
    const bool is_nonsense = *ni_code == NIETOO_BIG || (*ni_code == NIEINTERN && !lacks_packet);
    return is_nonsense ? report_wrong_server(1) : kMsNetworkFailed;
  }

  u8* const message = attachment.current->data;
  const i32 received = *length = attachment.current->len;
  constexpr i32 kVersionOffset = offsetof(MsHead, version);
  if (received >= kVersionOffset && !has_eyecatcher(message)) {
    dump_beginning();
    return report_wrong_server(2);
  }
  if (received > kVersionOffset) {
    MsIConvertHeaderIn(message, received, length, kMsVersion, message[kVersionOffset]);
  }
  if (*length == -1) {
    dump_beginning();
    return report_incomplete_header(received);
  }
  TRACE(2, u"%s: received %d bytes\n", kName, *length);
  begin_next_answer();
  return 0;
}

i32 MsIReadFromHdl(NiHandle hdl, i32* length, i32 timeout) {
  constexpr i32 kMostWakeups = 100;  // a flood of them must not hold the caller beyond his time
  for (i32 wakeups = 0; wakeups < kMostWakeups; ++wakeups) {
    if (NiPeek(hdl, wakeups == 0 ? timeout : 0) == NIETIMEOUT) {
      return wakeups == 0 ? MSENOMSG : MSEWAKEUP;
    }
    i32 ni_code = 0;
    const i32 rc = MsINiRead(hdl, attachment.short_timeout, length, &ni_code);
    if (ni_code == NIEPING) return MSEWAKEUP;
    if (rc != 0) return give_up_reading(hdl, rc, ni_code);
    if (*length >= kMsHeadLength) return 0;
    TRACE(2, u"%s: WAKEUP MSG received\n", u"MsIReadFromHdl");
  }
  return MSEWAKEUP;
}

i32 MsIReceive(const u8** body, i32* length, MsKey* key, u8* flag, VEM_UC* sender, i32 timeout) {
  if (const i32 rc = require_attachment(u"MsIReceive"); rc != 0) return rc;
  if (const i32 rc = MsIBufInit(); rc != 0) return rc;
  i32 received = 0;
  if (const i32 rc = MsIReadFromHdl(attachment.hdl, &received, timeout); rc != 0) return rc;

  const MsHead& header = attachment.header();
  if (header.mserrno == MSEMSGDESTROYED || header.mserrno == MSEWRONGVERSION) return header.mserrno;
  VEM_UC from[kMsNameLength];
  read_name(header.sender, from);
  TRACE(2, u"MSG received, len %d+%d, flag %d, from %10.10s, typ %d, key %s\n", kMsHeadLength,
        received - kMsHeadLength, header.msflag, from, header.msgtype, MsKeyToHex(header.mskey));
  if (const i32 rc = check_receiver(header); rc != 0) return rc;

  if (body != nullptr) *body = attachment.body();
  if (length != nullptr) *length = received - kMsHeadLength;
  if (key != nullptr) *key = header.mskey;
  if (flag != nullptr) *flag = header.msflag;
  if (sender != nullptr) std::ranges::copy(from, sender);
  return header.mserrno;
}

namespace message_server {

i32 receive_until(const platform::Deadline& deadline, Message* message) {
  while (!is_out_of_time()) {
    const i32 rc = MsIReceive(&message->body, &message->length, &message->key, &message->flag,
                              message->sender, within_time_limit(deadline.remaining_ms()));
    if (rc == MSEWAKEUP) {
      TRACE(2, u"MsOpReceive: wakeup received\n");
    } else if (rc == MSENOMSG) {
      TRACE(2, u"no message arrived\n");
    } else {
      if (rc == MSESHUTDOWN) TRACE(2, u"shutdown message arrived\n");
      return rc;
    }
    if (deadline.remaining_ms() == 0) break;
  }
  return MSENOMSG;
}

i32 detach_unless_answered(i32 code) {
  constexpr i32 kNoAnswers[] = {MSENOMSG,        MSEWRONGNAME, MSEWRONGTYPE,     MSESHUTDOWN,
                                MSESOFTSHUTDOWN, MSEMOREDATA,  kMsNetworkFailed, kMsQueued};
  return std::ranges::count(kNoAnswers, code) != 0 ? detach_with(code) : code;
}

}  // namespace message_server
