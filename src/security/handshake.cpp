#include "security/handshake.h"

#include <algorithm>
#include <limits>

#include "base/big_endian.h"
#include "platform/clocks.h"
#include "security/context_establishment.h"
#include "security/credentials.h"
#include "security/name_records.h"
#include "security/security_errors.h"
#include "security/sessions.h"

namespace {

constexpr char kTraceModule[] = "qapxxall";
constexpr char kFrameIn[] = "QapPFrameIn";
constexpr char kFrameOut[] = "QapPFrameOut";
constexpr u32 kTextSize = 257;  // of a text in an ERROR frame, with its terminator

// By so many seconds the watermark sinks at each try, so that a refusal is not asked for at once
// again.
constexpr i32 kAcceptorsPause = 240, kClientsPause = 5, kInitiatorsPause = 120;

i32 end_on_failure(QAP_HDL* session, i32 code) {
  if (code != QAP_OK) session->state = QAP_STATE_ERROR;
  return code;
}

i32 send_bare(QAP_HDL* session, QAP_FRAME_T type, u16 flags = 0) REQUIRES(qap_lock) {
  return end_on_failure(session,
                        MakeFrame(session, {}, {}, type, flags, nullptr, &session->frame_buffer));
}

// `flags` are the session's from before the step that made the token: the last step clears them.
i32 send_token(QAP_HDL* session, QAP_FRAME_T type, const GssBuffer& token, u16 flags,
               const QapFields* fields = nullptr) REQUIRES(qap_lock) {
  return end_on_failure(
      session, MakeFrame(session, bytes_of(token.get()), as_bytes(qap.adapter->text), type, flags,
                         fields, &session->frame_buffer));
}

i32 unexpected(const QAP_HDL* session, const QapParsedFrame& frame) {
  QAP_TRACE_ERROR(
      "QapPFrameIn(): Unexpected situation -- I'm confused\n"
      "   I received frame FR_%s(len=%d/token=%d/data=%d)\n   during state=QAP_STATE_%s, "
      "role=QAP_%s\n",
      QapPFrameTypeName(frame.type), static_cast<u32>(frame.whole.size()),
      static_cast<u32>(frame.token.size()), static_cast<u32>(frame.data.size()),
      state_name(session->state), role_name(session->role));
  return QAPERR_WRONG_FRAME;
}

// False when it is that high already.
bool raise_protection(QAP_HDL* session, i32 level) {
  if (session->qop.use >= level) return false;
  session->qop.use = level;
  session->qop.max = std::max(session->qop.max, level);
  return true;
}

void take_adapter_text(QAP_HDL* session, const QapParsedFrame& frame) {
  QapPNetToString(session->peer_adapter_text, as_text(frame.data), kQapAdapterTextSize);
}

// Callers rely on: partners with this mark in their adapter's text expect the ACCEPT_ACK even after
// a request of the acceptor, and never an INIT_ACK.
bool acknowledges_the_old_way(const QAP_HDL* session) {
  return std::string_view(session->peer_adapter_text).find("qapxxiad") != std::string_view::npos;
}

// Whether a partner with this side's watermark can have a reason to renew the context. Its clock
// may differ, and Kerberos grants an acceptor five minutes more.
bool nears_its_end(u32 context_left) REQUIRES(qap_lock) {
  constexpr u32 kLeeway = 900;
  return context_left <= qap.refresh_watermark + kLeeway;
}

// ---- The initiator -----------------------------------------------------------------------------
i32 send_first_init(QAP_HDL* session, QapSessionState state) REQUIRES(qap_lock) {
  session->state = state;
  const u16 flags = session->frame_flags;
  GssBuffer token;
  if (const i32 code = QapPEstablishContext(session, {}, &token)) return code;
  QapFields fields;
  if (session->peer_name.has_key()) {
    fields[QAP_FIELD_KEY] = session->peer_name.key();
  } else {
    QAP_TRACE_ERROR("OOPS!: Where is my canonical peer name?\n");
  }
  return send_token(session, FR_INIT, token, flags, &fields);
}

// Credentials and tokens may come from a key server. While that is silent, each question takes half
// a minute, which all sessions wait for. So nobody asks again before as much time has passed as is
// left of its context.
constinit i64 last_silence_ns GUARDED_BY(qap_lock) = std::numeric_limits<i64>::min();
constexpr i64 kSecond = 1'000'000'000;

bool may_ask_key_server(u32 context_left) REQUIRES(qap_lock) {
  constexpr u32 kShortestPause = 30;
  return platform::monotonic_ns() >=
         last_silence_ns + std::max(context_left, kShortestPause) * kSecond;
}

void note_silence(i64 question_ns) REQUIRES(qap_lock) {
  constexpr i64 kPatience = 5 * kSecond;
  const i64 now = platform::monotonic_ns();
  if (now - question_ns > kPatience) last_silence_ns = now;
}

// The new context is made beside the old one. If it cannot be, for want of a key server perhaps,
// the old one stays in use, and there is no frame: false.
bool begin_refresh(QAP_HDL* session) REQUIRES(qap_lock) {
  session->frame_buffer.used = 0;
  GssContext old = std::move(session->context);
  const bool old_may_move = session->context_may_move;
  const i64 start = platform::monotonic_ns();
  i32 code = QapPReplaceContext(session, QAP_STATE_DO_INI_REFR);
  if (code == QAP_OK) code = send_first_init(session, QAP_STATE_INI_REFR);
  note_silence(start);
  if (code == QAP_OK) return true;

  QAP_TRACE(2, "%s(): refresh failed (%s), going on with the old context\n", kFrameOut,
            QapErrName(code));
  QapPSessionCleanup(session, true, false);  // nor must this error stand for a later one
  session->context = std::move(old);
  session->context_may_move = old_may_move;
  session->frame_flags = 0;
  session->init_requested = false;
  session->state = QAP_STATE_ESTABLISHED;
  // The next try comes late, or every message would wait for the key server.
  u32 context_left = 0;
  QapPContextTime(session, &context_left);
  session->refresh_watermark = context_left != 0 ? static_cast<i32>(context_left / 2) : -1;
  return false;
}

// Whether a new context would last so much longer that it is worth its price.
bool is_worth_a_refresh(u64 context_left, u64 credentials_left) REQUIRES(qap_lock) {
  constexpr u64 kGain = 600, kLastGain = 300;
  return credentials_left == GSS_C_INDEFINITE ||
         (context_left < qap.refresh_watermark + kGain &&
          credentials_left > context_left + kGain) ||
         (context_left <= kLastGain && credentials_left > context_left + kLastGain);
}

// 0 also when it is not the time to ask.
u32 lifetime_of_credentials(QAP_HDL* session, u32 context_left) REQUIRES(qap_lock) {
  if (!may_ask_key_server(context_left)) return 0;
  u32 lifetime = 0;
  const i64 start = platform::monotonic_ns();
  QapPCheckCred(session, GSS_C_INITIATE, &lifetime);
  note_silence(start);
  return lifetime;
}

void follow_acceptors_limits(QAP_HDL* session, const QapParsedFrame& frame) {
  if (!frame.names_qop()) return;
  session->peer_qop = frame.qop;
  if (!raise_protection(session, frame.qop.min)) return;
  QAP_TRACE(2, "  %s(): data_protection RAISED to acceptor's qop_min = %d (%s)\n", kFrameIn,
            frame.qop.min, qop_name(frame.qop.min));
}

i32 take_start_request(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock) {
  // An acceptor that has sent data has a context, and would ask for a refresh.
  if (session->last_received_qop != QAP_QOP_NONE) return unexpected(session, frame);
  follow_acceptors_limits(session, frame);
  if (session->state == QAP_STATE_INITIATING) return QAP_OK;  // it has crossed the INIT
  if (session->state > QAP_STATE_DO_INITIATE) {
    QAP_TRACE(2, "QapPFrameIn(): FR_INIT_REQ received, %s sec_context.\n",
              session->context.get() == nullptr ? "initiating new" : "replacing existing");
    if (const i32 code = QapPReplaceContext(session, QAP_STATE_DO_INITIATE)) return code;
  }
  if (session->state != QAP_STATE_DO_INITIATE) return unexpected(session, frame);
  return begin_handshake(session);
}

i32 take_refresh_request(QAP_HDL* session) REQUIRES(qap_lock) {
  if (session->state == QAP_STATE_INI_REFR) return QAP_OK;  // it has crossed the INIT
  u32 context_left = 0;
  if (const i32 code = QapPContextTime(session, &context_left)) return code;
  const u32 credentials_left = lifetime_of_credentials(session, context_left);
  if (qap.program_type != QAP_PROGRAM_CLIENT && context_left != GSS_C_INDEFINITE &&
      session->refresh_watermark > kInitiatorsPause) {
    session->refresh_watermark -= kInitiatorsPause;
  }
  if (nears_its_end(context_left) && is_worth_a_refresh(context_left, credentials_left)) {
    if (begin_refresh(session)) return QAP_OK;
  } else {
    QAP_TRACE(3, "%s(): Refresh Request ignored, Credentials near expiration (%s)\n", kFrameIn,
              QapLifetimeText(credentials_left));
  }
  session->init_requested = false;
  return send_bare(session, FR_REJECTED, kQapRefreshFlag);
}

i32 take_init_request(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock) {
  // A session that has failed stays so.
  if (session->role != QAP_INITIATE || session->state == QAP_STATE_ERROR) {
    return unexpected(session, frame);
  }
  session->init_requested = true;
  return frame.is_refresh() ? take_refresh_request(session) : take_start_request(session, frame);
}

i32 take_accept(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock) {
  if (session->state != (frame.is_refresh() ? QAP_STATE_INI_REFR : QAP_STATE_INITIATING)) {
    return unexpected(session, frame);
  }
  take_adapter_text(session, frame);
  follow_acceptors_limits(session, frame);
  const u16 flags = session->frame_flags;
  GssBuffer token;
  if (const i32 code = QapPEstablishContext(session, frame.token, &token)) return code;
  if (token.get().length != 0) return send_token(session, FR_INIT, token, flags);
  if (session->state != QAP_STATE_ESTABLISHED) {
    QAP_TRACE_ERROR(
        "QapPFrameIn(): while processing an FR_ACCEPT\n"
        "   gss_init_sec_context() failed to return a token\n");
    return QAPERR_INTERNAL;
  }
  const bool is_awaited =
      std::exchange(session->init_requested, false) && !acknowledges_the_old_way(session);
  return is_awaited ? send_bare(session, FR_INIT_ACK) : QAP_OK;
}

// ---- The acceptor ------------------------------------------------------------------------------
i32 send_init_request(QAP_HDL* session) REQUIRES(qap_lock) {
  session->init_requested = true;
  return send_bare(session, FR_INIT_REQ);
}

void follow_initiators_limits(QAP_HDL* session, const QapParsedFrame& frame) {
  if (!frame.names_qop()) return;
  session->peer_qop = frame.qop;
  const i32 theirs = frame.qop.use;
  if (raise_protection(session, theirs)) {
    QAP_TRACE(3, "  %s(): data_protection raised to initiator's qop = %d (%s)\n", kFrameIn, theirs,
              qop_name(theirs));
  } else if (theirs >= session->qop.min && session->init_requested &&
             session->last_received_qop == QAP_QOP_NONE && frame.version <= kQapFrameVersion) {
    session->qop.use = theirs;  // this side sends first, and cannot wait to see what the other does
  }
}

// Whether this is the one that the initiator asks for. A session without a name becomes it.
i32 check_target(QAP_HDL* session, QapBytes key, bool* is_meant) REQUIRES(qap_lock) {
  *is_meant = true;
  if (key.empty()) return QAP_OK;
  QapNameRec target;
  if (const i32 code =
          QapPSetNewName(session, &target, key.data(), static_cast<u32>(key.size()), true)) {
    QAP_TRACE(2, "%s(): parsing of supplied\n    canonical name failed (%s)\n", kFrameIn,
              QapErrName(code));
    session->error_captured = false;  // passed over, so it must not stand for a later failure
    return QAP_OK;
  }
  if (session->own_name.empty()) {
    QAP_TRACE(2, "%s(): Trying acceptor name from FR_INIT frame (%s):\n    \"%s\"\n", kFrameIn,
              qap.adapter->short_name, target.text);
    session->own_name = target;
    return QAP_OK;
  }
  if (const i32 code = QapPCompareXPName(target, session->own_name, is_meant)) {
    QAP_TRACE_ERROR("%s QapPCompareXPName failed?!\n", kFrameIn);
    return code;
  }
  if (!*is_meant) {
    QAP_TRACE(2,
              "%s(): rejecting init request since we don't match this\n    target name: \"%s\"\n",
              kFrameIn, target.text);
  }
  return QAP_OK;
}

// The first INIT of any other connection of the same initiator passes for a refresh. Between two
// exchanges that does no harm; within one, that connection would finish the message or get the
// reply.
i32 check_time_of_refresh(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock) {
  if (session->state != QAP_STATE_ESTABLISHED || !session->partner_spoke_last) return QAP_OK;
  u32 context_left = 0;
  if (const i32 code = QapPContextTime(session, &context_left)) return code;
  if (nears_its_end(context_left)) return QAP_OK;
  QAP_TRACE_ERROR("%s(): refresh within a message, and %s before the end (QAP_REF_WATERMARK)\n",
                  kFrameIn, QapLifetimeText(context_left));
  return unexpected(session, frame);
}

i32 enter_accepting(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock) {
  if (frame.is_refresh() &&
      (session->state == QAP_STATE_ESTABLISHED || session->state == QAP_STATE_DO_ACC_REFR)) {
    if (const i32 code = check_time_of_refresh(session, frame)) return code;
    QAP_TRACE(3, "%s(): ACCEPTING security context refresh cycle\n", kFrameIn);
    if (const i32 code = QapPReplaceContext(session, QAP_STATE_DO_ACC_REFR)) return code;
    session->state = QAP_STATE_ACC_REFR;
  } else if (session->state == QAP_STATE_DO_ACCEPT) {
    session->state = QAP_STATE_ACCEPTING;
  } else if (session->state == QAP_STATE_DO_ACC_REFR) {
    session->state = QAP_STATE_ACC_REFR;
    session->context.reset();  // a finished context takes no more tokens
  }
  const bool accepts =
      session->state == QAP_STATE_ACCEPTING || session->state == QAP_STATE_ACC_REFR;
  return accepts ? QAP_OK : unexpected(session, frame);
}

i32 answer_token(QAP_HDL* session, QapBytes input) REQUIRES(qap_lock) {
  if (session->credentials.get() == nullptr) {
    const i32 code = QapPAcquireCred(session, session->own_name, GSS_C_ACCEPT, false,
                                     &session->credentials, nullptr);
    if (code != QAP_OK) return end_on_failure(session, code);
  }
  const u16 flags = session->frame_flags;
  GssBuffer token;
  if (const i32 code = QapPEstablishContext(session, input, &token)) return code;
  if (token.get().length != 0) return send_token(session, FR_ACCEPT, token, flags);
  if (session->state != QAP_STATE_ESTABLISHED) {
    QAP_TRACE_ERROR(
        "QapPFrameIn(): while processing an FR_INIT\n"
        "   gss_accept_sec_context() failed to return a token\n");
    return QAPERR_INTERNAL;
  }
  const bool is_awaited =
      !std::exchange(session->init_requested, false) || acknowledges_the_old_way(session);
  return is_awaited ? send_bare(session, FR_ACCEPT_ACK) : QAP_OK;
}

i32 take_init(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock) {
  if (session->role != QAP_ACCEPT) return unexpected(session, frame);
  if (const i32 code = enter_accepting(session, frame)) return code;
  take_adapter_text(session, frame);
  follow_initiators_limits(session, frame);
  bool is_meant = false;
  if (const i32 code = check_target(session, frame.fields[QAP_FIELD_KEY], &is_meant)) return code;
  if (is_meant) return answer_token(session, frame.token);
  session->state = QAP_STATE_DO_ACCEPT;
  return end_on_failure(
      session, QapPMakeErrorFrame(session, QAPERR_WRONG_TARGET, 0, &session->frame_buffer));
}

// ---- Both --------------------------------------------------------------------------------------
i32 take_acknowledgement(QAP_HDL* session, const QapParsedFrame& frame, QapRole addressee) {
  if (session->role != addressee || session->state != QAP_STATE_ESTABLISHED) {
    return unexpected(session, frame);
  }
  session->init_requested = false;
  return QAP_OK;
}

i32 take_rejection(QAP_HDL* session, const QapParsedFrame& frame) {
  if (session->state == QAP_STATE_DO_ACC_REFR && frame.is_refresh()) {
    QAP_TRACE(3, "%s(): Refresh request rejected\n", kFrameIn);
    session->frame_flags = 0;
    session->init_requested = false;  // else a refresh of the initiator would get no ACCEPT_ACK
    session->state = QAP_STATE_ESTABLISHED;
    return QAP_OK;
  }
  if (session->state < QAP_STATE_DO_INITIATE || session->state > QAP_STATE_DO_ACC_REFR) {
    return QAP_OK;
  }
  return end_on_failure(session, unexpected(session, frame));
}

i32 take_farewell(QAP_HDL* session, i32 code) {
  session->state = QAP_STATE_DEAD;
  session->context.reset();
  return code;
}

i32 take_refusal(QAP_HDL* session, const QapParsedFrame& frame) {
  const bool is_due = session->role == QAP_INITIATE && (session->state == QAP_STATE_INITIATING ||
                                                        session->state == QAP_STATE_ESTABLISHED);
  return is_due ? take_farewell(session, QAPERR_AUTH_FAILED) : unexpected(session, frame);
}

void lower_watermark(QAP_HDL* session, u32 lifetime) REQUIRES(qap_lock) {
  if (lifetime == 0 || session->refresh_watermark == 0) {
    session->refresh_watermark = -1;  // one last try
    QAP_TRACE(3, "%s(): Security context expired\n", kFrameOut);
    return;
  }
  const i32 pause = session->role == QAP_ACCEPT              ? kAcceptorsPause
                    : qap.program_type == QAP_PROGRAM_CLIENT ? kClientsPause
                                                             : kInitiatorsPause;
  session->refresh_watermark = std::max(session->refresh_watermark - pause, 0);
  QAP_TRACE(3, "%s(): *** security context expires in %s\n", kFrameOut, QapLifetimeText(lifetime));
}

}  // namespace

