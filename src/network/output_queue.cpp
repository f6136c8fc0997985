#include "network/output_queue.h"

#include "network/buffered_input.h"
#include "network/close_and_shutdown.h"
#include "network/control_messages.h"
#include "network/handle_settings.h"
#include "network/message_framing.h"
#include "platform/platform.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";

void trace_queue(const NiBufExt* ext) {
  if (trace::is_on(3)) NiBufDumpQueue(ext);
}

// NiBufIWrite in a given talk mode.
i32 write_or_keep(NiBufExt* ext, NiBufPacket** packet, const void* data, i32 length, u8 talkmode,
                  const platform::Deadline& deadline) {
  if (const i32 rc = NiBufCheckErr(ext, 2); rc != 0) return rc;
  if (packet != nullptr) {
    data = (*packet)->data;
    length = (*packet)->len;
  }
  i32 written = 0;
  i32 rc = ext->ready_out.empty() ? 0 : NiBufReadyOut(ext, deadline);
  if (rc == 0) {
    rc = NiIWrite(ext->hdl, data, length, deadline, static_cast<NiTalkMode>(talkmode), &written);
    if (rc != 0 && rc != NIETIMEOUT) NiBufErr(ext, rc);
  }
  if (rc != NIETIMEOUT) {
    if (packet != nullptr) NiBufFree(packet);
    return rc;
  }
  network::HeldPacket rest(packet != nullptr ? std::exchange(*packet, nullptr) : nullptr);
  rc =
      NiBufSaveData(ext, rest.variable(), static_cast<const u8*>(data) + written, length - written);
  if (rc != 0) return NiBufErr(ext, rc);  // a message that ends in the middle spoils all after it
  TRACE(3, u"NiBufIWrite: Put buffer %p in readyqueue for hdl %d\n", rest.get(),
        NiRecToHdl(ext->hdl));
  rest->talkmode = talkmode;
  ext->ready_out.push(std::move(rest));
  trace_queue(ext);
  return NIETIMEOUT;
}

bool filters_output(const NiBufExt* ext) {
  return ext->filter.ops != nullptr && ext->filter.ops->output != nullptr;
}

// Writes a user's message, or what the filter makes of it. *consumed 0: the filter wants to see the
// message again.
i32 write_filtered(NiBufExt* ext, const void* data, i32 length, u8 talkmode,
                   const platform::Deadline& deadline, u8* consumed) {
  *consumed = 1;
  if (!filters_output(ext)) return write_or_keep(ext, nullptr, data, length, talkmode, deadline);
  *consumed = 0;
  void* out = nullptr;
  i32 out_length = 0;
  const i32 rc =
      ext->filter.ops->output(ext->filter.context, data, length, &out, &out_length, consumed);
  if (rc != 0 || out == nullptr) return rc;
  return write_or_keep(ext, nullptr, out, out_length, talkmode, deadline);
}

// 0 and "will be written later" are the same to the user.
i32 taken(i32 rc, i32 length, i32* written) {
  if (rc != 0 && rc != NIETIMEOUT) return rc;
  *written = length;
  return 0;
}

// Whether a message must wait behind others. When the connection breaks meanwhile it need not: the
// write then meets the error.
bool must_wait(NiBufExt* ext, const platform::Deadline& deadline) {
  return NiBufDrain(ext, deadline) != 0 && ext->bufstat != NIBUF_ERR;
}

// Control messages pass the user's queue and the filter. Raw bytes are never one.
bool passes_the_queue(const NiBufExt* ext, const void* data, i32 length) {
  return ext->user_talkmode() != RAW_IO && is_control_message(data, static_cast<u32>(length));
}

}  // namespace

i32 NiBufWrite(NiBufExt* ext, const void* buffer, i32 length, i32 timeout, i32* written) {
  TRACE(3, u"NiBufWrite starting\n");
  i32 unwanted;
  if (written == nullptr) written = &unwanted;
  *written = 0;
  if (length < 0) return NI_FAILURE(NIEINVAL, u"NiBufWrite: buflen < 0");
  if (buffer == nullptr && length != 0) return NI_FAILURE(NIEINVAL, u"NiBufWrite: no buffer");
  if (const i32 rc = NiBufCheckErr(ext, 2); rc != 0) return rc;

  if (passes_the_queue(ext, buffer, length)) {
    return taken(NiBufIWrite(ext, nullptr, buffer, length, timeout), length, written);
  }
  const platform::Deadline deadline(timeout);
  if (!must_wait(ext, deadline)) {
    u8 consumed = 0;
    const i32 rc = write_filtered(ext, buffer, length, ext->talkmode, deadline, &consumed);
    if ((rc != 0 && rc != NIETIMEOUT) || consumed != 0) return taken(rc, length, written);
  }
  const i32 rc = NiBufPut(ext, nullptr, buffer, length);
  if (rc == 0 || rc == NIEQUE_FULL) *written = length;
  return rc;
}

