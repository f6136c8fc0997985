#include "services/com/front_end_errors.h"

#include <span>

#include "api/fatal_error_report.h"
#include "core/environment_cache.h"
#include "core/trace_files.h"
#include "trace/trace.h"

namespace {

constexpr VEM_UC kFrame[] = u"************************************************************\n";
constexpr VEM_UC kAborting[] = u"Unrecoverable error aborting process....\n";
constexpr i32 kLevelWithParameters = 3;

thread_local constinit VEM_UC thrown_text[257] = {};

struct RuntimeError {
  const VEM_UC* function;
  const VEM_UC* id;
  u32 line;
  VEM_UC module[256];
  std::span<const VEM_UC* const> parameters;
};

// write(format, arguments...) gets each line.
template <class Write>
void describe(const RuntimeError& error, bool with_parameters, Write write) {
  write(u"* ERROR %s\n", error.id);
  write(u"* function  %s\n", error.function);
  write(u"* module    %s\n", error.module);
  write(u"* line      %d\n", error.line);
  for (u32 number = 0; with_parameters && number < error.parameters.size(); ++number) {
    const VEM_UC* const text = error.parameters[number];
    if (!text_or_empty(text).empty()) write(u"* parameter %d  %s\n", number, text);
  }
}

bool may_throw() {
  return zop_getenv(u"virtualgly") == nullptr || zop_getenv(u"GLY_ALLOW_THROW2GUIZOP") != nullptr;
}

[[noreturn]] void end_process_for(const RuntimeError& error) {
  if (trace::is_on(1)) {
    const trace::LineBracket bracket(1);
    describe(error, true, [](auto... line) { DpTrcErr(DpTrcHandle, line...); });
  }
  TRACE(1, kAborting);
  zop_trace_puts(kAborting);
  zop_abort_process(error.id, "the thread's zop*.trc");
}

}  // namespace

void zop_throw_text(const VEM_UC* text) {
  set_text(thrown_text, text_or_empty(text));
  throw static_cast<VEM_UC*>(thrown_text);
}

void zop_com_error_box(const VEM_UC* function, const VEM_UC* error_id, u32 line,
                       const VEM_UC* source_id, const VEM_UC* const* parameters,
                       u32 parameter_count) {
  RuntimeError error = {function, error_id, line, {}, {parameters, parameter_count}};
  set_text(error.module, zop_module_of(text_or_empty(source_id)));
  zop_trace_puts(kFrame);
  describe(error, zop_getenv_number(u"ZOP_TRACE", 0) >= kLevelWithParameters,
           [](auto... text) { zop_trace_printf(text...); });
  zop_trace_puts(kFrame);
  const auto hook = zop_application_error_hook.get();
  if (hook != nullptr && may_throw()) hook(error_id);
  end_process_for(error);
}
