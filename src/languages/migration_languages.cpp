#include "languages/migration_languages.h"

#include <algorithm>

#include "codepages/code_page_settings.h"
#include "languages/database_tables.h"
#include "languages/installed_languages.h"
#include "languages/language_profile.h"
#include "languages/text_environment.h"
#include "text/fields.h"

namespace {

constexpr const VEM_UC* kModule = u"rscploc";

struct CodePageList {
  VEM_UC* units;
  u32& count;

  i32 index_of(std::u16string_view name) const {
    for (u32 i = 0; i < count; ++i)
      if (name == std::u16string_view(units + 4 * i, 4)) return static_cast<i32>(i);
    return -1;
  }

  void drop_twin(std::u16string_view kept, std::u16string_view twin) const {
    const i32 index = index_of(twin);
    if (index < 0 || index_of(kept) < 0) return;
    std::copy(units + 4 * (index + 1), units + 4 * count, units + 4 * index);
    --count;
  }

  // Answers the index of the page that holds the texts of all languages.
  i32 settle() const {
    if (count <= 1) return 0;
    drop_twin(kUnicodeCodePage, u"4102");
    drop_twin(u"4101", u"4100");
    return index_of(kUnicodeCodePage);
  }
};

i32 collect_languages(VEM_UC (&keys)[kMostLanguages]) {
  i32 count = 0;
  VEM_UC list[kMostLanguages];
  if (profile_installed_languages(list, kMostLanguages) == 0)
    count = static_cast<i32>(std::ranges::remove_copy(list, keys, u' ').out - keys);
  for (const auto source : {all_language_keys, rscpgil__get_installed_languages}) {
    if (source(list, kMostLanguages) != 0) continue;
    for (const VEM_UC key : list)
      if (key != u' ' && count < kMostLanguages && !fieldchrU16(keys, key, count))
        keys[count++] = key;
  }
  return count;
}

// Without a database the tables change nothing.
u32 consult_migration_tables(TextWriter writer) {
  write_line(writer, u"GetDBMigrateCodePagesLangs: reading UMGLANGCP, UMGLNOCP:");
  u32 result = read_migration_code_pages();
  if (result == 0) result = read_migration_exclusions();
  for (const VEM_UC* change : {u"matches", u"language re-mapped", u"languages added",
                               u"code pages added", u"language ambiguous", u"languages removed"})
    write_line(writer, u"  %-18s:%3d", change, 0);
  if (result == 0) result = migration_control_available();
  if (result != 0) return result == RSCPEODATA ? 0 : result;

  result = apply_migration_control();
  write_line(writer, u"GetDBMigrateCodePagesLangs: reading UMGCCTL:");
  write_line(writer, u"  code pages added  :%3d", 0);
  return result;
}

}  // namespace

u32 GetDBMigrateCodePagesLangs(VEM_UC* code_pages, i32 code_page_capacity, u32* code_page_count,
                               MigrationLanguage* languages, i32 language_capacity,
                               u32* language_count, TextWriter writer, i32 mode) {
  *code_page_count = 0;
  *language_count = 0;
  if (language_capacity > kMostLanguages)
    return report_fault(kModule, kTolerateAll, {RSCPEINVAL, 11, u"CPG", u"Too large language map"});
  if (const u32 error =
          get_code_page_list(code_pages, code_page_capacity, code_page_count, languages)) {
    const FaultText text(u"GetDBCodePages returned %d", error);
    return report_fault(kModule, kTolerateAll, {RSCPEINVAL, 13, u"CPG", text, text});
  }
  const i32 unicode_index = CodePageList{code_pages, *code_page_count}.settle();

  VEM_UC keys[kMostLanguages];
  const i32 count = collect_languages(keys);
  u32 result = 0;
  if (mode == kWithMigrationTables) {
    result = consult_migration_tables(writer);
  } else {
    write_line(writer, u"GetDBMigrateCodePagesLangs uses TCP0D, TCPDB, TCP0C.");
  }
  for (i32 i = 0; i < std::min(count, language_capacity); ++i)
    languages[i] = {keys[i], unicode_index};
  *language_count = count;
  return result;
}
