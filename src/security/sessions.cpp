#include "security/sessions.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>

#include "security/call_frame.h"
#include "security/credentials.h"
#include "security/frames.h"
#include "security/name_records.h"
#include "text/record_texts.h"

namespace {

constexpr u32 kUsualDataLength = 3500;

i32 create(QAP_HDL** result) REQUIRES(qap_lock) {
  if (result == nullptr) return QAPERR_FUNC_ARGS;
  QAP_HDL* const session = *result = new (std::nothrow) QAP_HDL;
  if (session == nullptr) return no_memory(sizeof(QAP_HDL));
  session->transport = QAP_TRANSPORT_CALLER;
  session->context_may_move = true;
  if (!qap.active) return QAP_OK;

  const QAP_HDL& model = *default_session();
  session->qop = model.qop;
  session->context_qop = model.context_qop;
  session->adapter_id = model.adapter_id;
  session->own_name = model.own_name;
  session->adapter_flag = qap.adapter->info.session_flag;
  session->context_may_move = qap.adapter->info.contexts_may_move != 0;
  return QAP_OK;
}

// ---- Roles -------------------------------------------------------------------------------------
// Whom a role call names.
struct Partner {
  enum Form { kAnybody, kName, kKey };
  Form form = kAnybody;
  const char* argument = nullptr;  // as the return line calls it
  const void* value = nullptr;
  u32 length = 0;

