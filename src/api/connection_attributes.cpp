#include "api/connection_attributes.h"

#include <cstddef>

#include "api/library_start_stop.h"
#include "call/api_entry.h"
#include "call/iso_languages.h"
#include "core/last_error.h"
#include "core/playback_driver.h"
#include "core/thread_block.h"
#include "core/transport_drivers.h"
#include "text/formatted_text.h"

namespace {

static_assert(offsetof(ZOP_ATTRIBUTES, systnr) == 267 * 2 &&
              offsetof(ZOP_ATTRIBUTES, trace) == 298 * 2 &&
              offsetof(ZOP_ATTRIBUTES, role) == 312 * 2 &&
              offsetof(ZOP_ATTRIBUTES, password_state) == 339 * 2 &&
              offsetof(ZOP_ATTRIBUTES, program_name) == 352 * 2);

constexpr VEM_UC kEarlierSystem = u'2';
constexpr VEM_UC kSystem = u'3';

void put_code_page(VEM_UC* target, const CodePage& page) {
  *std::ranges::copy(page, target).out = 0;
}

template <std::size_t N>
void set_blanks(VEM_UC (&field)[N]) {
  std::fill_n(field, N - 1, u' ');
}

VEM_UC password_letter(const ZopCntl& connection) {
  if (connection.partner.kind[0] != kSystem || !connection.logon.password_state_known) return u' ';
  const i32 state = connection.logon.password_state;
  if (state == 1 || state == 2) return u'M';
  if (state == -1 || state == -2) return u'N';
  return state == 0 ? u'O' : u' ';
}

void describe_system(ZOP_ATTRIBUTES& record, const PartnerIdentity& partner) {
  const VEM_UC kind = partner.kind[0];
  set_blanks(record.systnr);
  if (kind == kSystem) {
    snprintfTruncU16(record.systnr, std::size(record.systnr), u"%02d", partner.system_number);
  }
  TextView id = text_of(partner.system_id);
  if (kind == kEarlierSystem && is_unset(partner.system_id)) id = text_of(partner.host);
  set_text(record.sysid, kind == kSystem || kind == kEarlierSystem ? id : u"(extern)");
}

void describe_logon(ZOP_ATTRIBUTES& record, const ZopCntl& connection, const LogonData& logon) {
  const VEM_UC kind = connection.partner.kind[0];
  if (kind != kSystem && kind != kEarlierSystem) {
    set_blanks(record.client);
    set_blanks(record.user);
    set_blanks(record.language);
    set_blanks(record.iso_language);
    return;
  }
  // The two belong together: the client of one and the user of the other would be a third person.
  const ZopCallStatistics& told = connection.statistics;
  const bool names_caller = connection.role != kRoleClient && !is_unset(told.caller);
  set_text(record.client, names_caller ? text_of(told.caller_client) : text_of(logon.client));
  set_text(record.user, names_caller ? text_of(told.caller) : text_of(logon.user));
  set_text(record.language, text_of(logon.language));
  zop_key_to_iso_lang(record.language, record.iso_language);
}

void describe_format(ZOP_ATTRIBUTES& record, const ZopCntl& connection) {
  const PartnerFormat& format = connection.format;
  put_code_page(record.own_codepage, connection.own_code_page);
  put_code_page(record.header_codepage, format.header_code_page);
  put_code_page(record.header_codepage2, format.unicode_header_code_page);
  put_code_page(record.partner_codepage, format.code_page);
  record.partner_char_size[0] = u'0' + format.first_char_size;
}

void describe(ZOP_ATTRIBUTES& record, const ZopCntl& connection, const ZopCntl& outer) {
  const PartnerIdentity& partner = connection.partner;
  u32 host_units;
  const VEM_UC* const own_host = zop_init_hook_slot(&host_units);
  set_text(record.dest, up_to_blank(text_of(outer.partner.name)));
  set_text(record.own_host, text_within(own_host, host_units));
  set_text(record.partner_host, text_of(partner.host));
  describe_system(record, partner);
  describe_logon(record, connection, outer.logon);
  describe_format(record, connection);
  record.trace[0] = zop_is_trace_on(connection) ? u'X' : u' ';
  record.role[0] = connection.role;
  record.own_kind[0] = connection.own_kind[0];
  set_text(record.own_release, text_of(connection.own_release));
  record.partner_type[0] = partner.kind[0];
  set_text(record.partner_release, text_of(partner.release));
  set_text(record.kernel_release, text_of(partner.kernel_release));
  if (ZopCntl* const carrier = zop_carrier_of(connection.handle)) {
    set_text(record.conversation_id, zop_driver_text(zop_driver_info(*carrier)).data());
  }
  record.password_state[0] = password_letter(connection);
  store_text(record.program_name, std::size(record.program_name),
             text_of(connection.statistics.remote_program_id), 0);
}

}  // namespace

ZOP_HANDLE zopOrgHandle(ZOP_HANDLE handle) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return handle;
  const ZOP_HANDLE outer = connection->outer_handle != 0 ? connection->outer_handle : handle;
  ZOP_TRACE(handle, u"\n  >>>> zopOrgHandle [%u]\n", handle);
  ZOP_TRACE(handle, u"\n  <<<< zopOrgHandle returned [%u]\n", outer);
  return outer;
}

