#include "call/partner_format_reader.h"

#include "base/big_endian.h"
#include "call/table_deltas.h"
#include "call/value_reader.h"
#include "core/playback_driver.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "tables/platform_description.h"

namespace {

constexpr u8 kLatestVersion = 3;

// Places in the protocol header, and in the Unicode header, which begins with its code page.
enum HeaderByte { kVersionAt, kByteOrderAt, kFloatFormatAt, kCharacterFormAt, kCodePageAt };
enum UnicodeByte { kIgnoreErrorsAt = 4, kIgnoreTunnelErrorsAt, kCharSizeAt, kReplacementAt };

constexpr const VEM_UC* kByteOrders[] = {u"???", u"LIT", u"BIG"};
constexpr const VEM_UC* kFloatFormats[] = {u"????", u"IEEE", u"\\370"};
constexpr const VEM_UC* kCharacterForms[] = {u"",     u"SPACE",    u"LZ",      u"(SPACE)",
                                             u"(LZ)", u"SPACE-U2", u"SPACE-U4"};
constexpr u8 kCharSizeOfForm[] = {0, 1, 0, 0, 0, 2, 4};  // 0: not spoken

// The first entry stands for all unknown codes.
template <class T, std::size_t N>
T entry_of(const T (&table)[N], u8 code) {
  return table[code < N ? code : 0];
}

const VEM_UC* treatment(u8 ignore) { return ignore != 0 ? u"IGNORE" : u"REJECT"; }

CodePage code_page_at(const u8* digits) {
  CodePage page;
  for (VEM_UC& unit : page) unit = static_cast<VEM_UC>(u'0' + *digits++);
  return page;
}

// The calls of a unit come from the partner that has brought the unit. It may come back to a page
// as often as it likes.
GetCode allow_code_page(ZOP_HANDLE handle, const CodePage& page) {
  ZopCntl* const carrier = zop_carrier_of(handle);
  if (!carrier) return ZOPGET_NO_HANDLE;
  auto& all_named = carrier->format.named_code_pages;
  for (CodePage& named : all_named) {
    if (named == CodePage{}) named = page;
    if (named == page) return ZOPGET_OK;
  }
  zop_set_message(u"The partner names more than %I64u code pages", u64{all_named.size()});
  return ZOPGET_INVALID_PROTOCOL;
}

void note_other_code_page(ZopCntl& connection) {
  connection.state.message_started = false;
  if (connection.format.first_char_size != 1) return;
  ZOP_TRACE(connection, u"***My Peer is an ASCII build in UNICODE Tunneling mode\n");
  connection.format.tunnels_unicode = true;
}

void compare_with_own_format(ZopCntl& connection) {
  PartnerFormat& format = connection.format;
  format.byte_order_differs = format.byte_order != kOwnByteOrder;
  format.float_format_differs = format.byte_order_differs || format.float_format != kOwnFloatFormat;
  format.code_page_differs = format.header_code_page != connection.own_code_page;
  format.needs_conversion = format.float_format_differs || format.code_page_differs;
}

}  // namespace

GetCode zop_read_protocol_header(ZOP_HANDLE handle, u32 length) {
  u8 header[8];
  if (const GetCode failure = read_bytes(handle, length, header)) return failure;
  return zop_check_protocol_header(handle, header);
}

