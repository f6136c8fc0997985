#include "groups/logon_operations.h"

#include <algorithm>
#include <string_view>

#include "groups/message_names.h"
#include "network/address_texts.h"
#include "text/formatted_text.h"

using namespace message_server;
using network::AddressText;

namespace {

// A logon: type, port, address, four texts that each follow their length, and an end mark.
constexpr i32 kPortOffset = 2;
constexpr i32 kAddressOffset = 4;
constexpr i32 kTextsOffset = 8;
constexpr i32 kLongestName = 128;
constexpr i32 kLongestText = 256;
constexpr u16 kEndMark = 0xFFFF;

// Takes a text with its length off the front of the data.
bool take_text(FieldReader& data, FieldReader* text) {
  const u16 length = data.u16_at(0);
  if (!data.has(2, length)) return false;
  *text = {data.data() + 2, length};
  data = data.from(2 + length);
  return true;
}

void deliver_text(const VEM_UC* label, FieldReader text, VEM_UC* out, i32 capacity) {
  if (out == nullptr || capacity < 1) return;
  text.string_at(0, std::min(text.length(), capacity - 1), out);
  TRACE(2, u"%s: %s = %s\n", u"MsExtractLogon", label, out);
}

void deliver_part(std::u16string_view part, VEM_UC* out, i32 capacity) {
  if (out == nullptr || capacity < 1) return;
  const i32 copied = static_cast<i32>(part.copy(out, capacity));
  if (copied < capacity) out[copied] = 0;
}

bool is_type_from(MsLogonType least, const VEM_UC* caller, i32 type) {
  if (type >= least && type <= MS_LOGON_K6) return true;
  TRACE(2, u"%s: prot out of range (%d)\n", caller, type);
  return false;
}

struct Logon {
  const VEM_UC* name;
  i32 type;
  u16 port;
  const u32* address;
  const VEM_UC* protname;
  const VEM_UC* host;
  const VEM_UC* misc;
};

void put_logon(Operation& op, i32 offset, const Logon& logon) {
  op.set_length(offset + MsIBuildLogonData(op.at(offset), logon.name, logon.type, logon.port,
                                           logon.address, logon.protname, logon.host, logon.misc));
}

struct LogonOperation : Operation {
  LogonOperation(const VEM_UC* operation_name, u8 opcode, const Logon& logon)
      : Operation(operation_name, {opcode, 0, 1, 3}, 0) {
    put_logon(*this, kMsOpHeadLength, logon);
  }
};

struct VirtualHostOperation : Operation {
  VirtualHostOperation(const VEM_UC* operation_name, u8 opcode, i32 number, Logon logon)
      : Operation(operation_name, opcode, logon.name, kVirtualHost, 0) {
    VEM_UC misc[24];
    sprintfU16(misc, u"VHOST=%d", number);
    logon.name = client();
    logon.misc = misc;
    put_logon(*this, kPropertyValue, logon);
  }
};

}  // namespace

u32 MsIBuildLogonData(u8* out, const VEM_UC* name, i32 type, u16 port, const u32* address,
                      const VEM_UC* protname, const VEM_UC* host, const VEM_UC* misc) {
  static constexpr VEM_UC kName[] = u"MsIBuildLogonData";
  const FieldWriter data({out, kMsMostLogonData});
  data.put_u16(0, type);
  TRACE(2, u"%s: prot = %s (%d)\n", kName, Name(MsLogonText, type).text, kPortOffset);
  data.put_u16(kPortOffset, port);
  if (port != 0) TRACE(2, u"%s: port = %d (%d)\n", kName, port, kAddressOffset);
  data.put_address(kAddressOffset, address != nullptr ? *address : 0);
  if (address != nullptr)
    TRACE(2, u"%s: addr = %s (%d)\n", kName, AddressText(*address).text, kTextsOffset);

  i32 end = kTextsOffset;
  const auto append = [&](const VEM_UC* label, const VEM_UC* text, i32 most) {
    const i32 length = length_within(text, most);
    data.put_u16(end, length);
    data.put_text(end + 2, length, text);
    end += 2 + length;
    if (text != nullptr) TRACE(2, u"%s: %s = %.*s (%d)\n", kName, label, length, text, end);
  };
  append(u"name", name, kLongestName);
  append(u"protname", protname, kLongestName);
  append(u"host", host, kLongestText);
  append(u"misc", misc, kLongestText);
  data.put_u16(end, kEndMark);
  return end + sizeof kEndMark;
}

bool MsExtractLogon(FieldReader data, i32* type, VEM_UC* host, i32 host_capacity, u32* address,
                    u16* port, VEM_UC* misc, i32 misc_capacity) {
  static constexpr VEM_UC kName[] = u"MsExtractLogon";
  FieldReader rest = data.from(kTextsOffset);
  FieldReader unread, host_text, misc_text;
  for (FieldReader* const text : {&unread, &unread, &host_text, &misc_text}) {
    if (!take_text(rest, text)) return false;
  }
  deliver(type, data.u16_at(0));
  TRACE(2, u"%s: prot = %s\n", kName, Name(MsLogonText, data.u16_at(0)).text);
  deliver(port, data.u16_at(kPortOffset));
  TRACE(2, u"%s: port = %d\n", kName, data.u16_at(kPortOffset));
  deliver(address, data.address_at(kAddressOffset));
  TRACE(2, u"%s: addr = %s\n", kName, AddressText(data.address_at(kAddressOffset)).text);
  deliver_text(u"host", host_text, host, host_capacity);
  deliver_text(u"misc", misc_text, misc, misc_capacity);
  TRACE(2, u"%s: buffer %sterminated\n", kName, rest.u16_at(0) == kEndMark ? u"" : u"not ");
  return true;
}

