#include <arpa/inet.h>
#include <netdb.h>
#include <strings.h>
#include <unistd.h>

#include <cerrno>
#include <new>
#include <type_traits>
#include <vector>

#include "platform/error_numbers.h"
#include "platform/names.h"
#include "platform/posix_services.h"
#include "platform/posix_socket_errors.h"
#include "platform/services.h"
#include "platform/sockets.h"

namespace platform {
namespace {

int system_family(i32 family) { return family == SI_AF_INET6 ? AF_INET6 : AF_INET; }

// h_errno counts its four answers from 1 in the order of WSAHOST_NOT_FOUND and the next three.
i32 lookup_error(int resolver_error) {
  const bool known = resolver_error >= HOST_NOT_FOUND && resolver_error <= NO_DATA;
  return known ? WSAHOST_NOT_FOUND + resolver_error - HOST_NOT_FOUND : WSANO_RECOVERY;
}

std::vector<std::string> texts_of(char** list) {
  std::vector<std::string> texts;
  for (; list != nullptr && *list != nullptr; list++) texts.emplace_back(*list);
  return texts;
}

void copy_entry(const hostent& host, HostEntry* entry) {
  entry->name = host.h_name;
  entry->aliases = texts_of(host.h_aliases);
  entry->family = host.h_addrtype == AF_INET6 ? SI_AF_INET6 : SI_AF_INET;
  entry->addresses.clear();
  for (char** address = host.h_addr_list; *address != nullptr; address++) {
    entry->addresses.emplace_back(*address, static_cast<std::size_t>(host.h_length));
  }
}

void copy_entry(const servent& service, ServiceEntry* entry) {
  entry->name = service.s_name;
  entry->aliases = texts_of(service.s_aliases);
  entry->port = static_cast<u16>(service.s_port);
  entry->protocol = service.s_proto;
}

// Repeats a reentrant lookup with a larger buffer until its answer fits.
template <typename Record, typename Lookup, typename Entry>
i32 look_up(Lookup lookup, Entry* entry) try {
  constexpr int kNothingFound = std::is_same_v<Record, servent> ? NO_DATA : HOST_NOT_FOUND;
  std::vector<char> buffer(1024);
  for (;;) {
    Record record;
    Record* result = nullptr;
    int resolver_error = kNothingFound;
    const int code = lookup(&record, buffer.data(), buffer.size(), &result, &resolver_error);
    if (code == ERANGE) {
      buffer.resize(buffer.size() * 2);
      continue;
    }
    // What was never asked is not unknown.
    if (is_shortage(code)) return socket_error(code);
    if (code != 0 || result == nullptr) return lookup_error(resolver_error);
    copy_entry(*result, entry);
    return 0;
  }
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
}

// What this host calls itself is often known to no name service, as in a container, or not yet.
i32 describe_own_host(const char* name, HostEntry* entry) try {
  std::vector<u32> addresses;
  if (interface_addresses(&addresses) == WSAENOBUFS) return WSAENOBUFS;
  if (addresses.empty()) addresses.push_back(htonl(INADDR_LOOPBACK));
  *entry = {.name = name, .family = SI_AF_INET};
  for (const u32 address : addresses) {
    entry->addresses.emplace_back(reinterpret_cast<const char*>(&address), sizeof address);
  }
  return 0;
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
}

bool is_own_name(const char* name) {
  std::string own;
  return own_host_name(&own) && strcasecmp(own.c_str(), name) == 0;
}

}  // namespace

i32 posix_host_by_name(const char* name, i32 family, HostEntry* entry) {
  const i32 error = look_up<hostent>(
      [=](hostent* record, char* buffer, std::size_t size, hostent** result, int* code) {
        return gethostbyname2_r(name, system_family(family), record, buffer, size, result, code);
      },
      entry);
  const bool found_nothing = error >= WSAHOST_NOT_FOUND && error <= WSANO_DATA;
  return found_nothing && family == SI_AF_INET && is_own_name(name) ? describe_own_host(name, entry)
                                                                    : error;
}

i32 posix_host_by_address(const void* address, i32 length, i32 family, HostEntry* entry) {
  return look_up<hostent>(
      [=](hostent* record, char* buffer, std::size_t size, hostent** result, int* error) {
        return gethostbyaddr_r(address, static_cast<socklen_t>(length), system_family(family),
                               record, buffer, size, result, error);
      },
      entry);
}

i32 posix_service_by_name(const char* name, const char* protocol, ServiceEntry* entry) {
  return look_up<servent>(
      [=](servent* record, char* buffer, std::size_t size, servent** result, int*) {
        return getservbyname_r(name, protocol, record, buffer, size, result);
      },
      entry);
}

i32 posix_service_by_port(u16 port, const char* protocol, ServiceEntry* entry) {
  return look_up<servent>(
      [=](servent* record, char* buffer, std::size_t size, servent** result, int*) {
        return getservbyport_r(port, protocol, record, buffer, size, result);
      },
      entry);
}

bool posix_own_host_name(std::string* name) try {
  char buffer[256];
  if (gethostname(buffer, sizeof buffer) != 0) return false;
  buffer[sizeof buffer - 1] = '\0';
  *name = buffer;
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

}  // namespace platform
