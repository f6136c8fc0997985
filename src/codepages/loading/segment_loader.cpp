#include "codepages/loading/segment_loader.h"

#include <algorithm>
#include <array>

#include "codepages/cache/converter_cache.h"
#include "codepages/loading/conversion_rules.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpdl";
constexpr std::size_t kMostBuildEntries = 100;

std::array<VEM_UC, kSegmentNameLength + 1> wide_name(std::string_view name) {
  std::array<VEM_UC, kSegmentNameLength + 1> wide{u"     "};
  std::ranges::copy(name.substr(0, kSegmentNameLength), wide.begin());
  return wide;
}

bool takes_class(const TableLoad& load, SegmentClass segment_class) {
  switch (load.mask & (kOnlyOrdinarySegments | kOnlyControlSegments)) {
    case kOnlyOrdinarySegments:
      return segment_class != SegmentClass::kControlCodes;
    case kOnlyControlSegments:
      return segment_class != SegmentClass::kOrdinary;
    default:
      return true;
  }
}

bool takes_character(const TableLoad& load, u32 character) {
  const u32 only = load.mask & (kOnlyUnicodeCharacters | kOnlyOwnCharacters);
  return only !=
         (character > kHighestUnicodeCharacter ? kOnlyUnicodeCharacters : kOnlyOwnCharacters);
}

u32 load_build_list(TableLoad& load, std::span<const BuildEntry> list, i32 depth)
    REQUIRES(converter_cache_lock) {
  if (depth <= 1) return report_depth_spent(load);
  u32 too_many = 0;
  if (list.size() >= kMostBuildEntries) {
    too_many = report_fault(kModule, kTolerateAll,
                            {RSCPEINTERN, 26, u"CPN", u"Too many rows in TCPSBUILD"});
    list = list.first(kMostBuildEntries);
  }
  count_records(kTCPSBUILD, static_cast<u32>(list.size()));

  const BuildEntry* storage[kMostBuildEntries];
  const std::span entries(storage, list.size());
  std::ranges::transform(list, entries.begin(), [](const BuildEntry& entry) { return &entry; });
  std::ranges::sort(entries, [](const BuildEntry* a, const BuildEntry* b) {
    const i32 difference = rscpdlc2__compare_build_order(a, b);
    return difference != 0 ? difference < 0 : a < b;
  });

  for (const BuildEntry* entry : entries) {
    const bool replaces = load.is_output() ? entry->replaces_output : entry->replaces_input;
    const u32 result =
        load_segment(load, entry->name,
                     entry->control_codes ? SegmentClass::kControlCodes : SegmentClass::kOrdinary,
                     replaces ? kReplace : kKeepFirst, depth - 1);
    if (result != 0) return result;
  }
  return too_many;
}

u32 report_output_problem(const TableLoad& load, u32 answer, u32 length) {
  const i32 location = 43 + static_cast<i32>(std::min(length, 3u));
  return report_fault(
      kModule, kTolerateAll,
      {answer, location, u"F5L", u"rscpeo4__enter_out_4code problem", load.row->name()});
}

}  // namespace

u32 report_missing_segment(std::string_view name) {
  const auto wide = wide_name(name);
  return report_fault(
      kModule, kTolerateAll,
      {RSCPENOCONV, 36, u"CPD", FaultText(u"in segment \"%s\"not in F5 memory", wide.data()),
       FaultText(u"%s&2004/09/16&", wide.data())});
}

u32 report_depth_spent(const TableLoad& load) {
  return report_fault(
      kModule, kTolerateAll,
      {RSCPEINTERN, 15, u"CPE",
       FaultText(u"maximum recursion depth (%d) for codepage inclusions exceeded", kInclusionDepth),
       FaultText(u"%.4s&%d&", load.row->code_page, kInclusionDepth)});
}

u32 load_segment(TableLoad& load, std::string_view name, SegmentClass segment_class, EntryMode mode,
                 i32 depth) {
  const Segment* const segment = load.find_segment(name);
  if (segment == nullptr) return report_missing_segment(name);
  rscptd_thread_data()->loader_mark = true;
  count_records(kTCPSEG);
  switch (segment->kind) {
    case SegmentKind::kMapping:
      if (!takes_class(load, segment_class)) return 0;
      return load_mapping(load, *segment, mode);
    case SegmentKind::kRule:
      if (!takes_class(load, segment_class)) return 0;
      count_records(kTCPSRULE);
      return load_rule(load, segment->rule.kind, RuleAttributes(segment->rule), mode);
    case SegmentKind::kBuildList:
      return load_build_list(load, segment->build_list, depth);
    default:
      return report_fault(
          kModule, kTolerateAll,
          {RSCPEINTERN, 25, u"CPN", u"Illegal TCPSEG-KIND in F5", wide_name(name).data()});
  }
}

u32 load_mapping(TableLoad& load, const Segment& segment, EntryMode mode) {
  MappingCursor cursor(segment.mapping);
  for (MappingPoint point; cursor.next(&point);) {
    const bool is_long = point.length > 4;
    count_records(is_long ? kTCPSPTL : kTCPSPTS);
    if (point.character == u' ') load.set_blank(point.length, point.code);
    if (!takes_character(load, point.character)) continue;
    const u32 result = load.tally(load.enter_code(is_long ? u"TCPSPTL" : u"TCPSPTS",
                                                  point.character, point.length, point.code, mode));
    if (result == 0) continue;
    return load.is_output() && !is_long ? report_output_problem(load, result, point.length)
                                        : result;
  }
  return 0;
}
