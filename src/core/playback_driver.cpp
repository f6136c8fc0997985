#include "core/playback_driver.h"

#include <cstring>

#include "core/connection_ending.h"
#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/connection_table.h"
#include "core/freed_handles.h"
#include "core/hooks.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/transport_drivers.h"
#include "tables/attempt.h"
#include "tables/table_api.h"

namespace {

constexpr VEM_UC kModule[] = u"oxzoppla";

// The numbers by which the last error names the place.
enum Step : u32 { kSizing = 98, kNoLine = 200, kReading = 210, kAppending = 252, kOpening = 549 };

i32 fail(IoCode code, Step step) {
  zop_report_io_error(code, kModule, step);
  return 1;
}

// ---- The driver ------------------------------------------------------------------------------
// The width of a table and the length of its prefix may come from a partner.
bool lines_hold(const ZopPlayBlock& play, u32 length) {
  return u64{play.play_prefix_len} + length <= ItLengU(play.play_table);
}

void count_line(ZopPlayBlock& play) {
  for (u32 at = kPlaybackMaxPrefix - 1; at >= kPlaybackMaxPrefix - sizeof(u32); --at) {
    if (++play.play_prefix[at] != 0) break;
  }
}

i32 ox_zopplay_open(ZopCntl*, ZopOpenInfo*, ZopDriverBlock* block, ZopOpenOptions*) {
  block->play = {.play_chunk = kPlaybackChunk, .play_recording = true};
  if (zop_drv_resize_buffer(block, kPlaybackChunk) != 0) return fail(ZOPIO_ERROR_NOMEM, kSizing);
  ox_drvstate(block, kEventDeltaOff);
  ox_drvstate(block, kEventDefaultConversion);
  return 0;
}

i32 ox_zopplay_accept(ZopDriverBlock* block, void* argument, u32) {
  const auto& request = *static_cast<const ZopPlayAccept*>(argument);
  block->play = {.play_table = request.table,
                 .play_prefix_len = request.prefix_length,
                 .play_chunk = kPlaybackChunk,
                 .account = request.account};
  if (zop_drv_resize_buffer(block, kPlaybackChunk) != 0) return 1;
  ox_drvstate(block, kEventDeltaOff);
  if (zop_is_trace_on(request.outer_handle)) ox_drvstate(block, kEventTraceOn);
  return 0;
}

i32 ox_zopplay_write(ZopDriverBlock* block, const u8* bytes, u32 length, u32) {
  ZopPlayBlock& play = block->play;
  if (!play.play_recording) return 0;
  if (play.play_prefix_len > kPlaybackMaxPrefix || !lines_hold(play, length)) {
    return fail(ZOPIO_ERROR_SYSERROR, kAppending);
  }
  u8* line = nullptr;  // comes all zeros
  if (!tables::attempt([&] { line = static_cast<u8*>(ItAppLineU(play.play_table)); }) || !line) {
    return fail(ZOPIO_ERROR_NOMEM, kAppending);
  }
  std::copy_n(bytes, length, std::copy_n(play.play_prefix, play.play_prefix_len, line));
  count_line(play);
  return 0;
}

i32 ox_zopplay_read(ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
  ZopPlayBlock& play = block->play;
  if (play.play_recording) return 0;
  const auto* line = static_cast<const u8*>(ItGetLineU(play.play_table, ++play.play_line));
  if (!line) {
    // The end of the table is the good end of a replay, but not in the middle of a call.
    play.failed |= zop_get_cntl(block->own_handle)->io.within_message;
    zop_set_io_error(ZOPIO_ERROR_DEALLOCATED, kNoLine);
    return 1;
  }
  if (room < play.play_chunk || !lines_hold(play, play.play_chunk)) {
    play.failed = true;
    return fail(ZOPIO_ERROR_SYSERROR, kReading);
  }
  std::memcpy(buffer, line + play.play_prefix_len, play.play_chunk);
  play.account->replayed += play.play_chunk;
  *received = play.play_chunk;
  return 0;
}

i32 ox_zopplay_noop(ZopDriverBlock*) { return 0; }

// ---- Its connections -------------------------------------------------------------------------
// Closes and frees the connection at the end of its scope, unless that has happened: the end of the
// table does it, and a served function may. The mark of a failure outlasts the block.
class Playback {
 public:
  explicit Playback(ZopCntl& connection) : ref_(ConnectionRef::of(connection)) {
    connection.driver.state = this;
  }
  ~Playback() noexcept(false) {
    const HeldTurn turn(ref_.handle, is_there() ? TurnFor::kEnding : TurnFor::kNothing);
    if (ZopCntl* connection = ref_.get()) {
      connection->driver.state = nullptr;
      zopClose(ref_.handle, kModule, __LINE__);
    }
    zop_end_rest(ref_);
  }
  Playback(const Playback&) = delete;
  Playback& operator=(const Playback&) = delete;

