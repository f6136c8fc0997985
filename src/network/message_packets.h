// message_packets.h
// Packets: a small header over an area of bytes, counted by references. They carry the buffered
// handles' input and output, and callers' messages without a copy (NiBufSend, NiBufReceive).
//
// A packet is held through a variable. An operation that takes the packet over, or drops it, gets
// the variable's address and clears it; a packet that was not taken stays in its variable.
#pragma once

#include <utility>

#include "network/network_records.h"

// ---- Start and stop --------------------------------------------------------------------------
// The heap counter and its limit keep their values across a stop.
i32 NiBufInit();
i32 NiBufExit();  // when all handles are closed

// ---- Making packets --------------------------------------------------------------------------
// Each stores a packet with an area of length bytes, none of them data yet. The label names the use
// in the trace. More than NIBUF_MAXALLOC is NIETOO_BIG.
i32 NiBufIAlloc(NiBufPacket** packet, i32 length, const VEM_UC* label);
i32 NiBufAlloc(NiBufPacket** packet, i32 length, const VEM_UC* label);
// A packet of a pool: without references it goes to release(), which keeps it or frees it for good.
i32 NiBufAlloc2(NiBufPacket** packet, i32 length, const VEM_UC* label, NiBufRelease release);

// Another packet over the same data, read on its own. The data lives as long as one of them.
i32 NiBufDup(NiBufPacket** copy, NiBufPacket* packet);

// No program's call leads here yet.
// A packet around memory of the caller: size bytes, the first length of them data. Without
// references it goes to release(), which takes the memory back with NiBufUnwrap.
i32 NiBufWrap(NiBufPacket** packet, void* memory, i32 length, i32 size, NiBufRelease release,
              u64 user_data);
void* NiBufUnwrap(NiBufPacket** packet);  // null, and nothing done, for a packet of another kind
u64 NiBufGetUserData(const NiBufPacket* packet);

// ---- Releasing -------------------------------------------------------------------------------
void NiBufFree(NiBufPacket** packet);   // drops one reference; a variable without packet is fine
void NiBufFree2(NiBufPacket** packet);  // takes a packet out of its pool and frees it for good

// ---- Content ---------------------------------------------------------------------------------
// Moves data out and frees the packet when it is empty. NIETOO_SMALL: the rest waits in the packet.
i32 NiBufCpFrom(NiBufPacket** packet, void* buffer, i32 size, i32* copied);

// An empty packet from the allocation function of a buffered handle.
i32 NiBufCallAlloc(NiBufExt* ext, NiBufPacket** packet, i32 length, const VEM_UC* label);

// Makes length bytes the data of the packet in the variable, which is made or replaced as needed.
// Bytes that are in the packet already are not copied.
i32 NiBufSaveData(NiBufExt* ext, NiBufPacket** packet, const void* data, i32 length);

// ---- Heap use --------------------------------------------------------------------------------
namespace network {

struct PacketHeap {
  u32 used;   // bytes in the areas of all packets that were not given back yet
  u32 limit;  // above it the heap counts as exhausted; 0: none
};
PacketHeap packet_heap();
void set_packet_heap_limit(u32 limit);

// A variable that frees its packet at the end.
class HeldPacket {
 public:
  HeldPacket() = default;
  explicit HeldPacket(NiBufPacket* packet) : packet_(packet) {}
  HeldPacket(HeldPacket&& other) noexcept : packet_(other.release()) {}
  HeldPacket& operator=(HeldPacket&& other) noexcept {
    std::swap(packet_, other.packet_);
    other.reset();
    return *this;
  }
  ~HeldPacket() { reset(); }

  void reset() { NiBufFree(&packet_); }
  NiBufPacket* release() { return std::exchange(packet_, nullptr); }
  NiBufPacket** variable() { return &packet_; }
  NiBufPacket* get() const { return packet_; }
  NiBufPacket* operator->() const { return packet_; }
  explicit operator bool() const { return packet_ != nullptr; }

 private:
  NiBufPacket* packet_ = nullptr;
};

// Packets in the order they came.
class PacketQueue {
 public:
  PacketQueue() = default;
  PacketQueue(const PacketQueue&) = delete;
  PacketQueue& operator=(const PacketQueue&) = delete;
  ~PacketQueue() { clear(); }

  bool empty() const { return oldest_ == nullptr; }
  u32 size() const { return size_; }
  NiBufPacket* oldest() const { return oldest_; }

  void push(HeldPacket packet) {
    packet->next = nullptr;
    NiBufPacket*& place = empty() ? oldest_ : newest_->next;
    newest_ = place = packet.release();
    ++size_;
  }
  HeldPacket pop() {
    --size_;
    return HeldPacket(std::exchange(oldest_, oldest_->next));
  }
  void clear() {
    while (!empty()) pop();
  }

 private:
  NiBufPacket* oldest_ = nullptr;
  NiBufPacket* newest_ = nullptr;  // unless empty
  u32 size_ = 0;
};

}  // namespace network
