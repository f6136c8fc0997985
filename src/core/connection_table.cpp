#include "core/connection_table.h"

#include <memory>
#include <utility>

#include "core/connection_errors.h"
#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/environment_cache.h"
#include "core/freed_handles.h"
#include "core/settings.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "platform/lock.h"
#include "tables/table_streams.h"

namespace connection_table {
constinit std::atomic<ZopCntl*> groups[kMaxGroups];
constinit std::atomic<bool> owner_check;
}  // namespace connection_table

namespace {

using namespace connection_table;
using platform::LockGuard;

constexpr u32 kSmallestScratch = 1024;

constinit std::atomic<bool> ready;
constinit platform::Lock table_lock = {};  // also held to add a group and to take a block into use
u32 groups_in_use GUARDED_BY(table_lock);
// The handle to give next; 0: the first of a new group.
ZOP_HANDLE cursor GUARDED_BY(table_lock);
// Outlasts an unload, as references to connections may.
u32 last_serial GUARDED_BY(table_lock);

constexpr ZOP_HANDLE first_handle_of(u32 group) { return group << kSlotBits | 1; }

bool is_free(ZOP_HANDLE handle) {
  const ZopCntl* block = zop_get_cntl_any(handle);
  return block && !block->in_use && !block->transport_left && block->turn.is_free() &&
         !zop_rests(handle);
}

// 0 without one.
ZOP_HANDLE lowest_free_handle(ZOP_HANDLE from = 1) REQUIRES(table_lock) {
  for (ZOP_HANDLE handle = from; handle < first_handle_of(groups_in_use); ++handle) {
    if (is_free(handle)) return handle;
  }
  return 0;
}

// Its first handle, or 0.
ZOP_HANDLE add_group() REQUIRES(table_lock) {
  if (groups_in_use == kMaxGroups) return 0;
  auto* blocks = static_cast<ZopCntl*>(zop_resize(nullptr, kSlots * sizeof(ZopCntl)));
  if (!blocks) return 0;
  std::uninitialized_value_construct_n(blocks, kSlots);
  groups[groups_in_use].store(blocks, std::memory_order_release);
  return first_handle_of(groups_in_use++);
}

void set_defaults(ZopCntl& connection, const CodePage& own_code_page) {
  zop_set_partner_char_size(connection, sizeof(VEM_UC));
  zop_use_default_conversion(connection);
  connection.own_code_page = own_code_page;
  connection.delta.off = zop_settings.no_delta;
  connection.delta.trace_level = static_cast<u32>(zop_settings.delta_trace_level);
  set_text(connection.partner.kind, u"3");
  zop_use_default_statistics(connection);
}

// Handles are given in ascending order, and again from the first, so that a freed one rests for a
// while: a stale copy of it is then refused instead of reaching a stranger's connection.
ZOP_HANDLE take_block(ThrId owner, const CodePage& own_code_page) {
  const LockGuard guard(table_lock);
  while (zop_end_longest_rest(kMostResting) != 0) {
  }
  ZOP_HANDLE handle = cursor == 0 || is_free(cursor) ? cursor : lowest_free_handle();
  if (handle == 0) handle = add_group();
  if (handle == 0) handle = lowest_free_handle();
  if (handle == 0) handle = zop_end_longest_rest(0);
  ZopCntl* const block = zop_get_cntl_any(handle);
  if (!block) return 0;

  ZopCntl& connection = *block;
  connection.turn.take(TurnFor::kWork);  // from a thread that is late, and finds no connection
  connection = {};
  connection.handle = connection.driver.own_handle = handle;
  connection.owner = owner;
  if (++last_serial == 0) last_serial = 1;
  connection.serial = last_serial;
  set_defaults(connection, own_code_page);
  connection.state.opening = true;
  connection.in_use = true;
  connection.turn.give_back();

  cursor = lowest_free_handle(handle + 1);
  if (cursor == 0) cursor = lowest_free_handle();
  return handle;
}

void free_group(ZopCntl* blocks) {
  for (u32 index = 0; index < kSlots; ++index) {
    zop_release_credentials(blocks[index].logon);
    zop_release_io_buffer(blocks[index]);
  }
  zop_resize(blocks, 0);
}

u32 status_of(const ZopCntl& connection) {
  const ConnectionState& state = connection.state;
  const auto bit_if = [](bool is_set, u32 bit) { return is_set ? bit : 0; };
  return kStatusInUse | kStatusAllocated | bit_if(state.opened, kStatusOpened) |
         bit_if(state.accepted, kStatusAccepted) | bit_if(state.reading, kStatusReading) |
         bit_if(state.writing, kStatusWriting) | bit_if(state.spooled, kStatusSpooled) |
         bit_if(state.broken, kStatusBroken);
}

bool has_attachment(const AttachedContext& attached) {
  return attached.on_close || attached.on_free || attached.context;
}

}  // namespace

void HeldTurn::wait(ZopCntl& connection, TurnFor purpose) {
  if (is_strangers(connection)) return;
  is_refused_ = purpose == TurnFor::kIfIdle || purpose == TurnFor::kIfSpare;
  if (is_refused_) return;
  connection.turn.take(purpose);
  connection_ = &connection;
}

ZopCntl* zop_resume_turn(ConnectionRef ref, TurnFor purpose) {
  ZopCntl* const connection = ref.get();
  if (connection == nullptr || connection->turn.is_mine()) return connection;
  connection->turn.take(purpose);
  if (ref.get() != nullptr) return connection;
  connection->turn.give_back();
  return nullptr;
}

