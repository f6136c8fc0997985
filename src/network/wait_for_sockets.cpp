#include "network/wait_for_sockets.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "network/buffered_select.h"
#include "network/close_and_shutdown.h"
#include "network/handle_masks.h"
#include "network/message_framing.h"
#include "network/network_handles.h"
#include "network/socket_primitives.h"
#include "platform/platform.h"

using platform::SocketAddress;

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";

// ---- Failed peers ----------------------------------------------------------------------------
constinit platform::Lock peer_lock = {};
constinit SocketAddress failed_peer GUARDED_BY(peer_lock) = {};
constinit bool has_failed_peer GUARDED_BY(peer_lock) = false;

// ---- Traces of sets --------------------------------------------------------------------------
void trace_set(i32 level, const SI_FD_SET* set, const VEM_UC* name) {
  if (!trace::is_on(level)) return;
  if (set == nullptr) {
    TRACE(level, u"%s: %s-mask is NULL\n", u"NiISelect", name);
    return;
  }
  try {
    std::string sockets;
    for (u32 i = 0; i < set->count; i++) sockets += std::to_string(set->sockets[i]) + ' ';
    TRACE(level, u"%s: fds in %s-mask: %s\n", u"NiISelect", name,
          std::u16string(sockets.begin(), sockets.end()).c_str());
  } catch (const std::bad_alloc&) {  // the wait goes on without its line
  }
}

void trace_sets(i32 level, const SI_FD_SET* read, const SI_FD_SET* write) {
  TRACE(level, u"%s: maximum fd=%d\n", u"NiISelect", ni_max_sock.load() + 1);
  trace_set(level, read, u"read");
  trace_set(level, write, u"write");
}

// ---- Masks -----------------------------------------------------------------------------------
// Both answer false for a handle without socket, which takes no part.
bool add_sockets(const NiHdlRec& rec, SI_FD_SET* set) {
  if (rec.sock.socket == -1) return false;
  SiFdSet(&rec.sock, set);
  if (rec.local_sock.socket != -1) SiFdSet(&rec.local_sock, set);
  return true;
}

bool has_socket_in(const NiHdlRec& rec, const SI_FD_SET* set) {
  if (rec.sock.socket == -1) return false;
  return SiFdIsSet(&rec.sock, set) ||
         (rec.local_sock.socket != -1 && SiFdIsSet(&rec.local_sock, set));
}

i32 mask_to_set(const NI_MASK_T& mask, SI_FD_SET* set, u32 count) {
  NiThreadRecord* const thread = NiIGetThrGlob();
  if (thread == nullptr) return NI_FAILURE(NIEINTERN, u"NiTransMask: no thread record");
  // Read before the sockets are: a change while they are read makes the copy void.
  const u32 socket_changes = ni_socket_changes;
  if (thread->last_fds != nullptr && thread->last_socket_changes == socket_changes &&
      std::memcmp(&thread->last_mask, &mask, sizeof mask) == 0) {
    TRACE(3, u"NiTransMask: translate mask (fast)\n");
    network::copy_set(*thread->last_fds, set);
    return 0;
  }
  SiFdZero(set);
  u32 taken = 0;
  const platform::LockGuard guard(network::handles_lock);
  network::for_each_handle(mask, [&](NiHandle hdl) {
    if (taken == count) return false;
    if (add_sockets(nitab[hdl], set)) taken++;
    return true;
  });
  if (count < mask.hdl_count) return 0;  // only whole translations are worth keeping
  if (thread->last_fds == nullptr) thread->last_fds.reset(new (std::nothrow) SI_FD_SET);
  if (thread->last_fds == nullptr) return 0;
  network::copy_set(*set, thread->last_fds.get());
  thread->last_mask = mask;
  thread->last_socket_changes = socket_changes;
  TRACE(3, u"NiTransMask: translate mask (slow)\n");
  return 0;
}

// Only the handles asked for: a socket number can have become that of another handle meanwhile.
void keep_ready_handles(NI_MASK_T* mask, const SI_FD_SET* set, u32 count) {
  const NI_MASK_T asked = *mask;
  *mask = {};
  const platform::LockGuard guard(network::handles_lock);
  network::for_each_handle(asked, [&](NiHandle hdl) {
    if (mask->hdl_count == count) return false;
    if (has_socket_in(nitab[hdl], set)) network::add_handle(mask, hdl);
    return true;
  });
}

// Those handles that have something to read which no socket shows.
NI_MASK_T with_held_input(const NI_MASK_T& asked) {
  NI_MASK_T held = {};
  network::for_each_handle(asked, [&](NiHandle hdl) {
    if (network::holds_input(nitab[hdl], false)) network::add_handle(&held, hdl);
    return true;
  });
  return held;
}

void add_handles(const NI_MASK_T& more, NI_MASK_T* mask) {
  network::for_each_handle(more, [&](NiHandle hdl) {
    if (!network::has_handle(*mask, hdl)) network::add_handle(mask, hdl);
    return true;
  });
}

