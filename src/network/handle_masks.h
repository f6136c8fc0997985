// handle_masks.h
// Walking and marking the handles of an NI_MASK_T.
#pragma once

#include <bit>

#include "network/network_records.h"

namespace network {

// Calls visit for the handles of a mask in ascending order, until it answers false.
template <typename Visit>
void for_each_handle(const NI_MASK_T& mask, Visit visit) {
  const u32 handles = static_cast<u32>(ni_max_hdls.load());
  for (u32 word = 0; word * 32 < handles; word++) {
    for (u32 bits = mask.words[word]; bits != 0; bits &= bits - 1) {
      const u32 hdl = word * 32 + static_cast<u32>(std::countr_zero(bits));
      if (hdl >= handles || !visit(static_cast<NiHandle>(hdl))) return;
    }
  }
}

inline bool has_handle(const NI_MASK_T& mask, NiHandle hdl) {
  return (mask.words[hdl / 32] >> hdl % 32 & 1) != 0;
}

// For a handle that is not in it yet.
inline void add_handle(NI_MASK_T* mask, NiHandle hdl) {
  mask->words[hdl / 32] |= 1u << hdl % 32;
  mask->hdl_count++;
}

}  // namespace network
