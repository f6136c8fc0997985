#include "codepages/code_page_filter.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <ranges>
#include <span>

#include "codepages/code_page_filter_data.h"
#include "codepages/translation_tables.h"
#include "platform/platform.h"
#include "text/formatted_text.h"

using namespace filter_data;

namespace {

constexpr std::size_t kKeyLength = 4;
constexpr std::size_t kPageCount = std::size(kPages);

enum Listing : i32 { kAllowed = 0, kNotListed = 1, kDisallowed = 2 };

// All that ever changes.
std::atomic<bool> disallowed[kPageCount];
std::atomic<bool> stopped[kCharacterSetCount][kManufacturerCount][kManufacturerCount];

bool modified_pages_are_off() {
  static const bool off = [] {
    const char* value = platform::environment("NLS_F1_FILTER_OFF");
    return value != nullptr && *value != 0 && std::string_view(value) != "0";
  }();
  return off;
}

// ---- Pages -------------------------------------------------------------------------------------

constexpr Manufacturer unmodified(Manufacturer manufacturer) {
  if (manufacturer == kModifiedIso) return kIso;
  return manufacturer == kModifiedMicrosoft ? kMicrosoft : manufacturer;
}

// kPageCount when the page is not listed.
std::size_t index_of(const VEM_UC* key) {
  VEM_UC digits[kKeyLength];
  std::copy_n(key, kKeyLength, digits);
  rscpf1_normalize_digits(digits);
  return std::ranges::find(kPages, std::u16string_view(digits, kKeyLength), &Page::key) - kPages;
}

Listing listing_at(std::size_t index) {
  if (index == kPageCount) return kNotListed;
  return disallowed[index] ? kDisallowed : kAllowed;
}

Page page_at(std::size_t index) {
  Page page = kPages[index];
  if (modified_pages_are_off()) page.manufacturer = unmodified(page.manufacturer);
  return page;
}

Listing read_row(std::size_t index, FilterRow* row) {
  const Listing listing = listing_at(index);
  if (listing == kNotListed) return listing;
  const Page page = page_at(index);
  *row = {{}, page.set, page.manufacturer, listing == kAllowed};
  page.key.copy(row->key, kKeyLength);
  return listing;
}

bool read_allowed_row_from(std::size_t index, FilterRow* row) {
  while (index < kPageCount && disallowed[index]) index++;
  return index < kPageCount && read_row(index, row) == kAllowed;
}

// ---- Verdicts ----------------------------------------------------------------------------------

struct Judgement {
  i32 verdict;
  const TranslationTable* table = nullptr;
};

Judgement by_table(const VEM_UC* from, const VEM_UC* to, i32 mark) {
  const TranslationTable* table = translation_table(from, to);
  if (table == nullptr) return {kFilterNotSure};
  return {kFilterTable + mark, table};
}

const VEM_UC* table_page(const TablePages& pages, Manufacturer manufacturer, bool exact) {
  const VEM_UC* page = nullptr;
  switch (manufacturer) {
    case kEnglishEbcdic:
    case kAs400:
      page = pages.as400;
      break;
    case kHostEbcdic:
      page = pages.host_ebcdic;
      break;
    case kMicrosoft:
      page = pages.microsoft;
      break;
    case kApple:
      page = pages.apple;
      break;
    case kIbmPc:
      page = pages.ibm_pc;
      break;
    case kModifiedIso:
    case kModifiedMicrosoft:
      if (exact)
        page = manufacturer == kModifiedIso ? pages.modified_iso : pages.modified_microsoft;
      return page != nullptr ? page : table_page(pages, unmodified(manufacturer), false);
    default:
      break;
  }
  return page != nullptr ? page : pages.iso;
}

class PagePair {
 public:
  PagePair(Page source, Page destination) : source_(source), destination_(destination) {}

  Judgement judge(bool unification) const {
    for (const auto& [from, to] : kPairsWithTable) {
      if (source_.key == from && destination_.key == to) return by_table(from.data(), to.data(), 0);
    }
    if (has_unicode()) return by_cell(kUnicode);
    if (is_compatible()) {
      return same_manufacturer() ? Judgement{kFilterNoTranslation} : by_cell(destination_.set);
    }
    return unification ? unified() : Judgement{kFilterNotCompatible};
  }

  // Whether that changed a verdict.
  bool stop() const {
    if (!has_unicode() && source_.set != destination_.set) return false;
    if (source_.set == destination_.set && same_manufacturer()) return false;
    const CharacterSet set = has_unicode() ? kUnicode : source_.set;
    return cell(set) != kUnsure && !stop_mark(set).exchange(true);
  }

 private:
  bool has_unicode() const { return source_.set == kUnicode || destination_.set == kUnicode; }
  bool same_manufacturer() const { return source_.manufacturer == destination_.manufacturer; }
  bool is_compatible() const {
    return source_.set == destination_.set || source_.set == kPlain ||
           (source_.set == kEasternInLatin1 && destination_.set == kEastern);
  }

  std::atomic<bool>& stop_mark(CharacterSet set) const {
    return stopped[set][source_.manufacturer][destination_.manufacturer];
  }

  Cell cell(CharacterSet set) const {
    const Verdicts* verdicts = kSets[set].verdicts;
    if (verdicts == nullptr || stop_mark(set)) return kUnsure;
    return static_cast<Cell>((*verdicts)[source_.manufacturer][destination_.manufacturer]);
  }

