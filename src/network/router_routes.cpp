#include "network/router_routes.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/big_endian.h"
#include "network/address_texts.h"
#include "network/name_lookup_cache.h"
#include "network/network_calls.h"
#include "text/record_texts.h"
#include "trace/error_record.h"

using std::u16string_view;

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";
constexpr u16string_view kRouterService = u"3299";
constexpr u8 kRouteVersion = 2;
constexpr u8 kMostHops = 255;
constexpr u16string_view kHop = u"/H/";

}  // namespace

// ---- Building --------------------------------------------------------------------------------
NI_ROUTE* NiIRouteInit(NI_ROUTE* route, u8 talkmode) {
  *route = {.tag = "NI_ROUTE",
            .route_version = kRouteVersion,
            .ni_version = kNiVersion,
            .talkmode = talkmode};
  return route;
}

namespace {

i32 add_hop(u16string_view host, u16string_view service, u16string_view password, NI_ROUTE* route) {
  const u16string_view texts[] = {host, service, password};
  std::size_t size = 0;
  for (const u16string_view text : texts) size += text.size() + 1;
  const u32 used = get32(route->used);
  if (used > NI_ROUTE_AREA || size > NI_ROUTE_AREA - used) {
    return NI_TRACED_FAILURE(NIETOO_SMALL, u"NiIRouteAdd: not enough space");
  }
  if (route->hops == kMostHops) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiIRouteAdd: max 255 entries supported");
  }
  char* target = route->area + used;
  for (const u16string_view text : texts) {
    target = std::transform(text.begin(), text.end(), target,
                            [](VEM_UC unit) { return unit < 128 ? static_cast<char>(unit) : '#'; });
    *target++ = 0;
  }
  ++route->hops;
  ++route->hops_left;
  put32(route->used, used + static_cast<u32>(size));
  return 0;
}

// Cuts the text at the first marker and answers what stood behind it.
std::optional<u16string_view> cut_at(u16string_view marker, u16string_view* text) {
  const std::size_t position = text->find(marker);
  if (position == text->npos) return std::nullopt;
  const u16string_view behind = text->substr(position + marker.size());
  *text = text->substr(0, position);
  return behind;
}

struct Hop {
  u16string_view host;
  std::optional<u16string_view> service;
  u16string_view password;
};

// Takes the next hop off the front of a route. *passed_on: the password that the hop before gave to
// this one; becomes what this one gives to the next.
Hop take_hop(u16string_view* route, std::optional<u16string_view>* passed_on) {
  route->remove_prefix(kHop.size());
  Hop hop = {.host = route->substr(0, route->find(kHop))};
  route->remove_prefix(hop.host.size());

  hop.service = cut_at(u"/S/", &hop.host);
  u16string_view* const last_part = hop.service ? &*hop.service : &hop.host;
  if (*passed_on) {
    hop.password = **passed_on;
    *passed_on = cut_at(u"/W/", last_part);
    cut_at(u"/P/", last_part);  // of no use, and nobody else's business
  } else if (const auto own_password = cut_at(u"/P/", last_part)) {
    hop.password = *own_password;
  } else {
    *passed_on = cut_at(u"/W/", last_part);
  }
  return hop;
}

// A name with a slash in it is a part of the route in the wrong place, often a password. Neither
// the resolver nor a router could use it, and nobody gets to see more than what stands before the
// slash.
i32 check_name(u16string_view name, i32 code) try {
  const std::size_t slash = name.find(u'/');
  if (slash == name.npos) return 0;
  const std::u16string shown = std::u16string(name.substr(0, slash)) + u"/***";
  TRACE_ERROR(u"NiIHostToRoute: misplaced part of a route in '%s'", shown.c_str());
  NI_FAILURE(code, u"NiIHostToRoute: misplaced part of a route");
  ErrReplace(ERR_FLD_ERROR, NiTxt(code), shown.c_str());
  return code;
} catch (const std::bad_alloc&) {
  return NI_OUT_OF_MEMORY(u"NiIHostToRoute");
}

i32 add_named_hop(u16string_view host, u16string_view service, u16string_view password,
                  NI_ROUTE* route) {
  i32 code = check_name(host, NIEHOST_UNKNOWN);
  if (code == 0) code = check_name(service, NIESERV_UNKNOWN);
  if (code == 0) code = add_hop(host, service, password, route);
  if (code != 0) TRACE_ERROR(u"NiIHostToRoute: NiIRouteAdd");
  return code;
}

}  // namespace

i32 NiIRouteAdd(const VEM_UC* host, const VEM_UC* service, const VEM_UC* password,
                NI_ROUTE* route) {
  if (host == nullptr || service == nullptr || password == nullptr) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiIRouteAdd: host, serv or pass == 0");
  }
  return add_hop(host, service, password, route);
}

i32 NiIHostToRoute(const VEM_UC* host, const VEM_UC* service, u8 talkmode, NI_ROUTE* route) {
  if (host == nullptr) return NI_TRACED_FAILURE(NIEINVAL, u"NiIHostToRoute: hostname == 0");
  if (service == nullptr) return NI_TRACED_FAILURE(NIEINVAL, u"NiIHostToRoute: servname == 0");
  if (route == nullptr) return NI_TRACED_FAILURE(NIEINVAL, u"NiIHostToRoute: iroute == 0");
  NiIRouteInit(route, talkmode);
  u16string_view rest = host;
  if (!rest.starts_with(kHop)) return add_named_hop(rest, service, u"", route);
  TRACE(2, u"RouteString <%s>\n", NiSecStr(host));

  std::optional<u16string_view> passed_on;
  while (!rest.empty()) {
    const Hop hop = take_hop(&rest, &passed_on);
    const u16string_view usual_service = rest.empty() ? service : kRouterService;
    const i32 code =
        add_named_hop(hop.host, hop.service.value_or(usual_service), hop.password, route);
    if (code != 0) return code;
    if (rest.empty() && hop.service && !hop.service->starts_with(service)) {
      TRACE(2, u"service in route <%.*s> != servname param <%s>\n",
            static_cast<i32>(hop.service->size()), hop.service->data(), service);
    }
  }
  return 0;
}

