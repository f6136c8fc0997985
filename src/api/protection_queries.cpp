// What a program may ask about a protected connection (zop/security.h). The gateway's layer
// answers.

#include <optional>

#include "core/call_trace.h"
#include "core/dialogue.h"
#include "core/last_error.h"
#include "core/playback_driver.h"
#include "gateway/driver_services.h"
#include "platform/notices.h"
#include "zop/security.h"

namespace {

i32 as_size(u32 size) { return static_cast<i32>(std::min<u32>(size, INT32_MAX)); }

// The query gets that connection, and answers 0 or 1.
template <class Query>
ZOP_RC ask(ZOP_HANDLE handle, const VEM_UC* api_name, bool has_places, Query query) {
  const CurrentConnection current(handle, TurnFor::kLook);
  const auto answer = [&]() -> ZOP_RC {
    if (!zop_is_initialized()) return ZOP_NOT_INITIALIZED;
    if (!zop_owner_check(handle)) return ZOP_NOT_OWNER;
    if (!has_places) return ZOP_INVALID_PARAMETER;
    const ZopCntl* const outer = zop_carrier_of(handle);
    if (outer == nullptr) {
      zop_refuse(handle, ZOP_INVALID_HANDLE);
      return ZOP_FAILURE;
    }
    std::optional<KeptFailure> reason;  // for which it has ended
    if (zop_has_ended(*outer)) reason.emplace();
    return query(*outer) == 0 ? ZOP_OK : ZOP_FAILURE;
  };
  return zop_trace_return(handle, api_name, answer(), nullptr, kAskIfTraced);
}

}  // namespace

ZOP_RC ZopQapModeU(ZOP_HANDLE handle, uint32_t* mode) {
  ZOP_TRACE(handle, u"\n>>> ZopQapMode [%u] ...\n", handle);
  return ask(handle, u"ZopQapMode", mode != nullptr, [&](const ZopCntl& outer) {
    *mode = 0;
    const i32 rc = outer.type == kTypeSharedMemory ? 0 : zop_cpix_qap_mode(outer.handle, mode);
    if (rc) ZOP_TRACE(handle, u"\n >> ox_zopqap_mode failed (%d) for handle [%u] \n", rc, handle);
    return rc;
  });
}

ZOP_RC ZopQapPartnerNameU(ZOP_HANDLE handle, VEM_UC* name, uint32_t name_units) {
  ZOP_TRACE(handle, u"\n>>> ZopQapPartnerName [%u] maxlen (%d)  ...\n", handle, name_units);
  return ask(handle, u"ZopQapPartnerName", name != nullptr, [&](const ZopCntl& outer) {
    const i32 rc = zop_cpix_qap_partner_name(outer.handle, name, as_size(name_units));
    if (rc)
      ZOP_TRACE(handle, u"\n >>> ox_zopqap_name failed (%d) for handle [%u] <<<\n", rc, handle);
    return rc;
  });
}

ZOP_RC ZopQapPartnerAclKeyU(ZOP_HANDLE handle, uint8_t* key, uint32_t room_bytes,
                            uint32_t* key_bytes) {
  ZOP_TRACE(handle, u"\n>>> ZopQapPartnerAclKey [%u] maxlen (%d) ...\n", handle, room_bytes);
  return ask(handle, u"ZopQapPartnerAclKey", key && key_bytes, [&](const ZopCntl& outer) {
    const i32 rc = zop_cpix_qap_partner_aclkey(outer.handle, key, as_size(room_bytes), key_bytes);
    if (rc)
      ZOP_TRACE(handle, u"\n >>> ox_zopqap_key failed (%d) for handle [%u] <<<\n", rc, handle);
    return rc;
  });
}

ZOP_RC ZopQapNameToAclKeyU(const VEM_UC* qap_lib, const VEM_UC* name, uint8_t* key,
                           uint32_t room_bytes, uint32_t* key_bytes, ZOP_ERROR_INFO_EX* error) {
  platform::announce_thread();
  ZOP_ERROR_INFO_EX unwanted;
  ZOP_ERROR_INFO_EX& reason = (error != nullptr ? *error : unwanted) = {};
  return zop_cpix_qap_name_to_aclkey(qap_lib, name, key, as_size(room_bytes), key_bytes, &reason);
}

ZOP_RC ZopQapAclKeyToNameU(const VEM_UC* qap_lib, const uint8_t* key, uint32_t key_bytes,
                           VEM_UC* name, uint32_t name_units, ZOP_ERROR_INFO_EX* error) {
  platform::announce_thread();
  ZOP_ERROR_INFO_EX unwanted;
  ZOP_ERROR_INFO_EX& reason = (error != nullptr ? *error : unwanted) = {};
  return zop_cpix_qap_aclkey_to_name(qap_lib, key, key_bytes, name, as_size(name_units), &reason);
}
