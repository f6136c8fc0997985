// optional_system_functions.h
// Functions of the operating system that some systems lack. Each is looked up at its first call;
// when its library or the function itself is missing, it answers its fallback from then on.
//
//   if (GlobalMemoryStatusEx(&status) == 0) ...  // also when there is no such function
#pragma once

#include <atomic>

#include "platform/error_numbers.h"
#include "platform/platform.h"
#include "platform/types.h"

namespace optional_functions {

// Where a function is, and its address once it has been looked for.
class Binding {
 public:
  constexpr Binding(const VEM_UC* library, const char* name) : library_(library), name_(name) {}
  void* address() {  // null: missing
    return looked_for_.load(std::memory_order_acquire) ? address_ : look_for();
  }

 private:
  void* look_for();

  const VEM_UC* library_;
  const char* name_;
  void* address_ = nullptr;
  std::atomic<bool> looked_for_ = false;
};

template <typename Signature>
class Function;

template <typename Result, typename... Arguments>
class Function<Result(Arguments...)> {
 public:
  using Pointer = Result (*)(Arguments...);
  constexpr Function(const VEM_UC* library, const char* name, Pointer fallback)
      : binding_(library, name), fallback_(fallback) {}

  Result operator()(Arguments... arguments) {
    void* const found = binding_.address();
    return (found != nullptr ? reinterpret_cast<Pointer>(found) : fallback_)(arguments...);
  }

 private:
  Binding binding_;
  Pointer fallback_;
};

// Fallbacks: a fixed answer, or nothing is done.
template <auto kValue, typename Result, typename... Arguments>
Result answer(Arguments...) {
  return kValue;
}
template <typename... Arguments>
void do_nothing(Arguments...) {}

constexpr u32 kNoSuchShare = 2310;

}  // namespace optional_functions