i32 begin_handshake(QAP_HDL* session) {
  switch (session->state) {
    case QAP_STATE_DO_INITIATE:
      return send_first_init(session, QAP_STATE_INITIATING);
    case QAP_STATE_DO_INI_REFR:
      begin_refresh(session);
      return QAP_OK;
    case QAP_STATE_DO_ACC_REFR:
      session->frame_flags |= kQapRefreshFlag;
      return send_init_request(session);
    case QAP_STATE_DO_ACCEPT:
      return send_init_request(session);
    default:
      return QAPERR_INTERNAL;
  }
}

i32 consider_refresh(QAP_HDL* session) {
  u32 context_left = 0;
  if (const i32 code = QapPContextTime(session, &context_left)) return code;
  if (i64{context_left} > session->refresh_watermark) return QAP_OK;
  // Within a message, a partner with a lower watermark would not yet believe it.
  if (!session->partner_spoke_last && context_left > kQapLowestWatermark) return QAP_OK;
  lower_watermark(session, context_left);

  if (session->role == QAP_ACCEPT) {
    QAP_TRACE(3, "%s(): REQUESTING security context refresh\n", kFrameOut);
    session->state = QAP_STATE_DO_ACC_REFR;
  } else if (const u32 credentials_left = lifetime_of_credentials(session, context_left);
             is_worth_a_refresh(context_left, credentials_left)) {
    QAP_TRACE(3, "%s(): INITIATING security context refresh\n", kFrameOut);
    session->init_requested = false;
    session->state = QAP_STATE_DO_INI_REFR;
  } else {
    QAP_TRACE(3, "%s(): Credentials too old! (lifetime = %s)\n", kFrameOut,
              QapLifetimeText(credentials_left));
  }
  return QAP_OK;
}

