#include "security/secure_layer_start.h"

#include <algorithm>
#include <new>

#include "security/call_frame.h"
#include "security/credentials.h"
#include "security/gss_library.h"
#include "security/name_records.h"
#include "security/security_settings.h"
#include "security/session_export.h"

constinit QapProcess qap;
constinit platform::Lock qap_lock = {};

namespace {

constexpr char kTraceModule[] = "qapxxpar";
constexpr char kStart[] = "QapInit";

enum ProgramTrait : u32 {
  kInitiates = 1,  // these two: it cannot start without such credentials
  kAccepts = 2,
  kMovesContexts = 4,  // and needs a library that can
  kMustBeEnabled = 8,  // by the parameter qap/enable
  kTracesDefaults = 16,
};

struct Program {
  const char* identity;  // the parameter that names it
  u32 traits;

  bool has(ProgramTrait trait) const { return (traits & trait) != 0; }
};

// By program type.
constexpr Program kPrograms[] = {
    {nullptr, 0},
    {"identity/as", kInitiates | kAccepts | kMovesContexts | kTracesDefaults},
    {"identity/as", kInitiates | kAccepts | kMovesContexts | kTracesDefaults},
    {"identity/as", kInitiates | kMustBeEnabled | kTracesDefaults},
    {"identity/ms", kAccepts | kTracesDefaults},
    {nullptr, kInitiates},
    {"identity/lpd", kAccepts | kMustBeEnabled},
    {"identity/gw", kInitiates | kAccepts | kTracesDefaults},
    {"identity/gw", kInitiates | kAccepts | kTracesDefaults},
};

bool is_enabled(const QapParameters& parameters) {
  const QapParameter enable = parameters.QapIProfileParam("enable", "0");
  if (enable.found && enable.value == 0) {
    QAP_TRACE(1, "%s(): %s/%s=%d, external security disabled\n", kStart, "qap", "enable", 0);
  }
  return enable.value != 0;
}

void trace_library_name(const LibraryName& name, bool trace_defaults) {
  if (trace_defaults && name.source == LibrarySource::kParameter) {
    QAP_TRACE(1, "%s(): found  %s/%s=%s\n", kStart, "qap", "gssapi_lib", name.text);
    return;
  }
  QAP_TRACE(1, "%s(): Trying %s as a\n      gssapi library name: \"%s\".\n", kStart,
            source_name(name.source), name.text);
  if (trace_defaults && name.source != LibrarySource::kCaller) {
    QAP_TRACE(1, "%s(): %s/%s UNDEFINED in profile!\n      YOU DEFINITELY SHOULD SET %s/%s !!\n",
              kStart, "qap", "gssapi_lib", "qap", "gssapi_lib");
  }
}

// The default session, with the configured limits as far as the adapter reaches.
std::unique_ptr<QAP_HDL> QapIInit(i32 trace_level) REQUIRES(qap_lock) {
  const QapAdapter& adapter = *qap.adapter;
  const auto within_reach = [&](const char* limit, i32 level) {
    if (level <= adapter.max_qop) return level;
    QAP_TRACE(trace_level, "%s(): \"%s\" limits qap/data_protection/%s = %d (%s)\n", "QapIInit",
              adapter.short_name, limit, adapter.max_qop, qop_name(adapter.max_qop));
    return adapter.max_qop;
  };
  auto session = std::make_unique<QAP_HDL>();
  session->adapter_id = adapter.info.id;
  session->context_qop = adapter.max_qop;
  session->qop.max = within_reach("max", qap.qop.max);
  session->qop.min = qap.qop.min = within_reach("min", qap.qop.min);
  session->qop.use = std::min(qap.qop.use, session->qop.max);
  return session;
}

i32 set_identity(const QapParameters& parameters, const char* key, QAP_HDL* session)
    REQUIRES(qap_lock) {
  const QapParameter identity = parameters.QapIProfileParam(key, "void");
  if (!identity.found) {
    QAP_TRACE_ERROR("%s(): Missing profile paramter \"%s/%s\"\n", kStart, "qap", key);
    return QAPERR_INIT;
  }
  const i32 code = QapPSetNewName(session, &session->own_name, identity.text.c_str(), 0, false);
  if (code == QAP_OK) {
    QAP_TRACE(1, "%s(): %s %s/%s=%s\n", kStart, "  found", "qap", key, identity.text.c_str());
  }
  return code;
}

i32 test_credentials(gss_cred_usage_t usage, QAP_HDL* session) REQUIRES(qap_lock) {
  const char* const kind = usage == GSS_C_ACCEPT ? "Accepting" : "Initiating";
  u32 lifetime = 0;
  const i32 code = QapPNameFromCred(session, &session->own_name, usage, &lifetime);
  if (code == QAP_OK) {
    QAP_TRACE(1, "%s(): %-10s Credentials available, lifetime=%s\n", kStart, kind,
              QapLifetimeText(lifetime));
  } else {
    QAP_TRACE(1, "%s(): Fatal -- %s Credentials not available!\n", kStart, kind);
  }
  return code;
}

i32 establish_identity(const Program& program, const QapParameters& parameters, QAP_HDL* session)
    REQUIRES(qap_lock) {
  if (program.identity != nullptr) {
    if (const i32 code = set_identity(parameters, program.identity, session)) return code;
  }
  if (program.has(kAccepts)) {
    if (const i32 code = test_credentials(GSS_C_ACCEPT, session)) return code;
  }
  return program.has(kInitiates) ? test_credentials(GSS_C_INITIATE, session) : QAP_OK;
}

// Without an error and without an adapter, the layer is to stay inactive.
i32 start(const Program& program, const char* ini_file) REQUIRES(qap_lock) {
  try {
    const bool plain = qap.program_type == QAP_PROGRAM_PLAIN;
    read_security_environment();
    const QapParameters parameters(ini_file);
    if (!plain) {
      if (ini_file != nullptr) {
        QAP_TRACE(1, "%s(): Reading configuration from '%s'.\n", kStart, ini_file);
      }
      if (program.has(kMustBeEnabled) && !is_enabled(parameters)) return QAP_OK;
      read_protection_limits(parameters, program.has(kTracesDefaults));
    }
    const LibraryName& library = QapIGssapiLibName(parameters);
    trace_library_name(library, program.has(kTracesDefaults));
    const i32 code = QapPDLInit(library.text, program.has(kMovesContexts));
    if (qap.adapter == nullptr) return code;
    qap.adapter->default_session = QapIInit(plain ? 2 : 1);
    return establish_identity(program, parameters, default_session());
  } catch (const std::bad_alloc&) {
    return QAPERR_NO_RESOURCE;
  }
}

void stop() REQUIRES(qap_lock) {
  release_exported_contexts();
  unload_gss_library();
  ++qap_start_number;
  qap.initialised = qap.active = false;
}

i32 start_once(i32 program_type, const char* ini_file) REQUIRES(qap_lock) {
  if (qap.initialised) {
    QAP_TRACE(3, "%s(): already initialized, ignoring this call\n", kStart);
    return QAP_OK;
  }
  QAP_TRACE(1, "%s(): Initializing the secure network layer (QAP)\n", kStart);
  QAP_TRACE(1, "      %s (mt,ascii,VEM_UC/size_t/void* = %u/%u/%u)\n", "PC with Windows NT",
            u32{8 * sizeof(VEM_UC)}, u32{8 * sizeof(std::size_t)}, u32{8 * sizeof(void*)});
  qap.program_type = program_type;
  qap.initialised = true;
  const i32 code = start(kPrograms[program_type], ini_file);
  if (code != QAP_OK) stop();
  qap.active = qap.adapter != nullptr;
  return code;
}

i32 get_parameter(i32 type, const void** value, u32* length) REQUIRES(qap_lock) {
  try {
    if (value == nullptr) return QAPERR_FUNC_ARGS;
    u32 number = 0;
    if (type == QAP_PARAM_LIBRARY) {
      *value = QapIGssapiLibName(QapParameters(nullptr)).text;
    } else if (type == QAP_PARAM_ADAPTER) {
      if (!qap.active) return qap.initialised ? QAPERR_NO_SEC : QAPERR_INIT_FIRST;
      *value = qap.adapter->short_name;
      number = qap.adapter->info.id;
    } else {
      return QAPERR_UNKNOWN_PARAM;
    }
    if (length != nullptr) *length = number;
    return QAP_OK;
  } catch (const std::bad_alloc&) {
    return QAPERR_NO_RESOURCE;
  }
}

}  // namespace

