#include "api/unit_playback.h"

#include <ctime>
#include <new>
#include <optional>

#include "api/library_calls.h"
#include "api/logged_step.h"
#include "api/structure_installation.h"
#include "api/transaction_control.h"
#include "api/unit_records.h"
#include "call/call_names.h"
#include "core/connection_ending.h"
#include "core/dialogue.h"
#include "core/environment_cache.h"
#include "core/error_file.h"
#include "core/last_error.h"
#include "core/log_files.h"
#include "core/shown_texts.h"
#include "core/thread_block.h"
#include "core/transport_drivers.h"
#include "platform/clocks.h"
#include "platform/files.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kModule[] = u"zop0";
constexpr u32 kCommentUnits = 72;

// ---- Which unit it is ---------------------------------------------------------------------------

// What the thread tells of a unit.
struct UnitIdentity {
  static UnitIdentity of(const ZopThreadGlobals& thread) {
    UnitIdentity unit;
    set_text(unit.tid, thread.tid);
    set_text(unit.partner, thread.playback_partner);
    set_text(unit.user, thread.playback_user);
    set_text(unit.comment, thread.playback_comment);
    unit.state = thread.playback_state;
    return unit;
  }
  void show_in(ZopThreadGlobals& thread) const {
    set_text(thread.tid, tid);
    set_text(thread.playback_partner, partner);
    set_text(thread.playback_user, user);
    set_text(thread.playback_comment, comment);
    thread.playback_state = state;
  }

  TidText tid = {};
  VEM_UC partner[33] = {};
  VEM_UC user[13] = {};
  VEM_UC comment[kCommentUnits + 1] = {};  // empty only when there is no unit
  ITAB_H state = nullptr;
};

void log_error(u32 line) {
  if (zop_tlog_log_open()) zop_tlog_log_write(kTlogError, kModule, 0, 0, line);
}

bool refuse(const VEM_UC* reason, u32 line) {
  zop_set_message(u"%s", reason);
  log_error(line);
  return false;
}

bool identify_by_state(UnitIdentity& unit, ITAB_H state) {
  if (state == nullptr) return refuse(u"With/Without state", __LINE__);
  UnitStateLine first;
  if (!first.read(state, 1)) return refuse(u"With empty state", __LINE__);
  set_text(unit.tid, text_of(first.key.tid));
  set_text(unit.partner, text_of(first.key.destination));
  // Programs leave it blank. That must not hide the connection's user from its logon handler.
  if (!without_trailing_blanks(text_of(first.user)).empty()) {
    set_text(unit.user, text_of(first.user));
  }
  return true;
}

bool identify_by_connection(UnitIdentity& unit, const ZopCntl* connection, const VEM_UC* tid,
                            bool checked) {
  if (connection != nullptr) {
    set_text(unit.partner, text_of(connection->partner.name));
    set_text(unit.user, text_of(connection->logon.user));
  }
  if (tid == nullptr && checked) {
    return refuse(connection ? u"No State+NoTID+CheckTID" : u"NoHandle+No State+NoTID+CheckTID",
                  __LINE__);
  }
  set_text(unit.tid, tid ? text_within(tid, ZOP_TID_LENGTH) : u"000000000000000000000000");
  return true;
}

// Thread and connection tell of the unit while this lives. A unit's function may have another one
// replayed, after which they tell of the first again.
class CurrentUnit {
 public:
  CurrentUnit(ZopThreadGlobals& thread, ConnectionRef ref, const UnitIdentity& unit)
      : thread_(thread), ref_(ref), outer_(UnitIdentity::of(thread)) {
    unit.show_in(thread);
    ZopCntl* const connection = ref.get();
    if (connection == nullptr || !connection->unit.is_for_this_thread()) return;
    outer_calls_ =
        std::exchange(connection->unit, {.state = unit.state, .thread = platform::thread_mark()});
  }
  ~CurrentUnit() {
    // Callers rely on: the id of the outermost unit stays until it is confirmed.
    if (outer_.comment[0] == 0) set_text(outer_.tid, thread_.tid);
    outer_.show_in(thread_);
    ZopCntl* const connection = ref_.get();
    if (connection != nullptr && outer_calls_) connection->unit = *outer_calls_;
  }
  CurrentUnit(const CurrentUnit&) = delete;
  CurrentUnit& operator=(const CurrentUnit&) = delete;

 private:
  ZopThreadGlobals& thread_;
  const ConnectionRef ref_;
  UnitIdentity outer_;
  std::optional<UnitOfWork> outer_calls_;  // none when the connection tells of another thread's
};

// ---- Executing it once --------------------------------------------------------------------------

void write_check_log(const VEM_UC* tid, TidVerdict verdict, u32 lines) {
  if (zop_getenv_number(u"ZOP_CHECK_TID_LOG", 0) == 0) return;
  log_files::Path path;
  log_files::path_in_trace_directory(path, u"tzop_tid.log");
  std::FILE* const file = open_foundU(path, platform::FoundFile::kLog);
  if (file == nullptr) return;
  const std::time_t now = platform::wall_clock_seconds();
  VEM_UC time[26] = {};
  ThrCtime(&now, time);
  fprintfU16(file, u"%.24s  TID=%s  TID_CHECK_RC=%d  Fill(DATA)=%u\n", time,
             zop_shown_line(tid).data(), i32{verdict}, lines);
  std::fclose(file);
}