bool zop_owner_check(ZOP_HANDLE handle) {
  const ThrId thread = ThrGetCurrentId();  // first, or an unloading may free the table meanwhile
  ZopCntl* connection = zop_get_cntl(handle);
  return connection ? zop_may_use(*connection, thread) : !owner_check;
}

ZopCntl* zop_get_usable_cntl(ZOP_HANDLE handle) {
  const ThrId thread = ThrGetCurrentId();
  ZopCntl* connection = zop_get_cntl(handle);
  return connection && zop_may_use(*connection, thread) ? connection : nullptr;
}

// Threads that come at once all do the same.
void zop_handle_table_init() {
  if (ready) return;
  zop_trace_env_reread();
  owner_check = zop_getenv(u"ZOP_OWNER_CHECK") != nullptr;
  ItsSetErrorHook([](i32 site, const VEM_UC* operation, const VEM_UC* what) {
    zop_error_printf(0, u"%-5d ==> error %s %s\n", site, operation, what);
  });
  zop_get_globals();
  ready = true;
}

bool zop_handle_table_ready() { return ready; }

ZOP_HANDLE open_new() {
  const bool timed = zop_settings.trace_time == 1;
  if (timed) zop_error_printf(0, u"-> open_new\n");
  zop_handle_table_init();
  CodePage own_code_page;
  GetCodePage(kPageDefault, own_code_page.data());
  const ZOP_HANDLE handle = take_block(ThrGetCurrentId(), own_code_page);
  if (handle == 0) {
    zop_report_io_error(ZOPIO_ERROR_NOMEM);
  } else if (timed) {
    zop_error_printf(0, u"<- open_new\n");
  }
  return handle;
}

void zop_free_handle_table(bool alone) {
  if (!alone) return;
  const LockGuard guard(table_lock);
  for (u32 group = 0; group < groups_in_use; ++group) free_group(groups[group].exchange(nullptr));
  groups_in_use = 0;
  cursor = 0;
  ready = false;
}

void zop_handle_table_reset() {
  zop_handle_table_init();
  zop_reset_buffers4uc();
}

u32 zop_handle_table_save(ZopHandleTableState* state) {
  zop_handle_table_init();
  zop_close_thread_traces(thread_block::current);
  const LockGuard guard(table_lock);
  *state = {reinterpret_cast<std::uintptr_t>(groups), groups_in_use != 0 ? kSlots + 1 : 0, cursor,
            groups_in_use};
  return sizeof *state;
}

u32 zop_handle_table_restore(const ZopHandleTableState* state) {
  zop_handle_table_init();
  const LockGuard guard(table_lock);
  const auto saved = static_cast<ZOP_HANDLE>(state->cursor);
  if (is_free(saved)) cursor = saved;
  return sizeof *state;
}

i32 zop_iterate_handles(const u32* group_key, u32 select, u32 exclude, ConnectionVisitor visit,
                        void* first, void* second) {
  if (!visit || !zop_get_globals()) return 0;
  // A plain walk over all must not read what only their own threads may.
  const bool needs_state = !(select & kStatusInUse) || exclude != 0;
  i32 answer = 0;
  zop_find_connection([&](ZOP_HANDLE handle, ZopCntl& connection) {
    if (group_key && connection.group_key != *group_key) return false;
    const u32 status = needs_state ? status_of(connection) : kStatusInUse;
    if ((status & select) && !(status & exclude))
      answer = visit(handle, &connection, first, second);
    return answer != 0;
  });
  return answer;
}

ZOP_RC zop_attach_context(ZopCntl* connection, ZOP_ON_HANDLE on_close, ZOP_ON_HANDLE on_free,
                          void* context) {
  if (!connection) return ZOP_INVALID_HANDLE;
  if (has_attachment(connection->attached)) return ZOP_INVALID_PARAMETER;
  connection->attached = {on_close, on_free, context};
  return ZOP_OK;
}

ZOP_RC zop_get_attached_context(const ZopCntl* connection, void** context) {
  if (!connection) return ZOP_INVALID_HANDLE;
  if (!context) return ZOP_INVALID_PARAMETER;
  *context = connection->attached.context;
  return *context ? ZOP_OK : ZOP_FAILURE;
}

ZOP_RC zop_detach_context(ZopCntl* connection, ZOP_ON_HANDLE* on_close, ZOP_ON_HANDLE* on_free,
                          void** context) {
  if (!connection) return ZOP_INVALID_HANDLE;
  if (!on_close || !on_free || !context) return ZOP_INVALID_PARAMETER;
  const AttachedContext attached = std::exchange(connection->attached, {});
  *on_close = attached.on_close;
  *on_free = attached.on_free;
  *context = attached.context;
  return has_attachment(attached) ? ZOP_OK : ZOP_FAILURE;
}

ZOP_RC zop_set_free_callback(ZopCntl* connection, void* argument, ZOP_ON_HANDLE callback) {
  if (!connection) return ZOP_INVALID_HANDLE;
  connection->free_callback = argument ? callback : nullptr;
  connection->free_argument = argument;
  return ZOP_OK;
}

u8* zop_get_cntl_buffer(ZOP_HANDLE handle, u32 size) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection || size == 0) return nullptr;
  OwnedBytes& scratch = connection->scratch;
  if (scratch.length < size) {
    size = std::max(size, kSmallestScratch);
    auto* grown = static_cast<u8*>(zop_resize(scratch.data, size));
    if (!grown) return nullptr;
    scratch = {grown, size};
  }
  return scratch.data;
}
