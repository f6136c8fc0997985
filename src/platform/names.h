// names.h
// Hosts and services by name and by number. A lookup may block for as long as the resolver takes.
// It answers 0 and fills the entry, or a SocketError: WSAHOST_NOT_FOUND and WSANO_DATA are final;
// after the others, as WSATRY_AGAIN, WSAEMFILE and WSAENOBUFS (no memory), the same call may
// succeed later. The own host's name always has an address: an interface's where no name service
// knows it, else 127.0.0.1.
#pragma once

#include <string>

#include "platform/services.h"
#include "platform/types.h"

namespace platform {

inline i32 host_by_name(const char* name, i32 family, HostEntry* entry) {
  return services.host_by_name(name, family, entry);
}
inline i32 host_by_address(const void* address, i32 length, i32 family, HostEntry* entry) {
  return services.host_by_address(address, length, family, entry);
}
inline i32 service_by_name(const char* name, const char* protocol, ServiceEntry* entry) {
  return services.service_by_name(name, protocol, entry);
}
inline i32 service_by_port(u16 port, const char* protocol, ServiceEntry* entry) {
  return services.service_by_port(port, protocol, entry);
}
inline bool own_host_name(std::string* name) { return services.own_host_name(name); }

}  // namespace platform
