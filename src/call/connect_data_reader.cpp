#include "call/connect_data_reader.h"

#include "call/sign_on_reader.h"
#include "call/travelling_ids.h"
#include "call/value_reader.h"
#include "core/call_statistics.h"
#include "core/connection_options.h"
#include "core/trace_files.h"
#include "core/uuids.h"

namespace {

constexpr i32 kUuidsUnchecked = 2;  // as ZOP_NO_UUID_CHECK

// A name of the form host_SID_00 tells more of a partner, as far as that is not known yet.
void note_partner_host(ZOP_HANDLE handle, const VEM_UC* text, u32 units) {
  zop_stx_set_cdest(handle, text, units);
  const TextView name = up_to_blank(TextView(text, units));
  constexpr std::size_t kSuffix = 3;
  if (name.size() < kSuffix || name[name.size() - kSuffix] != u'_') return;
  const std::size_t last = name.rfind(u'_');
  const std::size_t before = name.substr(0, last).rfind(u'_');
  if (before == name.npos) return;

  PartnerIdentity& partner = zop_get_cntl(handle)->partner;
  if (is_unset(partner.kind)) set_text(partner.kind, u"3");
  if (partner.system_number == 0) {
    for (const VEM_UC digit : name.substr(last + 1)) {
      if (digit < u'0' || digit > u'9') break;
      partner.system_number = static_cast<u16>(partner.system_number * 10 + (digit - u'0'));
    }
  }
  if (is_unset(partner.system_id)) {
    set_text(partner.system_id, name.substr(before + 1, last - before - 1));
  }
  if (is_unset(partner.host)) set_text(partner.host, name.substr(0, before));
}

void note_remote_program(ZOP_HANDLE handle, const VEM_UC* text, u32 units) {
  constexpr TextView kRemoteProgram = u"%_REMOTE_PROGID%";
  zop_stx_set_prog_func(handle, kRemoteProgram.data(), kRemoteProgram.size(), text, units);
}

// Who the partner is. A unit's is the one that has brought it, whatever the recorded calls say.
GetCode read_identity(ZopCntl& connection, u32 id, u32 length, bool* skip) {
  if (connection.type == kTypePlayback) {
    *skip = true;
    return ZOPGET_OK;
  }
  connection.incoming.told |= zop_field_of_caller(id);
  switch (id) {
    case kIdDestination:
      return pass_text<128>(connection, length, zop_stx_set_dest);
    case kIdAddress:
      return pass_text<64>(connection, length, zop_stx_set_rip);
    case kIdHost:
      return pass_text<64>(connection, length, note_partner_host);
    case kIdProgramName:
      return pass_text<64>(connection, length, note_remote_program);
    case kIdCallingUser:
      return pass_text<12>(connection, length, zop_stx_set_caller);
    case kIdCallingClient:
      return read_string<3>(connection, connection.statistics.caller_client, length);
    case kIdSystemKind:
      return read_string<2>(connection, connection.partner.kind, length);
    case kIdRelease:
      set_text(connection.own_release, u"640");
      return read_string<4>(connection, connection.partner.release, length);
    case kIdKernelRelease:
      return read_string<4>(connection, connection.partner.kernel_release, length);
    default:
      *skip = true;
      return ZOPGET_OK;
  }
}

GetCode read_client_id(ZopCntl& connection, u32 id, u32 length) {
  ClientId& received = connection.client_id;
  if (const GetCode failure = read_owned(connection, received.bytes, length)) return failure;
  received.received_plain = id == kIdClientId;
  received.received_extended = !received.received_plain;
  return ZOPGET_OK;
}

GetCode read_execution_time(ZOP_HANDLE handle, u32 id, u32 length) {
  double time;
  if (id == kIdExecutionTime) {
    const GetCode failure =
        zop_getdata_buffer(handle, &time, sizeof time, ZOPTYPE_FLOAT, length, nullptr);
    if (failure) return failure;
  } else {
    u32 milliseconds;
    if (const GetCode failure = read_numbers(*zop_get_cntl(handle), milliseconds)) return failure;
    time = milliseconds;
  }
  zop_stx_add_rexe(handle, time);
  return ZOPGET_OK;
}

GetCode read_xml_options(ZopCntl& connection) {
  u8 options;
  if (const GetCode failure = zopget_read(connection, &options, 1)) return failure;
  connection.xml_options |= options;
  return ZOPGET_OK;
}

GetCode read_function_name(ZopCntl& connection, ZopRecvDesc& descriptor, u32 length) {
  const std::span<VEM_UC> name = descriptor.function_name;
  if (const GetCode failure = read_name_text(connection, name, length, &descriptor.name_length)) {
    return failure;
  }
  zop_stx_set_prog_func(connection.handle, name.data(), descriptor.name_length, u" ", 1);
  return ZOPGET_OK;
}

void report_other_uuid(const ZopCntl& connection, const Uuid& received) {
  const ZOP_HANDLE handle = connection.handle;
  const ZopCallStatistics& told = connection.statistics;
  UuidText text;
  zop_error_printf(handle, u"Mismatch between zop uuid's detected:");
  zop_error_printf(handle, u" own      uuid: %s",
                   zop_format_uuid(connection.uuid, text, &connection));
  zop_error_printf(handle, u" received uuid: %s", zop_format_uuid(received, text, &connection));
  zop_error_printf(handle, u"Invalid Conversation Id ?");
  zop_error_printf(handle, u"Connection Data:");
  for (const VEM_UC* line :
       {told.own_ip, told.partner_ip, told.own_dest, told.partner_dest, told.program, told.function,
        told.caller, told.caller_client, told.tid, told.remote_program_id}) {
    zop_error_printf(handle, u"%s\n", line);
  }
}

}  // namespace

