#include "network/control_messages.h"

#include <algorithm>
#include <cstring>

#include "network/close_and_shutdown.h"
#include "network/control_output.h"
#include "network/message_framing.h"
#include "network/network_calls.h"
#include "network/output_queue.h"
#include "trace/error_record_exchange.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";

// The payload of a ping and of its answer, with its zero byte.
constexpr u32 kPingLength = 8;
constexpr char kPing[kPingLength] = "NI_PING";
constexpr char kPong[kPingLength] = "NI_PONG";

// All other messages: this header, the error information, the data and four zero bytes.
struct MessageHeader {
  char tag[9];  // "NI_RTERR"
  u8 version;
  u8 opcode;
  u8 reserved;
  u32 code;  // big-endian, like the next
  u32 error_info_length;
};
static_assert(sizeof(MessageHeader) == 20);
constexpr char kTag[9] = "NI_RTERR";
constexpr u32 kTrailerLength = 4;
constexpr u32 kShortestMessage = sizeof(MessageHeader) + kTrailerLength;
constexpr u8 kFirstVersionWithOpcodes = 29;

// The error record has 21 texts with 500 units in all; a unit takes at most 3 bytes.
constexpr u32 kMostErrorInfo = 3 * ERR_MAX_LENGTH;

// The queue of a buffered handle keeps its messages apart; a plain one writes them itself.
i32 write_message(NiHdlRec* rec, const void* data, u32 length, i32 timeout, i32* written) {
  const i32 size = static_cast<i32>(length);
  return rec->buf_ext != nullptr
             ? network::write_own_message(rec->buf_ext, data, size, timeout, written)
             : network::write_own_message(rec, data, size, timeout, written);
}

const VEM_UC* ping_name(u8 answer) { return answer != 0 ? u"NI_PONG" : u"NI_PING"; }

// Writes the ping or the answer from a byte on, and notes that an answer is awaited.
i32 write_ping(NiHdlRec* rec, i32 timeout, u8 answer, u32 from, i32* written) {
  if (answer == 0) {
    const platform::LockGuard guard(rec->lock);
    rec->ping_state = NI_PING_SINGLE;
  }
  return write_message(rec, (answer != 0 ? kPong : kPing) + from, kPingLength - from, timeout,
                       written);
}

// Its rest is in the record, unless another write or a read has sent it meanwhile.
i32 finish_ping(NiHdlRec* rec, i32 timeout, u32 from, i32* written) {
  const i32 rc = network::finish_control_message(rec, timeout);
  const u32 missing = kPingLength - from;
  *written = static_cast<i32>(missing - std::min(missing, network::control_bytes_pending(rec)));
  return rc;
}

// Answers whether the handle was idle.
bool begin_counting(NiHdlRec* rec) {
  const platform::LockGuard guard(rec->lock);
  if (rec->ping_state != NI_PING_IDLE) return false;
  rec->ping_state = NI_PING_COUNTED;
  rec->ping_pending = 0;
  return true;
}

i32 wrong_ping_state(const NiHdlRec* rec, const VEM_UC* caller) {
  if (rec->ping_state == NI_PING_SINGLE) {
    TRACE(1, u"%s: mixed usage with NiCheck()\n", caller);
  } else {
    NI_TRACE(rec, u"NiICheck2: handle in illegal status %d\n", rec->ping_state);
  }
  return NIEINVAL;
}

}  // namespace

// ---- Recognising -----------------------------------------------------------------------------

bool is_control_message(const void* buffer, u32 length, NiControlMessage* message) {
  if (length < kPingLength || std::memcmp(buffer, "NI_", 3) != 0) return false;
  NiControlMessage unused;
  NiControlMessage& out = message != nullptr ? *message : unused;
  out = {};
  const u8* const bytes = static_cast<const u8*>(buffer);
  if (length == kPingLength) {
    const bool is_ping = std::memcmp(bytes, kPing, kPingLength) == 0;
    out.opcode = is_ping ? NIOP_PING : NIOP_ERROR;
    out.code = is_ping ? NIEOPCODE : NIEPING;
    return is_ping || std::memcmp(bytes, kPong, kPingLength) == 0;
  }
  if (length < kShortestMessage || std::memcmp(bytes, kTag, sizeof kTag) != 0) return false;
  TRACE(3, u"NiGetMsg: Message detected\n");

  MessageHeader header;
  std::memcpy(&header, bytes, sizeof header);
  const u32 room = length - kShortestMessage;
  out.error_info_length = NiNtohl(header.error_info_length);
  if (out.error_info_length > room) {
    TRACE(1, u"NiGetMsg: invalid error msg received (%d>%d)\n", out.error_info_length, room);
    return false;
  }
  out.version = header.version;
  out.opcode = header.version >= kFirstVersionWithOpcodes ? header.opcode : u8{NIOP_ERROR};
  out.code = out.opcode == NIOP_ERROR ? static_cast<i32>(NiNtohl(header.code)) : 0;
  out.error_info = bytes + sizeof header;
  out.data = out.error_info + out.error_info_length;
  out.length = room - out.error_info_length;
  return true;
}

