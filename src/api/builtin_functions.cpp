#include "api/builtin_functions.h"

#include <cstring>
#include <new>

#include "api/installed_functions.h"
#include "api/library_calls.h"
#include "api/structure_installation.h"
#include "api/unit_playback.h"
#include "call/front_end_fields.h"
#include "call/front_end_structures.h"
#include "call/receive_descriptor.h"
#include "core/connection_ending.h"
#include "core/settings.h"
#include "platform/notices.h"
#include "tables/attempt.h"
#include "tables/platform_description.h"
#include "text/formatted_text.h"

namespace {

constexpr LibraryFunction kBuiltinFunctions[] = {
    {u"ZOP_SYSTEM_INFO", zop_system_info_handler,
     u"gives some informations about the execution environment.\n\n"
     u"EXPORTING\n"
     u"  ZOPSI_EXPORT   LIKE ZOPSI\n"},
    {u"ZOP_PING", zop_ping_handler, u"connection test.\n"},
    {u"ZOP_PING2", zop_ping2_handler, u"connection test.\n\t+ load test\n"},
    {u"ZOP_DOCU", zop_docu_handler,
     u"returns this text.\n\n"
     u"TABLES\n"
     u"  DOCU           C(80)\n"
     u"    contains documentation text.\n"},
    {u"AZOP_DEST_SHIP", zop_dest_ship_handler,
     u"INTERNAL USE: PLAYBACK OF RECORDED ZOP DATA\n\n"
     u"TABLES\n"
     u"  DATA LIKE AZOPSDATA\n"
     u"  STATE LIKE AZOPSSTATE\n"},
    {u"ZOP_DP_TEST", zop_dp_test_handler, u"meta data test for data provider.\n"},
};

// ---- Lines of a partner's width -----------------------------------------------------------------

bool append_line(ITAB_H table, const void* content, u32 bytes, VEM_UC padding) {
  constexpr u64 kMostPadding = 8;  // a width costs the partner nothing
  const u32 width = ItLengU(table);
  if (width > kMostPadding * bytes) return false;
  u8* line = nullptr;
  if (!tables::attempt([&] { line = static_cast<u8*>(ItAppLineU(table)); }) || !line) return false;
  for (u32 at = 0; at + sizeof padding <= width; at += sizeof padding) {
    std::memcpy(line + at, &padding, sizeof padding);
  }
  std::memcpy(line, content, std::min(width, bytes));
  return true;
}

// Many lines become no wider at all: their sender has paid for its own width alone.
bool append_lines(ITAB_H target, ITAB_H source, VEM_UC padding) {
  constexpr u64 kMostWidened = 4 << 20;
  const u32 count = ItFillU(source), width = ItLengU(target);
  if (width > ItLengU(source) && u64{count} * width > kMostWidened) return false;
  for (u32 number = 1; number <= count; ++number) {
    if (!append_line(target, ItGetLineU(source, number), ItLengU(source), padding)) return false;
  }
  return true;
}

// ---- ZOP_SYSTEM_INFO ----------------------------------------------------------------------------

CodePage code_page_for(const ZopCntl* connection) {
  if (!connection) return zop_settings.system_code_page;
  const bool is_unicode = connection->format.char_size == sizeof(VEM_UC);
  return is_unicode ? connection->own_code_page : connection->format.code_page;
}

// ---- ZOP_PING2 ----------------------------------------------------------------------------------

constexpr u32 kPingLineBytes = 17 * sizeof(VEM_UC);

// False, with the text that it should have, at the first line that has another.
// Callers rely on: the first two lines both carry the number 1.
bool has_ping_pattern(ITAB_H lines, VEM_UC (&expected)[18]) {
  for (u32 number = 1; const void* const line = ItGetLineU(lines, number); ++number) {
    sprintfU16(expected, u"%03d12345678901234", number == 1 ? 1 : (number - 1) % 1000);
    if (ItLengU(lines) < kPingLineBytes || std::memcmp(line, expected, kPingLineBytes) != 0) {
      return false;
    }
  }
  return true;
}

// ---- ZOP_DOCU -----------------------------------------------------------------------------------

using DocuLine = VEM_UC[80];

bool append_text(ITAB_H table, TextView text, u32 indent = 0) {
  DocuLine line = {u' '};
  store_text(line + indent, std::size(line) - indent, text, u' ');
  return append_line(table, line, sizeof line, u' ');
}

bool append_wrapped(ITAB_H table, TextView text) {
  constexpr std::size_t kRoom = std::extent_v<DocuLine> - 1;
  for (;;) {
    const std::size_t end = std::min(text.substr(0, kRoom).find(u'\n'), kRoom);
    if (!append_text(table, text.substr(0, end), 1)) return false;
    if (end > text.size()) return true;
    text.remove_prefix(end == kRoom ? end : end + 1);
  }
}

bool append_function(ITAB_H table, const InstalledFunction& function) {
  const TextView name = text_of(function.name);
  const TextView text = text_or_empty(function.documentation);
  return append_text(table, name) && append_text(table, u"") &&
         append_wrapped(table, text.empty() ? u"  documentation not availabale" : text) &&
         (name != ZOP_ANY_FUNCTION ||
          append_text(table,
                      u" SYSTEM MESSAGE:  This function is reserved for the ZOP-library!")) &&
         append_text(table, u"") && append_text(table, u"");
}

// ---- ZOP_DP_TEST --------------------------------------------------------------------------------

// For all partners together, since any of them may ask and no program has agreed to it. Beyond it,
// lines of a new structure travel as characters.
constinit StructureAllowance tested_structures = 1 << 20;

struct ProviderTest {
  // The description of TAB's lines is there only while they arrive.
  void describe(ZOP_TABLE& lines) {
    found_fields.reset(ItCreateU(u"dp_meta", sizeof(FrontEndField), 0, 0));
    ZOP_TYPEHANDLE type;
    if (found_fields && zop_install_described_structure(handle, found_fields.get(), lengths, &type,
                                                        &tested_structures) == ZOP_OK) {
      lines.type = type;
      lines.leng = lengths[0];
    }
  }

