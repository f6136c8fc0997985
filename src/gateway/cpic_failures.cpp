#include "gateway/cpic_failures.h"

#include <algorithm>
#include <cerrno>

#include "text/formatted_text.h"
#include "trace/error_record_exchange.h"

namespace cpic {

u32 illegal_argument(const VEM_UC* call, const VEM_UC* parameter, const VEM_UC* value) {
  return fail<C_ILLEGAL_PARAMETER2>(CM_PARAMETER_ERROR, call, parameter, value);
}

u32 missing_argument(const VEM_UC* call, const VEM_UC* parameter) {
  return illegal_argument(call, parameter, u"<NULL>");
}

u32 illegal_number(const VEM_UC* call, const VEM_UC* parameter, u32 value, Format<u32> format) {
  VEM_UC text[32];
  snprintfTruncU16(text, std::size(text), format, value);
  return illegal_argument(call, parameter, text);
}

u32 too_long(const VEM_UC* call, const VEM_UC* parameter, std::size_t length, u32 limit) {
  VEM_UC text[32];
  snprintfTruncU16(text, std::size(text), u"%d (max: %d)", static_cast<u32>(length), limit);
  return illegal_argument(call, parameter, text);
}

u32 no_memory(CodeAt code, const VEM_UC* call, std::size_t bytes) {
  CPIC_LOG(u"S71", call, u"malloc failed", u"%3.3d", ENOMEM);
  return fail_in_call<C_NO_MEM>(code, call, ENOMEM, static_cast<u32>(bytes));
}

u32 wrong_state(const u8* conversation_id, const VEM_UC* call, const VEM_UC* state) {
  return fail<C_STATE_CHECK>(CM_PROGRAM_STATE_CHECK, IdText(conversation_id).text, call, state);
}

void log_failed_step(const VEM_UC* call, const VEM_UC* step, i32 result) {
  CPIC_LOG(u"S92", call, step, u"% 2.2d", result);
}

void set_local_error_location() { ErrSetLocation(u"CPIC (TCP/IP) on local host with Unicode"); }

KeptError::KeptError() {
  VEM_UC* record = nullptr;
  u32 length = 0;
  if (ErrGetAttr(&record, &length) != ERR_OK) return;
  length_ = length;
  std::copy_n(record, length, record_);
}

KeptError::~KeptError() {
  ErrClear();
  if (length_ != 0) ErrCpTo(record_, length_);
}

}  // namespace cpic
