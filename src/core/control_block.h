// control_block.h
// All that is known about one connection. Only the thread whose turn it is uses the block (turn.h),
// but for its SharedValue fields, which others look at too. Arrays of VEM_UC are strings with a
// terminator; set_text (record_texts.h) writes them.
#pragma once

#include <array>

#include "base/threads.h"
#include "core/driver_block.h"
#include "core/open_records.h"
#include "core/result_codes.h"
#include "core/secret_filter.h"
#include "core/shared_value.h"
#include "core/turn.h"
#include "text/record_texts.h"
#include "zop/callbacks.h"

// Also the number of its driver.
enum ConnectionType : u32 {
  kTypeGateway = 0,
  kTypeSna = 2,
  kTypeXab = 7,
  kTypeFrontEnd = 8,
  kTypePlayback = 10,
  kTypeAsynchronous = 11,
  kTypeRegistered = 12,
  kTypeChannel = 13,
  kTypeAdo = 15,
  kTypeSharedMemory = 16,
  kTypeFrontEndChannel = 17,
  kTypeSameProcess = 18,
};
constexpr u32 kConnectionTypes = 19;

constexpr VEM_UC kRoleClient = u'C';
constexpr VEM_UC kRoleServer = u'S';

// Bits of a handshake, and of the compression level that follows from it.
constexpr u32 kAllowsCutLines = 0x1;
constexpr u32 kAllowsCompression = 0x2;

using Uuid = std::array<u8, 16>;

// Memory from zop_resize that the connection owns; closing frees it.
struct OwnedBytes {
  u8* data;
  u32 length;
};
struct OwnedText {
  VEM_UC* data;  // with a terminator
  u32 length;    // in units
};

// The one buffer of a connection, which either collects a message or holds a received piece of one.
struct IoBuffer {
  u8* start;
  u8* cursor;
  u32 size;
  u32 unread;           // 0 while writing
  u32 room;             // 0 while reading
  u32 received;         // length of the last piece
  bool within_message;  // the next piece continues the message being read
  bool later_piece;     // the last one did
};

// Where the connection stands.
struct ConnectionState {
  SharedValue<bool> opened;    // by this side, as a client
  SharedValue<bool> accepted;  // as a server
  SharedValue<bool> opening;   // the program does not know it yet
  SharedValue<bool> closed;
  SharedValue<bool> broken;    // the transport has lost it
  SharedValue<bool> unwanted;  // another thread has closed all: who works on it next closes it
  bool reading;
  bool writing;
  bool spooled;  // output goes into the queue
  bool waiting;
  bool message_started;  // clear it, and the next write begins with the connect header
};

// How the partner writes its data. Every value travels in the sender's form; the receiver adapts.
struct PartnerFormat {
  // From its last protocol header.
  bool header_received;
  bool packing_agreed;  // a handshake has told which compressed forms it reads
  u8 version;
  u8 byte_order;    // 1 little-endian, 2 big-endian
  u8 float_format;  // 1 IEEE, 2 IBM
  u8 character_form;
  CodePage header_code_page;
  CodePage unicode_header_code_page;

  // What follows from it.
  bool byte_order_differs;
  bool float_format_differs;  // also when the byte order does
  bool code_page_differs;
  bool needs_conversion;  // any of the three

  CodePage code_page;  // in which this side writes to a partner of one byte a character
  u8 char_size;        // bytes a character: 1, 2 or 4
  u8 first_char_size;
  bool tunnels_unicode;  // a program of one byte a character that passes on Unicode

  // Announced while a message is read, and in force from its end.
  bool code_page_pending;
  bool unicode_header_pending;
  std::array<u8, 11> unicode_header;

  // All that it has named since it is the partner. To name one costs it a few bytes, and this side
  // the loading of a table.
  std::array<CodePage, 16> named_code_pages;
};

struct ConversionOptions {
  u8 ignore_errors;  // not 0: a character without a counterpart is replaced
  bool ignore_tunnel_errors;
  u32 replacement;
  bool off;             // character values travel as they are
  bool set_by_program;  // and so the partner is told
};

