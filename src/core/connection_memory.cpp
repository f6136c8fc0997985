#include "core/connection_memory.h"

#include "tables/tagged_storage.h"
#include "trace/trace.h"

void* zop_resize(void* memory, u64 size) {
  if (size == 0) {
    if (!memory) return nullptr;
    TRACE(3, u"zop_resize: free %p (DELSS)\n", memory);
    rstg_free_tagged(memory);
    return nullptr;
  }
  // The storage raises a runtime error for such a size, which a partner may have chosen.
  if (size > kRstgMaxSize) return nullptr;
  const bool is_new = memory == nullptr;
  void* resized = rstg_alloc_tagged(memory, 0, 0, u"oxzopio", size, 0);
  TRACE(3, u"zop_resize: allocated %p %d (%s)\n", resized, static_cast<u32>(size),
        is_new ? u"IGETST" : u"IRESIZE");
  return resized;
}

bool zop_assign(OwnedText& text, TextView value) {
  zop_release(text);
  text.data = static_cast<VEM_UC*>(zop_resize(nullptr, (value.size() + 1) * sizeof(VEM_UC)));
  if (!text.data) return false;
  text.length = store_text(text.data, value.size() + 1, value, 0);
  return true;
}

void zop_release(OwnedBytes& bytes) {
  wipe_bytes(bytes.data, bytes.length);
  zop_resize(bytes.data, 0);
  bytes = {};
}

void zop_release(OwnedText& text) {
  wipe_bytes(text.data, text.length * sizeof(VEM_UC));
  zop_resize(text.data, 0);
  text = {};
}

void zop_release_credentials(LogonData& logon) {
  wipe_bytes(logon.password, sizeof logon.password);
  zop_release(logon.ticket);
  zop_release(logon.certificate);
  zop_release(logon.external_identity);
  zop_release(logon.alias_user);
}

void zop_release_io_buffer(ZopCntl& connection) {
  OwnedBytes memory = {connection.io.start, connection.io.size};
  zop_release(memory);
  connection.io = {};
}

bool zop_make_type_information(ZopCntl& connection) {
  constexpr u32 kSize = 64;
  auto* area = static_cast<u8*>(zop_resize(nullptr, kSize));
  if (!area) return false;
  zop_release(connection.type_information);
  connection.type_information = {area, kSize};
  return true;
}
