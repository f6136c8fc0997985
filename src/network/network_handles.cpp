#include "network/network_handles.h"

#include <algorithm>
#include <memory>
#include <new>

#include "base/threads.h"
#include "blocks/fixed_table.h"
#include "network/close_and_shutdown.h"
#include "network/handle_settings.h"
#include "network/message_packets.h"
#include "network/name_lookup_cache.h"
#include "network/own_addresses.h"
#include "network/socket_interface.h"
#include "platform/lasting.h"
#include "platform/platform.h"
#include "platform/programs.h"
#include "text/formatter_library.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";
constexpr i32 kDefaultHandles = 2048;

using platform::LockGuard;

// Zeroed storage: a record that was never used costs no memory and is free.
alignas(NiHdlRec) std::byte handle_storage[NI_FD_SETSIZE * sizeof(NiHdlRec)];

// The layer is started and stopped under this lock. It counts as running for the thread that builds
// it, and for all others once it is complete.
platform::Lock start_lock;
i32 users GUARDED_BY(start_lock);  // below 0 after more exits than starts
std::atomic<bool> complete;

// The numbers that are free. The one given back last is taken first.
constinit platform::Lasting<std::unique_ptr<u64[]>> free_handles_block
    GUARDED_BY(network::handles_lock);
FixedTable* free_handles GUARDED_BY(network::handles_lock);

// Creations before the first of this start: a thread that still closes a handle of an earlier start
// must not give its number back to this one.
u64 creations GUARDED_BY(network::handles_lock);
u64 creations_before_start GUARDED_BY(network::handles_lock);

// ---- Start and stop --------------------------------------------------------------------------

i32 socket_layer_result(i32 si_code, SiFunction function, i32 error, const VEM_UC* detail) {
  if (si_code == SI_OK) return 0;
  return NI_CALL_FAILURE(NIEINTERN, SiOsCallName(function), error, u"%s", detail);
}

i32 build_table(i32 max_handles) {
  const u64 size = FtCalcSize(0, max_handles, 4);
  const LockGuard guard(network::handles_lock);
  free_handles_block->reset(new (std::nothrow) u64[size / sizeof(u64) + 1]());
  if (*free_handles_block == nullptr) {
    TRACE_ERROR(u"NiIInit: failed to allocate nitab_free (%u)", static_cast<u32>(size));
    return NIEINTERN;
  }
  FtInit(free_handles_block->get(), u"NITAB_FREE", 0, max_handles, 4, &free_handles);
  take_entry(free_handles);  // 0 is never a handle
  creations_before_start = creations;
  ni_max_hdls = max_handles;
  TRACE(2, u"NiIInit: allocated nitab (%d entries at %p)\n", max_handles, nitab);
  return 0;
}

bool has_table() {
  const LockGuard guard(network::handles_lock);
  return free_handles != nullptr;
}

void release_table() {
  const LockGuard guard(network::handles_lock);
  free_handles = nullptr;
  free_handles_block->reset();
  ni_max_hdls = kDefaultHandles;
}

i32 start_lookups() {
  const i32 cache = network::init_lookup_cache();
  if (cache == NI_ALREADY) {
    // Callers rely on: this spelling.
    TRACE(2, u"NiIInit: host-/servbuffer alreay initialized\n");
  } else if (cache != 0) {
    TRACE_ERROR(u"NiIInit: failed to create host-/servbuffer (rc=%d)", cache);
    return cache;
  }
  const i32 addresses = NILOCALHOST::init();
  if (addresses == NI_ALREADY) {
    TRACE_WARNING(u"NiIInit: localhost structures already initialized");
  } else if (addresses != 0) {
    TRACE_ERROR(u"NiIInit: failed to initialize NILOCALHOST (rc=%d)", addresses);
    if (cache == 0) NiHslExit();  // one that the caller made stays for the next start
    return addresses;
  }
  return 0;
}

