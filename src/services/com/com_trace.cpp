#include "services/com/com_trace.h"

#include <new>
#include <utility>

#include "api/connection_services.h"
#include "core/connection_errors.h"
#include "core/cut_text.h"
#include "platform/lock.h"
#include "platform/registry.h"
#include "text/c_runtime_text16.h"

namespace zop_com {
namespace {

using LineText = CutText<1023>;

constexpr VEM_UC kLeak[] = u"INTERFACE_LEAK";
constexpr VEM_UC kFrame[] = u"*********************************************";

std::array<VEM_UC, 9> short_file_name(Here here) {
  const std::string_view path = here.place.file_name();
  std::array<VEM_UC, 9> name = {};
  std::ranges::copy(path.substr(path.rfind('/') + 1, name.size() - 1), name.begin());
  return name;
}

void dump_class(const VEM_UC* name, const InstanceCounts& counts, bool leaks) {
  static constexpr VEM_UC kCreated[] = u"%10ld %.50s instances created so far";
  static constexpr VEM_UC kActive[] = u"%10ld %.50s instances currently active";
  const u32 created = counts.created;
  const u32 active = counts.active;
  if (leaks && active != 0) {
    error_line(kLeak, Here(), kCreated, created, name);
    error_line(kLeak, Here(), kActive, active, name);
  } else {
    trace_line(Here(), kCreated, created, name);
    trace_line(Here(), kActive, active, name);
  }
}

}  // namespace

void write_trace_line(Here here, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const LineText text(format, arguments);
  va_end(arguments);
  zop_trace_printf(u">>>> %.8s:%-4d %s\n", short_file_name(here).data(), here.place.line(),
                   text.c_str());
}

void write_error_line(const VEM_UC* key, Here here, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const LineText text(format, arguments);
  va_end(arguments);
  const ZOP_HANDLE handle = ZopGetLastErrorHandle();
  const auto file = short_file_name(here);
  const u32 line = here.place.line();
  if (key != nullptr) {
    zop_error_printf(handle, u"**** %.8s:%-4d %s [%s]\n", file.data(), line, text.c_str(), key);
  } else {
    zop_error_printf(handle, u"**** %.8s:%-4d %s\n", file.data(), line, text.c_str());
  }
}

void dump_statistics(bool force, bool leaks) {
  const bool leaked = leaks && table_instances.active != 0;
  if (zop_is_trace_on(0)) {
    if (!force && table_instances.created == 0) return;
    trace_line(Here(), kFrame);
    trace_line(Here(), u"Dump IVEMzop statistics:\n");
    dump_class(u"CVEMzopITab", table_instances, leaks);
    trace_line(Here(), kFrame);
  } else if (leaked && zop_get_leak_trace() != 0) {
    error_line(kLeak, Here(), kFrame);
    error_line(kLeak, Here(), u"Dump IVEMzop statistics:");
    dump_class(u"CVEMzopITab", table_instances, leaks);
    error_line(kLeak, Here(), kFrame);
  }
}

void on_module_event(ModuleEvent event) {
  if (event == ModuleEvent::kDetach) dump_statistics(false, true);
}

}  // namespace zop_com

namespace {

constexpr VEM_UC kOperationTraceKey[] =
    u"HKEY_LOCAL_MACHINE\\Software\\VEM\\MTS\\Options\\ZOP_TRACE_ADO_OPERATION";

constinit struct {
  platform::Lock lock;
  bool looked_up GUARDED_BY(lock);
  std::FILE* file GUARDED_BY(lock);
} operation_trace = {};

bool is_terminated_text(const platform::RegistryValue& value) {
  constexpr std::size_t kMostBytes = 256;
  const bool is_list = value.type == platform::REG_MULTI_SZ;
  if (!is_list && value.type != platform::REG_SZ && value.type != platform::REG_EXPAND_SZ) {
    return false;
  }
  const std::size_t size = value.data.size();
  const std::size_t zeros = (is_list ? 2 : 1) * sizeof(VEM_UC);
  return size >= zeros && size <= kMostBytes && size % sizeof(VEM_UC) == 0 &&
         std::all_of(value.data.end() - zeros, value.data.end(), [](u8 byte) { return byte == 0; });
}

}  // namespace

void zop_ado_trace_open() try {
  const platform::LockGuard guard(operation_trace.lock);
  if (std::exchange(operation_trace.looked_up, true)) return;
  const auto value = platform::registry_value(kOperationTraceKey, u"");
  if (!value || !is_terminated_text(*value)) return;
  operation_trace.file = fopenU(platform::text_of(*value).c_str(), u"w");
} catch (const std::bad_alloc&) {  // as if none were named
}

void zop_ado_trace_close() {
  const platform::LockGuard guard(operation_trace.lock);
  operation_trace.looked_up = false;
  if (std::FILE* const file = std::exchange(operation_trace.file, nullptr)) std::fclose(file);
}
