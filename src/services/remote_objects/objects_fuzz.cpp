// Any bytes, to a server of objects: it serves them or ends their connection, and no record stays.

#include "api/service_hooks.h"
#include "api/system_functions.h"
#include "call/test_fuzzed_calls.h"
#include "services/remote_objects/test_counters.h"

namespace {

ZOP_RC serve(ZOP_HANDLE handle) {
  VEM_UC name[ZOP_NAME_UNITS];
  if (const ZOP_RC rc = ZopGetNameU(handle, name)) return rc;
  return TextView(name) == u"SYSTEM_INVOKE" ? zop_invoke_handler(handle)
                                            : zop_create_instance_handler(handle);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  FuzzedPartner client(bytes, size);
  zop_attach_services();
  RemObjInstallDriverU(ZOPTYPE_IUNKNOWN, &counters::kDriver);
  const ZOP_HANDLE handle = client.accept();
  for (std::size_t calls = 0; serve(handle) == ZOP_OK; ++calls) require(calls < size);
  require(ZopIsValidHandleU(handle, nullptr) != ZOP_OK && counters::records == 0);
  return 0;
}
