#include "codepages/cache/cache_report.h"

#include <algorithm>
#include <array>
#include <functional>
#include <span>

#include "codepages/cache/converter_cache.h"
#include "codepages/host_hooks.h"
#include "text/character_classes.h"
#include "text/formatted_text.h"

namespace {

constexpr const VEM_UC* kFrame = u"-----------------";
constexpr const VEM_UC* kRule = u"---";

const VEM_UC* truth(bool value) { return value ? u"TRUE" : u"FALSE"; }

const VEM_UC* name_of(u32 value, std::initializer_list<const VEM_UC*> names, const VEM_UC* other) {
  return value < names.size() ? names.begin()[value] : other;
}

// Those of an array that a count of the header says are in use; a damaged count is not followed.
template <typename T, std::size_t n>
std::span<const T> first(const T (&items)[n], std::size_t count) {
  return {items, std::min(count, n)};
}

// One short piece of text for each item, joined.
class Joined {
 public:
  template <typename Items, typename Value = std::identity>
  Joined(const VEM_UC* format, const Items& items, Value value = {}) {
    VEM_UC* end = text_;
    for (const auto& item : items) end += sprintfU16(end, format, std::invoke(value, item));
  }
  const VEM_UC* c_str() const { return text_; }

 private:
  VEM_UC text_[64] = {};
};

bool has_tables(const CatalogueRow& row) {
  const auto used = [](const TableSlot& slot) { return slot.table != 0 || slot.tables != 0; };
  return std::ranges::any_of(row.input, used) || std::ranges::any_of(row.output, used);
}

const VEM_UC* source_name(VEM_UC source) {
  switch (source) {
    case u'0':
      return u"old db tables TCP02/03/07";
    case u'2':
      return u"F5-memory";
    case u'3':
      return u"both tables in db";
    case u'4':
      return u"TCPSEG db table";
    default:
      return u"  elsewhere";
  }
}

// The sections of the report on a cache that is in order.
class Report {
 public:
  Report(const CacheImage& image, TextWriter writer, bool unloaded_too)
      : image_(image), writer_(writer), unloaded_too_(unloaded_too) {}

  void areas() const {
    addresses();
    line(u"| noof char codes            %7d", image_.noof_char_codes);
    line(u"| max vem code               %7d", image_.max_vem_code);
    line(u"| max enhanced uchar         %7d", image_.max_enhanced_uchar);
    line(u"| TCP01 mappings             %7d", image_.tcp01_mappings);
    if (image_.unused_tcp00_entries != 0)
      line(u"| Unused TCP00 entries     %9ld", image_.unused_tcp00_entries);

    line(u"| start of CCCT1  %8d |---            %s", image_.first_t1,
         bar(0, image_.first_t1).data());
    line(u"| noof char CCCT1s      |--| %7d", image_.noof_t1);
    line(u"| noof char CCCT3s      |--| %7d       %s", image_.noof_t3,
         bar(image_.first_t1, image_.end_t1).data());
    line(u"| end   of CCCT1  %8d |---", image_.end_t1);
    stretch(u"free", image_.end_t1, image_.first_t2);
    line(u"| start of CCCT2  %8d |---", image_.first_t2);
    line(u"| noof char CCCT2s      ---| %7d       %s", image_.noof_t2,
         bar(image_.first_t2, image_.end_t2).data());
    line(u"| end   of CCCT2  %8d |---", image_.end_t2);
    stretch(u"free", image_.end_t2, image_.first_t7);
    line(u"| start of long c.%8d |---", image_.first_t7);
    stretch(u"for long chars", image_.first_t7, image_.end_t7);
    line(u"| end   of long c.%8d |---", image_.end_t7);
    line(u"| length          %8d", image_.length);
    if (image_.cache07_size != image_.end_t7 - image_.end_t2) {
      line(kRule);
      line(u"| TCP07 area size %9ld", image_.cache07_size);
    }
    line(kFrame);
  }

  void code_pages() const {
    line(kFrame);
    line(u"| Char code cache");
    line(u"|     S   =control codes and VEM's characters                           ");
    line(u"|     c   =control codes                                     piled      ");
    line(u"|     s   =VEM's characters                             ambiguous|      ");
    line(u"|     |     __anchor__              _no.of_chars major/      enc|| len: ");
    line(u"| name|     in     out T1s T2s T3s     in    out   /minor  bit ||| bytes");
    for (const CatalogueRow& row : image_.rows()) {
      if (!shown(row)) continue;
      variants(row);
      shortcuts(row);
    }
    line(kFrame);
  }

