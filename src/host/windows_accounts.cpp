#include "host/windows_accounts.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <new>
#include <string>

#include "base/big_endian.h"
#include "host/registry_access.h"
#include "text/formatted_text.h"

Sid* NTCreateEveryoneSid() {
  auto* const sid = static_cast<Sid*>(std::malloc(sizeof(Sid)));
  if (sid != nullptr) *sid = {1, 1, {0, 0, 0, 0, 0, 1}, {0}};
  return sid;
}

bool NTSidToText(const Sid* sid, VEM_UC* text, u32* size) {
  constexpr u8 kMostSubAuthorities = 15;
  if (sid == nullptr || sid->revision != 1 || sid->count > kMostSubAuthorities) {
    errno = EINVAL;
    return false;
  }
  const u32 needed = 56 + 24 * u32{sid->count};
  if (*size < needed) {
    *size = needed;
    errno = ERANGE;
    return false;
  }
  const u8* const a = sid->authority;
  text += sprintfU16(text, u"S-%lu-", u32{sid->revision});
  if (a[0] == 0 && a[1] == 0) {
    text += sprintfU16(text, u"%lu", get32(a + 2));
  } else {
    text +=
        sprintfU16(text, u"0x%02hx%02hx%02hx%02hx%02hx%02hx", a[0], a[1], a[2], a[3], a[4], a[5]);
  }
  for (u8 i = 0; i < sid->count; ++i) text += sprintfU16(text, u"-%lu", sid->sub_authorities[i]);
  return true;
}

const VEM_UC* NTGetAdmUser(const VEM_UC* system_id) try {
  static VEM_UC user[256];
  const std::u16string key = std::u16string(u"Software\\VEM\\") + system_id;
  const i32 found =
      NTRegReadValue(u"HKEY_LOCAL_MACHINE", key.c_str(), u"AdmUser", user, sizeof user);
  return found != 0 ? user : nullptr;
} catch (const std::bad_alloc&) {
  return nullptr;
}
