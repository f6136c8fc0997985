// migration_languages.h
// No program's call leads here yet.
// For the migration of a database: its code pages, and for every language the one that holds its
// texts.
#pragma once

#include "codepages/converter_errors.h"

struct MigrationLanguage {
  VEM_UC language;
  i32 code_page_index;  // into the list of code pages; -1: none
};

constexpr i32 kWithMigrationTables = 2;  // the mode that also asks the tables UMG*

// The code pages (4 units each) are the system's, each Unicode form in one byte order only. The
// languages are the profile's installed ones, then all others; language_count tells how many there
// are, even when fewer fit. 0, or RSCPEINVAL when the code pages cannot be had or the capacity for
// languages is above 256.
u32 GetDBMigrateCodePagesLangs(VEM_UC* code_pages, i32 code_page_capacity, u32* code_page_count,
                               MigrationLanguage* languages, i32 language_capacity,
                               u32* language_count, TextWriter writer = rscpgtw_get_text_writer(2),
                               i32 mode = 0);
