// cpic_failures.h
// How the layer's calls fail: they record a numbered error for the thread, write it to the trace,
// and answer a return code. The compiler checks the arguments against the number's texts.
//
//   CPIC_LOG(u"S8D", caller, u"max conv", u"%3.3d", count);
//   return cpic::fail<C_MAX_CONV>(CM_PRODUCT_SPECIFIC_ERROR, count);
#pragma once

#include <source_location>

#include "gateway/cpic_texts.h"
#include "gateway/error_texts.h"
#include "trace/error_record.h"

// An entry for the system log of a host that keeps one, and a LOG line in the trace.
#define CPIC_LOG(id, caller, text, ...)                             \
  do {                                                              \
    const trace::LocationBracket log_bracket_(u"y5cpic", __LINE__); \
    if (trace::is_on(1)) DpTrcLog(id, caller, text, __VA_ARGS__);   \
    DpSysLog(id, caller, text, __VA_ARGS__);                        \
  } while (false)

namespace cpic {

constexpr VEM_UC kComponent[] = u"CPIC (TCP/IP) with Unicode";
constexpr VEM_UC kModule[] = u"y5cpic";

// A return code, and the line that answers it.
struct CodeAt {
  CodeAt(u32 code, std::source_location where = std::source_location::current())
      : rc(code), line(static_cast<i32>(where.line())) {}
  u32 rc;
  i32 line;
};

template <class... A>
consteval bool serve_texts(ErrorRow row) {
  std::size_t wanted = 0;
  for (const VEM_UC* format : {row.text, row.detail}) {
    formatter::for_each_printed(format, [&](formatter::Kind) { ++wanted; });
  }
  using formatter::check_format, formatter::printed_kind, formatter::Use;
  return wanted == sizeof...(A) &&
         check_format(row.text, Use::kPrintLeading, {printed_kind<A>()...}) &&
         check_format(row.detail, Use::kPrintTrailing, {printed_kind<A>()...});
}

// With the call that failed and the system's error number.
template <CpicError kError, class... A>
[[gnu::cold]] u32 fail_in_call(CodeAt code, const VEM_UC* call, i32 error_number, A... arguments) {
  constexpr ErrorRow row = error_row(kError);
  static_assert(serve_texts<A...>(row));
  unchecked::ErrSetSys(kComponent, CpicGetVersion(), kModule, code.line, 0, row.text, kError,
                       row.detail, call, error_number, arguments...);
  ErrTrace(DpTrcHandle);
  return code.rc;
}

template <CpicError kError, class... A>
u32 fail(CodeAt code, A... arguments) {
  return fail_in_call<kError>(code, nullptr, 0, arguments...);
}

// ---- Failures that many calls share ----------------------------------------------------------
// These answer CM_PARAMETER_ERROR. The value is shown as it is, as "<NULL>", as a number, and as a
// length with its limit.
u32 illegal_argument(const VEM_UC* call, const VEM_UC* parameter, const VEM_UC* value);
u32 missing_argument(const VEM_UC* call, const VEM_UC* parameter);
u32 illegal_number(const VEM_UC* call, const VEM_UC* parameter, u32 value,
                   Format<u32> format = u"%d");
u32 too_long(const VEM_UC* call, const VEM_UC* parameter, std::size_t length, u32 limit);

u32 no_memory(CodeAt code, const VEM_UC* call, std::size_t bytes);
u32 wrong_state(const u8* conversation_id, const VEM_UC* call, const VEM_UC* state);  // 25

// A step on the way has failed and recorded why: the LOG entry "S92" with its name and result.
void log_failed_step(const VEM_UC* call, const VEM_UC* step, i32 result);

// Later errors of this thread are said to have happened here.
void set_local_error_location();

// Puts the thread's error record, or that it has none, back at the end of a block.
class KeptError {
 public:
  KeptError();
  ~KeptError();
  KeptError(const KeptError&) = delete;
  KeptError& operator=(const KeptError&) = delete;

 private:
  VEM_UC record_[ERR_MAX_LENGTH];
  u32 length_ = 0;
};

// The end of every call: its code is the result, and is stored where the caller wants it.
inline u32 answer(u32* rc, u32 code) {
  if (rc != nullptr) *rc = code;
  return code;
}

}  // namespace cpic
