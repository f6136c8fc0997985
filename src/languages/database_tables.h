// database_tables.h
// No program's call leads here yet, except to apply_migration_control.
// The tables about languages that only a database holds. This library has none, so each question
// records an error that says so, and answers its code.
#pragma once

#include "codepages/converter_errors.h"

u32 look_up_tcp09(VEM_UC language, const VEM_UC* code_page, u32 tolerated);  // RSCPENOOBJ

// UMGLANGCP and UMGLNOCP would change the languages of a migration. They do nothing and answer 0.
inline u32 read_migration_code_pages() { return 0; }
inline u32 read_migration_exclusions() { return 0; }

// UMGCCTL, which steers a migration to Unicode.
u32 migration_control_available();                  // RSCPEODATA
u32 read_migration_control(u8* is_missing);         // sets the flag; RSCPENOOBJ
inline u32 apply_migration_control() { return 0; }  // nothing is done
void report_migration_control(TextWriter writer);