// What a select waits for in one direction.
struct SelectSide {
  NI_MASK_T* mask;  // null when nothing is asked
  SI_FD_SET ready;
  SI_FD_SET asked;

  i32 begin(NI_MASK_T* wanted, const VEM_UC* name) {
    mask = wanted != nullptr && wanted->hdl_count > 0 ? wanted : nullptr;
    SiFdZero(&ready);
    if (mask == nullptr) TRACE(3, u"NiISelectImpl: empty %s\n", name);
    const i32 rc = mask != nullptr ? NiTransMask(mask, &ready, mask->hdl_count, NI_TO_SOCKETS) : 0;
    network::copy_set(ready, &asked);
    return rc;
  }
  void end(u32 ready_count) {
    if (mask != nullptr) keep_ready_handles(mask, &ready, ready_count);
  }
  const VEM_UC* use() const { return mask != nullptr ? u"translate" : u"-"; }
};

}  // namespace

// ---- One handle ------------------------------------------------------------------------------

i32 NiIPeek(NiHandle hdl, SI_SOCK* sock, u32 what, i32 timeout) {
  if (sock->socket == -1) {
    TRACE_ERROR(u"%s: socket invalid (%d-%d)", u"NiIPeek", hdl, sock->socket);
    return NI_FAILURE(NIEINVAL, u"NiIPeek: socket invalid");
  }
  const NiHdlRec* const rec = NiHdlToRec(hdl);
  const VEM_UC letter = what == SI_PEEK_READ ? u'r' : u'w';
  const i32 rc = SiPeek(sock, what, timeout);
  switch (rc) {
    case SI_OK:
      NI_TRACE(rec, u"%s: peek successful for hdl %d / socket %d (%c)\n", u"NiIPeek", hdl,
               sock->socket, letter);
      return 0;
    case SI_ETIMEOUT:
      NI_TRACE(rec, u"%s: peek for hdl %d / socket %d timed out (%c; %d)\n", u"NiIPeek", hdl,
               sock->socket, letter, timeout);
      return NIETIMEOUT;
    // Callers rely on: such a socket counts as ready; the call that follows meets its error.
    case SI_EINVAL:
    case SI_EINVAL_SOCK:
    case SI_EINTERN:
      NI_TRACE(rec, u"%s: peek for hdl %d / socket %d failed (%c; %d)\n", u"NiIPeek", hdl,
               sock->socket, letter, timeout);
      return 0;
    default:
      return NI_CALL_FAILURE(NIEINTERN, SiOsCallName(SI_FN_PEEK), sock->last_error,
                             u"%s: %s failed for hdl %d / socket %d (rc=%d; %c; %d)", u"NiIPeek",
                             SiFuncName(SI_FN_PEEK), hdl, sock->socket, rc, letter, timeout);
  }
}

i32 NiIPeekListen(const NiHdlRec* rec, i32 timeout) {
  const NiHandle hdl = NiRecToHdl(rec);
  const i32 first = rec->sock.socket;
  const i32 second = rec->local_sock.socket;
  platform::SocketWait entries[] = {{first, platform::SOCKET_READABLE, 0},
                                    {second, platform::SOCKET_READABLE, 0}};
  const platform::Deadline deadline(timeout);
  i32 ready = 0;
  i32 error = 0;
  do {
    error =
        platform::socket_wait({entries, second == -1 ? 1u : 2u}, deadline.remaining_ms(), &ready);
  } while (error == WSAEINTR);
  if (error == WSAENOTSOCK) {
    return NI_FAILURE(NIEINVAL, u"%s: invalid socket socket %d or socket %d", u"NiIPeekListen",
                      first, second);
  }
  if (error != 0) {
    return NI_CALL_FAILURE(NIEINTERN, SiOsCallName(SI_FN_SELECT), error,
                           u"%s: %s failed for socket %d / socket %d (rc=%d)", u"NiIPeekListen",
                           SiFuncName(SI_FN_SELECT), first, second, SI_ESYSCALL);
  }
  if (ready == 0) {
    NI_TRACE(rec, u"%s: peek for hdl %d / socket %d / socket %d timed out (%d)\n", u"NiIPeekListen",
             hdl, first, second, timeout);
    return NIETIMEOUT;
  }
  NI_TRACE(rec, u"%s: peek successful for hdl %d / socket %d / socket %d\n", u"NiIPeekListen", hdl,
           first, second);
  return 0;
}

i32 network::await_shared_input(NiHdlRec* rec, i32 timeout) {
  if (!is_shared(rec)) return 0;
  const i32 rc = NiIPeek(NiRecToHdl(rec), &rec->sock, SI_PEEK_READ, timeout);
  return rc != 0 || rec->in_use() ? rc : NI_FAILURE(NIEINVAL, u"handle closed");
}

