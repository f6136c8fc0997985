#include "gateway/driver_services.h"

#include <bit>

#include "core/container_ids.h"
#include "core/container_writer.h"
#include "core/trace_files.h"
#include "gateway/conversation_table.h"
#include "gateway/cpic_settings.h"
#include "gateway/driver_steps.h"
#include "gateway/protected_conversation.h"
#include "network/network_calls.h"
#include "text/formatted_text.h"

namespace {

using AddressBytes = std::array<u8, 4>;

struct OwnHost {
  OwnHost() {
    if (NiMyHostName(name, std::size(name)) != 0) set_text(name, u"localhost");
  }
  VEM_UC name[256];
};

// An id that the layer doesn't know where there is no conversation, so that it says so itself.
const u8* conversation_of(ZOP_HANDLE handle) {
  static constexpr ConversationId kNone = {'?', '?', '?', '?', '?', '?', '?', '?'};
  const ZopDriverBlock* block = zop_get_drvblock(handle);
  const bool exists = block != nullptr && cpix::is_still_held(block->cpix.conversation);
  return exists ? block->cpix.conv_id.data() : kNone.data();
}

}  // namespace

i32 zop_cpix_own_host_name(VEM_UC* buffer, u32 room) {
  store_text(buffer, room, text_of(OwnHost().name), 0);
  return 0;
}

void zop_cpix_own_host_addr(u32* address) {
  if (NiMyHostAddr(address) == 0) return;
  *address = std::bit_cast<u32>(AddressBytes{127, 0, 0, 1});
}

i32 zop_cpix_addr_text(const ZopDriverBlock* block, VEM_UC* buffer) {
  const auto bytes = std::bit_cast<AddressBytes>(block->cpix.lb_scratch);
  return snprintfTruncU16(buffer, 16, u"%u.%u.%u.%u", bytes[0], bytes[1], bytes[2], bytes[3]);
}

IoCode zop_cpix_send_own_name(ZOP_HANDLE handle) {
  VEM_UC name[41];
  i32 length = std::size(name);
  if (const u32 rc = VEM_CMGETOWNNAME(name, &length, nullptr)) {
    ZOP_TRACE(handle, u"Error %s [%u]> VEM_CMGETOWNNAME failed (%d)", u"zop_cpix_send_own_name",
              handle, rc);
    return ZOPIO_OK;
  }
  const std::size_t units = std::min<std::size_t>(length, text_of(name).size());
  return ox_zopput_string(handle, kIdProgramName, name, static_cast<u32>(units * sizeof(VEM_UC)));
}

i32 zop_cpix_set_connect_timeout(i32 milliseconds) {
  return VEM_CMCONNECTTIMEOUT(static_cast<u32>(milliseconds), nullptr) != CM_OK;
}

void zop_cpix_limit_handshake(ZOP_HANDLE handle, i32 milliseconds) {
  CpicConv* const conv = STISearchConv(conversation_of(handle), 0);
  if (conv != nullptr) conv->call_end = milliseconds;
}

i32 zop_cpix_qap_mode(ZOP_HANDLE handle, u32* mode) {
  u8 found = kQapModeOff;
  if (VEM_CMQAPMODE(conversation_of(handle), &found, nullptr) != CM_OK) {
    return cpix::fail_query(u"VEM_CMQAPSTATE");
  }
  *mode = found == kQapModeOn;
  if (found == kQapModeOn) zop_get_cntl(handle)->qap_protected = true;
  return 0;
}

i32 zop_cpix_qap_partner_name(ZOP_HANDLE handle, VEM_UC* name, i32 size) {
  const u32 rc = VEM_CMQAPNAME(conversation_of(handle), name, size, nullptr);
  return rc == CM_OK ? 0 : cpix::fail_query(u"VEM_CMQAPNAME");
}

i32 zop_cpix_qap_partner_aclkey(ZOP_HANDLE handle, u8* key, i32 size, u32* key_length) {
  const u32 rc = VEM_CMACLKEY(conversation_of(handle), key, size, key_length, nullptr);
  return rc == CM_OK ? 0 : cpix::fail_query(u"VEM_CMACLKEY");
}

i32 zop_cpix_qap_name_to_aclkey(const VEM_UC* library, const VEM_UC* name, u8* key, i32 size,
                                u32* key_length, ZOP_ERROR_INFO_EX* error) {
  const u32 rc = VEM_CMNAMETOACLKEY(library, name, key, size, key_length, nullptr);
  return rc == CM_OK ? 0 : cpix::fail_query(u"VEM_CMNAMETOACLKEY", error);
}

i32 zop_cpix_qap_aclkey_to_name(const VEM_UC* library, const u8* key, u32 key_length, VEM_UC* name,
                                i32 size, ZOP_ERROR_INFO_EX* error) {
  const u32 rc = VEM_CMACLKEYTONAME(library, key, key_length, name, size, nullptr);
  return rc == CM_OK ? 0 : cpix::fail_query(u"VEM_CMACLKEYTONAME", error);
}
