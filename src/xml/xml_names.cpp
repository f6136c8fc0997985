#include "xml/xml_names.h"

#include "text/character_classes.h"
#include "text/record_texts.h"

namespace {

constexpr TextView kEscapedSigns = u" !#$%&()*.<>?@{|}~";
constexpr TextView kQuotes = u"\"'";  // are understood, but never written
constexpr TextView kHexDigits = u"0123456789ABCDEF";
constexpr TextView kSlashEscape = u"_-";
constexpr TextView kCodeEscape = u"_--";
constexpr std::size_t kShortestNamespaceRun = 3;

bool holds(TextView set, VEM_UC unit) { return set.find(unit) != set.npos; }
VEM_UC lower(VEM_UC unit) { return static_cast<VEM_UC>(tolowerU16(unit)); }
VEM_UC upper(VEM_UC unit) { return static_cast<VEM_UC>(toupperU16(unit)); }

// One name on its way.
class Translation {
 public:
  Translation(const VEM_UC* from, u64 length, VEM_UC* to, u64 capacity)
      : rest(from, from && to ? length : 0), to_(to), capacity_(capacity) {}

  bool goes_on() const { return !failed_ && !rest.empty(); }
  bool is_at_start() const { return written_ == 0; }
  u64 result() const { return failed_ ? 0 : written_; }
  void fail() { failed_ = true; }

  VEM_UC take() {
    const VEM_UC unit = rest.front();
    rest.remove_prefix(1);
    return unit;
  }
  bool skip(TextView start) {
    if (!rest.starts_with(start)) return false;
    rest.remove_prefix(start.size());
    return true;
  }

  void put(VEM_UC unit) {
    if (written_ == capacity_) return fail();
    to_[written_++] = unit;
  }
  void put(TextView text) {
    for (const VEM_UC unit : text) put(unit);
  }

  void put_escaped(VEM_UC unit) {
    if (unit == u'/') return put(kSlashEscape);
    if (!isdigitU16(unit) && !holds(kEscapedSigns, unit)) return fail();
    put(kCodeEscape);
    put(kHexDigits[unit / 16]);
    put(kHexDigits[unit % 16]);
  }

  // False when no escape is next.
  bool decode_escape() {
    if (skip(kCodeEscape)) {
      decode_digits();
    } else if (skip(kSlashEscape)) {
      put(u'/');
    } else {
      return false;
    }
    return true;
  }

  TextView rest;

 private:
  void decode_digits() {
    if (rest.size() < 2) return fail();
    const std::size_t high = kHexDigits.find(upper(take()));
    const std::size_t low = kHexDigits.find(upper(take()));
    if (high == TextView::npos || low == TextView::npos) return fail();
    const auto unit = static_cast<VEM_UC>(high * 16 + low);
    if (!isdigitU16(unit) && !holds(kEscapedSigns, unit) && !holds(kQuotes, unit)) return fail();
    put(unit);
  }

  VEM_UC* const to_;
  const u64 capacity_;
  u64 written_ = 0;
  bool failed_ = false;
};

u64 escape(Translation name, bool lower_case) {
  while (name.goes_on()) {
    const VEM_UC unit = name.take();
    const bool may_follow = isdigitU16(unit) || (unit == u'.' && !lower_case);
    if (isalphaU16(unit) || unit == u'_' || (may_follow && !name.is_at_start())) {
      name.put(lower_case ? lower(unit) : unit);
    } else {
      name.put_escaped(unit);
    }
  }
  return name.result();
}

u64 unescape(Translation name, bool upper_case) {
  while (name.goes_on()) {
    if (name.rest == u"_" || name.rest == kSlashEscape) return 0;
    if (name.decode_escape()) continue;
    const VEM_UC unit = name.take();
    name.put(upper_case ? upper(unit) : unit);
  }
  return name.result();
}

// Capitals in a row are a namespace, but for the last, which begins a word.
std::size_t namespace_length(TextView text) {
  const std::size_t run = std::ranges::find_if_not(text, isupperU16) - text.begin();
  const bool is_one = run >= kShortestNamespaceRun && (run == text.size() || islowerU16(text[run]));
  return is_one ? run - 1 : 0;
}

}  // namespace

u64 XMLCcvEscapeName(const VEM_UC* name, u64 length, VEM_UC* xml_name, u64 capacity) {
  return escape({name, length, xml_name, capacity}, false);
}

u64 XMLCcvUnescapeName(const VEM_UC* xml_name, u64 length, VEM_UC* name, u64 capacity) {
  return unescape({xml_name, length, name, capacity}, false);
}

u64 XMLCcvEscapeNameLower(const VEM_UC* name, u64 length, VEM_UC* xml_name, u64 capacity) {
  return escape({name, length, xml_name, capacity}, true);
}

u64 XMLCcvUnescapeNameUpper(const VEM_UC* xml_name, u64 length, VEM_UC* name, u64 capacity) {
  return unescape({xml_name, length, name, capacity}, true);
}

u64 XMLCcvEscapeNameCamel(const VEM_UC* name, u64 length, VEM_UC* xml_name, u64 capacity) {
  Translation t(name, length, xml_name, capacity);
  bool in_namespace = t.skip(u"/");
  bool dropped = !in_namespace && t.skip(u"_");  // a '_' before this unit
  bool capital = !dropped;
  while (t.goes_on()) {
    const VEM_UC unit = t.take();
    const bool ends_namespace = unit == u'/' && in_namespace;
    const bool ends_word = unit == u'_' && !dropped;
    if (ends_namespace) {
      in_namespace = false;
    } else if (isalphaU16(unit)) {
      t.put(capital || in_namespace ? upper(unit) : lower(unit));
    } else if (isdigitU16(unit) && (dropped || !t.is_at_start())) {
      if (dropped) t.put(u'_');
      t.put(unit);
    } else if (unit != u'_') {
      t.put_escaped(unit);
    } else if (dropped) {
      t.put(unit);
    }
    dropped = ends_word;
    capital = ends_word || ends_namespace;
  }
  return capital || in_namespace ? 0 : t.result();
}

u64 XMLCcvUnescapeNameCamel(const VEM_UC* xml_name, u64 length, VEM_UC* name, u64 capacity) {
  Translation t(xml_name, length, name, capacity);
  if (t.goes_on() && !isupperU16(t.rest[0]) && t.rest[0] != u'_') t.put(u'_');
  while (t.goes_on()) {
    if (t.decode_escape()) continue;
    if (const std::size_t letters = namespace_length(t.rest)) {
      t.put(u'/');
      for (std::size_t i = 0; i < letters; ++i) t.put(t.take());
      t.put(u'/');
      t.put(t.take());
      continue;
    }
    const VEM_UC unit = t.take();
    const bool doubles = unit == u'_' && (t.rest.empty() || !isdigitU16(t.rest[0]));
    if (doubles || (isupperU16(unit) && !t.is_at_start())) t.put(u'_');
    t.put(upper(unit));
  }
  return t.result();
}
