#include "codepages/converting/held_tables.h"

#include <bit>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/converting/conversion_methods.h"
#include "codepages/converting/converter_activation.h"

namespace {

bool is_stale(const rscpCObj_t& obj) REQUIRES(converter_cache_lock) {
  const CacheImage* const image = rscpgcb_get_ccc_buffer();
  return image == nullptr || !image->serves(obj.timestamp);
}

// A text that is continued in a shifted state must go on in it, though a new image may number the
// page's shift pairs differently. Their order stays.
void carry_shift_state(const rscp2022State_t& before, rscp2022State_t& now) {
  if (before.in_last_2022_used == 0) return;
  const u32 earlier_pairs = before.in_all_2022_used & ((1u << (before.in_last_2022_used - 1)) - 1);
  u32 pairs = now.in_all_2022_used;
  for (int i = std::popcount(earlier_pairs); i > 0; i--) pairs &= pairs - 1;
  if (pairs != 0) now.in_last_2022_used = std::countr_zero(pairs) + 1;
}

u32 look_up_side_alone(rscpCObj_t& obj, bool input) REQUIRES(converter_cache_lock) {
  const u32 method = obj.method;
  const u32 timestamp = obj.timestamp;
  const u32 result = lookup_convert_tables(&obj, 0, input, !input, kTolerateAll);
  obj.method = method;
  // If the side cost a new image, the filter is not in it.
  if (method == VEMCCM_1B_to_1B && obj.timestamp != timestamp) obj.timestamp = 0;
  return result;
}

}  // namespace

u32 HeldTables::look_up_again(rscpCObj_t& obj, Need need) {
  guard_.reset();
  CacheLock lock;
  rscpCObj_t fresh = obj;
  if (is_stale(fresh) && method_reads_cache(fresh.method)) {
    if (const u32 result = lookup_convert_tables(&fresh, 0, 1, 1, kTolerateAll)) return result;
  }
  if (need != kOfMethod && (is_stale(fresh) || !has_side(fresh, need))) {
    if (const u32 result = look_up_side_alone(fresh, need == kInput)) return result;
  }
  carry_shift_state(obj.iso2022, fresh.iso2022);
  obj = fresh;
  guard_.emplace();  // still under the lock: nobody can have replaced the image meanwhile
  return 0;
}