i32 NiBufSend(NiHandle hdl, NiBufPacket** packet, i32 timeout) {
  TRACE(3, u"\nNiBufSend starting\n");
  const network::HandleInUse use(u"NiIGetXhdl", hdl);
  if (use.rec == nullptr) return NIEINVAL;
  NiBufExt* ext = nullptr;
  if (const i32 rc = NiIGetXhdl(hdl, &ext); rc != 0) return rc;
  if (const i32 rc = NiBufCheckErr(ext, 2); rc != 0) return rc;

  const platform::Deadline deadline(timeout);
  if (!passes_the_queue(ext, (*packet)->data, (*packet)->len)) {
    if (must_wait(ext, deadline)) return NiBufPut(ext, packet, nullptr, 0);
    if (filters_output(ext)) {
      const i32 rc =
          NiBufWrite(ext, (*packet)->data, (*packet)->len, deadline.remaining_ms(), nullptr);
      if (rc != NIETIMEOUT) NiBufFree(packet);
      return rc;
    }
  }
  const i32 rc = NiBufIWrite(ext, packet, nullptr, 0, deadline);
  if (rc != 0) return rc == NIETIMEOUT ? 0 : rc;
  if (!ext->has_output()) return 0;
  NiBufWait(ext, deadline, 2);
  return NiBufCheckErr(ext, 2);
}

i32 NiBufIWrite(NiBufExt* ext, NiBufPacket** packet, const void* data, i32 length,
                const platform::Deadline& deadline) {
  return write_or_keep(ext, packet, data, length, ext->talkmode, deadline);
}

i32 network::write_own_message(NiBufExt* ext, const void* data, i32 length, i32 timeout,
                               i32* written) {
  // Among raw bytes it is just more of them, and keeps its place.
  if (ext->talkmode == RAW_IO) return NiBufWrite(ext, data, length, timeout, written);
  *written = 0;
  return taken(NiBufIWrite(ext, nullptr, data, length, timeout), length, written);
}

i32 NiBufPut(NiBufExt* ext, NiBufPacket** packet, const void* data, i32 length) {
  const NiHandle hdl = NiRecToHdl(ext->hdl);
  if (ext->user_out.size() >= ext->queue_max) {
    TRACE(2, u"NiBufPut: queue for hdl %d full (%d packets)\n", hdl, ext->user_out.size());
    return NIETIMEOUT;
  }
  network::HeldPacket message(packet != nullptr ? std::exchange(*packet, nullptr) : nullptr);
  if (!message) {
    const i32 rc = NiBufSaveData(ext, message.variable(), data, length);
    if (rc != 0) return rc;
  }
  message->talkmode = ext->user_talkmode();
  const NiBufPacket* const added = message.get();
  ext->user_out.push(std::move(message));
  const network::PacketHeap heap = network::packet_heap();
  TRACE(2, u"NiBufPut: Added buffer %p to out-queue (hdl %d, %d packets, heap %u)\n", added, hdl,
        ext->user_out.size(), heap.used);
  trace_queue(ext);

  const u32 free_places = ext->queue_max - ext->user_out.size();
  if (heap.limit != 0 && heap.used >= heap.limit) {
    TRACE(2, u"NiBufPut: Heap-space exhausted %d > limit %d\n", heap.used, heap.limit);
    return NIEQUE_FULL;
  }
  if (free_places <= ext->queue_warn) {
    TRACE(2, u"NiBufPut: Out-queue for hdl %d down to %d packets\n", hdl, free_places);
    return NIEQUE_FULL;
  }
  return 0;
}

