#include "gateway/gateway_connection_driver.h"

#include <cstring>
#include <utility>

#include "core/connection_errors.h"
#include "core/connection_table.h"
#include "core/gateway_texts.h"
#include "core/hooks.h"
#include "core/settings.h"
#include "core/thread_block.h"
#include "core/transport_drivers.h"
#include "gateway/accept_conversation.h"
#include "gateway/cancel_conversation.h"
#include "gateway/conversation_table.h"
#include "gateway/cpic_settings.h"
#include "gateway/cpic_texts.h"
#include "gateway/driver_steps.h"
#include "gateway/logon_record.h"
#include "gateway/open_client_connection.h"
#include "gateway/program_arguments.h"
#include "gateway/receive_data.h"
#include "gateway/send_and_end.h"
#include "text/formatted_text.h"

using cpix::kDone, cpix::kFailed, cpix::kNothingPending;

namespace {

constexpr VEM_UC kModule[] = u"zopcpix";
constexpr VEM_UC kClosedText[] = u"connection closed";
constexpr i32 kNoLimit = -1;
constexpr u32 kHandshakeEndsAfterReply = 0x200;
constexpr std::size_t kFreeHeadLength = 12;

bool is_over(const CpixDrvBlock& state) { return state.closed || state.broken; }

i32 succeed(CpixDrvBlock& state) {
  state.last_time = cpix::seconds_now();
  return kDone;
}

// Some failures leave the conversation in the table, with its connection: a partner's cancel does.
i32 give_up(CpixDrvBlock& state, const VEM_UC* call,
            u32 line = std::source_location::current().line()) {
  cpix::fail_call(call, ZOPIO_ERROR_SYSERROR, line);
  cpix::end_conversation(state);
  return kFailed;
}

void set_reason(CpixDrvBlock& state, const VEM_UC* call, const VEM_UC* reason) {
  set_text(state.msg, reason);
  zop_set_message(u"CPIC-CALL: '%s'\n%s\n", call, reason);
}

// The connection may be freed afterwards.
i32 break_for_lack_of_data(CpixDrvBlock& state, const VEM_UC* reason) {
  state.broken = true;
  set_reason(state, u"CMRCV", reason);
  zop_report_io_error(ZOPIO_ERROR_NO_DATA, kModule);
  return kFailed;
}

// ---- Calls that the client gives up ----------------------------------------------------------
// Whether it has, and this side is a server that has read all of the call. A function that calls
// back then serves the client's next calls, until the conversation ends.
bool is_given_up(const ZopDriverBlock* block) {
  const CpicConv* const conv = STISearchConv(block->cpix.conv_id.data(), 0);
  if (conv == nullptr || conv->canceled == 0) return false;
  const ZopCntl& connection = *zop_get_cntl_any(block->own_handle);
  return connection.role == kRoleServer && !connection.io.within_message;
}

// What the client has not read is gone. So both sides forget the tables that they have in common,
// and the next message begins with the connect header.
bool confirm_cancel(ZopDriverBlock* block) {
  CpixDrvBlock& state = block->cpix;
  if (VEM_CMCANCELED(state.conv_id.data(), &state.last_rc) != CM_OK) return false;
  if (zop_hooks.detach_deltas) zop_hooks.detach_deltas(block->own_handle);
  ox_drvstate(block, kEventMessageEnded);
  return true;
}

// ---- Receiving -------------------------------------------------------------------------------
struct Piece : CpicReceiveResults {
  u32 length = 0;
};

Piece receive_piece(const CpixDrvBlock& state, u8* buffer, u32 room) {
  Piece piece;
  CMRCV(state.conv_id.data(), buffer, &room, &piece.data_received, &piece.length,
        &piece.status_received, &piece.request_to_send, &piece.rc);
  piece.length = std::min(piece.length, room);
  return piece;
}

Piece receive_piece_within(const CpixDrvBlock& state, u8* buffer, u32 room, i32 timeout) {
  if (timeout < 0) return receive_piece(state, buffer, room);
  VEM_CMTIMEOUT2(state.conv_id.data(), timeout, nullptr);
  const Piece piece = receive_piece(state, buffer, room);
  if (piece.rc == CM_OK || piece.rc == CM_VEM_TIMEOUT_RETRY) {
    VEM_CMTIMEOUT2(state.conv_id.data(), kNoLimit, nullptr);
  }
  return piece;
}

// 0 when the piece's data is good.
i32 take_results(ZopDriverBlock* block, const Piece& piece, const u8* data) {
  CpixDrvBlock& state = block->cpix;
  state.last_rc = piece.rc;
  state.send_control = piece.status_received == CM_SEND_RECEIVED;
  state.data_received = piece.data_received + 1;
  state.status_received = piece.status_received + 1;
  if (piece.rc == CM_OK) return kDone;
  if (piece.rc != CM_DEALLOCATED_NORMAL) return give_up(state, u"CMRCV");
  if (zop_cpix_deallocated(block, piece.data_received, data, piece.length) == 0) return kDone;
  return cpix::fail(ZOPIO_ERROR_DEALLOCATED);
}

// Drops what stands in front of the client's first message. False when not all of that has come.
bool remove_logon_prefix(ZopDriverBlock* block, u8* data, u32* length) {
  const LogonPrefix prefix = zop_cpix_find_logon_prefix({data, *length});
  if (prefix.length > *length) return false;
  if (prefix.asks_for_trace) ox_drvstate(block, kEventTraceOn);
  *length -= prefix.length;
  std::memmove(data, data + prefix.length, *length);
  return true;
}

// A partner that ends without a message may say why, in EBCDIC, often behind a head with "FREE".
bool has_free_head(std::span<const u8> data) {
  constexpr u8 kWord[] = {0xC6, 0xD9, 0xC5, 0xC5};
  return data.size() >= kFreeHeadLength && std::ranges::equal(data.first(4), kWord);
}

// Or a message has broken off, whose data are for no log.
bool are_last_words(const ZopDriverBlock* block, std::span<const u8> data) {
  constexpr u8 kAboveContainers = 0x07;  // the first byte of their ids
  if (has_free_head(data)) return true;
  if (zop_get_cntl_any(block->own_handle)->io.within_message) return false;
  if (block->cpix.check_first) {
    const std::size_t prefix = zop_cpix_find_logon_prefix(data).length;
    data = data.subspan(std::min(prefix, data.size()));
  }
  return !data.empty() && data[0] >= kAboveContainers;
}

void take_last_words(CpixDrvBlock& state, std::span<const u8> words) {
  constexpr std::size_t kLongest = 511;
  words = words.first(std::min(words.size(), kLongest));
  if (has_free_head(words)) words = words.subspan(kFreeHeadLength);
  if (words.empty()) return zop_clear_message();

  VEM_UC text[kLongest + 2] = {};
  std::memcpy(text, words.data(), words.size());
  const u32 bytes = ox_tosys_from_ebcdic(text, static_cast<u32>(words.size()), sizeof text);
  zop_set_partners_message(text_within(text, bytes / sizeof(VEM_UC)));
  set_text(state.msg, zop_get_message());
}

// ---- Error information -----------------------------------------------------------------------
// As cpic::Name, but "???" in place of a number.
template <class Namer>
cpic::Name name_of(Namer namer, u32 value) {
  cpic::Name name(namer, value);
  if (value > CM_SYSTEM_EVENT || name.text[0] != u'C') set_text(name.text, u"???");
  return name;
}

TextView without_leading_controls(TextView text) {
  while (!text.empty() && text.front() < u' ') text.remove_prefix(1);
  return text;
}

}  // namespace

