// com_trace.h
// The trace lines of the library's objects, and the counts of their instances. Any thread may call.
#pragma once

#include <atomic>
#include <source_location>

#include "core/trace_files.h"

namespace zop_com {

// ---- Lines: their texts are cut to 1023 units ---------------------------------------------------

// The place in the source that a line names.
struct Here {
  explicit Here(std::source_location at = std::source_location::current()) : place(at) {}
  std::source_location place;
};

void write_trace_line(Here here, const VEM_UC* format, ...);
void write_error_line(const VEM_UC* key, Here here, const VEM_UC* format, ...);

// Into the thread's trace, if the process is traced.
template <class... A>
void trace_line(Here here, Format<A...> format, A... arguments) {
  if (zop_is_trace_on(0)) write_trace_line(here, format, arguments...);
}

// Into the error file, always. The key may be null.
template <class... A>
void error_line(const VEM_UC* key, Here here, Format<A...> format, A... arguments) {
  write_error_line(key, here, format, arguments...);
}

// ---- Instances ----------------------------------------------------------------------------------

struct InstanceCounts {
  std::atomic<u32> created;
  std::atomic<u32> active;
};
inline constinit InstanceCounts table_instances = {};
inline constinit InstanceCounts description_instances = {};

// A member of each object that is counted.
class Instance {
 public:
  explicit Instance(InstanceCounts& counts) : number(++counts.created), counts_(counts) {
    ++counts_.active;
  }
  ~Instance() { --counts_.active; }
  Instance(const Instance&) = delete;
  Instance& operator=(const Instance&) = delete;

  const u32 number;  // from 1

 private:
  InstanceCounts& counts_;
};

// Tells the counts of table objects in the trace, if any were made or it is forced. With leaks,
// living ones are errors; without a trace they are reported only after ZopSetLeakTraceU.
void dump_statistics(bool force, bool leaks);

// For a program that has these objects as a module of its own: the detach reports leaks. The
// library's own loading and unloading do not call it.
enum class ModuleEvent { kDetach, kAttach };
void on_module_event(ModuleEvent event);

}  // namespace zop_com

// The file for the operations of a transaction server, if the registry names one. It is emptied and
// kept open; the library writes nothing into it. Only the first call counts until the close.
void zop_ado_trace_open();
void zop_ado_trace_close();
