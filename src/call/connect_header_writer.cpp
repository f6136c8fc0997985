#include "call/connect_header_writer.h"

#include <utility>

#include "base/big_endian.h"
#include "call/call_hooks.h"
#include "call/small_containers.h"
#include "call/table_deltas.h"
#include "call/travelling_ids.h"
#include "core/call_statistics.h"
#include "core/connection_lifecycle.h"
#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/trace_files.h"
#include "core/transport_drivers.h"
#include "tables/platform_description.h"

namespace {

constexpr u32 kOfferedHandshake = 0x020B;
constexpr u32 kAsksForVersion3 = 0x100;  // of a handshake
constexpr u8 kOneByteForm = 1;
constexpr u8 kTwoByteForm = 5;
constexpr u32 kControlHeaderWritten = 3;  // for the driver of a front end
constexpr u32 kSignOnMode2 = 2;

IoCode put_empty_if(bool wanted, ZOP_HANDLE handle, u16 id) {
  return wanted ? put_empty(handle, id) : ZOPIO_OK;
}

TextView field_of(const VEM_UC* record, SystemInfoField field) {
  return {record + field.offset, field.length};
}

// ---- How this side writes its data -------------------------------------------------------------

u8* store_digits(u8* place, const CodePage& page) {
  for (size_t i = 0; i < page.size(); ++i) place[i] = static_cast<u8>(page[i] - u'0');
  return place + page.size();
}

IoCode put_formats(ZopCntl& connection, u32 handshake) {
  const bool two_bytes = connection.format.char_size == sizeof(VEM_UC);
  const CodePage& page = two_bytes ? connection.own_code_page : connection.format.code_page;
  u8 header[8] = {handshake & kAsksForVersion3 ? u8{3} : u8{1}, kOwnByteOrder, kOwnFloatFormat,
                  two_bytes ? kTwoByteForm : kOneByteForm};
  store_digits(header + 4, page);
  if (!two_bytes && !connection.format.packing_agreed) connection.compression_level = handshake;
  ZOP_TRACE(connection, u"Send ZOPHEADER: %02X/%s/%s/%s/%.4s\n", u32{header[0]},
            kOwnByteOrder == 1 ? u"LIT" : u"BIG", u"IEEE", two_bytes ? u"SPACE-U2" : u"SPACE",
            page.data());
  return ox_zopput(connection.handle, kIdProtocolHeader, header, sizeof header);
}

IoCode put_unicode_header(const ZopCntl& connection) {
  const ConversionOptions& conversion = connection.conversion;
  const bool ignores = conversion.ignore_errors != 0;
  const u32 replacement =
      conversion.replacement != 0 ? conversion.replacement : zop_settings.replacement_char.get();
  u8 header[11];
  u8* place = store_digits(header, connection.own_code_page);
  *place++ = ignores;
  *place++ = conversion.ignore_tunnel_errors;
  *place++ = sizeof(VEM_UC);
  put32(place, replacement);
  const auto treatment = [](bool ignore) { return ignore ? u"IGNORE" : u"REJECT"; };
  ZOP_TRACE(connection, u"Send UNICODE-ZOPHEADER: cp:%.4s/ce:%s/te:%s/cs:%d/rc:0x%08X\n",
            connection.own_code_page.data(), treatment(ignores),
            treatment(conversion.ignore_tunnel_errors), u32{sizeof(VEM_UC)}, replacement);
  return ox_zopput(connection.handle, kIdUnicodeHeader, header, sizeof header);
}

// ---- Who it is ---------------------------------------------------------------------------------

IoCode put_kind_and_releases(ZopCntl& connection, const VEM_UC* system) {
  const ZOP_HANDLE handle = connection.handle;
  if (connection.own_kind[0] == 0) set_text(connection.own_kind, u"3");
  if (const IoCode failure = put_text(handle, kIdSystemKind, text_of(connection.own_kind))) {
    return failure;
  }
  set_text(connection.own_release, field_of(system, kInfoRelease));
  if (const IoCode failure = put_text(handle, kIdRelease, field_of(system, kInfoRelease))) {
    return failure;
  }
  return put_text(handle, kIdKernelRelease, field_of(system, kInfoKernelRelease));
}

bool tells_own_name(const ZopCntl& connection) {
  if (connection.type == kTypePlayback) return connection.state.opened;
  return zop_type_tells_own_name(connection.type);
}

// ---- Sign-on -----------------------------------------------------------------------------------

IoCode put_user(const ZopCntl& connection) {
  const TextView user = text_of(connection.logon.user);
  return user.empty() ? ZOPIO_OK : put_text(connection.handle, kIdUser, user);
}

IoCode put_password(const ZopCntl& connection) {
  const TextView password = text_of(connection.logon.password);
  if (!connection.partner.is_application_server || password.empty()) return ZOPIO_OK;
  if (!connection.logon.scramble_password) {
    return put_text(connection.handle, kIdPassword, password);
  }
  return ox_zopscrput_string(connection.handle, kIdScrambledPassword, password.data(),
                             bytes_in(password));
}

IoCode put_external_identity(ZopCntl& connection) {
  LogonData& logon = connection.logon;
  if (const IoCode failure =
          zop_put_once(connection, kIdExternalIdentity, logon.external_identity)) {
    return failure;
  }
  VEM_UC kind[2];
  set_padded(kind, text_of(logon.external_identity_kind));
  return put_text(connection.handle, kIdExternalIdentityKind, {kind, std::size(kind)});
}

// The first proof of who signs on that the connection has.
IoCode put_credentials(ZopCntl& connection) {
  LogonData& logon = connection.logon;
  if (logon.ticket.length != 0) return zop_put_once(connection, kIdLogonTicket, logon.ticket);
  if (logon.external_identity.length != 0) {
    if (const IoCode failure = put_external_identity(connection)) return failure;
    return put_user(connection);
  }
  if (logon.certificate.length != 0) {
    if (const IoCode failure = zop_put_once(connection, kIdCertificate, logon.certificate)) {
      return failure;
    }
    return put_user(connection);
  }
  if (const IoCode failure = put_user(connection)) return failure;
  return put_password(connection);
}

IoCode put_client_and_language(const ZopCntl& connection) {
  const ZOP_HANDLE handle = connection.handle;
  const LogonData& logon = connection.logon;
  if (const IoCode failure = put_text(handle, kIdClient, text_of(logon.client))) return failure;
  if (const OwnedText& alias = logon.alias_user; alias.length != 0) {
    if (const IoCode failure = put_text(handle, kIdAliasUser, {alias.data, alias.length})) {
      return failure;
    }
  }
  return put_text(handle, kIdLanguage, text_of(logon.language));
}

}  // namespace