  static void note_close(ZopDriverBlock* block) {
    if (block->state) static_cast<Playback*>(block->state)->failed_ = block->play.failed;
  }
  bool is_there() const { return ref_.get() != nullptr; }
  bool failed() const {
    const ZopCntl* connection = ref_.get();
    return connection ? connection->driver.play.failed : failed_;
  }

 private:
  const ConnectionRef ref_;
  bool failed_ = false;
};

void copy_code_pages(ZopCntl& playback, const ZopCntl& outer) {
  playback.own_code_page = outer.own_code_page;
  playback.format.code_page = outer.format.code_page;
  playback.format.char_size = outer.format.char_size;
  playback.format.first_char_size = outer.format.first_char_size;
}

void copy_options(ZopCntl& playback, const ZopCntl& outer) {
  playback.traced = outer.traced;
  playback.follows_wish = outer.follows_wish;
  playback.qap_protected = outer.qap_protected;
  playback.conversion.ignore_tunnel_errors = outer.conversion.ignore_tunnel_errors;
}

void prepare_recording(ZopCntl& playback, ZopCntl& outer) {
  copy_options(playback, outer);
  copy_code_pages(playback, outer);
  // Callers rely on: the switch moves to the recorded call. The call that ships it is converted.
  if (outer.conversion.off) {
    playback.conversion.off = playback.conversion.set_by_program = true;
    outer.conversion.off = outer.conversion.set_by_program = false;
  }
}

void copy_partner(ZopCntl& playback, const ZopCntl& outer) {
  playback.partner = outer.partner;
  playback.partner.code_page_list = {};  // the outer connection frees it
  playback.partner.code_page_list_complete = false;
  set_text(playback.own_kind, outer.own_kind);
  set_text(playback.own_release, outer.own_release);
  playback.conversation_id = outer.conversation_id;
  ZopCallStatistics& told = playback.statistics;
  set_text(told.partner_ip, outer.statistics.partner_ip);
  set_text(told.partner_dest, outer.statistics.partner_dest);
  set_text(told.remote_program_id, outer.statistics.remote_program_id);
}

void copy_caller(ZopCntl& playback, const ZopCntl& outer) {
  if (outer.role != kRoleClient) {
    set_text(playback.logon.client, outer.logon.client);
    set_text(playback.logon.user, outer.logon.user);
    set_text(playback.logon.language, outer.logon.language);
    set_text(playback.logon.transaction, outer.logon.transaction);
  }
  ZopCallStatistics& told = playback.statistics;
  set_text(told.caller, outer.statistics.caller);
  set_text(told.caller_client, outer.statistics.caller_client);
  if (const TextView user = zop_unit_user(playback); !user.empty()) {
    if (is_unset(told.caller)) set_text(told.caller_client, outer.logon.client);
    set_text(told.caller, user);
  }
  // Or a partner could ship the very call that it is refused.
  playback.logon_handler = outer.logon_handler;
}

void prepare_replay(ZopCntl& playback, const ZopCntl& outer) {
  playback.outer_handle = playback.driver.play.play_org_handle = outer.handle;
  playback.driver.cpix.conv_id = outer.driver.cpix.conv_id;
  playback.unit = outer.unit.is_for_this_thread()
                      ? outer.unit
                      : UnitOfWork{.call_number = 1, .state = zop_get_globals()->playback_state};
  copy_code_pages(playback, outer);
  copy_options(playback, outer);
  copy_partner(playback, outer);
  copy_caller(playback, outer);
  if (zop_type_is_channel(outer.type)) {
    ox_drvstate(&playback.driver, kEventTypeInformation);
  }
}

// A replayed call may ship a unit in its turn, and each takes stack: a partner chooses how many.
bool is_nested_too_deeply(const ZopCntl* outer) {
  u32 depth = 0;
  while (outer && outer->type == kTypePlayback && ++depth < kDeepestUnit) {
    outer = zop_get_cntl(outer->outer_handle);
  }
  return depth == kDeepestUnit;
}

ZOP_RC serve_calls(ZopCntl& connection) {
  const ZOP_HANDLE handle = connection.handle;
  const Playback playback(connection);
  const ZopPlayBlock& play = connection.driver.play;
  for (u32 number = connection.unit.call_number;; ++number) {
    // A function may answer ZOP_CLOSED too, of a connection of its own, and has then failed.
    const bool is_at_end = play.play_line >= ItFillU(play.play_table);
    const HeldTurn turn(handle, TurnFor::kInput);
    connection.unit.call_number = number;
    const ZOP_RC rc = zop_hooks.dispatch(handle);
    if (rc != ZOP_OK && rc != ZOP_CLOSED) return rc;
    if (playback.failed()) return ZOP_FAILURE;
    if (rc == ZOP_CLOSED) return is_at_end ? ZOP_OK : ZOP_FAILURE;
    if (!playback.is_there()) return ZOP_INVALID_HANDLE;  // the handle may be another's by now
  }
}

}  // namespace

