#include "codepages/cache/legacy_callers.h"

#include <algorithm>
#include <memory>
#include <new>
#include <utility>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "text/fields.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpll";
constexpr std::u16string_view kCallerKey = u"zopMDMPinc_";

using Partner = LegacyPartner;
struct Lists {
  std::forward_list<Partner> callers;  // the newest first
  std::forward_list<Partner> destinations;
};
constinit Lists* pending = nullptr;

Lists& lists() { return *(pending ? pending : pending = new Lists); }

// A setting whose value is one of a few letters; it stores the letter's position.
constexpr struct {
  const VEM_UC* key;
  std::u16string_view letters;
  const VEM_UC* choices;
  u32 CacheImage::* field;
} kSwitches[] = {{u"utf8gui", u"yune", u"y,u,n,e", &CacheImage::utf8gui_allow},
                 {u"rtlinltr", u"de", u"d,e", &CacheImage::rtlinltr_allow},
                 {u"bidi_ctrl_filter", u"de", u"d,e", &CacheImage::bidi_ctrl_filter}};

template <std::size_t kSize>
std::u16string_view trimmed(const VEM_UC (&field)[kSize]) {
  return {field, static_cast<std::size_t>(fieldlenU16(field, kSize))};
}

template <typename... Values>
void complain(const VEM_UC* format, Values... values) {
  write_line(rscpgtw_get_text_writer(1), format, values...);
}

template <typename Work>
void with_memory(const VEM_UC* what_failed, Work work) {
  try {
    work();
  } catch (const std::bad_alloc&) {
    report_fault(kModule, 0, {RSCPEINTERN, 1, u"F6S", u"assertion failed", what_failed});
  }
}

void store_languages(std::u16string_view languages) REQUIRES(converter_cache_lock) {
  if (languages.empty()) {
    rscpgcb_get_ccc_buffer()->system_languages_length = 0;
  } else if (const u32 offset = take_long_code_room(2 * languages.size(), 4, kModule, 74)) {
    CacheImage& image = *rscpgcb_get_ccc_buffer();
    std::ranges::copy(languages, image.at<VEM_UC>(offset));
    image.system_languages_offset = offset;
    image.system_languages_length = static_cast<u16>(languages.size());
  }
}

void set_switch(std::u16string_view key, std::u16string_view value, const VEM_UC* field)
    REQUIRES(converter_cache_lock) {
  for (const auto& option : kSwitches) {
    if (key != option.key) continue;
    const VEM_UC lower_case = field[0] | 0x20;
    const std::size_t choice = option.letters.find(lower_case);
    if (choice != option.letters.npos) {
      rscpgcb_get_ccc_buffer()->*option.field = static_cast<u32>(choice);
      return;
    }
    report_fault(kModule, kTolerateAll,
                 {RSCPEINTERN, 75, u"CP9", FaultText(u"TCP0I(%s) not valid", option.key),
                  FaultText(u"TCP0I&%s&'%.*s'&not&%s&&", option.key, static_cast<int>(value.size()),
                            field, option.choices)});
  }
}

void add_caller(const Partner& caller, std::u16string_view timestamp) {
  constexpr const VEM_UC* kPrefix = u"TCP0I legacy caller";
  if (caller.sid.empty() || caller.destination.empty()) {
    complain(u"%s. sid(%d) or destination(%d) empty: omit.", kPrefix,
             static_cast<int>(caller.sid.size()), static_cast<int>(caller.destination.size()));
  } else if (std::ranges::count(lists().callers, caller.sid, &Partner::sid) != 0) {
    complain(u"%s. duplicate for sid `%s' with timestmp=`%s': omit!", kPrefix, caller.sid.c_str(),
             std::u16string(timestamp).c_str());
  } else {
    lists().callers.push_front(caller);
  }
}

// The text between the key and the next comma; false when there is no comma.
bool read_option(std::u16string_view options, std::u16string_view key, std::u16string* value) {
  const std::size_t start = options.find(key);
  if (start == options.npos) return true;
  options.remove_prefix(start + key.size());
  const std::size_t end = options.find(u',');
  *value = options.substr(0, end);
  return end != options.npos;
}

void add_destination(std::u16string_view name, std::u16string_view options) {
  constexpr const VEM_UC* kUnterminated =
      u"ZOPDES legacy caller. zopdest `%s': %s without `,' termination.";
  Partner partner{.destination = std::u16string(name)};
  if (!read_option(options, u"m=<=1", &partner.languages)) {
    complain(kUnterminated, partner.destination.c_str(), u"Lang.CP");
  } else if (!read_option(options, u"I=", &partner.sid)) {
    complain(kUnterminated, partner.destination.c_str(), u"SID");
  } else {
    lists().destinations.push_front(std::move(partner));
  }
}