  static i32 find_table(void* user, const VEM_UC* name, u32 units, ZOP_PARAMETER**,
                        ZOP_TABLE** table) {
    auto& test = *static_cast<ProviderTest*>(user);
    for (ZOP_TABLE& entry : std::span(test.tables.entries, 2)) {
      // A name that comes again would lose its first table.
      if (TextView(name, units) != entry.name || entry.ithandle != nullptr) continue;
      if (&entry == &test.tables.entries[1] && !test.found_fields) test.describe(entry);
      *table = &entry;
      return ZOP_TAKE_TABLE;
    }
    return ZOP_TAKE_NOTHING;
  }

  const ZOP_HANDLE handle;
  ServedTables tables;
  OwnedTable found_fields = {};
  u32 lengths[3] = {};
};

}  // namespace

std::span<const LibraryFunction> zop_builtin_functions() { return kBuiltinFunctions; }

ZOP_RC ZopSendSystemInfoU(ZOP_HANDLE handle) {
  const CurrentConnection current(handle);
  VEM_UC record[kSystemInfoLength];  // a copy, since each connection has its code page
  std::copy_n(ox_GetSysFormat(), std::size(record), record);
  std::ranges::copy(code_page_for(zop_get_cntl(handle)), record + kInfoCodepage.offset);
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"ZOPSI_EXPORT", ZOPTYPE_CHAR, record), {}};
  return ZopSendDataU(handle, exporting, nullptr);
}

ZOP_RC zop_system_info_handler(ZOP_HANDLE handle) {
  if (const ZOP_RC rc = ZopGetDataU(handle, nullptr, nullptr)) return rc;
  return ZopSendSystemInfoU(handle);
}

