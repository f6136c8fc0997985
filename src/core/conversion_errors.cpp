#include "core/conversion_errors.h"

#include "core/connection_errors.h"
#include "core/connection_table.h"
#include "core/settings.h"
#include "core/text_conversion.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/value_dump.h"
#include "tables/raise.h"

ConversionVerdict ox_zopcon(ZOP_HANDLE handle, const VEM_UC* caller, ConversionCode result,
                            const void* in, u32 in_len, u32 room, const VEM_UC* from_page,
                            const VEM_UC* to_page, u32 substitution, u32 substitute,
                            u32 dump_allowed, const VEM_UC* converter_text) {
  if (result == CNVSTR_OK) return kValueConverted;
  if (result == CNVSTR_OVERFLOW) return kValueCut;
  if (result == CNVSTR_ABORT && ox_cnvstr_lacked_memory()) return kValueNoMemory;
  zop_set_message(u"Cannot convert from codepage %.4s to codepage %.4s%s", from_page, to_page,
                  result == CNVSTR_ABORT ? u": one of them is not available" : u"");
  if (zop_is_trace_on(handle)) {
    zop_trace_printf(u"ZOP ERROR > %s [%u]", caller, handle);
    zop_trace_printf(u"  Converter returned %d\n", result);
    zop_trace_printf(u"  Cannot convert from codepage %.4s to codepage %.4s\n", from_page, to_page);
    if (converter_text != nullptr) {
      zop_trace_printf(u"  Converter called by the function %s returned [%s]\n", caller,
                       converter_text);
    }
    zop_trace_printf(u"  Value of ignore flag is: %d\n", substitution);
    zop_trace_printf(u"  Hex value of repl_char is: 0x%x\n", substitute);
    zop_trace_printf(u"  Hex value of g_zop_repl_char is: 0x%x\n",
                     zop_settings.replacement_char.get());
    zop_trace_printf(u"  Size of output area is: %u\n", room);
    zop_trace_printf(u"  Char stream length is: %u\n", in_len);
    zop_trace_printf(u"  The hex-charakter stream is:\n");
    if (dump_allowed == kDumpAllowed && !zop_hides_values(zop_get_cntl(handle))) {
      zop_trace_dump(0, in, in_len);
    }
  }
  return result == CNVSTR_BAD_SUBSTITUTE ? kValueLacksReplacement : kValueNotConvertible;
}

GetCode ZopConvErrorHandlerGet(ConversionVerdict verdict) {
  switch (verdict) {
    case kValueConverted:
    case kValueCut:
      return ZOPGET_OK;
    case kValueLacksReplacement:
      return ZOPGET_REPLACEMENT;
    case kValueNoMemory:
      return ZOPGET_NO_MEMORY;
    case kValueMisplaced:
      OX_RAISE(u"RUNT_INTERNAL_ERROR");
    case kValueBadLine:
      return ZOPGET_LINE_CONVERSION;
    default:
      return ZOPGET_CONVERSION;
  }
}

IoCode ZopConvErrorHandlerIO(ConversionVerdict verdict) {
  switch (verdict) {
    case kValueConverted:
    case kValueCut:
      return ZOPIO_OK;
    case kValueLacksReplacement:
      return ZOPIO_ERROR_REPLACEMENT;
    case kValueNoMemory:
      return zop_report_io_error(ZOPIO_ERROR_NOMEM);
    case kValueMisplaced:
      OX_RAISE(u"RUNT_INTERNAL_ERROR");
    default:
      return ZOPIO_ERROR_CONVERSION;
  }
}
