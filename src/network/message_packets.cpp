#include "network/message_packets.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "network/buffered_handles.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";

std::atomic<u32> heap_used{0};
std::atomic<u32> heap_limit{0};

// Duplicates of a packet are freed by whichever thread holds them. Answers the references left.
i32 change_references(NiBufPacket* packet, i32 change) {
  return std::atomic_ref(packet->ref_count).fetch_add(static_cast<u16>(change)) + change;
}

void give_back(NiBufPacket* packet) {
  if (packet->kind == NI_PACKET_OWN) heap_used -= static_cast<u32>(packet->size);
  std::free(packet);
}

}  // namespace

namespace network {

PacketHeap packet_heap() { return {heap_used, heap_limit}; }
void set_packet_heap_limit(u32 limit) { heap_limit = limit; }

}  // namespace network

i32 NiBufInit() { return 0; }

i32 NiBufExit() {
  const platform::LockGuard guard(network::buffered_handles_lock);
  network::buffered_handles = nullptr;
  return 0;
}

i32 NiBufIAlloc(NiBufPacket** packet, i32 length, const VEM_UC* label) {
  if (length < 0 || length > NIBUF_MAXALLOC) {
    TRACE_ERROR(u"NiBufIAlloc called with len (%d) > NIBUF_MAXALLOC (%d)", length, NIBUF_MAXALLOC);
    return NI_FAILURE(NIETOO_BIG, u"");
  }
  void* const block = std::malloc(sizeof(NiBufPacket) + static_cast<u32>(length));
  if (block == nullptr) {
    TRACE_SYSTEM_ERROR(u"NiBufIAlloc: malloc");
    return NI_CALL_FAILURE(NIEINTERN, u"malloc", errno, u"");
  }
  TRACE(3, u"NiBufIAlloc: malloc %s, to %ld bytes\n", label, length);

  NiBufPacket* const made = new (block) NiBufPacket{};
  made->data = made->start = reinterpret_cast<u8*>(made + 1);
  made->size = length;
  made->ref_count = 1;
  heap_used += static_cast<u32>(length);
  *packet = made;
  return 0;
}

i32 NiBufAlloc(NiBufPacket** packet, i32 length, const VEM_UC* label) {
  return NiBufAlloc2(packet, length, label, nullptr);
}

i32 NiBufAlloc2(NiBufPacket** packet, i32 length, const VEM_UC* label, NiBufRelease release) {
  // The limit is enforced where output is queued: a message on its way must not fail for it.
  const network::PacketHeap heap = network::packet_heap();
  if (heap.limit != 0 && heap.used > heap.limit) {
    TRACE(2, u"NiBufAlloc: Heap-space %u exhausted by %u bytes\n", heap.limit,
          heap.used - heap.limit);
  }
  const i32 rc = NiBufIAlloc(packet, length, label);
  if (rc == 0) (*packet)->release = release;
  return rc;
}

i32 NiBufDup(NiBufPacket** copy, NiBufPacket* packet) {
  while (packet->kind == NI_PACKET_DUPLICATE) packet = packet->base;
  if (packet->kind != NI_PACKET_OWN && packet->kind != NI_PACKET_WRAPPED) {
    TRACE_ERROR(u"NiBufDup: invalid type %d", packet->kind);
    return NI_FAILURE(NIEINTERN, u"NiBufDup: invalid type");
  }
  if (const i32 rc = NiBufIAlloc(copy, 0, u"NiBufadm"); rc != 0) return rc;

  const i32 references = change_references(packet, +1);
  TRACE(2, u"NiBufDup: ref %d for buf %p\n", references, packet);
  NiBufPacket* const made = *copy;
  made->data = packet->data;
  made->len = packet->len;
  made->start = packet->start;
  made->size = packet->size;
  made->user_data = packet->user_data;
  made->kind = NI_PACKET_DUPLICATE;
  made->base = packet;
  return 0;
}