ZOP_RC zop_ping_handler(ZOP_HANDLE handle) {
  if (const ZOP_RC rc = ZopGetDataU(handle, nullptr, nullptr)) return rc;
  return ZopSendDataU(handle, nullptr, nullptr);
}

ZOP_RC zop_ping2_handler(ZOP_HANDLE handle) {
  VEM_UC one_way = u' ';
  VEM_UC check = u' ';
  const ZOP_PARAMETER importing[] = {
      ZOP_PARAM(u"ONE_WAY", ZOPTYPE_CHAR, one_way), ZOP_PARAM(u"CHECK", ZOPTYPE_CHAR, check), {}};
  ServedTables tables(ZOP_TABLE_PARAM(u"PINGIN", ZOPTYPE_CHAR, kPingLineBytes, nullptr),
                      ZOP_TABLE_PARAM(u"PINGOUT", ZOPTYPE_CHAR, kPingLineBytes, nullptr));
  if (const ZOP_RC rc = ZopGetDataU(handle, importing, tables.entries)) return rc;
  const ITAB_H in = tables.entries[0].ithandle;
  const ITAB_H out = tables.entries[1].ithandle;

  if (VEM_UC expected[18]; check != u' ' && !has_ping_pattern(in, expected)) {
    zopAbort_ex(handle, expected, u"zop0", __LINE__);
    return ZOP_OK;
  }
  if (one_way == u' ' && out != nullptr && !append_lines(out, in, u' ')) {
    return ZopRaiseTablesU(handle, u"NO_MEM", tables.entries);
  }
  return ZopSendDataU(handle, nullptr, tables.received());
}

void zop_docu_fill(ITAB_H table, ZOP_HANDLE handle) try {
  const platform::LockGuard guard(zop_function_list_lock);  // a text lasts as long as its row
  if (!zop_function_list_handle()) return;
  ItFreeU(table);
  const std::vector<InstalledFunction> functions = zop_installed_functions();
  for (auto row = functions.rbegin(); row != functions.rend(); ++row) {
    if (zop_may_call(handle, *row) && !append_function(table, *row)) return;
  }
} catch (const std::bad_alloc&) {  // the list ends here, as when a line cannot be had
}

ZOP_RC zop_docu_handler(ZOP_HANDLE handle) {
  ServedTables tables(ZOP_TABLE_PARAM(u"DOCU", ZOPTYPE_CHAR, sizeof(DocuLine), nullptr));
  if (const ZOP_RC rc = ZopGetDataU(handle, nullptr, tables.entries)) return rc;
  if (const ITAB_H lines = tables.entries[0].ithandle) zop_docu_fill(lines, handle);
  return ZopSendDataU(handle, nullptr, tables.entries);
}

ZOP_RC zop_dp_test_handler(ZOP_HANDLE handle) {
  zop_install_fields_structure();  // without it the lines travel as characters
  ProviderTest test = {
      handle, ServedTables(ZOP_TABLE_PARAM(u"ZOP_FIELDS", zop_system_types.fields,
                                           sizeof(FrontEndField), nullptr),
                           ZOP_TABLE_PARAM(u"TAB", ZOPTYPE_CHAR, kPingLineBytes, nullptr))};
  if (const ZOP_RC rc = ZopDynamicGetDataU(handle, ProviderTest::find_table, &test)) return rc;
  const ITAB_H fields = test.tables.entries[0].ithandle;
  if (fields != nullptr && !append_lines(fields, test.found_fields.get(), 0)) {
    return ZopRaiseTablesU(handle, u"NO_MEM", test.tables.entries);
  }
  const ZopCntl* const connection = zop_get_cntl(handle);
  CodePage code_page = connection != nullptr ? connection->own_code_page : CodePage{};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"LENGTH", ZOPTYPE_INT, test.lengths[0]),
                                     ZOP_PARAM(u"REAL_CP", ZOPTYPE_CHAR, code_page),
                                     {}};
  return ZopSendDataU(handle, exporting, test.tables.received());
}
