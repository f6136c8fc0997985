// cache_report.h
// The converter cache as a report for people.
#pragma once

#include "codepages/converter_errors.h"

enum CacheReportSection : u32 {
  kReportAreas = 0x01,        // state, address and the areas of the tables
  kReportCodePages = 0x02,    // catalogue rows and their tables
  kReportRecordsRead = 0x04,  // also clears the counts "since last stat"
  kReportStandard = 0x08,     // areas, settings, language map and language lists
  kReportSources = 0x10,      // where each code page comes from
  kReportUnloaded = 0x20,     // code pages without tables too
  kReportSettings = 0x40,     // history, settings and the lists of the header
  kReportLanguageMap = 0x80,
  kReportLanguageLists = 0x100,
};

// Hands the chosen sections to the writer, a line a call. Answers 0.
u32 rscpcs_cache_status(u32 sections, TextWriter writer, u32 unused = 0);

// Draws the stretch from..to of 0..total in width units, to half a unit: "___/XX\__". No
// terminator. A width outside 1..10000 gives one '?', an impossible stretch width of them.
void rscpcsb_bar_graph(VEM_UC* bar, i32 width, i32 from, i32 to, i32 total);
