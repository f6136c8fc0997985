#include "security/session_export.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>

#include "platform/lasting.h"
#include "platform/randomness.h"
#include "security/call_frame.h"
#include "security/frames.h"
#include "security/sessions.h"

namespace {

constexpr char kTraceModule[] = "qapxxall";
constexpr char kExport[] = "QapExportContext";
constexpr char kImport[] = "QapImportContext";

// ---- The bytes: this image, the context as the GSS-API library exports it, and the two keys ----
struct NameImage {
  u32 key_length;
  u32 type;
  char text[kQapNameSize];
};

// Numbers and texts alone: no address comes from outside.
struct Image {
  u32 size;
  u32 context_length;
  u32 magic;
  u32 state;
  u64 ticket;  // of what is parked in the process, or 0
  u32 role;
  u32 auth_type;
  u32 adapter_id;
  u32 peer_adapter_id;
  QapQopLimits qop;
  QapQopLimits peer_qop;
  i32 context_qop;
  i32 last_received_qop;
  u32 frames_received;
  u32 frames_sent;
  i32 refresh_watermark;
  u32 frame_flags;
  u8 adapter_flag;
  u8 peer_version;
  u8 privacy_available;
  u8 integrity_available;
  u8 context_may_move;
  u8 init_requested;
  u8 partner_spoke_last;
  u8 unused;
  NameImage own_name;
  NameImage peer_name;
  char peer_adapter_text[kQapAdapterTextSize];

