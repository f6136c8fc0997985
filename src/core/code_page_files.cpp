#include "core/code_page_files.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <optional>

#include "codepages/code_page_filter.h"
#include "core/environment_cache.h"
#include "core/trace_files.h"
#include "platform/lock.h"
#include "tables/raise.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/utf8_streams.h"
#include "trace/trace.h"

namespace {

using Table = std::array<u8, 256>;

struct PagePair {
  PagePair() = default;
  PagePair(const VEM_UC* from_page, const VEM_UC* to_page) {
    set_text(from, text_within(from_page, 4));
    set_text(to, text_within(to_page, 4));
  }
  bool operator==(const PagePair&) const = default;

  VEM_UC from[5];
  VEM_UC to[5];
};

// ---- The last tables ---------------------------------------------------------------------------

struct TableCache {
  static constexpr u32 kEntries = 10;
  struct Entry {
    PagePair pages;
    Table table;
  } entries[kEntries];
  u64 loads;
};
constinit platform::Lock cache_lock = {};
constinit TableCache ox_cnvchr_cache GUARDED_BY(cache_lock) = {};

// A copy, so that no lock is held while a text is translated or an error raised.
std::optional<Table> cached_table(const PagePair& pages) {
  const platform::LockGuard guard(cache_lock);
  for (u32 i = 0; i < std::min<u64>(ox_cnvchr_cache.loads, TableCache::kEntries); ++i) {
    if (ox_cnvchr_cache.entries[i].pages == pages) return ox_cnvchr_cache.entries[i].table;
  }
  return std::nullopt;
}

void keep_table(const PagePair& pages, const Table& table) {
  const platform::LockGuard guard(cache_lock);
  ox_cnvchr_cache.entries[ox_cnvchr_cache.loads++ % TableCache::kEntries] = {pages, table};
}

// ---- Files -------------------------------------------------------------------------------------

const VEM_UC* folder_of_files() { return zop_getenv(u"PATH_TO_CODEPAGE"); }

struct FileName {
  explicit FileName(const PagePair& pages) { sprintfU16(units, u"%s%s.CDP", pages.from, pages.to); }
  VEM_UC units[13];
};

// Numbers of two digits need no separators, unless the first begins with a 0x.
bool has_prefixes(std::FILE* file) {
  const long place = std::ftell(file);
  char start[5] = "";
  const bool found = std::fgets(start, sizeof start, file) && std::strpbrk(start, "xX");
  std::fseek(file, place, SEEK_SET);
  return found;
}

// Closes the file. Bytes for which it has no number stay as they are.
std::optional<Table> load_table(std::FILE* file, const PagePair& pages, const VEM_UC** error_key) {
  constexpr u32 kTooMany = 258;
  Table table;
  std::iota(table.begin(), table.end(), u8{0});
  skip_byte_order_mark(file);
  const char* const pattern = has_prefixes(file) ? " %x" : " %2x";
  u32 count = 0;
  for (unsigned value; count < kTooMany && std::fscanf(file, pattern, &value) == 1; ++count) {
    if (count < table.size()) table[count] = static_cast<u8>(value);
  }
  std::fclose(file);
  if (count < kTooMany) {
    keep_table(pages, table);
    return table;
  }

  static constexpr VEM_UC kKey[] = u"CONVERSION_TABLE_TOO_LONG";
  if (error_key == nullptr) OX_RAISE_AS(u"cnvfile_exist", kKey, pages.from, pages.to, count);
  zop_error_printf(0, u"ld_cnvfile: %s\n", kKey);
  zop_error_printf(0, u"ld_cnvfile: from: %s\n", pages.from);
  zop_error_printf(0, u"ld_cnvfile: to  : %s\n", pages.to);
  zop_error_printf(0, u"ld_cnvfile: size: %d\n", count);
  *error_key = kKey;
  return std::nullopt;
}

void warn_of_missing_folder(const PagePair& pages) {
  static constinit std::atomic<bool> warned = false;
  if (warned.exchange(true)) return;
  static constexpr VEM_UC kBanner[] =
      u"\n------------------  character conversion impossible %s\n"
      u"CRITICAL WARNING--  PATH_TO_CODEPAGE not set !     \n"
      u"CRITICAL WARNING--  File %.12s not found           \n"
      u"------------------  character conversion impossible %s\n\n";
  const FileName name(pages);
  if (DpTrcGetFile() == nullptr) {
    zop_trace_printf(kBanner, u"-----------", name.units, u"-----------");
  } else {
    TRACE(1, kBanner, u"--------", name.units, u"--------");
  }
}

// ---- Translating -------------------------------------------------------------------------------

FileConversionCode translate(const u8* table, const void* in, i32 in_len, void* out, i32* out_len) {
  *out_len = std::max(in_len, 0);
  const auto* const bytes = static_cast<const u8*>(in);
  std::transform(bytes, bytes + *out_len, static_cast<u8*>(out),
                 [table](u8 byte) { return table[byte]; });
  return kFileConverted;
}

const VEM_UC* page_or_default(const VEM_UC* page) {
  return page != nullptr && page[0] != 0 ? page : u"1100";
}

// Installs the hook at the first need, if the environment names a folder.
auto file_conversion(const PagePair& pages) {
  if (ox_cnvchr_file_hook.load() == nullptr) {
    const VEM_UC* const folder = folder_of_files();
    if (folder == nullptr) {
      warn_of_missing_folder(pages);
    } else if (!TextView(folder).starts_with(u"NONE")) {
      ox_cnvchr_file_hook = ox_cnvstr_cdp;
    }
  }
  return ox_cnvchr_file_hook.load();
}

}  // namespace

