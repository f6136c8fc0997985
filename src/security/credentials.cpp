#include "security/credentials.h"

#include <cstdio>

#include "security/name_records.h"
#include "security/security_errors.h"

namespace {

// Callers rely on: the spelling of "Could't".
i32 report(QAP_HDL* session, const char* function, const char* gss_call, GssStatus status,
           const char* verb, const QapNameRec& name, gss_cred_usage_t usage, u32 flags) {
  char description[80];
  std::snprintf(description, sizeof description, "Could't %s %s%scredentials%s\n", verb,
                name.empty() ? "DEFAULT " : "",
                usage == GSS_C_ACCEPT ? "ACCEPTING " : "INITIATING ", name.empty() ? "" : " for");
  const QapArgument argument = name.empty() ? QapArgument() : QapArgument::text("name", name.text);
  return capture_gss_error(session, QAPERR_GSSAPI, function, gss_call, status, description,
                           argument, flags);
}

}  // namespace

i32 QapPAcquireCred(QAP_HDL* session, const QapNameRec& name, gss_cred_usage_t usage, bool soft,
                    GssCredentials* credentials, u32* lifetime) {
  if (lifetime != nullptr) *lifetime = 0;
  GssName imported;
  if (const i32 code = QapPGSSImportName(session, name, &imported)) return code;

  session->adapter_id = qap.adapter->info.id;
  const gss_OID_set_desc mechanisms = {1, qap.adapter->mechanism};
  u32 seconds = 0;
  const GssStatus status = gss().acquire_cred(imported.get(), GSS_C_INDEFINITE, &mechanisms, usage,
                                              credentials->out(), nullptr, &seconds);
  if (status.complete()) {
    if (lifetime != nullptr) *lifetime = seconds;
    return QAP_OK;
  }
  credentials->reset();
  const bool are_none = status.routine_error() == GSS_S_CREDENTIALS_EXPIRED ||
                        status.routine_error() == GSS_S_NO_CRED;
  if (soft && are_none && lifetime != nullptr) return QAP_OK;
  return report(session, __func__, "gss_acquire_cred", status, "acquire", name, usage,
                soft ? QAP_ERR_TRACE : QAP_ERR_TRACE | QAP_ERR_THREAD);
}

i32 QapPCheckCred(QAP_HDL* session, gss_cred_usage_t usage, u32* lifetime) {
  GssCredentials credentials;
  if (QapPAcquireCred(session, session->own_name, usage, true, &credentials, lifetime) == QAP_OK &&
      lifetime != nullptr) {
    QAP_TRACE(3, "%s(): Credentials available, lifetime = %s\n", __func__,
              QapLifetimeText(*lifetime));
  }
  return QAP_OK;
}

i32 QapPNameFromCred(QAP_HDL* session, QapNameRec* name, gss_cred_usage_t usage, u32* lifetime) {
  if (lifetime != nullptr) *lifetime = 0;
  GssCredentials credentials;
  if (const i32 code = QapPAcquireCred(session, *name, usage, false, &credentials, nullptr)) {
    return code;
  }
  GssName owner;
  u32 seconds = 0;
  const GssStatus status =
      gss().inquire_cred(credentials.get(), owner.out(), &seconds, nullptr, nullptr);
  // Expired ones may still tell whose they are.
  const bool has_owner =
      status.complete() ||
      (status.routine_error() == GSS_S_CREDENTIALS_EXPIRED && owner.get() != nullptr);
  if (!has_owner) {
    return report(session, __func__, "gss_inquire_cred", status, "inquire", *name, usage,
                  QAP_ERR_TRACE | QAP_ERR_THREAD);
  }
  if (lifetime != nullptr) *lifetime = seconds;
  QapNameRec found = *name;  // a failure leaves the record
  const i32 code = QapPExportGSSName(session, &owner, &found, true, true);
  if (code == QAP_OK) *name = found;
  return code;
}