ZOP_RC ZopGetAttributesU(ZOP_HANDLE handle, ZOP_ATTRIBUTES* attributes) {
  const CurrentConnection current(handle, TurnFor::kLook);
  if (attributes == nullptr) {
    zop_note_refusal(u"ZopGetAttributes: the record is missing");
    return ZOP_FAILURE;
  }
  *attributes = {};
  ZopCntl* const connection = zop_get_globals() != nullptr ? zop_get_cntl(handle) : nullptr;
  if (connection == nullptr) {
    zop_error_printf(handle, u"ZopGetAttributes: Invalid handle [%u]", handle);
    zop_refuse(handle, ZOP_INVALID_HANDLE);
    return ZOP_FAILURE;
  }
  if (!zop_is_initialized()) {
    zop_error_printf(handle, u"ZopGetAttributes [%u]: Not initialized", handle);
    return ZOP_FAILURE;
  }
  ZOP_TRACE(handle, u"\n>>> ZopGetAttributes [%u] ...\n", handle);
  if (!zop_owner_check(handle)) {
    ZOP_TRACE(handle, u"\n<*  ZopGetAttributes [%u] NOT_OWNER *>\n", handle);
    return ZOP_FAILURE;
  }
  const ZopCntl* const outer = zop_get_cntl(zopOrgHandle(handle));
  if (outer == nullptr) {
    ZOP_TRACE(handle, u"\n<* ZopGetAttributes [%u] failed \n", handle);
    ZOP_TRACE(handle, u"ZopGetAttributes: Invalid tzop from handle [%u]\n", handle);
    return ZOP_FAILURE;
  }
  describe(*attributes, *connection, *outer);
  ZOP_TRACE(handle, u"\n<* ZopGetAttributes [%u] successfull \n", handle);
  return ZOP_OK;
}

// ---- The program's own data ---------------------------------------------------------------------

ZOP_RC ZopAttachContextU(ZOP_HANDLE connection, ZOP_ON_HANDLE on_close, ZOP_ON_HANDLE on_free,
                         void* context) {
  const ApiEntry entry(connection, u"ZopAttachContext");
  if (entry.refusal) return entry.answer(entry.refusal);
  return entry.answer(zop_attach_context(entry.connection, on_close, on_free, context));
}

ZOP_RC ZopGetAttachedContextU(ZOP_HANDLE connection, void** context, uint32_t* inherited) {
  const ApiEntry entry(connection, u"ZopGetAttachedContext", kOnlyLooks);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (inherited != nullptr) *inherited = 0;
  const ZOP_RC rc = zop_get_attached_context(entry.connection, context);
  if (rc != ZOP_FAILURE) return entry.answer(rc);
  const ZopCntl* const outer = zop_get_cntl(ox_ZopPlaybackOrgHandle(connection));
  if (zop_get_attached_context(outer, context) != ZOP_OK) return entry.answer(ZOP_FAILURE);
  if (inherited != nullptr) *inherited = 1;
  return entry.answer(ZOP_OK);
}

ZOP_RC ZopDetachContextU(ZOP_HANDLE connection, ZOP_ON_HANDLE* on_close, ZOP_ON_HANDLE* on_free,
                         void** context) {
  const ApiEntry entry(connection, u"ZopDetachContext");
  if (entry.refusal) return entry.answer(entry.refusal);
  return entry.answer(zop_detach_context(entry.connection, on_close, on_free, context));
}

// ---- Code pages ---------------------------------------------------------------------------------

ZOP_RC ZopSetCodePageU(ZOP_HANDLE handle, const VEM_UC* code_page) {
  const CurrentConnection current(handle);
  const auto refuse = [](ZOP_RC code) { return zop_with_reason(u"ZopSetCodePage", code); };
  if (!zop_is_initialized()) return ZOP_NOT_INITIALIZED;
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return refuse(ZOP_INVALID_HANDLE);
  if (!zop_owner_check(handle)) return refuse(ZOP_NOT_OWNER);
  if (code_page == nullptr) return refuse(ZOP_INVALID_PARAMETER);

  PartnerFormat& format = connection->format;
  const TextView text = code_page;
  if (text.starts_with(u'*')) {
    ZOP_TRACE(handle, u"\n>>> [%d] ZopSetCodePage identical to ZOP-partner \n", handle);
    if (format.header_received) format.code_page = format.header_code_page;
  } else {
    ZOP_TRACE(handle, u"\n>>> [%d] ZopSetCodePage (%.4s)...\n", handle, code_page);
    CodePage& page = format.code_page;
    if (text.size() > page.size()) return refuse(ZOP_INVALID_PARAMETER);
    page.fill(u'0');
    std::ranges::copy_backward(text, page.end());
  }
  connection->state.message_started = false;
  return ZOP_OK;
}

ZOP_RC ZopGetCodePagesInfoU(ZOP_HANDLE connection, VEM_UC own[ZOP_CODE_PAGE_UNITS],
                            VEM_UC header[ZOP_CODE_PAGE_UNITS], VEM_UC partner[ZOP_CODE_PAGE_UNITS],
                            VEM_UC* replacement, uint32_t* error_mode,
                            uint32_t* partner_char_size) {
  const ApiEntry entry(connection, u"ZopGetCodePagesInfo", kOnlyLooks);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (!own || !header || !partner || !replacement || !error_mode || !partner_char_size) {
    return entry.answer(ZOP_INVALID_PARAMETER);
  }
  const ZopCntl& block = *entry.connection;
  put_code_page(own, block.own_code_page);
  put_code_page(header, block.format.unicode_header_code_page);
  put_code_page(partner, block.format.code_page);
  *replacement = static_cast<VEM_UC>(block.conversion.replacement);
  *error_mode = block.conversion.ignore_errors;
  *partner_char_size = block.format.first_char_size;
  return ZOP_OK;
}
