// security_records.h
// What the whole secure network layer (Qap) shares: its codes, a session, the adapter that
// describes the loaded GSS-API library, and the state of the process. Texts are 8-bit here.
#pragma once

#include <atomic>
#include <memory>
#include <span>

#include "base/secret_bytes.h"
#include "platform/clocks.h"
#include "platform/lock.h"
#include "security/gss_interface.h"
#include "security/gss_objects.h"
#include "security/protection_quality.h"

// ---- Results: their texts stand in security_errors.cpp -----------------------------------------
enum QapCode : i32 {
  QAP_OK = 0,
  QAPERR_INIT = -1,
  QAPERR_NO_SEC = -2,
  QAPERR_NO_RESOURCE = -3,
  QAPERR_GSSAPI = -4,
  QAPERR_QOP_UNAVAIL = -5,
  QAPERR_AUTH_FAILED = -6,
  QAPERR_FUNC_ARGS = -7,
  QAPERR_NI = -8,
  QAPERR_INTERNAL = -9,
  QAPERR_UNNAMED = -10,  // the partner reported an error without a code; it has no name or text
  QAPERR_DEAD = -11,
  QAPERR_INVALID_FRAME = -12,
  QAPERR_CONTEXT_EXPIRED = -13,
  QAPERR_TRY_LATER = -14,
  QAPERR_NOT_AVAIL = -15,
  QAPERR_WRONG_FRAME = -16,
  QAPERR_NAME_TOO_LONG = -17,
  QAPERR_INVALID_NAME = -18,
  QAPERR_INVALID_NAMETYPE = -19,
  QAPERR_SESSION_ACTIVE = -20,
  QAPERR_MISSING_FEATURE = -21,
  QAPERR_BUFFER_TOO_SMALL = -22,
  QAPERR_INIT_FIRST = -23,
  QAPERR_WRONG_TRANSPORT = -24,
  QAPERR_BAD_QAP_HDL = -25,
  QAPERR_SHLIBS_UNSUP = -26,
  QAPERR_INSECURE = -27,
  QAPERR_OVERSECURE = -28,
  QAPERR_SHUTDOWN_MSG = -29,
  QAPERR_SHUTDOWN = -30,
  QAPERR_REFRESH_WRONG_CRED = -31,
  QAPERR_UNKNOWN_PARAM = -32,
  QAPERR_PARAM_DENIED = -33,
  QAPERR_BAD_QOP_VALUE = -34,
  QAPERR_BAD_NT_PREFIX = -35,
  QAPERR_BAD_MECH_PREFIX = -36,
  QAPERR_PLAUSI = -37,
  QAPERR_UNKNOWN_MECH = -38,
  QAPERR_STRANGE_GSSAPI = -39,
  QAPERR_WRONG_TARGET = -40,
  QAPERR_AUTH_MISMATCH = -41,
  QAPERR_EXPNAME_UNSUPP = -42,
  QAPERR_UNICODE_MISSING = -43,
  QAPERR_UNICODE_CONVERSION = -44,
  QAPERR_THREAD_MALFUNCT = -46,
};

// ---- Quality of protection (QOP) ---------------------------------------------------------------
struct QapQopLimits {
  i32 min = QAP_QOP_NONE;
  i32 max = QAP_QOP_NONE;
  i32 use = QAP_QOP_NONE;

  bool operator==(const QapQopLimits&) const = default;
};

// ---- Names -------------------------------------------------------------------------------------
// A printable name begins with the letter of its type and a colon.
enum QapNameType : u32 {
  QAP_NT_NONE = 0,
  QAP_NT_NULL = 1,       // n: never accepted
  QAP_NT_USER = 2,       // u:
  QAP_NT_EXPORTED = 3,   // no letter: ACL keys
  QAP_NT_SERVICE = 4,    // s:
  QAP_NT_CANONICAL = 5,  // c: never accepted; this and the later ones are the adapter's own
  QAP_NT_PRINCIPAL = 6,  // p:
  QAP_NT_X = 7,
  QAP_NT_Y = 8,
  QAP_NT_Z = 9,
};
constexpr u32 kQapNameTypes = 10;

constexpr u32 kQapNameSize = 256;         // a printable name with its terminator
constexpr u32 kQapAclKeySize = 1024;      // an ACL key with the zero byte behind it
constexpr u32 kQapNamePrefix = 2;         // "p:" of a name, the adapter id of a key
constexpr u32 kQapAdapterTextSize = 160;  // an adapter's identification with its terminator