  void records_read() const {
    line(kFrame);
    counts({kTCP00, kTCP02, kTCP03, kTCP07});
    line(kRule);
    counts({kTCPSEG});
    line(kRule);
    counts({kTCP01, kTCP0D, kTCPDB, kTCP0I});
    line(kRule);
    counts({kTCPSBUILD, kTCPSRULE, kTCPSPTL, kTCPSPTS});
    line(kFrame);
    std::ranges::fill(record_counts().since_last_status, 0);
  }

  void history_and_settings() const {
    line(kFrame);
    history();
    statistics();
    line(kRule);
    line(u"| intu            %9d (ignored)", image_.intu);
    line(u"| next_intu       %9d (ignored)", image_.next_intu);
    line(u"| mbc_in_sbcs     %9s", truth(image_.mbc_in_sbcs));
    line(u"| mbc_copy        %9d", image_.mbc_copy.load());
    line(u"| utf8gui_allow %11s",
         name_of(image_.utf8gui_allow, {u"yes", u"user_choice", u"never", u"enforce"}, u" ? ?"));
    line(u"| rtlinltr_allow %10s",
         name_of(image_.rtlinltr_allow, {u"disable", u"enable"}, u" ? ?"));
    line(kRule);
    line(u"| def_country          \"%-3.3s\"", image_.def_country);
    line(kRule);
    line(u"| def_language         \"%-1.1s\"", &image_.def_language);
    line(kRule);
    line(u"| processed_languages");
    languages(u"system", image_.system_languages_state, image_.system_languages_offset,
              image_.system_languages_length);
    languages(u"instance", image_.instance_languages_state, image_.instance_languages_offset,
              image_.instance_languages_length);
    line(kFrame);
  }

  void language_map() const {
    line(u"| language to MB code page mapping");
    if (image_.mb_cp_state != kListBuilt) {
      line(u"|    lang -> MB c.p.   %s", unbuilt(image_.mb_cp_state));
    } else {
      VEM_UC key = u' ';
      for (const LanguageMapEntry& entry : image_.langMBCPMap) mapped_language(key++, entry);
    }
    line(kFrame);
  }

  void language_lists() const {
    line(u"| ZOP condensed list [CodePage-Languages]");
    condensed_list();
    line(kRule);
    line(u"| ZOP legacy caller Language-Code Page list");
    legacy_callers();
    line(kRule);
    line(u"| ZOP Trace Switches: MDMP CodePages=%d. Conversions=%d.", image_.trace_languages.load(),
         image_.trace_conversions.load());
    line(kFrame);
  }

  void header_lists() const {
    line(u"| TCPDB_count     %9ld", image_.TCPDB_count);
    line(u"| db_cp_count     %9ld", image_.db_cp_count);
    numbered(first(image_.db_code_pages, image_.db_cp_count));
    line(kRule);
    line(u"| mb_cp_count     %9ld", image_.mb_cp_count);
    numbered(first(image_.mb_code_pages, image_.mb_cp_count));
    shift_pairs();
    line(kRule);
    filters();
    line(kRule);
    line(u"| ruleInfo_count  %d", image_.ruleInfo_count);
    for (i32 index = 0; const RangeRule& rule : first(image_.range_rules, image_.ruleInfo_count))
      range_rule(index++, rule);
    line(kFrame);
  }

  void sources() const {
    line(kFrame);
    line(u"| Char code cache");
    line(u"|      |     about segments|   system c.p.");
    line(u"|      |source|source|     |      ----.");
    line(u"| name |TCP00 |code_p|segid|ISO-2022  |");
    for (const CatalogueRow& row : image_.rows()) {
      if (!shown(row)) continue;
      VEM_UC pairs[] = u"..........";
      for (u32 pair = 0; pair < std::size(image_.shift_pairs); ++pair)
        if (row.flags >> pair & 1) pairs[pair] = u'0' + pair;
      line(u"| %-4.4s |%-6.6s|%-6.6s|%-5.5s|%s|%c", row.code_page, source_name(row.source_of_TCP00),
           source_name(row.source_of_code_page), row.segid, pairs,
           row.flags & CatalogueRow::kShortcutFlag ? u'S' : u' ');
    }
    line(kFrame);
  }

 private:
  static constexpr i32 kBarWidth = 25;

  template <typename... Values>
  void line(const VEM_UC* format, Values... values) const {
    write_line(writer_, format, values...);
  }

