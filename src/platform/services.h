// services.h
// What has to be steered in a test (time, names, environment, libraries) goes through one record.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

namespace platform {

struct HostEntry {
  std::string name;
  std::vector<std::string> aliases;
  i32 family = 0;                      // SI_AF_INET or SI_AF_INET6 (sockets.h)
  std::vector<std::string> addresses;  // raw bytes in network order
};
struct ServiceEntry {
  std::string name;
  std::vector<std::string> aliases;
  u16 port = 0;  // in network byte order
  std::string protocol;
};

enum EventType : u16 { EVENT_ERROR = 1, EVENT_WARNING = 2, EVENT_INFORMATION = 4 };

// An account of a Windows domain, or the domain itself.
struct Account {
  enum Kind { kUser, kDomain, kOther };
  std::string name;
  std::string domain;
  std::vector<u8> sid;  // the security identifier as it is stored
  Kind kind = kOther;
};
enum class UserLookup { kFound, kNoToken, kNoTokenUser, kNoName };

struct HeapFigures {  // in bytes
  u64 taken;          // from the system
  u64 used;           // by the program
};

// The library calls the functions of the same names, whose headers hold the contracts; they go
// through this record. A test stores its own function in a slot while no other thread runs.
struct Services {
  i64 (*wall_clock_ns)();                // since 1970
  i64 (*monotonic_ns)();                 // never set back
  void (*sleep_until_ns)(i64 deadline);  // on the monotonic clock, whole in spite of signals
  const char* (*environment)(const char* name);  // null when not set
  void* (*open_library)(const char* name);       // null: see last_system_error
  void* (*library_function)(void* library, const char* name);
  bool (*close_library)(void* library);
  i32 (*host_by_name)(const char* name, i32 family, HostEntry* entry);  // 0 or a WSA number
  i32 (*host_by_address)(const void* address, i32 length, i32 family, HostEntry* entry);
  i32 (*service_by_name)(const char* name, const char* protocol, ServiceEntry* entry);
  i32 (*service_by_port)(u16 port, const char* protocol, ServiceEntry* entry);
  bool (*own_host_name)(std::string* name);
  void (*log_event)(EventType type, const char* source, const char* text);  // to the system's log
  bool (*ask_process)(const char* name, std::span<const u8> request, std::span<u8> answer);
  HeapFigures (*heap_figures)();
  void (*random_bytes)(std::span<u8> bytes);
  // This system belongs to no domain, so these two find nothing. A name is "DOMAIN\user" or
  // "DOMAIN".
  UserLookup (*process_user)(Account* account);
  bool (*account_by_name)(const char* name, Account* account);
};
extern Services services;

}  // namespace platform
