#include "security/context_establishment.h"

#include <algorithm>
#include <cstdio>
#include <limits>

#include "security/name_records.h"
#include "security/security_errors.h"
#include "security/sessions.h"

namespace {

constexpr char kTraceModule[] = "qapxxall";
constexpr char kEstablish[] = "QapPEstablishContext";
constexpr u8 kFirstVersionWithRefresh = 2;

u32 requested_flags(const QAP_HDL& session) REQUIRES(qap_lock) {
  const QapAdapterInfo& adapter = qap.adapter->info;
  u32 flags = GSS_C_SEQUENCE_FLAG | GSS_C_CONF_FLAG | GSS_C_INTEG_FLAG;
  if (adapter.mutual_authentication != 0 && session.auth_type != 0) flags |= GSS_C_MUTUAL_FLAG;
  if (adapter.replay_detection != 0) flags |= GSS_C_REPLAY_FLAG;
  return flags;
}

GssStatus take_step(QAP_HDL* session, QapBytes input, GssBuffer* output, u32* granted)
    REQUIRES(qap_lock) {
  const gss_buffer_desc token = gss_buffer_of(input);
  u32 lifetime = 0;
  if (session->role == QAP_INITIATE) {
    return gss().init_sec_context(session->credentials.get(), session->context.in_out(),
                                  session->gss_name.get(), nullptr, requested_flags(*session),
                                  qap.context_lifetime, nullptr, input.empty() ? nullptr : &token,
                                  nullptr, output->out(), granted, &lifetime);
  }
  return gss().accept_sec_context(session->context.in_out(), session->credentials.get(), &token,
                                  nullptr, session->gss_name.out(), nullptr, output->out(), granted,
                                  &lifetime, nullptr);
}

i32 report_refusal(QAP_HDL* session, GssStatus status) REQUIRES(qap_lock) {
  constexpr char kText[] = "Unable to establish the security context";
  if (session->role == QAP_INITIATE) {
    const char* const target = session->peer_name.text;
    QAP_TRACE_ERROR("%s() failed for target='%.260s'\n", kEstablish, target);
    return capture_gss_error(session, QAPERR_GSSAPI, kEstablish, "gss_init_sec_context", status,
                             kText, QapArgument::text("target", target));
  }
  QapNameRec source = session->peer_name;  // what is not proven stands in the error alone
  if (session->gss_name.get() != nullptr) {
    QapPDisplayGSSName(session, session->gss_name.get(), &source);
  }
  return capture_gss_error(session, QAPERR_GSSAPI, kEstablish, "gss_accept_sec_context", status,
                           kText, QapArgument::text("source", source.text));
}

// A context that is below the watermark from its start would be renewed again and again.
void place_watermark(QAP_HDL* session, u32 lifetime) {
  if (i64{lifetime} <= session->refresh_watermark) {
    session->refresh_watermark = static_cast<i32>(lifetime / 2);
  }
  // So too for an initiator that is done before it has heard its partner.
  if (session->peer_version < kFirstVersionWithRefresh) session->refresh_watermark = -1;
}

i32 take_source(QAP_HDL* session, bool is_refresh) REQUIRES(qap_lock) {
  if (session->gss_name.get() == nullptr) return QAPERR_AUTH_FAILED;
  QapNameRec source;
  if (const i32 code = QapPExportGSSName(session, &session->gss_name, &source, true, true)) {
    return code;
  }
  if (!session->peer_name.has_key()) {
    session->peer_name = source;
    return QAP_OK;
  }
  bool is_expected = false;
  if (const i32 code = QapPCompareXPName(source, session->peer_name, &is_expected)) return code;
  if (is_expected) {
    QAP_TRACE(2, "  %s(): %s authentication succeeded for\n    peer = \"%.260s\"\n", kEstablish,
              is_refresh ? "refresh" : "requested", source.text);
    return QAP_OK;
  }
  const i32 code = is_refresh ? QAPERR_REFRESH_WRONG_CRED : QAPERR_AUTH_MISMATCH;
  QAP_TRACE(1,
            "%s%s(): %s -- wrong peer!\n   expecting   = \"%.260s\"\n   but peer is = \"%.260s\"\n",
            "*** ERROR => ", kEstablish, QapErrName(code), session->peer_name.text, source.text);
  return code;
}

i32 take_features(QAP_HDL* session, u32 granted) REQUIRES(qap_lock) {
  session->integrity_available = (granted & GSS_C_INTEG_FLAG) != 0;
  session->privacy_available = (granted & GSS_C_CONF_FLAG) != 0;
  session->context_qop = session->privacy_available     ? QAP_QOP_PRIVACY
                         : session->integrity_available ? QAP_QOP_INTEGRITY
                                                        : QAP_QOP_OPEN;
  session->context_may_move = qap.adapter->info.contexts_may_move != 0;

  u32 needed = requested_flags(*session) & GSS_C_MUTUAL_FLAG;
  if (session->qop.use >= QAP_QOP_INTEGRITY) needed |= GSS_C_INTEG_FLAG;
  if (session->qop.use == QAP_QOP_PRIVACY) needed |= GSS_C_CONF_FLAG;
  return (granted & needed) == needed ? QAP_OK : QAPERR_MISSING_FEATURE;
}

i32 in_milliseconds(u32 seconds) {
  return static_cast<i32>(std::min<u64>(u64{seconds} * 1000, std::numeric_limits<i32>::max()));
}

i32 complete(QAP_HDL* session, u32 granted) REQUIRES(qap_lock) {
  const bool is_refresh = (std::exchange(session->frame_flags, 0) & kQapRefreshFlag) != 0;
  session->state = QAP_STATE_ESTABLISHED;
  u32 lifetime = 0;
  if (const i32 code = QapPContextTime(session, &lifetime)) return code;
  if (lifetime == 0) return QAPERR_CONTEXT_EXPIRED;
  session->context_end = in_milliseconds(lifetime);
  place_watermark(session, lifetime);
  if (session->role == QAP_ACCEPT) {
    if (const i32 code = take_source(session, is_refresh)) return code;
  }
  QAP_TRACE(3, "%s(): Security context established, lifetime %s\n      peer=\"%.260s\"\n",
            kEstablish, QapLifetimeText(lifetime), session->peer_name.text);
  return take_features(session, granted);
}

}  // namespace

