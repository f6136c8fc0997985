#include "host/host_lookup.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <vector>

#include "platform/error_numbers.h"
#include "platform/platform.h"
#include "platform/sockets.h"
#include "text/c_runtime_text16.h"

using platform::HostEntry;
using platform::ServiceEntry;

namespace {

constexpr char kModule[] = "nlsui_netdb";  // where the reports of texts that do not fit come from

// ---- What is asked for -----------------------------------------------------------------------
// Each lookup answers 0 or an error number. `function` and `array` stand in a report.

// A name as UTF-8 in n bytes; null stays null.
class SystemName {
 public:
  SystemName(const VEM_UC* name, std::size_t n, const char* limit, const char* function,
             const char* array)
      : is_null_(name == nullptr) {
    if (is_null_) return;
    const int length =
        nlsui_U16ToUtf8Chk(text_, name, n, kModule, __LINE__, function, array, limit);
    fits_ = length >= 0 && length < static_cast<int>(n);
  }
  bool fits() const { return fits_; }
  const char* get() const { return is_null_ ? nullptr : text_; }

 private:
  char text_[MAX_HOSTNAME_LN];
  const bool is_null_;
  bool fits_ = true;
};

i32 find_host(const VEM_UC* name, const char* function, const char* array, HostEntry* entry) try {
  const SystemName wanted(name, MAX_HOSTNAME_LN, "MAX_HOSTNAME_LN", function, array);
  if (!wanted.fits()) return RT_ENAMETOOLONG;
  if (wanted.get() != nullptr) return platform::host_by_name(wanted.get(), SI_AF_INET, entry);
  std::string own;
  if (!platform::own_host_name(&own)) return WSANO_RECOVERY;
  return platform::host_by_name(own.c_str(), SI_AF_INET, entry);
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
}

i32 find_host(const void* address, i32 length, i32 family, HostEntry* entry) try {
  return platform::host_by_address(address, length, family, entry);
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
}

i32 find_service(const VEM_UC* name, const VEM_UC* protocol, const char* function,
                 const char* name_array, const char* protocol_array, ServiceEntry* entry) try {
  const SystemName wanted(name, MAX_SERVNAME_LN, "MAX_SERVNAME_LN", function, name_array);
  const SystemName over(protocol, MAX_SERVPROTONAME_LN, "MAX_SERVPROTONAME_LN", function,
                        protocol_array);
  if (!wanted.fits() || !over.fits()) return RT_ENAMETOOLONG;
  if (wanted.get() == nullptr) return WSANO_DATA;
  return platform::service_by_name(wanted.get(), over.get(), entry);
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
}

i32 find_service(i32 port, const VEM_UC* protocol, const char* function, const char* array,
                 ServiceEntry* entry) try {
  const SystemName over(protocol, MAX_SERVPROTONAME_LN, "MAX_SERVPROTONAME_LN", function, array);
  if (!over.fits()) return RT_ENAMETOOLONG;
  return platform::service_by_port(static_cast<u16>(port), over.get(), entry);
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
}

// ---- Results ---------------------------------------------------------------------------------
// All texts and addresses of a result lie in one buffer. In that of an _r form they take what they
// need; in a buffer of our own each text has a place of fixed size.

struct Place {
  const char* array;  // this and the next stand in reports
  const char* length_name;
  std::size_t length;  // in units; 0: what the text needs
};
struct Layout {
  const char* function;
  Place name;
  Place alias;
  Place protocol;
  const char* aliases;  // null: a result leaves out what its lists cannot hold, else it fails
};

constexpr Place kNeeded = {"(VEM_UTF16 *)pBuffer", "strLen", 0};
constexpr Layout needed_layout(const char* function) {
  return {.function = function, .name = kNeeded, .alias = kNeeded, .protocol = kNeeded};
}
constexpr Layout kHostNeeded = needed_layout("convertToHostent_rU");
constexpr Layout kServiceNeeded = needed_layout("convertToServent_rU");
constexpr Layout kHostLayout = {
    .function = "gethostbynameU",
    .name = {"h_name_buf", "MAX_HOSTNAME_LN", MAX_HOSTNAME_LN},
    .alias = {"&h_aliases_buf[i*MAX_HOSTNAME_LN]", "MAX_HOSTNAME_LN", MAX_HOSTNAME_LN},
    .aliases = "h_aliases_buf"};
constexpr Layout service_layout(const char* function) {
  return {.function = function,
          .name = {"s_name_buf", "MAX_SERVNAME_LN", MAX_SERVNAME_LN},
          .alias = {"&s_aliases_buf[i * MAX_SERVNAME_LN]", "MAX_SERVNAME_LN", MAX_SERVNAME_LN},
          .protocol = {"s_proto_buf", "MAX_SERVPROTONAME_LN", MAX_SERVPROTONAME_LN},
          .aliases = "s_aliases_buf"};
}

class ResultBuffer {
 public:
  ResultBuffer(void* buffer, int length, const Layout& layout)
      : layout_(layout),
        position_(reinterpret_cast<std::uintptr_t>(buffer)),
        end_(position_ + static_cast<std::uintptr_t>(std::max(length, 0))) {}

