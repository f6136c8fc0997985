// Converts bytes between UTF-8 and UTF-16, once as a whole and once a few elements at a time. Long
// text takes another road through the converters than short text; both must come to the same.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "text/utf_converters.h"

namespace {

template <typename To>
struct Outcome {
  i32 result;
  std::ptrdiff_t taken;
  std::vector<To> text;
  u32 replaced;
  bool operator==(const Outcome&) const = default;
};

// Converts with so much room at a time.
template <typename To, typename From, typename Convert>
Outcome<To> convert_in_steps(const std::vector<From>& source, std::size_t room, Convert convert) {
  constexpr To kUntouched = 0x5A;
  Outcome<To> outcome{};
  std::vector<To> target(room + 16);
  const From* in = source.data();
  do {
    std::fill(target.begin(), target.end(), kUntouched);
    To* out = target.data();
    outcome.result =
        convert(&in, source.data() + source.size(), &out, out + room, &outcome.replaced);
    const auto end = target.begin() + (out - target.data());
    if (std::any_of(end, target.end(), [](To unit) { return unit != kUntouched; })) std::abort();
    outcome.text.insert(outcome.text.end(), target.begin(), end);
    outcome.taken = in - source.data();
  } while (outcome.result == CONV_TARGET_FULL);
  return outcome;
}

template <typename To, typename From, typename Convert>
void check(const std::vector<From>& source, std::size_t largest_form, Convert convert) {
  const std::size_t ample = largest_form * source.size() + 1;
  if (convert_in_steps<To>(source, ample, convert) !=
      convert_in_steps<To>(source, largest_form, convert)) {
    std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  const std::vector<u8> bytes(data, data + size);
  std::vector<VEM_UC> units(size / 2);
  if (!units.empty()) std::memcpy(units.data(), data, units.size() * sizeof(VEM_UC));

  static constexpr VEM_UC kReplacement = 0xFFFD;
  for (const VEM_UC* replacement : {&kReplacement, static_cast<const VEM_UC*>(nullptr)}) {
    check<VEM_UC>(bytes, 2,
                  [=](auto source, auto source_end, auto target, auto target_end, u32* n) {
                    return rscpUtf8ToUtf16(source, source_end, target, target_end, replacement, n);
                  });
  }
  for (const auto convert : {rscpUtf16ToUtf8, rscpUtf16ToUtf8Prn, rscpUtf16ToUtf8Lax}) {
    check<u8>(units, 4, [=](auto source, auto source_end, auto target, auto target_end, u32*) {
      return convert(source, source_end, target, target_end);
    });
  }
  return 0;
}
