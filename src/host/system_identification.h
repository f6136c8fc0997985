// system_identification.h
// What this system calls itself. Callers rely on: it gives one of the names of Windows, which
// partners expect, and whose numbers and formats the library speaks everywhere.
#pragma once

#include "platform/types.h"

struct SystemIdentification {
  VEM_UC system_name[64];
  VEM_UC node_name[64];  // "unknown" when it cannot be had
  VEM_UC release[64];
  VEM_UC version[64];
  VEM_UC machine[64];  // number and kind of the processors
};

int NTUname(SystemIdentification* identification);  // answers 0
