// code_page_files.h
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
// Hexadecimal digits are upper case. Lines outside these sections are skipped.
#pragma once

#include "codepages/table_load.h"

// RSCPEIO when the file cannot be read. A row whose number names no character is reported and
// skipped.
u32 rscpdlff__load_from_file(TableLoad& load, EntryMode mode);

// The character whose internal number stands in the field. RSCPENOOBJ when there is none.
u32 rscpllcn__check_charno(u32* character, const VEM_UC* table, std::u16string_view field,
                           std::u16string_view code_page);