// ---- Who is who --------------------------------------------------------------------------------
//
// What a server knows of its caller. All but the last two rows are the caller's mere word.
//
//   what                where it stands                 told by           who asks for it
//   who has signed on   logon: client, user, language,  sign-on in the    the logon handler,
//                       transaction                     head of a call    ZopStatisticU
//   for whom a system   statistics: caller_client,      connect data,     ZopGetAttributesU, which
//   calls               caller                          sign-on           else names the one above
//   trusted logon       logon: trusted_kind and so on   sign-on           nobody yet
//   logon ticket        logon: ticket, where there is   sign-on           ZopGetTicketU
//                       a logon handler
//   other credentials   nowhere: they are dropped       sign-on           nobody
//   which system or     partner; statistics:            connect data      ZopGetAttributesU
//   program             remote_program_id, partner_ip
//   the conversation    the driver's block              the gateway       ZopGetAttributesU
//   its proved name     the conversation's session      src/security/     ZopQapPartnerNameU
//
// In a further call    all of it stays. Whoever signs on anew replaces the first two rows as a
//                      whole (zop_forget_untold).
// For the next caller  of a registered server nothing is left (registered_server_driver.cpp). So
//                      whatever a caller tells belongs into a record that is reset as a whole:
//                      PartnerIdentity, PartnerFormat, LogonData, ToldNames or ToldOptions.
// In a unit            it is that of the connection which has brought it, whatever the recorded
//                      calls say. A user in the STATE table takes the place of statistics.caller,
//                      and the logon handler must let both in (playback_driver.cpp).
// In a call back       the server is the partner and has not signed on. The client's logon is its
//                      own.

// Whether a partner describes its structures for all sizes of characters. It is asked once.
enum class UnicodeMetadata : u8 { kNotProbed, kOffered, kNotOffered };

// Who the partner is.
struct PartnerIdentity {
  VEM_UC name[129];
  u32 name_length;
  VEM_UC host[2050];  // or a route to it
  VEM_UC tp_host[129];
  u32 tp_host_length;
  u16 system_number;
  VEM_UC system_id[9];
  VEM_UC kind[3];  // '2' or '3' a system of that generation; 'E' started, 'R' registered, 'F' local
  VEM_UC release[5];
  VEM_UC kernel_release[5];
  bool is_application_server;  // only such a one is sent the password
  u8 flag;                     // as it sent it
  CodePage front_end_code_page;
  OwnedBytes code_page_list;
  bool code_page_list_complete;
  UnicodeMetadata unicode_metadata;
};

// A client's own sign-on, or that of a server's caller.
struct LogonData {
  VEM_UC client[4];
  VEM_UC user[13];
  VEM_UC password[9];
  VEM_UC language[2];
  bool scramble_password;
  ZopTrustedLogon trusted;
  bool wants_ticket;
  OwnedText ticket;
  OwnedText certificate;
  OwnedText external_identity;
  VEM_UC external_identity_kind[3];
  OwnedText alias_user;

  // What a trusted system tells of its caller.
  VEM_UC transaction[21];
  VEM_UC trusted_kind[2];
  VEM_UC trusted_time[15];
  VEM_UC trusted_name[65];

  bool password_state_known;
  i32 password_state;  // 1 or 2: the partner demands a new one; -2: it has been changed
};

// An id that follows a call from system to system.
struct ClientId {
  OwnedBytes bytes;  // as the partner has sent it last, in one of two forms
  bool received_plain;
  bool received_extended;
  OwnedBytes own;  // as the program has set it
  bool to_send;
  bool due_at_the_end;  // of the message being written
};

struct LogonOptions {
  bool debugger;
  bool extended_debugger;
  u32 others;  // asked for by the open's bitmask; only partners' drivers give them a meaning
};

// The tables of which the partner keeps a copy.
struct DeltaRegistry;
struct DeltaHead {
  bool off;
  u32 trace_level;
  SharedValue<void*> receiving_thread;  // its changes come from the partner, and are not logged
  DeltaRegistry* registry;              // made and freed by the room of the calls
};

// How much is reported; each level adds to the one before.
constexpr u32 kStatisticsOfCalls = 2;  // level 1 has only open and close in the statistics file
constexpr u32 kStatisticsInTrace = 3;

// Who calls, and from where, as the partner tells it.
struct ToldNames {
  VEM_UC caller[14];
  VEM_UC caller_client[5];
  VEM_UC remote_program_id[42];
  VEM_UC partner_ip[17];
  VEM_UC partner_dest[34];
};

// Times in milliseconds. Each value is that of the current call, its sum that since the open.
struct ZopCallStatistics : ToldNames {
  bool off;
  u32 stat_level;
  u64 read_bytes, write_bytes;  // whole numbers, since every container adds to them
  double recv_bytes, recv_bytes_sum;
  double sent_bytes, sent_bytes_sum;  // the first also decides whether a server gets its turn
  double rexe_time, rexe_time_sum;    // the partner's execution
  double exe_time, exe_time_sum;
  double call_time, call_time_sum;
  double start_write, end_write, send_time, send_time_sum;
  double start_read, end_read, recv_time, recv_time_sum;
  double calls;
  u32 call_start[2];  // as the statistics library tells the time
  VEM_UC own_ip[17];
  VEM_UC own_dest[34];
  VEM_UC program[42];
  VEM_UC function[34];
  VEM_UC start[49];
  VEM_UC tid[26];
};

// Told when the connection ends.
struct AttachedContext {
  ZOP_ON_HANDLE on_close;
  ZOP_ON_HANDLE on_free;
  void* context;
};