struct Execution {
  bool is_closed() const { return context != nullptr && context->closed; }

  ZOP_RC abort(const VEM_UC* reason) const {
    if (connection.get() != nullptr) zopAbort_ex(handle, reason, kModule, __LINE__);
    return ZOP_CLOSED;
  }

  ZOP_RC replay() const {
    return zop_logged_step(kTlogPlayback, tid,
                           [&] { return ox_ZopPlayback(data, prefix_length, handle); });
  }

  ZOP_RC replay_and_commit() const {
    if (is_closed()) {
      zop_error_printf(0, u"tZOP: Communication closed, but onCheckTid = 0");
      return ZOP_CLOSED;
    }
    if (const ZOP_RC rc = replay()) return rc;
    if (is_closed()) return ZOP_CLOSED;
    if (zop_has_commit() && !zop_commit_unit(tid, handle)) {
      zop_set_message(u"Commit of transaction %s failed", tid);
      return ZOP_SYS_EXCEPTION;
    }
    return ZOP_OK;  // also when the connection has gone since: what is committed stays
  }

  // For an id that the check has locked: it ends with a commit or a rollback.
  ZOP_RC replay_and_settle() const {
    ZOP_RC rc;
    try {
      rc = replay_and_commit();
    } catch (...) {  // the program's own, which it may catch around its dispatch
      roll_back();
      throw;
    }
    if (rc != ZOP_OK) roll_back();
    return rc;
  }

  // The reason that the partner is to get outlasts whatever the program calls.
  void roll_back() const {
    VEM_UC reason[std::extent_v<decltype(ZopThreadGlobals::message)>];
    set_text(reason, zop_get_message());
    zop_roll_back_unit(tid, handle, !is_closed());
    zop_set_message_quiet(u"%s", reason);
  }

  ZOP_RC run(ZopThreadGlobals& thread, bool checked) const {
    if (ItFillU(data) == 0) {
      log_error(__LINE__);
      abort(u"Empty LUW");
      thread.tid[0] = 0;
      return ZOP_CLOSED;
    }
    if (!checked) return replay();
    const TidVerdict verdict = zop_check_unit(tid, handle);
    write_check_log(tid, verdict, ItFillU(data));
    if (verdict == kTidNew) return replay_and_settle();
    if (verdict == kTidFailed) abort(u"COMMUNICATION_FAILURE Cannot lock transaction");
    thread.tid[0] = 0;
    return verdict == kTidExecuted ? ZOP_OK : ZOP_CLOSED;
  }

  ITAB_H data;
  u32 prefix_length;
  const VEM_UC* tid;  // not the thread's, which a replayed call can change
  ZOP_HANDLE handle;
  ConnectionRef connection;
  const PlaybackContext* context;
};

// ---- A unit that has arrived --------------------------------------------------------------------

// Hangs a context on a connection. A call back during a replay may bring a second unit on the same
// connection, so the callback that was there is kept.
class WatchedConnection {
 public:
  explicit WatchedConnection(ZopCntl& connection)
      : connection_(connection),
        handle_(connection.handle),
        outer_callback_(connection.free_callback),
        outer_argument_(connection.free_argument),
        context_(zop_ctx_new(handle_, &fallback_)) {
    zop_ctx_addref(context_);
    zop_set_free_callback(&connection, context_, zop_ctx_release_mark);
  }
  ~WatchedConnection() {
    if (!context_->closed) {
      zop_set_free_callback(&connection_, outer_argument_, outer_callback_);
      --context_->references;  // the connection's, and never the last
    } else if (outer_callback_ != nullptr) {
      outer_callback_(handle_, 0, outer_argument_);
    }
    zop_ctx_release(context_, handle_);
  }
  WatchedConnection(const WatchedConnection&) = delete;
  WatchedConnection& operator=(const WatchedConnection&) = delete;

  const PlaybackContext* context() const { return context_; }

 private:
  ZopCntl& connection_;
  const ZOP_HANDLE handle_;
  const ZOP_ON_HANDLE outer_callback_;
  void* const outer_argument_;
  PlaybackContext fallback_;
  PlaybackContext* const context_;
};

// These partners have no use for their lines in the answer.
void drop_unwanted_lines(const ZopCntl& connection, ITAB_H data, ITAB_H state) {
  const bool is_channel = zop_type_is_channel(connection.type);
  if (is_channel || connection.partner.kind[0] == u'R') ItFreeU(data);
  if (is_channel) ItFreeU(state);
}

}  // namespace

PlaybackContext* zop_ctx_new(ZOP_HANDLE owner, PlaybackContext* fallback) {
  PlaybackContext* const fresh = new (std::nothrow) PlaybackContext;
  PlaybackContext* const context = fresh != nullptr ? fresh : fallback;
  *context = {.references = 1, .is_callers = fresh == nullptr, .owner = owner};
  return context;
}

