#include "groups/server_operations.h"

#include <algorithm>

#include "groups/message_names.h"
#include "groups/server_statistics.h"
#include "text/text16.h"

using namespace message_server;

namespace {

constexpr i32 kLastOpcode = MS_IP_PORT_TO_NAME;
constexpr i32 kLastReloadKind = 5;
constexpr i32 kLastDumpKind = 18;
constexpr u8 kUsualDumpMode = 2;

// A parameter: the length of its name, the name in its field, the length of the value, the value.
// Two bytes of zeros end the request.
constexpr i32 kLongestName = 100;
constexpr i32 kLongestValue = 1024;
constexpr i32 kValueLengthOffset = kPropertyValue + 4 + kLongestName;
constexpr i32 kValueOffset = kValueLengthOffset + 4;
static_assert(kValueOffset + kLongestValue + 2 == kMsMostRequest);

bool is_within(const VEM_UC* caller, const VEM_UC* what, const VEM_UC* text, i32 most) {
  const i32 length = static_cast<i32>(strlenU16(text));
  if (length > most)
    TRACE(2, u"%s: %s exceeds maximum length (len=%d, max=%d)\n", caller, what, length, most);
  return length <= most;
}

struct ParameterOperation : Operation {
  ParameterOperation(const VEM_UC* operation_name, u8 opcode, const VEM_UC* parameter)
      : Operation(operation_name, opcode, nullptr, kParameter, 4 + kLongestName + 2) {
    put_u32(kPropertyValue, length_within(parameter, kLongestName));
    put_text(kPropertyValue + 4, kLongestName, parameter);
  }
};

i32 ask_for_notices(const VEM_UC* name, MsOpRecord head, const Delivery& delivery) {
  Operation op(name, head, kMsOpHeadLength);
  if (op.is_answered(delivery)) TRACE(2, u"%s : will be notified on client list changes\n", name);
  return op.result();
}

i32 dump(const VEM_UC* name, u16 selector, i32 kind, u8 mode, const VEM_UC** text, i32* text_length,
         const Delivery& delivery) {
  constexpr i32 kSelectorOffset = 8;
  constexpr i32 kKindOffset = 10;
  constexpr i32 kClientOffset = 12;
  constexpr u16 kByName = 0xFFFF;
  Operation op(u"MsDump", {MS_DUMP_INFO, 0, 1, 3}, kClientOffset + kMsNameLength);
  const i32 name_length = name != nullptr ? static_cast<i32>(strlenU16(name)) : 0;
  if (name_length > kMsNameLength) {
    TRACE(2, u"%s: name too large (%d / %d)\n", op.name, name_length, kMsNameLength);
    return MSOP_EINVAL;
  }
  if (kind < 1 || kind > kLastDumpKind) {
    TRACE(2, u"%s: unknown action %d\n", op.name, kind);
    return MSOP_UNKNOWN_DUMP_REQ;
  }
  op.put_u8(kMsOpHeadLength, mode);
  op.put_u16(kSelectorOffset, name_length > 0 ? kByName : selector);
  op.put_u16(kKindOffset, kind);
  op.put_client(name, kClientOffset);
  if (!op.is_answered(delivery)) return op.result();

  static VEM_UC received[kMsMostBody + 1];
  const i32 length = std::min(op.reply().length() - kMsOpHeadLength, kMsMostBody);
  op.reply().string_at(kMsOpHeadLength, length, received);
  deliver(text, received);
  deliver(text_length, length);
  TRACE(2, u"%s: %s\n", op.name, received);
  return 0;
}

}  // namespace

i32 MsSendMyChanges(bool wait, i32 timeout) {
  return ask_for_notices(u"MsSendMyChanges", {MS_SERVER_CHG, 0, 2, 0}, {wait, timeout});
}

i32 MsLongClientList(bool wait, i32 timeout) {
  return ask_for_notices(u"MsLongClientList", {MS_SERVER_LONG_LIST, 0, 1, 0}, {wait, timeout});
}

i32 MsSendKeepalive(bool wait, i32 timeout, u8 flag) {
  Operation op(u"MsSendKeepalive", {MS_NOOP, 0, 1, 0}, kMsOpHeadLength);
  if (op.is_answered({.wait = wait, .timeout = timeout, .flag = flag})) {
    TRACE(2, u"%s : keepalive sent to message server\n", op.name);
  }
  return op.result();
}

i32 MsOpcode(i32 opcode, u8 version, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  Operation op(u"MsOpcode", {static_cast<u8>(opcode), 0, version, 3}, kMsOpHeadLength);
  if (opcode < 1 || opcode > kLastOpcode) {
    TRACE(2, u"%s: unknown opcode %d\n", op.name, opcode);
    return MSOP_EINVAL;
  }
  op.trace_failure = [](const VEM_UC* name, u8 sent, i32 code) {
    TRACE(2, u"%s : %s failed %s (%d)\n", name, Name(MsOpcodeText, sent).text,
          Name(MsErrorText, code).text, code);
  };
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s: %s ok\n", op.name, Name(MsOpcodeText, opcode).text);
  return op.result();
}

