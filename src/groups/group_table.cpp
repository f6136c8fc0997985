#include "groups/group_table.h"

#include "core/shown_texts.h"
#include "groups/group_layer.h"
#include "network/network_calls.h"
#include "platform/lasting.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"

using namespace logon_groups;

namespace {

constexpr VEM_UC kTraceModule[] = u"lgxx";

struct Table {
  LgGroupEntry entries[32] = {};
};
constinit platform::Lasting<Table> groups;

i32 index_of(const LgGroupEntry& entry) { return static_cast<i32>(&entry - table().data()); }

i32 reuse(const LgGroupEntry& entry, const VEM_UC* reason) {
  TRACE(2, u"%s: return index %d (prev=%s/%d/%s) (%s)\n", u"LgIGetEntry", index_of(entry),
        shown_host(entry.host.get()), entry.service_number, entry.name, reason);
  LgIGroupFree(index_of(entry));
  return index_of(entry);
}

}  // namespace

i32 LgIGetEntry(i64 now) {
  for (const LgGroupEntry& entry : table()) {
    if (entry.used) continue;
    TRACE(2, u"%s: return free index %d\n", u"LgIGetEntry", index_of(entry));
    return index_of(entry);
  }
  const LgGroupEntry* oldest = table().data();
  for (const LgGroupEntry& entry : table()) {
    if (has_expired(entry, now)) return reuse(entry, u"expired");
    if (entry.last_use <= oldest->last_use) oldest = &entry;
  }
  return reuse(*oldest, u"longest unused");
}

void LgIGroupFree(i32 index) {
  LgGroupEntry& entry = table()[index];
  TRACE(2, u"%s: freeing index %d (%s/%d/%s)\n", u"LgIGroupFree", index,
        shown_host(entry.host.get()), entry.service_number, entry.name);
  entry = {};
}

i32 LgGroupReread() {
  TRACE(2, u"%s: reread forced\n", u"LgGroupReread");
  for (const LgGroupEntry& entry : table()) {
    if (entry.used) LgIGroupFree(index_of(entry));
  }
  return 0;
}

i32 LgGroupFree(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group) {
  const VEM_UC* const me = u"LgGroupFree";
  if (group == nullptr) return LGEINTERN;
  u16 number = 0;
  if (service != nullptr && service_number_of(me, service, &number) != 0) return LGEINVAL;
  TRACE(2, u"%s: free memory for entry=%s/%s/%s\n", me, shown_host(host), zop_shown(service),
        group);
  for (const LgGroupEntry& entry : table()) {
    if (!entry.used || text_of(entry.name) != group) continue;
    if (host != nullptr && text_or_empty(entry.host.get()) != host) continue;
    const bool is_routed = entry.routed_service != nullptr;
    if (service == nullptr || (is_routed ? TextView(service) == entry.routed_service.get()
                                         : number == entry.service_number)) {
      LgIGroupFree(index_of(entry));
    }
  }
  return 0;
}

const VEM_UC* LgLbModeText(i32 favourite_type, VEM_UC* buffer) {
  if (buffer == nullptr) return u"";
  if (favourite_type >= 0 && favourite_type <= UINT8_MAX) {
    return is_round_robin(favourite_type) ? u"ROUND_ROBIN"
           : favourite_type > 100         ? u"RANDOM"
                                          : u"BEST";
  }
  sprintfU16(buffer, u"%d", favourite_type);
  return buffer;
}

namespace logon_groups {

std::span<LgGroupEntry, 32> table() { return groups->entries; }

i32 service_number_of(const VEM_UC* operation, const VEM_UC* service, u16* number) {
  const i32 rc = NiServToNo(service, number);
  if (rc != 0)
    TRACE_ERROR(u"%s: NiServToNo(%s) failed, (rc=%s)", operation, service, NiErrName(rc));
  return rc;
}

}  // namespace logon_groups
