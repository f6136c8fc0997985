// Attaches the shared library when it is loaded. Nothing refers to this file, so a program that
// links the rooms statically goes without it and may set up hooks and handlers of its own.

#include "api/library_start_stop.h"

namespace {

__attribute__((constructor)) void attach_at_load() {
  zop_attach_early();
  ZopProcessAttach(nullptr);
}

}  // namespace