constinit const ZopDriver zop_cpix_ops = {
    .open = zop_cpix_open,
    .accept = zop_cpix_accept,
    .write = zop_cpix_write,
    .read = zop_cpix_read,
    .flush_write = zop_cpix_flush_write,
    .flush_read = zop_cpix_flush_read,
    .close = zop_cpix_close,
    .wait = zop_cpix_wait,
    .abort = zop_cpix_abort,
    .error_info = zop_cpix_error_info,
    .listen = zop_cpix_listen,
    .info = zop_cpix_info,
    .option = zop_cpix_option,
    .cancel = zop_cpix_cancel,
    .buffer_size = zop_cpix_buffer_size(),
};

i32 zop_cpix_accept(ZopDriverBlock* block, void* argv, u32) {
  CpixDrvBlock& state = block->cpix = {.closed = true};
  // Or a thread that accepts at the same time could give this one its gateway and conversation.
  const cpic::ThreadArguments own(static_cast<VEM_UC**>(argv));
  VEM_CMACCP(static_cast<VEM_UC**>(argv));
  if (CMACCP(state.conv_id.data(), &state.last_rc) != CM_OK) return cpix::fail_call(u"CMACCP");
  cpix::take_conversation(block);
  state.closed = false;
  state.check_first = true;
  return succeed(state);
}

