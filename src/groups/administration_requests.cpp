#include "groups/administration_requests.h"

#include <algorithm>
#include <cstring>

#include "groups/message_errors.h"
#include "groups/message_header.h"
#include "groups/message_names.h"
#include "text/formatted_text.h"

using namespace message_server;

namespace {

i32 await_reply(u8 opcode, i32 timeout, Message* reply) {
  const i32 rc =
      await_whole_answer(timeout, reply, [=](const Message& m) { return is_reply_to(opcode, m); });
  if (rc != 0 || reply->length >= kMsOpHeadLength) return rc;
  return detach_with(report_destroyed_message(reply->length));
}

void trace_reply(u8 opcode, const Message& reply, u8 rc) {
  if (opcode != 0) {
    TRACE(2, u"Received %d bytes from %-.*s\n", reply.length, kMsNameLength, reply.sender);
    TRACE(2, u"Received opcode %s from msg_server, reply %s\n", Name(MsOpcodeText, opcode).text,
          Name(MsErrorText, rc).text);
  }
  if (rc == 0) {
    TRACE(2, u"MsOpReceive: ok\n");
  } else {
    TRACE(2, u"MsOpReceive:\nReceived opcode %s failed, reason %s\n",
          Name(MsOpcodeText, reply.body[0]).text, Name(MsErrorText, rc).text);
  }
}

void trace_usual_failure(const VEM_UC* name, u8, i32 code) {
  TRACE(2, u"%s : failed %s (%d)\n", name, Name(MsErrorText, code).text, code);
}

}  // namespace

i32 MsOpSendReceive(u8 opcode, const u8* record, u32 length, const u8** reply, i32* reply_length,
                    bool wait, i32 timeout, u8 flag) {
  const u8 opcode_sent = record != nullptr && length > 0 ? record[0] : opcode;
  if (const i32 rc = MsSndName(record, static_cast<i32>(length), kMsServerName, {}, flag); rc != 0)
    return wait ? detach_unless_answered(rc) : rc;
  TRACE(2, u"MsSndName: %s ok\n", opcode != 0 ? Name(MsOpcodeText, opcode).text : u"");
  TRACE(2, u"Send %d bytes to %-.*s\n", length, kMsNameLength, kMsServerName);
  if (!wait) {
    TRACE(2, u"%s : asynchronous call\n", Name(MsOpcodeText, opcode).text);
    return 0;
  }

  Message answer;
  if (const i32 rc = await_reply(opcode_sent, timeout, &answer); rc != 0) {
    TRACE(2, u"cant receive request from server (rc=%s)\n", Name(MsErrorText, rc).text);
    return rc;
  }
  deliver(reply, answer.body);
  deliver(reply_length, answer.length);
  const u8 rc = answer.body[offsetof(MsOpRecord, rc)];
  trace_reply(opcode, answer, rc);
  return rc;
}

i32 MsOpReceive(const u8** reply, i32* reply_length, MsKey* key, u8* flag, VEM_UC* sender,
                i32 timeout) {
  Message message;
  const i32 rc = receive_until(timeout, &message);
  if (message.body == nullptr || rc == MSENOMSG) return rc;
  deliver(reply, message.body);
  deliver(reply_length, message.length);
  deliver(key, message.key);
  deliver(flag, message.flag);
  if (sender != nullptr) std::ranges::copy(message.sender, sender);
  return rc;
}

i32 MsOpDumpInfo(std::FILE* stream, const u8* record, i32 length) {
  if (stream == nullptr) return MSOP_EINVAL;
  if (record == nullptr) {
    fprintfU16(stream, u"msinfo = NULL\n");
    return MSOP_EINVAL;
  }
  if (length < kMsOpHeadLength) {
    fprintfU16(stream, u"inalid length %d, expected %d\n", length, kMsOpHeadLength);
    return MSOP_EINVAL;
  }
  MsOpRecord head;
  std::memcpy(&head, record, sizeof head);
  fprintfU16(stream, u"opcode  : %s\n", Name(MsOpcodeText, head.opcode).text);
  fprintfU16(stream, u"retcode : %s\n", Name(MsErrorText, head.rc).text);
  fprintfU16(stream, u"version : %d\n", head.version);
  fprintfU16(stream, u"charset : %d\n", head.charset);
  if (head.opcode < MS_COUNTER_CREATE || head.opcode > MS_COUNTER_DECREMENT) return 0;

  if (length < kCounterRecordLength) return MSOP_EINVAL;
  const FieldReader fields(record, length);
  VEM_UC id[kMsNameLength + 1];
  fields.string_at(kNameOffset, kMsNameLength, id);
  fprintfU16(stream, u" counter id : %s\n", id);
  if (head.opcode != MS_COUNTER_DELETE) {
    fprintfU16(stream, u" %s       : %d\n", head.opcode == MS_COUNTER_CREATE ? u"init" : u"step",
               fields.u32_at(kAfterName));
  }
  return 0;
}

namespace message_server {

bool is_reply_to(u8 opcode, const Message& message) {
  return is_server_name(message.sender) && (message.length == 0 || message.body[0] == opcode);
}

Operation::Operation(const VEM_UC* operation_name, MsOpRecord head, i32 length)
    : FieldWriter(record_),
      name(operation_name),
      trace_failure(trace_usual_failure),
      length_(length) {
  std::memcpy(record_, &head, sizeof head);
}

Operation::Operation(const VEM_UC* operation_name, u8 opcode, const VEM_UC* client,
                     PropertyKind kind, i32 value_length)
    : Operation(operation_name, {opcode, 0, 1, 0}, kPropertyValue + value_length) {
  put_client(client);
  put_u32(kAfterName, kind);
}

void Operation::put_client(const VEM_UC* client, i32 offset) {
  std::copy_n(client, length_within(client, kMsNameLength), client_);
  put_text(offset, kMsNameLength, client_);
}

bool Operation::is_answered(const Delivery& delivery, i32 least_length) {
  if (delivery.is_to_buffer()) {
    std::copy_n(record_, length_, delivery.buffer);
    *delivery.buffer_length = length_;
    TRACE(2, u"%s: buffer filled\n", name);
    return false;
  }
  const u8* reply = nullptr;
  i32 length = 0;
  result_ = MsOpSendReceive(record_[0], record_, length_, &reply, &length, delivery.wait,
                            delivery.timeout, delivery.flag);
  has_waited_ = delivery.wait;
  if (!has_waited_) return false;
  reply_ = {reply, length};
  if (result_ != 0) {
    fail(result_);
  } else if (length < least_length) {
    fail_as_destroyed();
  }
  return result_ == 0;
}

i32 Operation::fail(i32 code) {
  trace_failure(name, record_[0], code);
  return result_ = code;
}

i32 Operation::fail_as_destroyed() { return fail(report_destroyed_message(reply_.length())); }

}  // namespace message_server
