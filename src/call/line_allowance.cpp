#include "call/line_allowance.h"

#include "core/thread_block.h"

GetCode allow_lines(const ZopCntl& connection, ZopRecvDesc& descriptor, u64 lines, u32 width) {
  ReplayAccount* const unit = connection.driver.play.account;
  const double arrived =
      unit ? unit->arrived : connection.statistics.read_bytes - descriptor.bytes_before;
  const double allowed = unit ? kFreeUnitMemory + kUnitMemoryPerByte * arrived +
                                    2.0 * static_cast<double>(unit->replayed)
                              : kFreeLineMemory + kLineMemoryPerByte * arrived;
  u64& taken = unit ? unit->line_memory : descriptor.line_memory;
  const u64 memory = taken + lines * width;
  if (static_cast<double>(memory) <= allowed) {
    taken = memory;
    return ZOPGET_OK;
  }
  zop_set_message(u"Table %.*s: %.0f bytes received ask for %.0f bytes of lines",
                  descriptor.name_length, descriptor.name, arrived, static_cast<double>(memory));
  return ZOPGET_NO_MEMORY;
}
