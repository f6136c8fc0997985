// Any bytes, to a client that waits for the replies to its calls: it takes them or ends their
// connection, and never the process.

#include "call/test_fuzzed_calls.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  static constexpr const VEM_UC* kNames[] = {u"ECHO", u"ECHO", u"ECHO", u"ECHO", u"ECHO", u"ECHO"};
  FuzzedPartner server(bytes, size);
  make_fuzzed_calls(server.open(), kNames);
  return 0;
}
