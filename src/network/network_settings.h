// network_settings.h
// Settings of the whole layer, by number.
#pragma once

#include "network/network_records.h"

// The buffered layer adds NIBUF_HEAP_LIMIT.
enum NiParam : u8 {
  NIP_PORTRANGE = 1,       // switch: searches for a free port use the next two
  NIP_MAXPORT = 2,         // the highest port of such a search
  NIP_MINPORT = 3,         // and the lowest
  NIP_BUF_OPCOD = 4,       // lookup cache: 0 writes it into the trace, 1 empties it
  NIP_BUF_INDEXSIZE = 5,   // entries of the lookup cache
  NIP_VERSION = 6,         // read only
  NIP_BUF_RETRYTIME = 7,   // seconds until a failed lookup is tried again
  NIP_IGNORED = 8,         // Callers rely on: may be set, without any effect
  NIP_FRAGTEST = 9,        // test: most bytes that one read or write moves; 0 is off
  NIP_CONNLOCAL = 10,      // switch: local-domain sockets on the own host
  NIP_UDS_PATH = 11,       // their path, with %d for the port
  NIP_QUEUE_LEN = 12,      // connections that may wait at a listening handle
  NIP_QTEST = 13,          // test: two packed numbers, 1..100 and above 0
  NIP_LOCAL_ADDR = 14,     // address that outgoing connections bind to
  NIP_DNS_TRC_LIMIT = 15,  // milliseconds from which on a lookup is traced as slow
  NIP_DNS_TIME_FUNC = 16,  // clock that times the lookups
  NIP_TRACE_ALL = 17,      // switch: new handles start with their own trace on
};

// What the rest of the layer reads of them (the fragment test: ni_fragment_limit, new handles'
// trace: ni_trace_all_default).
struct NiSettings {
  std::atomic<bool> port_range{false};
  std::atomic<u16> max_port{1023};
  std::atomic<u16> min_port{0};
  std::atomic<bool> local_domain{true};
  std::atomic<i32> queue_length{20};
  std::atomic<u32> local_address{0};
};
extern NiSettings ni_settings;

// The record holds number, type and value. A get fills in value and type, except for NIP_UDS_PATH:
// there the record brings a buffer of kUdsPathUnits.
constexpr u32 kUdsPathUnits = 107;
i32 NiSetParamEx(NI_PARAM_T* param);
i32 NiGetParamEx(NI_PARAM_T* param);
i32 NiSetParam(u8 param, u32 value);
i32 NiGetParam(u8 param);  // the value, or NIEINVAL

// ---- Values of parameter records -------------------------------------------------------------
namespace network {

// The number that a record brings, in whichever way its type says.
u32 number_in(const NI_PARAM_T& param);

// Puts a number into a record with its type, or where a record of type NI_TYPE_REFERENCE points to
// a u32. Answers 0.
i32 give_number(NI_PARAM_T* param, NiParamType type, u32 number);

}  // namespace network
