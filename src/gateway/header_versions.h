// header_versions.h
// The versions of the header in appc_header.h. They share their leading bytes and differ in length.
#pragma once

#include "platform/types.h"

// 0 for a version that is not known.
constexpr i32 GwAppcHdrLen(u8 version) {
  constexpr i32 kLengths[] = {0, 76, 100, 100, 140, 80, 80};
  return version <= 6 ? kLengths[version] : 0;
}
inline i32 GwAppcHdrLenOf(const u8* header) { return GwAppcHdrLen(header[0]); }

// Turns a header into another version without moving the data behind it: answers where the message
// begins now and corrects its length. A header may grow by 64 bytes into the room in front of it.
// Nothing changes when one of the two versions is not known.
u8* GwOutCheck(u8* header, u8 version, i32* total_length);

// What a gateway's own processes put in front of a request. The library can only show one.
struct GwReqHeader {
  i32 cmd;
  i32 appc_ca_blk;
  i32 len;
  i32 tid;
  i16 uid;
  u8 mode;
  u16 rq_id;
  u8 wait_f_answ;
};
i32 GwTraceReqHdr(const VEM_UC* prefix, const GwReqHeader* header);  // at level 2; answers 0