  static Partner by_name(const char* name) {
    return {kName, "target   ", name, name != nullptr ? static_cast<u32>(std::strlen(name)) : 0};
  }
  static Partner by_key(const u8* key, u32 length) {
    return {kKey, "target_acl_key", key, key != nullptr ? length : 0};
  }
};

i32 take_role(QAP_HDL* session, QapRole role, u32 auth_type, u32 size_hint, const Partner& partner)
    REQUIRES(qap_lock) {
  const bool is_named = partner.form != Partner::kAnybody;
  if ((is_named && partner.length == 0) || auth_type > 1) return QAPERR_FUNC_ARGS;
  // Before anything changes: the name of an active session is that of its proven partner.
  if (session->state > QAP_STATE_UNDECIDED) return QAPERR_SESSION_ACTIVE;
  if (is_named) {
    if (const i32 code = QapPSetNewName(session, &session->peer_name, partner.value, partner.length,
                                        partner.form == Partner::kKey)) {
      return code;
    }
  }
  if (const i32 code = set_role_up(session, role, size_hint)) {
    session->role = QAP_NO_ROLE;
    session->peer_name = {};
    return code;
  }
  session->auth_type = auth_type;
  session->state = role == QAP_INITIATE ? QAP_STATE_DO_INITIATE : QAP_STATE_DO_ACCEPT;
  return QAP_OK;
}

i32 role_call(const char* function, QAP_HDL* session, QapRole role, u32 auth_type, u32 size_hint,
              const Partner& partner) {
  const QapCall call(function, session, QapCall::kSession);
  if (call.refusal() != QAP_OK) return call.refusal();
  const i32 code = take_role(session, role, auth_type, size_hint, partner);
  if (partner.length == 0) return call.finish(code);
  const char* const parsed = session->peer_name.text;
  if (partner.form == Partner::kName) {
    const auto* const name = static_cast<const char*>(partner.value);
    return call.finish(code, {QapArgument::text(partner.argument, name).in(),
                              QapArgument::text("parses to", parsed).out()});
  }
  const QapBytes key(static_cast<const u8*>(partner.value), partner.length);
  return call.finish(code, {QapArgument::bytes(partner.argument, key).in(),
                            QapArgument::text("name parses to", parsed).out()});
}

// ---- Quality of protection ---------------------------------------------------------------------
bool is_request(i32 qop) {
  return is_level(qop) || (qop >= QAP_QOP_MIN_DEFAULT && qop <= QAP_QOP_MAX_DEFAULT);
}

i32 set_limits(QAP_HDL* session, const QapQopLimits& wanted) {
  if (!is_request(wanted.min) || !is_request(wanted.max)) return QAPERR_BAD_QOP_VALUE;
  const QapQopLimits& old = session->qop;
  QapQopLimits limits;
  limits.min = is_level(wanted.min)                ? wanted.min
               : wanted.min == QAP_QOP_MAX_DEFAULT ? old.max
                                                   : old.min;
  limits.max = is_level(wanted.max)                ? std::min(wanted.max, session->context_qop)
               : wanted.max == QAP_QOP_MIN_DEFAULT ? limits.min
                                                   : old.max;
  if (is_level(wanted.use)) {
    if (wanted.use > session->context_qop) return QAPERR_QOP_UNAVAIL;
    limits.max = std::max(limits.max, wanted.use);
  }
  if (is_level(wanted.min)) limits.min = std::min(limits.min, limits.max);
  if (limits.max < limits.min) return QAPERR_FUNC_ARGS;

  if (is_level(wanted.use)) {
    limits.use = std::max(limits.min, wanted.use);
  } else if (wanted.use == QAP_QOP_DEFAULT) {
    limits.use = std::clamp(old.use, limits.min, limits.max);
  } else if (is_request(wanted.use)) {
    limits.use = wanted.use == QAP_QOP_MIN_DEFAULT ? limits.min : limits.max;
  } else {
    return QAPERR_BAD_QOP_VALUE;
  }
  session->qop = limits;
  return QAP_OK;
}

bool offers(const QAP_HDL& session, i32 qop) {
  return qop == QAP_QOP_OPEN || (qop == QAP_QOP_INTEGRITY && session.integrity_available) ||
         (qop == QAP_QOP_PRIVACY && session.privacy_available);
}

// ---- Questions ---------------------------------------------------------------------------------
i32 give_text(std::string_view text, char* buffer, u32 size) {
  copy_cut({buffer, size}, text);
  return text.size() < size ? QAP_OK : QAPERR_BUFFER_TOO_SMALL;
}

i32 give_adapter_name(const QAP_HDL* session, u32 slot, char* buffer, u32 size) REQUIRES(qap_lock) {
  if (buffer == nullptr || size == 0) return QAPERR_FUNC_ARGS;
  *buffer = 0;
  if (!qap.active) {
    return give_text("Internal Dummy QAP-Adapter -- no GSS-API library installed.\n", buffer, size);
  }
  if (session == nullptr && slot != 0) return QAPERR_NOT_AVAIL;
  // An acceptor learns from its partner which mechanism is spoken.
  if (session != nullptr && session->role == QAP_ACCEPT && session->peer_adapter_text[0] == 0) {
    return session->state < QAP_STATE_ESTABLISHED ? QAPERR_TRY_LATER : QAPERR_NOT_AVAIL;
  }
  return give_text(qap.adapter->text, buffer, size);
}

i32 give_peer_adapter_name(const QAP_HDL& session, char* buffer, u32 size) {
  if (buffer == nullptr || size == 0) return QAPERR_FUNC_ARGS;
  *buffer = 0;
  if (session.peer_adapter_text[0] != 0) return give_text(session.peer_adapter_text, buffer, size);
  if (session.state == QAP_STATE_ESTABLISHED) return QAPERR_INTERNAL;
  return is_under_way(session.state) ? QAPERR_TRY_LATER : QAPERR_NOT_AVAIL;
}

i32 give_identity(QAP_HDL* session, char* buffer, u32 size, u32 role, bool check, u32* lifetime)
    REQUIRES(qap_lock) {
  if (buffer == nullptr || size == 0) return QAPERR_FUNC_ARGS;
  std::memset(buffer, 0, size);
  if (role != QAP_INITIATE && role != QAP_ACCEPT) return QAPERR_FUNC_ARGS;
  if (check) {
    const gss_cred_usage_t usage = role == QAP_INITIATE ? GSS_C_INITIATE : GSS_C_ACCEPT;
    const i32 code = QapPNameFromCred(session, &session->own_name, usage, lifetime);
    if (code != QAP_OK) return code;
  }
  const std::string_view name = session->own_name.text;
  return name.size() < size ? give_text(name, buffer, size) : QAPERR_BUFFER_TOO_SMALL;
}

}  // namespace

i32 QapSessionInit(QAP_HDL** session) {
  QAP_TRACE(3, "->> %s(&qap_hdl=%p)\n", __func__, session);
  const QapCall call(__func__, nullptr, QapCall::kNoSession, QapCall::kInitialised);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (const i32 code = create(session)) return call.finish(code);
  return call.finish(QAP_OK, {QapArgument::pointer("qap_hdl", *session).out()});
}