i32 MsISetProfileValue(const VEM_UC* name, const VEM_UC* value, bool wait, i32 timeout, u8* buffer,
                       i32* buffer_length) {
  ParameterOperation op(u"MsISetProfileValue", MS_SET_PROPERTY, name);
  if (name == nullptr || value == nullptr) {
    TRACE(2, u"%s: name or value not defined\n", op.name);
    return MSEINVAL;
  }
  if (!is_within(op.name, u"name", name, kLongestName) ||
      !is_within(op.name, u"value", value, kLongestValue))
    return MSEINVAL;
  const i32 length = length_within(value, kLongestValue);
  op.put_u32(kValueLengthOffset, length);
  op.put_text(kValueOffset, length, value);
  op.set_length(kValueOffset + length + 2);
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : %s=%s set succesfully\n", op.name, name, value);
  return op.result();
}

i32 MsIGetProfileValue(const VEM_UC* name, VEM_UC* value, const i32* capacity, bool wait,
                       i32 timeout, u8* buffer, i32* buffer_length) {
  ParameterOperation op(u"MsIGetProfileValue", MS_GET_PROPERTY, name);
  if (name == nullptr || value == nullptr || capacity == nullptr) {
    TRACE(2, u"%s: name,value or valuelen not defined\n", op.name);
    return MSEINVAL;
  }
  if (!is_within(op.name, u"name", name, kLongestName)) return MSEINVAL;
  if (!op.is_answered({wait, timeout, buffer, buffer_length})) return op.result();
  const u32 length = op.reply().u32_at(kValueLengthOffset);
  if (!op.reply().has(kValueOffset, length)) return op.fail_as_destroyed();
  const i32 taken = std::clamp<i32>(*capacity, 0, length);
  op.reply().units_at(kValueOffset, taken, value);
  TRACE(2, u"%s : %s=%.*s get succesfully\n", op.name, name, taken, value);
  return 0;
}

i32 MsIGetProfileValueBuf(const VEM_UC* name, u8* buffer, i32* buffer_length) {
  VEM_UC no_value = 0;
  const i32 no_capacity = 0;
  return MsIGetProfileValue(name, &no_value, &no_capacity, false, 0, buffer, buffer_length);
}

i32 MsReloadFile(i32 kind, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  Operation op(u"MsReloadFile", {MS_FILE_RELOAD, 0, 1, 3}, kMsOpHeadLength + 4);
  if (kind < 1 || kind > kLastReloadKind) {
    TRACE(2, u"%s: unknown reload type %d\n", op.name, kind);
    return MSOP_EINVAL;
  }
  op.put_u8(kMsOpHeadLength, kind);
  if (op.is_answered({wait, timeout, buffer, buffer_length})) TRACE(2, u"%s: ok\n", op.name);
  return op.result();
}

i32 MsGetStatistik(const u8** statistics, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  Operation op(u"MsGetStatistik", {MS_GET_STATISTIC, 0, 3, 3}, kMsOpHeadLength);
  if (!op.is_answered({wait, timeout, buffer, buffer_length})) return op.result();
  const FieldReader record = op.reply().from(kMsOpHeadLength);
  if (!is_whole_statistics(record)) return op.fail_as_destroyed();
  deliver(statistics, record.data());
  TRACE(2, u"%s: ok (%d bytes)\n", op.name, op.reply().length());
  return 0;
}

i32 MsLstOpenRequests(i32* count, const MsOpenRequestEntry** entries, bool wait, i32 timeout,
                      u8* buffer, i32* buffer_length) {
  constexpr i32 kLengthSent = 52;
  const Delivery delivery = {wait, timeout, buffer, buffer_length};
  Operation op(u"MsLstOpenRequests", {MS_OPEN_REQ_LST, 0, 1, 3},
               delivery.is_to_buffer() ? kMsOpHeadLength : kLengthSent);
  if (op.is_answered(delivery)) {
    const FieldReader list = op.reply().from(kMsOpHeadLength);
    deliver(count, list.length() / sizeof(MsOpenRequestEntry));
    deliver(entries, reinterpret_cast<const MsOpenRequestEntry*>(list.data()));
  } else if (op.has_failed()) {
    deliver(count, 0);
    deliver(entries, nullptr);
  }
  return op.result();
}

i32 MsDump(const VEM_UC* name, u16 selector, i32 kind, const VEM_UC** text, i32* text_length,
           bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  return dump(name, selector, kind, kUsualDumpMode, text, text_length,
              {wait, timeout, buffer, buffer_length});
}

i32 MsDump2Snd(const VEM_UC* name, u16 selector, i32 kind, u8 mode, const VEM_UC** text,
               i32* text_length, bool wait, i32 timeout) {
  return dump(name, selector, kind, mode, text, text_length, {wait, timeout});
}

i32 MsDump2Buf(const VEM_UC* name, u16 selector, i32 kind, u8 mode, u8* buffer,
               i32* buffer_length) {
  return dump(name, selector, kind, mode, nullptr, nullptr, {false, 0, buffer, buffer_length});
}