// Answers NI_ALREADY when the layer runs and only has one user more.
i32 add_user(i32 max_handles) {
  const LockGuard guard(start_lock);
  if (users >= 1) {
    ++users;
    return NI_ALREADY;
  }
  if (max_handles < 1 || max_handles > static_cast<i32>(NI_FD_SETSIZE)) {
    TRACE_ERROR(u"NiInit3: wrong number of ni_max_hdls %d", max_handles);
    return NIEINVAL;
  }
  if (users < 0) TRACE_WARNING(u"NiInit: NI initialization negative (%d)", users);

  users = 1;  // what the start calls finds a running layer
  i32 rc = NiIInit(static_cast<u32>(max_handles));
  if (rc == 0) {
    rc = NiBufInit();
    if (rc != 0) NiIExit();
  }
  if (rc != 0) users = 0;
  complete = rc == 0;
  return rc;
}

// ---- Records ---------------------------------------------------------------------------------

NiHdlRec* take_record(i32 socket) {
  const LockGuard guard(network::handles_lock);
  const i32 hdl = free_handles == nullptr ? -1 : take_entry(free_handles);
  if (hdl == -1) return nullptr;

  NiHdlRec* const rec = &nitab[hdl];
  static_cast<NiConnection&>(*rec) = {};
  network::install_socket(rec, {.socket = socket, .family = SI_AF_INET, .type = SI_SOCK_STREAM});
  rec->flags = NI_BLOCKING;
  rec->output_taken = 0;
  rec->has_control_rest = false;
  rec->input_ended = false;
  rec->start_time = platform::wall_clock_seconds();
  rec->trace_all = ni_trace_all_default.load();
  rec->creation = ++creations;
  rec->state = NI_INITIAL;
  return rec;
}

i32 socket_of(const NiHdlRec* rec) {
  const LockGuard guard(network::handles_lock);
  return rec->in_use() ? rec->sock.socket : -1;
}

void close_handles(bool also_without_socket) {
  for (NiHandle hdl = 0; hdl < ni_max_hdls; ++hdl) {
    NiHdlRec* rec = &nitab[hdl];
    if (also_without_socket ? rec->in_use() : socket_of(rec) != -1) NiICloseHandle(&rec);
  }
}

// ---- Threads ---------------------------------------------------------------------------------

// The key lasts as long as the process: threads keep their records when the layer stops.
ThrKey* thread_record_key() {
  static ThrKey key = kNoKey;
  static const int created =
      ThrKeyGet(&key, [](void* record) { NiIThrExit(static_cast<NiThreadRecord*>(record)); });
  static_cast<void>(created);
  return &key;
}

NiThreadRecord* thread_record() {
  return static_cast<NiThreadRecord*>(ThrKeyVarGet(thread_record_key()));
}

void close_datagram_handle(NiHdlRef* handle) {
  if (NiHdlRec* rec = handle->resolve()) NiICloseHandle(&rec);
  *handle = {};
}

void close_datagram_handles(NiThreadRecord* record) {
  close_datagram_handle(&record->nidg_hdl);
  close_datagram_handle(&record->dgsend_hdl);
}

}  // namespace

const VEM_UC* network::state_name(u32 state) {
  static constexpr const VEM_UC* kNames[] = {u"NI_FREE",      u"NI_INITIAL", u"NI_CONN_WAIT",
                                             u"NI_CONNECTED", u"NI_LISTEN",  u"NI_DG_UNCONNECTED"};
  return state >= NI_FREE && state <= NI_DG_UNCONNECTED ? kNames[state - NI_FREE] : u"???";
}

NiHdlRec* const nitab = reinterpret_cast<NiHdlRec*>(handle_storage);
std::atomic<i32> ni_max_hdls = kDefaultHandles;
std::atomic<i32> ni_max_sock;
std::atomic<u8> ni_trace_all_default;
std::atomic<u32> ni_socket_changes;
platform::Lock network::handles_lock;

// ---- Start and stop --------------------------------------------------------------------------

i32 NiInit() {
  const i32 rc = add_user(kDefaultHandles);
  if (rc == NI_ALREADY) TRACE(2, u"NiInit: NI already initialized\n");
  return rc == NI_ALREADY ? 0 : rc;
}

i32 NiInit2(i32 max_handles) {
  if (max_handles < 0) {
    TRACE_ERROR(u"NiInit2: negative number of ni_max_hdls %d", max_handles);
    return NIEINVAL;
  }
  const i32 rc = add_user(max_handles);
  if (rc == NI_ALREADY) {
    TRACE(1, u"NiInit2: NI already initialized; param 'maxHandles' ignored\n");
  }
  return rc == NI_ALREADY ? 0 : rc;
}

