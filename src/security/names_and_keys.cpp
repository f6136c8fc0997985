#include "security/names_and_keys.h"

#include <algorithm>

#include "security/call_frame.h"
#include "security/credentials.h"
#include "security/name_records.h"
#include "text/record_texts.h"

namespace {

constexpr char kTraceModule[] = "qapxx";

constinit thread_local QapNameRec converted_from_key;
constinit thread_local QapNameRec converted_from_name;

// ---- The four ways in which a caller asks for a name -------------------------------------------
// Each empties what it is given, says whether that is all there, and takes its form of a record.
struct TextByPointer {
  const char** name;

  bool prepare() const {
    if (name != nullptr) *name = nullptr;
    return name != nullptr;
  }
  i32 take(const QapNameRec& record) const {
    *name = record.text;
    return QAP_OK;
  }
};

struct TextByCopy {
  char* buffer;
  u32 size;

  bool prepare() const {
    if (buffer == nullptr || size == 0) return false;
    *buffer = 0;
    return true;
  }
  i32 take(const QapNameRec& record) const {
    if (std::strlen(record.text) >= size) return QAPERR_BUFFER_TOO_SMALL;
    copy_cut({buffer, size}, record.text);
    return QAP_OK;
  }
};

struct KeyByPointer {
  const u8** key;
  u32* length;

  bool prepare() const {
    if (key != nullptr) *key = nullptr;
    if (length != nullptr) *length = 0;
    return key != nullptr && length != nullptr;
  }
  i32 take(const QapNameRec& record) const {
    *key = record.key_bytes;
    *length = record.key_length;
    return QAP_OK;
  }
};

struct KeyByCopy {
  u8* buffer;
  u32 size;
  u32* length;

  bool prepare() const {
    if (length != nullptr) *length = 0;
    return buffer != nullptr && size != 0 && length != nullptr;
  }
  i32 take(const QapNameRec& record) const {
    if (record.key_length > size) return QAPERR_BUFFER_TOO_SMALL;
    std::fill(std::ranges::copy(record.key(), buffer).out, buffer + size, 0);
    *length = record.key_length;
    return QAP_OK;
  }
};

// For the return line of a call that copies.
QapArgument size_of(const auto& wanted, const char* name) {
  if constexpr (requires { wanted.size; }) return QapArgument::number(name, wanted.size).in();
  return {};
}

// ---- The calls, each for a pointer and for a copy ----------------------------------------------
i32 set_own_name(const char* function, QAP_HDL* session, const QapArgument& name) {
  const QapCall call(function, session, QapCall::kSessionOrDefault);
  if (call.refusal() != QAP_OK) return call.refusal();
  session = call.session();
  const i32 code =
      session->state != QAP_STATE_NONE
          ? QAPERR_NOT_AVAIL
          : QapPSetNewName(session, &session->own_name, name.value, static_cast<u32>(name.length),
                           name.kind == QapArgument::kBytes);
  return call.finish(code, {name.in()});
}

i32 deliver_own_name(QAP_HDL* session, const auto& wanted) REQUIRES(qap_lock) {
  if (!wanted.prepare()) return QAPERR_FUNC_ARGS;
  QapNameRec& own = session->own_name;
  if (!own.has_text() || !own.has_key()) {
    if (const i32 code = QapPNameFromCred(session, &own, GSS_C_INITIATE, nullptr)) return code;
  }
  return wanted.take(own);
}

i32 get_own_text(const char* function, QAP_HDL* session, const auto& wanted) {
  const QapCall call(function, session, QapCall::kSessionOrDefault);
  if (call.refusal() != QAP_OK) return call.refusal();
  const i32 code = deliver_own_name(call.session(), wanted);
  return call.finish(code, {size_of(wanted, "buf_max"),
                            QapArgument::text("myname ", call.session()->own_name.text).out()});
}

i32 get_own_key(const char* function, QAP_HDL* session, const auto& wanted) {
  const QapCall call(function, session, QapCall::kSessionOrDefault);
  if (call.refusal() != QAP_OK) return call.refusal();
  const i32 code = deliver_own_name(call.session(), wanted);
  const QapNameRec& own = call.session()->own_name;
  return call.finish(code,
                     {size_of(wanted, "buf_max "), QapArgument::bytes("myaclkey", own.key()).out(),
                      QapArgument::text("created from", own.text).out()});
}

i32 deliver_peer_name(const char* function, const QAP_HDL& session, bool is_known, const char* form,
                      const auto& wanted) {
  if (!wanted.prepare()) return QAPERR_FUNC_ARGS;
  if (session.state == QAP_STATE_NONE) return QAPERR_TRY_LATER;
  if (is_known) return wanted.take(session.peer_name);
  if (session.state == QAP_STATE_ESTABLISHED) {
    QAP_TRACE_ERROR("%s(): Huh? state=ESTABLISHED, but no %s?\n", function, form);
    return QAPERR_INTERNAL;
  }
  if (session.role == QAP_INITIATE) {
    QAP_TRACE_ERROR("%s(): %s not set?!?\n", function, form);
    return QAPERR_NOT_AVAIL;
  }
  if (session.role != QAP_ACCEPT) return QAPERR_INTERNAL;
  return session.state < QAP_STATE_ESTABLISHED ? QAPERR_TRY_LATER : QAPERR_NOT_AVAIL;
}

i32 convert(const void* input, u32 length, bool is_key, QapNameRec* record, const auto& wanted)
    REQUIRES(qap_lock) {
  if (!wanted.prepare() || input == nullptr || length == 0) return QAPERR_FUNC_ARGS;
  const i32 code = QapPSetNewName(default_session(), record, input, length, is_key);
  if (code == QAP_OK) return wanted.take(*record);
  *record = {};
  return code;
}

i32 key_to_name(const u8* key, u32 length, const auto& wanted) {
  const QapCall call("QapAclKeyToName", nullptr, QapCall::kSessionOrDefault);
  if (call.refusal() != QAP_OK) return call.refusal();
  const i32 code = convert(key, length, true, &converted_from_key, wanted);
  return call.finish(code,
                     {size_of(wanted, "buf_max"), QapArgument::bytes("aclkey ", {key, length}).in(),
                      QapArgument::text("name   ", converted_from_key.text).out()});
}

i32 name_to_key(const char* function, const char* name, const auto& wanted) {
  const QapCall call(function, nullptr, QapCall::kSessionOrDefault);
  if (call.refusal() != QAP_OK) return call.refusal();
  const auto length = static_cast<u32>(std::strlen(or_empty(name)));
  const i32 code = convert(name, length, false, &converted_from_name, wanted);
  return call.finish(code, {size_of(wanted, "buf_max"), QapArgument::text("name   ", name).in(),
                            QapArgument::bytes("aclkey ", converted_from_name.key()).out()});
}

}  // namespace

