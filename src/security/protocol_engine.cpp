#include "security/protocol_engine.h"

#include <algorithm>
#include <cstdio>

#include "security/call_frame.h"
#include "security/frames.h"
#include "security/handshake.h"

namespace {

constexpr char kTraceModule[] = "qapxxall";
constexpr char kFrameIn[] = "QapPFrameIn";
constexpr char kFrameOut[] = "QapPFrameOut";

// From this version on an acceptor answers at the level of the first data that it gets.
constexpr u8 kFirstVersionThatFollows = 4;

// Any status but "complete" is one: the library tells of a message that is repeated, late or behind
// a gap in the supplementary bits, and hands its data out all the same.
i32 report_failure(QAP_HDL* session, const char* function, const char* gss_call, GssStatus status,
                   const char* description, QapBytes input) {
  const bool has_expired = status.routine_error() == GSS_S_CONTEXT_EXPIRED;
  return capture_gss_error(session, has_expired ? QAPERR_CONTEXT_EXPIRED : QAPERR_GSSAPI, function,
                           gss_call, status, description,
                           QapArgument::user_data("input data", input));
}

bool passes_unprotected(const QAP_HDL* session) REQUIRES(qap_lock) {
  return !qap.active || session->state == QAP_STATE_NONE;
}

// ---- Output ------------------------------------------------------------------------------------
i32 send_signed(QAP_HDL* session, QapBytes data) REQUIRES(qap_lock) {
  const gss_buffer_desc input = gss_buffer_of(data);
  GssBuffer token;
  const GssStatus status =
      gss().get_mic(session->context.get(), GSS_C_QOP_DEFAULT, &input, token.out());
  if (!status.complete()) {
    return report_failure(session, kFrameOut, "gss_get_mic", status,
                          "Integrity protection of data failed", data);
  }
  return MakeFrame(session, bytes_of(token.get()), data, FR_DATA_MIC, 0, nullptr,
                   &session->frame_buffer);
}

i32 send_encrypted(QAP_HDL* session, QapBytes data) REQUIRES(qap_lock) {
  const gss_buffer_desc input = gss_buffer_of(data);
  GssBuffer token;
  int is_encrypted = 0;
  const GssStatus status =
      gss().wrap(session->context.get(), 1, GSS_C_QOP_DEFAULT, &input, &is_encrypted, token.out());
  if (!status.complete() || is_encrypted == 0) {
    return report_failure(session, kFrameOut, "gss_wrap", status,
                          status.complete() ? "Privacy protection refused? (*conf_state==FALSE)!"
                                            : "Privacy protection of data failed",
                          data);
  }
  return MakeFrame(session, bytes_of(token.get()), {}, FR_DATA_WRAP, 0, nullptr,
                   &session->frame_buffer);
}

i32 send_data(QAP_HDL* session, QapBytes data) REQUIRES(qap_lock) {
  switch (session->qop.use) {
    case QAP_QOP_OPEN:
      return MakeFrame(session, {}, data, FR_DATA_OPEN, 0, nullptr, &session->frame_buffer);
    case QAP_QOP_INTEGRITY:
      return send_signed(session, data);
    case QAP_QOP_PRIVACY:
      return send_encrypted(session, data);
    default:
      return QAPERR_INTERNAL;
  }
}

i32 send_established(QAP_HDL* session, QapBytes data, bool* is_taken) REQUIRES(qap_lock) {
  if (!data.empty()) {
    if (session->role == QAP_INITIATE && session->last_received_qop == QAP_QOP_NONE &&
        session->peer_version >= kFirstVersionThatFollows) {
      session->qop.min = session->qop.use;
    }
    if (const i32 code = consider_refresh(session)) return code;
    if (session->state != QAP_STATE_ESTABLISHED) {
      const i32 code = begin_handshake(session);
      if (code != QAP_OK || session->frame_buffer.used != 0) return code;
    }
    if (const i32 code = send_data(session, data)) return code;
    session->partner_spoke_last = false;
  }
  *is_taken = true;
  return QAP_OK;
}

// Leaves the next frame, if there is one, in the session's frame buffer.
i32 QapPFrameOut(QAP_HDL* session, QapBytes data, bool* is_taken) REQUIRES(qap_lock) {
  QAP_TRACE(3, "  ->> %s(): state=%s, role=%s, p_in->len=%d\n", __func__,
            state_name(session->state), role_name(session->role), static_cast<u32>(data.size()));
  switch (session->state) {
    case QAP_STATE_ESTABLISHED:
      return send_established(session, data, is_taken);
    case QAP_STATE_INITIATING:
    case QAP_STATE_ACCEPTING:
    case QAP_STATE_INI_REFR:
    case QAP_STATE_ACC_REFR:
      return QAP_OK;  // the partner is to answer first
    case QAP_STATE_DEAD:
    case QAP_STATE_ERROR:
      return QAPERR_DEAD;
    default:
      return begin_handshake(session);
  }
}

i32 process_output(QAP_HDL* session, QapBytes data, bool* is_taken, QapBytes* output)
    REQUIRES(qap_lock) {
  if (passes_unprotected(session)) {
    *is_taken = true;
    *output = data;
    return QAP_OK;
  }
  if (session->transport != QAP_TRANSPORT_CALLER) return QAPERR_WRONG_TRANSPORT;
  session->frame_buffer.used = 0;
  const i32 code = QapPFrameOut(session, data, is_taken);
  if (code == QAP_OK && session->frame_buffer.used != 0) *output = bytes_of(session->frame_buffer);
  return code;
}

// ---- Input -------------------------------------------------------------------------------------
i32 check_signature(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock) {
  const gss_buffer_desc data = gss_buffer_of(frame.data);
  const gss_buffer_desc token = gss_buffer_of(frame.token);
  u32 qop = 0;
  const GssStatus status = gss().verify_mic(session->context.get(), &data, &token, &qop);
  if (status.complete()) return QAP_OK;
  return report_failure(session, kFrameIn, "gss_verify_mic", status,
                        "Integrity check on data failed", frame.whole);
}

i32 decrypt(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock) {
  const gss_buffer_desc token = gss_buffer_of(frame.token);
  int was_encrypted = 0;
  u32 qop = 0;
  const GssStatus status =
      gss().unwrap(session->context.get(), &token, session->unwrapped.out(), &was_encrypted, &qop);
  const char* const fault = !status.complete() ? "Recovery of privacy protected data failed"
                            : session->unwrapped.get().length > token.length
                                ? "unexpected data growth when unwrapping"
                            : was_encrypted == 0 ? "Privacy violation?? (*conf_state==FALSE)!"
                                                 : nullptr;
  if (fault == nullptr) return QAP_OK;
  session->unwrapped.reset();
  return report_failure(session, kFrameIn, "gss_unwrap", status, fault, frame.whole);
}

// The first data tells an acceptor at which level its partner wants to talk.
void follow_first_data(QAP_HDL* session, i32 level) {
  QapQopLimits& qop = session->qop;
  qop.min = std::max(qop.min, level);
  if (qop.use == level || level < qop.min) return;
  qop.use = level;
  qop.max = std::max(qop.max, level);
  QAP_TRACE(2, "  %s(): adjusting QOP to %u (%s)\n", kFrameIn, level, qop_name(level));
}

i32 take_data(QAP_HDL* session, const QapParsedFrame& frame, QapBytes* data) REQUIRES(qap_lock) {
  const i32 level = QAP_QOP_OPEN + static_cast<i32>(frame.type - FR_DATA_OPEN);
  session->unwrapped.reset();
  const i32 code = level == QAP_QOP_PRIVACY     ? decrypt(session, frame)
                   : level == QAP_QOP_INTEGRITY ? check_signature(session, frame)
                                                : QAP_OK;
  if (code != QAP_OK) return code;
  *data = level == QAP_QOP_PRIVACY ? bytes_of(session->unwrapped.get()) : frame.data;
  if (session->role == QAP_ACCEPT && session->last_received_qop == QAP_QOP_NONE) {
    follow_first_data(session, level);
  }
  session->last_received_qop = level;
  session->partner_spoke_last = true;
  return level < session->qop.min ? QAPERR_INSECURE : QAP_OK;
}

// Takes the first frame off the input. An answer is left in the session's frame buffer.
i32 QapPFrameIn(QAP_HDL* session, QapBytes* input, QapBytes* data) REQUIRES(qap_lock) {
  QAP_TRACE(3, "  ->> %s(): state=%s, role=%s, p_in->used=%d\n", __func__,
            state_name(session->state), role_name(session->role), static_cast<u32>(input->size()));
  if (session->state == QAP_STATE_DEAD) return QAPERR_DEAD;
  QapParsedFrame frame;
  if (const i32 code = UnFrame(session, *input, &frame)) {
    QAP_TRACE_ERROR("%s(): QAPFRAME header invalid, damaged or missing\n", __func__);
    return code;
  }
  *input = input->subspan(frame.whole.size());
  session->peer_version = frame.version;
  session->peer_adapter_id = frame.adapter_id;
  if (session->state == QAP_STATE_ESTABLISHED && frame.type >= FR_DATA_OPEN &&
      frame.type <= FR_DATA_WRAP) {
    return take_data(session, frame, data);
  }
  if (frame.type == FR_SHUTDOWN_MSG) *data = frame.data;
  return take_control_frame(session, frame);
}

void join(QAP_HDL* session, QapBytes data) {
  QapBuf& joined = session->joined;
  std::copy_n(data.data(), data.size(), joined.bytes.get() + joined.used);
  joined.used += static_cast<u32>(data.size());
}

// A gateway may hand several frames over at once. Their data is joined; of their answers only one
// can go back, which is the first.
i32 take_further_frames(QAP_HDL* session, QapBytes input, QapBytes* data) REQUIRES(qap_lock) {
  session->joined.used = 0;
  // No frame has more data than bytes.
  i32 code = QapPBufReserve(&session->joined, data->size() + input.size(), false);
  if (code != QAP_OK) return code;
  join(session, *data);
  QapBuf answer;
  while (code == QAP_OK && !input.empty()) {
    if (answer.used == 0 && session->frame_buffer.used != 0) {
      std::swap(answer, session->frame_buffer);
    }
    QapBytes more;
    code = QapPFrameIn(session, &input, &more);
    join(session, more);
  }
  if (answer.used != 0) {
    if (session->frame_buffer.used != 0) {
      QAP_TRACE_ERROR("%s(): Ooops! I've messed up my buffer\n", "QapProcessInput");
    }
    session->frame_buffer = std::move(answer);
  }
  *data = bytes_of(session->joined);
  return code;
}

i32 process_input(QAP_HDL* session, QapBytes input, QapBytes* data, QapBytes* answer)
    REQUIRES(qap_lock) {
  if (passes_unprotected(session)) {
    *data = input;
    return QAP_OK;
  }
  if (input.empty()) return QAP_OK;
  session->frame_buffer.used = 0;
  i32 code = QapPFrameIn(session, &input, data);
  if (code == QAP_OK && !input.empty()) code = take_further_frames(session, input, data);
  if (session->frame_buffer.used != 0) *answer = bytes_of(session->frame_buffer);
  return code;
}

// ---- The calls ---------------------------------------------------------------------------------
bool is_input(const void* bytes, i32 length) {
  return length == 0 || (length > 0 && bytes != nullptr);
}

QapBytes input_of(const void* bytes, i32 length) {
  if (!is_input(bytes, length)) return {};
  return {static_cast<const u8*>(bytes), static_cast<u32>(length)};
}

void hand_out(QapBytes bytes, const u8** pointer, u32* length) {
  *pointer = bytes.data();
  *length = static_cast<u32>(bytes.size());
}

void dump_user_data(const char* title, QapBytes data) {
  if (trace::is_on(3)) QapPHexDump(title, data.data(), data.size(), 0);
}

}  // namespace

