// trace.h
// The developer trace: one log for the whole library, in UTF-8 files. Every room may write to it.
//
// To write a line, use the TRACE macros below. They cost one load and one branch while the trace is
// off, and carry out what every writer relies on: the trace lock around the call, and the level or
// the location of the line set inside it.
//
//   constexpr VEM_UC kTraceModule[] = u"nixxsl";  // once in a file that writes error lines
//   TRACE(2, u"NiIClose: handle %d closed\n", handle);
//   TRACE_ERROR(u"NiIClose: invalid handle (%d)", handle);
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "platform/lock.h"
#include "platform/types.h"
#include "text/checked_format.h"

// Where a line goes: null is standard error, a component handle (CTrcAddComp) writes to the calling
// thread's trace file with the component's letter and level, any other value is an open stream.
using DpHandle = void*;

// ---- Shared values ---------------------------------------------------------------------------
extern std::atomic<i32> DpTraceLevel;      // 0 off, 1 errors, 2 trace, 3 detailed trace
extern std::atomic<DpHandle> DpTrcHandle;  // the default handle, which most modules pass
extern std::atomic<i32> DpLogSwitch;       // LOG records are made while it is not 0

// ---- The lock --------------------------------------------------------------------------------
// Held around every call of a writer. Recursive.
namespace trace {
extern constinit platform::Lock lock;
}
void DpLock() ACQUIRES(trace::lock);
void DpUnlock() RELEASES(trace::lock);
bool DpLockInit();  // always true
i32 DpLockCount();  // calls of DpLock not yet left, waiting ones included

extern i32 DpLineLevel GUARDED_BY(trace::lock);  // of the plain line being written; 2 between lines
// Module and line of the error line being written.
extern VEM_UC DpLocationBuffer[32] GUARDED_BY(trace::lock);

// The level and the default handle as functions.
void DpTrcSetLevel(i32 level);
i32 DpTrcGetLevel();
void DpTrcSetFile(DpHandle hdl);  // the default handle
DpHandle DpTrcGetFile();

// A higher level that somebody outside asks for. It ends with the next DpTrcSetLevel, or once it
// has filled a trace file up to that size. Standard error gets none of it.
void DpTrcFollowWish(i32 level, i64 largest_file);
void DpTrcEndWish();

// ---- Writers ---------------------------------------------------------------------------------
// Called with the lock held. V takes an argument list, A an 8-bit format and 8-bit texts. Most
// begin with a time line when the second has changed, and a thread tag.
//
// DP_WRITER declares name(hdl, format, arguments...), whose format the compiler checks.
#define DP_WRITER(name, Char)                                                                \
  namespace unchecked {                                                                      \
  void name(DpHandle hdl, const Char* format, ...);                                          \
  }                                                                                          \
  template <class... A>                                                                      \
  void name(DpHandle hdl, formatter::PrintFormat<Char, formatter::Use::kPrint, A...> format, \
            A... arguments) {                                                                \
    unchecked::name(hdl, format, arguments...);                                              \
  }
DP_WRITER(DpTrc, VEM_UC)
void DpTrcV(DpHandle hdl, const VEM_UC* format, va_list arguments);
DP_WRITER(DpTrcNoThr, VEM_UC)
DP_WRITER(DpTrcNoTime, VEM_UC)
DP_WRITER(DpTrcBare, VEM_UC)
DP_WRITER(DpTrcA, char)
void DpTrcAV(DpHandle hdl, const char* format, va_list arguments);
DP_WRITER(DpTrcNoThrA, char)
DP_WRITER(DpTrcNoTimeA, char)
DP_WRITER(DpTrcBareA, char)

// Error lines end with the location buffer.
DP_WRITER(DpTrcErr, VEM_UC)
void DpTrcErrV(DpHandle hdl, const VEM_UC* format, va_list arguments);
DP_WRITER(DpTrcErrNoThr, VEM_UC)
DP_WRITER(DpTrcErrA, char)
void DpTrcErrAV(DpHandle hdl, const char* format, va_list arguments);
DP_WRITER(DpTrcErrNoThrA, char)
DP_WRITER(DpTrcWarn, VEM_UC)
void DpTrcWarnV(DpHandle hdl, const VEM_UC* format, va_list arguments);
DP_WRITER(DpTrcWarnNoThr, VEM_UC)
DP_WRITER(DpTrcWarnA, char)
void DpTrcWarnAV(DpHandle hdl, const char* format, va_list arguments);
DP_WRITER(DpTrcWarnNoThrA, char)

// Error lines with errno and its text.
DP_WRITER(DpSysErr, VEM_UC)
DP_WRITER(DpSysErrNoThr, VEM_UC)
DP_WRITER(DpSysErrA, char)
DP_WRITER(DpSysErrNoThrA, char)
#undef DP_WRITER