#define OPTIONAL_FUNCTION(library, name, fallback, signature) \
  inline constinit optional_functions::Function<signature> name { u##library, #name, fallback }
#define ANSWER(value) optional_functions::answer<value>
#define NOT_SUPPORTED ANSWER(SYS_NOT_SUPPORTED)

// clang-format off

// Security descriptors.
OPTIONAL_FUNCTION("advapi32.dll", EqualSid, ANSWER(0), i32(void* a, void* b));
OPTIONAL_FUNCTION("advapi32.dll", AddAce, ANSWER(0), i32(void* acl, u32 revision, u32 index, void* entries, u32 length));
OPTIONAL_FUNCTION("advapi32.dll", GetAce, ANSWER(0), i32(void* acl, u32 index, void** entry));
OPTIONAL_FUNCTION("advapi32.dll", GetAclInformation, ANSWER(0), i32(void* acl, void* information, u32 length, i32 kind));
OPTIONAL_FUNCTION("advapi32.dll", InitializeAcl, ANSWER(0), i32(void* acl, u32 length, u32 revision));
OPTIONAL_FUNCTION("advapi32.dll", AddAccessAllowedAce, ANSWER(0), i32(void* acl, u32 revision, u32 mask, void* sid));
OPTIONAL_FUNCTION("advapi32.dll", InitializeSecurityDescriptor, ANSWER(0), i32(void* descriptor, u32 revision));
OPTIONAL_FUNCTION("advapi32.dll", SetSecurityDescriptorDacl, ANSWER(0), i32(void* descriptor, i32 present, void* acl, i32 by_default));
OPTIONAL_FUNCTION("advapi32.dll", AllocateAndInitializeSid, ANSWER(0), i32(void* authority, u8 count, u32, u32, u32, u32, u32, u32, u32, u32, void** sid));
OPTIONAL_FUNCTION("advapi32.dll", GetLengthSid, ANSWER(0), u32(void* sid));
OPTIONAL_FUNCTION("advapi32.dll", CopySid, ANSWER(0), i32(u32 length, void* target, void* source));
OPTIONAL_FUNCTION("advapi32.dll", FreeSid, ANSWER(nullptr), void*(void* sid));
OPTIONAL_FUNCTION("advapi32.dll", SetSecurityInfo, NOT_SUPPORTED, u32(void* handle, i32 kind, u32 parts, void* owner, void* group, void* acl, void* audit_acl));
OPTIONAL_FUNCTION("advapi32.dll", GetSecurityInfo, NOT_SUPPORTED, u32(void* handle, i32 kind, u32 parts, void** owner, void** group, void** acl, void** audit_acl, void** descriptor));
OPTIONAL_FUNCTION("advapi32.dll", SetEntriesInAclW, NOT_SUPPORTED, u32(u32 count, void* entries, void* old_acl, void** new_acl));
OPTIONAL_FUNCTION("advapi32.dll", SetEntriesInAclA, NOT_SUPPORTED, u32(u32 count, void* entries, void* old_acl, void** new_acl));
OPTIONAL_FUNCTION("advapi32.dll", BuildExplicitAccessWithNameA, optional_functions::do_nothing, void(void* entry, char* name, u32 rights, i32 mode, u32 inheritance));
OPTIONAL_FUNCTION("advapi32.dll", BuildExplicitAccessWithNameW, optional_functions::do_nothing, void(void* entry, VEM_UC* name, u32 rights, i32 mode, u32 inheritance));

// Shares, processes and their modules.
OPTIONAL_FUNCTION("netapi32.dll", NetShareGetInfo, ANSWER(optional_functions::kNoSuchShare), u32(VEM_UC* server, VEM_UC* share, u32 level, u8** information));
OPTIONAL_FUNCTION("psapi.dll", EnumProcesses, ANSWER(0), i32(u32* numbers, u32 size, u32* used));
OPTIONAL_FUNCTION("psapi.dll", EnumProcessModules, ANSWER(0), i32(void* process, void** modules, u32 size, u32* needed));
OPTIONAL_FUNCTION("psapi.dll", GetModuleBaseNameA, ANSWER(0), u32(void* process, void* module, char* name, u32 size));
OPTIONAL_FUNCTION("psapi.dll", GetModuleBaseNameW, ANSWER(0), u32(void* process, void* module, VEM_UC* name, u32 size));
OPTIONAL_FUNCTION("psapi.dll", GetModuleFileNameExA, ANSWER(0), u32(void* process, void* module, char* path, u32 size));
OPTIONAL_FUNCTION("psapi.dll", GetModuleFileNameExW, ANSWER(0), u32(void* process, void* module, VEM_UC* path, u32 size));
OPTIONAL_FUNCTION("psapi.dll", GetProcessMemoryInfo, ANSWER(0), i32(void* process, void* counters, u32 size));
OPTIONAL_FUNCTION("psapi.dll", GetModuleInformation, ANSWER(0), i32(void* process, void* module, void* information, u32 size));

// Performance counters.
OPTIONAL_FUNCTION("pdh.dll", PdhOpenQuery, NOT_SUPPORTED, u32(const VEM_UC* source, u64 user_data, void** query));
OPTIONAL_FUNCTION("pdh.dll", PdhCloseQuery, NOT_SUPPORTED, u32(void* query));
OPTIONAL_FUNCTION("pdh.dll", PdhCollectQueryData, NOT_SUPPORTED, u32(void* query));
OPTIONAL_FUNCTION("pdh.dll", PdhAddCounterA, NOT_SUPPORTED, u32(void* query, const char* path, u64 user_data, void** counter));
OPTIONAL_FUNCTION("pdh.dll", PdhAddCounterW, NOT_SUPPORTED, u32(void* query, const VEM_UC* path, u64 user_data, void** counter));
OPTIONAL_FUNCTION("pdh.dll", PdhRemoveCounter, NOT_SUPPORTED, u32(void* counter));
OPTIONAL_FUNCTION("pdh.dll", PdhGetRawCounterValue, NOT_SUPPORTED, u32(void* counter, u32* kind, void* value));
OPTIONAL_FUNCTION("pdh.dll", PdhGetFormattedCounterValue, NOT_SUPPORTED, u32(void* counter, u32 format, u32* kind, void* value));
OPTIONAL_FUNCTION("pdh.dll", PdhEnumObjectItemsW, NOT_SUPPORTED, u32(const VEM_UC* source, const VEM_UC* machine, const VEM_UC* object, VEM_UC* counters, u32* counters_size, VEM_UC* instances, u32* instances_size, u32 detail, u32 flags));
OPTIONAL_FUNCTION("pdh.dll", PdhEnumObjectItemsA, NOT_SUPPORTED, u32(const char* source, const char* machine, const char* object, char* counters, u32* counters_size, char* instances, u32* instances_size, u32 detail, u32 flags));
OPTIONAL_FUNCTION("pdh.dll", PdhMakeCounterPathW, NOT_SUPPORTED, u32(void* elements, VEM_UC* path, u32* size, u32 flags));
OPTIONAL_FUNCTION("pdh.dll", PdhMakeCounterPathA, NOT_SUPPORTED, u32(void* elements, char* path, u32* size, u32 flags));
OPTIONAL_FUNCTION("pdh.dll", PdhGetCounterTimeBase, NOT_SUPPORTED, u32(void* counter, i64* base));
OPTIONAL_FUNCTION("pdh.dll", PdhLookupPerfNameByIndexW, NOT_SUPPORTED, u32(const VEM_UC* machine, u32 index, VEM_UC* name, u32* size));
OPTIONAL_FUNCTION("pdh.dll", PdhLookupPerfNameByIndexA, NOT_SUPPORTED, u32(const char* machine, u32 index, char* name, u32* size));

// Memory, job objects and processors.
OPTIONAL_FUNCTION("kernel32.dll", GlobalMemoryStatusEx, ANSWER(0), i32(void* status));
OPTIONAL_FUNCTION("kernel32.dll", CreateJobObjectA, ANSWER(nullptr), void*(void* attributes, const char* name));
OPTIONAL_FUNCTION("kernel32.dll", CreateJobObjectW, ANSWER(nullptr), void*(void* attributes, const VEM_UC* name));
OPTIONAL_FUNCTION("kernel32.dll", AssignProcessToJobObject, ANSWER(0), i32(void* job, void* process));
OPTIONAL_FUNCTION("kernel32.dll", GetProcessAffinityMask, ANSWER(0), i32(void* process, u64* process_mask, u64* system_mask));
OPTIONAL_FUNCTION("kernel32.dll", SetProcessAffinityMask, ANSWER(0), i32(void* process, u64 mask));
OPTIONAL_FUNCTION("kernel32.dll", GetLogicalProcessorInformation, ANSWER(0), i32(void* information, u32* size));
OPTIONAL_FUNCTION("kernel32.dll", GetNativeSystemInfo, platform::system_info, void(platform::SystemInfo* information));

// Address space, file protection and network adapters.
OPTIONAL_FUNCTION("VemAdrReb.dll", NT_CleanAddressSpace, NOT_SUPPORTED, u32(u32 argument));
OPTIONAL_FUNCTION("sfc.dll", SfcIsFileProtected, ANSWER(0), i32(void* reserved, const VEM_UC* path));
OPTIONAL_FUNCTION("iphlpapi.dll", GetNetworkParams, NOT_SUPPORTED, u32(void* information, u32* size));
OPTIONAL_FUNCTION("iphlpapi.dll", GetAdaptersInfo, NOT_SUPPORTED, u32(void* information, u32* size));

// clang-format on

#undef NOT_SUPPORTED
#undef ANSWER
#undef OPTIONAL_FUNCTION
