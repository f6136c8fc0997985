#include "core/shown_texts.h"

#include <new>

#include "core/value_types.h"
#include "network/address_texts.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "zop/structures.h"

namespace {

constexpr const VEM_UC* kCodeNames[] = {
    u"ZOP_OK",
    u"ZOP_FAILURE",
    u"ZOP_EXCEPTION",
    u"ZOP_SYS_EXCEPTION",
    u"ZOP_CALL",
    u"ZOP_INTERNAL_COM",
    u"ZOP_CLOSED",
    u"ZOP_RETRY",
    u"ZOP_NO_TID",
    u"ZOP_EXECUTED",
    u"ZOP_SYNCHRONIZE",
    u"ZOP_MEMORY_INSUFFICIENT",
    u"ZOP_VERSION_MISMATCH",
    u"ZOP_NOT_FOUND",
    u"ZOP_CALL_NOT_SUPPORTED",
    u"ZOP_NOT_OWNER",
    u"ZOP_NOT_INITIALIZED",
    u"ZOP_SYSTEM_CALLED",
    u"ZOP_INVALID_HANDLE",
    u"ZOP_INVALID_PARAMETER",
    u"ZOP_CANCELED",
    u"ZOP_CONVERSION",
};
static_assert(std::size(kCodeNames) == ZOP_CONVERSION + 1);

constexpr const VEM_UC* kTableModeNames[] = {u"ZOP_ITMODE_BYREFERENCE", u"ZOP_ITMODE_BYVALUE",
                                             u"ZOP_ITMODE_KEEPALIVE"};

}  // namespace

std::array<VEM_UC, 1024> zop_shown_line(TextView text) {
  std::array<VEM_UC, 1024> shown;
  store_text(shown.data(), shown.size(), text, 0);
  for (VEM_UC& unit : shown) {
    if (unit == 0) break;
    if (unit < u' ') unit += u'\u2400';
    if (unit >= 0x7F && unit < 0xA0) unit = u'\u2421';  // for DEL
  }
  return shown;
}

std::array<VEM_UC, 4096> zop_shown_route(const VEM_UC* text) {
  std::array<VEM_UC, 4096> shown;
  try {
    if (NiSecStr2(zop_shown(text), shown.data(), shown.size()) == 0) return shown;
  } catch (const std::bad_alloc&) {  // as for one that is too long: never the route itself
  }
  store_text(shown.data(), shown.size(), u"*** ERROR ***", 0);
  return shown;
}

std::array<VEM_UC, 22> zop_shown_type(ZOP_TYPEHANDLE type) {
  std::array<VEM_UC, 22> name;
  if (zop_type_is_installed(type)) {
    sprintfU16(name.data(), u"%08lX", type);
  } else {
    store_text(name.data(), name.size(), value_type(type).name, 0);
  }
  return name;
}

const VEM_UC* zop_return_code_name(ZOP_RC code) {
  return static_cast<u32>(code) < std::size(kCodeNames) ? kCodeNames[code] : u"";
}

const VEM_UC* zop_table_mode_name(u32 mode) {
  return mode < std::size(kTableModeNames) ? kTableModeNames[mode] : u"<unknown!!!>";
}

ZOP_RC ZopTypeToStringU(ZOP_TYPEHANDLE type, VEM_UC* buffer, uint32_t size) {
  const auto name = zop_shown_type(type);
  if (buffer == nullptr || size < name.size()) return ZOP_INVALID_PARAMETER;
  std::copy_n(name.data(), TextView(name.data()).size() + 1, buffer);
  return ZOP_OK;
}
