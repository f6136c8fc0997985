#include "network/buffered_input.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "network/close_and_shutdown.h"
#include "network/connect_and_accept.h"
#include "network/control_message_actions.h"
#include "network/control_messages.h"
#include "network/handle_settings.h"
#include "network/message_framing.h"
#include "network/network_calls.h"
#include "network/output_queue.h"
#include "network/wait_for_sockets.h"
#include "platform/platform.h"
#include "platform/sockets.h"
#include "trace/error_record.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";
constexpr VEM_UC kInputLabel[] = u"NIBUF-IN";
constexpr i32 kRawPacketSize = 1360;

// Accepts a connection, from a client or from the process that hands it over.
i32 accept_connection(NiBufExt* ext, i32 timeout) {
  NiHdlRec* const rec = ext->hdl;
  const i32 rc = NiIAccept(rec, timeout);
  if (ext->bufstat != NIBUF_ACCEPTING) {
    // One client's failure must not end the listening.
    if (rc == 0) ext->event = true;
    return rc;
  }
  if (rc == NIETIMEOUT) return rc;
  if (rc != 0) {
    NiSendErr(rec, timeout, rc);
    return NiBufErr(ext, rc);
  }
  NiSendMsg(rec, timeout, NIOP_PASS_DONE, nullptr, 0);
  NiBufHandshake(ext, false);
  NiBufSetStat(ext, NIBUF_OK);
  ext->event = true;
  return 0;
}

// A ping, or the answer to one, can come in between the two sides of a hand-over: before the bare
// bytes that bring a socket.
bool is_ping_next(NiHdlRec* rec, const platform::Deadline& deadline) {
  constexpr std::string_view kPingStart("\0\0\0\x08NI_P", 8);
  char start[kPingStart.size()];
  i32 received = 0;
  if (rec->hdr_to_read != 0 || rec->bytes_to_read != 0) return true;  // a part of it is read
  return NiIPeek(NiRecToHdl(rec), &rec->sock, SI_PEEK_READ, deadline.remaining_ms()) == 0 &&
         platform::socket_receive(rec->sock.socket, start, sizeof start,
                                  platform::SOCKET_PEEK | platform::SOCKET_NO_WAIT,
                                  &received) == 0 &&
         received > 0 &&
         kPingStart.starts_with(std::string_view(start, static_cast<u32>(received)));
}

i32 allocate_input(NiBufExt* ext, i32 length) {
  return NiBufCallAlloc(ext, ext->in_buf.variable(), length, kInputLabel);
}

// Lends a reader's buffer to the handle while the reader waits: a message that fits goes straight
// there. What has come of an incomplete one moves to a packet of its own in the end.
class LentBuffer {
 public:
  LentBuffer(NiBufExt* ext, void* buffer, i32 size) : ext_(ext) {
    u8* const start = static_cast<u8*>(buffer);
    ext->reader = {.data = start,
                   .start = start,
                   .size = std::min(size, NIBUF_MAXALLOC),
                   .kind = NI_PACKET_WRAPPED,
                   .ref_count = 1,
                   .release = [](NiBufPacket**) {}};
  }
  ~LentBuffer() {
    const NiBufPacket& part = ext_->reader;
    ext_->reader.size = 0;
    if (ext_->in_buf.get() != &part) return;
    ext_->in_buf.reset();
    const i32 rc = allocate_input(ext_, part.len + static_cast<i32>(ext_->hdl->bytes_to_read));
    if (rc != 0) {
      NiBufErr(ext_, rc);
      return;
    }
    ext_->in_buf->len = part.len;
    std::memcpy(ext_->in_buf->data, part.data, static_cast<u32>(part.len));
  }
  LentBuffer(const LentBuffer&) = delete;
  LentBuffer& operator=(const LentBuffer&) = delete;

 private:
  NiBufExt* ext_;
};

