// router_routes.h
// Routes through routers: the text that callers give in place of a host name, and the header that
// travels to the routers. A plain host name is a route of one hop.
//
//   /H/gate1/S/3299/W/secret/H/gate2/H/app    gate1, then gate2 with a password, then app
//
// /H/ begins a hop, /S/ its service (3299 unless given, for the last hop that of the caller), /P/ a
// password for it and /W/ one for the hop after it.
#pragma once

#include "network/network_records.h"

constexpr u32 kRouteHostUnits = 60;  // with the terminator, as the next two
constexpr u32 kRouteServiceUnits = 30;
constexpr u32 kRoutePasswordUnits = 20;

struct NiRouteRow {
  VEM_UC host[kRouteHostUnits];
  VEM_UC service[kRouteServiceUnits];
};

// Makes the header one of a route without hops; answers it.
NI_ROUTE* NiIRouteInit(NI_ROUTE* route, u8 talkmode);

// Builds the header from a route text or host name. A refused hop leaves those before it. A part in
// the wrong place, as in /H/gate/P/secret/S/3299, makes a host or service unknown.
i32 NiIHostToRoute(const VEM_UC* host, const VEM_UC* service, u8 talkmode, NI_ROUTE* route);

// Appends a hop. NIETOO_SMALL when the area is full, NIEINVAL for a 256th hop.
i32 NiIRouteAdd(const VEM_UC* host, const VEM_UC* service, const VEM_UC* password, NI_ROUTE* route);

// Reads the hop at an offset of the hop area (4 bytes, big-endian, usually route->next) and moves
// the offset past it. Everything but route and next may be null: the texts are cut to the units
// above, address and port are looked up from the whole texts, hop gets the hop's position.
// NIEINTERN when there is no hop left, NIEINVAL for a header that breaks its own bounds.
i32 NiIRouteGetNxt(const NI_ROUTE* route, u8 (*next)[4], VEM_UC* host, VEM_UC* service,
                   VEM_UC* password, u32* address, u16* port, u8* hop);

// The last hops of a route, as many as there are rows, for trace and listing. *hops counts all.
i32 NiIIrouteToTable(i32* hops, const NI_ROUTE* route, NiRouteRow* rows, i32 row_count);
i32 NiIRouteToTable(i32* hops, const VEM_UC* route_text, NiRouteRow* rows, i32 row_count);
