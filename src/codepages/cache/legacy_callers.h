// legacy_callers.h
// Enters the settings table TCP0I and the destinations ZOPDES into the image that is being laid
// out. Together they say which old partner systems use which code page for which language. These
// enterers wait for a host with a database; this library reads no record of either table.
//
// Running out of memory here is reported and ends the process.
#pragma once

#include <forward_list>
#include <string>

#include "codepages/cache/cache_image.h"
#include "platform/types.h"

// All texts are padded with blanks.
struct SettingRecord {
  VEM_UC key[20];
  VEM_UC active;  // only 'X' counts
  VEM_UC timestamp[14];
  VEM_UC value[240];
};

struct DestinationRecord {
  VEM_UC name[32];
  VEM_UC type;
  VEM_UC options[250];
};

// The keys: processed_languages, utf8gui, rtlinltr, bidi_ctrl_filter, and zopMDMPinc_ followed by
// the identifier (SID) of a calling system, whose value names a destination.
void rscpll0ib__begin_TCP0I() REQUIRES(converter_cache_lock);
void rscpll0i__enter_TCP0I(const SettingRecord& record) REQUIRES(converter_cache_lock);
inline void rscpll0ie__end_TCP0I() {}

void rscplldes__enter_ZOPDES(const DestinationRecord& record);

// Stores the callers and destinations entered so far as the image's legacy caller list: for each
// system its SID and its list of languages and code pages, both terminated. Then forgets them.
void rscpcir__consolidate_TCP0I_ZOPDES() REQUIRES(converter_cache_lock);

struct LegacyPartner {
  std::u16string sid;
  std::u16string destination;
  std::u16string languages;
};
const LegacyPartner* rscpllfd__find_destination(const std::forward_list<LegacyPartner>& list,
                                                std::u16string_view name);  // or null

// The languages of a system out of a legacy caller list of so many units, or null.
const VEM_UC* languages_of_legacy_caller(const VEM_UC* pairs, u32 length, const VEM_UC* sid);
inline bool rscpllsk__sid_known(const VEM_UC* pairs, u32 length, const VEM_UC* sid) {
  return languages_of_legacy_caller(pairs, length, sid) != nullptr;
}