i32 QapInit(i32 prg, const char* ini_fname, u8* sec_avail, const void* /*unused*/) {
  QAP_TRACE(3, "->> %s(prg=%d, ini_fname=%s, &sec_avail=%p)\n", __func__, prg,
            ini_fname != nullptr ? ini_fname : "(NULL)", sec_avail);
  const QapCall call(__func__, nullptr, QapCall::kNoSession, QapCall::kNothing);
  const bool valid = prg >= 0 && prg < std::ssize(kPrograms) && sec_avail != nullptr;
  const i32 code = valid ? start_once(prg, ini_fname) : QAPERR_FUNC_ARGS;
  if (sec_avail != nullptr) *sec_avail = qap.active;
  return call.finish(code, {QapArgument::text("sec_avail", qap.active ? "true" : "false")});
}

i32 QapDone() {
  QAP_TRACE(3, "->> %s()\n", __func__);
  const QapCall call(__func__, nullptr, QapCall::kNoSession, QapCall::kNothing);
  if (!qap.initialised) return call.finish(QAPERR_INIT_FIRST);
  stop();
  return call.finish(QAP_OK);
}

i32 QapSetParam(i32 type, const void* value, u32 /*length*/) {
  const QapCall call(__func__, nullptr, QapCall::kSessionOrDefault, QapCall::kNothing);
  if (type != QAP_PARAM_LIBRARY) return call.finish(QAPERR_UNKNOWN_PARAM);
  if (qap.initialised) return call.finish(QAPERR_PARAM_DENIED);
  return call.finish(QapISetGssapiLibName(static_cast<const char*>(value)));
}

i32 QapGetParam(i32 type, const void** value, u32* length) {
  const QapCall call(__func__, nullptr, QapCall::kSessionOrDefault, QapCall::kNothing);
  return call.finish(get_parameter(type, value, length));
}
