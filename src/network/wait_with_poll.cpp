#include "network/wait_with_poll.h"

#include <algorithm>
#include <functional>
#include "network/buffered_select.h"
#include "network/handle_masks.h"
#include "network/network_handles.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";

u32 make_entries(const NI_MASK_T& read, const NI_MASK_T& write, SI_POLL_FD* entries, i32* index) {
  NI_MASK_T either;
  std::ranges::transform(read.words, write.words, either.words, std::bit_or());
  u32 count = 0;
  const platform::LockGuard guard(network::handles_lock);
  network::for_each_handle(either, [&](NiHandle hdl) {
    const NiHdlRec& rec = nitab[hdl];
    if (rec.sock.socket == -1) return true;
    const u16 reading = network::has_handle(read, hdl) ? SI_POLLIN : 0;
    const u16 writing = network::has_handle(write, hdl) ? SI_POLLOUT : 0;
    entries[count] = {rec.sock.socket, static_cast<u16>(reading | writing), 0};
    index[hdl] = static_cast<i32>(++count);
    if (reading != 0 && rec.local_sock.socket != -1) {
      entries[count++] = {rec.local_sock.socket, reading, 0};
    }
    return true;
  });
  return count;
}

void read_entries(NI_MASK_T* read, NI_MASK_T* write, const SI_POLL_FD* entries, const i32* index,
                  u32 count) {
  *read = *write = {};
  const platform::LockGuard guard(network::handles_lock);
  for (NiHandle hdl = 0; hdl < ni_max_hdls; hdl++) {
    if (index[hdl] == 0) continue;
    const SI_POLL_FD* const entry = &entries[index[hdl] - 1];
    const NiHdlRec& rec = nitab[hdl];
    if (entry->socket != rec.sock.socket) {
      TRACE(1, u"%s: idx %d, socket %d, EVT %d, REVT %d\n", u"NiTransToPoll", index[hdl],
            entry->socket, entry->events, entry->revents);
      continue;
    }
    const bool has_second = rec.local_sock.socket != -1 && entry + 1 < entries + count &&
                            entry[1].socket == rec.local_sock.socket;
    const bool first_ready = (entry->revents & (SI_POLLIN | SI_POLLERR | SI_POLLHUP)) != 0;
    const bool second_ready = has_second && (entry[1].revents & SI_POLLIN) != 0;
    if (first_ready && second_ready) {
      TRACE(2, u"socket %d (2) already set read\n", entry[1].socket);
    }
    if (first_ready || second_ready) network::add_handle(read, hdl);
    if ((entry->revents & SI_POLLOUT) != 0) network::add_handle(write, hdl);
  }
}

}  // namespace

// ---- What never succeeds here: there is no SiPoll --------------------------------------------
i32 NiIPoll(SI_POLL_FD*, u32, u32*, i32) {
  return NI_CALL_FAILURE(NIEINTERN, SiFuncName(SI_FN_POLL), SI_LAST_NOT_IMPLEMENTED,
                         u"%s: SiPoll failed", u"NiIPoll");
}

i32 NiUXSelectImpl(NI_MASK_T* read, NI_MASK_T* write, i32 timeout) {
  if (read == nullptr && write == nullptr) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiUXSelectImpl: invalid mask");
  }
  TRACE(3, u"NiUXSelectImpl: use read/write mask (%s/%s)\n", read != nullptr ? u"translate" : u"-",
        write != nullptr ? u"translate" : u"-");
  return NiBufPoll(nullptr, nullptr, 0, nullptr, timeout);
}

// ---- Poll entries, for a caller with a wait of its own ---------------------------------------
i32 NiTransToPoll(NI_MASK_T* read, NI_MASK_T* write, SI_POLL_FD* entries, i32* index, u32* count,
                  i32 mode) {
  NI_MASK_T no_read = {};
  NI_MASK_T no_write = {};
  if (read == nullptr) read = &no_read;
  if (write == nullptr) write = &no_write;
  if (mode == NI_TO_OS) {
    *count = make_entries(*read, *write, entries, index);
  } else if (mode == OS_TO_NI) {
    read_entries(read, write, entries, index, *count);
  } else {
    TRACE(2, u"%s (%d): invalid mode\n", u"NiTransToPoll", mode);
    return NIEINVAL;
  }
  if (trace::is_on(3)) {
    NiTrcMask(read, mode == NI_TO_OS ? u"NI_TO_OS READ" : u"OS_TO_NI READ");
    NiTrcMask(write, mode == NI_TO_OS ? u"NI_TO_OS WRITE" : u"OS_TO_NI WRITE");
    NiTracePollSet(entries, index, *count);
  }
  return 0;
}

void NiDumpPollSet(const SI_POLL_FD* entries, u32 count) {
  TRACE(2, u"pfd at %p: \n", entries);
  for (u32 i = 0; i < count; i++) {
    const auto shown = [&](SiPollEvent event, const VEM_UC* name) {
      return (entries[i].revents & event) != 0 ? name : u"";
    };
    TRACE(2, u"index %d: socket %d, events = %d revents = %d (%s%s%s%s... \n", i, entries[i].socket,
          entries[i].events, entries[i].revents, shown(SI_POLLIN, u"POLLIN "),
          shown(SI_POLLOUT, u"POLLOUT "), shown(SI_POLLHUP, u"POLLHUP "),
          shown(SI_POLLERR, u"POLLERR "));
  }
}

void NiTracePollSet(const SI_POLL_FD* entries, const i32* index, u32 count) {
  for (NiHandle hdl = 0; hdl < ni_max_hdls; hdl++) {
    if (index[hdl] == 0) continue;
    const SI_POLL_FD* const entry = &entries[index[hdl] - 1];
    TRACE(2, u"NI POLL SET: hdl %d index %d socket %d, events = %d revents = %d\n", hdl, index[hdl],
          entry->socket, entry->events, entry->revents);
    const i32 second = nitab[hdl].local_sock.socket;
    if (second == -1 || entry + 1 == entries + count || entry[1].socket != second) continue;
    TRACE(2, u"                   index %d socket %d, events = %d revents = %d\n", index[hdl] + 1,
          second, entry[1].events, entry[1].revents);
  }
}
