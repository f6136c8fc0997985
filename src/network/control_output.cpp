#include "network/control_output.h"

#include <algorithm>
#include <cstring>

#include "network/message_packets.h"
#include "network/socket_primitives.h"
#include "network/wait_for_sockets.h"

using platform::Deadline;
using platform::LockGuard;

namespace {

constexpr i32 kHeaderLength = 4;

// ---- Under the record's lock -----------------------------------------------------------------

// Gives the socket what it takes of the rest at once. 0: nothing is left.
i32 push_rest(NiHdlRec* rec) {
  NiBufPacket* const rest = rec->control_rest;
  if (rest == nullptr) return 0;
  const NiHandle hdl = NiRecToHdl(rec);
  u32 packs = 0;
  for (; rest->len != 0; ++packs) {
    i32 sent = 0;
    const i32 rc = NiPWrite(hdl, rec->sock.socket, rest->data, static_cast<u32>(rest->len), nullptr,
                            0, 0, &sent);
    if (rc != 0) return rc;
    rest->data += sent;
    rest->len -= sent;
  }
  const auto length = static_cast<u32>(rest->size - kHeaderLength);
  rec->out_octets += length;
  ++rec->out_msgs;
  NI_TRACE(rec, u"NiIWrite: write %u, %u packs, MESG_IO, hdl %d, data complete\n", length, packs,
           hdl);
  NiBufFree(&rec->control_rest);
  rec->has_control_rest = false;
  return 0;
}

i32 start_message(NiHdlRec* rec, const void* buffer, i32 length) {
  i32 rc = NiBufIAlloc(&rec->control_rest, kHeaderLength + length, u"NIBUF");
  if (rc != 0) return rc;
  NiBufPacket* const packet = rec->control_rest;
  const u32 header = NiHtonl(static_cast<u32>(length));
  std::memcpy(packet->data, &header, kHeaderLength);
  std::memcpy(packet->data + kHeaderLength, buffer, static_cast<u32>(length));
  packet->len = packet->size;
  rc = push_rest(rec);
  // One of which nothing has left gives way to what the application has to say.
  if (rc != 0 && packet->len == packet->size) NiBufFree(&rec->control_rest);
  rec->has_control_rest = rec->control_rest != nullptr;
  return rc;
}

bool is_cut_in_its_length(const NiHdlRec* rec, const void* buffer, i32 length) {
  const NiBufPacket* const rest = rec->control_rest;
  return rest != nullptr && rest->size == kHeaderLength + length && rest->len >= length &&
         std::memcmp(rest->start + kHeaderLength, buffer, static_cast<u32>(length)) == 0;
}

// ---- Waiting ---------------------------------------------------------------------------------

// Repeats a step under the lock while it answers NIETIMEOUT, and waits for the socket without it.
template <class Step>
i32 while_socket_is_full(NiHdlRec* rec, const Deadline& deadline, Step step) {
  for (;;) {
    {
      const LockGuard guard(rec->lock);
      if (const i32 rc = step(); rc != NIETIMEOUT) return rc;
    }
    const i32 timeout = deadline.remaining_ms();
    if (timeout == 0) return NIETIMEOUT;
    if (const i32 rc = NiIPeek(NiRecToHdl(rec), &rec->sock, SI_PEEK_WRITE, timeout); rc != 0) {
      return rc;
    }
  }
}

}  // namespace

i32 network::write_control_message(NiHdlRec* rec, const void* buffer, i32 length,
                                   const Deadline& deadline, i32* written) {
  bool has_begun = false;
  const i32 rc = while_socket_is_full(rec, deadline, [&]() -> i32 {
    if (rec->output_taken.load(std::memory_order_acquire) != 0) return 0;
    has_begun = has_begun || is_cut_in_its_length(rec, buffer, length);
    if (const i32 pushed = push_rest(rec); pushed != 0 || has_begun) return pushed;
    const i32 started = start_message(rec, buffer, length);
    has_begun = started == 0 || rec->control_rest != nullptr;
    return started;
  });
  *written = 0;
  if (!has_begun) return rc != 0 ? rc : NIETIMEOUT;
  *written = rc == 0 ? length : std::max(0, length - static_cast<i32>(control_bytes_pending(rec)));
  return rc;
}

i32 network::finish_control_message(NiHdlRec* rec, const Deadline& deadline) {
  return while_socket_is_full(rec, deadline, [rec] { return push_rest(rec); });
}

u32 network::control_bytes_pending(NiHdlRec* rec) {
  const LockGuard guard(rec->lock);
  const NiBufPacket* const rest = rec->control_rest;
  return rest != nullptr ? static_cast<u32>(std::min(rest->len, rest->size - kHeaderLength)) : 0;
}

void network::finish_control_message_before_input(NiHdlRec* rec, const Deadline& deadline) {
  const auto is_ready = [rec](u32 what, i32 timeout) {
    return NiIPeek(NiRecToHdl(rec), &rec->sock, what, timeout) == 0;
  };
  while (finish_control_message(rec, 0) == NIETIMEOUT && deadline.remaining_ms() != 0 &&
         !is_ready(SI_PEEK_READ, 0)) {
    if (!is_ready(SI_PEEK_READ | SI_PEEK_WRITE, deadline.remaining_ms())) return;
  }
}

i32 network::take_output(NiHdlRec* rec, u32 length, const Deadline& deadline) {
  return while_socket_is_full(rec, deadline, [=] {
    const i32 rc = rec->control_rest != nullptr ? push_rest(rec) : 0;
    if (rc == 0) rec->output_taken.store(std::max(length, 1u), std::memory_order_relaxed);
    return rc;
  });
}

u32 network::unfinished_output(const NiHdlRec* rec) { return rec->output_taken; }