// The transactional unit that a server is replaying.
struct UnitOfWork {
  bool is_for_this_thread() const { return !thread || thread == platform::thread_mark(); }

  u32 call_number;
  ITAB_H state;        // a line for each call; not owned
  const void* thread;  // which replays it; others may have recorded calls replayed meanwhile
};

// The head of the call that arrived last.
struct IncomingCall {
  static constexpr u32 kNotAllowed = ~0u;

  bool put_back;           // the next who asks for a name gets this one
  SharedValue<bool> left;  // the function for any name has returned without asking for it
  bool unread;             // its values have not been asked for
  bool silent;             // its caller awaits no answer
  bool next_begun;         // the mark of another call has ended this one
  u32 name_length;
  u32 allowed_length;  // of the name as the logon handler has seen it
  u32 told;            // which parts of its caller's identity the head has told
  VEM_UC name[512];    // without a terminator
};

// What is under way, as dialogue.h explains.
struct OpenCalls {
  u32 awaited;  // replies to this side's calls
  u32 owed;     // answers to the partner's, from when their names have been read
  // The next three are set back without the turn, when a function has returned.
  SharedValue<u32> functions;  // installed ones at work on them, inside one another
  SharedValue<u32> served;     // by the innermost function: so many were owed when it began
  SharedValue<ThrId> thread;   // which runs the innermost one or a callback, or has begun the call
  bool answer_leaves;          // its end may still be held back by the transport
  bool judging;
  bool receiving;
  bool taking_reply;  // that message is, or the last one was, the reply to a call of this side's
  bool composing;
  bool awaits_confirmation;  // of a transaction
};

// What else the two sides have told each other, wished for or agreed to.
struct ToldOptions {
  ClientId client_id;
  VEM_UC enqueue_key[34];
  OwnedBytes object_ids;  // 16 bytes each
  u32 handshake_received;
  u32 compression_level;
  bool wide_area;
  bool exclusive;  // a registered server that stays with its caller
  u8 xml_options;
};

struct ItsStream;

struct ZopCntl : ToldOptions {
  SharedValue<bool> in_use;
  Turn turn;
  SharedValue<bool> traced;
  SharedValue<bool> follows_wish;  // traces or statistics that only the partner has asked for
  ConnectionState state;
  SharedValue<IoCode> error_state;  // once set, every further operation answers it
  OwnedText reason;                 // the message that came with it; may be empty
  SharedValue<ThrId> owner;
  IoBuffer io;
  ZopCallStatistics statistics;

  ZOP_HANDLE handle;
  SharedValue<u32> serial;  // tells this connection from earlier ones with the same handle
  ConnectionType type;
  ConnectionType driver_id;
  ZopDriverBlock driver;
  bool transport_left;  // for the thread that is still in it to close, behind the connection's end
  ConversationId conversation_id;
  u32 group_key;
  VEM_UC role;
  VEM_UC destination[128];
  u32 destination_length;
  ZOP_HANDLE outer_handle;  // not 0: this connection stands in for that one
  bool has_uuid;
  Uuid uuid;

  VEM_UC own_kind[2];  // as PartnerIdentity::kind
  VEM_UC own_release[5];
  CodePage own_code_page;
  PartnerFormat format;
  ConversionOptions conversion;
  PartnerIdentity partner;
  LogonData logon;
  LogonOptions logon_options;
  ZOP_ON_LOGON logon_handler;

  // What was asked for at the open or agreed later.
  u32 handshake_sent;
  bool no_compression;
  bool layout_variant;
  bool full_lengths;  // structures travel with the padding behind their last field
  bool load_balanced;
  bool language_code_page;  // the partner's code page follows from the logon language
  bool qap_protected;
  bool trace_requested;  // by a registered server itself, so it outlasts a caller's wish
  bool driver_flag;
  bool switches[3];
  VEM_UC option[2];
  i32 idle_timeout_s;     // sent with the first call
  bool front_end_wanted;  // by this side, so the partner may have it started here
  bool remote_front_end;
  u32 front_end_mode;  // 1: shown; 2: hidden after each answer

  // The call under way.
  OpenCalls calls;
  u32 calls_read;    // of all callers, which tells one from the next
  i32 wait_timeout;  // of the next listen, for the driver
  u32 listen_count;  // since something last arrived
  bool scramble_values;
  bool secret_call;  // no value of it may stand in a trace
  SecretFilter dump_filter;
  IncomingCall incoming;
  UnitOfWork unit;
  DeltaHead delta;

  ITAB_H queue;  // output that is kept back
  ItsStream* queue_stream;
  OwnedBytes scratch;
  OwnedBytes type_information;  // the last type description received, where a front end asks for it
  void* object_table;
  void* object_call;

  AttachedContext attached;
  const void* handler_thread;   // which tells the program of the end
  bool free_behind_handler;     // another thread leaves that to it
  ZOP_ON_HANDLE free_callback;  // the library's own
  void* free_argument;
};
