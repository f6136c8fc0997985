#include "network/buffered_select.h"

#include <utility>

#include "network/buffered_input.h"
#include "network/network_handles.h"
#include "network/output_queue.h"
#include "network/wait_for_sockets.h"
#include "network/wait_with_poll.h"
#include "platform/platform.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";

bool wants_to_read(const NiBufExt* ext) {
  return !ext->has_input() && (ext->in_buf || ext->handshake > 0);
}

// Adapts the sets to what the buffered handles in them wait for. *at_once: one of them has an
// answer for the caller already. Answers the chain of these handles.
NiBufExt* prepare_sets(SI_FD_SET* read_set, SI_FD_SET* write_set, bool* at_once) {
  TRACE(3, u"NiBufSelect: Preprocessing...\n");
  *at_once = false;
  NiBufExt* involved = nullptr;
  const platform::LockGuard handles_guard(network::handles_lock);
  const platform::LockGuard guard(network::buffered_handles_lock);
  for (NiBufExt* ext = network::buffered_handles; ext != nullptr; ext = ext->list_next) {
    const SI_SOCK* const sock = &ext->hdl->sock;
    const bool sel_read = SiFdIsSet(sock, read_set);
    const bool sel_write = SiFdIsSet(sock, write_set);
    if (!sel_read && !sel_write) continue;  // perhaps another thread's
    ext->sel_read = sel_read;
    ext->sel_write = sel_write;
    ext->sel_next = std::exchange(involved, ext);

    const NiHandle hdl = NiRecToHdl(ext->hdl);
    if (ext->bufstat == NIBUF_ERR) {
      SiFdClr(sock, read_set);
      SiFdClr(sock, write_set);
      *at_once = true;
      TRACE(3, u"NiBufSelect: PRE: hdl %d deleted fromread- and write-mask (ERR)\n", hdl);
      continue;
    }
    if (sel_read && ext->has_input()) {
      SiFdClr(sock, read_set);
      *at_once = true;
      TRACE(3, u"NiBufSelect: PRE: hdl %d deleted fromread-mask (IN_READY)\n", hdl);
    }
    if (sel_write && ext->handshake > 0 && ext->ready_out.empty()) {
      SiFdClr(sock, write_set);  // it is the partner's answer that makes it free for the caller
    }
    if (!sel_write && ext->wants_to_write()) {
      SiFdSet(sock, write_set);
      TRACE(3, u"NiBufSelect: PRE: hdl %d added to write-mask (%s)\n", hdl,
            ext->bufstat == NIBUF_CONN_WAIT ? u"CONN_WAIT" : u"OUT");
    }
    if (!sel_read && wants_to_read(ext)) {
      SiFdSet(sock, read_set);
      TRACE(3, u"NiBufSelect: PRE: hdl %d added to read-mask (%s)\n", hdl,
            ext->handshake > 0 ? u"HANDSHAKE" : u"IN");
    }
  }
  return involved;
}

void report(const SI_SOCK* sock, SI_FD_SET* set, bool ready) {
  ready ? SiFdSet(sock, set) : SiFdClr(sock, set);
}

void trace_readable(const NiBufExt* ext, bool socket_was_ready) {
  const NiHandle hdl = NiRecToHdl(ext->hdl);
  if (ext->has_input()) {
    TRACE(3, u"Post: hdl %d added to read-mask (IN_READY)\n", hdl);
  } else if (socket_was_ready) {
    TRACE(3, u"Post: hdl %d deleted from readmask (%s)\n", hdl, ext->in_buf ? u"IN" : u"FREE");
  }
}

void trace_not_writable(const NiBufExt* ext) {
  const NiHandle hdl = NiRecToHdl(ext->hdl);
  if (!ext->ready_out.empty() || ext->handshake > 0) {
    TRACE(3, u"Post: hdl %d deleted from writemask (%s)\n", hdl,
          !ext->ready_out.empty() ? u"OUT" : u"HANDSHAKE");
  } else {
    TRACE(3, u"Post: hdl %d deleted from write-mask (FREE)\n", hdl);
  }
}

