// Socket sets, waiting, and connects under way. Nobody has to watch a set of exceptions for the end
// of a connect: whoever waits for such a socket to become writable also wakes up when the connect
// has failed, and SiPeekPendConn tells the outcome.
#include <algorithm>
#include <limits>
#include <new>
#include <vector>

#include "network/socket_interface.h"
#include "platform/platform.h"

using platform::LockGuard;
using platform::SocketWait;

namespace {

constexpr VEM_UC kTraceModule[] = u"sint";

// ---- Connects under way ----------------------------------------------------------------------
// The sets belong to the whole process. A socket stands in neither, or in one of them until it is
// closed or found connected.
constinit platform::Lock connect_lock = {};
constinit SI_FD_SET connecting GUARDED_BY(connect_lock) = {};
constinit SI_FD_SET broken GUARDED_BY(connect_lock) = {};
constinit bool started GUARDED_BY(connect_lock) = false;

void mark_broken(const SI_SOCK& sock) REQUIRES(connect_lock) {
  SiFdClr(&sock, &connecting);
  SiFdSet(&sock, &broken);
}

// ---- Sets ------------------------------------------------------------------------------------
i64* place_of(SI_FD_SET* set, i32 socket) {
  return std::lower_bound(set->sockets, set->sockets + set->count, i64{socket});
}

bool is_at(const SI_FD_SET* set, const i64* place, i32 socket) {
  return place != set->sockets + set->count && *place == socket;
}

// ---- Waiting on sets -------------------------------------------------------------------------
constexpr i64 kNoMore = std::numeric_limits<i64>::max();

struct WatchedSet {
  SI_FD_SET* set;  // or null
  u16 event;
  u32 next = 0;
  i64 next_socket() const {
    return set != nullptr && next < set->count ? set->sockets[next] : kNoMore;
  }
};
using WatchedSets = WatchedSet[3];

// Every socket of the sets once, in ascending order, with what it is wanted for.
std::vector<SocketWait> gather(WatchedSets& watched) {
  std::vector<SocketWait> entries;
  for (;;) {
    const i64 socket =
        std::min({watched[0].next_socket(), watched[1].next_socket(), watched[2].next_socket()});
    if (socket == kNoMore) return entries;
    SocketWait& entry = entries.emplace_back(SocketWait{static_cast<i32>(socket), 0, 0});
    for (WatchedSet& each : watched) {
      if (each.next_socket() != socket) continue;
      entry.wanted |= each.event;
      each.next++;
    }
  }
}

// Leaves the ready sockets in the sets; answers how many entries that makes.
u32 scatter(const std::vector<SocketWait>& entries, const WatchedSets& watched) {
  u32 total = 0;
  for (const WatchedSet& each : watched) {
    if (each.set == nullptr) continue;
    SiFdZero(each.set);
    for (const SocketWait& entry : entries) {
      if ((entry.ready & each.event) != 0) each.set->sockets[each.set->count++] = entry.socket;
    }
    total += each.set->count;
  }
  return total;
}

void watch_connects(std::vector<SocketWait>& entries) {
  const LockGuard guard(connect_lock);
  if (connecting.count == 0) return;
  for (SocketWait& entry : entries) {
    const SI_SOCK sock = {entry.socket};
    const bool concerned = (entry.wanted & platform::SOCKET_WRITABLE) != 0;
    if (concerned && SiFdIsSet(&sock, &connecting)) entry.wanted |= platform::SOCKET_FAILED;
  }
}

// Failed connects wake up whoever reads or writes.
void report_failed_connects(std::vector<SocketWait>& entries) {
  const LockGuard guard(connect_lock);
  if (connecting.count == 0) return;
  for (SocketWait& entry : entries) {
    const SI_SOCK sock = {entry.socket};
    if ((entry.ready & platform::SOCKET_FAILED) == 0 || !SiFdIsSet(&sock, &connecting)) continue;
    mark_broken(sock);
    entry.ready |= platform::SOCKET_READABLE | platform::SOCKET_WRITABLE;
  }
}

i32 select_sockets(SI_FD_SET* read, SI_FD_SET* write, SI_FD_SET* exceptions, i32 timeout,
                   bool with_connects, u32* ready, i32* error) try {
  WatchedSets watched = {{read, platform::SOCKET_READABLE},
                         {write, platform::SOCKET_WRITABLE},
                         {exceptions, platform::SOCKET_FAILED}};
  std::vector<SocketWait> entries = gather(watched);
  if (with_connects) watch_connects(entries);
  i32 ready_count = 0;
  SI_SOCK any;
  const i32 rc =
      network::si_result(&any, SI_FN_SELECT, platform::socket_wait(entries, timeout, &ready_count));
  if (error != nullptr) *error = any.last_error;
  if (rc != SI_OK) return rc;
  if (with_connects && ready_count > 0) report_failed_connects(entries);
  *ready = scatter(entries, watched);
  return SI_OK;
} catch (const std::bad_alloc&) {
  return SI_EMEMORY;
}

// ---- Waiting for one socket ------------------------------------------------------------------
// SI_ETIMEOUT when none of the events came in time.
i32 wait_for(SI_SOCK* rec, SiFunction function, u16 events, i32 timeout, u16* ready) {
  const platform::Deadline deadline(timeout);
  SocketWait entry = {rec->socket, events, 0};
  i32 ready_count = 0;
  i32 error = 0;
  do {
    error = platform::socket_wait({&entry, 1}, deadline.remaining_ms(), &ready_count);
  } while (error == WSAEINTR);
  *ready = entry.ready;
  const i32 rc = network::si_result(rec, function, error);
  if (rc == SI_ESYSCALL) {
    TRACE_ERROR(u"%s: SiSelectInt failed for socket %d(%d-%s)\n", SiFuncName(function), rec->socket,
                error, network::last_error_text(error));
  }
  return rc == SI_OK && ready_count == 0 ? SI_ETIMEOUT : rc;
}

// Why the connect of this socket failed. The system tells it once; after that the record keeps it.
i32 connect_failure(SI_SOCK* rec) {
  u32 reason = 0;
  u32 unused = 0;
  const i32 error =
      platform::socket_option(rec->socket, SI_SOL_SOCKET, SI_SO_ERROR, &reason, &unused);
  if (error != 0) {
    const i32 rc = network::si_result(rec, SI_FN_GET_SOCK_OPT, error);
    TRACE_ERROR(u"%s: SiGetSockOpt failed for socket %d(%d-%s)\n", u"SiPeekPendConn", rec->socket,
                error, network::last_error_text(error));
    return rc;
  }
  if (reason != 0) rec->last_error = static_cast<i32>(reason);
  if (rec->last_error == 0) {
    TRACE(2, u"%s: could not get error code for socket %d\n", u"SiPeekPendConn", rec->socket);
    rec->last_error = SI_LAST_UNKNOWN;
  }
  return rec->last_error == WSAEADDRINUSE ? SI_EPORT_INUSE : SI_ECONN_REFUSE;
}

}  // namespace

