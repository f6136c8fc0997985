#include "security/text16_calls.h"

#include <cstddef>

#include "security/names_and_keys.h"
#include "security/secure_layer_start.h"
#include "security/sessions.h"
#include "text/ascii_and_ebcdic.h"
#include "text/record_texts.h"

namespace {

constexpr std::size_t kLibraryNameSize = 1024;
constexpr std::size_t kErrorTextSize = 128;

// A path as 8-bit text, cut to fit; null stays null.
template <std::size_t size = kQapNameSize>
class Narrowed {
 public:
  explicit Narrowed(const VEM_UC* text) : given_(text != nullptr) {
    const auto units = std::u16string_view(given_ ? text : u"").substr(0, size - 1);
    rscpa7_u16_to_bytes(text_, units.data(), static_cast<i32>(units.size()));
  }
  operator const char*() const { return given_ ? text_ : nullptr; }

 private:
  bool given_;
  char text_[size] = {};
};

// For a call that takes somebody's name. Cut, or with a '#' for a character, it would be another's.
template <class Call>
i32 with_name(const VEM_UC* name, Call call) {
  if (name == nullptr) return call(nullptr);
  char text[kQapNameSize] = {};
  const std::u16string_view units = name;
  if (units.size() >= kQapNameSize) return QAPERR_NAME_TOO_LONG;
  if (rscpa7_u16_to_bytes_chk(text, name, static_cast<i32>(units.size())) != 0) {
    return QAPERR_INVALID_NAME;
  }
  return call(text);
}

// For a call that hands out the text of a name record: the copy lies in the same record.
template <class Call>
i32 hand_out_name(const VEM_UC** name, Call call) {
  const platform::LockGuard guard(qap_lock);
  if (name == nullptr) return call(nullptr);
  *name = nullptr;
  const char* text = nullptr;
  const i32 code = call(&text);
  if (code != QAP_OK) return code;
  auto* const record =
      reinterpret_cast<QapNameRec*>(const_cast<char*>(text) - offsetof(QapNameRec, text));
  *name = widen_cut(record->text16, text);
  return code;
}

// For a call that fills a buffer. A text that does not fit gives that code, or without one is cut.
template <std::size_t most, class Call>
i32 copy_text(VEM_UC* buffer, u32 size, i32 when_too_long, Call call) {
  if (buffer == nullptr || size == 0) return call(nullptr, 0);
  *buffer = 0;
  char text[most] = {};
  const i32 code = call(text, u32{most});
  if (when_too_long != QAP_OK && std::strlen(text) >= size) return when_too_long;
  widen_cut({buffer, size}, text);
  return code;
}

const VEM_UC* widened_or_null(const char* text, VEM_UC* buffer, u32 size) {
  if (buffer == nullptr || size == 0) return nullptr;
  widen_cut({buffer, size}, or_empty(text));
  return text != nullptr ? buffer : nullptr;
}

// Copies the text to the front of the room, which shrinks by it.
const VEM_UC* QapI_add_unicode_info(std::span<VEM_UC>* room, std::string_view text) {
  const VEM_UC* const copy = widen_cut(*room, text);
  *room = room->subspan(std::min(text.size() + 1, room->size() - 1));
  return copy;
}

}  // namespace

i32 QapInitU(i32 prg, const VEM_UC* ini_fname, u8* sec_avail, const void* unused) {
  return QapInit(prg, Narrowed(ini_fname), sec_avail, unused);
}

i32 QapSetParamU(i32 type, const void* value, u32 length) {
  if (type != QAP_PARAM_LIBRARY) return QapSetParam(type, value, length);
  const Narrowed<kLibraryNameSize> name(static_cast<const VEM_UC*>(value));
  return QapSetParam(type, static_cast<const char*>(name), length);
}

i32 QapGetParamU(i32 type, const void** value, u32* length) {
  thread_local VEM_UC name[kLibraryNameSize];
  const platform::LockGuard guard(qap_lock);
  const i32 code = QapGetParam(type, value, length);
  if (code != QAP_OK) return code;
  *value = type == QAP_PARAM_LIBRARY ? widen_cut(name, static_cast<const char*>(*value)) : nullptr;
  return code;
}

i32 QapSessionInitiatorU(QAP_HDL* session, u32 auth_type, u32 size_hint, const VEM_UC* target) {
  return with_name(target, [&](const char* name) {
    return QapSessionInitiator(session, auth_type, size_hint, name);
  });
}

i32 QapSessionAcceptFromU(QAP_HDL* session, u32 size_hint, const VEM_UC* partner) {
  return with_name(
      partner, [&](const char* name) { return QapSessionAcceptFrom(session, size_hint, name); });
}