GetCode zop_check_protocol_header(ZOP_HANDLE handle, const u8* header) {
  constexpr VEM_UC kName[] = u"zop_check_protocol_header";
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, kName);
  PartnerFormat& format = connection->format;

  const bool is_first = !std::exchange(format.header_received, true);
  const CodePage page = code_page_at(header + kCodePageAt);
  if (const GetCode failure = allow_code_page(handle, page)) return failure;
  if (!is_first && page != format.header_code_page) note_other_code_page(*connection);
  format.version = header[kVersionAt];
  format.byte_order = header[kByteOrderAt];
  format.float_format = header[kFloatFormatAt];
  format.character_form = header[kCharacterFormAt];
  format.header_code_page = format.unicode_header_code_page = page;
  ZOP_TRACE(*connection, u"Received ZOPHEADER [%u]: %02X/%s/%s/%s/%.4s\n", handle, format.version,
            entry_of(kByteOrders, format.byte_order), entry_of(kFloatFormats, format.float_format),
            entry_of(kCharacterForms, format.character_form), page.data());
  compare_with_own_format(*connection);

  if (format.version > kLatestVersion) {
    ZOP_TRACE(*connection, u"Error %s> invalid prtocol version received\n\n", kName);
    return ZOPGET_INVALID_PROTOCOL;
  }
  const u8 char_size = entry_of(kCharSizeOfForm, format.character_form);
  if (char_size == 0) {
    ZOP_TRACE(*connection, u"Error %s> invalid compression value %u received\n\n", kName,
              format.character_form);
    return ZOPGET_INVALID_PROTOCOL;
  }
  format.char_size = char_size;
  if (is_first) format.first_char_size = char_size;
  if (char_size == sizeof(VEM_UC) || connection->role == kRoleServer) {
    format.code_page = page;
  } else if (format.code_page != page) {
    format.code_page_pending = true;
  }
  return ZOPGET_OK;
}

GetCode zop_read_unicode_header(ZOP_HANDLE handle, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_read_unicode_header");
  PartnerFormat& format = connection->format;
  decltype(format.unicode_header) header;
  if (const GetCode failure = read_bytes(handle, length, header)) return failure;

  const u8 char_size = header[kCharSizeAt];
  const u32 replacement = get32(&header[kReplacementAt]);
  const CodePage page = code_page_at(header.data());
  if (const GetCode failure = allow_code_page(handle, page)) return failure;
  format.unicode_header_code_page = page;
  ZOP_TRACE(*connection, u"Received UNICODE-ZOPHEADER [%u]: cp:%.4s/ce:%s/te:%s/cs:%d/rc:0x%08X\n",
            handle, page.data(), treatment(header[kIgnoreErrorsAt]),
            treatment(header[kIgnoreTunnelErrorsAt]), char_size, replacement);
  if (char_size != 1 && char_size != 2 && char_size != 4) return ZOPGET_INVALID_PROTOCOL;

  format.unicode_header = header;
  format.unicode_header_pending = true;
  if (!format.tunnels_unicode) format.first_char_size = char_size;
  connection->conversion.ignore_errors = header[kIgnoreErrorsAt] != 0;
  connection->conversion.ignore_tunnel_errors = header[kIgnoreTunnelErrorsAt] != 0;
  if (replacement != 0) connection->conversion.replacement = replacement;
  return ZOPGET_OK;
}

GetCode zop_read_convert_flag(ZOP_HANDLE handle, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_read_convert_flag");
  u8 off[1];
  if (const GetCode failure = read_bytes(handle, length, off)) return failure;
  if (connection->conversion.set_by_program) return ZOPGET_OK;

  connection->conversion.off = off[0] != 0;
  if (connection->conversion.off) {
    ZOP_TRACE(*connection, u"\n>>>* Convert Flag set to 1 (Do not convert char data)<<<*\n\n");
  } else {
    ZOP_TRACE(*connection, u"\n>>>* Convert Flag set to 0 (convert char data)<<<*\n\n");
  }
  delta_detach_head(handle);
  connection->delta.off = true;
  return ZOPGET_OK;
}

void take_pending_format(ZopCntl& connection) {
  PartnerFormat& format = connection.format;
  if (std::exchange(format.code_page_pending, false)) {
    format.code_page = format.header_code_page;
    connection.state.message_started = false;
  }
  zop_take_partner_release(&connection);
}

void zop_take_partner_release(ZopCntl* connection) {
  PartnerFormat& format = connection->format;
  if (!std::exchange(format.unicode_header_pending, false)) return;
  format.code_page = format.header_code_page = code_page_at(format.unicode_header.data());
  // The partner may not have taken this side's Unicode header, as after an exception or a call that
  // it did not read. Then only a new protocol header tells it that the characters have changed.
  const u8 char_size = format.unicode_header[kCharSizeAt];
  if (std::exchange(format.char_size, char_size) != char_size) {
    connection->state.message_started = false;
  }
  // No further header need come, and texts would be converted from a code page into itself.
  if (format.header_code_page == connection->own_code_page) {
    format.code_page_differs = false;
    format.needs_conversion = format.float_format_differs;
  }
}
