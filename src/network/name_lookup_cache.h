// name_lookup_cache.h
// Host names and IPv4 addresses, service names and TCP ports, each way. The answers of the system's
// resolver, failed ones too, are kept for a limited time in one cache that the whole process
// shares.
//
// Addresses and ports are in network byte order. A buffer's length counts its units; a name is
// copied only when it fits with its terminator, else the answer is NIETOO_SMALL.
#pragma once

#include "network/network_records.h"

struct hostentU;
struct serventU;

enum NiLookupMode : u32 {
  NI_LOOKUP = 0,             // asks the system for what the cache does not hold
  NI_LOOKUP_CACHE_ONLY = 1,  // never waits for the system; for trace lines
};

// ---- Lookups ---------------------------------------------------------------------------------
// Without a name the loopback address. A dotted address is taken as it is.
i32 NiHsiGetHostAddr(const VEM_UC* host, u32* address, NiLookupMode mode);
// Without an address "localhost". When the name cannot be had, the buffer gets the dotted address
// and the answer says why.
i32 NiHsiGetHostName(const u32* address, VEM_UC* buffer, u32 length, bool fully_qualified,
                     NiLookupMode mode);
// A decimal number below 65536 is taken as it is.
i32 NiHsiGetServNo(const VEM_UC* service, u16* port, NiLookupMode mode);
// When the name cannot be had, the buffer gets the number and the answer says why.
i32 NiHsiGetServName(u16 port, VEM_UC* buffer, u32 length, NiLookupMode mode);

// ---- The cache -------------------------------------------------------------------------------
// What the lookups ask. lookup_tables.h holds the library's own cache; another can be installed in
// its place with NiHslSet.
class NIHSI {
 public:
  using TimeFunc = u32 (*)();  // a clock in microseconds

  // Times are in seconds: how long the answers for hosts and services are kept, and how long a
  // failure is, by what was asked for. NIEINTERN when the tables exist already.
  // Callers rely on: a time of 0 stands for a day.
  virtual i32 init(u32 index_size, u32 host_lifetime, u32 host_address_retry, u32 host_name_retry,
                   u32 service_lifetime, u32 service_number_retry, u32 service_name_retry) = 0;
  virtual ~NIHSI() = default;
  virtual i32 getHostAddr(const VEM_UC* host, u32* address, NiLookupMode mode) = 0;
  virtual i32 getHostName(u32 address, VEM_UC* buffer, u32 length, bool fully_qualified,
                          NiLookupMode mode) = 0;
  virtual i32 getServNo(const VEM_UC* service, u16* port, NiLookupMode mode) = 0;
  virtual i32 getServName(u16 port, VEM_UC* buffer, u32 length, NiLookupMode mode) = 0;
  virtual i32 setIndexSize(u32 index_size) = 0;  // entries of each table; forgets every answer
  virtual u32 getIndexSize() = 0;
  virtual i32 setRetryTimeout(u32 seconds) = 0;  // all four
  virtual u32 getRetryTimeout() = 0;
  // Calls of the system that take longer than so many milliseconds are traced; 0 times none.
  virtual i32 setTraceLimit(u32 milliseconds);
  virtual u32 getTraceLimit();
  virtual i32 setTimeFunc(TimeFunc function);  // null: whole seconds of the system's clock
  virtual TimeFunc getTimeFunc();
  virtual i32 flush() = 0;
  // The tables as text. *length: units of the buffer; becomes the length of the text.
  virtual i32 dump(VEM_UC* buffer, u32* length) = 0;
  // The next lookups of the names that have led there ask the system again: a host that cannot be
  // reached may have moved.
  virtual i32 forgetPeer(u32 address, u16 port) = 0;

  // The fully qualified name if there is one.
  virtual const VEM_UC* fqHostName(const hostentU* entry);
  // Appends a text to the *used units of a buffer: 0, or NIETOO_SMALL and nothing changes.
  virtual i32 appendText(const VEM_UC* text, VEM_UC* buffer, u32* used, u32 capacity);
  virtual i32 dumpHostent(const hostentU* entry);  // into the trace
  virtual i32 dumpServent(const serventU* entry);
  virtual u32 timeMs();
  virtual u32 timeDiff(u32 start, u32 end);  // milliseconds between two answers of timeMs

 private:
  std::atomic<u32> trace_limit_{0};
  std::atomic<TimeFunc> time_func_{nullptr};
};

// kind 0 or 1. NI_ALREADY when there is a cache; a cache whose tables cannot be had is made all the
// same and keeps nothing.
i32 NiHslInit(u32 kind, u32 index_size, u32 host_lifetime, u32 host_address_retry,
              u32 host_name_retry, u32 service_lifetime, u32 service_number_retry,
              u32 service_name_retry);
void NiHslExit();
i32 NiHslSet(NIHSI* cache);  // made with new; NiHslExit deletes it

// Of the process's cache, as above. NI_ALREADY, or 0 from the questions, when there is none.
i32 NiHslSetIndexSize(u32 index_size);
u32 NiHslGetIndexSize();
i32 NiHslSetRetryTimeout(u32 seconds);
u32 NiHslGetRetryTimeout();
i32 NiHslSetTraceLimit(u32 milliseconds);
u32 NiHslGetTraceLimit();
i32 NiHslSetTimeFunc(NIHSI::TimeFunc function);
NIHSI::TimeFunc NiHslGetTimeFunc();
i32 NiHslFlush();
i32 NiHslDump(VEM_UC* buffer, u32* length);
i32 NiHslForgetPeer(u32 address, u16 port);

namespace network {

// NiHslInit with the values of a start of the layer.
i32 init_lookup_cache();

}  // namespace network
