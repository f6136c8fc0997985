#include "stand_in/test_mechanism.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>

#include "security/security_records.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))
#ifdef AS_ADAPTER
#define GSS(name) EXPORTED OM_uint32 vemgss_##name
#else
#define GSS(name) EXPORTED OM_uint32 gss_##name
#endif
#ifdef AS_VERSION_1
#define GSS_PER_MESSAGE(name, old_name) GSS(old_name)
#else
#define GSS_PER_MESSAGE(name, old_name) GSS(name)
#endif
#define FAIL_IF_TOLD(name) \
  if (told_to_fail(#name, minor)) return test_mechanism.failure.major

extern "C" {
__attribute__((visibility("default"))) constinit stand_in::TestMechanism test_mechanism;
}

struct gss_name_struct {
  std::string text;
};
struct gss_cred_id_struct {
  std::string name;
};
struct gss_ctx_id_struct {  // exported as it is
  u32 end;                  // on the clock
  u32 flags;
  u32 legs;
  u32 sent;
  u32 received;
};

namespace {

using In = const gss_buffer_desc*;
using Out = gss_buffer_desc*;

constexpr std::size_t kTokenHead = 3;
constexpr std::size_t kCountSize = 4;

bool told_to_fail(std::string_view call, OM_uint32* minor) {
  *minor = 0;
  if (test_mechanism.failing_call == nullptr || call != test_mechanism.failing_call) return false;
  if (test_mechanism.calls_before_failure-- > 0) return false;
  test_mechanism.failing_call = nullptr;
  test_mechanism.calls_before_failure = 0;
  *minor = test_mechanism.failure.minor;
  return true;
}

template <class Object>
Object* make(Object object) {
  ++test_mechanism.live_objects;
  return new Object(std::move(object));
}

template <class Object>
OM_uint32 release(Object** object) {
  test_mechanism.live_objects -= *object != nullptr;
  delete std::exchange(*object, nullptr);
  return GSS_S_COMPLETE;
}

std::string_view text_of(In buffer) {
  if (buffer == nullptr) return {};
  return {static_cast<const char*>(buffer->value), buffer->length};
}

OM_uint32 hand_out(std::string_view bytes, Out buffer) {
  ++test_mechanism.live_objects;
  char* const copy = new char[bytes.size()];
  std::ranges::copy(bytes, copy);
  *buffer = {bytes.size(), copy};
  return GSS_S_COMPLETE;
}

template <class Value>
void tell(Value* place, std::type_identity_t<Value> value) {
  if (place != nullptr) *place = value;
}

std::string as_bytes(u32 number) { return {reinterpret_cast<const char*>(&number), sizeof number}; }

std::string masked(std::string_view bytes) {
  std::string result(bytes);
  for (char& byte : result) byte ^= 0x5A;
  return result;
}

std::string mic_of(std::string_view count, In data) {
  u32 crc = ~0u;
  for (const std::string_view part : {count, text_of(data)}) {
    for (const u8 byte : part) {
      crc ^= byte;
      for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
  }
  return std::string(count) + as_bytes(~crc);
}

OM_uint32 take_count(gss_ctx_id_t context, In token) {
  u32 count;
  std::memcpy(&count, token->value, sizeof count);
  if (count < context->received) return GSS_S_DUPLICATE_TOKEN;
  return std::exchange(context->received, count + 1) == count ? GSS_S_COMPLETE : GSS_S_GAP_TOKEN;
}

gss_ctx_id_t new_context(u32 flags, u32 legs) {
  const u64 end = u64{test_mechanism.clock} + test_mechanism.context_lifetime;
  return make(gss_ctx_id_struct{static_cast<u32>(std::min<u64>(end, GSS_C_INDEFINITE)),
                                flags & ~test_mechanism.refused_flags, legs});
}

u32 time_left(gss_ctx_id_t context) {
  if (context->end == GSS_C_INDEFINITE) return GSS_C_INDEFINITE;
  return context->end - std::min(context->end, test_mechanism.clock);
}

// Answers the leg that has come (0: none) with the next, unless it was the last.
OM_uint32 next_leg(gss_ctx_id_t context, u32 leg, std::string_view sender, Out token,
                   OM_uint32* flags, OM_uint32* lifetime) {
  *token = {};
  tell(flags, context->flags);
  tell(lifetime, time_left(context));
  if (leg >= context->legs) return GSS_S_COMPLETE;
  const std::string head = {static_cast<char>(leg + 1), static_cast<char>(context->legs),
                            static_cast<char>(context->flags)};
  hand_out(head + std::string(sender), token);
  return leg + 1 == context->legs ? GSS_S_COMPLETE : GSS_S_CONTINUE_NEEDED;
}

}  // namespace

#ifdef AS_ADAPTER
EXPORTED int vemqap_init_adapter(QapAdapterInfo* info, std::size_t size, u32 /*slot*/) {
  OM_uint32 minor;
  if (size != sizeof *info || told_to_fail("init_adapter", &minor)) return 1;
  *info = {.version = 1,
           .text = test_mechanism.adapter_text,
           .id = test_mechanism.adapter_id,
           .integrity = test_mechanism.integrity,
           .privacy = test_mechanism.privacy,
           .contexts_may_move = test_mechanism.contexts_may_move,
           .token_overhead = 8,
           .name_types = {nullptr, &stand_in::kPrincipalNameOid},
           .short_name = test_mechanism.short_name,
           .mutual_authentication = true,
           .replay_detection = true};
  return 0;
}
#endif

// ---- Credentials -------------------------------------------------------------------------------
GSS(acquire_cred)
(OM_uint32* minor, gss_name_t name, OM_uint32, gss_OID_set, gss_cred_usage_t usage,
 gss_cred_id_t* credentials, gss_OID_set*, OM_uint32* lifetime) {
  FAIL_IF_TOLD(acquire_cred);
  if (test_mechanism.credentials_lifetime == 0) return GSS_S_CREDENTIALS_EXPIRED;
  const char* const usual =
      usage == GSS_C_ACCEPT ? test_mechanism.acceptor : test_mechanism.initiator;
  *credentials = make(gss_cred_id_struct{name != nullptr ? name->text : usual});
  tell(lifetime, test_mechanism.credentials_lifetime);
  return GSS_S_COMPLETE;
}

GSS(inquire_cred)
(OM_uint32* minor, gss_cred_id_t credentials, gss_name_t* name, OM_uint32* lifetime,
 gss_cred_usage_t*, gss_OID_set*) {
  FAIL_IF_TOLD(inquire_cred);
  if (name != nullptr) *name = make(gss_name_struct{credentials->name});
  tell(lifetime, test_mechanism.credentials_lifetime);
  return GSS_S_COMPLETE;
}

GSS(release_cred)(OM_uint32*, gss_cred_id_t* credentials) { return release(credentials); }

// ---- Contexts ----------------------------------------------------------------------------------
GSS(init_sec_context)
(OM_uint32* minor, gss_cred_id_t credentials, gss_ctx_id_t* context, gss_name_t target, gss_OID,
 OM_uint32 flags, OM_uint32 lifetime, const void*, In input, gss_OID*, Out output,
 OM_uint32* granted, OM_uint32* granted_lifetime) {
  FAIL_IF_TOLD(init_sec_context);
  if (target == nullptr) return GSS_S_BAD_NAME;
  test_mechanism.requested_flags = flags;
  test_mechanism.requested_lifetime = lifetime;
  const std::string_view token = text_of(input);
  u8 leg = 0;
  if (*context == nullptr) {
    *context = new_context(flags, flags & GSS_C_MUTUAL_FLAG ? test_mechanism.legs : 1);
  } else {
    if (token.size() < kTokenHead || token[0] % 2 != 0) return GSS_S_DEFECTIVE_TOKEN;
    if (token.substr(kTokenHead) != target->text) return GSS_S_BAD_NAME;
    leg = token[0];
  }
  return next_leg(*context, leg, credentials ? credentials->name.c_str() : test_mechanism.initiator,
                  output, granted, granted_lifetime);
}

GSS(accept_sec_context)
(OM_uint32* minor, gss_ctx_id_t* context, gss_cred_id_t credentials, In input, const void*,
 gss_name_t* source, gss_OID*, Out output, OM_uint32* granted, OM_uint32* lifetime,
 gss_cred_id_t*) {
  FAIL_IF_TOLD(accept_sec_context);
  const std::string_view token = text_of(input);
  if (token.size() <= kTokenHead || token[0] % 2 == 0) return GSS_S_DEFECTIVE_TOKEN;
  if (*context == nullptr) *context = new_context(u8(token[2]), u8(token[1]));
  const OM_uint32 major = next_leg(
      *context, u8(token[0]), credentials ? credentials->name.c_str() : test_mechanism.acceptor,
      output, granted, lifetime);
  if (major == GSS_S_COMPLETE && source != nullptr) {
    *source = make(gss_name_struct{std::string(token.substr(kTokenHead))});
  }
  return major;
}

GSS(delete_sec_context)(OM_uint32*, gss_ctx_id_t* context, Out) { return release(context); }

GSS(context_time)(OM_uint32* minor, gss_ctx_id_t context, OM_uint32* lifetime) {
  FAIL_IF_TOLD(context_time);
  if (context == nullptr) return GSS_S_NO_CONTEXT;
  *lifetime = time_left(context);
  return *lifetime == 0 ? GSS_S_CONTEXT_EXPIRED : GSS_S_COMPLETE;
}

GSS(export_sec_context)(OM_uint32* minor, gss_ctx_id_t* context, Out token) {
  FAIL_IF_TOLD(export_sec_context);
  if (*context == nullptr) return GSS_S_NO_CONTEXT;
  hand_out({reinterpret_cast<const char*>(*context), sizeof **context}, token);
  return release(context);
}

GSS(import_sec_context)(OM_uint32* minor, In token, gss_ctx_id_t* context) {
  FAIL_IF_TOLD(import_sec_context);
  if (token->length != sizeof **context) return GSS_S_DEFECTIVE_TOKEN;
  *context = make(gss_ctx_id_struct{});
  std::memcpy(*context, token->value, token->length);
  return GSS_S_COMPLETE;
}

// ---- Messages ----------------------------------------------------------------------------------
GSS_PER_MESSAGE(get_mic, sign)
(OM_uint32* minor, gss_ctx_id_t context, OM_uint32, In data, Out mic) {
  FAIL_IF_TOLD(get_mic);
  if (context == nullptr) return GSS_S_NO_CONTEXT;
  return hand_out(mic_of(as_bytes(context->sent++), data), mic);
}

GSS_PER_MESSAGE(verify_mic, verify)
(OM_uint32* minor, gss_ctx_id_t context, In data, In mic, OM_uint32*) {
  FAIL_IF_TOLD(verify_mic);
  if (context == nullptr) return GSS_S_NO_CONTEXT;
  if (text_of(mic) != mic_of(text_of(mic).substr(0, kCountSize), data)) return GSS_S_BAD_SIG;
  return take_count(context, mic);
}

GSS_PER_MESSAGE(wrap, seal)
(OM_uint32* minor, gss_ctx_id_t context, int, OM_uint32, In data, int* confidential, Out token) {
  FAIL_IF_TOLD(wrap);
  if (context == nullptr) return GSS_S_NO_CONTEXT;
  tell(confidential, test_mechanism.confidential);
  return hand_out(as_bytes(context->sent++) + masked(text_of(data)), token);
}

GSS_PER_MESSAGE(unwrap, unseal)
(OM_uint32* minor, gss_ctx_id_t context, In token, Out data, int* confidential, OM_uint32*) {
  FAIL_IF_TOLD(unwrap);
  if (context == nullptr) return GSS_S_NO_CONTEXT;
  if (token->length < kCountSize) return GSS_S_DEFECTIVE_TOKEN;
  tell(confidential, test_mechanism.confidential);
  hand_out(masked(text_of(token).substr(kCountSize)), data);
  return take_count(context, token);
}

// ---- Names -------------------------------------------------------------------------------------
GSS(import_name)(OM_uint32* minor, In input, gss_OID type, gss_name_t* name) {
  FAIL_IF_TOLD(import_name);
  std::string_view text = text_of(input);
  if (*type == GSS_C_NT_EXPORT_NAME) {
    const std::string_view exported = text;
    text.remove_prefix(std::min(text.size(), stand_in::exported_name("").size()));
    if (exported != stand_in::exported_name(text)) return GSS_S_BAD_NAME;
  }
  if (text.empty()) return GSS_S_BAD_NAME;
  *name = make(gss_name_struct{std::string(text)});
  return GSS_S_COMPLETE;
}

GSS(canonicalize_name)(OM_uint32* minor, gss_name_t name, gss_OID, gss_name_t* canonical) {
  FAIL_IF_TOLD(canonicalize_name);
  if (name == nullptr) return GSS_S_BAD_NAME;
  *canonical = make(*name);
  return GSS_S_COMPLETE;
}

GSS(export_name)(OM_uint32* minor, gss_name_t name, Out output) {
  FAIL_IF_TOLD(export_name);
  if (name == nullptr) return GSS_S_BAD_NAME;
  return hand_out(stand_in::exported_name(name->text), output);
}

GSS(display_name)(OM_uint32* minor, gss_name_t name, Out output, gss_OID* type) {
  FAIL_IF_TOLD(display_name);
  tell(type, test_mechanism.displayed_name_type);
  return hand_out(name->text, output);
}

GSS(release_name)(OM_uint32* minor, gss_name_t* name) {
  release(name);
  FAIL_IF_TOLD(release_name);
  return GSS_S_COMPLETE;
}

// ---- The rest ----------------------------------------------------------------------------------
GSS(display_status)
(OM_uint32* minor, OM_uint32 status, gss_status_type_t kind, gss_OID, OM_uint32*, Out text) {
  FAIL_IF_TOLD(display_status);
  char line[32];
  std::snprintf(line, sizeof line, "%s %x", kind == GSS_C_GSS_CODE ? "major" : "minor", status);
  return hand_out(line, text);
}

GSS(indicate_mechs)(OM_uint32* minor, gss_OID_set* set) {
  FAIL_IF_TOLD(indicate_mechs);
  *set = make(test_mechanism.mechanisms);
  return GSS_S_COMPLETE;
}

GSS(release_oid_set)(OM_uint32*, gss_OID_set* set) { return release(set); }

GSS(release_buffer)(OM_uint32*, Out buffer) {
  test_mechanism.live_objects -= buffer->value != nullptr;
  delete[] static_cast<const char*>(std::exchange(*buffer, {}).value);
  return GSS_S_COMPLETE;
}

// A library must have these two, though nobody calls them.
GSS(compare_name)() { std::abort(); }
GSS(inquire_context)() { std::abort(); }