// Reads into in_buf as much as there is. 0: in_buf holds a whole message.
i32 read_message(NiBufExt* ext, const platform::Deadline& deadline) {
  NiHdlRec* const rec = ext->hdl;
  const auto mode = static_cast<NiTalkMode>(ext->talkmode);
  if (!ext->in_buf && mode == RAW_IO) {
    if (const i32 rc = allocate_input(ext, kRawPacketSize); rc != 0) return rc;
  } else if (!ext->in_buf) {
    // Without a buffer this reads the header alone.
    i32 none = 0;
    i32 rc = NiIRead(rec, nullptr, 0, deadline, mode, &none);
    if (rc == 0) return allocate_input(ext, 0);
    if (rc != NIETOO_SMALL) return rc;
    const u32 length = rec->bytes_to_read;
    if (length > ext->max_msg_len) {
      TRACE_ERROR(u"NiBufIn: message length %d exceeds max (%d)", length, ext->max_msg_len);
      return NI_FAILURE(NIETOO_BIG, u"");
    }
    if (static_cast<i32>(length) <= ext->reader.size) {
      ext->reader.len = 0;
      ext->in_buf = network::HeldPacket(&ext->reader);
    } else if (rc = allocate_input(ext, static_cast<i32>(length)); rc != 0) {
      return rc;
    }
  }
  NiBufPacket* const packet = ext->in_buf.get();
  const i32 room = packet->size - static_cast<i32>(packet->data - packet->start) - packet->len;
  i32 read = 0;
  const i32 rc = NiIRead(rec, packet->data + packet->len, room, deadline, mode, &read);
  packet->len += read;
  TRACE(3, u"NiBufIn: NIBUF len=%d\n", packet->len);
  if (mode == RAW_IO && rc == NIETIMEOUT) ext->in_buf.reset();  // the next mode may need another
  if (rc == NIETOO_SMALL) {
    TRACE_ERROR(u"NiBufIn: NIETOO_SMALL with allocated buffer");
    return NI_FAILURE(NIEINTERN, u"");
  }
  return rc;
}

// 0 when the message in in_buf is the reader's.
i32 process_control_message(NiBufExt* ext) {
  const bool way_stands = ext->bufstat != NIBUF_CONN_WAIT;
  if (way_stands && ext->talkmode != MESG_IO) return 0;

  u32 length = static_cast<u32>(ext->in_buf->len);
  const i32 rc = NiProcMsg(ext->hdl, ext->in_buf->data, &length);
  if (way_stands) return rc;
  if (rc == NIEPING) {  // the last router's answer: the partner is reached
    NiBufSetStat(ext, NIBUF_OK);
    NiBufHandshake(ext, false);
    return NIEOPCODE;
  }
  if (rc != 0) return rc;
  return NI_TRACED_FAILURE(NIEINTERN, u"NiBufIn: invalid msg. received");
}

// 0: the message, or what the filter made of it, is the reader's. NIEOPCODE: the filter took it.
i32 filter_input(NiBufExt* ext, const platform::Deadline& deadline) {
  const NiBufFilter& filter = ext->filter;
  NiBufPacket* const message = ext->in_buf.get();
  if (filter.ops == nullptr || filter.ops->input == nullptr ||
      is_control_message(message->data, static_cast<u32>(message->len))) {
    return 0;
  }
  void* out = nullptr;
  i32 out_length = 0;
  const i32 rc = filter.ops->input(filter.context, message->data, message->len, &out, &out_length);
  if (rc == 0) return NiBufSaveData(ext, ext->in_buf.variable(), out, out_length);
  if (rc != NIEOPCODE || out == nullptr) return rc;
  const i32 sent = NiBufIWrite(ext, nullptr, out, out_length, deadline);
  return sent == 0 || sent == NIETIMEOUT ? NIEOPCODE : sent;
}