ZopDriver zop_playback_driver() {
  return {.open = ox_zopplay_open,
          .accept = ox_zopplay_accept,
          .write = ox_zopplay_write,
          .read = ox_zopplay_read,
          .flush_write = ox_zopplay_noop,
          .flush_read = ox_zopplay_noop,
          .close = Playback::note_close};
}

ZOP_RC ox_ZopPlayback(ITAB_H table, u32 prefix_length, ZOP_HANDLE outer_handle) {
  static constexpr VEM_UC kName[] = u"ox_ZopPlayback";
  const CurrentConnection current(outer_handle);
  ZopCntl* outer = zop_get_cntl(outer_handle);
  if (!outer) {
    ZOP_TRACE(outer_handle, u"TZOP Error> %s: Handle [%u] OK, but act_cntl is NULL\n", kName,
              outer_handle);
    return ZOP_CLOSED;
  }
  if (is_nested_too_deeply(outer)) {
    zop_set_message(u"Recorded calls are nested too deeply");
    return ZOP_FAILURE;
  }
  if (outer->unit.is_for_this_thread()) ++outer->unit.call_number;
  ReplayAccount account = {platform::thread_mark(), outer->statistics.recv_bytes};
  ReplayAccount* const shared = outer->driver.play.account;
  // Another thread may be at work on the unit for longer than that lasts.
  const bool is_within_unit = shared != nullptr && shared->thread == account.thread;
  ZopPlayAccept request = {table, prefix_length, outer_handle, is_within_unit ? shared : &account};
  ZopCntl* connection = zop_get_cntl(ox_zopaccept(kTypePlayback, &request, 0));
  if (!connection) {
    ZOP_TRACE(outer_handle, u"TZOP Error> %s: ox_zopaccept failed\n", kName);
    return ZOP_INVALID_HANDLE;
  }
  prepare_replay(*connection, *outer);
  zop_clear_message();
  const OthersTurn others(outer);
  return serve_calls(*connection);
}

ZOP_RC ox_ZopPlaybackCall(const VEM_UC* function, const ZOP_PARAMETER* parameters,
                          ZOP_TABLE* tables, ITAB_H table, const void* prefix, u32 prefix_length,
                          ZOP_HANDLE outer_handle) {
  static constexpr TextView kName = u"EXTERNAL";
  const CurrentConnection current(outer_handle);
  ZopOpenInfo info = ZopOpenInfo::blank();
  ZopCntl* connection = zop_get_cntl(ox_zopopen(kName.data(), kName.size(), 0, kName.data(),
                                                kName.size(), kTypePlayback, &info, nullptr));
  if (!connection) return fail(ZOPIO_ERROR_NOHANDLE, kOpening);
  const Playback playback(*connection);
  ZopPlayBlock& play = connection->driver.play;
  play.play_table = table;
  play.play_prefix_len = prefix_length;
  std::copy_n(static_cast<const u8*>(prefix), std::min(prefix_length, kPlaybackMaxPrefix),
              play.play_prefix);
  if (ZopCntl* outer = zop_get_cntl(outer_handle)) prepare_recording(*connection, *outer);
  return zop_hooks.call(connection->handle, function, parameters, tables);
}

TextView zop_unit_user(const ZopCntl& connection) {
  if (connection.type != kTypePlayback || connection.unit.state == nullptr) return u"";
  return without_trailing_blanks(text_of(zop_get_globals()->playback_user));
}

ZOP_HANDLE ox_ZopPlaybackOrgHandle(ZOP_HANDLE handle) {
  const ZopCntl* connection = zop_get_cntl(handle);
  return connection && connection->type == kTypePlayback ? connection->driver.play.play_org_handle
                                                         : 0;
}

// The count is bounded since a closed connection's handle may be an inner one's by now.
ZopCntl* zop_carrier_of(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  for (u32 depth = 0; connection && connection->outer_handle != 0 && depth < kDeepestUnit;
       ++depth) {
    connection = zop_get_cntl(connection->outer_handle);
  }
  return connection;
}