  u64 total() const {
    return u64{size} + context_length + own_name.key_length + peer_name.key_length;
  }
};
static_assert(std::has_unique_object_representations_v<Image>, "no padding may carry old memory");

// Calls copy(in the image, in the session) with each field that the two share.
template <class I, class S, class Copy>
void pair_fields(I& image, S& session, Copy copy) {
  copy(image.state, session.state);
  copy(image.role, session.role);
  copy(image.auth_type, session.auth_type);
  copy(image.adapter_id, session.adapter_id);
  copy(image.peer_adapter_id, session.peer_adapter_id);
  copy(image.qop, session.qop);
  copy(image.peer_qop, session.peer_qop);
  copy(image.context_qop, session.context_qop);
  copy(image.last_received_qop, session.last_received_qop);
  copy(image.frames_received, session.frames_received);
  copy(image.frames_sent, session.frames_sent);
  copy(image.refresh_watermark, session.refresh_watermark);
  copy(image.frame_flags, session.frame_flags);
  copy(image.adapter_flag, session.adapter_flag);
  copy(image.peer_version, session.peer_version);
  copy(image.privacy_available, session.privacy_available);
  copy(image.integrity_available, session.integrity_available);
  copy(image.context_may_move, session.context_may_move);
  copy(image.init_requested, session.init_requested);
  copy(image.partner_spoke_last, session.partner_spoke_last);
  copy(image.peer_adapter_text, session.peer_adapter_text);
  copy(image.own_name.key_length, session.own_name.key_length);
  copy(image.own_name.type, session.own_name.type);
  copy(image.own_name.text, session.own_name.text);
  copy(image.peer_name.key_length, session.peer_name.key_length);
  copy(image.peer_name.type, session.peer_name.type);
  copy(image.peer_name.text, session.peer_name.text);
}

template <class To, class From>
void assign(To& to, const From& from) {
  to = static_cast<To>(from);
}
template <std::size_t N>
void assign(char (&to)[N], const char (&from)[N]) {
  std::string_view(from, strnlen(from, N - 1)).copy(to, N);  // onto zeros
}

bool makes_sense(const Image& image) REQUIRES(qap_lock) {
  const auto fits = [](const NameImage& name) {
    return name.key_length < kQapAclKeySize && name.type < kQapNameTypes &&
           (name.key_length == 0 || name.key_length >= kQapNamePrefix);
  };
  return image.state <= QAP_STATE_ERROR && image.role <= QAP_ACCEPT &&
         (image.role == QAP_NO_ROLE) == (image.state == QAP_STATE_NONE) &&
         image.adapter_id == qap.adapter->info.id && image.frame_flags <= kQapRefreshFlag &&
         image.refresh_watermark >= -1 && is_level(image.qop.min) && is_level(image.qop.max) &&
         is_level(image.qop.use) && is_level(image.context_qop) && fits(image.own_name) &&
         fits(image.peer_name);
}

struct Sizes {
  explicit Sizes(const Image& image) {
    std::snprintf(text, sizeof text, "%u bytes (qap=%u/me=%u/peer=%u  gssapi=%u)",
                  static_cast<u32>(image.total()), image.size, image.own_name.key_length,
                  image.peer_name.key_length, image.context_length);
  }
  char text[96];
};

// The bytes hold the keys of the session, so a trace gets their head line alone.
void dump_context(QapBytes bytes) {
  if (trace::is_on(4)) QapPHexDump("context", bytes.data(), bytes.size(), 0);
}

// ---- What stays in the process -----------------------------------------------------------------
struct Parked {
  u64 ticket = 0;  // random, so that it is worth nothing elsewhere
  GssContext context;
  GssName name;
  GssCredentials credentials;
  std::unique_ptr<Parked> next;
};

struct Exports {
  QapBuf last;
  std::unique_ptr<Parked> parked;
};

constinit platform::Lasting<Exports> exports;

void swap_objects(Parked* place, QAP_HDL* session) {
  std::swap(place->context, session->context);
  std::swap(place->name, session->gss_name);
  std::swap(place->credentials, session->credentials);
}

i32 park(QAP_HDL* session, u64* ticket) {
  std::unique_ptr<Parked> place(new (std::nothrow) Parked);
  if (place == nullptr) return no_memory(sizeof(Parked));
  while (*ticket == 0) platform::random_bytes({reinterpret_cast<u8*>(ticket), sizeof *ticket});
  place->ticket = *ticket;
  swap_objects(place.get(), session);
  place->next = std::move(exports->parked);
  exports->parked = std::move(place);
  return QAP_OK;
}

bool fetch(u64 ticket, QAP_HDL* session) {
  std::unique_ptr<Parked>* link = &exports->parked;
  while (*link != nullptr && (*link)->ticket != ticket) link = &(*link)->next;
  if (*link == nullptr) return false;
  swap_objects(link->get(), session);
  *link = std::move((*link)->next);
  return true;
}

// ---- Export ------------------------------------------------------------------------------------
bool is_bound(const QAP_HDL& session) {
  return session.context.get() != nullptr || session.credentials.get() != nullptr;
}

i32 take_context_out(QAP_HDL* session, GssBuffer* token) REQUIRES(qap_lock) {
  if (session->context.get() == nullptr || !session->context_may_move) return QAP_OK;
  const GssStatus status = gss().export_sec_context(session->context.in_out(), token->out());
  if (!status.complete()) {
    return capture_gss_error(session, QAPERR_GSSAPI, kExport, "gss_export_sec_context", status,
                             "Export of security context failed");
  }
  if (is_bound(*session)) {
    QAP_TRACE(1, "Huh? %s() fails -- persistent GSS-API object(s): %s %s\n", kExport,
              session->context.get() != nullptr ? "context" : "",
              session->credentials.get() != nullptr ? "creds" : "");
  } else if (token->get().length == 0) {
    QAP_TRACE(1, "%s(): Huh? Exported gssapi sec_context has 0 bytes?\n", kExport);
  }
  return QAP_OK;
}

// After the failure `code`.
i32 put_context_back(QAP_HDL* session, const GssBuffer& token, i32 code) REQUIRES(qap_lock) {
  if (token.get().length == 0) return code;
  const GssStatus status = gss().import_sec_context(&token.get(), session->context.out());
  if (status.complete()) return code;
  QAP_TRACE_ERROR("%s(): Memory shortage, malloc(%u) failed\n\tSecurity context lost!\n", kExport,
                  static_cast<u32>(token.get().length));
  return capture_gss_error(session, QAPERR_GSSAPI, kExport, "gss_import_sec_context", status,
                           "Emergency re-import of security context failed");
}

// Where the caller wants the bytes: in its own buffer, or where they are kept for it.
struct Target {
  const u8** pointer = nullptr;
  u8* buffer = nullptr;
  u32 size = 0;
  u32* length = nullptr;

