#include "security/gss_adapters.h"

#include <algorithm>

namespace {

// 1.3.5.1.5.2, which was in use before RFC 1964; 1.2.840.113554.1.2.2; 1.2.840.113554.1.2.2.1
constexpr auto kEarlyKerberos = encoded_oid("\x2B\x05\x01\x05\x02");
constexpr auto kKerberos = encoded_oid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02");
constexpr auto kKerberosName = encoded_oid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02\x01");
// 1.3.36.3.1.37.1 and 1.3.36.3.1.38.1
constexpr auto kSecude = encoded_oid("\x2B\x24\x03\x01\x25\x01");
constexpr auto kSecudeName = encoded_oid("\x2B\x24\x03\x01\x26\x01");
// 1.3.6.1.4.1.311.2.2.10, for the mechanism and for its names
constexpr auto kNtlm = encoded_oid("\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A");

constexpr QapAdapterInfo kKerberosAdapter = {
    .version = 1,
    .text = "Internal QAP-Adapter (Rev 1.0) to Kerberos 5/GSS-API v2",
    .id = 2,
    .integrity = true,
    .privacy = true,
    .session_flag = 1,
    .contexts_may_move = true,
    .token_overhead = 100,
    .name_types = {&kKerberosName, &kKerberosName},
    .short_name = "krb5",
    .mutual_authentication = true,
    .replay_detection = true,
};

constexpr QapAdapterInfo kSecudeAdapter = {
    .version = 1,
    .text = "Internal QAP-Adapter (Rev 1.0) to SECUDE 5/GSS-API v2",
    .id = 3,
    .integrity = true,
    .privacy = true,
    .contexts_may_move = true,
    .token_overhead = 100,
    .name_types = {&kSecudeName, &kSecudeName},
    .short_name = "secude",
    .mutual_authentication = true,
    .replay_detection = true,
};

constexpr QapAdapterInfo kNtlmAdapter = {
    .version = 1,
    .text = "Internal QAP-Adapter (Rev 1.0) to VEM's GSS-API v2 over NTLM(SSPI) Adapter",
    .id = 4,
    .contexts_may_move = true,
    .token_overhead = 100,
    .name_types = {&kNtlm, &kNtlm},
    .short_name = "vemntlm",
};

constexpr BuiltInAdapter kAdapters[] = {
    {kEarlyKerberos, kKerberosAdapter},
    {kKerberos, kKerberosAdapter},
    {kSecude, kSecudeAdapter},
    {kNtlm, kNtlmAdapter},
};

}  // namespace

const BuiltInAdapter* built_in_adapter(const gss_OID_set_desc& mechanisms) {
  const std::span offered(mechanisms.elements, mechanisms.count);
  for (const BuiltInAdapter& adapter : kAdapters) {
    if (std::ranges::find(offered, adapter.mechanism) != offered.end()) return &adapter;
  }
  return nullptr;
}