  // The items at an offset of the image; none when they would not lie inside it.
  template <typename T>
  std::span<const T> stored(u32 offset, u32 count) const {
    if (offset == 0 || offset % alignof(T) != 0 || offset + u64{count} * sizeof(T) > image_.length)
      return {};
    return {image_.at<T>(offset), count};
  }

  bool shown(const CatalogueRow& row) const { return unloaded_too_ || has_tables(row); }

  static const VEM_UC* unbuilt(u32 state) {
    return state == kListNotPossible ? u"<not possible>" : u"<not initialized>";
  }

  std::array<VEM_UC, kBarWidth + 1> bar(u32 from, u32 to) const {
    std::array<VEM_UC, kBarWidth + 1> text = {};
    rscpcsb_bar_graph(text.data(), kBarWidth, from, to, image_.length);
    return text;
  }

  void stretch(const VEM_UC* label, u32 from, u32 to) const {
    line(u"| %-22s---|%8ld bytes %s", label, to - from, bar(from, to).data());
  }

  void addresses() const {
    const u64 own = reinterpret_cast<std::uintptr_t>(&image_);
    line(u"| address                 0x%08lx  %s", static_cast<u32>(own),
         name_of(image_.protection, {u"(read-write)", u"(read-only)"}, u"(permission undefined)"));
    for (const u64 address : image_.addresses)
      if (address != 0 && address != own)
        line(u"|   also seen at          0x%08lx", static_cast<u32>(address));
  }

  void variants(const CatalogueRow& row) const {
    for (u32 variant = 0; variant < std::size(row.input); ++variant) {
      const TableSlot& in = row.input[variant];
      const TableSlot& out = row.output[variant];
      if (variant != 0 && in.table == 0 && out.table == 0) continue;
      const FaultText tables(u"| %-4.4s%c   %4d%8ld %3d %2d %3d %7d%7d", row.code_page,
                             u" csS"[variant], in.table, out.table, in.tables, out.table != 0,
                             out.tables, in.characters, out.characters);
      if (variant != 0) {
        line(u"%s      ,             :", tables.c_str());
      } else {
        line(u"%s  %4d,%-4d %2d%2d%c%c %1d:%s", tables.c_str(), row.major, row.minor, row.unit_bits,
             row.family, row.piled ? u'A' : u' ', row.ambiguous ? u'X' : u'_', row.blank_length,
             Joined(u"%02x", first(row.blank, row.blank_length)).c_str());
      }
    }
  }

  void shortcuts(const CatalogueRow& row) const {
    u32 offset = row.first_input_shortcut;
    for (u32 i = 0; i < row.input_shortcuts && !stored<ShortcutRecord>(offset, 1).empty(); ++i) {
      const ShortcutRecord& shortcut = *image_.at<ShortcutRecord>(offset);
      line(u"| %-4.4s%-4.4s%4d         %3d        %7d             ,             :", shortcut.incode,
           shortcut.outcode, shortcut.t1, shortcut.tables_copied, shortcut.characters);
      offset = shortcut.next_of_input;
    }
  }

  void counts(std::initializer_list<CatalogueTable> tables) const {
    static constexpr const VEM_UC* kNames[kCatalogueTableCount] = {
        u"TCP00", u"TCP01",  u"TCP02",     u"TCP03",    u"TCP07",   u"TCP0D",  u"TCPDB",
        u"TCP0I", u"TCPSEG", u"TCPSBUILD", u"TCPSRULE", u"TCPSPTL", u"TCPSPTS"};
    const auto columns = [&](const VEM_UC* format, const auto* values) {
      return Joined(format, tables, [&](CatalogueTable table) { return values[table]; });
    };
    line(u"| table name                  %-36s", columns(u"%9.9s", kNames).c_str());
    line(u"| total for this cache        %s", columns(u"%9ld", image_.records_read).c_str());
    line(u"| total for this process      %s", columns(u"%9ld", record_counts().of_process).c_str());
    line(u"| f.th.process since last stat%s",
         columns(u"%9ld", record_counts().since_last_status).c_str());
  }

  void history() const {
    line(u"| layout version  %9ld", image_.layout_version);
    line(u"| creation date    %-16.16s", image_.createdate);
    line(u"| last reorg date  %-16.16s", image_.lastreorgdate);
    line(u"| reorg_version   %9ld", image_.reorg_version.load());
    line(u"| noof_reorgs     %9ld", image_.noof_reorgs);
    line(u"| reorg_done      %9s", truth(image_.reorg_done));
    line(u"| reorg_reason    %-36.36s", image_.reorg_reason);
    line(u"| dd_reorg_version%9ld", image_.dd_reorg_version);
    line(u"| noof_dd_reorgs  %9ld", image_.noof_dd_reorgs);
    line(u"| dd_reorg_done   %9s", truth(image_.dd_reorg_done));
    line(u"| was_overflow    %9s", truth(image_.was_overflow));
  }

