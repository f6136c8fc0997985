// service_control.h
// No program's call leads here yet.
// Control of system services and of the desktop's program manager. This system has neither as
// Windows knows them: every call answers that it is not supported.
#pragma once

#include "platform/error_numbers.h"
#include "platform/types.h"

inline i32 NTServiceCreate(const VEM_UC* /*name*/, const VEM_UC* /*program*/,
                           const VEM_UC* /*arguments*/, const VEM_UC* /*account*/,
                           const VEM_UC* /*password*/) {
  return SYS_NOT_SUPPORTED;
}
inline i32 NTServiceDelete(const VEM_UC* /*name*/) { return SYS_NOT_SUPPORTED; }
inline i32 NTServiceStop(const VEM_UC* /*name*/) { return SYS_NOT_SUPPORTED; }
inline i32 NTServiceStart(const VEM_UC* /*name*/) { return SYS_NOT_SUPPORTED; }
inline i32 NTServiceQueryConfig(const VEM_UC* /*name*/, void* /*buffer*/, u32 /*size*/) {
  return SYS_NOT_SUPPORTED;
}
inline i32 NTServiceChangeConfig(const VEM_UC* /*name*/, const void* /*configuration*/) {
  return SYS_NOT_SUPPORTED;
}
inline i32 NTServiceQueryState(const VEM_UC* /*name*/, u32* /*state*/, const VEM_UC* /*machine*/) {
  return SYS_NOT_SUPPORTED;
}
inline i32 NTAddProgmanItem(const VEM_UC* /*group*/, const VEM_UC* /*program*/,
                            const VEM_UC* /*arguments*/, const VEM_UC* /*title*/) {
  return SYS_NOT_SUPPORTED;
}
