#include "core/connection_errors.h"

#include "base/profile_parameters.h"
#include "core/connection_memory.h"
#include "core/connection_table.h"
#include "core/last_error.h"
#include "core/shown_texts.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "text/character_classes.h"
#include "text/digits.h"
#include "text/formatted_text.h"
#include "trace/trace.h"

namespace {

const VEM_UC* name_of(IoCode code) {
  static constexpr struct {
    IoCode code;
    const VEM_UC* name;
  } kNames[] = {
      {ZOPIO_ERROR_TOOLONG, u"TOOLONG"},
      {ZOPIO_ERROR_NOMEM, u"NOMEM"},
      {ZOPIO_ERROR_INTERNAL, u"INTERNAL"},
      {ZOPIO_ERROR_NOHANDLE, u"NOHANDLE"},
      {ZOPIO_ERROR_SYSERROR, u"SYSERROR"},
      {ZOPIO_ERROR_ALREADY_WAITING, u"ALREADY_WAITING"},
      {ZOPIO_ERROR_NO_DATA, u"NO_DATA"},
      {ZOPIO_ERROR_ILL_TYPE, u"ILL_TYPE"},
      {ZOPIO_ERROR_DEALLOCATED, u"DEALLOCATED"},
      {ZOPIO_ERROR_NO_BUFFER, u"NO_BUFFER"},
      {ZOPIO_ERROR_VEMTEMU_ILLEGAL, u"VEMTEMU_ILLEGAL"},
      {ZOPIO_ERROR_VERSION_MISMATCH, u"VERSION_MISMATCH"},
      {ZOPIO_ERROR_MESSAGE, u"MESSAGE"},
  };
  for (const auto& entry : kNames) {
    if (entry.code == code) return entry.name;
  }
  return u"???";
}

// 1 and more: on.
i32 error_state_setting() {
  constexpr i32 kUnread = -1;
  static std::atomic<i32> setting = kUnread;
  if (setting == kUnread) {
    const TextView text = text_or_empty(ParamGet(u"zop/check_io_error_state"));
    setting = std::max(number_at_start(text).value_or(1), 0);
  }
  return setting;
}

void store_error_state(ZopCntl& connection, IoCode state, u32 line) {
  connection.error_state = state;
  const ZopThreadGlobals* const thread = zop_get_globals();
  if (thread && thread->message[0] != 0 && thread->last.failed == ConnectionRef::of(connection)) {
    zop_assign(connection.reason, text_of(thread->message));
  }
  TRACE(2, u"ZOP> SetErrorState %d (line: %d)\n", state, line);
}

IoCode print(IoCode code, const VEM_UC* module, u32 line) {
  zop_error_printf(0, u"Error ZOPIO_ERROR_%s in %s : %d\n", name_of(code), module, line);
  zop_print_last_error();
  return code;
}

}  // namespace

IoCode zop_set_io_error(IoCode code, u32 line) {
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread) return ZOPIO_ERROR_NOMEM;
  LastError& last = zop_failure_record(*thread);
  last.io_error = code;
  last.io_error_line = line;
  return ZOPIO_OK;
}

IoCode zop_report_io_error(IoCode code, const VEM_UC* module, u32 line) {
  zop_set_io_error(code, line);
  return print(code, module, line);
}

void zop_note_bad_handle(ZOP_HANDLE handle, u32 line) {
  const CurrentConnection none(handle, TurnFor::kNothing);
  zop_set_io_error(ZOPIO_ERROR_NOHANDLE, line);
}

IoCode zop_report_bad_handle(ZOP_HANDLE handle, u32 line) {
  zop_note_bad_handle(handle, line);
  return print(ZOPIO_ERROR_NOHANDLE, u"oxzopio", line);
}

IoCode zop_fail(ZopCntl& connection, IoCode code, u32 line) {
  zop_set_io_error(code, line);
  store_error_state(connection, code, line);
  return print(code, u"oxzopio", line);
}

IoCode zop_check_still_open(ConnectionRef ref, u32 line) {
  const ZopCntl* const connection = ref.get();
  if (connection && !connection->state.closed) return ZOPIO_OK;
  const ZopThreadGlobals* const thread = zop_get_globals();
  const bool is_known = thread && thread->last.failed == ref && thread->last.io_error != ZOPIO_OK;
  return is_known ? thread->last.io_error
                  : zop_report_io_error(ZOPIO_ERROR_DEALLOCATED, u"oxzopio", line);
}

void SetErrorState(ZOP_HANDLE handle, IoCode state, u32 line) {
  if (ZopCntl* connection = zop_get_cntl_any(handle)) store_error_state(*connection, state, line);
}

IoCode CheckErrorState(ZOP_HANDLE handle, u32 line) {
  const i32 setting = error_state_setting();
  TRACE(3, u"ZOP> CheckIoErrorState profile %d (line: %d)\n", setting, line);
  const ZopCntl* connection = zop_get_cntl_any(handle);
  const IoCode state = setting >= 1 && connection ? connection->error_state.get() : ZOPIO_OK;
  if (state != ZOPIO_OK) TRACE(2, u"ZOP> CheckErrorState %d (line: %d)\n", state, line);
  return state;
}

void zop_print_last_error() {
  const ZopThreadGlobals* thread = zop_get_globals();
  const ZopCntl* connection = thread ? thread->last.failed.get() : nullptr;
  if (!connection || !connection->traced) return;
  ZOP_ERROR_INFO_EX info;
  if (zop_get_error_info_ex(&info, kReadLastError) != 0) {
    zop_error_printf(0, u"---> ZOP MESSAGE/ERROR : no detailed info available.\n");
    return;
  }
  std::size_t length = text_of(info.message).size();
  while (length != 0 && isspaceU16(info.message[length - 1])) info.message[--length] = 0;
  zop_error_printf(0, u"---> ZOP MESSAGE/ERROR : %d\n*  %s\n*  %s\n", info.group,
                   zop_shown_line(info.key).data(), zop_shown_line(info.message).data());
}

void zop_trace_error_line(const VEM_UC* text, u32 line) {
  zop_error_printf(0, u"%s : %d\n", text, line);
}

void zop_trace_error_line_msg(const VEM_UC* text, u32 line) {
  zop_error_printf(0, u"%s : %d\n%s\n", text, line, zop_shown_line(zop_get_message()).data());
}

// A thread has one trace for all its connections.
void zop_trace_text(ZOP_HANDLE, const VEM_UC* text) { zop_trace_puts(text); }

ZOP_HANDLE ZopGetLastErrorHandle() {
  const ZopThreadGlobals* thread = zop_get_globals();
  const ZOP_HANDLE handle = thread && zop_handle_table_ready() ? thread->last.failed.handle : 0;
  TRACE(2, u"ZOP:> ZopGetLastErrorHandle (handle: %d)\n", handle);
  return handle;
}