i32 NiBufReadyOut(NiBufExt* ext, const platform::Deadline& deadline) {
  while (NiBufPacket* const packet = ext->ready_out.oldest()) {
    i32 written = 0;
    const i32 rc = NiIWrite(ext->hdl, packet->data, packet->len, deadline,
                            static_cast<NiTalkMode>(packet->talkmode), &written);
    packet->data += written;
    packet->len -= written;
    if (written > 0 || rc == 0) ext->out_marked = false;
    if (rc == NIETIMEOUT) {
      TRACE(3, u"NiBufReadyOut: NIBUF-OUT len=%d\n", packet->len);
      return rc;
    }
    if (rc != 0) return NiBufErr(ext, rc);
    ext->ready_out.pop();
    TRACE(3, u"NiBufReadyOut: removed packet from readyqueue hdl %d (out == outprc o.k.)\n",
          NiRecToHdl(ext->hdl));
  }
  return 0;
}

i32 NiBufOut(NiBufExt* ext, const platform::Deadline& deadline) {
  for (;;) {
    if (const i32 rc = NiBufReadyOut(ext, deadline); rc != 0) return rc;
    if (ext->user_out.empty()) return 0;
    if (ext->handshake > 0) return NIETIMEOUT;
    if (!filters_output(ext)) {
      NiBufRemove(ext, false);
      continue;
    }
    const NiBufPacket* const next = ext->user_out.oldest();
    u8 consumed = 0;
    const i32 rc = write_filtered(ext, next->data, next->len, next->talkmode, deadline, &consumed);
    if (rc != 0 && rc != NIETIMEOUT) return NiBufErr(ext, rc);
    if (consumed != 0) NiBufRemove(ext, true);
    if (rc != 0) return rc;
  }
}

void NiBufRemove(NiBufExt* ext, bool discard) {
  const NiHandle hdl = NiRecToHdl(ext->hdl);
  network::HeldPacket packet = ext->user_out.pop();
  if (discard) {
    packet.reset();
    TRACE(3, u"NiBufRemove: Deleting packet from userqueue hdl %d\n", hdl);
  } else {
    ext->ready_out.push(std::move(packet));
    TRACE(3, u"NiBufRemove: Moving packet from user- to readyqueue hdl %d\n", hdl);
  }
  const u32 heap = network::packet_heap().used;
  if (ext->user_out.empty()) {
    TRACE(2, u"NiBufRemove: FREE out-queue (hdl %d, heap now %d)\n", hdl, heap);
  } else {
    TRACE(2, u"NiBufRemove: Reduced out-queue (hdl %d, %d packets, heap now %d)\n", hdl,
          ext->user_out.size(), heap);
  }
  trace_queue(ext);
}

i32 NiBufDrain(NiBufExt* ext, const platform::Deadline& deadline) {
  if (!ext->has_output() && ext->handshake == 0) return 0;
  if (ext->handshake > 0 && ext->bufstat == NIBUF_ERR) return network::show_error(ext);
  if (const i32 rc = NiBufWait(ext, deadline, 2); rc != 0) return rc;
  // Callers rely on: a broken connection is no obstacle; the write that follows reports it.
  const bool waits = ext->has_output() && ext->bufstat != NIBUF_ERR;
  return ext->handshake > 0 || waits ? NIETIMEOUT : 0;
}

void NiBufHandshake(NiBufExt* ext, bool up) {
  if (!up && ext->handshake == 0) return;
  ext->handshake = static_cast<u8>(ext->handshake + (up ? 1 : -1));
  const NiHandle hdl = NiRecToHdl(ext->hdl);
  TRACE(2, u"handshake for hdl %d = %d\n", hdl, ext->handshake);
  if (up && ext->handshake == 1) {
    ext->saved_talkmode = std::exchange(ext->talkmode, MESG_IO);
  } else if (ext->handshake == 0) {
    NI_PARAM_T mode = {
        .param = NIBUF_TALKMODE, .type = NI_TYPE_BYTE, .as_byte = ext->saved_talkmode};
    NiBufSetParam(ext, &mode);  // a filter sees the change, too
    if (ext->has_output()) NiBufOut(ext, 0);
  }
}

void NiBufDumpQueue(const NiBufExt* ext) {
  if (ext->user_out.empty() && ext->ready_out.size() < 2) return;
  TRACE(1, u"\nNiBufDumpQueue: outque for hdl %d\n", NiRecToHdl(ext->hdl));
  for (const network::PacketQueue* queue : {&ext->ready_out, &ext->user_out}) {
    VEM_UC mark = queue == &ext->ready_out ? u'>' : u'_';  // at the oldest of each queue
    for (const NiBufPacket* packet = queue->oldest(); packet != nullptr; packet = packet->next) {
      TRACE(1, u"%c%p (%d)\n", std::exchange(mark, u' '), packet, packet->len);
    }
  }
}
