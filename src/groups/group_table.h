// group_table.h
// The last 32 logon groups that were read, with their members, so that most logons cost no message.
#pragma once

#include <span>

#include "groups/group_rows.h"

// The index of a free entry. When there is none, an expired one or the longest unused is freed.
i32 LgIGetEntry(i64 now);
void LgIGroupFree(i32 index);

// The next logon reads all groups anew, or this one: of any host or service where that is null.
i32 LgGroupReread();
i32 LgGroupFree(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group);

// "BEST", "RANDOM" or "ROUND_ROBIN", or the number in a buffer of 12 units.
const VEM_UC* LgLbModeText(i32 favourite_type, VEM_UC* buffer);

namespace logon_groups {

std::span<LgGroupEntry, 32> table();

// Also when the clock was set back: nobody knows then how old the figures are.
inline bool has_expired(const LgGroupEntry& entry, i64 now) {
  return now < entry.first_read || now > entry.first_read + entry.timeout;
}

inline bool is_round_robin(i32 favourite_type) { return favourite_type > 200; }

// A service as the number under which its groups are kept; a failure is traced. An NiCode.
i32 service_number_of(const VEM_UC* operation, const VEM_UC* service, u16* number);

}  // namespace logon_groups
