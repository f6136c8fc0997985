// open_client_connection.h
// From what a client asks for to a conversation that has reached its partner.
#pragma once

#include "core/control_block.h"
#include "platform/lock.h"

// 0 leaves the partner's first bytes (logon_record.h) in the connection's buffer. After 1 there is
// no conversation, and the thread's message names the parameters and the reason.
i32 zop_cpix_open(ZopCntl* connection, ZopOpenInfo* info, ZopDriverBlock* block,
                  ZopOpenOptions* options);

// Of the last hop of a route, "/H/router/H/host/S/service". Empty when it names none.
TextView zop_cpix_route_host(TextView route);
TextView zop_cpix_route_service(TextView route);

// ---- Logon groups ----------------------------------------------------------------------------
// Held while a server is chosen. It is plain data, and needs neither of the two calls.
inline constinit platform::Lock zop_cpix_lock = {};
inline void zop_cpix_lock_init() {}
inline void zop_cpix_lock_exit() {}

namespace cpix {

enum ServerChoice : i32 {
  kServerChosen = 0,
  kMessageServerFailed = 1,  // the thread's error record says why
  kBalancingNotStarted = 2,
  kGroupNotFound = 3,
};

// Waits for load balancing, which fills the slots when the library starts. They write the chosen
// server and its gateway into the two records and answer a ServerChoice. Empty: it has not started.
struct LoadBalancer {
  i32 (*get_server)(ZopOpenInfo* info, u32* address, ZopOpenOptions* options);
  // chosen_name has room for 256 units and a terminator.
  i32 (*get_server_qap)(ZopOpenInfo* info, ZopOpenOptions* options, const VEM_UC* partner_name,
                        VEM_UC* chosen_name, u32* address);
};
inline constinit LoadBalancer load_balancer = {};

}  // namespace cpix
