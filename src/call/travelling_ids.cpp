#include "call/travelling_ids.h"

#include <utility>

#include "call/small_containers.h"
#include "core/connection_memory.h"
#include "core/container_writer.h"
#include "core/trace_files.h"

namespace {

GetCode store_client_id(ZOP_HANDLE handle, const void* bytes, u32 length, bool extended) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPGET_NO_HANDLE;
  auto* copy = static_cast<u8*>(zop_resize(nullptr, length));
  if (!copy && length != 0) {
    ZOP_TRACE(handle, u"Error %s> ox_zopsysalloc failed\n\n",
              extended ? u"zop_set_client_id_ex" : u"zop_set_client_id");
    return ZOPGET_NO_MEMORY;
  }
  std::copy_n(static_cast<const u8*>(bytes), length, copy);

  ClientId& id = connection->client_id;
  zop_release(id.bytes);
  id.bytes = {copy, length};
  id.received_extended = extended;
  id.received_plain = !extended;
  if (!extended) id.to_send = false;
  return ZOPGET_OK;
}

}  // namespace

GetCode zop_set_trans_id(ZOP_HANDLE handle, const VEM_UC* text, u32 units) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPGET_NO_HANDLE;
  set_text(connection->enqueue_key, TextView(text, units));
  return ZOPGET_OK;
}

GetCode zop_set_client_id(ZOP_HANDLE handle, const void* bytes, u32 length) {
  return store_client_id(handle, bytes, length, false);
}

GetCode zop_set_client_id_ex(ZOP_HANDLE handle, const void* bytes, u32 length) {
  return store_client_id(handle, bytes, length, true);
}

IoCode zopext_connect(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  ClientId& id = connection->client_id;
  id.received_plain = id.received_extended = false;
  if (id.to_send) id.due_at_the_end = true;

  const TextView key = text_of(connection->enqueue_key);
  if (key.empty()) return ZOPIO_OK;
  ZOP_TRACE(*connection, u"Transport ZOP Enqueue-Key %.*s\n", units_in(key), key.data());
  return put_text(handle, kIdEnqueueKey, key);
}

IoCode zopext_ThConnect(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  ClientId& id = connection->client_id;
  id.due_at_the_end = false;
  if (!std::exchange(id.to_send, false)) return ZOPIO_OK;
  return ox_zopput(handle, kIdExtendedClientId, id.bytes.data, id.bytes.length);
}
