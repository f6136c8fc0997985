#include "gateway/registered_server_driver.h"

#include <utility>

#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/connection_table.h"
#include "core/hooks.h"
#include "core/settings.h"
#include "core/trace_files.h"
#include "core/transport_drivers.h"
#include "gateway/accept_conversation.h"
#include "gateway/driver_steps.h"
#include "gateway/gateway_connection_driver.h"
#include "gateway/register_program.h"
#include "gateway/send_and_end.h"

using cpic::in_milliseconds;
using cpix::kDone, cpix::kFailed, cpix::kNothingPending;

namespace {

constexpr i32 kNoLimit = -1;

ZopCntl& connection_of(const ZopDriverBlock* block) { return *zop_get_cntl_any(block->own_handle); }

CpicQapData protection_of(const ZopRegistration& registration) {
  CpicQapData data = {.version = 0, .mode = kQapModeOff};
  if (registration.qap_mode != kQapModeOn) return data;
  data = {.mode = kQapModeOn,
          .qop = cpix::quality_of_protection(registration.qap_qop),
          .role = kQapAcceptor};
  set_text(data.myname, text_of(registration.qap_myname));
  set_text(data.lib, text_of(registration.qap_lib));
  return data;
}

void zop_cpix_reg_error(const ZopRegistration& registration) {
  cpix::ConnectMessage message(u"Connect to VEM gateway failed");
  message.add(u"TPNAME=", text_of(registration.program_id));
  message.add(u", GWHOST=", text_of(registration.gateway_host));
  message.add(u", GWSERV=", text_of(registration.gateway_service));
  message.set(cpix::error_text());
}

// A registration can be lost at the end of a conversation. The layer then gets a handle that is
// nobody's, and says so itself.
u32 registration_handle(const CpixDrvBlock& state) {
  return cpix::is_still_held(state.registration) ? state.reg_handle : ~u32{0};
}

i32 give_registration_up(CpixDrvBlock& state, const VEM_UC* call,
                         u32 line = std::source_location::current().line()) {
  const bool cancelled = state.last_rc == CM_DEALLOCATED_NORMAL;
  cpix::fail_call(call, cancelled ? ZOPIO_ERROR_CANCELLED : ZOPIO_ERROR_SYSERROR, line);
  cpix::end_registration(state);
  return kFailed;
}

// Or a caller that names no user would pass for the one before it.
void forget_logon(LogonData& logon) {
  zop_release_credentials(logon);
  logon = {.scramble_password = logon.scramble_password};
}

// A caller need not send any of this. What it left out would be that of the one before it, whose
// wishes would go on, and the enqueue key would go out to it with the reply.
void forget_connect_data(ZopCntl& connection) {
  zop_release(connection.client_id.bytes);
  zop_release(connection.client_id.own);
  zop_release(connection.object_ids);
  zop_release(connection.partner.code_page_list);
  static_cast<ToldOptions&>(connection) = {};
  static_cast<ToldNames&>(connection.statistics) = {};
  connection.partner = {.kind = u"3"};
  zop_use_default_statistics(connection);
}

// What the caller, or a function that served it, has changed about the connection's characters.
void forget_conversion(ZopCntl& connection) {
  if (connection.conversion.off) {
    ZOP_TRACE(connection, u"\n>>>* Convert Flag set to 0 (convert char data)<<<*\n\n");
  }
  connection.conversion.off = connection.conversion.set_by_program = false;
}

// The next caller's header must count as the first, or another code page would seem a change.
void forget_dialect(ZopCntl& connection) {
  forget_conversion(connection);
  connection.format = {};
  zop_set_partner_char_size(connection, sizeof(VEM_UC));
  zop_use_default_conversion(connection);
  connection.conversion.ignore_tunnel_errors = false;
}

void forget_last_caller(ZopCntl& connection) {
  connection.calls = {};  // functions that were left by longjmp still count
  // Once for each caller: what the program sets between two looks for the next one stays.
  if (std::exchange(connection.driver.cpix.data_received, 0) != 0) {
    forget_connect_data(connection);
    forget_dialect(connection);
    // Or the next caller could reach them.
    if (connection.object_table) zop_hooks.release_objects(&connection);
  }
  forget_logon(connection.logon);
  connection.has_uuid = false;
  connection.uuid = {};
  if (connection.traced) zop_trace_printf(u"UUID:  cosaccepttp reset uuid\n");
  if (!connection.trace_requested) connection.traced = false;
  connection.follows_wish = false;
}

// One wait at the gateway. Without a limit it still ends when the idle check is due.
u32 await_caller(CpixDrvBlock& state, const platform::Deadline& deadline) {
  const i32 idle_limit = zop_settings.max_registered_idle_s;
  const i64 seconds = !deadline.unlimited() ? (i64{deadline.remaining_ms()} + 999) / 1000
                      : idle_limit > 0      ? idle_limit
                                            : kNoLimit;
  return VEM_CMACCPTP(registration_handle(state), static_cast<u32>(seconds), state.conv_id.data(),
                      &state.last_rc);
}

bool ends_with_reply(const ZopDriverBlock* block) {
  const ZopCntl& connection = connection_of(block);
  return !block->cpix.closed && block->cpix.dealloc_after_reply && connection.calls.awaited == 0 &&
         !connection.calls.awaits_confirmation && !connection.exclusive;
}

// kNothingPending: the caller is busy, and has yet to answer in a handshake before the reply can
// leave.
i32 send_reply_and_end(CpixDrvBlock& state, i32 timeout) {
  u32 rc = CM_OK;
  if (cpix::is_still_held(state.conversation)) {
    rc = cpic::deallocate_within(state.conv_id.data(), timeout);
    if (rc == CM_VEM_TIMEOUT_RETRY) return kNothingPending;
  }
  state.conversation = {};
  state.closed = true;
  if (rc == CM_OK) {
    state.conv_active = false;
    return kDone;
  }
  state.last_rc = rc;
  cpix::fail_call(u"CMDEAL");
  return static_cast<i32>(rc);
}

bool holds_reply(const ZopDriverBlock* block) {
  const CpicConv* const conv = STISearchConv(block->cpix.conv_id.data(), 0);
  return conv != nullptr && conv->buffer_state == CPIC_BUFFER_DATA &&
         !conv->handshake_end.unlimited() && ends_with_reply(block);
}

// A caller that is silent until the time is over is not lost: the next receive goes on with it.
i32 receive_call(ZopDriverBlock* block, u8* buffer, u32 room, u32* received, i32 seconds) {
  if (connection_of(block).state.broken) return kFailed;
  const platform::Deadline deadline(in_milliseconds(seconds));
  if (holds_reply(block)) {
    if (const i32 result = send_reply_and_end(block->cpix, deadline.remaining_ms())) return result;
  }
  if (const i32 result = zop_reg_wait_conversation(block, seconds)) return result;
  return zop_cpix_receive_within(block, buffer, room, received, deadline.remaining_ms());
}

}  // namespace

