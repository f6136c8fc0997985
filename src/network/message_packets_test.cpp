#include "network/message_packets.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "network/buffered_handles.h"

namespace message_packets_test {

using network::HeldPacket;

u32 heap() { return network::packet_heap().used; }

void fill(NiBufPacket* packet, const char* text) {
  packet->len = static_cast<i32>(std::strlen(text));
  std::memcpy(packet->data, text, static_cast<u32>(packet->len));
}

std::string text(const HeldPacket& packet) {
  return {reinterpret_cast<const char*>(packet->data), static_cast<u32>(packet->len)};
}

TEST(MessagePackets, HaveALimit) {
  HeldPacket packet;
  EXPECT_EQ(NiBufIAlloc(packet.variable(), NIBUF_MAXALLOC + 1, u"test"), NIETOO_BIG);
  EXPECT_EQ(NiBufIAlloc(packet.variable(), -1, u"test"), NIETOO_BIG);
  EXPECT_FALSE(packet);
  EXPECT_EQ(NiBufIAlloc(packet.variable(), NIBUF_MAXALLOC, u"test"), 0);
  EXPECT_EQ(heap(), static_cast<u32>(NIBUF_MAXALLOC));
  packet.reset();
  EXPECT_EQ(heap(), 0u);
}

TEST(MessagePackets, ShareDataUntilTheLastOneIsFreed) {
  HeldPacket first, second, third;
  ASSERT_EQ(NiBufAlloc(first.variable(), 100, u"test"), 0);
  fill(first.get(), "abc");
  ASSERT_EQ(NiBufDup(second.variable(), first.get()), 0);
  ASSERT_EQ(NiBufDup(third.variable(), second.get()), 0);
  EXPECT_EQ(third->base, first.get());

  char byte;
  EXPECT_EQ(NiBufCpFrom(second.variable(), &byte, 1, nullptr), NIETOO_SMALL);
  EXPECT_EQ(text(second), "bc");
  first.reset();
  second.reset();
  EXPECT_EQ(text(third), "abc");
  EXPECT_EQ(heap(), 100u);
  third.reset();
  EXPECT_EQ(heap(), 0u);
}

TEST(MessagePackets, GoBackToTheirPoolEmptied) {
  static NiBufPacket* pool;
  HeldPacket packet, copy;
  ASSERT_EQ(NiBufAlloc2(packet.variable(), 10, u"test",
                        [](NiBufPacket** freed) { pool = std::exchange(*freed, nullptr); }),
            0);
  NiBufPacket* const made = packet.get();
  fill(made, "abc");
  ++made->data;
  ASSERT_EQ(NiBufDup(copy.variable(), made), 0);
  packet.reset();
  EXPECT_EQ(pool, nullptr);
  copy.reset();
  ASSERT_EQ(pool, made);
  EXPECT_EQ(made->data, made->start);
  EXPECT_EQ(made->len, 0);
  EXPECT_EQ(heap(), 10u);
  NiBufFree2(&pool);
  EXPECT_EQ(pool, nullptr);
  EXPECT_EQ(heap(), 0u);
}

TEST(MessagePackets, WrapMemoryOfTheCaller) {
  static void* returned;
  char memory[] = "abcdef";
  HeldPacket packet;
  const auto release = [](NiBufPacket** freed) { returned = NiBufUnwrap(freed); };
  EXPECT_EQ(NiBufWrap(packet.variable(), memory, 7, 6, release, 5), NIETOO_BIG);
  ASSERT_EQ(NiBufWrap(packet.variable(), memory, 3, 6, release, 5), 0);
  EXPECT_EQ(text(packet), "abc");
  EXPECT_EQ(NiBufGetUserData(packet.get()), 5u);
  packet.reset();
  EXPECT_EQ(returned, memory);

  ASSERT_EQ(NiBufAlloc(packet.variable(), 6, u"test"), 0);
  EXPECT_EQ(NiBufUnwrap(packet.variable()), nullptr);
  EXPECT_TRUE(packet);
}

TEST(MessagePackets, AreReadInPieces) {
  HeldPacket packet;
  ASSERT_EQ(NiBufAlloc(packet.variable(), 10, u"test"), 0);
  fill(packet.get(), "0123456789");
  const struct {
    i32 rc;
    std::string text;
  } pieces[] = {{NIETOO_SMALL, "0123"}, {NIETOO_SMALL, "4567"}, {0, "89"}};
  for (const auto& piece : pieces) {
    char buffer[4];
    i32 copied = 0;
    EXPECT_EQ(NiBufCpFrom(packet.variable(), buffer, sizeof buffer, &copied), piece.rc);
    EXPECT_EQ(std::string(buffer, static_cast<u32>(copied)), piece.text);
  }
  EXPECT_FALSE(packet);
  EXPECT_EQ(NiBufCpFrom(packet.variable(), nullptr, 0, nullptr), NIEINTERN);
}

TEST(MessagePackets, KeepBytesThatTheyHoldAlready) {
  NiBufExt ext;
  HeldPacket packet;
  ASSERT_EQ(NiBufSaveData(&ext, packet.variable(), "0123456789", 10), 0);
  const NiBufPacket* const made = packet.get();
  ASSERT_EQ(NiBufSaveData(&ext, packet.variable(), made->data + 4, 6), 0);
  EXPECT_EQ(packet.get(), made);
  EXPECT_EQ(made->data, made->start + 4);
  EXPECT_EQ(text(packet), "456789");
  ASSERT_EQ(NiBufSaveData(&ext, packet.variable(), "longer than ten", 15), 0);
  EXPECT_EQ(text(packet), "longer than ten");
}

TEST(MessagePackets, MustBeAsLongAsAsked) {
  NiBufExt ext;
  ext.allocfunc = [](NiBufPacket** packet, i32 length, const VEM_UC* label) {
    return NiBufAlloc(packet, length - 1, label);
  };
  HeldPacket packet;
  EXPECT_EQ(NiBufCallAlloc(&ext, packet.variable(), 10, u"test"), NIETOO_BIG);
  EXPECT_FALSE(packet);
}

}  // namespace message_packets_test
