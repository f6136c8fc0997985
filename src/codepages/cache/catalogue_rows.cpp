#include "codepages/cache/catalogue_rows.h"

#include <algorithm>
#include <cstdio>

#include "codepages/cache/convert_tables.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/converter_kinds.h"
#include "codepages/host_hooks.h"
#include "text/digits.h"
#include "text/fields.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpll";

// A record has a field when it has at least this many.
enum FieldsNeeded { kForMajor = 11, kForMinor = 12, kForXflag = 18, kForAmbiguous = 23, kForSegid };

enum Family : u32 { kFamilyEbcdic = 1, kFamilyAscii = 4, kFamily7Bit = 5, kFamilyUnicode = 6 };

constexpr struct {
  NlsKind kind;
  u32 length;
  u32 position;  // of the byte 20 among zeros
} kUnicodeBlanks[] = {{NLS_UCS_2h, 2, 1}, {NLS_UTF_16h, 2, 1}, {NLS_VEM16, 2, 1},
                      {NLS_UCS_2l, 2, 0}, {NLS_UTF_16l, 2, 0}, {NLS_UCS_4h, 4, 3},
                      {NLS_UCS_4l, 4, 0}, {NLS_UTF_8, 1, 0}};

constinit u32 default_countries = 0;

CacheImage& image() REQUIRES(converter_cache_lock) { return *rscpgcb_get_ccc_buffer(); }

u32 decimal(std::span<const VEM_UC> field) { return leading_number({field.data(), field.size()}); }

void set_family(CatalogueRow& row, const WideCatalogueRecord& record)
    REQUIRES(converter_cache_lock) {
  const u32 family = decimal(record.family);
  if (family == kFamilyEbcdic || family == kFamilyAscii || family == kFamily7Bit) {
    row.unit_bits = family == kFamily7Bit ? 7 : 8;
    row.family = family == kFamilyEbcdic ? kFamilyEbcdic : kFamilyAscii;
    row.blank[0] = family == kFamilyEbcdic ? 0x40 : 0x20;
    row.blank_length = 1;
    return;
  }
  const u32 unit_kind = decimal(record.unitkind);
  row.unit_bits = unit_kind == 2 || unit_kind == 6 ? 16 : unit_kind == 5 ? 32 : 8;
}

void correct_major(CatalogueRow& row, NlsKind major) {
  row.major = major;
  const FaultText line(u"code page %.4s&set major to %d&", row.code_page, major);
  write_syslog(u' ', u"E16", FaultText(u"%-53s%-8s081", line.c_str(), kModule));
}

void set_major(CatalogueRow& row, u32 major) {
  row.major = static_cast<u16>(major);
  if (major == NLS_not && row.name() == u"4000") correct_major(row, NLS_VEM16);
  if (major == NLS_tradiCh_sJIS_L1 && row.name().starts_with(u"620"))
    correct_major(row, NLS_AsianUni);
  for (const auto& blank : kUnicodeBlanks) {
    if (blank.kind != row.major) continue;
    row.blank[0] = 0;
    row.blank[blank.position] = 0x20;
    row.blank_length = blank.length;
  }
}

bool ambiguous_by_default(const WideCatalogueRecord& record, std::u16string_view name) {
  return decimal(record.family) == kFamilyUnicode || name.starts_with(u"86") ||
         name.starts_with(u"086") || name == u"4110";
}

}  // namespace

