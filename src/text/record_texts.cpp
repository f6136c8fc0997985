#include "text/record_texts.h"

u32 store_text(VEM_UC* field, std::size_t n, TextView text, VEM_UC fill) {
  const std::size_t length = std::min(text.size(), n);
  TextView::traits_type::move(field, text.data(), length);
  std::fill(field + length, field + n, fill);
  return static_cast<u32>(length);
}

VEM_UC* widen_cut(std::span<VEM_UC> place, std::string_view text) {
  text = text.substr(0, place.size() - 1);
  const auto unit_of = [](char byte) { return static_cast<u8>(byte); };
  *std::transform(text.begin(), text.end(), place.data(), unit_of) = 0;
  return place.data();
}