constinit const ZopDriver zop_cpix_reg_ops = {
    .open = zop_reg_open,
    .accept = zop_reg_accept,
    .write = zop_cpix_write,
    .read = zop_reg_read,
    .flush_write = zop_reg_flush_write,
    .flush_read = zop_cpix_flush_read,
    .close = zop_cpix_close,
    .wait = zop_cpix_wait,
    .abort = zop_cpix_abort,
    .error_info = zop_cpix_error_info,
    .listen = zop_reg_listen,
    .info = zop_cpix_info,
    .option = zop_cpix_option,
    .buffer_size = zop_cpix_buffer_size(),
};

i32 zop_reg_open(ZopCntl*, ZopOpenInfo*, ZopDriverBlock*, ZopOpenOptions*) { return kDone; }

i32 zop_reg_accept(ZopDriverBlock* block, void* argument, u32) {
  const auto& registration = *static_cast<const ZopRegistration*>(argument);
  CpixDrvBlock& state = block->cpix = {.closed = true};
  const CpicQapData protection = protection_of(registration);
  if (protection.mode == kQapModeOn) connection_of(block).qap_protected = true;

  if (VEM_CMREGTP2(registration.program_id, registration.gateway_host, registration.gateway_service,
                   &state.reg_handle, &protection, &state.last_rc) != CM_OK) {
    zop_cpix_reg_error(registration);
    return cpix::fail(ZOPIO_ERROR_SYSERROR);
  }
  CpicConv* entry = nullptr;
  cpic::find_registration(u"zop_reg_accept", state.reg_handle, cpic_fn::CM_ACCPTP, &entry);
  state.registration = cpix::hold(entry);
  state.last_time = cpix::seconds_now();
  ox_drvstate(block, kEventDeltaOff);
  return kDone;
}

