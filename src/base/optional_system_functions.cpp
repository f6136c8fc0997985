#include "base/optional_system_functions.h"

#include "base/shared_libraries.h"

namespace optional_functions {

void* Binding::look_for() {
  static constinit platform::Lock lock = {};  // others wait until the function is looked for
  platform::LockGuard guard(lock);
  if (!looked_for_) {
    NTDLoadFunc(name_, library_, &address_);
    looked_for_.store(true, std::memory_order_release);
  }
  return address_;
}

}  // namespace optional_functions
