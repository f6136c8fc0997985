#include "call/travelling_ids.h"

#include <utility>

#include "call/small_containers.h"
#include "core/container_writer.h"
#include "core/trace_files.h"

GetCode zop_set_trans_id(ZOP_HANDLE handle, const VEM_UC* text, u32 units) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPGET_NO_HANDLE;
  set_text(connection->enqueue_key, TextView(text, units));
  return ZOPGET_OK;
}

IoCode zopext_connect(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  ClientId& id = connection->client_id;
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
  return ox_zopput(handle, kIdExtendedClientId, id.own.data, id.own.length);
}