// ---- Start, stop and the memory of connects --------------------------------------------------

i32 SiInit(i32*) {
  const LockGuard guard(connect_lock);
  if (!started) {
    SiFdZero(&connecting);
    SiFdZero(&broken);
    started = true;
  }
  return SI_OK;
}

i32 SiExit(i32*) {
  const LockGuard guard(connect_lock);
  started = false;
  return SI_OK;
}

void network::connect_started(const SI_SOCK* sock) {
  const LockGuard guard(connect_lock);
  SiFdSet(sock, &connecting);
}

void network::forget_connect(const SI_SOCK* sock) {
  const LockGuard guard(connect_lock);
  SiFdClr(sock, &connecting);
  SiFdClr(sock, &broken);
}

// ---- Socket sets -----------------------------------------------------------------------------

void SiFdZero(SI_FD_SET* set) { set->count = 0; }

void SiFdSet(const SI_SOCK* rec, SI_FD_SET* set) {
  i64* const place = place_of(set, rec->socket);
  if (is_at(set, place, rec->socket) || set->count == NI_FD_SETSIZE) return;
  i64* const end = set->sockets + set->count++;
  std::move_backward(place, end, end + 1);
  *place = rec->socket;
}

void SiFdClr(const SI_SOCK* rec, SI_FD_SET* set) {
  i64* const place = place_of(set, rec->socket);
  if (!is_at(set, place, rec->socket)) return;
  std::move(place + 1, set->sockets + set->count, place);
  --set->count;
}

