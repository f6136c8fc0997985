// cpic_setup.h
// What holds for all conversations of the process, and the set-up that reads it from the
// environment. The first call that needs the layer sets it up; after a failure the next tries
// again.
#pragma once

#include <atomic>
#include <optional>
#include <string_view>

#include "gateway/cpic_codes.h"
#include "platform/lock.h"

namespace cpic {

constexpr u32 kMaxTpName = 64;
constexpr u32 kMaxLuName = 128;
constexpr u32 kMaxGatewayHost = 2048;  // it may be a route
constexpr u32 kMaxGatewayService = 19;

struct Settings {
  // May change at any time.
  std::atomic<i32> connect_timeout = 60000;  // ms; each new thread starts with it
  std::atomic<i32> use_uds = -1;             // local-domain sockets; -1: not set
  std::atomic<bool> use_side_info = true;

  // Written by the set-up, read after it.
  VEM_UC own_host[129] = {};
  u32 own_address = 0;  // 0: unknown
  u8 gw_compatibility = 0;
  bool with_lu_address = false;
  // What the environment sets here wins over the side-info file.
  std::optional<bool> buffering;
  std::optional<i32> trace_raw;
  std::optional<i32> trace_appchdr;
};
extern constinit Settings settings;

// Guards the set-up, the own name, the defaults, and the taking, naming and freeing of entries.
// Never held across a wait for a gateway, nor together with qap_cs.
extern constinit platform::Lock conv_proto_cs;
extern constinit platform::Lock qap_cs;  // guards single calls of the secure layer

// The program's name as gateways know it.
struct OwnName {
  VEM_UC text[kMaxTpName + 1];
  u32 length;
};
OwnName own_name();
void set_own_name(std::u16string_view name);  // cut to kMaxTpName

// Where conversations go when their caller does not say. Empty texts and a blank: no default.
struct GatewayDefaults {
  VEM_UC host[kMaxGatewayHost + 1];
  VEM_UC service[kMaxGatewayService + 1];
  VEM_UC protocol;
};
void get_gateway_defaults(GatewayDefaults* copy);

// STInitGlobals unless it has succeeded before.
u32 ensure_set_up(bool host_name_required);

}  // namespace cpic

// Takes a copy of the program's arguments (ended by null) and the defaults, then sets the layer up.
// Null, empty texts and a blank leave what was there. 0, 19 or the set-up's code.
u32 VEM_STINIT(const VEM_UC* const* argv, const VEM_UC* gwhost, const VEM_UC* gwserv,
               VEM_UC protocol);

// The set-up: 0, 20 or 26. rc may be null.
u32 STInitGlobals(u32* rc, u8 host_name_required);

// Frees the table and the arguments; only when no other thread can call. A later call sets up anew.
void STIFreeGlobals();
