#include "security/gss_objects.h"

#include "base/secret_bytes.h"
#include "security/security_errors.h"
#include "text/formatted_text.h"

constinit u32 qap_start_number = 0;

namespace {

struct ReleaseTexts {
  const char* function;
  const char* gss_call;
  const char* description;
  const char* type;
};

void trace_failure(const ReleaseTexts& texts, u32 line, GssStatus status,
                   const QapArgument& argument) REQUIRES(qap_lock) {
  QapPErrFunc(nullptr, qap.adapter, QAPERR_PLAUSI, texts.function, texts.gss_call, status,
              texts.description, argument, "qapxx*", line, QAP_ERR_TRACE);
}

void check_release(const ReleaseTexts& texts, u32 line, GssStatus status, const void* handle)
    REQUIRES(qap_lock) {
  if (status.complete()) return;
  char address[32];
  snprintfTrunc(address, sizeof address, "ptr: %p", handle);
  trace_failure(texts, line, status, QapArgument::text(texts.type, address));
}

}  // namespace

void QapPReleaseBuffer(u32 line, gss_buffer_desc* buffer) {
  if (buffer->value == nullptr) return;
  const gss_buffer_desc released = *buffer;
  if (const GssStatus status = gss().release_buffer(buffer); !status.complete()) {
    const ReleaseTexts texts = {__func__, "gss_release_buffer",
                                "Cleanup: trying to release buffer failed", "gss_buffer_desc"};
    trace_failure(texts, line, status, QapArgument::user_data(texts.type, bytes_of(released)));
  }
  *buffer = {};
}

void QapPReleaseSecret(u32 line, gss_buffer_desc* buffer) {
  wipe_bytes(const_cast<void*>(buffer->value), buffer->length);
  QapPReleaseBuffer(line, buffer);
}

void QapPDeleteContext(u32 line, gss_ctx_id_t* context) {
  const gss_ctx_id_t released = *context;
  if (released == nullptr) return;
  check_release({__func__, "gss_delete_context",
                 "Cleanup: trying to delete security context failed", "gss_ctx_id_t"},
                line, gss().delete_sec_context(context, nullptr), released);
  *context = nullptr;
}

void QapPReleaseName(u32 line, gss_name_t* name) {
  const gss_name_t released = *name;
  if (released == nullptr) return;
  check_release({__func__, "gss_release_name", "Cleanup: trying to release GSSAPI internal name",
                 "gss_name_t"},
                line, gss().release_name(name), released);
  *name = nullptr;
}

void QapPReleaseCred(u32 line, gss_cred_id_t* credentials) {
  const gss_cred_id_t released = *credentials;
  if (released == nullptr) return;
  check_release({__func__, "gss_release_cred", "Cleanup: trying to release credentials failed",
                 "gss_cred_id_t"},
                line, gss().release_cred(credentials), released);
  *credentials = nullptr;
}
