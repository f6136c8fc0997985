#include "gateway/header_versions.h"

#include <algorithm>
#include <cstring>

#include "gateway/appc_header.h"
#include "trace/trace.h"

u8* GwOutCheck(u8* header, u8 version, i32* total_length) {
  const i32 old_length = GwAppcHdrLenOf(header);
  const i32 new_length = GwAppcHdrLen(version);
  if (header[appc::kVersion] == version || old_length == 0 || new_length == 0) return header;
  TRACE(2, u"%s: corrected input/output\n", u"GwOutCheck");

  header[appc::kVersion] = version;
  u8* const data = header + old_length;
  u8* const moved = data - new_length;
  const i32 kept = std::min(old_length, new_length);
  std::memmove(moved, header, static_cast<std::size_t>(kept));
  std::fill(moved + kept, data, 0);
  *total_length += new_length - old_length;
  return moved;
}

i32 GwTraceReqHdr(const VEM_UC* prefix, const GwReqHeader* header) {
  TRACE(2, u"%s tid         %-12d  uid  %-10d   mode  %d\n", prefix, header->tid, header->uid,
        header->mode);
  TRACE(2, u"%s appc_ca_blk %-12d  len  %-10d   rq_id %d\n", prefix, header->appc_ca_blk,
        header->len, header->rq_id);
  TRACE(2, u"%s wait_f_answ %-12d  cmd  %-10d\n\n", prefix, header->wait_f_answ, header->cmd);
  return 0;
}
