#include "services/logon/domain_accounts.h"

#include "base/big_endian.h"
#include "call/logon_ticket_check.h"
#include "call/small_containers.h"
#include "core/trace_files.h"
#include "platform/lock.h"
#include "platform/services.h"
#include "services/hex_text.h"
#include "services/remote_objects/driver_reports.h"
#include "tables/checksums_and_digest.h"
#include "text/record_texts.h"
#include "text/system_names.h"
#include "text/text_case.h"
#include "zop/logon.h"

using platform::Account;
using platform::UserLookup;

namespace {

constexpr std::size_t kNameUnits = 1023;
constexpr std::size_t kSidBytes = 511;

// Around a domain's identifier in the text that is digested. They are no secret, and must be the
// same on both sides of a trust.
constexpr TextView kBeforeSid = u"zop@";
constexpr TextView kBehindSid = u"<TRUSTED>dom";

constexpr VEM_UC kNoDomainSid[] = u"ZOP SignOn> cannot get the the domain SID";

std::u16string sid_text(const Account& account) {
  return hex_text(std::span(account.sid).first(std::min(account.sid.size(), kSidBytes)));
}

std::u16string in_upper_case(const std::string& name) {
  std::u16string text = text_from_system(name);
  struprU16(text.data());
  return text;
}

std::optional<Account> find_account(const std::u16string& name) {
  Account account;
  const std::string wanted = system_name(name.c_str());
  if (!wanted.empty() && platform::services.account_by_name(wanted.c_str(), &account)) {
    return account;
  }
  report_logon_error(u"NTSL_NO_DOMAIN_SID", kNoDomainSid);
  return {};
}

std::optional<std::u16string> sid_of_user(TextView user, TextView domain) {
  std::optional<ProcessUser> own;
  if (user.empty() || domain.empty()) {
    own = read_process_user();
    if (!own) return {};
    if (user.empty() && domain.empty()) return own->sid;
    if (user.empty() && strcasecmpU16(domain.data(), own->domain.c_str()) != 0) {
      report_logon_error(u"NTSL_NO_DOMAIN_SID", u"User name not specified!");
      return {};
    }
    if (user.empty()) user = own->name;
    if (domain.empty()) domain = own->domain;
  }
  const auto account = find_account(std::u16string(domain).append(u"\\").append(user));
  if (!account) return {};
  if (account->kind == Account::kUser) return sid_text(*account);
  report_logon_error(u"NTSL_INVALID_DOMAIN", u"ZOP SignOn> cannot get the the user SID");
  return {};
}

// With its terminator, or not at all.
bool copy_whole(TextView text, VEM_UC* target, u32 units) {
  if (text.size() >= units) return false;
  copy_cut({target, units}, text);
  return true;
}

i32 hand_out(TextView text, VEM_UC* target, u32 units) {
  if (copy_whole(text, target, units)) return 0;
  return report_logon_error(u"NTSL_INSUFFCIENT_BUFFER",
                            u"ZOP SignOn> Insufficient buffer for fingerprint");
}

}  // namespace

std::optional<ProcessUser> read_process_user() {
  Account account;
  switch (platform::services.process_user(&account)) {
    case UserLookup::kFound:
      return ProcessUser{in_upper_case(account.name), in_upper_case(account.domain),
                         sid_text(account)};
    case UserLookup::kNoToken:
      report_logon_error(u"ntsl_NO_PROCESS_TOKEN",
                         u"ZOP SignOn> the access token associated with the current process");
      break;
    case UserLookup::kNoTokenUser:
      report_logon_error(u"ntsl_NO_TOKEN_INFO", u"ZOP SignOn> cannot get the token information");
      break;
    case UserLookup::kNoName:
      report_logon_error(u"ntsl_NO_TOKEN_INFO", u"ZOP SignOn> insufficient buffer");
      break;
  }
  return {};
}

std::optional<DomainFingerprint> domain_fingerprint(std::u16string* domain) {
  if (domain->empty()) {
    if (const auto user = read_process_user()) *domain = user->domain;
  }
  const auto account = find_account(*domain);
  if (!account) return {};
  *domain = text_from_system(account->domain);
  // Callers rely on: any other account has a fingerprint too.
  if (account->kind != Account::kDomain) report_logon_error(u"NTSL_INVALID_DOMAIN", kNoDomainSid);

  const auto identity = std::u16string(kBeforeSid).append(sid_text(*account)).append(kBehindSid);
  u32 digest[5];
  ox_Sha1(identity.data(), bytes_in(identity), digest, kTicketExtraRounds);
  DomainFingerprint fingerprint;
  u8* end = fingerprint.data();
  for (const u32 word : digest) end = put32(end, word);
  return fingerprint;
}

std::optional<DomainFingerprint> own_domain_fingerprint() {
  static constinit platform::Lock lock = {};
  static constinit std::optional<DomainFingerprint> known GUARDED_BY(lock);
  const platform::LockGuard guard(lock);
  std::u16string domain;
  if (!known) known = domain_fingerprint(&domain);
  return known;
}

i32 report_logon_error(const VEM_UC* key, const VEM_UC* text, i32 line) {
  remObjDrvError(key, u"zopntsl", line, u"%s", text);
  return 1;
}

int32_t ZopGetUserSidHexU(const VEM_UC* user, const VEM_UC* domain, VEM_UC* text,
                          uint32_t text_units) try {
  if (text == nullptr || text_units == 0) {
    return report_logon_error(u"NTSL_NO_BUFFER", u"ZOP SignOn> No output buffer speicified.");
  }
  const auto sid = sid_of_user(text_or_empty(user), text_or_empty(domain));
  return sid ? hand_out(*sid, text, text_units) : 1;
} catch (const std::bad_alloc&) {
  return 1;
}

int32_t ZopGetDomainFingerprintHexU(VEM_UC* domain, uint32_t domain_units, VEM_UC* text,
                                    uint32_t text_units) try {
  if (text == nullptr) {
    return report_logon_error(u"NTSL_NO_BUFFER",
                              u"ZOP SignOn> No output buffer for fingerprint speicified.");
  }
  if (domain == nullptr) domain_units = 0;
  std::u16string name(text_within(domain, std::min<std::size_t>(domain_units, kNameUnits)));
  const auto fingerprint = domain_fingerprint(&name);
  if (!fingerprint) return 1;
  copy_whole(name, domain, domain_units);
  if (const i32 failure = hand_out(hex_text(*fingerprint), text, text_units)) return failure;
  if (zop_traces_all()) {
    zop_trace_printf(u"ZOP SignOn> Domain: %s Fingerprint:%s\n", name.c_str(), text);
  }
  return 0;
} catch (const std::bad_alloc&) {
  return 1;
}
