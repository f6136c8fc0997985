// xml_memory.h
// Where the XML objects take their memory. Each keeps its mode, and a tag names each place that
// allocates, for whoever stops there in a debugger.
#pragma once

#include <memory>
#include <new>

#include "platform/types.h"

// realloc and free. Every other mode is the tagged storage of connections.
constexpr u32 kXmlHeap = 1;

// Allocates (memory is null), resizes, or frees (size is 0). Null after a free and when memory is
// short; the old memory then stays as it is.
void* xzop_alloc(void* memory, u64 size, const char* tag, u32 mode);

// Each only prints that it does nothing, and answers 0.
i32 xml_buffer_system_alloc();
i32 xml_buffer_system_free();

namespace xml {

// A record with its mode and the defaults of all other fields, or null.
template <class Record>
Record* create(const char* tag, u32 mode) {
  void* const memory = xzop_alloc(nullptr, sizeof(Record), tag, mode);
  return memory != nullptr ? new (memory) Record{.mode = mode} : nullptr;
}

template <class Record>
void destroy(Record** record, const char* tag) {
  xzop_alloc(*record, 0, tag, (*record)->mode);
  *record = nullptr;
}

// Owns what a Create operation has made: Owner<XMLWrite, XMLWriteFree>.
template <class Record, void (*free)(Record**)>
struct Freeing {
  void operator()(Record* record) const { free(&record); }
};
template <class Record, void (*free)(Record**)>
using Owner = std::unique_ptr<Record, Freeing<Record, free>>;

// Fills an out value that the caller need not ask for.
template <class Target, class Value>
void tell(Target* out, Value value) {
  if (out != nullptr) *out = value;
}

}  // namespace xml