GetCode zop_read_connect(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length,
                         ConnectMode mode, bool* skip) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_read_connect");
  switch (mode) {
    case kConnectFunctionName:
      return read_function_name(*connection, *descriptor, length);
    case kConnectSignOn:
      return zop_read_connect_part(handle, id, length, skip);
    case kConnectData:
      return zop_read_connect_data(handle, id, length, skip);
    case kConnectSignOnMode:
      descriptor->sign_on_mode2 |= id == kIdSignOnMode2;
      descriptor->sign_on_mode3 |= id == kIdSignOnMode3;
      break;
    case kConnectIgnored:
    case kConnectIgnoredMark:
      break;
  }
  *skip = true;
  return ZOPGET_OK;
}

GetCode zop_read_connect_data(ZOP_HANDLE handle, u32 id, u32 length, bool* skip) {
  ZopCntl* found = zop_get_cntl(handle);
  if (!found) return not_referenced(handle, u"zop_read_connect_data");
  ZopCntl& connection = *found;
  switch (id) {
    case kIdEnqueueKey:
      return pass_text<33>(connection, length, zop_set_trans_id);
    case kIdClientId:
    case kIdExtendedClientId:
      return read_client_id(connection, id, length);
    case kIdExecutionTime:
      return read_execution_time(handle, id, length);
    case kIdExecutionTimeInteger:
      if (length == sizeof(u32)) return read_execution_time(handle, id, length);
      break;
    case kIdPasswordState:
      if (connection.role != kRoleClient) break;
      if (std::exchange(connection.logon.password_state_known, true) || length == 0) break;
      return read_integer(handle, length, &connection.logon.password_state);
    case kIdObjectList:
      if (length % sizeof(Uuid) == 0) return read_owned(connection, connection.object_ids, length);
      break;
    case kIdXmlOptions:
      if (length == 1) return read_xml_options(connection);
      break;
    case kIdDeltaOff:
      connection.delta.off = true;
      break;
    default:
      return read_identity(connection, id, length, skip);
  }
  *skip = true;
  return ZOPGET_OK;
}

GetCode ox_zopcheck_uuid(ZOP_HANDLE handle, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zopcheck_uuid");
  Uuid received;
  u32 count;
  if (const GetCode failure = read_bytes(handle, length, received, &count)) return failure;
  const i32 leniency = zop_settings.no_uuid_check;
  if (leniency == kUuidsUnchecked) return ZOPGET_OK;

  UuidText text;
  if (!std::exchange(connection->has_uuid, true)) {
    connection->uuid = received;
    ZOP_TRACE(*connection, u"UUID: ox_zopcheck_uuid take uuid over %s\n",
              zop_format_uuid(received, text, connection));
    return ZOPGET_OK;
  }
  ZOP_TRACE(*connection, u"UUID: ox_zopcheck_uuid compare uuid's %s\n",
            zop_format_uuid(received, text, connection));
  if (std::equal(received.begin(), received.begin() + count, connection->uuid.begin())) {
    return ZOPGET_OK;
  }
  report_other_uuid(*connection, received);
  return leniency == 0 ? ZOPGET_INVALID : ZOPGET_OK;
}

GetCode ox_zopsetguicp(ZOP_HANDLE handle, ZopRecvDesc*, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) {
    zop_error_printf(handle, u"ZOP Error %s> handle [%u] not referenced", u"ox_zopsetguicp",
                     handle);
    return ZOPGET_NO_HANDLE;
  }
  CodePage& page = connection->partner.front_end_code_page;
  return zop_getdata_buffer(handle, page.data(), sizeof page, ZOPTYPE_CHAR, length, nullptr);
}

GetCode ox_zopset_mdmpcplist(ZOP_HANDLE handle, u32 length) {
  constexpr VEM_UC kName[] = u"ox_zopset_mdmpcplist";
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, kName);
  PartnerIdentity& partner = connection->partner;
  partner.code_page_list_complete = false;
  zop_release(partner.code_page_list);
  const GetCode result = read_owned(*connection, partner.code_page_list, length);
  if (result == ZOPGET_OK) partner.code_page_list_complete = true;
  if (result == ZOPGET_NO_MEMORY) {
    zop_error_printf(handle, u"ZOP Error> %s [%u] could not alloc %u bytes for mdmp_cp_list", kName,
                     handle, length);
  }
  return result;
}

GetCode zop_read_partner_flag(ZOP_HANDLE handle, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_read_partner_flag");
  return read_bytes(handle, length, {&connection->partner.flag, 1});
}

GetCode ox_zopidle_timeout(ZOP_HANDLE handle, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zopidle_timeout");
  return zopget_read(*connection, nullptr, length);
}

GetCode ox_zopReceiveSso2String(ZOP_HANDLE handle, u32 length) {
  constexpr VEM_UC kName[] = u"ox_zopReceiveSso2String";
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, kName);
  zop_release(connection->logon.ticket);
  const GetCode result = read_owned(*connection, connection->logon.ticket, length);
  if (result == ZOPGET_NO_MEMORY) {
    ZOP_TRACE(handle, u"Error %s> could not alloc memory for sso2 string\n\n", kName);
  }
  return result;
}