i32 QapPEstablishContext(QAP_HDL* session, QapBytes input, GssBuffer* output) {
  u32 granted = 0;
  const GssStatus status = take_step(session, input, output, &granted);
  if (status.major == GSS_S_CONTINUE_NEEDED) {
    session->context_may_move = false;
    return QAP_OK;
  }
  const i32 code = status.complete() ? complete(session, granted) : report_refusal(session, status);
  if (code != QAP_OK) {
    session->context.reset();
    session->context_may_move = true;
    session->state = QAP_STATE_ERROR;
  }
  session->gss_name.reset();
  session->credentials.reset();
  return code;
}

i32 QapPReplaceContext(QAP_HDL* session, QapSessionState state) {
  session->state = QAP_STATE_ERROR;  // until all is ready; never NONE, which lets data pass
  if (session->role == QAP_ACCEPT && !session->peer_name.has_key()) {
    QAP_TRACE_ERROR("%s(): BUG! peer aclkey requiredto validate refresh!\n", __func__);
    return QAPERR_INTERNAL;
  }
  const bool is_refresh = state == QAP_STATE_DO_INI_REFR || state == QAP_STATE_DO_ACC_REFR;
  session->frame_flags = is_refresh ? kQapRefreshFlag : 0;
  const bool was_requested = session->init_requested;
  const i32 code = set_role_up(session, session->role, 0);
  session->init_requested = was_requested;
  if (code == QAP_OK) session->state = state;
  return code;
}

i32 QapPContextTime(QAP_HDL* session, u32* lifetime) {
  *lifetime = 0;
  if (session->state != QAP_STATE_ESTABLISHED) return QAPERR_INTERNAL;
  const GssStatus status = gss().context_time(session->context.get(), lifetime);
  const bool has_expired = status.routine_error() == GSS_S_CONTEXT_EXPIRED ||
                           status.routine_error() == GSS_S_CREDENTIALS_EXPIRED;
  if (!status.complete()) *lifetime = 0;
  if (!status.complete() && !has_expired) {
    char handle[32];
    std::snprintf(handle, sizeof handle, "ptr: %p", static_cast<void*>(session->context.get()));
    return capture_gss_error(session, QAPERR_GSSAPI, __func__, "gss_context_time", status,
                             "Inquiring for remaining lifetime of security context",
                             QapArgument::text("gss_ctx_id_t", handle));
  }
  QAP_TRACE(4, "      %s: remaining context lifetime %s %s\n", __func__, QapLifetimeText(*lifetime),
            has_expired ? "(expired)" : "");
  return QAP_OK;
}