bool may_become_control_message(const void* beginning, u32 known, u32 length) {
  const auto agrees = [=](const auto& text) {
    return std::memcmp(beginning, text, std::min<std::size_t>(known, sizeof text)) == 0;
  };
  if (length == kPingLength) return agrees(kPing) || agrees(kPong);
  return length >= kShortestMessage && length <= NIBUF_MAXALLOC && agrees(kTag);
}

i32 NiGetMsg(const void* buffer, u32 length, u8* version, i32* code, u8* opcode, const u8** data,
             u32* data_length) {
  NiControlMessage message;
  if (!is_control_message(buffer, length, &message)) return NIEINVAL;
  const bool is_error_report = message.opcode == NIOP_ERROR && message.error_info != nullptr;
  if (is_error_report) {
    ErrClear();  // a record that is refused must not leave an older one to speak for it
    ErrCpNetToInt(message.error_info, message.error_info_length);
  }

  if (version != nullptr && message.version != 0) *version = message.version;
  if (code != nullptr) *code = message.code;
  if (opcode != nullptr) *opcode = message.opcode;
  if (data != nullptr) *data = message.data;
  if (data_length != nullptr) *data_length = message.length;
  return 0;
}

// ---- Error reports and opcodes ---------------------------------------------------------------

i32 NiISendErr(NiHdlRec* rec, i32 timeout, i32 code, u8 opcode, const void* data, i32 length) {
  u8 error_info[kMostErrorInfo];
  u32 error_info_length = 0;
  const int rc = ErrHasInfo() ? ErrCpIntToNet(error_info, &error_info_length, sizeof error_info)
                              : i32{ERR_NO_INFO};
  if (rc != ERR_OK) {
    TRACE(1, u"NiISendErr: ErrGetAttr rc = %d\n", rc);
    return NI_FAILURE(NIEINTERN, u"NiISendErr");
  }
  ErrClear();  // it travels now

  MessageHeader header = {.version = kNiVersion,
                          .opcode = opcode,
                          .reserved = 0,
                          .code = NiHtonl(static_cast<u32>(code)),
                          .error_info_length = NiHtonl(error_info_length)};
  std::memcpy(header.tag, kTag, sizeof kTag);

  const i32 size = static_cast<i32>(kShortestMessage + error_info_length) + length;
  network::HeldPacket message;
  if (const i32 made = NiBufIAlloc(message.variable(), size, u"NIBUF"); made != 0) return made;
  u8* next = std::copy_n(reinterpret_cast<const u8*>(&header), sizeof header, message->data);
  next = std::copy_n(error_info, error_info_length, next);
  next = std::copy_n(static_cast<const u8*>(data), length, next);
  std::fill_n(next, kTrailerLength, 0);
  i32 written = 0;
  return write_message(rec, message->data, static_cast<u32>(size), timeout, &written);
}

i32 NiSendErr(NiHdlRec* rec, i32 timeout, i32 code) {
  if (!ErrHasInfo()) NI_FAILURE(code, u"");
  NI_TRACE(rec, u"NiSendErr: send ni-error rc %d to hdl %d\n", code, NiRecToHdl(rec));
  return NiISendErr(rec, timeout, code, NIOP_ERROR, "", 0);
}

i32 NiSendMsg(NiHdlRec* rec, i32 timeout, u8 opcode, const void* data, i32 length) {
  ErrClear();  // an older failure with the same code would travel along, be it another partner's
  // Callers rely on: a partner too old for opcodes reads this as the report of a wrong version.
  NI_FAILURE(NIEVERSION, u"");
  NI_TRACE(rec, u"NiSendMsg: send ni-opcode %d to hdl %d (buflen %d)\n", opcode, NiRecToHdl(rec),
           length);
  return NiISendErr(rec, timeout, NIEVERSION, opcode, length != 0 ? data : "", length);
}

// ---- Pings -----------------------------------------------------------------------------------

