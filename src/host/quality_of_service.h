// quality_of_service.h
// No program's call leads here yet.
// Quality of service for connections. No network here has a provider for it, so that connections
// are left as they are; what a provider would be told can still be built.
#pragma once

#include "platform/platform.h"
#include "platform/types.h"

// Whether the system is one that knows quality of service.
inline bool NTIsWinNT5() { return platform::kWindowsMajor >= 5; }

// There is no provider to look for, which is no failure.
inline int NTQosInit() { return 0; }

// The identity of a program for a provider: the objects of a reservation in one block, which the
// caller frees with free(). Each text is cut at 127 bytes. Null when one is missing, and
// without memory.
struct QosPolicy {
  u32 type;
  u32 length;  // of the whole block
  u32 style;
  u32 confirmation;
  void* policies;  // the object behind this one
  u32 flow_count;
  void* flows;
};
QosPolicy* NTQosPolicyBuild(const char* application_name, const char* policy_locator);
