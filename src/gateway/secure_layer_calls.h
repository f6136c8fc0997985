// secure_layer_calls.h
// What this room's calls of the secure layer (src/security/) have in common.
#pragma once

#include "gateway/cpic_setup.h"

namespace cpic {

// Held around calls of the layer, and never across a wait for a gateway. The layer's lines go where
// this room's go at the moment.
class [[nodiscard]] LOCK_HOLDER SecureLayerGuard {
 public:
  SecureLayerGuard() ACQUIRES(qap_cs);
  ~SecureLayerGuard() RELEASES() {}

 private:
  platform::LockGuard guard_{qap_cs};
};

// Takes a result of the layer: 0, or 20 with the failure recorded for the thread and traced.
u32 check_secure_call(const VEM_UC* call, const VEM_UC* step, i32 code);

// Once in a process, and again after a failure: 0 or 20. The library may be null or empty.
u32 start_secure_layer(const VEM_UC* call, const VEM_UC* library, bool as_initiator);
void stop_secure_layer();  // only when no other thread can call

}  // namespace cpic
