#include "codepages/cache/catalogue_readers.h"

#include <memory>

#include "codepages/cache/catalogue_rows.h"
#include "codepages/cache/convert_tables.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/cache/legacy_callers.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"
#include "platform/files.h"
#include "text/c_runtime_text16.h"
#include "text/fields.h"
#include "text/formatted_text.h"
#include "text/utf8_streams.h"

namespace {

constexpr const VEM_UC* kDatabaseFile = u"TCPDB.DAT";
constexpr VEM_UC kSourceCompiledIn = u'2';

void enter_database_code_page(const VEM_UC* code_page) REQUIRES(converter_cache_lock) {
  count_records(kTCPDB);
  rscplldb__enter_TCPDB(code_page);
}

void read_database_file() REQUIRES(converter_cache_lock) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(
      open_foundU(kDatabaseFile, platform::FoundFile::kTables), std::fclose);
  if (!file) {
    if (converter_trace_flag_a()) perrorU(kDatabaseFile);
    return;
  }
  VEM_UC units[8];
  for (i32 number = 1; fgetsU16(units, std::size(units), file.get()) != nullptr; ++number) {
    std::u16string_view line = units;
    if (line.ends_with(u'\n')) line.remove_suffix(1);
    if (line.ends_with(u'\r')) line.remove_suffix(1);
    if (number == 1 && line.starts_with(u"TCPDB")) continue;
    if (line.size() == 4) {
      enter_database_code_page(units);
    } else {
      fprintfU16(stderr, u"%s line %d: format error: \"%.*s\".\n", kDatabaseFile, number,
                 static_cast<int>(line.size()), units);
    }
  }
}

void trace_idle_reader(const char* name) {
  if (converter_trace_flag_a())
    std::fprintf(stderr, "%s was called and returned OK without doing anything.\n", name);
}

}  // namespace

u32 read_TCP00(u32 mask) {
  for (const CatalogueRecord& record : catalogue_records()) {
    if (const u32 result = rscprrr__room_for_row(mask)) return result;
    count_records(kTCP00);
    WideCatalogueRecord wide;
    rscpf5wr__widen_record(&wide, &record);
    VEM_UC& source = wide.source_of_code_page;
    if (source == u' ' || source == u'3' || source == u'4') source = kSourceCompiledIn;
    rscpll00__enter_TCP00(wide, kCatalogueFieldCount, kSourceCompiledIn);
  }
  if (!catalogue_records().empty()) return 0;
  return report_fault(
      u"rscpdl", mask,
      {RSCPEINTERN, 2, u"CPB", u"F5 TCP00: cannot find any char code", u"2004/09/16&"});
}

u32 read_TCP01(u32 mask) {
  static_assert(TCP01_last_vemcode_max == 65278);
  VEM_UC row[kCharacterRowLength];
  rscpStrToField(row, u"65278from TCP01_last_vemcode_max", kCharacterRowLength);
  if (const u32 result = rscpll01__enter_TCP01(row, mask)) return result;
  for (const NumberedCharacter* cursor = numbered_characters();
       rscpf5tn__tcp01_next(row, &cursor);) {
    count_records(kTCP01);
    if (const u32 result = rscpll01__enter_TCP01(row, mask)) return result;
  }
  return 0;
}

u32 read_TCP0D(u32) {
  const VEM_UC* const language = rscpHooks.profile_parameter(u"zcsa/system_language");
  const VEM_UC row[] = {u' ', u' ', u' ', language && language[0] ? language[0] : u' '};
  rscpll0db__begin_TCP0D();
  count_records(kTCP0D);
  rscpll0d__enter_TCP0D(row);
  rscpll0de__end_TCP0D();
  return 0;
}

u32 read_TCPDB(u32) {
  rscplldbb__begin_TCPDB();
  if (const VEM_UC* const given = rscpHooks.profile_parameter(u"rscp/operride/TCPDB")) {
    for (std::u16string_view rest = given; rest.size() >= 4; rest.remove_prefix(4))
      enter_database_code_page(rest.data());
  } else {
    read_database_file();
  }
  rscplldbe__end_TCPDB();
  return 0;
}

u32 read_TCP0I(u32) {
  rscpll0ib__begin_TCP0I();
  trace_idle_reader("read_TCP0I");
  rscpll0ie__end_TCP0I();
  return 0;
}

u32 read_ZOPDES(u32) {
  trace_idle_reader("read_ZOPDES");
  return 0;
}