i32 zop_cpix_write(ZopDriverBlock* block, const u8* bytes, u32 length, u32) {
  CpixDrvBlock& state = block->cpix;
  if (is_over(state)) {
    set_reason(state, u"CMSEND", kClosedText);
    return cpix::fail(ZOPIO_ERROR_SYSERROR);
  }
  u32 request_to_send;
  STSEND(state.conv_id.data(), bytes, &length, &request_to_send, &state.last_rc);
  // Nobody reads the rest of a reply to a call that was given up.
  const bool is_good = state.last_rc == CM_OK || is_given_up(block);
  return is_good ? succeed(state) : give_up(state, u"CMSEND");
}

i32 zop_cpix_flush_write(ZopDriverBlock* block) { return is_over(block->cpix) ? kFailed : kDone; }

i32 zop_cpix_receive_within(ZopDriverBlock* block, u8* buffer, u32 room, u32* received,
                            i32 timeout) {
  CpixDrvBlock& state = block->cpix;
  if (is_over(state)) return cpix::fail(ZOPIO_ERROR_DEALLOCATED);
  const platform::Deadline deadline(timeout);
  Piece piece;
  do {
    if (is_given_up(block) && !confirm_cancel(block)) return give_up(state, u"VEM_CMCANCELED");
    piece = receive_piece_within(state, buffer, room, deadline.remaining_ms());
  } while (piece.rc == CM_CANCEL_REQUEST && is_given_up(block));
  if (timeout >= 0 && piece.rc == CM_VEM_TIMEOUT_RETRY) return kNothingPending;
  if (take_results(block, piece, buffer) != kDone) return kFailed;

  if (std::exchange(state.check_first, false) &&
      !remove_logon_prefix(block, buffer, &piece.length)) {
    return break_for_lack_of_data(state, u"no login data received");
  }
  *received = piece.length;
  return piece.length != 0 ? succeed(state) : break_for_lack_of_data(state, u"no data received");
}

i32 zop_cpix_receive(ZopDriverBlock* block, u8* buffer, u32 room, u32* received, bool poll) {
  return zop_cpix_receive_within(block, buffer, room, received, poll ? 0 : kNoLimit);
}

i32 zop_cpix_read(ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
  const i32 result = zop_cpix_receive(block, buffer, room, received, false);
  if (result == kDone) block->cpix.read_time = block->cpix.last_time;
  return result;
}

i32 zop_cpix_listen(ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
  return zop_cpix_receive(block, buffer, room, received, true);
}

void zop_cpix_wait(ZopDriverBlock*, u8*, u32, u32* received) { *received = 0; }