  Judgement by_cell(CharacterSet set, i32 mark = 0) const {
    switch (cell(set)) {
      case kNothingToDo:
        return {mark};
      case kNothingEvenWhenUnified:
        return {kFilterNoTranslation};
      case kMultibyte:
        return {kFilterMultibyte};
      case kByTable:
        return by_table_of(set, mark);
      default:
        return {kFilterNotSure};
    }
  }

  Judgement by_table_of(CharacterSet set, i32 mark) const {
    const Manufacturer from = source_.manufacturer;
    // Plain letters and digits need the same tables in every character set.
    const TablePages& pages = kSets[from == kAscii7 || from == kEnglishEbcdic ? kPlain : set].pages;
    // Only these sources have tables that tell the modified pages from their originals.
    const bool exact = from == kMicrosoft || from == kModifiedIso;
    return by_table(table_page(pages, from, exact),
                    table_page(pages, destination_.manufacturer, exact), mark);
  }

  static std::span<const CharacterSet> members(const CharacterSet& set) {
    if (kSets[set].member_count == 0) return {&set, 1};
    return std::span(kSets[set].members).first(kSets[set].member_count);
  }

  std::optional<CharacterSet> common_set() const {
    for (const CharacterSet set : members(source_.set) | std::views::reverse) {
      if (std::ranges::count(members(destination_.set), set) != 0) return set;
    }
    return std::nullopt;
  }

  Judgement unified() const {
    const std::optional<CharacterSet> common = common_set();
    const i32 mark = common ? kFilterUnified : kFilterSimilar;
    if (same_manufacturer()) return {mark};
    if (common) return by_cell(*common, mark);
    const auto [first, second] =
        std::minmax(source_, destination_,
                    [](const Page& a, const Page& b) { return a.manufacturer < b.manufacturer; });
    return by_cell(cell(first.set) != kUnsure ? first.set : second.set, mark);
  }

  Page source_;
  Page destination_;
};

const VEM_UC* text_or_number(const VEM_UC* text, const VEM_UC* meaning, i32 number) {
  if (text != nullptr) return text;
  thread_local VEM_UC buffer[40];
  snprintfU16(buffer, std::size(buffer), u"rscpf1: %s %d", meaning, number);
  return buffer;
}

}  // namespace

i32 rscpfcp_check_codepage_pair(const VEM_UC* source, const VEM_UC* destination, const u8** table,
                                const VEM_UC** name, bool unification) {
  const std::size_t from = index_of(source);
  const std::size_t to = index_of(destination);
  if (const i32 verdict = 4 * listing_at(to) + listing_at(from); verdict != 0) return verdict;
  const Judgement judgement = PagePair(page_at(from), page_at(to)).judge(unification);
  if (judgement.table != nullptr && table != nullptr) *table = judgement.table->bytes;
  if (judgement.table != nullptr && name != nullptr) *name = judgement.table->name;
  return judgement.verdict;
}

i32 rscpf1_check_basic(const VEM_UC* source, const VEM_UC* destination, const u8** table,
                       const VEM_UC** name) {
  return rscpfcp_check_codepage_pair(source, destination, table, name, true) &
         ~(kFilterSimilar | kFilterUnified);
}

const VEM_UC* rscpfsp_stop_codepage_pair(const VEM_UC* source, const VEM_UC* destination) {
  const std::size_t from = index_of(source);
  const std::size_t to = index_of(destination);
  if (listing_at(from) != kAllowed || listing_at(to) != kAllowed) return nullptr;
  return PagePair(page_at(from), page_at(to)).stop() ? u"Removed by rscpfsp_stop_codepage_pair()"
                                                     : nullptr;
}

void rscpf1_init() { modified_pages_are_off(); }

i32 rscpf1_lookup(const VEM_UC* page, FilterRow* row) { return read_row(index_of(page), row); }

i32 rscpf1_get_row(const VEM_UC* page, FilterRow* row) {
  const Listing listing = read_row(index_of(page), row);
  if (listing != kNotListed)
    row->manufacturer = unmodified(static_cast<Manufacturer>(row->manufacturer));
  return listing;
}

i32 rscpf1_disallow(const VEM_UC* page) {
  const std::size_t index = index_of(page);
  if (index == kPageCount) return kNotListed;
  return disallowed[index].exchange(true) ? kDisallowed : kAllowed;
}

bool rscpf1_first_allowed(FilterRow* row) { return read_allowed_row_from(0, row); }
bool rscpf1_next_allowed(FilterRow* row) {
  return read_allowed_row_from(index_of(row->key) + 1, row);
}

void rscpf1_normalize_digits(VEM_UC* page) {
  constexpr VEM_UC kEbcdicZero = 0xF0;
  if (page[0] < kEbcdicZero || page[0] > kEbcdicZero + 9) return;
  for (VEM_UC& digit : std::span(page, kKeyLength)) digit -= kEbcdicZero - u'0';
}

const VEM_UC* rscpf1_class_text(i32 character_set) {
  const bool known = character_set >= 0 && character_set < kCharacterSetCount;
  return text_or_number(known ? kSets[character_set].text : nullptr, u"character set",
                        character_set);
}

const VEM_UC* rscpf1_vendor_text(i32 manufacturer) {
  const bool known = manufacturer >= 0 && manufacturer < kManufacturerCount;
  return text_or_number(known ? kManufacturerTexts[manufacturer] : nullptr, u"manufacturer",
                        manufacturer);
}

const VEM_UC* rscpf1_verdict_text(i32 verdict) {
  const VerdictText* found = std::ranges::find(kVerdictTexts, verdict, &VerdictText::verdict);
  return text_or_number(found != std::end(kVerdictTexts) ? found->text : nullptr, u"error code",
                        verdict);
}
