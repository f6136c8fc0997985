// object_table.h
// The records of the objects that one connection knows, found by id, address and name. Only the
// thread whose turn it is (core/turn.h) works on them. The drivers' functions run without it.
//
// Records may hang from one another. Each heads a list of linked records, and releasing one
// releases its list and all that follow it in its own.
#pragma once

#include <atomic>

#include "core/control_block.h"
#include "platform/lock.h"
#include "tables/fast_index.h"
#include "zop/remote_objects.h"

enum RotCode : u32 {
  kRotDone = 0,
  kRotNoMemory = 1,
  kRotNotFound = 2,
  kRotKnownId = 3,
  kRotKnownAddress = 4,
  kRotFailed = 5,
};

struct ZopRot {
  FastIndex* ids;
  FastIndex* addresses;
  FastIndex* names;  // null: it keeps none
  std::atomic<bool> deleted;
  // Holds outlast the connection, and then no turn keeps their threads apart.
  platform::Lock lock;
  RemObjRecord* released GUARDED_BY(lock);  // out of the indexes; the last hold's end frees them
  u32 holds GUARDED_BY(lock);
};

// While one lives, the table and its records stay in memory and connected, though they may be
// released, or the connection closed. Hold one across whatever runs a driver or reads from the
// partner.
class [[nodiscard]] ObjectTableHold {
 public:
  explicit ObjectTableHold(ZopRot* table) : table_(table) {  // null is ignored
    if (table == nullptr) return;
    const platform::LockGuard guard(table->lock);
    ++table->holds;
  }
  ~ObjectTableHold() noexcept(false);
  ObjectTableHold(const ObjectTableHold&) = delete;
  ObjectTableHold& operator=(const ObjectTableHold&) = delete;

 private:
  ZopRot* const table_;
};

// ---- Tables ------------------------------------------------------------------------------------
// The connection's table, made at its first use; null for an unknown handle. A runtime error
// without memory.
ZopRot* ox_zoprot(ZOP_HANDLE handle);
// The same for what a partner asks, which must not end the process: null without memory too.
ZopRot* object_table_for_partner(ZOP_HANDLE handle);
// Deletes it, if there is one.
void zop_release_objects(ZopCntl* connection);
// For the data that a connection might keep beside its table. None does, so nothing is to be freed.
inline void ox_zoprotex_free(ZopCntl*) {}

RotCode zop_rot_create(bool with_names, ZopRot** table);
void zop_rot_cleanup(ZopRot* table);  // releases every record
void zop_rot_delete(ZopRot* table);   // null is allowed

// ---- Records -----------------------------------------------------------------------------------
// Fills the library's part of a record that a driver has given; a null id is a new one.
void zop_rot_init_record(RemObjRecord* record, ZopRot* table, const Uuid* id);

// The table owns the record after kRotDone. Otherwise it stays the caller's, and nothing finds it.
// A deleted table takes none.
RotCode zop_rot_register(ZopRot* table, RemObjRecord* record);
// Puts a registered record at the head of the owner's list.
void remObjLinkRecord(RemObjRecord* owner, RemObjRecord* record);

// Both end with the driver's disconnect and free. The second also takes a record that was refused.
RotCode zop_rot_unregister(ZopRot* table, const Uuid& id);
void zop_rot_release_object(RemObjRecord* record);

RotCode zop_rot_find_guid(ZopRot* table, const Uuid& id, RemObjRecord** record);
RotCode zop_rot_find_addr(ZopRot* table, const void* object, RemObjRecord** record);
RotCode zop_rot_find_name(ZopRot* table, const VEM_UC* name, RemObjRecord** record);

// For anything that begins with a pointer.
bool zop_rot_is_record(const void* address);
Uuid zop_rot_record_id(RemObjRecord* record, bool connect);

inline Uuid object_id_at(const u8* bytes) {
  Uuid id;
  std::copy_n(bytes, id.size(), id.begin());
  return id;
}
