// Any bytes, to a server that waits for calls: it serves them or ends their connection, and never
// the process.

#include "call/test_fuzzed_calls.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  FuzzedPartner client(bytes, size);
  const ZOP_HANDLE handle = client.accept();
  for (std::size_t calls = 0; serve_fuzzed_call(handle) == ZOP_OK; ++calls) require(calls < size);
  require(ZopIsValidHandleU(handle, nullptr) != ZOP_OK);
  return 0;
}
