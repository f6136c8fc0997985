// load_balanced_open.h
// Turns the records of an open that names a message server and a logon group into those of an open
// to the chosen server and its gateway. The caller lets one thread in at a time.
#pragma once

#include "core/open_records.h"

// How long an open waits for each answer of its message server, and for all of them together. Each
// application server in these answers adds a second (message_server::TimeLimit).
constexpr i32 kBalancingTimeoutMs = 10'000;
constexpr i32 kBalancingLimitMs = 60'000;

// After a failure the records are as they were.
enum LbResult : i32 {
  kServerChosen = 0,
  kMessageServerFailed = 1,  // the thread's error record says why; also a group that it lacks
  kBalancingNotStarted = 2,
  kGroupNotFound = 3,  // "any" of no groups, or in the 4.x flavour one that is not listed
};

// The group "any" or "ANY" is the message server's first. The address, in network byte order, may
// be null.
i32 ox_zopLbGetServer(ZopOpenInfo* info, u32* address, ZopOpenOptions* options);
// For the secure gateway of a server with a Qap name, which needs room for 257 units. The third
// argument is not read.
i32 ox_zopLbGetServerQap(ZopOpenInfo* info, ZopOpenOptions* options, const VEM_UC*,
                         VEM_UC* qap_name, u32* address);

// Whether a choice in the open's group needs no message server.
bool ox_zopLbIsStored(const ZopOpenInfo* info, const ZopOpenOptions* options, bool is_protected);

// What the two do when ZOP_LOAD_BALANCING_4X is set: they take the group's favourite.
// Callers rely on: these ignore the options' message-server service.
i32 ox_zopLbGetServer4x(ZopOpenInfo* info, ZopOpenOptions* options, u32* address);
i32 ox_zopLbGetServerQap4x(ZopOpenInfo* info, ZopOpenOptions* options, const VEM_UC*,
                           VEM_UC* qap_name, u32* address);

// Writes host, system number and gateway, whose port is 100 above the server's and which lies
// behind the same routers as the message server. False when a port has not four digits, or the
// route no room.
bool ox_zopLbSetServer(ZopOpenInfo* info, ZopOpenOptions* options, const VEM_UC* host,
                       const VEM_UC* port, const VEM_UC* message_server);

// The service, in 16 units, is "vemms" and the system's name, or a name of four digits itself.
void ox_zopLbMsService(const ZopOpenInfo* info, const ZopOpenOptions* options, const VEM_UC** host,
                       VEM_UC* service);
void ox_zopLbParseIp(const VEM_UC* dotted, u32* address);  // a missing part is 0
i32 ox_zopLbStrLen(const VEM_UC* field, i32 length);       // without trailing blanks

// Fields padded with blanks.
struct ZopGroupRow {
  VEM_UC name[20];
  VEM_UC host[20];  // of the favourite, like the rest
  VEM_UC address[31];
  VEM_UC port[11];
  VEM_UC release[4];
};
static_assert(sizeof(ZopGroupRow) == 172);

// At most *count groups of a message server; *count becomes their number.
i32 ox_zopLbGroupList(const VEM_UC* host, const VEM_UC* service, ZopGroupRow* rows, i32* count);

// For the library's unloading: gives back all that earlier opens have left.
void free_load_balancing();