  bool is_given() const {
    return length != nullptr &&
           (pointer != nullptr || (buffer != nullptr && size >= kQapExportBufferSize));
  }
};

i32 find_room(const Target& target, u64 length, u8** room) REQUIRES(qap_lock) {
  if (target.pointer != nullptr) {
    const i32 code = QapPBufReserve(&exports->last, length, false);
    *room = exports->last.bytes.get();
    return code;
  }
  *room = target.buffer;
  if (length <= target.size) return QAP_OK;
  QAP_TRACE(1, "%s(): Buffer too small: need=%lu, supplied=%lu\n", kExport,
            static_cast<u32>(length), target.size);
  return QAPERR_BUFFER_TOO_SMALL;
}

i32 write_out(QAP_HDL* session, const Target& target, Image* image) REQUIRES(qap_lock) {
  QapPSessionCleanup(session, !is_under_way(session->state), true);
  GssBuffer token;
  if (const i32 code = take_context_out(session, &token)) return code;

  image->size = sizeof(Image);
  image->context_length = static_cast<u32>(token.get().length);
  image->magic = kQapSessionMagic;
  pair_fields(*image, *session, [](auto& to, const auto& from) { assign(to, from); });
  u8* room = nullptr;
  i32 code = find_room(target, image->total(), &room);
  if (code == QAP_OK && is_bound(*session)) code = park(session, &image->ticket);
  if (code != QAP_OK) return put_context_back(session, token, code);

  u8* end = room;
  for (const QapBytes part :
       {QapBytes(reinterpret_cast<const u8*>(image), sizeof(Image)), bytes_of(token.get()),
        session->own_name.key(), session->peer_name.key()}) {
    end = std::ranges::copy(part, end).out;
  }
  *target.length = static_cast<u32>(end - room);
  if (target.pointer != nullptr) {
    *target.pointer = room;
  } else {
    std::fill(end, room + target.size, 0);
  }
  dump_context({room, end});
  return QAP_OK;
}

// Two calls inside one another: the inner one checks the session that the outer one must not see.
i32 QapIExportContext(QAP_HDL** session, const Target& target, u8* fix_proc) UNCHECKED_LOCKING {
  const QapCall outer(kExport, nullptr, QapCall::kNoSession);
  if (outer.refusal() != QAP_OK) return outer.refusal();
  if (session == nullptr || fix_proc == nullptr) return outer.finish(QAPERR_FUNC_ARGS);
  const QapCall call(kExport, *session, QapCall::kSession);
  if (call.refusal() != QAP_OK) return call.refusal();
  *fix_proc = 1;
  if (!target.is_given()) return call.finish(QAPERR_FUNC_ARGS);
  *target.length = 0;
  if (target.pointer != nullptr) *target.pointer = nullptr;
  QAP_TRACE(3, "     qap_hdl=%p\n", *session);
  if ((*session)->transport != QAP_TRANSPORT_CALLER) return call.finish(QAPERR_WRONG_TRANSPORT);

  Image image = {};
  if (const i32 code = write_out(*session, target, &image)) return call.finish(code);
  *fix_proc = image.ticket != 0;
  delete std::exchange(*session, nullptr);
  return outer.finish(QAP_OK, {QapArgument::text("result", Sizes(image).text).out()});
}

// ---- Import ------------------------------------------------------------------------------------
i32 read_image(QapBytes bytes, Image* image) REQUIRES(qap_lock) {
  const u32 length = static_cast<u32>(bytes.size());
  if (length < sizeof(Image)) {
    QAP_TRACE_ERROR("%s(): context_len=%u < sizeof(QAP_HDL)=%u !\n", kImport, length,
                    u32{sizeof(Image)});
    return QAPERR_FUNC_ARGS;
  }
  std::ranges::copy(bytes.first(sizeof(Image)), reinterpret_cast<u8*>(image));
  if (image->magic != kQapSessionMagic) {
    QAP_TRACE_ERROR(
        "%s(): invalid magic number? Is this really an\n    exported context? "
        "(context=%p,len=%u)\n",
        kImport, bytes.data(), length);
  } else if (image->size != sizeof(Image)) {
    QAP_TRACE_ERROR(
        "%s(): Cannot import context --\nsizeof(QAP_HDL_DESC)=%u, but context says %u\n", kImport,
        u32{sizeof(Image)}, image->size);
  } else if (image->total() != length) {
    QAP_TRACE_ERROR(
        "%s(): Bit rot?!  context should be %u bytes\n"
        "\t(qap=%u, gss=%u + me=%u + peer=%u), but it is %u\n",
        kImport, static_cast<u32>(image->total()), image->size, image->context_length,
        image->own_name.key_length, image->peer_name.key_length, length);
  } else if (makes_sense(*image)) {
    return QAP_OK;
  }
  return QAPERR_INTERNAL;
}

i32 read_in(QapBytes bytes, Image* image, QAP_HDL** result) REQUIRES(qap_lock) {
  if (const i32 code = read_image(bytes, image)) return code;
  std::unique_ptr<QAP_HDL> session(new (std::nothrow) QAP_HDL);
  if (session == nullptr) return no_memory(sizeof(QAP_HDL));
  session->transport = QAP_TRANSPORT_CALLER;
  pair_fields(*image, *session, [](const auto& from, auto& to) { assign(to, from); });
  const QapBytes token = bytes.subspan(sizeof(Image), image->context_length);
  const QapBytes keys = bytes.subspan(sizeof(Image) + token.size());
  std::ranges::copy(keys.first(image->own_name.key_length), session->own_name.key_bytes);
  std::ranges::copy(keys.last(image->peer_name.key_length), session->peer_name.key_bytes);

  if (image->ticket != 0 && !fetch(image->ticket, session.get())) return QAPERR_INTERNAL;
  if (!token.empty()) {
    const gss_buffer_desc input = gss_buffer_of(token);
    const GssStatus status = gss().import_sec_context(&input, session->context.out());
    if (!status.complete()) {
      return capture_gss_error(nullptr, QAPERR_GSSAPI, kImport, "gss_import_sec_context", status,
                               "Import of security context failed",
                               QapArgument::user_data("context", token));
    }
  }
  *result = session.release();
  return QAP_OK;
}

}  // namespace

