// gss_interface.h
// What the layer uses of the GSS-API version 2 calling interface (RFC 2744). The library behind it
// is loaded at run time, so no header of it is needed to build.
#pragma once

#include <cstring>

#include "platform/types.h"

using OM_uint32 = u32;

struct gss_OID_desc {
  OM_uint32 length;
  const void* elements;
};
using gss_OID = const gss_OID_desc*;

struct gss_OID_set_desc {
  std::size_t count;
  const gss_OID_desc* elements;
};
using gss_OID_set = const gss_OID_set_desc*;

struct gss_buffer_desc {
  std::size_t length;
  const void* value;
};

// The library's own objects; null is none.
using gss_name_t = struct gss_name_struct*;
using gss_cred_id_t = struct gss_cred_id_struct*;
using gss_ctx_id_t = struct gss_ctx_id_struct*;

// A major status: calling error, routine error and supplementary bits.
enum : OM_uint32 {
  GSS_S_COMPLETE = 0,
  GSS_S_CONTINUE_NEEDED = 1,
  GSS_S_DUPLICATE_TOKEN = 2,
  GSS_S_OLD_TOKEN = 4,
  GSS_S_UNSEQ_TOKEN = 8,
  GSS_S_GAP_TOKEN = 16,
  GSS_S_BAD_NAME = 2 << 16,
  GSS_S_BAD_SIG = 6 << 16,
  GSS_S_NO_CRED = 7 << 16,
  GSS_S_NO_CONTEXT = 8 << 16,
  GSS_S_DEFECTIVE_TOKEN = 9 << 16,
  GSS_S_CREDENTIALS_EXPIRED = 11 << 16,
  GSS_S_CONTEXT_EXPIRED = 12 << 16,
  GSS_S_FAILURE = 13 << 16,

  GSS_C_SUPPLEMENTARY_BITS = 0x0000FFFF,
  GSS_C_ROUTINE_ERROR_BITS = 0x00FF0000,
  GSS_C_CALLING_ERROR_BITS = 0xFF000000,
};

// What a security context is asked for and grants.
enum : OM_uint32 {
  GSS_C_MUTUAL_FLAG = 2,
  GSS_C_REPLAY_FLAG = 4,
  GSS_C_SEQUENCE_FLAG = 8,
  GSS_C_CONF_FLAG = 16,
  GSS_C_INTEG_FLAG = 32,
};

enum gss_cred_usage_t : int { GSS_C_BOTH = 0, GSS_C_INITIATE = 1, GSS_C_ACCEPT = 2 };
enum gss_status_type_t : int { GSS_C_GSS_CODE = 1, GSS_C_MECH_CODE = 2 };
constexpr OM_uint32 GSS_C_INDEFINITE = 0xFFFFFFFF;  // a lifetime without end
constexpr OM_uint32 GSS_C_QOP_DEFAULT = 0;

// An OID from the text of its encoded bytes.
template <std::size_t N>
constexpr gss_OID_desc encoded_oid(const char (&bytes)[N]) {
  return {N - 1, bytes};
}

// 1.2.840.113554.1.2.1.1, 1.2.840.113554.1.2.1.4 and 1.3.6.1.5.6.4
inline constexpr auto GSS_C_NT_USER_NAME = encoded_oid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x01\x01");
inline constexpr auto GSS_C_NT_HOSTBASED_SERVICE =
    encoded_oid("\x2A\x86\x48\x86\xF7\x12\x01\x02\x01\x04");
inline constexpr auto GSS_C_NT_EXPORT_NAME = encoded_oid("\x2B\x06\x01\x05\x06\x04");

inline bool operator==(const gss_OID_desc& a, const gss_OID_desc& b) {
  return a.length == b.length &&
         (a.length == 0 || std::memcmp(a.elements, b.elements, a.length) == 0);
}

// Both answers of a call.
struct GssStatus {
  OM_uint32 major = GSS_S_COMPLETE;
  OM_uint32 minor = 0;

  bool complete() const { return major == GSS_S_COMPLETE; }  // and without supplementary bits
  OM_uint32 routine_error() const { return major & GSS_C_ROUTINE_ERROR_BITS; }
};

// A function of the library, called without its leading minor status. One that the library lacks
// answers GSS_S_FAILURE and touches nothing.
template <class... Arguments>
struct GssFunction {
  void* address = nullptr;

  GssStatus operator()(Arguments... arguments) const {
    if (address == nullptr) return {GSS_S_FAILURE, 0};
    GssStatus status;
    status.major = reinterpret_cast<OM_uint32 (*)(OM_uint32*, Arguments...)>(address)(&status.minor,
                                                                                      arguments...);
    return status;
  }
};

// The functions that the layer calls.
struct GssFunctions {
  using In = const gss_buffer_desc*;
  using Out = gss_buffer_desc*;
  using Bindings = const void*;  // no channel bindings are used

  // name, lifetime, mechanisms, usage -> credentials, mechanisms, lifetime
  GssFunction<gss_name_t, OM_uint32, gss_OID_set, gss_cred_usage_t, gss_cred_id_t*, gss_OID_set*,
              OM_uint32*>
      acquire_cred;
  // credentials -> name, lifetime, usage, mechanisms
  GssFunction<gss_cred_id_t, gss_name_t*, OM_uint32*, gss_cred_usage_t*, gss_OID_set*> inquire_cred;
  GssFunction<gss_cred_id_t*> release_cred;

  // credentials, context, target, mechanism, flags, lifetime, bindings, token
  //   -> mechanism, token, flags, lifetime
  GssFunction<gss_cred_id_t, gss_ctx_id_t*, gss_name_t, gss_OID, OM_uint32, OM_uint32, Bindings, In,
              gss_OID*, Out, OM_uint32*, OM_uint32*>
      init_sec_context;
  // context, credentials, token, bindings
  //   -> source, mechanism, token, flags, lifetime, delegated credentials
  GssFunction<gss_ctx_id_t*, gss_cred_id_t, In, Bindings, gss_name_t*, gss_OID*, Out, OM_uint32*,
              OM_uint32*, gss_cred_id_t*>
      accept_sec_context;
  GssFunction<gss_ctx_id_t*, Out> delete_sec_context;
  GssFunction<gss_ctx_id_t, OM_uint32*> context_time;
  GssFunction<gss_ctx_id_t*, Out> export_sec_context;
  GssFunction<In, gss_ctx_id_t*> import_sec_context;

  GssFunction<gss_ctx_id_t, OM_uint32, In, Out> get_mic;     // context, QOP, data -> token
  GssFunction<gss_ctx_id_t, In, In, OM_uint32*> verify_mic;  // context, data, token -> QOP
  // context, confidentiality, QOP, data -> confidentiality, token
  GssFunction<gss_ctx_id_t, int, OM_uint32, In, int*, Out> wrap;
  // context, token -> data, confidentiality, QOP
  GssFunction<gss_ctx_id_t, In, Out, int*, OM_uint32*> unwrap;

  GssFunction<In, gss_OID, gss_name_t*> import_name;
  GssFunction<gss_name_t, gss_OID, gss_name_t*> canonicalize_name;
  GssFunction<gss_name_t, Out> export_name;
  GssFunction<gss_name_t, Out, gss_OID*> display_name;
  GssFunction<gss_name_t*> release_name;

  // status, its kind, mechanism, place in a series of texts -> text
  GssFunction<OM_uint32, gss_status_type_t, gss_OID, OM_uint32*, Out> display_status;
  GssFunction<gss_OID_set*> indicate_mechs;
  GssFunction<gss_OID_set*> release_oid_set;
  GssFunction<Out> release_buffer;
};