// An identity in its two forms, either of which may be missing. Plain data.
struct QapNameRec {
  // The ACL key: the adapter's id (big-endian u16) and the name as the GSS-API library exports it.
  u8 key_bytes[kQapAclKeySize] = {};
  u32 key_length = 0;
  u32 type = QAP_NT_NONE;  // of the printable form
  char text[kQapNameSize] = {};
  VEM_UC text16[kQapNameSize] = {};  // the copy that a 16-bit call has handed out

  std::span<const u8> key() const { return {key_bytes, key_length}; }
  bool has_key() const { return key_length != 0; }
  bool has_text() const { return type != QAP_NT_NONE; }
  bool empty() const { return !has_key() && !has_text(); }
};

// ---- Sessions ----------------------------------------------------------------------------------
enum QapSessionState : u32 {
  QAP_STATE_NONE = 0,       // no role; data passes unprotected
  QAP_STATE_UNDECIDED = 1,  // never entered
  QAP_STATE_DO_INITIATE = 2,
  QAP_STATE_DO_ACCEPT = 3,
  QAP_STATE_DO_INI_REFR = 4,  // the initiator is to start a refresh
  QAP_STATE_DO_ACC_REFR = 5,  // the acceptor asks for one
  QAP_STATE_INITIATING = 6,
  QAP_STATE_ACCEPTING = 7,
  QAP_STATE_INI_REFR = 8,
  QAP_STATE_ACC_REFR = 9,
  QAP_STATE_ESTABLISHED = 10,
  QAP_STATE_SHUTDOWN = 11,      // never entered
  QAP_STATE_SHUTDOWN_MSG = 12,  // never entered
  QAP_STATE_DEAD = 13,          // the partner ended the session
  QAP_STATE_ERROR = 14,         // a failure did
};

// With a role, but not yet or not again with a context.
inline bool is_under_way(QapSessionState state) {
  return state != QAP_STATE_NONE && state < QAP_STATE_ESTABLISHED;
}

enum QapRole : u32 { QAP_NO_ROLE = 0, QAP_INITIATE = 1, QAP_ACCEPT = 2, QAP_HIDDEN_INITIATE = 3 };

enum QapTransport : u32 {
  QAP_TRANSPORT_NONE = 0,    // the default session, which moves no data
  QAP_TRANSPORT_CALLER = 1,  // the caller carries the frames
};

// Bytes that are built in place and reused.
struct QapBuf {
  SecretBytes bytes;
  u32 capacity = 0;
  u32 used = 0;
};

// The first error of the last call that failed.
struct QapErrRec {
  static constexpr u32 kStatusTextSize = sizeof "GSS-API(maj): " + 300;

  const char* function = "";  // these three are constants
  const char* module = "";
  const char* gss_call = "";
  char major_text[kStatusTextSize] = {};
  char minor_text[kStatusTextSize] = {};
  char description[260] = {};
  char argument[364] = {};  // name="value"; empty for an argument that is no text
  GssStatus status;
  u32 line = 0;
  i32 code = QAP_OK;
  bool display_failed = false;  // the library had no text for a status
};

constexpr u32 kQapSessionMagic = 0x0CAFFEE0;

// The protection of one connection. Deleting it, under the lock, releases all that it holds.
struct QAP_HDL {
  u32 magic = kQapSessionMagic;
  u32 start_number = qap_start_number;  // a session does not outlive the start it was made in
  QapTransport transport = QAP_TRANSPORT_NONE;
  QapSessionState state = QAP_STATE_NONE;
  QapRole role = QAP_NO_ROLE;
  u32 auth_type = 0;  // 1 asks for mutual authentication
  u32 adapter_id = 0;
  u8 adapter_flag = 0;  // QapAdapterInfo::session_flag

  GssStatus last_status;        // of this call's first error
  bool error_captured = false;  // in this call
  std::unique_ptr<QapErrRec> error;

  QapQopLimits qop;
  QapQopLimits peer_qop;                 // as the partner announced them
  i32 context_qop = QAP_QOP_NONE;        // the most that the adapter, later the context, offers
  i32 last_received_qop = QAP_QOP_NONE;  // until the first data
  bool privacy_available = false;
  bool integrity_available = false;