constexpr const VEM_UC* kConsolidation = u"TCP0I/ZOPDES consolidation";

std::u16string pairs_of(const Lists& entered) {
  std::u16string pairs;
  const auto take = [&](const std::u16string& sid, const std::u16string& languages) {
    pairs += sid + u'\0' + languages + u'\0';
  };
  for (const Partner& caller : entered.callers) {
    if (const Partner* to = rscpllfd__find_destination(entered.destinations, caller.destination)) {
      take(caller.sid, to->languages);
    } else {
      complain(u"%s. TCP0I: destination `%s' for `%s' not in ZOPDES: omit.", kConsolidation,
               caller.destination.c_str(), caller.sid.c_str());
    }
  }
  for (const Partner& partner : entered.destinations) {
    if (partner.sid.empty()) continue;
    if (rscpllsk__sid_known(pairs.data(), pairs.size(), partner.sid.c_str())) {
      complain(u"%s. ZOPDES: SID `%s' already picked up: omit.", kConsolidation,
               partner.sid.c_str());
    } else {
      take(partner.sid, partner.languages);
    }
  }
  return pairs;
}

void store_pairs(const std::u16string& pairs) REQUIRES(converter_cache_lock) {
  if (pairs.empty()) return;
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  const auto bytes = static_cast<u32>(2 * pairs.size());
  void* place;
  if (std::in_range<u16>(pairs.size()) &&
      rscpa07__alloc_cache07(pairs.data(), bytes, &image.legacy_callers_offset, &place) == 0) {
    image.legacy_callers_length = static_cast<u16>(pairs.size());
    return;
  }
  complain(
      u"%s. ZOP legacy MDMP caller list (len=%d): not stored due to CCC overflow (set to empty).",
      kConsolidation, bytes);
}

}  // namespace

void rscpll0ib__begin_TCP0I() {
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  image.system_languages_offset = image.system_languages_length = 0;
  image.instance_languages_offset = image.instance_languages_length = 0;
  for (const auto& option : kSwitches) image.*option.field = 0;
}

void rscpll0i__enter_TCP0I(const SettingRecord& record) {
  if (record.active != u'X') return;
  const std::u16string_view key = trimmed(record.key), value = trimmed(record.value);
  if (key == u"processed_languages") return store_languages(value);
  if (!key.starts_with(kCallerKey)) return set_switch(key, value, record.value);
  with_memory(u"malloc failed", [&] {
    add_caller({std::u16string(key.substr(kCallerKey.size())), std::u16string(value)},
               trimmed(record.timestamp));
  });
}

void rscplldes__enter_ZOPDES(const DestinationRecord& record) {
  const std::u16string_view options = trimmed(record.options);
  const auto has = [&](const VEM_UC* option) { return options.find(option) != options.npos; };
  if (record.type != u'3' || has(u"d=") || !has(u"R=Y") || !has(u"m=<=1")) return;
  with_memory(u"mallocU failed", [&] { add_destination(trimmed(record.name), options); });
}

void rscpcir__consolidate_TCP0I_ZOPDES() {
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  image.legacy_callers_offset = image.legacy_callers_length = 0;
  const std::unique_ptr<Lists> entered(std::exchange(pending, nullptr));
  if (entered)
    with_memory(u"realloc failed", [&]() UNCHECKED_LOCKING { store_pairs(pairs_of(*entered)); });
}

const LegacyPartner* rscpllfd__find_destination(const std::forward_list<LegacyPartner>& list,
                                                std::u16string_view name) {
  const auto found = std::ranges::find(list, name, &LegacyPartner::destination);
  return found != list.end() ? &*found : nullptr;
}

const VEM_UC* languages_of_legacy_caller(const VEM_UC* pairs, u32 length, const VEM_UC* sid) {
  for (std::u16string_view rest(pairs, length);;) {
    const std::size_t sid_end = rest.find(u'\0');
    if (sid_end == rest.npos) return nullptr;
    const std::size_t pair_end = rest.find(u'\0', sid_end + 1);
    if (pair_end == rest.npos) return nullptr;
    if (rest.substr(0, sid_end) == sid) return &rest[sid_end + 1];
    rest.remove_prefix(pair_end + 1);
  }
}