  // 0, or why something could not be put.
  i32 error() const { return error_; }

  void put_addresses(const std::vector<std::string>& addresses, u8* (&list)[MAX_ADDRESSES]) {
    align(8);
    const std::size_t count =
        count_in_list(addresses.size(), MAX_ADDRESSES, "MAX_ADDRESSES", "h_addr_list_buf");
    for (std::size_t i = 0; i < count; i++) {
      list[i] = static_cast<u8*>(reserve(addresses[i].size()));
      if (error_ == 0) std::memcpy(list[i], addresses[i].data(), addresses[i].size());
    }
    list[count] = nullptr;
  }

  void put_aliases(const std::vector<std::string>& aliases, VEM_UC* (&list)[MAX_ALIASES]) {
    const std::size_t count =
        count_in_list(aliases.size(), MAX_ALIASES, "MAX_ALIASES", layout_.aliases);
    for (std::size_t i = 0; i < count; i++) list[i] = put_text(aliases[i], layout_.alias);
    list[count] = nullptr;
  }

  // Null for an empty text.
  VEM_UC* put_text(const std::string& text, const Place& place) {
    if (text.empty()) return nullptr;
    // UTF-8 never has fewer bytes than UTF-16 has units.
    const std::size_t length = place.length != 0 ? place.length : text.size() + 1;
    align(alignof(VEM_UC));
    auto* units = static_cast<VEM_UC*>(reserve(length * sizeof(VEM_UC)));
    if (error_ != 0) return nullptr;
    const int count = nlsui_Utf8ToU16Chk(units, text.c_str(), length, kModule, __LINE__,
                                         layout_.function, place.array, place.length_name);
    if (count < 0) error_ = RT_EILSEQ;
    if (count == static_cast<int>(length)) error_ = RT_ENAMETOOLONG;
    return units;
  }

 private:
  // One entry of a list is the null at its end.
  std::size_t count_in_list(std::size_t count, std::size_t size, const char* size_name,
                            const char* array) {
    if (count < size) return count;
    if (layout_.aliases != nullptr) {
      nlsui_arrayTooSmall(size_name, layout_.function, array, kModule, __LINE__);
      error_ = RT_ENAMETOOLONG;
    }
    return size - 1;
  }

  void align(std::uintptr_t alignment) {
    position_ = (position_ + alignment - 1) & ~(alignment - 1);
  }

  void* reserve(std::size_t size) {
    if (error_ == 0 && (position_ > end_ || size > end_ - position_)) error_ = ERANGE;
    if (error_ != 0) return nullptr;
    void* place = reinterpret_cast<void*>(position_);
    position_ += size;
    return place;
  }

