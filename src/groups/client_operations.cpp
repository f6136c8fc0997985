#include "groups/client_operations.h"

#include <algorithm>
#include <cstdlib>

#include "groups/message_names.h"
#include "network/address_texts.h"
#include "text/text16.h"

using namespace message_server;
using network::AddressText;

namespace {

constexpr i32 kKeyLength = 256;
constexpr i32 kTextLength = 512;
constexpr i32 kControlLength = 119;

// Questions about a server's address and port have their answer behind the two.
constexpr i32 kAfterPort = kMsOpHeadLength + 6;
struct AddressOperation : Operation {
  AddressOperation(const VEM_UC* operation_name, u8 opcode, u32 address, u16 port, i32 rest)
      : Operation(operation_name, {opcode, 0, 1, 0}, kAfterPort + rest) {
    put_address(kMsOpHeadLength, address);
    put_u16(kMsOpHeadLength + 4, port);
  }
};

// False for a key that the end of the reply cuts short.
bool read_key(FieldReader field, VEM_UC (&key)[kKeyLength + 1]) {
  field.string_at(0, kKeyLength, key);
  return field.has(0, std::min(length_within(key, kKeyLength) + 1, kKeyLength));
}

// In both forms the text's length, and the text in its field, end the record.
i32 text_length_offset(bool as_property) { return as_property ? kPropertyValue : kAfterName; }

struct TextOperation : Operation {
  TextOperation(const VEM_UC* operation_name, u8 opcode, const VEM_UC* of_client)
      : Operation(operation_name, {opcode, 0, 1, 0}, kAfterName + 4 + kTextLength) {
    put_client(of_client);
    if (opcode == MS_SET_TXT || opcode == MS_GET_TXT) return;
    put_u32(kAfterName, kTextProperty);
    set_length(kPropertyValue + (opcode == MS_SET_PROPERTY ? 4 + kTextLength : 0));
  }
};

// The answer of MsIGetNameByIpAdr. Its memory only grows.
constinit struct {
  VEM_UC* units;
  u32 room;
} server_name = {};

}  // namespace

i32 MsSetMySecurityKey(const VEM_UC* name, const VEM_UC* key, bool wait, i32 timeout) {
  Operation op(u"MsSetMySecurityKey", {MS_SET_SECURITY_KEY, 0, 1, 0}, kAfterName + kKeyLength);
  op.put_client(name);
  op.put_text(kAfterName, kKeyLength, key);
  if (op.is_answered({wait, timeout})) {
    TRACE(2, u"%s : security name %.256s for %s set succesfully\n", op.name, key, op.client());
  }
  return op.result();
}

i32 MsGetSecurityKeyByName(const VEM_UC* name, const VEM_UC** key, bool wait, i32 timeout,
                           u8* buffer, i32* buffer_length) {
  constexpr MsOpRecord kHead = {MS_GET_SECURITY_KEY, 0, 1, 11};
  Operation op(u"MsGetSecurityKeyByName", kHead, kAfterName + kKeyLength);
  op.put_client(name);
  if (!op.is_answered({wait, timeout, buffer, buffer_length})) return op.result();

  // A server that leaves the head as it came is an old one, whose names have 20 bytes.
  const FieldReader& reply = op.reply();
  const bool is_old = reply.u8_at(offsetof(MsOpRecord, version)) == kHead.version &&
                      reply.u8_at(offsetof(MsOpRecord, charset)) == kHead.charset;
  static VEM_UC received[kKeyLength + 1];
  if (!read_key(reply.from(is_old ? kNameOffset + 20 : kAfterName), received))
    return op.fail_as_destroyed();
  deliver(key, received);
  TRACE(2, u"%s : received security key >%s< from client %s\n", op.name, received, op.client());
  return 0;
}

i32 MsGetSecurityKeyByIpAdr(u32 address, u16 port, const VEM_UC** key, bool wait, i32 timeout,
                            u8* buffer, i32* buffer_length) {
  AddressOperation op(u"MsGetSecurityKeyByIpAdr", MS_GET_SECURITY_KEY2, address, port, kKeyLength);
  if (!op.is_answered({wait, timeout, buffer, buffer_length})) return op.result();
  static VEM_UC received[kKeyLength + 1];
  if (!read_key(op.reply().from(kAfterPort), received)) return op.fail_as_destroyed();
  deliver(key, received);
  TRACE(2, u"%s : received security key >%s< from client %s/%d\n", op.name, received,
        AddressText(address).text, port);
  return 0;
}

i32 MsIGetNameByIpAdr(u32 address, u16 port, const VEM_UC** name, bool wait, i32 timeout,
                      u8* buffer, i32* buffer_length) {
  AddressOperation op(u"MsIGetNameByIpAdr", MS_IP_PORT_TO_NAME, address, port, 5);
  if (!op.is_answered({wait, timeout, buffer, buffer_length})) return op.result();
  const u32 length = op.reply().u32_at(kAfterPort);
  if (!op.reply().has(kAfterPort + 4, length)) return op.fail_as_destroyed();
  if (length >= server_name.room) {
    VEM_UC* const grown = reallocU16(server_name.units, length + 1);
    if (grown == nullptr) return op.fail(MSENOMEM);
    server_name = {grown, length + 1};
  }
  op.reply().string_at(kAfterPort + 4, length, server_name.units);
  deliver(name, server_name.units);
  TRACE(2, u"%s : received name >%s< for %s/%d\n", op.name, server_name.units,
        AddressText(address).text, port);
  return 0;
}