bool zop_sends_uuid(const ZopCntl& connection) {
  return connection.has_uuid && zop_settings.no_uuid_check < 2;
}

bool zop_is_wide_area(const ZopCntl& connection) {
  return connection.wide_area || zop_type_wide_area(connection.type);
}

IoCode zop_put_message_start(ZOP_HANDLE handle) {
  if (const IoCode failure = zop_put_connect_header(handle)) return failure;
  return zop_put_convert_flag(handle);
}

IoCode zop_put_connect_header(ZOP_HANDLE handle) {
  if (const IoCode failure = zop_put_protocol_header(handle, nullptr)) return failure;
  if (const IoCode failure = zop_put_connect_data(handle)) return failure;
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;

  const TextView destination(connection->destination, std::size(connection->destination));
  if (const IoCode failure = put_text(handle, kIdDestination, destination)) return failure;
  if (const IoCode failure = zopext_connect(handle)) return failure;
  if (const IoCode failure = put_empty_if(zop_is_wide_area(*connection), handle, kIdWideArea)) {
    return failure;
  }
  if (const IoCode failure = send_zopuuid(handle)) return failure;
  if (const IoCode failure =
          put_empty_if(connection->statistics.stat_level >= 2, handle, kIdStatisticsRequest)) {
    return failure;
  }
  const auto put_own_name = zop_call_hooks.put_own_name;
  return put_own_name && tells_own_name(*connection) ? put_own_name(handle) : ZOPIO_OK;
}

