// test_mechanism.h
// A GSS-API library that protects nothing and does what a test tells it: for all that Kerberos
// cannot be made to do. It is built three times:
//
//   libtest_mechanism.so          gss_wrap and the other names of version 2
//   libtest_mechanism_v1.so       gss_seal, gss_unseal, gss_sign and gss_verify in place of four
//   libtest_mechanism_adapter.so  an adapter library: vemqap_init_adapter and vemgss_ names
//
// Names are plain text, and exported_name when exported. A context token is its leg's number, the
// number of legs, the flags and the sender's name. A wrapped message is a count of 4 bytes and the
// data XOR 5A; a MIC is the count and a CRC. A count out of order is reported as Kerberos does: by
// a supplementary status, and with the data.
#pragma once

#include <string>

#include "security/gss_interface.h"

namespace stand_in {

constexpr char kPlainMechanism[] = "libtest_mechanism.so";
constexpr char kVersion1Mechanism[] = "libtest_mechanism_v1.so";
constexpr char kAdapterMechanism[] = "libtest_mechanism_adapter.so";

inline constexpr auto kKerberosOid = encoded_oid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02");
inline constexpr auto kPrincipalNameOid = encoded_oid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02\x01");

// As every mechanism exports a name: 04 01, the mechanism and the name, each behind its length.
inline std::string exported_name(std::string_view name) {
  constexpr std::string_view kHead("\4\1\0\x0B\6\x09\x2A\x86\x48\x86\xF7\x12\1\2\2\0\0", 17);
  const auto length = static_cast<u16>(name.size());
  std::string exported(kHead);
  exported += {static_cast<char>(length >> 8), static_cast<char>(length)};
  return exported += name;
}

// Each library exports one, named test_mechanism.
struct TestMechanism {
  gss_OID_set_desc mechanisms = {1, &kKerberosOid};
  gss_OID displayed_name_type = &kPrincipalNameOid;

  // Whom the default credentials stand for.
  const char* initiator = "alice";
  const char* acceptor = "server";

  int legs = 2;  // tokens of an establishment; one without mutual authentication
  u32 refused_flags = 0;
  bool confidential = true;  // what wrapping and unwrapping report

  u32 clock = 0;                                // seconds; it stands until the test moves it
  u32 context_lifetime = 36000;                 // of new contexts
  u32 credentials_lifetime = GSS_C_INDEFINITE;  // what is left of it; 0: expired

  // The next call of this function, such as "wrap", fails, after so many that still succeed.
  const char* failing_call = nullptr;
  int calls_before_failure = 0;
  GssStatus failure = {GSS_S_FAILURE, 42};

  // What the adapter library says of itself.
  u32 adapter_id = 77;
  const char* adapter_text = "Test adapter";
  const char* short_name = "test";
  bool integrity = true;
  bool privacy = true;
  bool contexts_may_move = true;

  // For the test to read.
  int live_objects = 0;  // buffers, names, credentials, contexts and sets not yet released
  u32 requested_flags = 0;
  u32 requested_lifetime = 0;
};

}  // namespace stand_in