i32 QapSessionDone(QAP_HDL** session) {
  QAP_TRACE(3, "->> %s(&qap_hdl=%p)\n", __func__, session);
  const QapCall call(__func__, nullptr, QapCall::kNoSession, QapCall::kInitialised);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (session == nullptr || *session == nullptr) return call.finish(QAPERR_FUNC_ARGS);
  QAP_TRACE(3, "     qap_hdl=%p\n", *session);
  if (!is_session(*session)) return call.finish(QAPERR_BAD_QAP_HDL);
  delete std::exchange(*session, nullptr);
  return call.finish(QAP_OK);
}

i32 set_role_up(QAP_HDL* session, QapRole role, u32 size_hint) {
  if (const i32 code = QapPBufReserve(&session->frame_buffer,
                                      size_hint != 0 ? size_hint : kUsualDataLength, true)) {
    return code;
  }
  session->role = role;
  session->context.reset();
  session->gss_name.reset();
  session->credentials.reset();
  session->frames_received = session->frames_sent = 0;
  session->init_requested = false;
  session->refresh_watermark = static_cast<i32>(qap.refresh_watermark);
  if (role != QAP_INITIATE) return QAP_OK;

  i32 code = QapPGSSImportName(session, session->peer_name, &session->gss_name);
  if (code == QAP_OK) {
    code = QapPAcquireCred(session, session->own_name, GSS_C_INITIATE, false, &session->credentials,
                           nullptr);
  }
  if (code != QAP_OK) session->gss_name.reset();
  session->context_may_move = code != QAP_OK;  // credentials stay with their process
  return code;
}

void QapPSessionCleanup(QAP_HDL* session, bool release_gss_objects, bool release_buffers) {
  session->last_status = {};
  session->error_captured = false;
  if (release_gss_objects) {
    session->credentials.reset();
    session->gss_name.reset();
  }
  if (release_buffers) {
    session->frame_buffer = {};
    session->joined = {};
    session->unwrapped.reset();
    session->error.reset();
  }
}

i32 QapSessionInitiator(QAP_HDL* session, u32 auth_type, u32 size_hint, const char* target) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, auth_type=%u, buf_size_hint=%u,\n     target='%.260s')\n",
            __func__, session, auth_type, size_hint, or_null(target));
  return role_call(__func__, session, QAP_INITIATE, auth_type, size_hint, Partner::by_name(target));
}

i32 QapSessionInitiatorAK(QAP_HDL* session, u32 auth_type, u32 size_hint, const u8* key,
                          u32 length) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, buf_size_hint=%u,\n     target=%p, target_len=%u)\n", __func__,
            session, size_hint, key, length);
  return role_call(__func__, session, QAP_INITIATE, auth_type, size_hint,
                   Partner::by_key(key, length));
}

i32 QapSessionAcceptor(QAP_HDL* session, u32 size_hint) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, buf_size_hint=%d)\n", __func__, session, size_hint);
  return role_call(__func__, session, QAP_ACCEPT, 0, size_hint, {});
}

i32 QapSessionAcceptFrom(QAP_HDL* session, u32 size_hint, const char* partner) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, buf_size_hint=%d,\n    from_name='%.260s')\n", __func__, session,
            size_hint, or_null(partner));
  return role_call(__func__, session, QAP_ACCEPT, 0, size_hint, Partner::by_name(partner));
}

i32 QapSessionAcceptFromAK(QAP_HDL* session, u32 size_hint, const u8* key, u32 length) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, buf_size_hint=%d,\n    from_aclkey=%p from_aclkey_len=%u)\n",
            __func__, session, size_hint, key, length);
  if (key != nullptr) dump_from_level(3, "from_aclkey", key, length);
  return role_call(__func__, session, QAP_ACCEPT, 0, size_hint, Partner::by_key(key, length));
}

