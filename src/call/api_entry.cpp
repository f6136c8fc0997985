#include "call/api_entry.h"

#include "call/receive_descriptor.h"
#include "call/type_codes.h"
#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/last_error.h"
#include "core/thread_block.h"
#include "text/formatted_text.h"
#include "zop/errors.h"

namespace {

bool is_owner(const ZopThreadGlobals* thread, ZOP_HANDLE handle, const ZopCntl* connection) {
  const bool is_known = thread && connection && connection->owner == thread->thread;
  return is_known || zop_owner_check(handle);
}

[[gnu::cold]] void report_length(ZOP_HANDLE handle, const VEM_UC* function, u32 index,
                                 const ZOP_PARAMETER& parameter, u32 expected) {
  VEM_UC text[1024];
  snprintfTruncU16(text, std::size(text),
                   u"Invalid Parameter%s%s detected\n"
                   u" parameter[%d].name = %.*s\n"
                   u" parameter[%d].type = %d\n"
                   u" parameter[%d].leng = %d expected %d\n"
                   u"-> -------------------- <-\n\n",
                   function ? u" in function " : u"", function ? function : u"", index,
                   parameter.nlen, parameter.name, index, parameter.type, index, parameter.leng,
                   expected);
  zop_is_trace_on(handle) ? zop_trace_puts(text) : zop_error_file_printf(handle, text);

  zop_note_refusal(u"The length of parameter %.*s is %u and must be %u", parameter.nlen,
                   parameter.name, parameter.leng, expected);
}

}  // namespace

ZOP_RC zop_api_check_handle(ZOP_HANDLE handle, const VEM_UC* api_name, u32 flags, bool* traced,
                            ZopCntl** connection) {
  const ZopThreadGlobals* const thread = zop_get_globals();
  *connection = nullptr;
  *traced = zop_is_trace_on(handle);
  if (zop_settings.safe_mode && ZopHealthCheckU(nullptr) != 0) [[unlikely]] {
    zop_error_printf(handle, u"ZopHealthCheck failed. Some memory areas are no more valid\n");
    zop_note_refusal(u"Some memory areas are no more valid");
    return ZOP_MEMORY_INSUFFICIENT;
  }
  if (*traced && (flags & kTraceNameOnly) != 0) {
    zop_trace_printf(u"\n>>> %s ...\n", api_name);
  } else if (*traced) {
    zop_trace_printf(u"\n>>> %s [%u] ...\n", api_name, handle);
  }
  if (!zop_is_initialized()) return ZOP_NOT_INITIALIZED;

  ZopCntl* found = zop_get_cntl(handle);
  if (!is_owner(thread, handle, found)) return zop_refuse(handle, ZOP_NOT_OWNER);
  const bool may_end = (flags & (kOnlyLooks | kOutermost)) == kOutermost;
  if (found != nullptr && found->state.unwanted && may_end) [[unlikely]]
    found = zop_close_unwanted(*found);
  if (found == nullptr) return zop_refuse(handle, ZOP_INVALID_HANDLE);
  if ((flags & kRefuseBroken) != 0 && zop_has_ended(*found)) return zop_refuse(handle, ZOP_CLOSED);
  *connection = found;
  return ZOP_OK;
}

ZOP_RC zop_check_param_array(const ZOP_PARAMETER* parameters, ZOP_HANDLE handle,
                             const VEM_UC* function) {
  if (parameters == nullptr) return ZOP_OK;
  for (const ZOP_PARAMETER* entry = parameters; entry->name != nullptr; ++entry) {
    if (entry->nlen > kLongestParameterName) [[unlikely]] {
      zop_note_refusal(u"The name of a parameter has more than %u characters",
                       kLongestParameterName);
      return ZOP_INVALID_PARAMETER;
    }
    const u32 expected = fitting_length(entry->type, entry->leng);
    if (entry->leng != expected) [[unlikely]] {
      report_length(handle, function, static_cast<u32>(entry - parameters), *entry, expected);
      return ZOP_INVALID_PARAMETER;
    }
  }
  return ZOP_OK;
}

ZOP_RC zop_map_receive_rc(IoCode code) {
  // clang-format off
  switch (code) {
    case ZOPIO_OK:                return ZOP_OK;
    case ZOPIO_ERROR_NOMEM:       return ZOP_MEMORY_INSUFFICIENT;
    case ZOPIO_ERROR_NOHANDLE:    return ZOP_INVALID_HANDLE;
    case ZOPIO_ERROR_DEALLOCATED: return ZOP_CLOSED;
    case ZOPIO_ERROR_CONVERSION:
    case ZOPIO_ERROR_REPLACEMENT: return ZOP_CONVERSION;
    default:                      return ZOP_FAILURE;
  }
  // clang-format on
}

void zop_close_after_failure(ConnectionRef connection, u32 line) {
  if (connection.get() != nullptr) ox_zopclose(connection.handle, u"oxzop", line);
}