i32 QapProcessOutput(QAP_HDL* session, const void* ibuf, i32 ilen, u8* idone, const u8** obuf,
                     u32* oused) {
  const QapBytes data = input_of(ibuf, ilen);
  QAP_TRACE(2, "->> %s(qap_hdl=%p, ibuf=%p, ilen=%u,\n          &idone=%p, &obuf=%p, &oused=%p)\n",
            __func__, session, ibuf, ilen, idone, obuf, oused);
  dump_user_data("ibuf", data);
  const QapCall call(__func__, session, QapCall::kSession, QapCall::kInitialised);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (idone == nullptr || obuf == nullptr || oused == nullptr || !is_input(ibuf, ilen)) {
    return call.finish(QAPERR_FUNC_ARGS);
  }

  bool is_taken = false;
  QapBytes output;
  const i32 code = process_output(session, data, &is_taken, &output);
  *idone = is_taken;
  hand_out(output, obuf, oused);
  if (code != QAP_OK || !trace::is_on(2)) return call.finish(code);

  char values[80];
  std::snprintf(values, sizeof values, "(%s) in=%d of %d, out=%u",
                is_taken ? qop_name(session->qop.use) : "no data", is_taken ? ilen : 0, ilen,
                *oused);
  call.finish(code, {QapArgument::text("return values", values)});
  dump_frames("obuf", output);
  return code;
}

