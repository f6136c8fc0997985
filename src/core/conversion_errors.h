// conversion_errors.h
// Reports a conversion that failed, and tells what that means to a receive and to a send.
#pragma once

#include "core/result_codes.h"
#include "zop/types.h"

// Of the conversion of a value, be it a text or a whole structure.
enum ConversionVerdict : u32 {
  kValueConverted = 0,
  kValueNotConvertible = 1,
  kValueCut = 2,  // what has been converted is good
  kValueLacksReplacement = 3,
  kValueBadIntLength = 4,
  kValueBadInt2Length = 5,
  kValueBadFloatLength = 6,
  kValueBadFloat = 7,
  kValueNoMemory = 8,
  kValueMisplaced = 9,  // the library's own mistake
  kValueBadLine = 10,
};

// The verdict on a result of ox_cnvstrFull, whose arguments follow it. A failure becomes
// the thread's message, which names the pages. The trace of a traced connection tells more; with
// the input's bytes if dump_allowed is kDumpAllowed and the call is no secret one. converter_text
// may be null.
ConversionVerdict ox_zopcon(ZOP_HANDLE handle, const VEM_UC* caller, ConversionCode result,
                            const void* in, u32 in_len, u32 room, const VEM_UC* from_page,
                            const VEM_UC* to_page, u32 substitution, u32 substitute,
                            u32 dump_allowed, const VEM_UC* converter_text);

// kValueMisplaced is a runtime error in both.
GetCode ZopConvErrorHandlerGet(ConversionVerdict verdict);
IoCode ZopConvErrorHandlerIO(ConversionVerdict verdict);