// ---- Reading ---------------------------------------------------------------------------------
namespace {

i32 invalid_route() {
  TRACE_ERROR(u"invalid route received");
  return NIEINVAL;
}

// Takes the next text off the front of an area; false when the area ends before the text does.
bool take_text(std::string_view* area, std::string_view* text) {
  const std::size_t end = area->find('\0');
  if (end == area->npos) return false;
  *text = area->substr(0, end);
  area->remove_prefix(end + 1);
  return true;
}

void hand_out(std::string_view text, VEM_UC* target, u32 units) {
  if (target != nullptr) widen_cut({target, units}, text);
}

std::u16string widened(std::string_view text) {
  std::u16string wide(text.size(), 0);
  widen_cut({wide.data(), text.size() + 1}, text);
  return wide;
}

}  // namespace

i32 NiIRouteGetNxt(const NI_ROUTE* route, u8 (*next)[4], VEM_UC* host, VEM_UC* service,
                   VEM_UC* password, u32* address, u16* port, u8* hop) try {
  if (address != nullptr) *address = 0;
  if (port != nullptr) *port = 0;
  const u32 offset = get32(*next);
  const u32 used = get32(route->used);
  if (used > NI_ROUTE_AREA) return invalid_route();
  if (offset >= used) {
    TRACE_ERROR(u"NiIRouteGetNxt: next >= space_used (%d %d)", offset, used);
    return NI_FAILURE(NIEINTERN, u"NiIRouteGetNxt: next >= space_used");
  }

  std::string_view area(route->area + offset, used - offset);
  std::string_view host_text, service_text, password_text;
  if (!take_text(&area, &host_text) || !take_text(&area, &service_text) ||
      !take_text(&area, &password_text)) {
    return invalid_route();
  }
  put32(*next, used - static_cast<u32>(area.size()));
  hand_out(host_text, host, kRouteHostUnits);
  hand_out(service_text, service, kRouteServiceUnits);
  hand_out(password_text, password, kRoutePasswordUnits);

  if (address != nullptr) {
    const i32 code = NiHsiGetHostAddr(widened(host_text).c_str(), address, NI_LOOKUP);
    if (code != 0) return code;
  }
  if (port != nullptr) {
    const i32 code = NiHsiGetServNo(widened(service_text).c_str(), port, NI_LOOKUP);
    if (code != 0) return code;
  }
  if (hop != nullptr) {
    if (route->hops_left > route->hops) return invalid_route();
    *hop = static_cast<u8>(route->hops - route->hops_left - 1);
  }
  return 0;
} catch (const std::bad_alloc&) {
  return NI_OUT_OF_MEMORY(u"NiIRouteGetNxt");
}

// ---- Tables of hops --------------------------------------------------------------------------
i32 NiIIrouteToTable(i32* hops, const NI_ROUTE* route, NiRouteRow* rows, i32 row_count) {
  *hops = route->hops;
  if (row_count > 0) rows[0].service[0] = 0;
  const i32 skipped = route->hops - std::clamp<i32>(row_count, 0, route->hops);
  const u32 first_ahead = get32(route->next);
  u8 next[4] = {};
  for (i32 i = 0; i < route->hops; ++i) {
    const bool is_passed = get32(next) < first_ahead;
    NiRouteRow row;
    const i32 code =
        NiIRouteGetNxt(route, &next, row.host, row.service, nullptr, nullptr, nullptr, nullptr);
    if (code != 0) return code;
    if (i < skipped) continue;
    if (is_passed) {
      // Routers leave their address there, after a blank.
      const bool has_address = row.host[0] == u' ' && row.host[1] >= u'0' && row.host[1] <= u'9';
      const u16string_view left = has_address ? row.host + 1 : u"";
      std::memmove(row.host, left.data(), (left.size() + 1) * sizeof(VEM_UC));
    }
    rows[i - skipped] = row;
  }
  if (!trace::is_on(2)) return 0;
  TRACE(2, u"NiIIrouteToTable result from total %d entries:\n", route->hops);
  TRACE(2, u"%-20s/%-*s\n", u"hostname", 30, u"service");
  for (const NiRouteRow& row : std::span(rows, static_cast<u32>(route->hops - skipped))) {
    TRACE(2, u"%-20s/%-*s\n", row.host, 30, row.service);
  }
  TRACE(2, u"\n");
  return 0;
}

i32 NiIRouteToTable(i32* hops, const VEM_UC* route_text, NiRouteRow* rows, i32 row_count) {
  *hops = 0;
  TRACE(2, u"NiIRouteToTable got '%s'\n", NiSecStr(route_text));
  NI_ROUTE route;
  const i32 code = NiIHostToRoute(route_text, u"", MESG_IO, &route);
  if (code == NIEHOST_UNKNOWN) return 0;
  if (code != 0) return code;
  return NiIIrouteToTable(hops, &route, rows, row_count);
}
