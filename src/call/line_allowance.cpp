#include "call/line_allowance.h"

#include "core/thread_block.h"

GetCode allow_lines(const ZopCntl& connection, ZopRecvDesc& descriptor, u64 lines, u32 width) {
  const double arrived = connection.statistics.read_bytes - descriptor.bytes_before;
  const u64 memory = descriptor.line_memory + lines * width;
  if (static_cast<double>(memory) <= kFreeLineMemory + kLineMemoryPerByte * arrived) {
    descriptor.line_memory = memory;
    return ZOPGET_OK;
  }
  zop_set_message(u"Table %.*s: %.0f bytes received ask for %.0f bytes of lines",
                  descriptor.name_length, descriptor.name, arrived, static_cast<double>(memory));
  return ZOPGET_NO_MEMORY;
}