// Does the layer's own work on a handle whose socket is ready, and leaves in the sets what is there
// for the caller.
void work_and_report(NiBufExt* ext, SI_FD_SET* read_set, SI_FD_SET* write_set) {
  const SI_SOCK* const sock = &ext->hdl->sock;
  const bool socket_writable = SiFdIsSet(sock, write_set);
  const bool socket_readable = SiFdIsSet(sock, read_set);
  if (socket_writable && ext->has_output()) NiBufOut(ext, 0);
  const i32 rc = socket_readable ? NiBufIn(ext, 0) : 0;

  // A failed accept is kept nowhere: when its client still waits, the caller's own accept meets it.
  const bool failed = rc != 0 && rc != NIETIMEOUT;
  const bool can_read = ext->has_input() || (failed && NiIPeekListen(ext->hdl, 0) == 0);
  const bool can_write = ext->bufstat == NIBUF_ERR ||
                         (socket_writable && ext->ready_out.empty() && ext->handshake == 0);
  trace_readable(ext, socket_readable);
  if (socket_writable && !(ext->sel_write && can_write)) trace_not_writable(ext);
  report(sock, read_set, ext->sel_read && can_read);
  report(sock, write_set, ext->sel_write && can_write);
}

}  // namespace

i32 NiBufSelect(u32* ready, SI_FD_SET* read_set, SI_FD_SET* write_set,
                const SI_FD_SET* read_original, const SI_FD_SET* write_original, i32 timeout) {
  const platform::Deadline deadline(timeout);
  for (;;) {
    bool at_once = false;
    NiBufExt* const involved = prepare_sets(read_set, write_set, &at_once);
    const i32 rc = NiISelect(ready, read_set, write_set, at_once ? 0 : deadline.remaining_ms());
    if (rc != 0 && rc != NIETIMEOUT) {
      TRACE_ERROR(u"NiBufSelect: NiISelect (rc=%d)", rc);
      return rc;
    }
    if (rc == NIETIMEOUT && !at_once) {
      TRACE(3, u"NiBufSelect: timeout\n");
      return rc;
    }
    TRACE(3, u"NiBufSelect: Postprocessing...\n");
    for (NiBufExt* ext = involved; ext != nullptr; ext = ext->sel_next) {
      work_and_report(ext, read_set, write_set);
    }
    *ready = read_set->count + write_set->count;
    if (*ready > 0) {
      TRACE(3, u"NiBufSelect: returning %d clients\n", *ready);
      return 0;
    }
    // All of it was the layer's own business.
    if (deadline.remaining_ms() == 0) return NIETIMEOUT;
    network::copy_set(*read_original, read_set);
    network::copy_set(*write_original, write_set);
  }
}

// No handle's input or output is looked at, since the wait fails whatever they have.
i32 NiBufPoll(SI_POLL_FD* entries, const i32*, u32 count, u32* ready, i32 timeout) {
  const i32 rc = NiIPoll(entries, count, ready, timeout);
  if (rc != 0 && rc != NIETIMEOUT) TRACE_ERROR(u"NiBufPoll: NiIPoll (rc=%d)", rc);
  return rc;
}

i32 NiBufCheck(NiBufExt* ext, i32 timeout, u32* count, i32 direction) {
  if (count != nullptr) *count = 0;
  if (direction == 2) return NiBufDrain(ext, timeout);
  if (direction != 1) {
    TRACE_ERROR(u"NiBufCheck called with invalid mode %d", direction);
    return NI_FAILURE(NIEINVAL, u"NiBufCheck called with invalid mode");
  }
  const i32 rc = ext->has_input() ? 0 : NiBufWait(ext, timeout, 1);
  const NiBufPacket* const input = ext->in_ready ? ext->in_ready.get() : ext->in_buf.get();
  if (count != nullptr && input != nullptr) *count = static_cast<u32>(input->len);
  if (ext->has_input()) return 0;
  return rc != 0 ? rc : NIETIMEOUT;  // a failed accept
}

u32 NiBufWaitMask(NiBufExt* ext, u32* ready_kind, u32* interest, u8* ready) {
  *ready_kind = *interest = 0;
  if (ext->bufstat == NIBUF_OFF) return NIBUF_OFF;
  if (ext->wants_to_write()) *interest |= 2;
  if (wants_to_read(ext)) *interest |= 1;
  if (!ext->has_input()) return ext->bufstat;
  *ready = 1;
  *ready_kind = ext->bufstat == NIBUF_ERR ? 3 : 1;
  return *ready_kind;
}

void NiBufPollMask(NiBufExt* ext, u32 wanted, u32 report_mask, u32* wait, u32* ready) {
  *wait = *ready = 0;
  if ((wanted & 2) != 0 && ext->has_output()) NiBufOut(ext, 0);
  if ((wanted & 1) != 0) NiBufIn(ext, 0);
  if (ext->bufstat == NIBUF_ERR) {
    *wait = wanted;
    *ready = report_mask;
    return;
  }
  *wait = wanted & 2;
  if (ext->has_input()) {
    *ready = report_mask & 1;
  } else {
    *wait |= wanted & 1;
  }
}
