// partner_code_page.h
// No program's call leads here yet, except to rscpLCgetCtry and legacyInfoGet.
// Which code page a partner uses who logs on in a language. Code pages are 4 units without a
// terminator; the answer may take the place of the partner's present one, and is left alone when
// there is none. Option 9 of the converter cache traces every question.
#pragma once

#include "platform/types.h"

// From the list that is kept for the partner's system (its name up to a blank, at most 8 units; may
// be empty), else from a fixed table. The present code page stays when it serves all languages, and
// for the languages blank and 'Z'. RSCPENOCONV when the language has no code page in the list or of
// the partner's family, RSCPEINVAL for an unknown language or a malformed list.
u32 rscpLCgetCtry(VEM_UC* code_page, VEM_UC language, const VEM_UC* partner_code_page,
                  const VEM_UC* partner_system);

// ---- Lists as text: u"A1100DE$8000J$$" gives 1100 to D and E, 8000 to J ------------------------
// 0, RSCPENOCONV for a language that is not listed, RSCPEINVAL for a malformed list.
u32 readLClistA(VEM_UC* code_page, const VEM_UC* list, VEM_UC language);
// The same for a destination's list, whose type must be 'A'. A blank language keeps the present
// code page.
u32 rscpLCgetCdst(VEM_UC* code_page, const VEM_UC* list, VEM_UC language,
                  const VEM_UC* partner_code_page, const VEM_UC* destination);

// The list that is kept for a system, or null. It lies in the converter cache: hold its lock.
const VEM_UC* legacyInfoGet(const VEM_UC* partner_system);

// ---- Lists as bytes ----------------------------------------------------------------------------
// The number of entries (at most 50), and of each 4 digits, the number of its languages and their
// keys.

// As rscpLCgetCdst. An entry without languages answers for all that were not found before it, with
// RSCPENOOBJ.
u32 rscpLCgetC(VEM_UC* code_page, const u8* list, VEM_UC language, const VEM_UC* partner_code_page,
               const VEM_UC* partner_system);

// This instance's own list. 0, RSCPEINTERN when the cache is not in order, RSCPETOOLONG.
u32 rscpLCListGetSize(u32* size);
u32 rscpLCListGet(u8* list, u32 capacity);