i32 QapExportContext(QAP_HDL** session, const u8** context, u32* length, u8* fix_proc) {
  QAP_TRACE(3, "->> %s(&qap_hdl=%p, &&ctx=%p, &ctx_len=%p, &fix_proc=%p)\n", kExport, session,
            context, length, fix_proc);
  return QapIExportContext(session, {.pointer = context, .length = length}, fix_proc);
}

i32 QapExportContext_r(QAP_HDL** session, u8* buffer, u32 size, u32* length, u8* fix_proc) {
  QAP_TRACE(3, "->> %s(&qap_hdl=%p, &buf=%p, buf_max=%lu &buf_len=%p, &fix_proc=%p)\n", kExport,
            session, buffer, size, length, fix_proc);
  return QapIExportContext(session, {.buffer = buffer, .size = size, .length = length}, fix_proc);
}

i32 QapImportContext(const u8* context, u32 length, QAP_HDL** session) {
  QAP_TRACE(3, "->> %s(&ctx=%p, ctx_len=%u, &qap_hdl=%p)\n", kImport, context, length, session);
  const QapBytes bytes(context, context != nullptr ? length : 0);
  dump_context(bytes);
  const QapCall call(kImport, nullptr, QapCall::kNoSession);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (session != nullptr) *session = nullptr;
  if (session == nullptr || bytes.empty()) return call.finish(QAPERR_FUNC_ARGS);
  Image image = {};
  if (const i32 code = read_in(bytes, &image, session)) return call.finish(code);
  return call.finish(QAP_OK, {QapArgument::text("input context", Sizes(image).text).in(),
                              QapArgument::pointer("qap_hdl", *session).out()});
}

i32 QapQueryFixProcess(QAP_HDL* session, u8* fix_process) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &fix_process=%p)\n", __func__, session, fix_process);
  if (fix_process != nullptr) *fix_process = 0;
  const QapCall call(__func__, session, QapCall::kSession);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (fix_process == nullptr) return call.finish(QAPERR_FUNC_ARGS);
  const bool is_alive = session->state != QAP_STATE_NONE && session->state < QAP_STATE_DEAD;
  *fix_process = is_alive && session->context.get() != nullptr && !session->context_may_move;
  return call.finish(QAP_OK,
                     {QapArgument::text("fix", *fix_process != 0 ? "TRUE" : "FALSE").out()});
}

void release_exported_contexts() {
  exports->last = {};
  while (exports->parked != nullptr) exports->parked = std::move(exports->parked->next);
}
