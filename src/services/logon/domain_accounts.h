// domain_accounts.h
// Who runs the process, and the fingerprint by which a server knows a domain that it trusts. The
// accounts come from the platform (platform/services.h). Failures are written to the error file;
// all operations may throw std::bad_alloc.
#pragma once

#include <array>
#include <optional>
#include <source_location>
#include <string>

#include "platform/types.h"

struct ProcessUser {
  std::u16string name;  // in upper case, as the domain
  std::u16string domain;
  std::u16string sid;  // in hexadecimal digits
};
std::optional<ProcessUser> read_process_user();

// An empty domain is that of the process's user; it becomes the name that the platform reports.
using DomainFingerprint = std::array<u8, 20>;
std::optional<DomainFingerprint> domain_fingerprint(std::u16string* domain);

// That of the process's user: computed until it has succeeded once. Any thread may call.
std::optional<DomainFingerprint> own_domain_fingerprint();

// Answers 1.
i32 report_logon_error(const VEM_UC* key, const VEM_UC* text,
                       i32 line = std::source_location::current().line());
