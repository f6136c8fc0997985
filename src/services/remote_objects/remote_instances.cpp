#include "services/remote_objects/remote_instances.h"

#include "call/small_containers.h"
#include "core/connection_table.h"
#include "services/remote_objects/object_drivers.h"
#include "services/remote_objects/object_id_lists.h"
#include "services/remote_objects/object_references.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "zop/client.h"

namespace {

constexpr u32 kClassUnits = 1023;
constexpr u32 kAnsweredUnits = 256;  // of the partner's message

// The entries whose value is given.
class GivenParameters {
 public:
  void add(TextView name, u32 type, const void* value, u32 size) {
    if (value == nullptr) return;
    entries_[count_++] = {name.data(), units_in(name), type, size, const_cast<void*>(value)};
  }
  void add_string(TextView name, const VEM_UC* string) {
    add(name, ZOPTYPE_WSTRING, string, bytes_in(text_or_empty(string)));
  }
  const ZOP_PARAMETER* data() const { return entries_; }

 private:
  ZOP_PARAMETER entries_[4] = {};
  u32 count_ = 0;
};

void tell(VEM_UC* message, TextView text) { copy_cut({message, kAnsweredUnits + 1}, text); }

ZOP_RC tell_no_memory(VEM_UC* message) {
  tell(message, u"no memory");
  return ZOP_MEMORY_INSUFFICIENT;
}

bool create_by_url(const ObjectUrl& url, const VEM_UC* interface_id, VEM_UC* message,
                   RemObjRecord* record) {
  VEM_UC path[kClassUnits + 1], host[kClassUnits + 1];
  set_text(path, url.path);
  set_text(host, url.host.value_or(u""));
  return remObjDrvCreateByName(path, url.host ? host : nullptr, interface_id, message, record) == 0;
}

}  // namespace

ZOP_RC remObjCreateInstanceCall(ZOP_HANDLE handle, const VEM_UC* class_name,
                                const VEM_UC* interface_id, const u8* id, u32 object_size,
                                u32 object_type, VEM_UC* message, void* object) {
  if (message != nullptr) message[0] = 0;
  if (class_name == nullptr) return ZOP_INVALID_PARAMETER;
  GivenParameters sent;
  sent.add_string(u"CLASS", class_name);
  sent.add_string(u"INTERFACE", interface_id);
  sent.add(u"ROTID", ZOPTYPE_BYTE, id, sizeof(Uuid));

  i32 result = 1;  // a reply that does not say so has created nothing
  VEM_UC reason[kAnsweredUnits] = {};
  GivenParameters wanted;
  wanted.add(u"SUBRC", ZOPTYPE_INT, &result, sizeof result);
  wanted.add(u"MESSAGE", ZOPTYPE_CHAR, message ? reason : nullptr, sizeof reason);
  wanted.add(u"OBJECT", object_type, object, object_size);

  VEM_UC* exception = nullptr;
  const ZOP_RC rc = ZopCallReceiveU(handle, u"SYSTEM_CREATE_INSTANCE", sent.data(), wanted.data(),
                                    nullptr, &exception);
  if (rc == ZOP_EXCEPTION && message != nullptr) {
    snprintfTruncU16(message, kAnsweredUnits + 1, u"%s raised.", exception);
  }
  if (rc != ZOP_OK || result == 0) return rc;
  if (message != nullptr) {
    const TextView text = without_trailing_blanks(text_of(reason));
    tell(message, text.empty() ? u"the partner's drivers cannot create it" : text);
  }
  return ZOP_FAILURE;
}

i32 remObjCreateInstance(ZOP_HANDLE handle, const VEM_UC* class_name, const VEM_UC* interface_id,
                         const Uuid* id, VEM_UC* message, void** object, u32* driver) {
  *object = nullptr;
  *driver = ZOPTYPE_IUNKNOWN;
  const CurrentConnection current(handle);
  if (zop_get_cntl(handle) == nullptr) return ZOP_FAILURE;
  ZopRot* const table = object_table_for_partner(handle);
  if (table == nullptr) return tell_no_memory(message);
  const ObjectTableHold hold(table);

  const TextView text = text_within(class_name, kClassUnits);
  ObjectUrl url = remObjParseUrl(text);
  const u32 type = zop_obj_namespace(url.scheme);
  if (type == ZOPTYPE_OXIL4OBJECT) {
    tell(message, u"namespace not supported");
    return ZOP_FAILURE;
  }
  if (type == 0) url = {.path = text};

  RemObjRecord* const record = remObjDrvNewRecord(table, nullptr, type ? type : *driver, id);
  if (record == nullptr) return tell_no_memory(message);
  if (!create_by_url(url, interface_id, message, record)) {
    zop_rot_release_object(record);
    return ZOP_FAILURE;
  }
  remObjDrvConnect(record);
  RemObjRecord* const chain = table->deleted ? nullptr : remObjLinkConnIdsAll(handle);
  if (remObjRegisterLinked(table, record, chain) != kRotDone) return ZOP_FAILURE;
  *object = record->object;
  *driver = record->driver;
  return ZOP_OK;
}

ObjectUrl remObjParseUrl(TextView text) {
  const std::size_t colon = text.find(u":/");
  if (colon == text.npos) return {.path = text};
  ObjectUrl url = {.scheme = text.substr(0, colon), .path = text.substr(colon + 2)};
  if (!url.path.starts_with(u'/')) return url;
  const TextView rest = url.path.substr(1);
  const std::size_t slash = rest.find(u'/');
  url.host = rest.substr(0, slash);
  url.path = slash == rest.npos ? TextView() : rest.substr(slash + 1);
  return url;
}

u32 zop_obj_namespace(TextView scheme) {
  if (scheme.empty() || scheme == u"y5com") return ZOPTYPE_IUNKNOWN;
  if (scheme == u"y5corba") return ZOPTYPE_CORBA_OBJECT;
  if (scheme == u"y5oxil") return ZOPTYPE_OXIL4OBJECT;
  return 0;
}

RemObjRecord* remObjLinkConnIds(ZOP_HANDLE handle, u32 count) {
  ZopRot* const table = ox_zoprot(handle);
  if (table == nullptr) return nullptr;
  const ObjectTableHold hold(table);
  const OwnedBytes& ids = zop_get_cntl(handle)->object_ids;
  RemObjRecord* last = nullptr;
  RemObjRecord* record = nullptr;
  for (u32 index = count; index-- != 0;) {
    // The list is gone when a driver has closed the connection.
    if (table->deleted || index >= zop_oarray_count(ids)) return nullptr;
    if (remObjNewProxyLinked(handle, ZOPTYPE_IUNKNOWN, zop_oarray_at(ids, index), record,
                             &record) != kRotDone) {
      if (last != nullptr) zop_rot_unregister(table, object_id_at(last->id));
      return nullptr;
    }
    if (last == nullptr) last = record;
  }
  return record;
}

RemObjRecord* remObjLinkConnIdsAll(ZOP_HANDLE handle) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  return connection ? remObjLinkConnIds(handle, zop_oarray_count(connection->object_ids)) : nullptr;
}