  void statistics() const {
    const ConverterThreadRecord& thread = *rscptd_thread_data();
    line(u"| attaches        %9ld", image_.attaches);
    line(u"| lookups         %9ld", image_.lookups);
    line(u"| conv.bytes (in) %20I64u +%20I64u", image_.bytes_in, thread.input_bytes);
    line(u"| conv.bytes(out) %20I64u +%20I64u", image_.bytes_out, thread.output_bytes);
    const auto optional = [&](const VEM_UC* name, u32 count) {
      line(u"| %s %9ld%s", name, count, count == 0 ? u"   or unused" : u"");
    };
    optional(u"fill.space(out)", image_.fill_space);
    optional(u"fill.bytes(out)", image_.fill_bytes);
    optional(u"trunc.bytes(in)", image_.trunc_bytes);
  }

  void languages(const VEM_UC* label, u32 state, u32 offset, u16 length) const {
    const auto keys = stored<VEM_UC>(offset, length);
    if (state == kListBuilt && !keys.empty()) {
      line(u"|    %-18s\"%.*s\"", label, length, keys.data());
    } else {
      line(u"|    %-18s%s", label, state == kListBuilt ? u"<empty>" : unbuilt(state));
    }
  }

  void mapped_language(VEM_UC key, LanguageMapEntry entry) const {
    if (entry.slot == 0) return;
    const auto pages = first(image_.mb_code_pages, image_.mb_cp_count);
    if (entry.slot > pages.size())
      return line(u"|    %c ->%2d ->%2d ->  <out_of_bounds>  <locale_not_used>", key, entry.slot,
                  entry.slot - 1);
    line(u"|    %c      ->       %-4.4s %-8.8s   <locale_not_used>", key, pages[entry.slot - 1],
         name_of(entry.source, {u"unknown", u"known", u"working"}, u"unknown"));
  }

  void condensed_list() const {
    constexpr std::size_t kBytesALine = 16;
    if (image_.instance_languages_state != kListBuilt)
      return line(u"|    %s", unbuilt(image_.instance_languages_state));
    if (image_.lc_list_size == 0) return line(u"|    <not available> length=0");
    line(u"|    length [Byte]     %d", image_.lc_list_size);
    line(u"|    %-32s |%-16s|", u"dump:", u"");
    for (auto rest = stored<u8>(image_.lc_list_offset, image_.lc_list_size); !rest.empty();) {
      const auto bytes = rest.first(std::min(rest.size(), kBytesALine));
      line(u"|    %-32s |%-16s|", Joined(u"%02x", bytes).c_str(),
           Joined(u"%c", bytes, [](u8 byte) { return isprintU16(byte) ? byte : '.'; }).c_str());
      rest = rest.subspan(bytes.size());
    }
  }

  void legacy_callers() const {
    line(u"|    length          %d", image_.legacy_callers_length);
    if (image_.legacy_callers_length == 0) return;
    line(u"|    dump (separator 0 mapped to ~):");
    auto rest = stored<VEM_UC>(image_.legacy_callers_offset, image_.legacy_callers_length);
    while (!rest.empty()) {
      VEM_UC text[64];
      const std::size_t length = std::min(rest.size(), std::size(text));
      std::ranges::replace_copy(rest.first(length), text, u'\0', u'~');
      line(u"|    %.*s", static_cast<i32>(length), text);
      rest = rest.subspan(length);
    }
  }

  void numbered(std::span<const VEM_UC[4]> pages) const {
    for (i32 index = 0; const VEM_UC* page : pages)
      line(u"|    %3d:          %-4.4s", index++, page);
  }

  void shift_pairs() const {
    const u16 count = image_.noof_iso2022_pairs;
    line(u"| noof_iso2022_p. %d", count);
    for (i32 index = 0; const ShiftPair& pair : first(image_.shift_pairs, count)) {
      line(u"|    %3d: STRT     (%d)%s", index++, pair.start_length,
           Joined(u" %02x", first(pair.start, pair.start_length)).c_str());
      line(u"|       : BACK     (%d)%s", pair.back_length,
           Joined(u" %02x", first(pair.back, pair.back_length)).c_str());
    }
  }