  u16 frame_flags = 0;  // in every frame; bit 0 marks a refresh
  u32 frames_received = 0;
  u32 frames_sent = 0;
  QapBuf frame_buffer;
  GssSecret unwrapped;  // the data of the last encrypted frame
  QapBuf joined;        // the data of several frames that came in one input

  GssContext context;
  platform::Deadline context_end = 0;
  GssName gss_name;            // while establishing: the target, or the authenticated source
  GssCredentials credentials;  // while establishing
  i32 refresh_watermark = 0;   // seconds; -1: no refresh
  bool context_may_move = false;
  bool init_requested = false;      // an INIT_REQ exchange is open
  bool partner_spoke_last = false;  // so its message may be unfinished, or not yet answered

  QapNameRec own_name;
  QapNameRec peer_name;  // the target, the only partner to accept, or the authenticated one
  u32 peer_adapter_id = 0;
  char peer_adapter_text[kQapAdapterTextSize] = {};
  u8 peer_version = 0;
};

// ---- The adapter -------------------------------------------------------------------------------
// What an adapter says of its mechanism. Adapter libraries fill it, so its layout is fixed.
struct QapAdapterInfo {
  u32 version;
  u32 reserved;
  const char* text;
  u32 id;  // travels in frames and ACL keys; 0: the adapter is to be ignored
  u8 integrity;
  u8 privacy;
  u8 session_flag;  // copied into sessions, and not interpreted
  u8 contexts_may_move;
  u32 token_overhead;
  gss_OID name_types[5];  // from QAP_NT_CANONICAL on
  const char* short_name;
  u8 mutual_authentication;  // these two are asked for when initiating
  u8 replay_detection;
  u8 unused[14];
};
static_assert(sizeof(QapAdapterInfo) == 96);

struct QapAdapter {
  QapAdapterInfo info = {};
  std::unique_ptr<QAP_HDL> default_session;  // new sessions begin as this one is
  gss_OID_set mechanisms = nullptr;          // all that the library offers
  gss_OID mechanism = nullptr;               // the one in use
  char short_name[8] = {};
  GssFunctions gss;
  i32 max_qop = QAP_QOP_OPEN;
  gss_OID name_types[kQapNameTypes] = {};  // by QapNameType; null: not offered
  char text[kQapAdapterTextSize] = {};
  int library = -1;  // the loader's handle
};

// ---- The process -------------------------------------------------------------------------------
// Of the program types 0 to 8, the two that conversations use.
enum QapProgramType : i32 {
  QAP_PROGRAM_PLAIN = 0,   // accepts, or converts names; needs no credentials to start
  QAP_PROGRAM_CLIENT = 5,  // initiates
};

constexpr i32 kQapLowestWatermark = 600;  // and the usual one

struct QapProcess {
  bool initialised = false;
  bool active = false;  // an adapter is loaded, and sessions can be protected
  i32 program_type = QAP_PROGRAM_PLAIN;
  QapQopLimits qop;               // as configured
  u32 refresh_watermark = 0;      // so many seconds before a context ends, a refresh is considered
  u32 context_lifetime = 0;       // to ask for; 0 leaves it to the mechanism
  u32 max_token_overhead = 0;     // of all adapters ever loaded
  QapAdapter* adapter = nullptr;  // the one slot, number 0
};

// Guards all of the layer: the state below, every session, and the calls of the GSS-API library.
extern platform::Lock qap_lock;
extern QapProcess qap GUARDED_BY(qap_lock);

// The mark of the thread that is ending the process. The library is about to take itself down, and
// may abort when it is called then, so from now on it has no functions for the other threads.
inline constinit std::atomic<void*> qap_ending_thread = nullptr;

inline const GssFunctions& gss(const QapAdapter& adapter) REQUIRES(qap_lock) {
  static constexpr GssFunctions kNone;
  const void* const ending = qap_ending_thread.load(std::memory_order_relaxed);
  return ending == nullptr || ending == platform::thread_mark() ? adapter.gss : kNone;
}
// While an adapter is loaded.
inline const GssFunctions& gss() REQUIRES(qap_lock) { return gss(*qap.adapter); }

inline bool is_session(const QAP_HDL* session) {
  return session != nullptr && session->magic == kQapSessionMagic;
}
// Null while no adapter is loaded.
inline QAP_HDL* default_session() REQUIRES(qap_lock) {
  return qap.adapter != nullptr ? qap.adapter->default_session.get() : nullptr;
}
