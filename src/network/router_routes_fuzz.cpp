// Route headers as partners may send them: whatever arrives, reading the hops and listing them
// stays inside the header.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "network/router_routes.h"

namespace {

void require(bool holds) {
  if (!holds) std::abort();
}

template <std::size_t units>
void require_ended(const VEM_UC (&text)[units]) {
  require(std::find(text, text + units, u'\0') != text + units);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  DpTraceLevel = 0;
  const auto route = std::make_unique<NI_ROUTE>();
  std::memcpy(route.get(), data, std::min(size, sizeof *route));

  for (int hop = 0; hop < 256; ++hop) {
    VEM_UC host[kRouteHostUnits], service[kRouteServiceUnits], password[kRoutePasswordUnits];
    u8 position;
    if (NiIRouteGetNxt(route.get(), &route->next, host, service, password, nullptr, nullptr,
                       &position) != 0) {
      break;
    }
    require_ended(host);
    require_ended(service);
    require_ended(password);
  }

  const auto rows = std::make_unique<NiRouteRow[]>(3);
  i32 count = 0;
  if (NiIIrouteToTable(&count, route.get(), rows.get(), 3) == 0) {
    for (i32 i = 0; i < std::min(count, 3); ++i) require_ended(rows[static_cast<u32>(i)].host);
  }
  return 0;
}
