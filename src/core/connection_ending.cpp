#include "core/connection_ending.h"

#include "core/call_trace.h"
#include "core/connection_lifecycle.h"
#include "core/connection_table.h"
#include "core/container_writer.h"
#include "core/settings.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/transaction_log.h"

namespace {

constexpr VEM_UC kModule[] = u"oxzop";

IoCode put_text(ZOP_HANDLE handle, u16 id, TextView text) {
  return ox_zopput_string(handle, id, text.data(), static_cast<u32>(text.size() * sizeof(VEM_UC)));
}

void abort_connection(ZOP_HANDLE handle, const VEM_UC* reason) {
  if (!zop_is_initialized()) {
    return zop_error_printf(handle, u"!!!! zopAbort-ex [%u]: Init problem do nothing.\n", handle);
  }
  if (zop_tlog_log_open()) {
    const ZopThreadGlobals* const thread = zop_get_globals();
    zop_tlog_log_write(kTlogAbort, thread != nullptr ? thread->tid : nullptr, 1, 0, 0);
  }
  if (handle == 0) {
    return zop_error_printf(
        0, u"!!! Internal error: handle Ok, but act_cntl is null. thread problem ?\n");
  }
  if (!zop_owner_check(handle)) {
    ZOP_TRACE(handle, u" zopAbort_ex : handle %u is not owner. Ignore\n", handle);
    return;
  }
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection != nullptr && connection->type == kTypePlayback) {
    connection->driver.play.failed = true;
    return zop_set_partners_message(reason);
  }
  const ConnectionRef reference = connection ? ConnectionRef::of(*connection) : ConnectionRef{};
  zop_tell_partner(handle, reason);
  // A write that found the partner gone has freed a server's connection already.
  if (connection == nullptr || reference.get() != nullptr) ox_zopabort(handle, kModule, __LINE__);
}

}  // namespace

void zop_tell_partner(ZOP_HANDLE handle, TextView reason) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection != nullptr && connection->turn.is_in_transport()) return;
  ox_zopput_set_errhook(nullptr);  // which might abort in its turn
  if (put_text(handle, kIdErrorName, u"ZOP_EXTERNAL_ABORT") != ZOPIO_OK) return;
  if (put_text(handle, kIdMessageText, reason) != ZOPIO_OK) return;
  ox_zopput_end(handle);
}

void zop_close_and_free(ZOP_HANDLE handle, void (*leave)(ZOP_HANDLE)) {
  if (!zop_is_initialized()) {
    return zop_error_printf(handle, u"zopClose [%u]: not initalized !!!\n", handle);
  }
  if (handle != 0 && !zop_owner_check(handle)) {
    ZOP_TRACE(handle, u"zopClose: handle %u is not owner: ignore\n", handle);
    return;
  }
  // A program's channel may throw at each step. Nobody closes a second time.
  try {
    if (handle == 0) return zop_free_all(leave, kModule, __LINE__);
    if (leave != nullptr) leave(handle);
  } catch (...) {
    zop_close_and_free(handle);
    throw;
  }
  try {
    ox_zopclose(handle, kModule, __LINE__);
  } catch (...) {
    ox_zopfree(handle, kModule, __LINE__);
    throw;
  }
  ox_zopfree(handle, kModule, __LINE__);
}

void zopClose(ZOP_HANDLE handle, const VEM_UC* file, i32 line) {
  if (zop_is_trace_on(handle)) zop_trc_close_int(handle, file, line);
  zop_close_and_free(handle);
}

void zopAbort_ex(ZOP_HANDLE handle, const VEM_UC* text, const VEM_UC* file, i32 line) {
  VEM_UC reason[512];  // a copy: the text may be the thread's message, which a failed write changes
  const bool has_text = text != nullptr && text[0] != 0;
  set_text(reason, has_text ? text : u"External server aborted without message");
  const bool traced = zop_is_trace_on(handle);
  if (traced) zop_trc_abort_int(handle, reason, file, line);
  abort_connection(handle, reason);
  zop_trc_abort_done(traced);
}
