// optional_system_functions.h
// No program's call leads here yet.
// Functions that only Windows has, in libraries that cannot be loaded here. Each is the constant
// that it answers where its library is missing: 0 or null from those that tell success by another
// value, "not supported" from those that answer an error number. What the library needs of these
// matters (processes, memory, processors) it asks of src/platform/.
#pragma once

#include "platform/error_numbers.h"
#include "platform/process.h"
#include "platform/types.h"

constexpr u32 kNoSuchShare = 2310;

// clang-format off

// Security descriptors.
constexpr i32 EqualSid(void*, void*) { return 0; }
constexpr i32 AddAce(void*, u32, u32, void*, u32) { return 0; }
constexpr i32 GetAce(void*, u32, void**) { return 0; }
constexpr i32 GetAclInformation(void*, void*, u32, i32) { return 0; }
constexpr i32 InitializeAcl(void*, u32, u32) { return 0; }
constexpr i32 AddAccessAllowedAce(void*, u32, u32, void*) { return 0; }
constexpr i32 InitializeSecurityDescriptor(void*, u32) { return 0; }
constexpr i32 SetSecurityDescriptorDacl(void*, i32, void*, i32) { return 0; }
constexpr i32 AllocateAndInitializeSid(void*, u8, u32, u32, u32, u32, u32, u32, u32, u32, void**) { return 0; }
constexpr u32 GetLengthSid(void*) { return 0; }
constexpr i32 CopySid(u32, void*, void*) { return 0; }
constexpr void* FreeSid(void*) { return nullptr; }
constexpr u32 SetSecurityInfo(void*, i32, u32, void*, void*, void*, void*) { return SYS_NOT_SUPPORTED; }
constexpr u32 GetSecurityInfo(void*, i32, u32, void**, void**, void**, void**, void**) { return SYS_NOT_SUPPORTED; }
constexpr u32 SetEntriesInAclW(u32, void*, void*, void**) { return SYS_NOT_SUPPORTED; }
constexpr u32 SetEntriesInAclA(u32, void*, void*, void**) { return SYS_NOT_SUPPORTED; }
constexpr void BuildExplicitAccessWithNameA(void*, char*, u32, i32, u32) {}
constexpr void BuildExplicitAccessWithNameW(void*, VEM_UC*, u32, i32, u32) {}

// Shares, processes and their modules.
constexpr u32 NetShareGetInfo(VEM_UC*, VEM_UC*, u32, u8**) { return kNoSuchShare; }
constexpr i32 EnumProcesses(u32*, u32, u32*) { return 0; }
constexpr i32 EnumProcessModules(void*, void**, u32, u32*) { return 0; }
constexpr u32 GetModuleBaseNameA(void*, void*, char*, u32) { return 0; }
constexpr u32 GetModuleBaseNameW(void*, void*, VEM_UC*, u32) { return 0; }
constexpr u32 GetModuleFileNameExA(void*, void*, char*, u32) { return 0; }
constexpr u32 GetModuleFileNameExW(void*, void*, VEM_UC*, u32) { return 0; }
constexpr i32 GetProcessMemoryInfo(void*, void*, u32) { return 0; }
constexpr i32 GetModuleInformation(void*, void*, void*, u32) { return 0; }

// Performance counters.
constexpr u32 PdhOpenQuery(const VEM_UC*, u64, void**) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhCloseQuery(void*) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhCollectQueryData(void*) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhAddCounterA(void*, const char*, u64, void**) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhAddCounterW(void*, const VEM_UC*, u64, void**) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhRemoveCounter(void*) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhGetRawCounterValue(void*, u32*, void*) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhGetFormattedCounterValue(void*, u32, u32*, void*) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhEnumObjectItemsW(const VEM_UC*, const VEM_UC*, const VEM_UC*, VEM_UC*, u32*, VEM_UC*, u32*, u32, u32) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhEnumObjectItemsA(const char*, const char*, const char*, char*, u32*, char*, u32*, u32, u32) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhMakeCounterPathW(void*, VEM_UC*, u32*, u32) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhMakeCounterPathA(void*, char*, u32*, u32) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhGetCounterTimeBase(void*, i64*) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhLookupPerfNameByIndexW(const VEM_UC*, u32, VEM_UC*, u32*) { return SYS_NOT_SUPPORTED; }
constexpr u32 PdhLookupPerfNameByIndexA(const char*, u32, char*, u32*) { return SYS_NOT_SUPPORTED; }

// Memory, job objects and processors.
constexpr i32 GlobalMemoryStatusEx(void*) { return 0; }
constexpr void* CreateJobObjectA(void*, const char*) { return nullptr; }
constexpr void* CreateJobObjectW(void*, const VEM_UC*) { return nullptr; }
constexpr i32 AssignProcessToJobObject(void*, void*) { return 0; }
constexpr i32 GetProcessAffinityMask(void*, u64*, u64*) { return 0; }
constexpr i32 SetProcessAffinityMask(void*, u64) { return 0; }
constexpr i32 GetLogicalProcessorInformation(void*, u32*) { return 0; }
inline void GetNativeSystemInfo(platform::SystemInfo* information) { platform::system_info(information); }

// Address space, file protection and network adapters.
constexpr u32 NT_CleanAddressSpace(u32) { return SYS_NOT_SUPPORTED; }
constexpr i32 SfcIsFileProtected(void*, const VEM_UC*) { return 0; }
constexpr u32 GetNetworkParams(void*, u32*) { return SYS_NOT_SUPPORTED; }
constexpr u32 GetAdaptersInfo(void*, u32*) { return SYS_NOT_SUPPORTED; }

// clang-format on
