#include "api/library_start_stop.h"

#include <atomic>
#include <cstdarg>

#include "api/call_dispatch.h"
#include "api/fast_local_driver.h"
#include "api/fatal_error_report.h"
#include "api/installed_functions.h"
#include "api/library_environment.h"
#include "api/library_notices.h"
#include "api/service_hooks.h"
#include "api/structure_installation.h"
#include "base/threads.h"
#include "call/call_hooks.h"
#include "call/call_start.h"
#include "call/structure_types.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "compression/compression_handles.h"
#include "compression/table_compression.h"
#include "core/cut_text.h"
#include "core/environment_cache.h"
#include "core/hooks.h"
#include "core/local_address.h"
#include "core/playback_driver.h"
#include "core/text_conversion.h"
#include "core/thread_block.h"
#include "core/transaction_log.h"
#include "core/transport_drivers.h"
#include "gateway/cpic_start_and_versions.h"
#include "gateway/gateway_connection_driver.h"
#include "gateway/registered_server_driver.h"
#include "groups/load_balanced_open.h"
#include "platform/notices.h"
#include "platform/registry.h"
#include "tables/platform_description.h"
#include "tables/runtime_data_ids.h"
#include "tables/runtime_error.h"
#include "text/formatter_library.h"
#include "trace/trace_files.h"
#include "xml/xml_documents.h"

namespace {

constexpr u32 kLongestHostName = 31;

constinit bool attached GUARDED_BY(zop_library_lock) = false;
constinit std::atomic<bool> cpic_started = false;
constinit VEM_UC own_host_name[kLongestHostName + 1] = {};

class [[nodiscard]] LOCK_HOLDER LibraryLockGuard {
 public:
  LibraryLockGuard() ACQUIRES(zop_library_lock) {
    zop_trace_step(u"-> zopCsLock\n");
    zopCsLock();
    zop_trace_step(u"<- zopCsLock\n");
  }
  ~LibraryLockGuard() RELEASES() {
    zop_trace_step(u"-> zopCsUnlock\n");
    zopCsUnlock();
    zop_trace_step(u"<- zopCsUnlock\n");
  }
  LibraryLockGuard(const LibraryLockGuard&) = delete;
  LibraryLockGuard& operator=(const LibraryLockGuard&) = delete;
};

void note_event(const VEM_UC* line) {
  if (zop_getenv(u"ZOP_TRACE_INIT") != nullptr) zop_error_file_printf(0, line);
}

// ---- Attaching: only pointers and numbers are stored --------------------------------------------

void register_drivers() {
  ZopDriver playback = zop_playback_driver();
  playback.cancel = zop_cpix_cancel;
  zopio_register_driver(kTypeGateway, zop_cpix_ops);
  zopio_register_driver(kTypePlayback, playback);
  zopio_register_driver(kTypeRegistered, zop_cpix_reg_ops);
}

void print_into_error_file(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const CutText<1023> text(format, arguments);
  va_end(arguments);
  zop_error_file_printf(0, text.c_str());
}

void fill_hooks() {
  ox_cnvrscp_init();
  ItSetCompressionErrorHook(print_into_error_file);
  zop_install_calls();
  zop_install_xml();
  zop_hooks.dispatch = ZopDispatchU;
  zop_hooks.own_host_address = zop_cpix_own_host_addr;
  zop_call_hooks.dispatch_internal = zop_dispatch_internal;
  zop_call_hooks.put_own_name = zop_cpix_send_own_name;
  zop_attach_services();
}

constexpr AttachedNotices kNotices = {
    .thread_end =
        [] {
          CTrcThrForgetFp();  // the program may have closed the thread's stream by now
          zop_thread_detach();
        },
    .before_unload = [] { note_event(u"ZopProcessDetach() called\n"); },
    .unload_alone = [] { ZopProcessDetach(); },
};

// ---- Initialising: what takes memory or time, and a program with tables alone never needs -------

void set_system_info(SystemInfoField field, TextView text) {
  store_text(ox_GetSysFormat() + field.offset, field.length, text, u' ');
}

void start_runtime() {
  // Loading the formatter or ICU without memory ends the process, so it is not left to a call.
  nlsui_initUnicodeLayer();
  zop_trace_step(u"--> rstg_init\n");
  zop_trace_step(u"--> ox_svers\n");
  ox_cglobInit(0);
  set_system_info(kInfoProgramKind, u"(extern)");
  set_system_info(kInfoSystemName, u"Linux");
  zop_trace_step(u"--> rscpi_init\n");
  rscpi_init(kTolerateAll);
  zop_trace_step(u"--> ox_cnv_init\n");
  zop_trace_env_init();
  zop_trace_init_dir();
}

void start_cpic(VEM_UC** argv) {
  CpicDllProcessAttach(argv);
  cpic_started = true;
}

void find_own_host() {
  zop_set_local_ip();
  zop_cpix_own_host_name(own_host_name, kLongestHostName);
  set_system_info(kInfoOwnName, text_of(own_host_name));
}

// False when another thread has done it meanwhile.
bool initialize() {
  const LibraryLockGuard guard;
  if (zop_is_initialized()) return false;
  ZopInitInternal();
  start_runtime();
  start_cpic(nullptr);
  CpicDllThreadAttach();
  find_own_host();
  zop_settings.initialized = true;
  note_event(u"ZopInit() done\n");
  return true;
}

}  // namespace

void zop_attach_early() { ThrSetDllMode(); }

i32 ZopProcessAttach(VEM_UC** argv) {
  if (argv != nullptr) platform::announce_thread();
  zop_trace_step(u"-> ZopAccept\n");
  {
    const LibraryLockGuard guard;
    ZopInitInternal();
    if (argv != nullptr) start_cpic(argv);
  }
  zop_trace_step(u"<- ZopAccept\n");
  return 0;
}

void ZopInitInternal() {
  if (attached) return;
  ThrInitMT();
  zop_read_environment();
  zop_trace_step(u"-> ZopInitInternal\n");
  ox_zenukSetHandler(zop_application_error_box);
  register_drivers();
  fill_hooks();
  attached_notices = &kNotices;
  attached = true;
  zop_trace_step(u"<- ZopInitInternal\n");
}

void ZopInitU() {
  platform::announce_thread();
  if (zop_is_initialized()) [[likely]] {
    return;
  }
  zop_trace_step(u"-> ZopInit\n");
  if (!initialize()) return;
  zop_install_system_structures();  // who needs them asks again
  zop_trace_step(u"<- ZopInit\n");
}

i32 zop_thread_detach() {
  zop_globals_destroy(nullptr);
  ox_zenukParFree(nullptr);
  if (cpic_started) CpicDllThreadDetach();
  zop_close_error_file();
  return 0;
}

// Locks and thread keys are plain data of the library, and go with it.
i32 ZopProcessDetach() {
  zop_thread_detach();
  zop_settings.initialized = false;
  zop_tlog_log_exit();
  zop_function_list_free();
  zop_types_free_all();
  zop_system_types = {};
  zop_free_handle_table(true);
  zop_detach_services();
  free_load_balancing();
  if (cpic_started.exchange(false)) CpicDllProcessDetach();
  zop_error_file_exit();
  rscpf_finish(kTolerateAll);
  CsRFreeIdleWorkAreas();
  ox_RudiExit();
  zop_unload_fast_driver();
  platform::free_registry();
  return 0;
}

VEM_UC* zop_init_hook_slot(u32* size) {
  *size = kLongestHostName;
  return own_host_name;
}