i32 NiPConnect2(SI_SOCK* sock, const SocketAddress& peer, i32 timeout) {
  const i32 rc = SiPeekPendConn(sock, timeout);
  if (rc == SI_ETIMEOUT) return NIETIMEOUT;
  if (rc == SI_OK) {
    forget_failed_peer();
    return 0;
  }
  const u8 log = note_failed_peer(peer) ? 1 : 0;
  return network::record_failure(
      kTraceModule, __LINE__, rc == SI_EPORT_INUSE ? NIESERV_USED : NIECONN_REFUSED,
      {SiFuncName(SI_FN_PEEK_PEND_CONN), sock->last_error, log}, u"%s", u"NiPConnect2");
}

bool note_failed_peer(const SocketAddress& peer) {
  const platform::LockGuard guard(peer_lock);
  const bool is_new = !has_failed_peer || failed_peer != peer;
  failed_peer = peer;
  has_failed_peer = true;
  return is_new;
}

void forget_failed_peer() {
  const platform::LockGuard guard(peer_lock);
  has_failed_peer = false;
}

// ---- Many handles ----------------------------------------------------------------------------

i32 NiISelect(u32* ready, SI_FD_SET* read, SI_FD_SET* write, i32 timeout) {
  if (timeout == NI_BLOCK) {
    TRACE(3, u"%s: timeout NI_BLOCK\n", u"NiISelect");
  } else {
    TRACE(3, u"%s: timeout %d ms\n", u"NiISelect", timeout);
  }
  trace_sets(3, read, write);

  const platform::Deadline deadline(timeout);
  u32 count = 0;
  i32 error = 0;
  i32 rc = SI_OK;
  do {
    rc = SiSelect(read, write, nullptr, deadline.remaining_ms(), &count, &error);
  } while (rc == SI_EINTR);
  if (rc == SI_EINVAL_SOCK) trace_sets(0, read, write);
  if (rc != SI_OK) {
    return NI_CALL_FAILURE(NIEINTERN, SiOsCallName(SI_FN_SELECT), error, u"%s: SiSelect failed",
                           u"NiISelect");
  }
  if (ready != nullptr) *ready = count;
  if (count > 0) return 0;
  // Callers rely on: this spelling.
  if (timeout != 0) TRACE(3, u"%s: TIMEOUT occured (%d ms)\n", u"NiISelect", timeout);
  return NIETIMEOUT;
}

i32 NiTransMask(NI_MASK_T* mask, SI_FD_SET* set, u32 count, i32 direction) {
  switch (direction) {
    case NI_TO_SOCKETS:
      if (mask != nullptr) return mask_to_set(*mask, set, count);
      return NI_TRACED_FAILURE(NIEINVAL, u"NiTransMask: mask = 0");
    case NI_TO_HANDLES:
      if (set != nullptr) {
        std::ranges::fill(mask->words, ~u32{0});  // any handle
        keep_ready_handles(mask, set, count);
        return 0;
      }
      return NI_TRACED_FAILURE(NIEINVAL, u"NiTransMask: imask = 0");
    default:
      return NI_TRACED_FAILURE(NIEINTERN, u"NiTransMask: orig_mask (%d)", direction);
  }
}

i32 NiISelectImpl(NI_MASK_T* read, NI_MASK_T* write, i32 timeout) try {
  if (read == nullptr && write == nullptr) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiISelectImpl: invalid mask");
  }
  // Too large for the stack of a small thread.
  const auto sides = std::make_unique_for_overwrite<SelectSide[]>(2);
  SelectSide& reading = sides[0];
  SelectSide& writing = sides[1];
  i32 rc = reading.begin(read, u"rdmask_ni");
  if (rc == 0) rc = writing.begin(write, u"wrmask_ni");
  if (rc != 0) {
    TRACE_ERROR(u"NiISelectImpl: NiTransMask (rc=%d)", rc);
    return rc;
  }
  TRACE(3, u"NiISelectImpl: use read/write mask (%s/%s)\n", reading.use(), writing.use());

  const NI_MASK_T held = reading.mask != nullptr ? with_held_input(*read) : NI_MASK_T{};
  const bool at_once = held.hdl_count > 0;
  u32 ready = 0;
  rc = NiBufSelect(&ready, &reading.ready, &writing.ready, &reading.asked, &writing.asked,
                   at_once ? 0 : timeout);
  if (rc == NIETIMEOUT && at_once) rc = 0;
  reading.end(rc == 0 ? ready : 0);
  writing.end(rc == 0 ? ready : 0);
  if (rc == 0) add_handles(held, read);
  return rc;
} catch (const std::bad_alloc&) {
  return NI_OUT_OF_MEMORY(u"NiISelectImpl");
}

i32 NiGetMaxSockets() try {
  std::vector<SI_SOCK> sockets;
  sockets.reserve(NI_FD_SETSIZE);  // before there is a socket to lose
  SI_SOCK sock;
  while (sockets.size() < NI_FD_SETSIZE && SiSocketIPv4(SI_SOCK_STREAM, &sock) == SI_OK) {
    sockets.push_back(sock);
  }
  for (SI_SOCK& opened : sockets) SiClose(&opened);
  return static_cast<i32>(sockets.size());
} catch (const std::bad_alloc&) {
  return NI_OUT_OF_MEMORY(u"NiGetMaxSockets");
}
