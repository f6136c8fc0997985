// hooks.h
// Where the core reaches the rooms above it. They fill these slots when the library starts, before
// the first connection exists. Only tests of the lower rooms leave any empty; such a slot has
// nothing to add, unless it says otherwise.
#pragma once

#include "core/control_block.h"

struct ZopCoreHooks {
  // The containers in front of a connection's first message, and behind one whose client id is due.
  IoCode (*put_connect_header)(ZOP_HANDLE handle);
  IoCode (*put_message_end)(ZOP_HANDLE handle);

  // The partner's copies of tables are forgotten.
  void (*detach_deltas)(ZOP_HANDLE handle);
  // The connection is closed, or its caller has gone: its object_table is deleted. Never empty.
  void (*release_objects)(ZopCntl* connection);

  // Whole calls, for recording, replaying and resetting a server. Never empty.
  ZOP_RC(*call)
  (ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* importing, ZOP_TABLE* tables);
  ZOP_RC (*call_and_receive)(ZOP_HANDLE handle, const VEM_UC* function);
  ZOP_RC (*dispatch)(ZOP_HANDLE handle);

  // This host's IPv4 address in network order. Empty: 127.0.0.1.
  void (*own_host_address)(u32* address);

  // For a statistics library: a call has got its name; a message has been written.
  void (*call_started)(ZOP_HANDLE handle);
  void (*message_written)(ZOP_HANDLE handle);
};

inline constinit ZopCoreHooks zop_hooks = {};
