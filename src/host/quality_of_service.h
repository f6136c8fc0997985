// quality_of_service.h
// Quality of service for connections. No network here has a provider for it, so that connections
// are left as they are; what a provider would be told can still be built.
#pragma once

#include "platform/types.h"

bool NTIsWinNT5();  // whether the system is one that knows quality of service

// Looks for a provider, once in a process. 0.
int NTQosInit();

// The identity of a program for a provider: the objects of a reservation in one block, which the
// caller frees with free(). Each text is cut at 127 bytes. Null when one is missing.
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