i32 QapSetMyName(QAP_HDL* session, const char* name) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, myname=\"%.260s\")\n", __func__, session, or_null(name));
  return set_own_name(__func__, session, QapArgument::text("myname", name));
}

i32 QapSetMyAclKey(QAP_HDL* session, const u8* key, u32 length) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, aclkey=%p, aclkey_len=%u)\n", __func__, session, key, length);
  dump_from_level(3, "aclkey", key, length);
  return set_own_name(__func__, session, QapArgument::bytes("aclkey", {key, length}));
}

i32 QapGetMyName(QAP_HDL* session, const char** name) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &myname=%p)\n", __func__, session, name);
  return get_own_text(__func__, session, TextByPointer{name});
}

i32 QapGetMyName_r(QAP_HDL* session, char* buffer, u32 size) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &myname=%p, myname_max=%lu)\n", __func__, session, buffer, size);
  return get_own_text(__func__, session, TextByCopy{buffer, size});
}

i32 QapGetMyAclKey(QAP_HDL* session, const u8** key, u32* length) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &aclkey=%p, &aclkey_len=%p)\n", __func__, session, key, length);
  return get_own_key(__func__, session, KeyByPointer{key, length});
}

i32 QapGetMyAclKey_r(QAP_HDL* session, u8* buffer, u32 size, u32* length) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &buf=%p, buf_max=%lu, &buf_len=%p)\n", __func__, session, buffer,
            size, length);
  return get_own_key(__func__, session, KeyByCopy{buffer, size, length});
}

i32 QapGetPeerName(QAP_HDL* session, const char** name) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &peer_name=%p)\n", __func__, session, name);
  const QapCall call(__func__, session, QapCall::kSession);
  if (call.refusal() != QAP_OK) return call.refusal();
  const QapNameRec& peer = session->peer_name;
  const i32 code =
      deliver_peer_name(__func__, *session, peer.has_text(), "peer_name", TextByPointer{name});
  return call.finish(code, {QapArgument::text("peer_name", peer.text).out()});
}

i32 QapGetPeerAclKey(QAP_HDL* session, const u8** key, u32* length) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, &peer_aclkey=%p, &peer_aclkey_len=%p)\n", __func__, session, key,
            length);
  const QapCall call(__func__, session, QapCall::kSession);
  if (call.refusal() != QAP_OK) return call.refusal();
  const QapNameRec& peer = session->peer_name;
  const i32 code = deliver_peer_name(__func__, *session, peer.has_key(), "peer_aclkey",
                                     KeyByPointer{key, length});
  return call.finish(code, {QapArgument::bytes("peer_aclkey", peer.key()).out()});
}

i32 QapAclKeyToName(const u8* key, u32 length, const char** name) {
  QAP_TRACE(3, "->> %s(&aclkey=%p, aclkey_len=%u, &pp_name=%p)\n", __func__, key, length, name);
  return key_to_name(key, length, TextByPointer{name});
}

i32 QapAclKeyToName_r(const u8* key, u32 length, char* buffer, u32 size) {
  QAP_TRACE(3, "->> %s(&aclkey=%p, aclkey_len=%u, &buf=%p, buf_max=%lu)\n", "QapAclKeyToName", key,
            length, buffer, size);
  return key_to_name(key, length, TextByCopy{buffer, size});
}

i32 QapNameToAclKey(const char* name, const u8** key, u32* length) {
  QAP_TRACE(3, "->> %s(name=\"%.260s\", &aclkey=%p, &aclkey_len=%p)\n", __func__, or_null(name),
            key, length);
  return name_to_key(__func__, name, KeyByPointer{key, length});
}

i32 QapNameToAclKey_r(const char* name, u8* buffer, u32 size, u32* length) {
  QAP_TRACE(3, "->> %s(name=\"%.260s\", &buf=%p, buf_max=%lu, &buf_len=%p)\n", __func__,
            or_null(name), buffer, size, length);
  return name_to_key(__func__, name, KeyByCopy{buffer, size, length});
}