i32 NiInit3(u32 max_handles) {
  return add_user(static_cast<i32>(std::min(max_handles, NI_FD_SETSIZE + 1)));
}

i32 network::ensure_started() {
  if (complete) return 0;
  const LockGuard guard(start_lock);
  return users >= 1 ? 0 : NiInit();
}

i32 NiExit() {
  const LockGuard guard(start_lock);
  --users;
  if (users > 0) return 0;
  if (users < 0) {
    TRACE(2, u"NiExit: NI library already released (%d)\n", users);
    return NI_ALREADY;
  }
  complete = false;
  const i32 core = NiIExit();  // first: buffered handles need their layer to be closed
  const i32 buffered = NiBufExit();
  return core != 0 ? core : buffered;
}

i32 NiIInit(u32 max_handles) {
  // A new table would hand out the numbers of handles that are in use.
  if (has_table()) {
    TRACE_WARNING(u"NiIInit: NI already initialized (%p)", nitab);
    NiWalkNiTab(NiIHdlDumpWalk, nullptr);
    return 0;
  }
  // Once connections have taken all descriptors, the first failure to be reported could not load
  // it, and would end the process.
  try {
    nlsui_loadLibu16();
  } catch (const std::bad_alloc&) {
    return NIEINTERN;
  }
  i32 error = 0;
  const i32 si_code = SiInit(&error);
  i32 rc = socket_layer_result(si_code, SI_FN_INIT, error, u"NiIInit: SiInit failed");
  if (rc != 0) return rc;
  rc = build_table(static_cast<i32>(max_handles));
  if (rc == 0) rc = start_lookups();
  if (rc != 0) {
    release_table();
    SiExit(nullptr);
  }
  return rc;
}

i32 NiIExit() {
  close_handles(true);
  NiHslExit();
  i32 error = 0;
  const i32 si_code = SiExit(&error);
  NILOCALHOST::exit();
  release_table();
  return socket_layer_result(si_code, SI_FN_EXIT, error, u"NiIExit: SiExit failed");
}

// ---- Handles ---------------------------------------------------------------------------------

NiHdlRef NiHdlRef::to(const NiHdlRec* rec) {
  return rec == nullptr ? NiHdlRef{} : NiHdlRef{NiRecToHdl(rec), rec->creation};
}

NiHdlRec* NiHdlRef::resolve() const {
  NiHdlRec* const rec = NiHdlToRec(hdl);
  return rec != nullptr && rec->in_use() && rec->creation == creation ? rec : nullptr;
}

void network::install_socket(NiHdlRec* rec, const SI_SOCK& sock) {
  const LockGuard guard(handles_lock);
  rec->sock = sock;
  rec->own_since = platform::fork_count();
  ni_max_sock = std::max(ni_max_sock.load(), sock.socket);
  ++ni_socket_changes;
}

void network::give_back_number(const NiHdlRec* rec) {
  const LockGuard guard(handles_lock);
  if (free_handles != nullptr && rec->creation > creations_before_start) {
    give_back_entry(free_handles, NiRecToHdl(rec));
  }
}

i32 NiCreateHandle(i32 socket, NiHdlRec** rec) {
  const i32 started = network::ensure_started();
  *rec = started == 0 ? take_record(socket) : nullptr;
  if (*rec == nullptr) {
    SI_SOCK unused = {.socket = socket};
    if (socket != -1) SiClose(&unused);
    return started != 0 ? started : NI_TRACED_FAILURE(NIEINVAL, u"NiCreateHandle: no free handle");
  }
  NI_TRACE(*rec, u"NiCreateHandle: state hdl %d / socket %d NI_INITIAL\n", NiRecToHdl(*rec),
           socket);
  return 0;
}

void NiSetStat(NiHdlRec* rec, NiState state) {
  rec->state = state;
  NI_TRACE(rec, u"NiSetStat: state hdl %d %s\n", NiRecToHdl(rec), network::state_name(state));
}

