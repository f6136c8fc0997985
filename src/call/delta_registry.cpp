#include "call/delta_registry.h"

#include <algorithm>
#include <new>
#include <utility>

#include "call/table_deltas.h"
#include "core/trace_files.h"
#include "tables/table_operations.h"

namespace deltas {
namespace {

void set_primary(DELTA_HEAD& head, DeltaLink link) {
  head.lgHANDLE = link.handle;
  head.lgLOGO = link.id;
  head.va = link.handle != 0 ? kValidRegistration : 0;
}

void leave_chain(Registration leaving) REQUIRES(lock) {
  DELTA_HEAD& head = *leaving.object->head;
  const DeltaLink link = leaving.link();
  const DeltaLink next = leaving.object->next;
  if (DeltaLink{head.lgHANDLE, head.lgLOGO} == link) {
    set_primary(head, next);
    if (next.handle == 0) ox_tDetachHook(table_of(&head), link.handle);
    return;
  }
  for (Registration at = first_of(head); at; at = find(at.object->next)) {
    if (at.object->next == link) at.object->next = next;
  }
}

void join_chain(Registration joining) REQUIRES(lock) {
  DELTA_HEAD& head = *joining.object->head;
  Registration last = first_of(head);
  if (!last) return set_primary(head, joining.link());
  while (const Registration next = find(last.object->next)) last = next;
  last.object->next = joining.link();
}

void note_base(DeltaRegistry& registry) REQUIRES(lock) {
  if (delta_compaction == 0) return;
  const u32 before = registry.base;
  const u32 base =
      registry.objects.empty() ? registry.highest_id : registry.objects.begin()->first - 1;
  registry.base = base;
  if (!delta_traces_steps(registry.connection)) return;
  if (base > before) {
    zop_trace_printf(u"==== Delta compacting %d entries, new base is %d\n", base - before, base);
  } else if (base < before) {
    zop_trace_printf(u"==== Delta restoring %d entries, new base is %d\n", before - base, base);
  }
}

}  // namespace

constinit platform::Lock lock = {};

ZopCntl* active_connection(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_usable_cntl(handle);
  return connection && !connection->state.closed && !connection->delta.off ? connection : nullptr;
}

DeltaRegistry* registry_of(ZOP_HANDLE handle) {
  const ZopCntl* connection = zop_get_cntl(handle);
  return connection ? connection->delta.registry : nullptr;
}

DeltaRegistry* make_registry(ZopCntl& connection) {
  DeltaRegistry*& registry = connection.delta.registry;
  if (!registry) {
    delta_install_hook();
    registry = new (std::nothrow) DeltaRegistry{.connection = connection};
  }
  return registry;
}

Registration find(DeltaLink link) {
  DeltaRegistry* registry = registry_of(link.handle);
  return registry ? Registration{registry, link.id, registry->find(link.id)} : Registration{};
}

Registration first_of(const DELTA_HEAD& head) { return find({head.lgHANDLE, head.lgLOGO}); }

Registration find_in_chain(const DELTA_HEAD& head, ZOP_HANDLE handle) {
  Registration at = first_of(head);
  while (at && at.link().handle != handle) at = find(at.object->next);
  return at;
}

Registration enter(DeltaRegistry& registry, u32 id, DELTA_HEAD& head) {
  Registration entered = {&registry, id, nullptr};
  try {
    entered.object = &registry.objects[id];
  } catch (const std::bad_alloc&) {
    return {};
  }
  DeltaObject& object = *entered.object;
  const bool stays = object.head == &head;
  if (object.head && !stays) leave_chain(entered);
  object = {.head = &head,
            .next = stays ? object.next : DeltaLink{},
            .since = registry.log_end(),
            .brought_in = object.brought_in};
  if (!stays) join_chain(entered);
  table_of(&head)->registered = 1;
  head.lo = 0;
  set_owner(head);

  // Its own thread reads it without the lock, and makes all new ids.
  if (id > registry.highest_id) registry.highest_id = id;
  note_base(registry);
  trace_step(registry, kDeltaRegistered, id, &head);
  if (!stays) trace_step(registry, kDeltaHeadRegistered, id, &head);
  return entered;
}

void remove(Registration registration) {
  leave_chain(registration);
  registration.registry->objects.erase(registration.id);
  note_base(*registration.registry);
}

void take_info(DELTA_HEAD& head, const DELTA_INFO* info) {
  if (!info) return;
  const DELTA_INFO before = std::exchange(head.info, *info);
  if (info->locinfo != 0) return;
  head.info.value = before.value;
  head.info.locinfo = before.locinfo;
}

void set_owner(const DELTA_HEAD& head, u64 thread) {
  std::atomic_ref(table_of(&head)->owner).store(thread, std::memory_order_relaxed);
}

static u64 owner_of(const DELTA_HEAD& head) {
  return std::atomic_ref(table_of(&head)->owner).load(std::memory_order_relaxed);
}

bool is_own(const DELTA_HEAD& head) { return owner_of(head) == tables::this_thread(); }

bool may_read(const Registration& at) {
  return !at.object->changed || !tables::is_anothers(table_of(at.object->head));
}

bool may_change(const Registration& at) {
  const DeltaObject& object = *at.object;
  // Who has read one that is the program's may still be looking at its lines.
  return is_own(*object.head) || (!is_programs(object) && owner_of(*object.head) == 0);
}

void begin_step(DeltaRegistry& registry) {
  ++steps;
  const u64 last = std::exchange(registry.user, tables::this_thread());
  if (last == registry.user) return;
  const platform::LockGuard guard(lock);
  for (const auto& [id, object] : registry.objects) {
    if (object.is_brought && owner_of(*object.head) == last) set_owner(*object.head);
  }
}

void append_to_log(DeltaRegistry& registry, const DeltaLogEntry& entry) {
  try {
    registry.log.push_back(entry);
  } catch (const std::bad_alloc&) {
    registry.log_incomplete = true;
    return;
  }
  if (is_notice(entry.operation)) ++registry.pending;
  trace_step(registry, kDeltaLogged, entry.id, &entry);
}

void log_rebuild(Registration registration) {
  DeltaObject& object = *registration.object;
  if (object.rebuild_pending) return;
  object.rebuild_pending = object.changed = true;
  append_to_log(*registration.registry, {registration.id, kDeltaRebuild, 0, 0});
}

void give_up(Registration known) {
  if (known.object->is_shared()) append_to_log(*known.registry, {known.id, kDeltaReject, 0, 0});
  known.object->withdrawn = true;
  known.object->aside.reset();
}

void empty_log(DeltaRegistry& registry) {
  if (registry.log.empty()) return;
  registry.log_start = registry.log_end();
  registry.log.clear();
  registry.pending = 0;
  trace_step(registry, kDeltaLogDropped, 0);
}

}  // namespace deltas
