#include "xml/xml_memory.h"

#include <cstdlib>

#include "core/connection_memory.h"
#include "text/formatted_text.h"
#include "xml/xml_reports.h"

void* xzop_alloc(void* memory, u64 size, const char* /*tag*/, u32 mode) {
  if (mode != kXmlHeap) return zop_resize_ext(memory, size);
  if (size == 0) {
    if (xzop_is_traced(3)) xzop_trace_line(u"free %p\n", memory);
    std::free(memory);
    return nullptr;
  }
  void* const resized = std::realloc(memory, size);
  if (xzop_is_traced(3)) xzop_trace_line(u"allocated %p %I64u (system alloc)\n", resized, size);
  return resized;
}

i32 xml_buffer_system_alloc() {
  printfU16(u"xml_buffer_system_alloc: not implemented\n");
  return 0;
}

i32 xml_buffer_system_free() { return xml_buffer_system_alloc(); }
