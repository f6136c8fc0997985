#include "codepages/code_page_settings.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "codepages/converter_errors.h"
#include "platform/lock.h"
#include "text/ascii_and_ebcdic.h"
#include "text/character_classes.h"

namespace {

constexpr i32 kDigits = 4;

platform::Lock settings_lock;
VEM_UC own_code_page[kDigits] GUARDED_BY(settings_lock) = {u'4', u'1', u'0', u'3'};
bool set_from_profile GUARDED_BY(settings_lock);
bool set_from_environment GUARDED_BY(settings_lock);
VEM_UC fallback[kDigits] GUARDED_BY(settings_lock);
bool fallback_valid GUARDED_BY(settings_lock);

std::atomic<CodePageListProvider> list_provider;

void tell(const char* module, const char* first, const char* second) {
  std::fprintf(stderr, "%s: %s\n       :%s\n", module, first, second);
}

void tell_of_mismatch(const VEM_UC* code_page, const char* outcome) REQUIRES(settings_lock) {
  if (!std::ranges::equal(own_code_page, std::u16string_view(code_page, kDigits)))
    tell("vemlcp2", "Mismatching value of environment VEM_CODEPAGE", outcome);
}

bool is_ebcdic_digit(u8 byte) { return byte >= 0xF0 && byte <= 0xF9; }

}  // namespace

u32 set_process_code_page_from_profile(const VEM_UC* code_page) {
  const platform::LockGuard guard(settings_lock);
  if (set_from_environment) tell_of_mismatch(code_page, "overwriten with value from VEM profile.");
  std::memmove(own_code_page, code_page, sizeof own_code_page);
  set_from_profile = true;
  return 0;
}

u32 set_process_code_page_from_environment(const VEM_UC* code_page) {
  const platform::LockGuard guard(settings_lock);
  if (set_from_profile) {
    tell_of_mismatch(code_page, "ignored because of VEM profile.");
    return 1;
  }
  std::memmove(own_code_page, code_page, sizeof own_code_page);
  set_from_environment = true;
  return 0;
}

void get_process_code_page(VEM_UC* code_page) {
  const platform::LockGuard guard(settings_lock);
  std::ranges::copy(own_code_page, code_page);
}

void get_process_code_page_bytes(char* code_page) {
  const platform::LockGuard guard(settings_lock);
  rscpa7_u16_to_bytes(code_page, own_code_page, kDigits);
}

const VEM_UC* process_code_page() { return own_code_page; }

void rscpcpd__code_page_digits(const void* code_page, VEM_UC* digits) {
  const u8* const bytes = static_cast<const u8*>(code_page);
  VEM_UC units[kDigits];
  if (std::all_of(bytes, bytes + kDigits, isdigitU16)) {
    rscpb7_bytes_to_u16(units, bytes, kDigits);
  } else if (std::all_of(bytes, bytes + kDigits, is_ebcdic_digit)) {
    rscpc4_bytes_to_u16(units, bytes, kDigits);
  } else {
    std::memcpy(units, bytes, sizeof units);
    VEM_UC swapped[kDigits];
    std::ranges::transform(units, swapped, [](VEM_UC unit) { return unit << 8 | unit >> 8; });
    if (std::ranges::all_of(swapped, isdigitU16)) std::ranges::copy(swapped, units);
  }
  std::ranges::copy(units, digits);
}

u32 rscprcl__register_cp_list_provider(CodePageListProvider provider) {
  list_provider = provider;
  return 0;
}

u32 get_code_page_list(VEM_UC* code_pages, i32 capacity, u32* count, void* argument) {
  if (const CodePageListProvider provider = list_provider)
    return provider(code_pages, capacity, count, argument);

  const platform::LockGuard guard(settings_lock);
  *count = fallback_valid ? 1 : 0;
  if (!fallback_valid) return RSCPENOOBJ;
  if (capacity < 1) return RSCPETOOLONG;
  std::ranges::copy(fallback, code_pages);
  return 0;
}

u32 set_fallback_code_page(const VEM_UC* text) {
  if (list_provider) {
    tell("vemlcp3", "Profile ignored.", "I will wait for RSCP.");
    return 1;
  }
  const platform::LockGuard guard(settings_lock);
  fallback_valid = isdigitU16(text[0]) && std::u16string_view(text).size() >= kDigits;
  if (fallback_valid) {
    std::copy_n(text, kDigits, fallback);
  } else {
    tell("vemlcp3", "Profile non-numeric. Ignored.", "I will wait for RSCP.");
  }
  return 0;
}
