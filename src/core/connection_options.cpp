#include "core/connection_options.h"

#include "base/release.h"
#include "core/connection_errors.h"
#include "core/connection_table.h"
#include "core/io_trace.h"
#include "core/settings.h"
#include "core/trace_files.h"
#include "core/transport_drivers.h"
#include "core/uuids.h"
#include "languages/partner_code_page.h"
#include "text/character_classes.h"
#include "text/digits.h"
#include "text/fields.h"
#include "text/text_case.h"
#include "trace/trace.h"

namespace {

enum PartnerBit : u32 {
  kBitDeltaOff = 0x1,
  kBitStatistics = 0x2,
  kBitNoCompression = 0x4,
  kBitSharedMemory = 0x10,
  kBitDeltaTrace = 0x80,
  kBitLanguageCodePage = 0x200,
  kBitExtendedDebugger = 0x400,
};

// The bits that only pass through to LogonOptions::others.
constexpr struct {
  u32 bit;
  u32 sets;
  u32 clears = 0;
} kLogonOptionBits[] = {{0x8, 0x2}, {0x20, 0x4}, {0x40, 0x8, 0x10}, {0x800, 0x80}, {0x1000, 0x100}};

bool is_on(VEM_UC option) { return option != u' '; }

void take_logon(LogonData& logon, const ZopOpenInfo& info, bool keep_case) {
  zop_copy_trimmed_field(logon.user, info.user, std::size(info.user), keep_case);
  set_text(logon.client, up_to_blank(text_of(info.client)));
  logon.language[0] = info.language;
  if (info.password[0] != u' ') {
    zop_copy_trimmed_field(logon.password, info.password, std::size(info.password), keep_case);
  }
  logon.scramble_password = !is_on(info.plain_password);
}

void take_switches(ZopCntl& connection, const ZopOpenInfo& info) {
  std::ranges::transform(info.switches, connection.switches, is_on);
  connection.traced = is_on(info.trace) || zop_traces_all_bytes();
  connection.qap_protected = is_on(info.qap_protected);
  connection.delta.off |= is_on(info.delta_off);
  connection.wide_area |= info.wide_area == u'Y';
  connection.option[0] = info.option;
}

void take_char_size(ZopCntl& connection, VEM_UC size) {
  if (size == u'1' || size == u' ') {
    zop_set_partner_char_size(connection, 1);
    GetCodePage(kPagePartner, connection.format.code_page.data());
  } else if (size == u'2' || size == u'4') {
    zop_set_partner_char_size(connection, static_cast<u8>(size - u'0'));
  }
}

void take_conversion(ZopCntl& connection, const ZopOpenInfo& info) {
  ConversionOptions& conversion = connection.conversion;
  const VEM_UC choice = toupperU16(info.conversion_errors);
  zop_use_default_conversion(connection);
  if (connection.format.char_size != sizeof(VEM_UC)) conversion.replacement = u'#';
  if (choice == u'D') conversion.ignore_errors = 0;
  if (choice != u'X') return;
  conversion.ignore_errors = 1;
  const u32 given = leading_digits(text_of(info.replacement), 16);
  if (given != 0) conversion.replacement = given;
}

void use_code_page_of_language(ZopCntl& connection) {
  connection.language_code_page = true;
  VEM_UC* page = connection.format.code_page.data();
  if (const u32 result =
          rscpLCgetCtry(page, connection.logon.language[0], page, connection.partner.system_id)) {
    TRACE(2, u"ZOP Error> ignore bitmask 0x200 in %s [%u] rscpLangCPListGetCPtry failed (%u)",
          u"read_bitmask", connection.handle, result);
  }
}

}  // namespace

i32 zopio_setopt(ZopCntl* connection, const ZopOpenInfo* info, const ZopOpenOptions* options) {
  PartnerIdentity& partner = connection->partner;
  set_text(partner.host, up_to_blank(options ? text_of(options->host) : text_of(info->host)));
  partner.tp_host_length = set_text(partner.tp_host, up_to_blank(text_of(info->tp_host)));
  partner.system_number = zop_system_number(*info);
  take_logon(connection->logon, *info, options && options->keep_case != 0);
  take_switches(*connection, *info);
  take_char_size(*connection, info->partner_char_size);
  take_conversion(*connection, *info);
  read_bitmask(connection, info);
  return 0;
}