i32 QapGetIdentityU(QAP_HDL* session, VEM_UC* buffer, u32 size, u32 role, u8 check, u32* lifetime) {
  return copy_text<kQapNameSize>(buffer, size, QAPERR_NAME_TOO_LONG, [&](char* text, u32 room) {
    return QapGetIdentity(session, text, room, role, check, lifetime);
  });
}

i32 QapGetAdapterNameU(QAP_HDL* session, u32 slot, VEM_UC* buffer, u32 size) {
  return copy_text<kQapAdapterTextSize>(buffer, size, QAP_OK, [&](char* text, u32 room) {
    return QapGetAdapterName(session, slot, text, room);
  });
}

i32 QapGetPeerAdapterNameU(QAP_HDL* session, VEM_UC* buffer, u32 size) {
  return copy_text<kQapAdapterTextSize>(buffer, size, QAP_OK, [&](char* text, u32 room) {
    return QapGetPeerAdapterName(session, text, room);
  });
}

i32 QapSetMyNameU(QAP_HDL* session, const VEM_UC* name) {
  return with_name(name, [&](const char* text) { return QapSetMyName(session, text); });
}

i32 QapGetMyNameU(QAP_HDL* session, const VEM_UC** name) {
  return hand_out_name(name, [&](const char** text) { return QapGetMyName(session, text); });
}

i32 QapGetMyNameU_r(QAP_HDL* session, VEM_UC* buffer, u32 size) {
  return copy_text<kQapNameSize>(buffer, size, QAPERR_BUFFER_TOO_SMALL, [&](char* text, u32 room) {
    return QapGetMyName_r(session, text, room);
  });
}

i32 QapGetPeerNameU(QAP_HDL* session, const VEM_UC** name) {
  return hand_out_name(name, [&](const char** text) { return QapGetPeerName(session, text); });
}

i32 QapAclKeyToNameU(const u8* key, u32 length, const VEM_UC** name) {
  return hand_out_name(name, [&](const char** text) { return QapAclKeyToName(key, length, text); });
}

i32 QapAclKeyToNameU_r(const u8* key, u32 length, VEM_UC* buffer, u32 size) {
  return copy_text<kQapNameSize>(buffer, size, QAPERR_BUFFER_TOO_SMALL, [&](char* text, u32 room) {
    return QapAclKeyToName_r(key, length, text, room);
  });
}

i32 QapNameToAclKeyU(const VEM_UC* name, const u8** key, u32* length) {
  return with_name(name, [&](const char* text) { return QapNameToAclKey(text, key, length); });
}

i32 QapNameToAclKeyU_r(const VEM_UC* name, u8* buffer, u32 size, u32* length) {
  return with_name(name,
                   [&](const char* text) { return QapNameToAclKey_r(text, buffer, size, length); });
}

const VEM_UC* QapErrNameU(i32 code) {
  thread_local VEM_UC name[kErrorTextSize];
  return QapErrNameU_r(code, name, kErrorTextSize);
}

const VEM_UC* QapErrTextU(i32 code) {
  thread_local VEM_UC text[kErrorTextSize];
  return QapErrTextU_r(code, text, kErrorTextSize);
}

const VEM_UC* QapErrNameU_r(i32 code, VEM_UC* buffer, u32 size) {
  return widened_or_null(QapErrName(code), buffer, size);
}

const VEM_UC* QapErrTextU_r(i32 code, VEM_UC* buffer, u32 size) {
  return widened_or_null(QapErrText(code), buffer, size);
}

bool QapGetErrorTextU(QAP_HDL* session, i32 number, VEM_UC* buffer, u32 size) {
  char text[255];
  return QapGetErrorText(session, number, text, sizeof text) &&
         widened_or_null(text, buffer, size) != nullptr;
}

i32 QapErrorInformationU(QAP_HDL* session, i32 code, QAP_ERROR_INFO_U* info) {
  if (info == nullptr) return QAPERR_FUNC_ARGS;
  *info = {};
  const platform::LockGuard guard(qap_lock);
  QAP_ERROR_INFO narrow;
  if (const i32 result = QapErrorInformation(session, code, &narrow)) return result;

  // Room for the texts of an error record, and for the constants beside them.
  thread_local VEM_UC texts[sizeof(QapErrRec) + 256];
  std::span<VEM_UC> room = texts;
  const auto add = [&](const char* text) { return QapI_add_unicode_info(&room, text); };
  *info = {add(narrow.name),
           add(narrow.function),
           add(narrow.module),
           add(narrow.text),
           add(narrow.description),
           add(narrow.gss_call),
           add(narrow.major_text),
           add(narrow.minor_text),
           add(narrow.argument),
           narrow.line,
           narrow.code};
  return QAP_OK;
}