i32 NiBufWrap(NiBufPacket** packet, void* memory, i32 length, i32 size, NiBufRelease release,
              u64 user_data) {
  if (length > size) {
    TRACE_ERROR(u"NiBufWrap: packet(%d) bigger than buffer(%d)", length, size);
    return NI_FAILURE(NIETOO_BIG, u"NiBufWrap: packet bigger than buffer");
  }
  if (const i32 rc = NiBufIAlloc(packet, 0, u"NiBufadm"); rc != 0) return rc;

  NiBufPacket* const made = *packet;
  made->data = made->start = static_cast<u8*>(memory);
  made->len = length;
  made->size = size;
  made->kind = NI_PACKET_WRAPPED;
  made->release = release;
  made->user_data = user_data;
  return 0;
}

void* NiBufUnwrap(NiBufPacket** packet) {
  if (*packet == nullptr || (*packet)->kind != NI_PACKET_WRAPPED) return nullptr;
  void* const memory = (*packet)->start;
  give_back(std::exchange(*packet, nullptr));
  return memory;
}

u64 NiBufGetUserData(const NiBufPacket* packet) { return packet->user_data; }

void NiBufFree(NiBufPacket** variable) {
  NiBufPacket* packet = std::exchange(*variable, nullptr);
  if (packet == nullptr) return;
  if (packet->kind == NI_PACKET_DUPLICATE) {
    NiBufFree(&packet->base);
    give_back(packet);
    return;
  }
  const i32 references = change_references(packet, -1);
  if (references > 0) {
    TRACE(2, u"NiBufFree: ref %d for buf %p\n", references, packet);
    return;
  }
  if (packet->release == nullptr) {
    give_back(packet);
    return;
  }
  packet->ref_count = 1;
  if (packet->kind == NI_PACKET_OWN) {
    packet->data = packet->start;
    packet->len = 0;
  }
  packet->release(&packet);
}

void NiBufFree2(NiBufPacket** packet) {
  if (*packet != nullptr && (*packet)->kind == NI_PACKET_OWN) (*packet)->release = nullptr;
  NiBufFree(packet);
}

i32 NiBufCpFrom(NiBufPacket** variable, void* buffer, i32 size, i32* copied) {
  NiBufPacket* const packet = *variable;
  if (packet == nullptr) {
    return NI_TRACED_FAILURE(NIEINTERN, u"NiBufCpFrom called with buffer == NULL");
  }
  const i32 length = std::max(0, std::min(packet->len, size));
  if (copied != nullptr) *copied = length;
  if (length > 0 && packet->data != buffer) {
    std::memmove(buffer, packet->data, static_cast<u32>(length));
  }
  packet->data += length;
  packet->len -= length;
  if (packet->len > 0) {
    TRACE(3, u"NIBUF len=%d\n", packet->len);
    return NI_FAILURE(NIETOO_SMALL, u"");
  }
  NiBufFree(variable);
  return 0;
}

i32 NiBufCallAlloc(NiBufExt* ext, NiBufPacket** packet, i32 length, const VEM_UC* label) {
  if (const i32 rc = ext->allocfunc(packet, length, label); rc != 0) return rc;
  if ((*packet)->size < length) {
    TRACE_ERROR(u"NiBufCallAlloc: allocfunc returned small buffer (%d-%d)\n", (*packet)->size,
                length);
    NiBufFree(packet);
    return NI_FAILURE(NIETOO_BIG, u"");
  }
  (*packet)->data = (*packet)->start;
  (*packet)->len = 0;
  return 0;
}

i32 NiBufSaveData(NiBufExt* ext, NiBufPacket** variable, const void* data, i32 length) {
  const u8* const bytes = static_cast<const u8*>(data);
  NiBufPacket* packet = *variable;
  if (packet != nullptr && bytes >= packet->start &&
      bytes + length <= packet->start + packet->size) {
    packet->data = packet->start + (bytes - packet->start);
    packet->len = length;
    TRACE(3, u"Adjusting data in NIBUF len=%d\n", length);
    return 0;
  }
  if (packet != nullptr && packet->size < length) NiBufFree(variable);
  if (*variable == nullptr) {
    if (const i32 rc = NiBufCallAlloc(ext, variable, length, u"NIBUF"); rc != 0) return rc;
  }
  packet = *variable;
  packet->data = packet->start;
  packet->len = length;
  if (length > 0) std::memcpy(packet->start, data, static_cast<u32>(length));
  TRACE(3, u"save data in NIBUF len=%d\n", length);
  return 0;
}