i32 NiHdlToSock(NiHandle hdl, i32* socket) {
  const bool in_table = hdl >= 0 && hdl < ni_max_hdls;
  *socket = in_table ? socket_of(&nitab[hdl]) : -1;
  if (*socket != -1) return 0;
  TRACE_ERROR(u"NiHdlToSock: hdl %d or socket %d invalid", hdl, *socket);
  return NI_FAILURE(NIEINVAL, u"");
}

i32 NiSockToHdl(i32 socket, NiHandle* hdl) {
  const LockGuard guard(network::handles_lock);
  for (*hdl = 0; *hdl < ni_max_hdls; ++*hdl) {
    if (nitab[*hdl].in_use() && nitab[*hdl].sock.socket == socket) return 0;
  }
  *hdl = kNoHandle;
  return NI_FAILURE(NIEINVAL, u"");
}

void NiWalkNiTab(void (*visit)(NiHandle hdl, void* argument), void* argument) {
  const LockGuard guard(network::handles_lock);
  for (NiHandle hdl = 0; hdl < ni_max_hdls; ++hdl) {
    if (nitab[hdl].in_use()) visit(hdl, argument);
  }
}

void NiTstWalkFunc(NiHandle hdl, void* text) {
  TRACE(1, u"handle %d: %s\n", hdl, static_cast<const VEM_UC*>(text));
}

void NiTstWalk() {
  VEM_UC text[] = u"NiTstWalk";
  NiWalkNiTab(NiTstWalkFunc, text);
}

void NiISetTraceAll(NiHandle hdl, const u8* value) {
  if (value != nullptr && hdl >= 0 && hdl < ni_max_hdls) nitab[hdl].trace_all = *value;
}

void NiTraceAllOn() {
  NiWalkNiTab([](NiHandle hdl, void*) { nitab[hdl].trace_all = 1; }, nullptr);
}

void NiTraceAllOff() {
  NiWalkNiTab([](NiHandle hdl, void*) { nitab[hdl].trace_all = 0; }, nullptr);
}

void NiTrcMask(const NI_MASK_T* mask, const VEM_UC* name) {
  u32 found = 0;
  for (u32 hdl = 0; hdl < NI_FD_SETSIZE && found <= mask->hdl_count; ++hdl) {
    if ((mask->words[hdl / 32] >> hdl % 32 & 1) == 0) continue;
    ++found;
    TRACE(2, u"%s: hdl %d\n", name, hdl);
  }
  if (found != mask->hdl_count) {
    TRACE(2, u"%s: m->hdl_count %d but found %d\n", name, mask->hdl_count, found);
  }
}

i32 NiICloseAll() {
  if (complete) close_handles(false);
  return 0;
}

// ---- Threads ---------------------------------------------------------------------------------

i32 NiIThrInit() {
  if (thread_record() != nullptr) return 0;
  auto* const record = new (std::nothrow) NiThreadRecord();
  if (record == nullptr) {
    TRACE(2, u"NiIThrInit: failed to allocate thr_global (%u)\n", u32{sizeof *record});
    return NIEINTERN;
  }
  if (ThrKeyVarSet(thread_record_key(), record) == THR_ERR_OK) return 0;
  delete record;
  return NIEINTERN;
}

i32 NiThrInit() { return complete ? NiIThrInit() : NI_ALREADY; }

NiThreadRecord* NiIGetThrGlob() {
  if (network::ensure_started() != 0 || NiIThrInit() != 0) return nullptr;
  return thread_record();
}

// Must not ask for the thread's record in a way that makes a new one.
void NiIThrExit(NiThreadRecord* record) {
  if (record == nullptr) record = thread_record();
  if (record == nullptr) return;
  close_datagram_handles(record);
  if (record == thread_record()) ThrKeyVarSet(thread_record_key(), nullptr);
  delete record;
}

void NiThrExit(NiThreadRecord* record) {
  if (complete) NiIThrExit(record);
}

i32 NiIDgGetHdl(NiHandle* hdl) {
  const NiThreadRecord* const record = NiIGetThrGlob();
  *hdl = record == nullptr ? kNoHandle : NiRecToHdl(record->nidg_hdl.resolve());
  return *hdl != kNoHandle ? 0 : NI_FAILURE(NIEINVAL, u"");
}

i32 NiIDgClose() {
  if (NiThreadRecord* const record = thread_record()) close_datagram_handles(record);
  return 0;
}
