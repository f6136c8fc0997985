#include "blocks/free_list.h"

u32* FlInit(u32* slots, void* base, u32 element_size, u32 n, void (*prepare)(void* element)) {
  const auto slots_offset = static_cast<u64>(reinterpret_cast<u8*>(slots) - static_cast<u8*>(base));
  u64 element = align8(slots_offset + 4 * u64{n} + 4);
  *slots++ = 0;
  for (u32 i = 0; i < n; ++i, element += element_size) {
    *slots++ = static_cast<u32>(element);
    if (prepare != nullptr) prepare(at_offset<void*>(base, element));
  }
  return slots;
}