i32 QapProcessInput(QAP_HDL* session, const void* ibuf, i32 ilen, const u8** obuf, u32* olen,
                    const u8** backbuf, u32* backlen) {
  const QapBytes input = input_of(ibuf, ilen);
  QAP_TRACE(2,
            "->> %s(qap_hdl=%p, ibuf=%p, ilen=%u, &obuf=%p,\n"
            "          &olen=%p, &backbuf=%p, &backlen=%p)\n",
            __func__, session, ibuf, ilen, obuf, olen, backbuf, backlen);
  dump_frames("ibuf", input);
  const QapCall call(__func__, session, QapCall::kSession, QapCall::kInitialised);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (session->transport != QAP_TRANSPORT_CALLER) return call.finish(QAPERR_WRONG_TRANSPORT);
  if (obuf == nullptr || olen == nullptr || backbuf == nullptr || backlen == nullptr ||
      !is_input(ibuf, ilen)) {
    return call.finish(QAPERR_FUNC_ARGS);
  }

  QapBytes data;
  QapBytes answer;
  const i32 code = process_input(session, input, &data, &answer);
  hand_out(data, obuf, olen);
  hand_out(answer, backbuf, backlen);
  if (code != QAP_OK || !trace::is_on(2)) return call.finish(code);

  char values[80];
  std::snprintf(values, sizeof values, "(%s) in=%d, back=%u, out=%u",
                data.empty() ? "no data" : qop_name(session->last_received_qop), ilen, *backlen,
                *olen);
  call.finish(code, {QapArgument::text("return values", values)});
  dump_frames("backbuf", answer);
  dump_user_data("outbuf", data);
  return code;
}