// NiBufIn, whatever waits for the reader already.
i32 take_input(NiBufExt* ext, const platform::Deadline& deadline) {
  if (ext->hdl->state == NI_LISTEN ||
      (ext->bufstat == NIBUF_ACCEPTING && !is_ping_next(ext->hdl, deadline))) {
    return accept_connection(ext, deadline.remaining_ms());
  }
  i32 rc = read_message(ext, deadline);
  if (rc == NIETIMEOUT) return rc;
  if (rc == 0) rc = process_control_message(ext);
  if (rc == 0) rc = filter_input(ext, deadline);
  if (rc == NIEOPCODE) {
    ext->in_buf.reset();
    return 0;
  }
  if (rc != 0) return NiBufErr(ext, rc);
  if (ext->in_ready) {
    ext->in_later.push(std::move(ext->in_buf));
  } else {
    ext->in_ready = std::move(ext->in_buf);
  }
  TRACE(3, u"NiBufIn: Packet complete for hdl %d\n", NiRecToHdl(ext->hdl));
  return 0;
}

void bring_next_message_forward(NiBufExt* ext) {
  if (!ext->in_ready && !ext->in_later.empty()) ext->in_ready = ext->in_later.pop();
}

// One step towards input: takes what the partner sends, and writes what waits meanwhile.
i32 move_data(NiBufExt* ext, const platform::Deadline& deadline) {
  if (!ext->wants_to_write()) return take_input(ext, deadline);
  NiHdlRec* const rec = ext->hdl;
  i32 rc =
      NiIPeek(NiRecToHdl(rec), &rec->sock, SI_PEEK_READ | SI_PEEK_WRITE, deadline.remaining_ms());
  if (rc != 0) return rc;
  rc = NiBufOut(ext, 0);
  if (rc == 0 || rc == NIETIMEOUT) rc = take_input(ext, 0);
  return rc == NIETIMEOUT ? 0 : rc;
}

bool needs_input(const NiBufExt* ext, i32 direction) {
  if (direction == 1) return !ext->has_input();
  if (ext->handshake == 0 || ext->bufstat == NIBUF_ERR) return false;
  // The new owner's answers in a hand-over may stand behind what it had to say to the reader.
  constexpr u32 kMostReadAhead = 100;
  const bool is_giving = ext->pass_hdl.hdl != kNoHandle && ext->bufstat == NIBUF_OK;
  return !ext->has_input() || (is_giving && ext->in_later.size() < kMostReadAhead);
}

}  // namespace

i32 NiBufIn(NiBufExt* ext, const platform::Deadline& deadline) {
  return ext->has_input() ? 0 : take_input(ext, deadline);
}

i32 NiBufWait(NiBufExt* ext, const platform::Deadline& deadline, i32 direction) {
  ErrClear();
  while (needs_input(ext, direction)) {
    const i32 rc = move_data(ext, deadline);
    const bool is_for_the_reader = rc == NIEPING && direction == 2;
    if (rc != 0 && !is_for_the_reader) return rc;
    if (deadline.remaining_ms() == 0) break;
  }
  return direction == 2 ? NiBufOut(ext, deadline) : 0;
}

i32 NiBufRead(NiBufExt* ext, void* buffer, i32 size, i32 timeout, i32* read) {
  TRACE(3, u"\nNiBufRead starting\n");
  if (!ext->has_input()) {
    const LentBuffer lent(ext, buffer, size);
    NiBufWait(ext, timeout, 1);
  }
  if (read != nullptr) *read = 0;
  if (const i32 rc = NiBufCheckErr(ext, 1); rc != 0) return rc;
  if (!ext->in_ready) return NI_FAILURE(NIETIMEOUT, u"");
  const i32 rc = NiBufCpFrom(ext->in_ready.variable(), buffer, size, read);
  bring_next_message_forward(ext);
  return rc;
}

i32 NiBufReceive(NiHandle hdl, NiBufPacket** packet, i32 timeout) {
  TRACE(3, u"\nNiBufReceive starting\n");
  *packet = nullptr;
  const network::HandleInUse use(u"NiIGetXhdl", hdl);
  if (use.rec == nullptr) return NIEINVAL;
  NiBufExt* ext = nullptr;
  if (const i32 rc = NiIGetXhdl(hdl, &ext); rc != 0) return rc;
  if (const i32 rc = NiPeek(hdl, timeout); rc != 0) return rc;
  if (const i32 rc = NiBufCheckErr(ext, 1); rc != 0) return rc;
  *packet = ext->in_ready.release();
  bring_next_message_forward(ext);
  return 0;
}