void rscpll00__enter_TCP00(const WideCatalogueRecord& record, i32 fields, VEM_UC source_of_TCP00) {
  ++image().noof_char_codes;
  CatalogueRow& row = image().rows().back();
  row = {};
  std::ranges::copy(record.codepage, row.code_page);
  const std::u16string_view name = row.name();
  set_family(row, record);
  row.piled = name == u"4000" || name == u"6100" || name == u"6200" || name == u"6500";
  set_major(row, fields >= kForMajor ? decimal(record.major) : 0);
  if (fields >= kForMinor) row.minor = static_cast<u16>(decimal(record.minor));
  row.ambiguous = fields >= kForAmbiguous ? static_cast<u8>(decimal({&record.ambiguous, 1}))
                                          : ambiguous_by_default(record, name);
  row.source_of_code_page = record.source_of_code_page;
  for (int i = 0; i < 4; ++i) std::ranges::copy(record.cpref[i], row.references[i]);
  std::ranges::fill(row.reserved_code_page, u'0');
  row.source_of_TCP00 = source_of_TCP00;
  if (fields >= kForXflag && record.xflag == u'X') row.flags = CatalogueRow::kShortcutFlag;
  rscpMemToField(row.segid, kSegmentNameLength, record.segid,
                 fields >= kForSegid ? kSegmentNameLength : 0);
}

u32 rscpll01__enter_TCP01(const VEM_UC* row, u32 mask) {
  constexpr u32 kText = 5, kValue = 35;
  CacheImage& cache = image();
  const auto number = static_cast<u16>(decimal({row, kText}));
  const std::u16string_view text(row + kText, kValue - kText);
  const bool only_reserves = number > 5000 && text.find(u"_last_") != text.npos;
  if (number > cache.tcp01_mappings && !only_reserves) {
    if (cache.tcp01_offset + 3 * (number + 1u) > cache.end_t2) {
      return report_fault(u"rscpmc", mask,
                          {RSCPEINTERN, 17, u"F24", u"VEMPARAM(rsts/ccc/cachesize) too small",
                           FaultText(u"cachesize&%ld&?&", cache.length)});
    }
    cache.tcp01_mappings = number;
  }
  if (number <= cache.tcp01_mappings && row[kCharacterRowLength - 1] != u' ') {
    u8* const value = cache.at(cache.tcp01_offset + 3 * number);
    for (int i = 0; i < 3; ++i) value[i] = rscphxb__hex_byte(row + kValue + 2 * i);
  }
  cache.max_vem_code = std::max<u32>(cache.max_vem_code, number);
  return 0;
}

void rscpll0db__begin_TCP0D() { default_countries = 0; }

void rscpll0d__enter_TCP0D(const VEM_UC* row) {
  ++default_countries;
  std::copy_n(row, 3, image().def_country);
  image().def_language = row[3];
}

void rscpll0de__end_TCP0D() {
  if (default_countries > 1) {
    report_fault(kModule, kTolerateAll,
                 {RSCPEINTERN, 16, u"CP2", u"TCP0D: multiple default countries", u"TCP0D&",
                  FaultText(u"%ld&", default_countries)});
  }
  const VEM_UC* const country = rscpHooks.profile_parameter(u"rscp/override/TCP0D");
  if (country == nullptr || country[0] == 0) return;
  rscpStrToField(image().def_country, country, 3);
  report_fault(kModule, kTolerateAll,
               {RSCPEINTERN, 99, u"CP6", FaultText(u"%s <<< rscp/override/TCP0D", country)});
}

void rscplldbb__begin_TCPDB() {
  image().TCPDB_count = 0;
  image().db_cp_count = 1;
  std::copy_n(u"4103", 4, image().db_code_pages[0]);
}

void rscplldb__enter_TCPDB(const VEM_UC* code_page) {
  CacheImage& cache = image();
  ++cache.TCPDB_count;
  if (std::equal(code_page, code_page + 4, cache.db_code_pages[0])) return;
  if (cache.db_cp_count < std::size(cache.db_code_pages))
    std::copy_n(code_page, 4, cache.db_code_pages[cache.db_cp_count++]);
}

void rscplldbe__end_TCPDB() {
  const CacheImage& cache = image();
  for (u32 i = 1; i < cache.db_cp_count; ++i) {
    if (std::u16string_view(cache.db_code_pages[i], 4) == u"4102") continue;
    std::fputs("Database table TCPDB not empty. See note 42305\n", stderr);
    report_fault(kModule, kTolerateAll,
                 {RSCPEINTERN, 19, u"CP2", u"TCPDB should be empty.", u"TCPDB&",
                  FaultText(u"%ld&", cache.TCPDB_count)});
  }
}
