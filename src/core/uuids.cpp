#include "core/uuids.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "platform/clocks.h"
#include "platform/process.h"
#include "platform/randomness.h"
#include "text/formatted_text.h"
#include "text/text_case.h"

namespace {

struct UuidFields {
  u32 first;
  u16 second;
  u16 third;
  u8 rest[8];
};
constexpr std::size_t kNodeAt = 10;
constexpr std::size_t kNodeSize = 6;

bool sequential_is_chosen() {
  enum Choice { kOpen, kRandom, kSequential };
  static std::atomic<Choice> choice;
  if (choice == kOpen) {
    const char* setting = platform::environment("VEM_SEQ_GUID");
    choice = setting && strcasecmpA(setting, "YES") == 0 ? kSequential : kRandom;
  }
  return choice == kSequential;
}

// With the highest bytes of the time in front, later ones sort behind earlier ones.
Uuid in_sorting_order(Uuid uuid) {
  std::reverse(uuid.begin(), uuid.begin() + 7);
  uuid[7] |= 0xF0;
  return uuid;
}

}  // namespace

i32 zop_uuid_create_sequential(Uuid* uuid) {
  *uuid = sequential_is_chosen() ? in_sorting_order(platform::sequential_uuid())
                                 : platform::random_uuid();
  u8* node = uuid->data() + kNodeAt;
  if (std::count(node, node + kNodeSize, 0) == kNodeSize) zop_uuid_random_node(node);
  return 0;
}

void zop_uuid_random_node(u8* node) {
  const u32 thread = static_cast<u32>(ThrGetCurrentId());
  const u32 now = static_cast<u32>(platform::wall_clock_seconds());
  const u32 low = platform::random_number() & 0xFFFF;
  const u32 high = (((thread ^ thread >> 16) & 0xFFFF) ^ now) << 7 ^ platform::random_number();
  const u64 value = u64{high} << 16 | low;
  for (std::size_t at = 0; at < kNodeSize; ++at) node[at] = static_cast<u8>(value >> 8 * at);
}

VEM_UC* zop_uuid_format(const Uuid& uuid, UuidText& text) {
  const auto [first, second, third, b] = std::bit_cast<UuidFields>(uuid);
  sprintfU16(text, u"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", first, second, third,
             b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7]);
  return text;
}

bool zop_uuid_from_string(const VEM_UC* text, Uuid* uuid) {
  UuidFields fields;
  u32 b[8];
  if (sscanfU16(text, u"{%8X-%4hX-%4hX-%2X%2X-%2X%2X%2X%2X%2X%2X}", &fields.first, &fields.second,
                &fields.third, &b[0], &b[1], &b[2], &b[3], &b[4], &b[5], &b[6], &b[7]) != 11) {
    return false;
  }
  std::ranges::copy(b, fields.rest);
  *uuid = std::bit_cast<Uuid>(fields);
  return true;
}