void zop_ctx_release(PlaybackContext* context, ZOP_HANDLE owner) {
  if (context->owner == owner && --context->references < 1 && !context->is_callers) delete context;
}

void zop_ctx_release_mark(ZOP_HANDLE handle, u32, void* context) {
  auto* const playback = static_cast<PlaybackContext*>(context);
  playback->closed = true;
  zop_ctx_release(playback, handle);
}

ZOP_RC zop_playback_luw(ITAB_H data, u32 prefix_length, ZOP_HANDLE handle, u32 flags, ITAB_H state,
                        const VEM_UC* tid, const VEM_UC* comment, u32 comment_length,
                        const PlaybackContext* context) {
  ZopThreadGlobals* const thread = zop_get_globals();
  if (thread == nullptr) return ZOP_MEMORY_INSUFFICIENT;
  const CurrentConnection current_connection(handle);
  const ConnectionRef connection = zop_connection_ref(handle);
  const bool with_state = flags & ZOP_PLAYBACK_WITH_STATE;
  const bool checked = flags & ZOP_PLAYBACK_CHECK_TID;

  UnitIdentity unit;
  if (with_state ? !identify_by_state(unit, state)
                 : !identify_by_connection(unit, connection.get(), tid, checked)) {
    return ZOP_FAILURE;
  }
  store_text(unit.comment, kCommentUnits,
             comment ? text_within(comment, std::min(comment_length, kCommentUnits)) : u"", u' ');
  if (with_state) unit.state = state;
  const CurrentUnit current(*thread, connection, unit);
  if (data == nullptr) return ZOP_OK;
  const Execution execution = {data, prefix_length, unit.tid, handle, connection, context};
  return execution.run(*thread, checked);
}

ZOP_RC ZopPlaybackU(ITAB_H data, uint32_t prefix_bytes, ZOP_HANDLE connection, uint32_t flags,
                    ITAB_H state, const VEM_UC* tid, const VEM_UC* comment,
                    uint32_t comment_units) {
  const CurrentConnection current(connection);
  return zop_with_reason(
      u"ZopPlayback", zop_playback_luw(data, prefix_bytes, connection, flags, state, tid, comment,
                                       comment_units, nullptr));
}

ZOP_RC zop_dest_ship_handler(ZOP_HANDLE handle) {
  const HeldTurn turn(handle);
  if (ox_ZopPlaybackOrgHandle(handle) != 0) {  // each unit inside a unit would expand once more
    zop_refuse_unknown(handle, u"AZOP_DEST_SHIP");
    return ZOP_FAILURE;
  }
  // As characters the recording would be converted.
  if (const ZOP_RC rc = zop_install_system_structures()) return rc;
  VEM_UC comment[kCommentUnits];
  set_padded(comment, u"");
  const ZOP_PARAMETER parameters[] = {ZOP_PARAM(u"COMMENT", ZOPTYPE_CHAR, comment), {}};
  ServedTables tables(ZOP_TABLE_PARAM(u"DATA", zop_system_types.unit_data, kUnitDataWidth, nullptr),
                      ZOP_TABLE_PARAM(u"STATE", ZOPTYPE_CHAR, sizeof(UnitStateLine), nullptr));
  const ConnectionRef connection = zop_connection_ref(handle);
  if (const ZOP_RC rc = ZopGetDataU(handle, parameters, tables.entries)) return rc;
  if (connection.get() == nullptr) return ZOP_INVALID_HANDLE;
  zop_await_confirmation(handle, true);

  const ITAB_H data = tables.entries[0].ithandle;
  const ITAB_H state = tables.entries[1].ithandle;
  const u32 flags = state != nullptr ? ZOP_PLAYBACK_WITH_STATE | ZOP_PLAYBACK_CHECK_TID : 0;
  const ZOP_RC rc =
      zop_playback_luw(data, sizeof(UnitDataPrefix), handle, flags, state, nullptr, comment,
                       kCommentUnits, WatchedConnection(*connection.get()).context());
  if (connection.get() == nullptr) return rc == ZOP_OK ? ZOP_INVALID_HANDLE : ZOP_CLOSED;
  if (rc != ZOP_OK) {
    zopAbort_ex(handle, zop_get_message(), kModule, __LINE__);
    return ZOP_CLOSED;
  }
  drop_unwanted_lines(*connection.get(), data, state);
  return ZopSendDataU(handle, parameters, tables.received());
}

ZOP_RC zop_get_thread_hooks(VEM_UC* user, VEM_UC* partner) {
  const ZopThreadGlobals* const thread = zop_get_globals();
  if (thread == nullptr) return ZOP_MEMORY_INSUFFICIENT;
  std::copy_n(thread->playback_user, std::size(thread->playback_user) - 1, user);
  std::copy_n(thread->playback_partner, std::size(thread->playback_partner) - 1, partner);
  return ZOP_OK;
}