// Only the time line, when the second has changed.
void DpTrcTime(DpHandle hdl);
void DpTrcTimeNoThr(DpHandle hdl);

// The bodies of the checked operations below (text/checked_format.h).
namespace unchecked {
void DpTrcLog(const VEM_UC* id, const VEM_UC* first, const VEM_UC* second, const VEM_UC* format,
              ...);
void DpTrcLogText(const VEM_UC* id, const VEM_UC* format, ...);
void DpTrcLogHdl(DpHandle hdl, const VEM_UC* id, const VEM_UC* format, ...);
void DpSysLog(const void* value, const VEM_UC* first, const VEM_UC* second, const VEM_UC* format,
              ...);
void DpSysLogText(const void* value, const VEM_UC* format, ...);
void DpSysLogLoc(DpHandle hdl, const void* value, const VEM_UC* format, ...);
}  // namespace unchecked

// LOG lines: an id of three characters, two parameters, a text and the location.
template <class... A>
void DpTrcLog(const VEM_UC* id, const VEM_UC* first, const VEM_UC* second, Format<A...> format,
              A... arguments) {
  unchecked::DpTrcLog(id, first, second, format, arguments...);
}
template <class... A>
void DpTrcLogText(const VEM_UC* id, Format<A...> format, A... arguments) {
  unchecked::DpTrcLogText(id, format, arguments...);
}
template <class... A>
void DpTrcLogHdl(DpHandle hdl, const VEM_UC* id, Format<A...> format, A... arguments) {
  unchecked::DpTrcLogHdl(hdl, id, format, arguments...);
}

// System-log records and call traces for a host of the library; nothing happens until it has
// installed its hooks (trace_writers.h). The value is handed through to them.
template <class... A>
void DpSysLog(const void* value, const VEM_UC* first, const VEM_UC* second, Format<A...> format,
              A... arguments) {
  unchecked::DpSysLog(value, first, second, format, arguments...);
}
template <class... A>
void DpSysLogText(const void* value, Format<A...> format, A... arguments) {
  unchecked::DpSysLogText(value, format, arguments...);
}
template <class... A>
void DpSysLogLoc(DpHandle hdl, const void* value, Format<A...> format, A... arguments) {
  unchecked::DpSysLogLoc(hdl, value, format, arguments...);
}
void DpTrcCallHook(const void* value, i64 detail);

// ---- One line a call site --------------------------------------------------------------------
namespace trace {

inline bool is_on(i32 level) { return DpTraceLevel.load(std::memory_order_relaxed) >= level; }

// Holds the trace lock and the level of a plain line. This bracket and the next are no
// LOCK_HOLDERs: lines are also written under the lock, which the compiler would take for a mistake.
class [[nodiscard]] LineBracket {
 public:
  explicit LineBracket(i32 level) {
    DpLock();
    outer_level_ = std::exchange(DpLineLevel, level);
  }
  ~LineBracket() {
    DpLineLevel = outer_level_;  // of the bracket around this one, or 2
    DpUnlock();
  }
  LineBracket(const LineBracket&) = delete;
  LineBracket& operator=(const LineBracket&) = delete;

 private:
  i32 outer_level_;
};

// Holds the trace lock and the location of an error or LOG line.
class [[nodiscard]] LocationBracket {
 public:
  LocationBracket(const VEM_UC* module, int line);  // keeps errno
  ~LocationBracket() { DpUnlock(); }
  LocationBracket(const LocationBracket&) = delete;
  LocationBracket& operator=(const LocationBracket&) = delete;
};

}  // namespace trace

// A plain line of level 1 (always with the errors), 2 or 3 through the default handle.
#define TRACE(level, ...) TRACE_TO(DpTrcHandle, level, __VA_ARGS__)
#define TRACE_TO(hdl, level, ...)               \
  do {                                          \
    if (trace::is_on(level)) [[unlikely]] {     \
      trace::LineBracket trace_bracket_(level); \
      DpTrc(hdl, __VA_ARGS__);                  \
    }                                           \
  } while (false)

// An error line, a warning, and an error line with errno, through the default handle.
#define TRACE_ERROR(...) TRACE_LOCATED(DpTrcErr, __VA_ARGS__)
#define TRACE_WARNING(...) TRACE_LOCATED(DpTrcWarn, __VA_ARGS__)
#define TRACE_SYSTEM_ERROR(...) TRACE_LOCATED(DpSysErr, __VA_ARGS__)
#define TRACE_LOCATED(writer, ...)                                   \
  do {                                                               \
    if (trace::is_on(1)) [[unlikely]] {                              \
      trace::LocationBracket trace_bracket_(kTraceModule, __LINE__); \
      writer(DpTrcHandle, __VA_ARGS__);                              \
    }                                                                \
  } while (false)
