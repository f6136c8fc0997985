#include "text/checked_copy.h"

#include <algorithm>

#include "text/utf8_units.h"

namespace {

constexpr VEM_UC kInPlaceOfSurrogate = u'#';

}  // namespace

i32 rscpu66r_u16_check_copy(const VEM_UC** source, const VEM_UC* source_end, VEM_UC** target,
                            VEM_UC* target_end) {
  const VEM_UC*& in = *source;
  VEM_UC*& out = *target;
  i32 result = CONV_OK;
  while (in < source_end) {
    const bool high = is_high_surrogate(*in);
    const bool last = source_end - in == 1;
    const bool pair = high && !last && is_low_surrogate(in[1]);
    const int length = pair ? 2 : 1;
    if (target_end - out < length) return CONV_TARGET_FULL;
    if (!pair && (high || is_low_surrogate(*in))) {
      result = high && last ? CONV_SOURCE_INCOMPLETE : CONV_NOT_CONVERTIBLE;
      *out++ = kInPlaceOfSurrogate;
      in++;
    } else {
      out = std::copy_n(in, length, out);
      in += length;
    }
  }
  return result;
}
