#include "trace/trace_core.h"

#include <new>

#include "base/threads.h"
#include "platform/platform.h"
#include "text/formatted_text.h"

constinit std::atomic<i32> DpTraceLevel = 0;
constinit std::atomic<DpHandle> DpTrcHandle = nullptr;
constinit std::atomic<i32> DpLogSwitch = 3;
constinit i32 DpLineLevel = 2;
constinit VEM_UC DpLocationBuffer[32] = {};

// ---- The lock and the shared values ----------------------------------------------------------
constinit platform::Lock trace::lock = {};

namespace {
constinit std::atomic<i32> lock_count = 0;
}

void DpLock() {
  ++lock_count;
  platform::lock_enter(&trace::lock);
}

void DpUnlock() {
  platform::lock_leave(&trace::lock);
  --lock_count;
}

bool DpLockInit() { return true; }

i32 DpLockCount() { return lock_count; }

namespace {
constexpr i32 kNoWish = -1;
constinit i32 level_before_wish GUARDED_BY(trace::lock) = kNoWish;
constinit i64 largest_file_of_wish GUARDED_BY(trace::lock) = 0;
}  // namespace

void DpTrcSetLevel(i32 level) {
  const trace::LockGuard lock;
  level_before_wish = kNoWish;
  DpTraceLevel = level;
}

void DpTrcFollowWish(i32 level, i64 largest_file) {
  const trace::LockGuard lock;
  if (level <= DpTraceLevel) return;
  if (level_before_wish == kNoWish) level_before_wish = DpTraceLevel;
  largest_file_of_wish = largest_file;
  DpTraceLevel = level;
}

void DpTrcEndWish() {
  const trace::LockGuard lock;
  if (level_before_wish != kNoWish) DpTrcSetLevel(level_before_wish);
}

i32 DpTrcGetLevel() { return DpTraceLevel; }

void DpTrcSetFile(DpHandle hdl) {
  const trace::LockGuard lock;
  DpTrcHandle = hdl;
}
DpHandle DpTrcGetFile() { return DpTrcHandle; }

namespace trace {

LocationBracket::LocationBracket(const VEM_UC* module, int line) {
  DpLock();
  const ErrnoGuard keep_errno;
  swprintfU16(DpLocationBuffer, std::size(DpLocationBuffer), u"%-12.12s%d", module, line);
}

// ---- Streams of threads ----------------------------------------------------------------------
constinit ComponentTable components = {};
constinit std::FILE* main_file = nullptr;
constinit ThreadTrace* thread_traces = nullptr;
constinit u32 closed_streams = 0;
constinit std::time_t time_line_second = 0;

namespace {
constinit ThrKey thread_key = kNoKey;
}

ThreadTrace* CTrcIGetThrAdm() {
  if (thread_key == kNoKey && ThrKeyGet(&thread_key, CTrcThrAdmFree) != THR_ERR_OK) return nullptr;
  if (void* known = ThrKeyVarGet(&thread_key)) return static_cast<ThreadTrace*>(known);

  auto* made = new (std::nothrow) ThreadTrace{main_file, thread_traces};
  if (made == nullptr || ThrKeyVarSet(&thread_key, made) != THR_ERR_OK) {
    delete made;
    fprintfU16(notice_stream(), u"CTrcIGetThrAdm failed\n");
    return nullptr;
  }
  return thread_traces = made;
}

void CTrcThrAdmFree(void* thread_trace) {
  const LockGuard guard;
  if (thread_key == kNoKey) return;
  void* own = ThrKeyVarGet(&thread_key);
  auto* record = static_cast<ThreadTrace*>(thread_trace != nullptr ? thread_trace : own);
  if (record == nullptr) return;
  if (record == own) ThrKeyVarSet(&thread_key, nullptr);

  ThreadTrace** link = &thread_traces;
  while (*link != record) link = &(*link)->next;
  *link = record->next;
  for (Component& component : components) {
    if (component.owner == record) component.owner = nullptr;
  }
  delete record;
}

std::FILE* thread_stream() {
  const ThreadTrace* own = CTrcIGetThrAdm();
  return own != nullptr && own->stream != nullptr ? own->stream : notice_stream();
}

std::FILE* notice_stream() { return main_file != nullptr ? main_file : stderr; }

// ---- Handles ---------------------------------------------------------------------------------
bool Target::hides(i32 level) const {
  if (letter() != 0 && component->level < level) return true;
  if (level_before_wish == kNoWish) return false;
  const i64 size = stream != stderr ? std::ftell(stream) : -1;  // of a pipe -1 too
  if (size >= 0 && size < largest_file_of_wish) return false;
  DpTrcEndWish();
  return DpTraceLevel < level;
}

Target resolve(DpHandle hdl) {
  if (hdl == nullptr) return {stderr, nullptr};
  const auto distance =
      reinterpret_cast<std::uintptr_t>(hdl) - reinterpret_cast<std::uintptr_t>(components.rows);
  const std::uintptr_t row = distance / sizeof(Component);  // huge for an address before the table
  if (row == 0 || row >= std::size(components.rows)) {
    return {static_cast<std::FILE*>(hdl), nullptr};
  }
  Component* component = components.rows + row;
  if (component < components.end()) return {thread_stream(), component};

  fprintfU16(notice_stream(),
             u"ERROR => CTRC_IS_HANDLE2 != CTRC_IS_HANDLE\n"
             u"         hdl                      =%p\n"
             u"         ctrcadm                  =%p\n"
             u"         next_free_comp           =%d\n"
             u"         ctrcadm + next_free_comp =%p\n",
             hdl, components.rows, components.next_free, components.end());
  return {thread_stream(), nullptr, true};
}

std::time_t current_second() { return platform::wall_clock_seconds(); }

}  // namespace trace
