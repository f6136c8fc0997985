#include <sys/random.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>
#include <cstring>

#include "platform/clocks.h"
#include "platform/posix_services.h"
#include "platform/randomness.h"
#include "platform/threads.h"

namespace platform {
namespace {

// Spreads every bit of a value over all bits of the answer.
u64 mixed(u64 value) {
  value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9;
  value = (value ^ value >> 27) * 0x94D049BB133111EB;
  return value ^ value >> 31;
}

void fill_from_clock(std::span<u8> bytes) {
  static std::atomic<u64> drawn;
  const u64 seed = mixed(static_cast<u64>(wall_clock_ns())) ^ mixed(thread_number());
  for (u8& byte : bytes) byte = static_cast<u8>(mixed(seed + ++drawn));
}

SystemUuid with_version(SystemUuid uuid, u8 version) {
  uuid[7] = static_cast<u8>((uuid[7] & 0x0F) | version << 4);
  uuid[8] = (uuid[8] & 0x3F) | 0x80;  // the standard variant
  return uuid;
}

// In steps of 100 ns since 15 October 1582, and never the same twice.
u64 next_uuid_time() {
  constexpr u64 kStepsUntil1970 = 0x01B21DD213814000;
  static std::atomic<u64> last;
  const u64 now = kStepsUntil1970 + static_cast<u64>(wall_clock_ns() / 100);
  u64 before = last;
  while (!last.compare_exchange_weak(before, std::max(now, before + 1))) {
  }
  return std::max(now, before + 1);
}

}  // namespace

void posix_random_bytes(std::span<u8> bytes) {
  while (!bytes.empty()) {
    const ssize_t got = getrandom(bytes.data(), bytes.size(), GRND_NONBLOCK);
    if (got < 0 && errno != EINTR) return fill_from_clock(bytes);
    if (got > 0) bytes = bytes.subspan(static_cast<std::size_t>(got));
  }
}

u32 random_number() {
  std::array<u8, sizeof(u32)> bytes;
  random_bytes(bytes);
  return std::bit_cast<u32>(bytes);
}

SystemUuid random_uuid() {
  SystemUuid uuid;
  random_bytes(uuid);
  return with_version(uuid, 4);
}

SystemUuid sequential_uuid() {
  SystemUuid uuid;
  random_bytes(uuid);
  const u64 time = next_uuid_time();
  std::memcpy(uuid.data(), &time, sizeof time);
  uuid[10] |= 0x01;  // tells a random node from the address of a network card
  return with_version(uuid, 1);
}

}  // namespace platform