i32 zop_reg_wait_conversation(ZopDriverBlock* block, i32 seconds) {
  CpixDrvBlock& state = block->cpix;
  if (state.conv_active) return kDone;
  forget_last_caller(connection_of(block));
  state.closed = true;

  const platform::Deadline deadline(in_milliseconds(seconds));
  while (const u32 rc = await_caller(state, deadline)) {
    if (rc == CM_VEM_TIMEOUT_RETRY) {
      if (zop_reg_idle_check(block) != kDone) return kFailed;
      if (!deadline.unlimited()) return kNothingPending;
    } else if (rc != CM_DEALLOCATED_ABEND || !cpix::is_still_held(state.registration)) {
      return give_registration_up(state, u"VEM_CMACCPTP");
    } else if (deadline.remaining_ms() == 0) {
      return kNothingPending;
    }
  }
  cpix::take_conversation(block);
  state.last_time = cpix::seconds_now();
  state.closed = false;
  state.conv_active = state.dealloc_after_reply = state.check_first = true;
  return kDone;
}

i32 zop_reg_idle_check(ZopDriverBlock* block) {
  CpixDrvBlock& state = block->cpix;
  const i64 now = cpix::seconds_now();
  const i32 idle_limit = zop_settings.max_registered_idle_s;
  if (idle_limit <= 0 || now - state.last_time < idle_limit) return kDone;
  if (VEM_CMUNACCPTP(registration_handle(state), &state.last_rc) != CM_OK) {
    return give_registration_up(state, u"VEM_CMUNACCPTP");
  }
  state.last_time = now;
  return kDone;
}

i32 zop_reg_read(ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
  return receive_call(block, buffer, room, received, kNoLimit);
}

i32 zop_reg_listen(ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
  return receive_call(block, buffer, room, received, zop_drv_wait_timeout(block));
}

// A reply that a busy caller holds up leaves with the next receive, or when the connection closes.
i32 zop_reg_flush_write(ZopDriverBlock* block) {
  if (!ends_with_reply(block)) return kDone;
  if (const i32 result = send_reply_and_end(block->cpix, 0); result > 0) return result;
  ZopCntl& connection = connection_of(block);
  connection.state.message_started = false;
  forget_conversion(connection);
  return kDone;
}

i32 zop_cpix_check_register_server(const VEM_UC* program_id, const VEM_UC* gwhost,
                                   const VEM_UC* gwserv, u32* total, u32* init, u32* waiting,
                                   u32* running, ZOP_ERROR_INFO_EX* error) {
  const u32 rc = VEM_CMNOREGTP(program_id, gwhost, gwserv, total, init, waiting, running, nullptr);
  return rc == CM_OK ? kDone : cpix::fail_query(u"VEM_CMNOREGTP", error);
}

i32 zop_cpix_cancel_register_server(const VEM_UC* program_id, const VEM_UC* gwhost,
                                    const VEM_UC* gwserv, u32* total, u32* canceled,
                                    ZOP_ERROR_INFO_EX* error) {
  const u32 rc = VEM_CMCANCREGTP(program_id, gwhost, gwserv, total, canceled, nullptr);
  return rc == CM_OK ? kDone : cpix::fail_query(u"VEM_CMCANCREGTP", error);
}
