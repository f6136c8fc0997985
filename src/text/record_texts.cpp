#include "text/record_texts.h"

u32 store_text(VEM_UC* field, std::size_t n, TextView text, VEM_UC fill) {
  const std::size_t length = std::min(text.size(), n);
  TextView::traits_type::move(field, text.data(), length);
  std::fill(field + length, field + n, fill);
  return static_cast<u32>(length);
}