i32 QapSetQOP(QAP_HDL* session, i32 min, i32 max, i32 use) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, min=%s, max=%s, qop=%s)\n", __func__, session, qop_name(min),
            qop_name(max), qop_name(use));
  const QapCall call(__func__, session, QapCall::kSessionOrDefault);
  if (call.refusal() != QAP_OK) return call.refusal();
  const QapQopLimits old = call.session()->qop;
  const i32 code = set_limits(call.session(), {min, max, use});
  if (code == QAP_OK && !trace::is_on(2)) return code;

  const QapQopLimits& now = call.session()->qop;
  char wanted[128];
  char resulting[128];
  std::snprintf(wanted, sizeof wanted, "min=%d (%s), max=%d (%s), use=%d (%s)", min, qop_name(min),
                max, qop_name(max), use, qop_name(use));
  std::snprintf(resulting, sizeof resulting, "min=%d (old:%d), max=%d (old:%d), use=%d (old:%d)",
                now.min, old.min, now.max, old.max, now.use, old.use);
  return call.finish(code, {QapArgument::text("qop values", wanted).in(),
                            QapArgument::text(" resulting", resulting).out()});
}

i32 QapGetQOP(QAP_HDL* session, i32* min, i32* max, i32* use, i32* last_received) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &min=%p, &max=%p, &qop=%p, &last_in=%p)\n", __func__, session,
            min, max, use, last_received);
  const QapCall call(__func__, session, QapCall::kSessionOrDefault);
  if (call.refusal() != QAP_OK) return call.refusal();
  const QapQopLimits& qop = call.session()->qop;
  const i32 last = call.session()->last_received_qop;
  if (min != nullptr) *min = qop.min;
  if (max != nullptr) *max = qop.max;
  if (use != nullptr) *use = qop.use;
  if (last_received != nullptr) *last_received = last;

  char values[128];
  std::snprintf(values, sizeof values, "min=%s, max=%s, use=%s, last_in=%s", qop_name(qop.min),
                qop_name(qop.max), qop_name(qop.use), qop_name(last));
  return call.finish(QAP_OK, {QapArgument::text("qop values", values).out()});
}

bool QapQueryProtection(QAP_HDL* session, i32 qop) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, qop=%s)\n", __func__, session, qop_name(qop));
  const QapCall call(__func__, session, QapCall::kSessionOrDefault);
  if (!qap.active) call.finish(call.refusal());  // the answer cannot tell why
  if (call.refusal() != QAP_OK) return false;
  const bool is_offered = (session == nullptr || session->state == QAP_STATE_ESTABLISHED) &&
                          offers(*call.session(), qop);
  call.finish(QAP_OK, {QapArgument::text("result", is_offered ? "true" : "false")});
  return is_offered;
}

i32 QapContextTimeLeft(const QAP_HDL* session) { return session->context_end.remaining_ms(); }

i32 QapGetAdapterName(QAP_HDL* session, u32 slot, char* buffer, u32 size) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, slot=%u, &name=%p, max_len=%u)\n", __func__, session, slot,
            buffer, size);
  const QapCall call(__func__, session,
                     session != nullptr ? QapCall::kSession : QapCall::kNoSession,
                     QapCall::kInitialised);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (const i32 code = give_adapter_name(session, slot, buffer, size)) return call.finish(code);
  return call.finish(QAP_OK, {QapArgument::text("name", buffer).out()});
}

i32 QapGetPeerAdapterName(QAP_HDL* session, char* buffer, u32 size) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &name=%p, max_len=%u)\n", __func__, session, buffer, size);
  const QapCall call(__func__, session, QapCall::kSession);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (const i32 code = give_peer_adapter_name(*session, buffer, size)) return call.finish(code);
  return call.finish(QAP_OK, {QapArgument::text("name", buffer).out()});
}

i32 QapGetIdentity(QAP_HDL* session, char* buffer, u32 size, u32 role, u8 check, u32* lifetime) {
  QAP_TRACE(3,
            "->> %s(qap_hdl=%p, &name_buf=%p,\n   name_len_max=%u, role=%s, check=%d, "
            "&lifetime= %p)\n",
            __func__, session, buffer, size, role_name(role), check, lifetime);
  const QapCall call(__func__, session, QapCall::kSessionOrDefault);
  if (call.refusal() != QAP_OK) return call.refusal();
  u32 seconds = 0;
  const i32 code = give_identity(call.session(), buffer, size, role, check != 0, &seconds);
  if (lifetime != nullptr) *lifetime = seconds;
  if (code != QAP_OK) return call.finish(code);
  const char* const lifetime_text = check != 0 ? QapLifetimeText(seconds) : nullptr;
  return call.finish(QAP_OK, {QapArgument::text("myname", buffer).out(),
                              QapArgument::text("lifetime", lifetime_text).out()});
}