bool SiFdIsSet(const SI_SOCK* rec, const SI_FD_SET* set) {
  const i64* const end = set->sockets + set->count;
  return std::binary_search(set->sockets, end, i64{rec->socket});
}

void network::copy_set(const SI_FD_SET& from, SI_FD_SET* to) {
  to->count = from.count;
  std::copy_n(from.sockets, from.count, to->sockets);
}

// ---- Waiting ---------------------------------------------------------------------------------

i32 SiSelect(SI_FD_SET* read, SI_FD_SET* write, SI_FD_SET* exceptions, i32 timeout, u32* ready,
             i32* error) {
  return select_sockets(read, write, exceptions, timeout, true, ready, error);
}

i32 SiSelectInt(SI_FD_SET* read, SI_FD_SET* write, SI_FD_SET* exceptions, i32 timeout, u32* ready,
                i32* error) {
  return select_sockets(read, write, exceptions, timeout, false, ready, error);
}

i32 SiPeek(SI_SOCK* rec, u32 what, i32 timeout) {
  const u16 events = ((what & SI_PEEK_READ) != 0 ? platform::SOCKET_READABLE : 0) |
                     ((what & SI_PEEK_WRITE) != 0 ? platform::SOCKET_WRITABLE : 0);
  u16 ready = 0;
  return wait_for(rec, SI_FN_PEEK, events, timeout, &ready);
}

i32 SiPeekPendConn(SI_SOCK* rec, i32 timeout) {
  bool is_connecting = false;
  bool is_broken = false;
  {
    const LockGuard guard(connect_lock);
    is_connecting = SiFdIsSet(rec, &connecting);
    is_broken = SiFdIsSet(rec, &broken);
  }
  if (is_broken) {
    TRACE(2, u"%s: connection of socket %d marked as broken\n", u"SiPeekPendConn", rec->socket);
    return connect_failure(rec);
  }
  if (!is_connecting) {
    TRACE(2, u"%s: socket %d not in connecting status\n", u"SiPeekPendConn", rec->socket);
    return SI_OK;
  }

  u16 ready = 0;
  const i32 rc = wait_for(rec, SI_FN_PEEK_PEND_CONN,
                          platform::SOCKET_WRITABLE | platform::SOCKET_FAILED, timeout, &ready);
  if (rc == SI_ETIMEOUT) {
    TRACE(3, u"%s: SiSelectInt timed out for socket %d (%d)\n", u"SiPeekPendConn", rec->socket,
          timeout);
  }
  if (rc != SI_OK) return rc;
  const bool failed = (ready & platform::SOCKET_FAILED) != 0;
  if (!failed) {
    network::forget_connect(rec);
    TRACE(2, u"%s: connection of socket %d established\n", u"SiPeekPendConn", rec->socket);
    return SI_OK;
  }
  {
    const LockGuard guard(connect_lock);
    mark_broken(*rec);
  }
  const i32 code = connect_failure(rec);
  TRACE(2, u"%s: connection of socket %d broke (%d)\n", u"SiPeekPendConn", rec->socket,
        rec->last_error);
  return code;
}

i32 SiPoll(SI_POLL_FD*, u32, i32, u32*, i32* error) {
  if (error != nullptr) *error = SI_LAST_NOT_IMPLEMENTED;
  return SI_ENOTIMPL;
}