  void filters() const {
    line(u"| loaded_f1_count %d", image_.loaded_f1_count);
    for (i32 index = 0;
         const LoadedFilter& filter : first(image_.filters, image_.loaded_f1_count)) {
      line(u"|    %3d: hash      %I64d (0x%016I64x)", index++, filter.hash, filter.hash);
      line(u"|         offset    %lu (0x%08lx)", filter.table, filter.table);
    }
  }

  void range_rule(i32 index, const RangeRule& rule) const {
    using Position = RangeRule::Position;
    const auto length = [](u8 stated) {
      return std::min<i32>(stated, std::size(RangeRule{}.attr1));
    };
    line(u"|    %3d: rule     %2.2s(%.*s,%.*s)", index, rule.kind, length(rule.attr1_length),
         rule.attr1, length(rule.attr2_length), rule.attr2);
    line(u"|       : Unicode  %06lX..%06lX", rule.first, rule.last);
    line(u"|       : seqLg    %d", rule.seqLg);
    line(u"|       : uidFirst %06lX (%ld)", rule.uidFirst, rule.uidFirst);
    const auto positions = first(rule.positions, rule.seqLg);
    line(u"|       : byteOf1  %s", Joined(u" %02X", positions, &Position::byteOf1).c_str());
    line(u"|       : minV     %s", Joined(u" %02X", positions, &Position::minV).c_str());
    line(u"|       : maxV     %s", Joined(u" %02X", positions, &Position::maxV).c_str());
    line(u"|       : byteWidth%s", Joined(u" %7d", positions, &Position::byteWidth).c_str());
    line(u"|       : weight   %s", Joined(u" %7d", positions, &Position::weight).c_str());
  }

  const CacheImage& image_;
  TextWriter writer_;
  bool unloaded_too_;
};

// All that can be said of a cache that is not in order.
void write_state(const CacheImage* image, TextWriter writer) {
  write_line(writer, u"%s%-12.12s---", kFrame, image ? image->eye_catcher : u"");
  write_line(writer, u"| Char code cache");
  write_line(writer, u"| state              %15.15s",
             name_of(cache_state(),
                     {u"fresh", u"init_started", u"initialized", u"not good", u"wrong_version"},
                     u"not good"));
}

}  // namespace

u32 rscpcs_cache_status(u32 sections, TextWriter writer, u32) {
  constexpr struct {
    u32 bit;
    void (Report::*write)() const;
  } kInOrder[] = {
      {kReportAreas, &Report::areas},
      {kReportCodePages, &Report::code_pages},
      {kReportRecordsRead, &Report::records_read},
      {kReportSettings, &Report::history_and_settings},
      {kReportLanguageMap, &Report::language_map},
      {kReportLanguageLists, &Report::language_lists},
  };
  TracedCall trace(u"rscpcs_cache_status");
  if (sections & kReportStandard)
    sections |= kReportAreas | kReportSettings | kReportLanguageMap | kReportLanguageLists;

  const CacheLock lock;
  const CacheImage* const image = rscpgcb_get_ccc_buffer();
  const auto write = [&](void (Report::*section)() const) {
    if (cache_state() == kCacheInitialised)
      (Report(*image, writer, sections & kReportUnloaded).*section)();
  };
  if (sections & kReportAreas) write_state(image, writer);
  u32 written = 0;
  for (const auto& section : kInOrder) {
    if (!(sections & section.bit)) continue;
    if (written != 0) write_line(writer, u":");
    write(section.write);
    written |= section.bit;
  }
  if (written != kReportSettings) write_line(writer, u":");
  if (sections & kReportSettings) write(&Report::header_lists);
  write_line(writer, u":");
  if (sections & kReportSources) write(&Report::sources);
  return trace.leave(0);
}

void rscpcsb_bar_graph(VEM_UC* bar, i32 width, i32 from, i32 to, i32 total) {
  if (width < 1 || width > 10'000) {
    *bar = u'?';
    return;
  }
  if (total < 1 || from < 0 || from > to || to > total) {
    std::fill_n(bar, width, u'?');
    return;
  }
  // Both ends in half units.
  const auto start = static_cast<i32>(i64{from} * 2 * width / total);
  const auto end = static_cast<i32>(i64{to} * 2 * width / total);
  std::fill_n(bar, width, u'_');
  if (start == end) {  // too short to show; it gets half a unit all the same
    const i32 half = std::min(start, 2 * width - 1);
    bar[half / 2] = half % 2 != 0 ? u'/' : u'\\';
    return;
  }
  std::fill(bar + (start + 1) / 2, bar + end / 2, u'X');
  if (start % 2 != 0) bar[start / 2] = u'/';
  if (end % 2 != 0) bar[end / 2] = u'\\';
}
