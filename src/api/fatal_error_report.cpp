#include "api/fatal_error_report.h"

#include <algorithm>
#include <cstdio>
#include <span>
#include <utility>

#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/error_file.h"
#include "core/last_error.h"
#include "core/settings.h"
#include "platform/end_process.h"
#include "text/utf8_strings_and_fields.h"

namespace {

constexpr VEM_UC kFrame[] = u"***************************************************************\n";
constexpr std::size_t kShownOfModule = 8;
constexpr u32 kAbortLine = 371;  // what readers of traces know this abort by

thread_local constinit bool reporting = false;

void write_head(ZOP_HANDLE handle, const VEM_UC* function, const VEM_UC* key, u32 line,
                TextView module) {
  zop_error_file_printf(handle, kFrame);
  zop_error_printf(handle, u"* Error in application program.\n");
  zop_error_printf(handle, u"* VEM error code : %s\n", key);
  zop_error_file_printf(handle,
                        TextView(key) == u"CALL_FUNCTION_REMOTE_ERROR"
                            ? u"* Start transaction DX47 for more information.\n"
                            : u"* Try OXIL/4 report ZUMPLARO to read complete message text.\n");
  zop_error_printf(handle, u"* Also look at the system log in the target system\n");
  VEM_UC short_module[kShownOfModule + 1];
  set_text(short_module, module);
  zop_error_printf(handle, u"* function/module/line : %s/%.8s/%ld\n", function, short_module, line);
}

void write_parameters(ZOP_HANDLE handle, std::span<const VEM_UC* const> parameters) {
  constexpr i32 kShown = 76;
  const auto is_set = [](const VEM_UC* text) { return !text_or_empty(text).empty(); };
  if (std::ranges::any_of(parameters, is_set)) zop_error_printf(handle, u"* Parameters\n");
  for (u32 index = 0; index < parameters.size(); ++index) {
    if (!is_set(parameters[index])) continue;
    zop_error_printf(handle, u"* %1d: %.*s\n", index, kShown, parameters[index]);
  }
  zop_error_file_printf(handle, kFrame);
}

void write_hint(ZOP_HANDLE handle, TextView key) {
  if (!key.starts_with(u"CONVERSION_UNKNOWN") && !key.starts_with(u"CODEPAGE")) return;
  zop_error_printf(handle, u"* solution: set Env-Var. PATH_TO_CODEPAGE to NONE\n");
  zop_error_file_printf(handle, kFrame);
}

void write_last_error(ZOP_HANDLE handle) {
  ZOP_ERROR_INFO error;
  if (!zop_is_initialized() || zop_get_error_info(&error, kReadLastError) != 0) return;
  zop_error_printf(handle, u"zop error information\n");
  zop_error_printf(handle, u"key     : %.33s\n", error.key);
  zop_error_printf(handle, u"status  : %.128s\n", error.status);
  zop_error_printf(handle, u"message : %.256s\n", error.message);
  zop_error_printf(handle, u"internal: %.128s\n", error.intstat);
  zop_error_file_printf(handle, kFrame);
}

[[noreturn]] void abort_after_report(const VEM_UC* key) {
  zop_abort_process(key, zop_saved_error_texts() ? "the lines above" : "dev_zop.trc");
}

}  // namespace

TextView zop_module_of(TextView source_id) {
  const std::size_t id = source_id.find(u"$Id:");
  const std::size_t end = source_id.find(u'#', id);
  const std::size_t slash = source_id.rfind(u'/', end);
  if (end == TextView::npos || slash == TextView::npos || slash < id) return source_id;
  return source_id.substr(slash + 1, end - slash - 1);
}

void zop_abort_process(const VEM_UC* key, const char* report) {
  char name[100];
  u32 length;
  Utf8FromU16Str(name, sizeof name, &length, key);
  char why[200];
  std::snprintf(why, sizeof why, "runtime error %s; the report is in %s", name, report);
  platform::end_process(why, platform::Ending::kAbort);
}

void zop_application_error_box(const VEM_UC* function, const VEM_UC* error_key, u32 line,
                               const VEM_UC* source_id, const VEM_UC* const* parameters,
                               u32 parameter_count) {
  // Damaged memory raises again when the connections give theirs back.
  if (std::exchange(reporting, true)) abort_after_report(error_key);
  struct Report {  // the program's hook may throw
    Report() { zop_save_error_texts(true); }
    ~Report() {
      zop_save_error_texts(false);
      reporting = false;
    }
  } report;

  const ZOP_HANDLE handle = ZopGetLastErrorHandle();
  write_head(handle, function, error_key, line, zop_module_of(text_or_empty(source_id)));
  write_parameters(handle, {parameters, parameter_count});
  write_hint(handle, error_key);
  write_last_error(handle);

  zop_error_printf(handle, u"***** closing all connections ...\n");
  if (const auto hook = zop_application_error_hook.get()) hook(error_key);
  ox_zopabort(0, u"zop", kAbortLine);
  zop_error_printf(handle, u"********************************************* aborting process.\n\n");
  zopStackTrace(error_key);
  zop_close_error_file();
  abort_after_report(error_key);
}