i32 zop_cpix_flush_read(ZopDriverBlock* block) {
  constexpr u32 kMostEmptyAnswers = 100;
  CpixDrvBlock& state = block->cpix;
  if (is_over(state)) return kFailed;
  for (u32 empty_answers = 0; !state.send_control;) {
    u8 dropped[1000];
    const Piece piece = receive_piece(state, dropped, sizeof dropped);
    if (piece.rc != CM_OK) {
      cpix::fail_call(u"CMRCV (Flush)");
      zop_trace_error_line(u"Error ZOPIO_ERROR_SYSERROR in zopcpix", __LINE__);
    }
    if (take_results(block, piece, dropped) != kDone) return kFailed;
    if (state.send_control) break;
    if (state.closed) return cpix::fail(ZOPIO_ERROR_DEALLOCATED);
    if (piece.length == 0 && ++empty_answers == kMostEmptyAnswers) {
      return break_for_lack_of_data(state, u"no data received");
    }
  }
  return succeed(state);
}

i32 zop_cpix_deallocated(ZopDriverBlock* block, u32 data_received, const u8* data, u32 length) {
  constexpr u8 kEndMarkerByte = 0xFF;
  CpixDrvBlock& state = block->cpix;
  cpix::end_conversation(state);
  ox_drvstate(block, kEventBroken);
  if (data_received == CM_NO_DATA_RECEIVED) {
    zop_set_message_quiet(u"connection closed without message (CM_NO_DATA_RECEIVED)");
    return kFailed;
  }
  const bool is_whole = length != 0 && data[length == 1 ? 0 : length - 2] == kEndMarkerByte;
  if (length != 0 && !is_whole && are_last_words(block, {data, length})) {
    take_last_words(state, {data, length});
    return kFailed;
  }
  zop_set_message_quiet(u"connection closed %s",
                        length == 0 || is_whole ? u"without message" : u"amid a message");
  if (is_whole) return kDone;
  set_text(state.msg, zop_get_message());
  return kFailed;
}

i32 zop_cpix_cancel(ZopDriverBlock* block, u32 soft) {
  CpixDrvBlock& state = block->cpix;
  const u32 type = soft != 0 ? VEM_CM_CANCEL_SOFT : VEM_CM_CANCEL_HARD;
  if (VEM_CMCANCEL(state.conv_id.data(), &type, &state.last_rc) == CM_OK) return kDone;
  if (state.last_rc != CM_DEALLOCATED_NORMAL) return give_up(state, u"VEM_CMCANCEL");
  cpix::end_conversation(state);
  return -1;
}

void zop_cpix_close(ZopDriverBlock* block) {
  cpix::end_conversation(block->cpix);
  cpix::end_registration(block->cpix);
  succeed(block->cpix);
}

void zop_cpix_error_info(ZopDriverBlock* block, ZOP_ERROR_INFO* info) {
  const CpixDrvBlock& state = block->cpix;
  const cpic::Name code = name_of(CpicRcName, state.last_rc);
  const bool has_id = state.conv_id != ConversationId{};
  snprintfTruncU16(info->status, std::size(info->status), u"CODE=%s STATUS=%s DATA=%s ID=%.8s",
                   code.text, name_of(CpicStatusName, state.status_received - 1).text,
                   name_of(CpicDataName, state.data_received - 1).text,
                   has_id ? +cpic::IdText(state.conv_id.data()).text : u"???");

  if (is_over(state)) {
    set_text(info->message, state.closed ? kClosedText : u"connection broken");
  } else if (state.msg[0] != 0) {
    set_text(info->message, without_leading_blanks(text_of(state.msg)));
  } else if (state.last_rc != CM_OK) {
    set_text(info->message, without_leading_controls(CpicErrInfoText()));
  } else {
    snprintfTruncU16(info->message, std::size(info->message), u"CPI-C error %s", code.text);
  }
}

void zop_cpix_info(ZopDriverBlock* block, char* text) {
  *std::ranges::copy(block->cpix.conv_id, text).out = 0;
}

u32 zop_cpix_option(ZopDriverBlock* block, u32 option, u32 value) {
  if (option == kOptionHandshakeReceived) {
    block->cpix.dealloc_after_reply = (value & kHandshakeEndsAfterReply) != 0;
  }
  return zop_settings.no_compress ? value & ~kAllowsCompression : value;
}
