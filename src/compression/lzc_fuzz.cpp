// Any bytes as an LZC stream and as a text to compress, in any pieces.
#include "compression/test_fuzzing.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  fuzz_codec(data, size, CS_LZC, /*least_room=*/13);
  return 0;
}