i32 MsSetLogon(i32 type, const VEM_UC* protname, const VEM_UC* host, const u32* address, u16 port,
               const VEM_UC* misc, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  static constexpr VEM_UC kName[] = u"MsSetLogon";
  if (!is_type_from(MS_LOGON_DIAG, kName, type)) return MSOP_EINVAL;
  LogonOperation op(kName, MS_SET_LOGON, {nullptr, type, port, address, protname, host, misc});
  if (op.is_answered({wait, timeout, buffer, buffer_length})) TRACE(2, u"%s: ok\n", kName);
  return op.result();
}

i32 MsDelLogon(i32 type, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  static constexpr VEM_UC kName[] = u"MsDelLogon";
  if (!is_type_from(MS_LOGON_DIAG_LB, kName, type)) return MSOP_EINVAL;
  TRACE(2, u"%s\n", kName);
  LogonOperation op(kName, MS_DEL_LOGON, {.type = type});
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : removed %s ok\n", kName, Name(MsLogonText, type).text);
  return op.result();
}

i32 MsGetLogon(const VEM_UC* name, i32 type, VEM_UC* host, i32 host_capacity, u32* address,
               u16* port, VEM_UC* misc, i32 misc_capacity, bool wait, i32 timeout, u8* buffer,
               i32* buffer_length) {
  static constexpr VEM_UC kName[] = u"MsGetLogon";
  if (name == nullptr) {
    TRACE(2, u"%s: name not specified\n", kName);
    return MSOP_EINVAL;
  }
  if (!is_type_from(MS_LOGON_DIAG_LB, kName, type)) return MSOP_EINVAL;
  TRACE(2, u"%s\n", kName);
  LogonOperation op(kName, MS_GET_LOGON, {name, type});
  if (!op.is_answered({wait, timeout, buffer, buffer_length})) return op.result();
  const FieldReader data = op.reply().from(kMsOpHeadLength);
  return MsExtractLogon(data, nullptr, host, host_capacity, address, port, misc, misc_capacity)
             ? 0
             : op.fail_as_destroyed();
}

i32 MsGetNextLogon(i32 type, VEM_UC* host, i32 host_capacity, u32* address, u16* port, VEM_UC* misc,
                   i32 misc_capacity, bool wait, i32 timeout) {
  if (!is_type_from(MS_LOGON_DIAG, u"MsGetNextLogon", type)) return MSOP_EINVAL;
  return MsGetLogonSnd(u"*", type, host, host_capacity, address, port, misc, misc_capacity, wait,
                       timeout);
}

i32 MsGetLogon2(const VEM_UC* name, u32* address, u16* port, VEM_UC* misc, i32 misc_capacity,
                bool wait, i32 timeout) {
  return MsGetLogonSnd(name, MS_LOGON_DIAG_LB, nullptr, 0, address, port, misc, misc_capacity, wait,
                       timeout);
}

i32 MsGetLogon3(const VEM_UC* name, u32* address, u16* port, VEM_UC* host, i32 host_capacity,
                VEM_UC* service, i32 service_capacity, bool wait, i32 timeout) {
  VEM_UC misc[kLongestText + 1] = {};
  const i32 rc = MsGetLogonSnd(name, MS_LOGON_DIAG_LBS, nullptr, 0, address, port, misc,
                               std::size(misc), wait, timeout);
  if (rc != 0) return rc;
  const std::u16string_view text = misc;
  const std::size_t blank = text.find(u' ');
  const std::u16string_view rest = blank == text.npos ? u"" : text.substr(blank + 1);
  deliver_part(text.substr(0, blank), host, host_capacity);
  deliver_part(rest.substr(0, rest.find(u'\n')), service, service_capacity);
  return 0;
}

i32 MsSetVirtHost(const VEM_UC* name, i32 number, i32 type, const VEM_UC* host, const u32* address,
                  u16 port, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  VirtualHostOperation op(u"MsSetVirtHost", MS_SET_PROPERTY, number,
                          {name, type, port, address, nullptr, host});
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : virt. host for %s set succesfully\n", op.name, op.client());
  return op.result();
}

i32 MsGetVirtHost(const VEM_UC* name, i32 number, i32 type, VEM_UC* host, i32 host_capacity,
                  u32* address, u16* port, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  VirtualHostOperation op(u"MsGetVirtHost", MS_GET_PROPERTY, number, {name, type});
  if (!op.is_answered({wait, timeout, buffer, buffer_length})) return op.result();
  const FieldReader data = op.reply().from(kPropertyValue);
  VEM_UC misc[32];  // for the trace
  return MsExtractLogon(data, nullptr, host, host_capacity, address, port, misc, std::size(misc))
             ? 0
             : op.fail_as_destroyed();
}

i32 MsDelVirtHost(const VEM_UC* name, i32 number, i32 type, bool wait, i32 timeout, u8* buffer,
                  i32* buffer_length) {
  VirtualHostOperation op(u"MsDelVirtHost", MS_DEL_PROPERTY, number, {name, type});
  if (op.is_answered({wait, timeout, buffer, buffer_length}))
    TRACE(2, u"%s : removed virt. host %d ok\n", op.name, number);
  return op.result();
}
