#include "api/installed_functions.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "api/library_start_stop.h"
#include "core/connection_table.h"
#include "core/last_error.h"
#include "core/playback_driver.h"
#include "core/thread_block.h"
#include "platform/lasting.h"

namespace {

using platform::LockGuard;

constexpr std::size_t kLongestName = ZOP_NAME_UNITS - 1;
constexpr std::size_t kFirstRoom = 32;  // rows

// No internal table: one that cannot grow may lose the lines that it has.
constinit platform::Lasting<std::vector<InstalledFunction>> rows GUARDED_BY(zop_function_list_lock);
constinit bool has_system_functions GUARDED_BY(zop_function_list_lock) = false;
constinit std::atomic<bool> has_library_functions = false;  // all of them; read without the lock

bool is_orphan(const InstalledFunction& row) {
  return row.owner != 0 && ConnectionRef{row.owner, row.owner_serial}.get() == nullptr;
}

void drop_orphans() REQUIRES(zop_function_list_lock) { std::erase_if(*rows, is_orphan); }

template <class Test>
InstalledFunction* find_row(TextView wanted, Test test) REQUIRES(zop_function_list_lock) {
  if (wanted.size() > kLongestName) return nullptr;
  for (InstalledFunction& row : *rows) {
    if (row.name[wanted.size()] != 0 || TextView(row.name, wanted.size()) != wanted) continue;
    if (test(row)) return &row;
  }
  return nullptr;
}

ZOP_RC store(const VEM_UC* name, ConnectionRef owner, ZOP_ONCALL handler,
             const VEM_UC* documentation) REQUIRES(zop_function_list_lock) {
  InstalledFunction* row = zop_function_list_find(name, owner.handle);
  if (row == nullptr) row = zop_function_list_append();
  if (row == nullptr) return ZOP_FAILURE;
  *row = {{}, owner.handle, owner.serial, handler, documentation};
  set_text(row->name, name);
  return ZOP_OK;
}

ZOP_RC store_all(std::span<const LibraryFunction> functions) REQUIRES(zop_function_list_lock) {
  for (const auto& [name, handler, documentation] : functions) {
    if (const ZOP_RC rc = store(name, {}, handler, documentation)) return rc;
  }
  return ZOP_OK;
}

}  // namespace

// The lock is kept until the last row: no other thread finds the table half filled.
ZOP_RC zop_function_list_init() {
  ZopInitU();
  if (has_library_functions) [[likely]] {
    return ZOP_OK;
  }
  const LockGuard guard(zop_function_list_lock);
  if (has_library_functions) return ZOP_OK;
  if (zop_function_list_create() != ZOP_OK) return ZOP_FAILURE;
  if (const ZOP_RC rc = store_all(zop_builtin_functions())) return rc;
  if (const ZOP_RC rc = zop_install_system_functions()) return rc;
  has_library_functions = true;
  return ZOP_OK;
}

ZOP_RC zop_install_system_functions() {
  const LockGuard guard(zop_function_list_lock);
  if (has_system_functions) return ZOP_OK;
  const ZOP_RC rc = store_all(zop_system_functions());
  has_system_functions = rc == ZOP_OK;
  return rc;
}

ZOP_RC zop_check_function_name(TextView name) {
  if (!name.empty() && name.size() <= kLongestName) return ZOP_OK;
  zop_set_message(u"The name of a function has 1 to 30 characters: '%.*s'",
                  static_cast<i32>(std::min<std::size_t>(name.size(), 100)), name.data());
  return ZOP_INVALID_PARAMETER;
}

ZOP_RC zop_install_function(const VEM_UC* name, ZOP_HANDLE owner, ZOP_ONCALL handler,
                            const VEM_UC* documentation) {
  if (const ZOP_RC rc = zop_function_list_init()) return rc;
  if (const ZOP_RC rc = zop_check_function_name(text_or_empty(name))) return rc;
  ConnectionRef connection = {};
  if (owner != 0) {
    const ZopCntl* const block = zop_get_cntl(owner);
    if (block == nullptr) return ZOP_INVALID_HANDLE;
    connection = ConnectionRef::of(*block);
  }
  const LockGuard guard(zop_function_list_lock);
  drop_orphans();
  return store(name, connection, handler, documentation);
}

bool zop_may_call(ZOP_HANDLE handle, const InstalledFunction& row) {
  if (row.owner == 0) return true;
  if (is_orphan(row)) return false;
  if (row.owner == handle) return true;
  const ZopCntl* const carrier = zop_carrier_of(handle);
  return carrier != nullptr && row.owner == carrier->handle;
}

ZOP_ONCALL zop_find_handler(const VEM_UC* name, ZOP_HANDLE handle) {
  const LockGuard guard(zop_function_list_lock);
  const InstalledFunction* const found =
      find_row(name, [handle](const auto& row) { return zop_may_call(handle, row); });
  return found != nullptr ? found->handler : nullptr;
}

std::vector<InstalledFunction> zop_installed_functions() {
  const LockGuard guard(zop_function_list_lock);
  drop_orphans();
  return *rows;
}

// ---- The table itself ---------------------------------------------------------------------------

ZOP_RC zop_function_list_create() try {
  rows->reserve(kFirstRoom);
  return ZOP_OK;
} catch (const std::bad_alloc&) {
  return ZOP_MEMORY_INSUFFICIENT;
}

InstalledFunction* zop_function_list_append() try {
  return &rows->emplace_back();
} catch (const std::bad_alloc&) {
  return nullptr;
}

InstalledFunction* zop_function_list_get(u32 n) {
  return n >= 1 && n <= rows->size() ? &(*rows)[n - 1] : nullptr;
}

InstalledFunction* zop_function_list_find(const VEM_UC* name, ZOP_HANDLE owner) {
  return find_row(name, [owner](const auto& row) {
    return row.owner == 0 || (row.owner == owner && !is_orphan(row));
  });
}

void zop_function_list_delete(u32 n) {
  if (zop_function_list_get(n) != nullptr) rows->erase(rows->begin() + (n - 1));
}

u32 zop_function_list_count() { return static_cast<u32>(rows->size()); }

bool zop_function_list_handle() { return rows->capacity() != 0; }

void zop_function_list_free() {
  const LockGuard guard(zop_function_list_lock);
  has_library_functions = has_system_functions = false;
  *rows = std::vector<InstalledFunction>();
}

// ---- Exported -----------------------------------------------------------------------------------

ZOP_RC ZopInstallFunctionU(const VEM_UC* name, ZOP_ONCALL handler, const VEM_UC* documentation) {
  return zop_install_function(name, 0, handler, documentation);
}

ZOP_RC ZopInstallFunctionExtU(ZOP_HANDLE connection, const VEM_UC* name, ZOP_ONCALL handler,
                              const VEM_UC* documentation) {
  if (!zop_is_initialized()) return ZOP_NOT_INITIALIZED;
  const CurrentConnection current(connection);
  return zop_with_reason(u"ZopInstallFunctionExt",
                         zop_owner_check(connection)
                             ? zop_install_function(name, connection, handler, documentation)
                             : ZOP_NOT_OWNER);
}

ZOP_RC ZopUninstallFunctionU(const VEM_UC* name) {
  zop_function_list_init();
  const LockGuard guard(zop_function_list_lock);
  drop_orphans();
  for (u32 n = 1; const InstalledFunction* const row = zop_function_list_get(n); ++n) {
    if (text_of(row->name) != text_or_empty(name)) continue;
    zop_function_list_delete(n);
    break;
  }
  return ZOP_OK;
}
