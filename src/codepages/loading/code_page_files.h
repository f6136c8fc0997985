// code_page_files.h
// No program's call leads here yet, except to load_page_file and rscpllcn__check_charno.
// A page file supplies a code page whose content the library does not know. It is S1102.CPA for
// page 1102, in the current directory, and lists codes by internal character number:
//
//   TCP02
//   00065 41                one byte
//   TCP03
//   00196 2 C3 84           a length from 1 to 4, and so many bytes
//   TCP07
//   00214 005 1B4E00D61B    a length from 5 to 126, and so many bytes
//
// A character's number is its Unicode value up to U+0FFF, except that U+0964 has 4886. Others:
//   4096 U+2000 to U+206F   4208 U+20A0 to U+20BF   4240 U+2100 to U+213F   4304 U+2200 to U+22FF
//   4560 U+2500 to U+25FF   4816 U+FF61 to U+FF9F   4879 U+FB00 to U+FB06
//
// Numbers keep their leading zeros. Lines outside these sections are skipped, and so, with a
// report, are rows of another form. A missing file is reported once, and looked for whenever its
// page is needed.
#pragma once

#include "codepages/loading/table_load.h"

// RSCPEIO when the file cannot be read. A row of another form, or whose number names no character,
// is reported and skipped.
u32 load_page_file(TableLoad& load, EntryMode mode) REQUIRES(converter_cache_lock);

// The internal number that stands in the field. RSCPENOOBJ, and nothing stored, when it names no
// character.
u32 rscpllcn__check_charno(u16* number, const VEM_UC* table, const VEM_UC* field, u32 field_length,
                           const VEM_UC* code_page, u32 code_page_length)
    REQUIRES(converter_cache_lock);

// One row in the form of a database table: the code page, then the fields of the line without the
// blanks between them, as in u"1102001962C384". RSCPENOOBJ for a row that is skipped, else the
// answer of the enterer (convert_tables.h).
u32 rscpll2i__enter_TCP02_in(T1Entry* input, const VEM_UC* row, EntryMode mode)
    REQUIRES(converter_cache_lock);
u32 rscpll3i__enter_TCP03_in(T1Entry* input, CopyMode copy, const VEM_UC* row, EntryMode mode)
    REQUIRES(converter_cache_lock);
u32 rscpll7i__enter_TCP07_in(T1Entry* input, CopyMode copy, const VEM_UC* row, EntryMode mode)
    REQUIRES(converter_cache_lock);
u32 rscpll2o__enter_TCP02_out(T2Entry* output, CopyMode copy, const VEM_UC* row, EntryMode mode)
    REQUIRES(converter_cache_lock);
u32 rscpll3o__enter_TCP03_out(T2Entry* output, CopyMode copy, const VEM_UC* row, EntryMode mode)
    REQUIRES(converter_cache_lock);
u32 rscpll7o__enter_TCP07_out(T2Entry* output, CopyMode copy, const VEM_UC* row, EntryMode mode)
    REQUIRES(converter_cache_lock);
