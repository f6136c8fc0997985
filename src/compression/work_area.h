// work_area.h
// All that one stream remembers between its calls. Plain data, which a first call sets up.
#pragma once

#include <new>

#include "compression/compression_debug.h"
#include "compression/lzc_codec.h"
#include "compression/lzh_decoder.h"
#include "compression/lzh_encoder.h"

struct CsWorkArea {
  enum Job { kIdle, kLzcCompress, kLzhCompress, kLzcDecompress, kLzhDecompress };
  Job job;  // which of the states is in use
  union {
    compression::LzcEncoder lzc_encoder;
    compression::LzhEncoder lzh_encoder;
    compression::LzcDecoder lzc_decoder;
    compression::LzhDecoder lzh_decoder;
  };

  // With debug flags only.
  CsCrc original_crc;
  CsCrc compressed_crc;
  i32 test_handle;  // which decompresses this stream at once; 0: none
};

namespace compression {

// Makes one state of the union the living one, without touching its memory.
template <class State>
State& begin_state(State& state) {
  return *new (&state) State;
}

}  // namespace compression