i32 NiICheck(NiHdlRec* rec, i32 timeout, u8 answer) {
  i32 written = 0;
  const i32 rc = write_ping(rec, timeout, answer, 0, &written);
  if (rc != 0) {
    TRACE(1, u"NiICheck: NiWrite (rc=%d)\n", rc);
    return rc;
  }
  NI_TRACE(rec, u"NiICheck: send %s to partner\n", ping_name(answer));
  return 0;
}

i32 NiICheckEx(NiHdlRec* rec, i32 timeout, u8 answer, u32* sent) {
  const u32 from = sent != nullptr ? std::min(*sent, kPingLength) : 0;
  i32 written = 0;
  const i32 rc = from != 0 && rec->ping_was_cut ? finish_ping(rec, timeout, from, &written)
                                                : write_ping(rec, timeout, answer, from, &written);
  rec->ping_was_cut = rc == NIETIMEOUT && (written != 0 || (from != 0 && rec->ping_was_cut));
  if (rc == NIETIMEOUT && sent != nullptr) {
    *sent += static_cast<u32>(written);
    NI_TRACE(rec, u"NiICheckEx: send incomplete (%d)\n", *sent);
  }
  if (rc != 0) {
    TRACE(1, u"NiICheckEx: NiWrite failed (rc=%d)\n", rc);
    return rc;
  }
  NI_TRACE(rec, u"NiICheckEx: send %s to partner\n", ping_name(answer));
  return 0;
}

i32 NiICheck2(NiHdlRec* rec, i32 timeout, u32* pending) {
  *pending = 0;
  if (begin_counting(rec)) {  // first, since the answer may be read before the write is back
    i32 written = 0;
    const i32 rc = write_message(rec, kPing, kPingLength, timeout, &written);
    if (rc != 0) {
      TRACE(1, u"NiICheck2: NiWrite (rc=%d)\n", rc);
    } else {
      NI_TRACE(rec, u"NiICheck2: sent NI_PING to partner\n");
    }
    return rc;
  }
  const platform::LockGuard guard(rec->lock);
  if (rec->ping_state != NI_PING_COUNTED) return wrong_ping_state(rec, u"NiICheck2");
  if (rec->ping_pending == 0) {
    NI_TRACE(rec, u"NiICheck2: no answer since last NiCheck2 call\n");
    return NI_NO_ANSWER;
  }
  *pending = --rec->ping_pending;
  NI_TRACE(rec, u"NiICheck2: number of pending messages: %d\n", *pending);
  if (*pending == 0) rec->ping_state = NI_PING_IDLE;
  return 0;
}

i32 NiICheck2Cancel(NiHdlRec* rec) {
  const platform::LockGuard guard(rec->lock);
  NI_TRACE(rec, u"NiICheck2Cancel: reset from status %d\n", rec->ping_state);
  if (rec->ping_state != NI_PING_IDLE && rec->ping_state != NI_PING_COUNTED) {
    return wrong_ping_state(rec, u"NiICheck2Cancel");
  }
  rec->ping_state = NI_PING_IDLE;
  rec->ping_pending = 0;
  return 0;
}

// ---- Public calls ----------------------------------------------------------------------------

i32 NiCheck(NiHandle hdl, i32 timeout) {
  const network::HandleInUse use(u"NiCheck", hdl);
  NiHdlRec* const rec = use.rec;
  return rec != nullptr ? NiICheck(rec, timeout, 0) : NIEINVAL;
}

i32 NiCheck1(NiHandle hdl, i32 timeout) {
  const network::HandleInUse use(u"NiCheck1", hdl);
  NiHdlRec* const rec = use.rec;
  return rec != nullptr ? NiICheck(rec, timeout, 1) : NIEINVAL;
}

i32 NiCheckEx(NiHandle hdl, i32 timeout, u8 answer, u32* sent) {
  const network::HandleInUse use(u"NiCheckEx", hdl);
  NiHdlRec* const rec = use.rec;
  return rec != nullptr ? NiICheckEx(rec, timeout, answer, sent) : NIEINVAL;
}

i32 NiCheck2(NiHandle hdl, i32 timeout, u32* pending) {
  if (pending == nullptr) return NIEINVAL;
  const network::HandleInUse use(u"NiCheck2", hdl);
  NiHdlRec* const rec = use.rec;
  return rec != nullptr ? NiICheck2(rec, timeout, pending) : NIEINVAL;
}

i32 NiCheck2Cancel(NiHandle hdl) {
  NiHdlRec* const rec = network::valid_record(u"NiCheck2Cancel", hdl);
  return rec != nullptr ? NiICheck2Cancel(rec) : NIEINVAL;
}
