// lookup_tables.h
// The library's own lookup cache (name_lookup_cache.h): a table of hosts and one of services, both
// searched from the start. New answers take the next place in turn; one that has expired is renewed
// where it stands. No lock is held while the system is asked.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "network/name_lookup_cache.h"
#include "platform/lock.h"

namespace network {

// The number is an IPv4 address or a port, in network byte order.
enum LookupStatus : u8 {
  LOOKUP_FREE = 0,
  LOOKUP_NAME_UNKNOWN = 1,    // a number without a name
  LOOKUP_NUMBER_UNKNOWN = 2,  // a name without a number
  LOOKUP_KNOWN = 3,           // name and number; of a host its canonical and fully qualified name
  LOOKUP_CANONICAL = 4,       // the canonical name of a host, not fully qualified
  LOOKUP_QUALIFIED = 5,       // the fully qualified name, not the canonical one
  LOOKUP_ALIAS = 6,           // another name of a host
};

struct LookupAnswer {
  LookupStatus status;
  VEM_UC name[60];
  u32 number;
  i64 expiry;  // seconds since 1970
};

// How the lookups of one direction speak in the trace.
struct LookupWords {
  const VEM_UC* operation;
  const VEM_UC* found;  // this and the next ones are formats
  const VEM_UC* retrying;
  const VEM_UC* got;
  const VEM_UC* not_found;
  const VEM_UC* slow;
};

struct LookupKind {
  i32 unknown;     // the code for what the system does not know
  u32 name_units;  // of the names that are kept, with the terminator
  const VEM_UC* name;
  const VEM_UC* overflow;
  LookupWords number_of_name;
  LookupWords name_of_number;
};

class LookupTable {
 public:
  struct Place {
    u32 position;
    LookupAnswer answer;
  };
  using Matches = std::function<bool(const LookupAnswer& answer)>;

  explicit LookupTable(const LookupKind& its_kind) : kind(its_kind) {}

  std::optional<Place> find(const Matches& matches);
  // Into the place of the old answer when it is still there, else into the next one.
  void keep(const LookupAnswer& answer, const std::optional<Place>& old, const Matches& matches,
            const VEM_UC* operation);
  void flush();
  // The next lookups renew what they have answered with that number.
  void expire(u32 number);

  const LookupKind& kind;
  platform::Lock lock = {};
  std::unique_ptr<LookupAnswer[]> answers GUARDED_BY(lock);
  u32 size GUARDED_BY(lock) = 0;
  u32 next GUARDED_BY(lock) = 0;

  // Seconds that answers are kept: good ones, names without a number, numbers without a name.
  std::atomic<u32> lifetime{0};
  std::atomic<u32> number_retry{0};
  std::atomic<u32> name_retry{0};
};

}  // namespace network

class NIHSL final : public NIHSI {
 public:
  NIHSL();
  i32 init(u32 index_size, u32 host_lifetime, u32 host_address_retry, u32 host_name_retry,
           u32 service_lifetime, u32 service_number_retry, u32 service_name_retry) override;
  i32 getHostAddr(const VEM_UC* host, u32* address, NiLookupMode mode) override;
  i32 getHostName(u32 address, VEM_UC* buffer, u32 length, bool fully_qualified,
                  NiLookupMode mode) override;
  i32 getServNo(const VEM_UC* service, u16* port, NiLookupMode mode) override;
  i32 getServName(u16 port, VEM_UC* buffer, u32 length, NiLookupMode mode) override;
  i32 setIndexSize(u32 index_size) override;
  u32 getIndexSize() override;
  i32 setRetryTimeout(u32 seconds) override;
  u32 getRetryTimeout() override;
  i32 flush() override;
  i32 dump(VEM_UC* buffer, u32* length) override;
  i32 forgetPeer(u32 address, u16 port) override;

 private:
  // An answer of the system. A service has one name only.
  struct SystemAnswer {
    std::u16string canonical_name;
    std::u16string qualified_name;
    u32 number = 0;
  };

  // Entry: the system's record, hostentU or serventU.
  template <class Entry>
  i32 number_of(network::LookupTable& table, const VEM_UC* name, u32* number, NiLookupMode mode);
  template <class Entry>
  i32 name_of(network::LookupTable& table, u32 number, const VEM_UC* number_text, bool qualified,
              VEM_UC* buffer, u32 length, NiLookupMode mode);
  template <class Entry, class Key>
  i32 ask_system(const network::LookupWords& words, Key key, const VEM_UC* key_text,
                 SystemAnswer* answer);
  bool read(const hostentU& entry, const VEM_UC* operation, SystemAnswer* answer);
  bool read(const serventU& entry, const VEM_UC* operation, SystemAnswer* answer);
  void trace_entry(const hostentU& entry) { dumpHostent(&entry); }
  void trace_entry(const serventU& entry) { dumpServent(&entry); }
  i32 dump_table(network::LookupTable& table, const VEM_UC* header, VEM_UC* buffer, u32* used,
                 u32 capacity);

  network::LookupTable hosts_;
  network::LookupTable services_;
};