void read_bitmask(ZopCntl* connection, const ZopOpenInfo* info) {
  const u32 mask = zop_parse_partner_bitmask(info);
  if (mask & kBitDeltaOff) connection->delta.off = true;
  if (mask & kBitStatistics) zop_request_statistics(*connection);
  if (mask & kBitNoCompression || zop_settings.no_compress) connection->no_compression = true;
  if (mask & kBitSharedMemory) connection->type = kTypeSharedMemory;
  if (mask & kBitExtendedDebugger) connection->logon_options.extended_debugger = true;
  if (mask & kBitDeltaTrace) connection->delta.trace_level = 2;
  if (mask & kBitLanguageCodePage) use_code_page_of_language(*connection);
  u32& others = connection->logon_options.others;
  for (const auto& [bit, sets, clears] : kLogonOptionBits) {
    if (mask & bit) others = (others & ~clears) | sets;
  }
}

u32 zop_parse_partner_bitmask(const ZopOpenInfo* info) {
  return leading_digits(without_leading_blanks(text_of(info->bitmask)), 16);
}

u16 zop_system_number(const ZopOpenInfo& info) {
  return static_cast<u16>(leading_digits(without_leading_blanks(text_of(info.system_number)), 10));
}

void zop_set_partner_char_size(ZopCntl& connection, u8 size) {
  connection.format.char_size = connection.format.first_char_size = size;
}

void zop_use_default_conversion(ZopCntl& connection) {
  connection.conversion.ignore_errors = zop_settings.ignore_conversion_errors & 3;
  connection.conversion.replacement = zop_settings.replacement_char;
}

void zop_request_statistics(ZopCntl& connection) {
  const i32 level = zop_settings.statistics_level;
  connection.statistics.stat_level = level > 1 ? level & 3 : kStatisticsInTrace;
}

void zop_use_default_statistics(ZopCntl& connection) {
  connection.statistics.stat_level = 0;
  if (zop_settings.statistics_level > 1) zop_request_statistics(connection);
}

u32 zop_drv_option(ZOP_HANDLE handle, u32 option, u32 value) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return value;
  const auto negotiate = zop_driver(*connection).option;
  const u32 agreed = negotiate ? negotiate(&connection->driver, option, value) : value;
  if (option == kOptionHandshakeToSend) connection->handshake_sent = agreed;
  if (option == kOptionHandshakeReceived) connection->handshake_received = value;
  if (!connection->no_compression) return agreed;
  TRACE(2, u"ZOP> disable LZH compression\n");
  return agreed & ~kAllowsCompression;
}

IoCode zop_get_option7(ZOP_HANDLE handle, bool* full_lengths) {
  const ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return zop_report_bad_handle(handle);
  *full_lengths = connection->full_lengths;
  return ZOPIO_OK;
}

bool zop_delta_enabled(ZOP_HANDLE handle) {
  bool enabled = false;
  zop_get_delta_enabled(handle, &enabled);
  return enabled;
}

IoCode zop_get_delta_enabled(ZOP_HANDLE handle, bool* enabled) {
  const ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  *enabled = !connection->delta.off;
  return ZOPIO_OK;
}

bool zop_message_end_reset(ZopCntl* connection) {
  if (connection->handshake_received == 0) connection->state.message_started = false;
  return connection->state.message_started;
}

VEM_UC* zop_format_uuid(const Uuid& uuid, VEM_UC (&text)[39], const ZopCntl* connection) {
  Uuid shown = uuid;
  if (connection && connection->role == kRoleServer && connection->format.byte_order_differs) {
    std::reverse(&shown[0], &shown[4]);
    std::swap(shown[4], shown[5]);
    std::swap(shown[6], shown[7]);
  }
  return zop_uuid_format(shown, text);
}

i32 zop_fixed_code_page(u32 purpose, VEM_UC* digits) {
  if (!digits) return 2;
  std::ranges::copy(
      purpose == kPagePartner ? zop_settings.system_code_page.get() : code_page_of(u"4103"),
      digits);
  return 0;
}

i32 GetCodePage(u32 purpose, VEM_UC* digits) {
  static constexpr const VEM_UC* kNames[] = {u"DEFAULT", u"LOGIN", u"CURRENT", u"FRONT", u"PCS"};
  const i32 result = zop_fixed_code_page(purpose, digits);
  if (result == 0 && zop_traces_all()) {
    zop_trace_printf_l3(u"%c-GetCodePage (%s-CP) rc = %d: %.4s\n", u'L',
                        purpose < std::size(kNames) ? kNames[purpose] : u"??", result, digits);
  }
  return result;
}

void zop_copy_until_blank(VEM_UC* target, const VEM_UC* field, u32 n) {
  wordcpyU16(target, field, static_cast<i32>(n));
}

void zop_copy_trimmed_field(VEM_UC* target, const VEM_UC* field, u32 n, bool keep_case) {
  rtrimcpyU16(target, field, static_cast<i32>(n));
  if (!keep_case) struprU16(target);
}

const VEM_UC* zop_io_build_id() { return kLibraryBuild; }