  const Layout& layout_;
  std::uintptr_t position_;
  const std::uintptr_t end_;
  i32 error_ = 0;
};

i32 convert(const HostEntry& entry, const Layout& layout, hostentU* result, void* buffer,
            int length) {
  ResultBuffer out(buffer, length, layout);
  out.put_addresses(entry.addresses, result->h_addr_list);
  result->h_name = out.put_text(entry.name, layout.name);
  out.put_aliases(entry.aliases, result->h_aliases);
  result->h_addrtype = entry.family;
  result->h_length = entry.addresses.empty() ? 0 : static_cast<i32>(entry.addresses[0].size());
  return out.error();
}

i32 convert(const ServiceEntry& entry, const Layout& layout, serventU* result, void* buffer,
            int length) {
  ResultBuffer out(buffer, length, layout);
  result->s_name = out.put_text(entry.name, layout.name);
  out.put_aliases(entry.aliases, result->s_aliases);
  result->s_proto = out.put_text(entry.protocol, layout.protocol);
  result->s_port = static_cast<i16>(entry.port);
  return out.error();
}

template <typename Record, std::size_t name_length, std::size_t other_bytes>
struct LastResult {
  Record record;
  alignas(8) char buffer[MAX_ALIASES * name_length * sizeof(VEM_UC) + other_bytes];
};
constexpr std::size_t kProtocolBytes = MAX_SERVPROTONAME_LN * sizeof(VEM_UC);
LastResult<hostentU, MAX_HOSTNAME_LN, MAX_ADDRESSES * MAX_IPADDR_LN> last_host;
LastResult<serventU, MAX_SERVNAME_LN, kProtocolBytes> last_service_by_name;
LastResult<serventU, MAX_SERVNAME_LN, kProtocolBytes> last_service_by_port;
thread_local constinit i32 last_error = 0;

template <typename Entry, typename Last>
auto* keep(i32 error, const Entry& entry, const Layout& layout, Last* last) {
  if (error == 0) error = convert(entry, layout, &last->record, last->buffer, sizeof last->buffer);
  last_error = error;
  return error == 0 ? &last->record : nullptr;
}

template <typename Entry, typename Record>
Record* give(i32 found, const Entry& entry, const Layout& layout, Record* result, void* buffer,
             int length, u32* error) {
  if (found == 0) found = convert(entry, layout, result, buffer, length);
  if (found == 0) return result;
  *error = static_cast<u32>(found);
  return nullptr;
}

}  // namespace

i32 lookup_error() { return last_error; }

hostentU* gethostbynameU(const VEM_UC* name) {
  HostEntry entry;
  const i32 error = find_host(name, "gethostbynameU", "cname", &entry);
  return keep(error, entry, kHostLayout, &last_host);
}

hostentU* gethostbyaddrU(const void* address, i32 length, i32 family) {
  HostEntry entry;
  const i32 error = find_host(address, length, family, &entry);
  return keep(error, entry, kHostLayout, &last_host);
}

serventU* getservbynameU(const VEM_UC* name, const VEM_UC* protocol) {
  ServiceEntry entry;
  const i32 error = find_service(name, protocol, "getservbynameU", "cname", "cproto", &entry);
  return keep(error, entry, service_layout("getservbynameU"), &last_service_by_name);
}

serventU* getservbyportU(i32 port, const VEM_UC* protocol) {
  ServiceEntry entry;
  const i32 error = find_service(port, protocol, "getservbyportU", "s_proto_char", &entry);
  return keep(error, entry, service_layout("getservbyportU"), &last_service_by_port);
}

hostentU* gethostbyname_rU(const VEM_UC* name, hostentU* result, void* buffer, int length,
                           u32* error) {
  HostEntry entry;
  const i32 found = find_host(name, "gethostbyname_rU", "pSysName", &entry);
  return give(found, entry, kHostNeeded, result, buffer, length, error);
}

hostentU* gethostbyaddr_rU(const void* address, i32 address_length, i32 family, hostentU* result,
                           void* buffer, int length, u32* error) {
  HostEntry entry;
  const i32 found = find_host(address, address_length, family, &entry);
  return give(found, entry, kHostNeeded, result, buffer, length, error);
}

serventU* getservbyname_rU(const VEM_UC* name, const VEM_UC* protocol, serventU* result,
                           void* buffer, int length, u32* error) {
  ServiceEntry entry;
  const i32 found =
      find_service(name, protocol, "getservbyname_rU", "pSysName", "pSysProto", &entry);
  return give(found, entry, kServiceNeeded, result, buffer, length, error);
}

serventU* getservbyport_rU(i32 port, const VEM_UC* protocol, serventU* result, void* buffer,
                           int length, u32* error) {
  ServiceEntry entry;
  const i32 found = find_service(port, protocol, "getservbyport_rU", "pSysProto", &entry);
  return give(found, entry, kServiceNeeded, result, buffer, length, error);
}