IoCode zop_put_convert_flag(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  if (!connection->conversion.set_by_program) return ZOPIO_OK;
  // Copies of tables were converted the other way. The partner's changes count until it is told.
  if (!connection->delta.off) delta_detach_head(handle);
  connection->delta.off = true;
  return put_byte(handle, kIdConvertFlag, connection->conversion.off);
}

IoCode zop_put_protocol_header(ZOP_HANDLE handle, u32* handshake) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  const u32 agreed = zop_drv_option(handle, kOptionHandshakeToSend, kOfferedHandshake);
  if (const IoCode failure = put_formats(*connection, agreed)) return failure;
  if (const IoCode failure = put_numbers(handle, kIdHandshake, agreed)) return failure;
  if (const IoCode failure = put_unicode_header(*connection)) return failure;
  if (connection->type == kTypeFrontEnd) {
    if (const i32 failure = ox_zopdrvctl(handle, kControlHeaderWritten, 0, 0, 0, nullptr)) {
      return static_cast<IoCode>(failure);
    }
  }
  if (handshake) *handshake = agreed;
  return ZOPIO_OK;
}

IoCode zop_put_connect_data(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  const VEM_UC* system = ox_GetSysFormat();
  if (const TextView address = field_of(system, kInfoIpAddress); address[0] != u' ') {
    zop_stx_set_ip(handle, address.data(), units_in(address));
    if (const IoCode failure = put_text(handle, kIdAddress, address)) return failure;
  }
  if (const IoCode failure = put_kind_and_releases(*connection, system)) return failure;
  const TextView host = field_of(system, kInfoOwnName);
  if (host[0] <= u' ') return ZOPIO_OK;
  zop_stx_set_own_dest(handle, host.data(), units_in(host));
  return put_text(handle, kIdHost, host);
}

IoCode send_zopuuid(ZOP_HANDLE handle) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  if (!zop_sends_uuid(*connection)) return ZOPIO_OK;
  VEM_UC text[39];
  ZOP_TRACE(handle, u"UUID: send_zopuuid %s\n",
            zop_format_uuid(connection->uuid, text, connection));
  return ox_zopput(handle, kIdUuid, connection->uuid.data(), sizeof connection->uuid);
}

IoCode zop_put_front_end_code_page(ZOP_HANDLE handle, const CodePage& page) {
  return put_text(handle, kIdFrontEndCodePage, {page.data(), page.size()});
}

IoCode zop_connect_signon(ZOP_HANDLE handle, u32 mode) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  LogonData& logon = connection->logon;
  if (logon.trusted.kind != 0 && logon.trusted.put_identity) {
    if (const i32 failure = logon.trusted.put_identity(handle)) return static_cast<IoCode>(failure);
  }
  if (const IoCode failure = put_credentials(*connection)) return failure;
  if (const IoCode failure =
          put_empty_if(std::exchange(logon.wants_ticket, false), handle, kIdIssuedTicket)) {
    return failure;
  }
  if (const IoCode failure = put_client_and_language(*connection)) return failure;
  if (const IoCode failure = zopext_connect(handle)) return failure;
  if (const IoCode failure = put_empty_if(mode == kSignOnMode2, handle, kIdSignOnMode2)) {
    return failure;
  }
  if (const IoCode failure = put_byte(handle, kIdPartnerFlag, !connection->switches[2])) {
    return failure;
  }
  const u8 xml_options = connection->xml_options;
  return xml_options != 0 ? put_byte(handle, kIdXmlOptions, xml_options) : ZOPIO_OK;
}

IoCode zop_put_once(ZopCntl& connection, u16 id, OwnedText& credential) {
  // Taken out first: a failed write may close the connection, which frees what it holds.
  struct Taken {
    OwnedText text;
    ~Taken() { zop_release(text); }
  } taken = {std::exchange(credential, {})};
  return put_text(connection.handle, id, {taken.text.data, taken.text.length});
}