i32 take_control_frame(QAP_HDL* session, const QapParsedFrame& frame) {
  switch (frame.type) {
    case FR_REVERSE_REQ:
      return unexpected(session, frame);
    case FR_INIT_REQ:
      return take_init_request(session, frame);
    case FR_INIT:
      return take_init(session, frame);
    case FR_INIT_ACK:
      return take_acknowledgement(session, frame, QAP_ACCEPT);
    case FR_ACCEPT:
      return take_accept(session, frame);
    case FR_ACCEPT_ACK:
      return take_acknowledgement(session, frame, QAP_INITIATE);
    case FR_ACCEPT_FAILED:
      return take_refusal(session, frame);
    case FR_SHUTDOWN:
      return take_farewell(session, QAPERR_SHUTDOWN);
    case FR_SHUTDOWN_MSG:
      return take_farewell(session, QAPERR_SHUTDOWN_MSG);
    case FR_REJECTED:
      return take_rejection(session, frame);
    case FR_ERROR:
      return QapPReceiveErrorFrame(session, frame);
    default:  // data without a context, or a type that is unknown here
      return send_bare(session, FR_REJECTED);
  }
}

i32 QapPMakeErrorFrame(QAP_HDL* session, i32 code, u16 flags, QapBuf* buffer) {
  if (code != QAPERR_WRONG_TARGET) return QAPERR_INTERNAL;
  static constexpr u8 kCode[] = {0, -QAPERR_WRONG_TARGET};
  static constexpr u8 kData[] = {0};
  QapFields fields;
  fields[QAP_FIELD_CODE] = kCode;
  if (session->own_name.has_key()) fields[QAP_FIELD_KEY] = session->own_name.key();
  char name[kTextSize];
  if (QapPStringToNet(name, session->own_name.text, sizeof name) != 0) {
    fields[QAP_FIELD_NAME] = as_bytes(name);
  }
  return MakeFrame(session, {}, kData, FR_ERROR, flags, &fields, buffer);
}

// Anybody on the way can send this frame, so its name goes into the error and nowhere else.
i32 QapPReceiveErrorFrame(QAP_HDL* session, const QapParsedFrame& frame) {
  session->state = QAP_STATE_ERROR;
  const QapBytes field = frame.fields[QAP_FIELD_CODE];
  const i32 code = field.size() == 2 ? -get16(field.data()) : 0;
  if (code == 0) {
    QAP_TRACE_ERROR("%s(): Error code missing in ERROR-Frame!\n", __func__);
    return QAPERR_UNNAMED;
  }
  if (code != QAPERR_WRONG_TARGET) {
    QAP_TRACE(3, "%s(): Unexpected Error %d from remote\n", __func__, code);
    return code;
  }
  char description[kTextSize];
  char sender[kTextSize];
  QapPNetToString(description, as_text(frame.fields[QAP_FIELD_DESCRIPTION]), sizeof description);
  QapPNetToString(sender, as_text(frame.fields[QAP_FIELD_NAME]), sizeof sender);
  return capture_error(session, code, __func__, description,
                       QapArgument::text("answer from", sender));
}