i32 MsChangeMyIPAddress(u32 address, bool wait, i32 timeout) {
  Operation op(u"MsChangeMyIPAddress", {MS_CHANGE_IP, 0, 1, 0}, kMsOpHeadLength + sizeof address);
  op.put_address(kMsOpHeadLength, address);
  if (op.is_answered({wait, timeout}))
    TRACE(2, u"%s : change my IP address to %s\n", op.name, AddressText(address).text);
  return op.result();
}

i32 MsSetAltIpadr(const VEM_UC* name, u32 address, bool wait, i32 timeout, u8* buffer,
                  i32* buffer_length) {
  Operation op(u"MsSetAltIpadr", MS_SET_PROPERTY, name, kOtherAddress, sizeof address);
  op.put_address(kPropertyValue, address);
  if (op.is_answered({wait, timeout, buffer, buffer_length})) {
    TRACE(2, u"%s : alternative ip adress [%s] for %s set succesfully\n", op.name,
          AddressText(address).text, op.client());
  }
  return op.result();
}

i32 MsGetAltIpadr(const VEM_UC* name, u32* address, bool wait, i32 timeout, u8* buffer,
                  i32* buffer_length) {
  Operation op(u"MsGetAltIpadr", MS_GET_PROPERTY, name, kOtherAddress, 0);
  if (!op.is_answered({wait, timeout, buffer, buffer_length}, kPropertyValue + 4))
    return op.result();
  const u32 received = op.reply().address_at(kPropertyValue);
  deliver(address, received);
  TRACE(2, u"%s: alternative ipadr = %s\n", op.name, AddressText(received).text);
  return 0;
}

i32 MsDelAltIpadr(const VEM_UC* name, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  Operation op(u"MsDelAltIpadr", MS_DEL_PROPERTY, name, kOtherAddress, 0);
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : removed alterantive ipadr ok\n", op.name);
  return op.result();
}

i32 MsSetTextForClient(const VEM_UC* name, const VEM_UC* text, bool wait, i32 timeout, u8* buffer,
                       i32* buffer_length, bool as_property) {
  TextOperation op(u"MsSetTextForClient", as_property ? MS_SET_PROPERTY : MS_SET_TXT, name);
  const i32 offset = text_length_offset(as_property);
  op.put_u32(offset, length_within(text, kTextLength));
  op.put_text(offset + 4, kTextLength, text);
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : >%.512s< for %s set succesfully\n", op.name, text, op.client());
  return op.result();
}

i32 MsGetTextFromClient(const VEM_UC* name, const VEM_UC** text, i32* text_length, bool wait,
                        i32 timeout, u8* buffer, i32* buffer_length, bool as_property) {
  TextOperation op(u"MsGetTextFromClient", as_property ? MS_GET_PROPERTY : MS_GET_TXT, name);
  if (!op.is_answered({wait, timeout, buffer, buffer_length})) return op.result();
  const i32 offset = text_length_offset(as_property);
  const u32 length = op.reply().u32_at(offset);
  if (length > kTextLength || !op.reply().has(offset + 4, length)) return op.fail_as_destroyed();
  static VEM_UC received[kTextLength + 1];
  op.reply().string_at(offset + 4, kTextLength, received);
  deliver(text, received);
  deliver(text_length, length);
  TRACE(2, u"%s : Got text >%.*s< from %s\n", op.name, length, received, op.client());
  return 0;
}

i32 MsDelTextFromClient(const VEM_UC* name, bool wait, i32 timeout, u8* buffer, i32* buffer_length,
                        bool as_property) {
  TextOperation op(u"MsDelTextFromClient", as_property ? MS_DEL_PROPERTY : MS_SET_TXT, name);
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : deleted text from %s\n", op.name, op.client());
  return op.result();
}

i32 MsDiscClient(const VEM_UC* name, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  Operation op(u"MsDiscClient", {MS_SERVER_DISC, 0, 2, 0}, kControlLength);
  op.put_client(name);
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : %s disconnected succesfully\n", op.name, op.client());
  return op.result();
}

i32 MsShutdownClient(const VEM_UC* name, bool soft, bool wait, i32 timeout, u8* buffer,
                     i32* buffer_length) {
  Operation op(u"MsShutdownClient", {soft ? MS_SERVER_SOFT_SHUTDOWN : MS_SERVER_SHUTDOWN, 0, 2, 0},
               kControlLength);
  op.put_client(name);
  op.trace_failure = [](const VEM_UC* operation, u8, i32 code) {
    TRACE(2, u"%s : failed (rc=%s)\n", operation, Name(MsErrorText, code).text);
  };
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : %s sent shutdown succesfully\n", op.name, op.client());
  return op.result();
}

i32 MsSetGetNiTrace(const VEM_UC* name, bool on, bool set, u16* state, bool wait, i32 timeout,
                    u8* buffer, i32* buffer_length) {
  constexpr i32 kStateOffset = kAfterName + 2;
  constexpr i32 kLength = kStateOffset + 2;
  Operation op(u"MsSetGetNiTrace", {MS_NITRACE_SETGET, 0, 1, 0}, kLength);
  op.put_client(name);
  op.put_u16(kAfterName, set);
  op.put_u16(kStateOffset, on);
  if (!op.is_answered({wait, timeout, buffer, buffer_length}, set ? kMsOpHeadLength : kLength))
    return op.result();
  const u16 now = set ? on : op.reply().u16_at(kStateOffset);
  if (!set) deliver(state, now);
  TRACE(2, u"%s : ni trace for %s %s %s \n", op.name, op.client(), set ? u"switched" : u"is",
        now != 0 ? u"on" : u"off");
  return 0;
}

void message_server::free_server_name() { std::free(std::exchange(server_name, {}).units); }
