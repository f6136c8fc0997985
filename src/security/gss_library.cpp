#include "security/gss_library.h"

#include <algorithm>
#include <new>

#include "base/shared_libraries.h"
#include "platform/clocks.h"
#include "security/gss_adapters.h"
#include "security/security_errors.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/system_names.h"

namespace {

constexpr char kTraceModule[] = "qapxxdl";
constexpr char kLoader[] = "QapPDLInit";
constexpr u32 kSlot = 0;

using AdapterEntry = int (*)(QapAdapterInfo* info, std::size_t size, u32 slot);

// Null when the library has none.
void* function_named(const char* prefix, const char* name) REQUIRES(qap_lock) {
  char whole[64];
  VEM_UC whole16[64];
  snprintfTrunc(whole, sizeof whole, "%s%s", prefix, name);
  void* address = nullptr;
  DlLoadFunc(qap.adapter->library, widen_cut(whole16, whole), 0, &address);
  return address;
}

struct FunctionRow {
  const char* name;
  void** place;  // null: nobody calls it
};

enum Need { kOptional, kRequired };

// Whether the library has them all.
bool QapIResolveFunctions(const char* prefix, Need need, std::initializer_list<FunctionRow> rows)
    REQUIRES(qap_lock) {
  bool complete = true;
  for (const FunctionRow& row : rows) {
    void* const address = function_named(prefix, row.name);
    if (row.place != nullptr) *row.place = address;
    if (address != nullptr) continue;
    complete = false;
    if (need == kRequired) {
      QAP_TRACE_ERROR("%s(): Unresolved GSS-API call: %s%s\n", __func__, prefix, row.name);
    }
  }
  return complete;
}

enum Version { kIncomplete, kVersion1, kVersion2 };

Version resolve_all(const char* prefix, bool strict, GssFunctions& f) REQUIRES(qap_lock) {
#define ROW(name) {#name, &f.name.address}
  const bool has_basics = QapIResolveFunctions(prefix, kRequired,
                                               {ROW(acquire_cred),
                                                ROW(release_cred),
                                                ROW(init_sec_context),
                                                ROW(accept_sec_context),
                                                ROW(delete_sec_context),
                                                ROW(context_time),
                                                ROW(display_status),
                                                ROW(indicate_mechs),
                                                {"compare_name"},
                                                ROW(display_name),
                                                ROW(import_name),
                                                ROW(release_name),
                                                ROW(release_buffer),
                                                ROW(release_oid_set),
                                                ROW(inquire_cred),
                                                {"inquire_context"},
                                                ROW(canonicalize_name),
                                                ROW(export_name)});
  const bool moves_contexts = QapIResolveFunctions(
      prefix, strict ? kRequired : kOptional, {ROW(export_sec_context), ROW(import_sec_context)});
  if (!has_basics || (strict && !moves_contexts)) return kIncomplete;
  if (QapIResolveFunctions(prefix, kOptional,
                           {ROW(get_mic), ROW(verify_mic), ROW(wrap), ROW(unwrap)})) {
    return kVersion2;
  }
#undef ROW
  const bool has_old_names = QapIResolveFunctions(prefix, kRequired,
                                                  {{"seal", &f.wrap.address},
                                                   {"unseal", &f.unwrap.address},
                                                   {"sign", &f.get_mic.address},
                                                   {"verify", &f.verify_mic.address}});
  return has_old_names ? kVersion1 : kIncomplete;
}

i32 refuse_library(const char* format, const char* name, const char* system_call, u32 line) {
  char text[256];
  snprintfTrunc(text, sizeof text, format, name);
  set_thread_error(QAPERR_INIT, text, kLoader, system_call, kTraceModule, line);
  return QAPERR_INIT;
}

i32 open_library(const char* name, QapAdapter* adapter) try {
  const int result = DlLoadLib(text_from_system(name).c_str(), &adapter->library);
  if (result == DL_OK) return QAP_OK;
  QAP_TRACE_ERROR("%s(): DlLoadLib(\"%s\")=%s\n", kLoader, name,
                  result == DL_NO_FREE_HANDLE ? "DLEOVERFLOW"
                  : result == DL_INVALID      ? "DLEINVAL"
                                              : "DLENOACCESS");
  return refuse_library("Unable to load the GSS-API DLL\n named \"%s\"", name, "LoadLibrary",
                        __LINE__);
} catch (const std::bad_alloc&) {
  return QAPERR_NO_RESOURCE;
}

i32 ask_own_adapter(AdapterEntry entry, QapAdapter* adapter) {
  if (entry(&adapter->info, sizeof adapter->info, kSlot) != 0) {
    QAP_TRACE_ERROR("%s(): qap_init_adapter() failed\n", kLoader);
    return QAPERR_INIT;
  }
  QAP_TRACE(1, "  The Adapter identifies as:\n  %s\n", or_empty(adapter->info.text));
  if (adapter->info.id == 0) QAP_TRACE(1, "  ... and will be ignored.\n");
  return QAP_OK;
}

i32 choose_mechanism(const char* name, bool has_own_adapter, QapAdapter* adapter)
    REQUIRES(qap_lock) {
  if (const GssStatus status = gss().indicate_mechs(&adapter->mechanisms); !status.complete()) {
    QAP_TRACE_ERROR("%s(): gss_indicate_mechs() failed\n", kLoader);
    QapPErrFunc(nullptr, adapter, QAPERR_INIT, kLoader, "gss_indicate_mechs", status,
                "STOP! -- initial call to gss_indicate_mechs() failed", {}, kTraceModule, __LINE__,
                QAP_ERR_TRACE | QAP_ERR_THREAD);
    return QAPERR_INIT;
  }
  const gss_OID_set_desc offered = adapter->mechanisms ? *adapter->mechanisms : gss_OID_set_desc{};
  if (has_own_adapter && offered.count != 0) {
    adapter->mechanism = offered.elements;
    return QAP_OK;
  }
  const BuiltInAdapter* const built_in = built_in_adapter(offered);
  if (built_in == nullptr) {
    QAP_TRACE_ERROR("%s(): None of the gss-api mechanisms\n    in %s are recognized\n", kLoader,
                    name);
    return QAPERR_INIT;
  }
  adapter->mechanism = &built_in->mechanism;
  adapter->info = built_in->info;
  QAP_TRACE(1, "  The internal Adapter for the loaded GSS-API mechanism identifies as:\n  %s\n",
            adapter->info.text);
  return QAP_OK;
}

void take_over_info(QapAdapter* adapter) REQUIRES(qap_lock) {
  const QapAdapterInfo& info = adapter->info;
  adapter->max_qop = info.privacy     ? QAP_QOP_PRIVACY
                     : info.integrity ? QAP_QOP_INTEGRITY
                                      : QAP_QOP_OPEN;
  adapter->name_types[QAP_NT_USER] = &GSS_C_NT_USER_NAME;
  adapter->name_types[QAP_NT_EXPORTED] = &GSS_C_NT_EXPORT_NAME;
  adapter->name_types[QAP_NT_SERVICE] = &GSS_C_NT_HOSTBASED_SERVICE;
  std::ranges::copy(info.name_types, adapter->name_types + QAP_NT_CANONICAL);
  copy_cut(adapter->short_name, or_empty(info.short_name));
  copy_cut(adapter->text, or_empty(info.text));
  qap.max_token_overhead = std::max(qap.max_token_overhead, info.token_overhead);
}

i32 load(const char* name, bool strict, QapAdapter* adapter) REQUIRES(qap_lock) {
  if (const i32 code = open_library(name, adapter)) return code;
  const auto entry = reinterpret_cast<AdapterEntry>(function_named("", "vemqap_init_adapter"));
  const Version version = resolve_all(entry != nullptr ? "vemgss_" : "gss_", strict, adapter->gss);
  if (version == kIncomplete) {
    return refuse_library("Missing GSS-API Function Pointers\nin DLL \"%s\"", name, "", __LINE__);
  }
  QAP_TRACE(1, "  File \"%s\" dynamically loaded as %s.\n", name,
            entry != nullptr       ? "QAP-Adapter"
            : version == kVersion1 ? "GSS-API v1 library"
                                   : "GSS-API v2 library");
  if (entry != nullptr) {
    const i32 code = ask_own_adapter(entry, adapter);
    if (code != QAP_OK || adapter->info.id == 0) return code;
  }
  if (const i32 code = choose_mechanism(name, entry != nullptr, adapter)) return code;
  take_over_info(adapter);
  QAP_TRACE(3, "  <<- %s()==VEM_O_K\n", kLoader);
  return QAP_OK;
}

// Waits for a thread that is inside, but not long: it may be waiting for a silent key server, or be
// lost in a fork.
void shut_other_threads_out() {
  constexpr int kLongestWaitMs = 2000;
  for (int waited_ms = 0; waited_ms < kLongestWaitMs; ++waited_ms) {
    if (platform::lock_try_enter(&qap_lock)) {
      qap_ending_thread = platform::thread_mark();
      return platform::lock_leave(&qap_lock);
    }
    platform::sleep_ms(1);
  }
  qap_ending_thread = platform::thread_mark();
}

// So early, that the exit handlers of whatever is made later still have all their threads. Not by
// atexit, whose handlers ThreadSanitizer keeps beyond the library's unloading.
const struct EndOfProcess {
  ~EndOfProcess() { shut_other_threads_out(); }
} end_of_process;

}  // namespace

i32 QapPDLInit(const char* library_name, bool strict) {
  qap.adapter = new (std::nothrow) QapAdapter;
  if (qap.adapter == nullptr) return no_memory(sizeof(QapAdapter));
  const i32 code = load(library_name, strict, qap.adapter);
  if (code != QAP_OK) {
    QAP_TRACE_ERROR("%s()==%s, Adapter (#%d) %.250s not loaded\n", kLoader, QapErrName(code), kSlot,
                    library_name);
  }
  if (code != QAP_OK || qap.adapter->info.id == 0) unload_gss_library();
  return code;
}

void unload_gss_library() {
  if (qap.adapter == nullptr) return;
  qap.adapter->default_session.reset();
  if (qap.adapter->mechanisms != nullptr) gss().release_oid_set(&qap.adapter->mechanisms);
  if (qap.adapter->library >= 0) DlUnloadLib(&qap.adapter->library);
  delete std::exchange(qap.adapter, nullptr);
}
