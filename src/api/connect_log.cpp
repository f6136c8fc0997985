#include "api/connect_log.h"

#include "core/shown_texts.h"
#include "core/trace_files.h"

namespace {

bool put(VEMIsHandle* log, TextView text) {
  return VEMIsWriteU(log, text.data(), static_cast<u32>(text.size() * sizeof(VEM_UC))) == VEMIS_OK;
}

}  // namespace

i32 zop_log_write(const VEM_UC* text, VEMIsHandle* log, const VEM_UC* suffix) {
  if (!text || !log) return 0;
  return put(log, text) && put(log, text_or_empty(suffix)) ? 0 : 1;
}

i32 zop_log_write_route(const VEM_UC* text, VEMIsHandle* log, const VEM_UC* suffix) {
  return text && log ? zop_log_write(zop_shown_route(text).data(), log, suffix) : 0;
}

void zop_log_dump(VEMIsHandle* log) {
  u32 bytes;
  for (i32 code = VEMIsSeekU(log, VEMIS_FROM_START, 0, &bytes); code == VEMIS_OK;) {
    VEM_UC piece[128] = {};
    code = VEMIsReadU(log, piece, sizeof piece - sizeof(VEM_UC), &bytes);
    zop_trace_printf_l3(u"%s", piece);
  }
}