i32 cnvfile_exist(std::FILE** file, const VEM_UC* from_page, const VEM_UC* to_page, u32* status,
                  const VEM_UC** error_key) {
  const PagePair pages(from_page, to_page);
  const FileName name(pages);
  VEM_UC folder[101];
  set_text(folder, text_or_empty(folder_of_files()));
  VEM_UC path[std::size(folder) + std::size(name.units)];
  sprintfU16(path, u"%s%s", folder, name.units);
  // A partner names its own page: nothing but digits may become part of a path.
  const bool only_digits = TextView(name.units).find_first_not_of(u"0123456789") == 8;
  *file = only_digits ? fopenU(path, u"r") : nullptr;
  if (*file != nullptr) return 0;

  fprintfU16(stderr, u"\nIt was not possible to open %s \n", path);
  *status = 3;
  static constexpr VEM_UC kKey[] = u"CODEPAGE_NOT_FOUND_ON_HARDDISK";
  if (error_key == nullptr) OX_RAISE(kKey, pages.from, pages.to, name.units, folder);
  zop_error_printf(0, u"cnvfile_exist: %s\n", kKey);
  zop_error_printf(0, u"cnvfile_exist: from %s\n", pages.from);
  zop_error_printf(0, u"cnvfile_exist: to   %s\n", pages.to);
  zop_error_printf(0, u"cnvfile_exist: path %s\n", folder);
  *error_key = kKey;
  return -1;
}

i32 ld_cnvfile(std::FILE* file, const VEM_UC* from_page, const VEM_UC* to_page, u32* status,
               const VEM_UC** error_key) {
  if (load_table(file, {from_page, to_page}, error_key)) return 0;
  *status = 2;
  return 2;
}

FileConversionCode ox_cnvstr_cdp(const void* in, i32* in_len, const VEM_UC* from_page, void* out,
                                 i32* out_len, const VEM_UC* to_page, const VEM_UC** error_key) {
  const PagePair pages(from_page, to_page);
  const i32 length = *in_len;
  *out_len = 0;
  std::optional<Table> table = cached_table(pages);
  if (!table) {
    std::FILE* file;
    u32 status;
    if (cnvfile_exist(&file, from_page, to_page, &status, error_key) != 0) return kFileMissing;
    table = load_table(file, pages, error_key);
    if (!table) return kFileNotLoadable;
  }
  return translate(table->data(), in, length, out, out_len);
}

FileConversionCode ox_cnvchr_convert(const void* in, i32* in_len, const VEM_UC* from_page,
                                     void* out, i32* out_len, const VEM_UC* to_page,
                                     const VEM_UC** error_key) {
  const PagePair pages(page_or_default(from_page), page_or_default(to_page));
  if (text_of(pages.from) != text_of(pages.to)) {
    const u8* table = nullptr;
    const i32 verdict = rscpf1_check_basic(pages.from, pages.to, &table, nullptr);
    if (verdict == kFilterTable) return translate(table, in, *in_len, out, out_len);
    if (verdict != kFilterNoTranslation && verdict != kFilterNotCompatible) {
      if (const auto hook = file_conversion(pages)) {
        return hook(in, in_len, pages.from, out, out_len, pages.to, error_key);
      }
    }
  }
  *in_len = *out_len = 0;
  return kFileConverted;
}
