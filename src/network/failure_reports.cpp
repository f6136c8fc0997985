// How the layer records its failures in the thread's error information, and the check of a handle
// that comes first in every call.

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <iterator>
#include <string_view>

#include "network/network_calls.h"
#include "text/formatted_text.h"
#include "trace/error_record.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixx";

using std::u16string_view;

u16string_view recorded(ErrField field) { return ErrGetFld(field); }

bool is_secure_layer_code(i32 code) {
  return code == NIEQAP_FAILURE || code == NIEROUT_QAP_FAILURE;
}

// Nothing here allocates: the failure may be that memory has run out.
struct TextWithoutArguments {
  explicit TextWithoutArguments(i32 code) {
    VEM_UC* next = text;
    for (const VEM_UC* c = NiTxt(code); *c != 0 && next != std::end(text) - 1; ++c) {
      const bool is_placeholder = c[0] == u'%' && c[1] == u's';
      *next++ = is_placeholder ? u'?' : *c;
      if (is_placeholder) ++c;
    }
  }
  VEM_UC text[100] = {};
};

bool is_recorded(i32 code) {
  char digits[12];
  char* const end = std::to_chars(digits, std::end(digits), code).ptr;
  return recorded(ERR_FLD_COMPONENT) == kNiComponent &&
         std::ranges::equal(recorded(ERR_FLD_RC), std::string_view(digits, end));
}

}  // namespace

i32 network::record_failure_unchecked(const VEM_UC* module, int line, i32 code, FailedCall call,
                                      const VEM_UC* detail_format, ...) {
  if (is_recorded(code) || (is_secure_layer_code(code) && ErrHasInfo())) return code;

  constexpr std::size_t kRoom = ERR_MAX_LENGTH / 2;  // leaves the other fields of a record theirs
  VEM_UC detail[kRoom + 1] = {};
  va_list arguments;
  va_start(arguments, detail_format);
  vswprintfU16(detail, kRoom, detail_format, arguments);
  va_end(arguments);
  const u8 log = call.name != nullptr && call.log ? 1 : 0;
  ErrISetSys(kNiComponent, kNiVersion, module, line, log, TextWithoutArguments(code).text, code,
             detail, call.name, call.error, nullptr, nullptr, nullptr, nullptr);
  return code;
}

void NiErrSet(i32 code) {
  if (is_secure_layer_code(code) && ErrHasInfo()) {
    ErrReplace(ERR_FLD_RC, code);
    ErrReplace(ERR_FLD_COMPONENT, kNiComponent);
    return;
  }
  // A record with another location came from a partner and says more than the code.
  if (ErrHasInfo() && recorded(ERR_FLD_LOCATION) != ErrGetLocation()) return;
  network::record_failure(nullptr, 0, code, {}, u"");
}

NiHdlRec* network::valid_record(const VEM_UC* caller, NiHandle hdl) {
  if (handle_is_in_use(hdl)) return &nitab[hdl];
  TRACE_ERROR(u"%s: invalid hdl %d", caller, hdl);
  NI_FAILURE(NIEINVAL, u"");
  return nullptr;
}
