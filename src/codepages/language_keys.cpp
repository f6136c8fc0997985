#include "codepages/language_keys.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

struct Language {
  VEM_UC key;
  std::u16string_view iso;
};

constexpr Language kLanguages[kLanguageKeyCount] = {
    {u'&', u"Z9"}, {u'(', u"Z2"}, {u')', u"Z3"}, {u',', u"Z4"}, {u'.', u"Z5"}, {u'/', u"Z6"},
    {u':', u"Z7"}, {u';', u"Z8"}, {u'0', u"SR"}, {u'1', u"ZH"}, {u'2', u"TH"}, {u'3', u"KO"},
    {u'4', u"RO"}, {u'5', u"SL"}, {u'6', u"HR"}, {u'7', u"MS"}, {u'8', u"UK"}, {u'9', u"ET"},
    {u'A', u"AR"}, {u'B', u"HE"}, {u'C', u"CS"}, {u'D', u"DE"}, {u'E', u"EN"}, {u'F', u"FR"},
    {u'G', u"EL"}, {u'H', u"HU"}, {u'I', u"IT"}, {u'J', u"JA"}, {u'K', u"DA"}, {u'L', u"PL"},
    {u'M', u"ZF"}, {u'N', u"NL"}, {u'O', u"NO"}, {u'P', u"PT"}, {u'Q', u"SK"}, {u'R', u"RU"},
    {u'S', u"ES"}, {u'T', u"TR"}, {u'U', u"FI"}, {u'V', u"SV"}, {u'W', u"BG"}, {u'X', u"LT"},
    {u'Y', u"LV"}, {u'Z', u"Z1"}, {u'a', u"AF"}, {u'b', u"IS"}, {u'c', u"CA"}, {u'd', u"SH"},
    {u'i', u"ID"},
};

constexpr auto kAlphabet = [] {
  std::array<VEM_UC, kLanguageKeyCount + 1> keys{};
  std::ranges::transform(kLanguages, keys.begin(), &Language::key);
  return keys;
}();

// A packed key counts through the pairs of the 96 characters from the blank on.
constexpr VEM_UC kFirstPacked = 0xAC00;
constexpr VEM_UC kLastPacked = 0xCFFE;
constexpr int kPackable = 96;

constexpr bool is_packable(VEM_UC unit) { return unit >= u' ' && unit < u' ' + kPackable; }

constexpr VEM_UC upper_ascii(VEM_UC unit) {
  return unit >= u'a' && unit <= u'z' ? unit - u'a' + u'A' : unit;
}

const Language* language_of_code(const VEM_UC* iso) {
  const Language* found =
      std::ranges::find(kLanguages, std::u16string_view(iso, 2), &Language::iso);
  return found == std::end(kLanguages) ? nullptr : found;
}

}  // namespace

i32 rscplki_langkey_to_iso(VEM_UC* iso, VEM_UC key) {
  const Language* language = std::ranges::find(kLanguages, key, &Language::key);
  if (language != std::end(kLanguages)) {
    language->iso.copy(iso, 2);
    return 0;
  }
  VEM_UC unpacked[2];
  if (rscplk_unpack_key(unpacked, key) != 0 || language_of_code(unpacked) != nullptr) return 1;
  std::ranges::copy(unpacked, iso);
  return 0;
}

i32 rscpikl_iso_to_langkey(VEM_UC* key, const VEM_UC* iso) {
  const VEM_UC upper[] = {upper_ascii(iso[0]), upper_ascii(iso[1])};
  const Language* language = language_of_code(upper);
  if (language == nullptr) return rscplk_pack_key(key, upper);
  *key = language->key;
  return 0;
}

const VEM_UC* rscplka_langkey_alphabet() { return kAlphabet.data(); }

i32 rscplk_pack_key(VEM_UC* key, const VEM_UC* iso) {
  if (!is_packable(iso[0]) || !is_packable(iso[1])) return 1;
  *key = static_cast<VEM_UC>(kFirstPacked + (iso[0] - u' ') * kPackable + (iso[1] - u' '));
  return 0;
}

i32 rscplk_unpack_key(VEM_UC* iso, VEM_UC key) {
  if (key < kFirstPacked || key > kLastPacked) return 1;
  iso[0] = static_cast<VEM_UC>(u' ' + (key - kFirstPacked) / kPackable);
  iso[1] = static_cast<VEM_UC>(u' ' + (key - kFirstPacked) % kPackable);
  return 0;
}
