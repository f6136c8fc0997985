// The memory of values of any length (zop/parameters.h). It comes from the C heap.

#include <cstdlib>

#include "zop/parameters.h"

char* ZopAllocStringU(uint32_t length_bytes) {
  return static_cast<char*>(std::calloc(std::size_t{length_bytes} + 1, 1));
}

void ZopFreeStringU(char* string) { std::free(string); }

ZOP_RC ZopResizeXStringU(ZOP_XSTRING* value, int32_t size_bytes) {
  if (value == nullptr) return ZOP_INVALID_PARAMETER;
  if (void* const resized = size_bytes > 0 ? std::realloc(value->data, size_bytes) : nullptr) {
    *value = {static_cast<uint32_t>(size_bytes), static_cast<uint8_t*>(resized)};
    return ZOP_OK;
  }
  std::free(value->data);
  *value = {};
  return size_bytes > 0 ? ZOP_MEMORY_INSUFFICIENT : ZOP_OK;
}
