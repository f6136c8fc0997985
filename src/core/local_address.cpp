#include "core/local_address.h"

#include <array>
#include <bit>

#include "core/connection_table.h"
#include "core/hooks.h"
#include "tables/platform_description.h"
#include "text/formatted_text.h"

void zop_set_local_ip() {
  using Bytes = std::array<u8, 4>;
  u32 address = std::bit_cast<u32>(Bytes{127, 0, 0, 1});
  if (zop_hooks.own_host_address != nullptr) zop_hooks.own_host_address(&address);
  const auto bytes = std::bit_cast<Bytes>(address);
  VEM_UC text[kInfoIpAddress.length + 1];
  sprintfU16(text, u"%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
  store_text(ox_GetSysFormat() + kInfoIpAddress.offset, kInfoIpAddress.length, text, u' ');
  zop_handle_table_reset();
}
