// network_records.h
// The codes, constants and records that the whole network room shares. A handle is the index of an
// NiHdlRec in one table; everything the layer knows of a connection stands in that record and, when
// the handle is buffered, in its extension.
//
// Addresses and ports are in network byte order unless a name says otherwise. Time-outs are in
// milliseconds, -1 waits without limit. Operations answer 0 or a negative NiCode.
//
// Locks are taken in this order: start/stop, handles, buffered handles; host cache before service
// cache; a record's own lock after them. None is held while waiting for a socket or a name.
#pragma once

#include <atomic>
#include <bit>
#include <memory>

#include "platform/error_numbers.h"
#include "platform/lock.h"
#include "platform/types.h"
#include "trace/trace.h"

using NiHandle = i32;
constexpr NiHandle kNoHandle = -1;
constexpr i32 NI_BLOCK = -1;  // the time-out without limit

// ---- Byte order ------------------------------------------------------------------------------
constexpr u16 NiHtons(u16 value) {
  if constexpr (std::endian::native == std::endian::big) return value;
  return static_cast<u16>(value << 8 | value >> 8);
}
constexpr u32 NiHtonl(u32 value) {
  if constexpr (std::endian::native == std::endian::big) return value;
  return u32{NiHtons(static_cast<u16>(value))} << 16 | NiHtons(static_cast<u16>(value >> 16));
}
constexpr u16 NiNtohs(u16 value) { return NiHtons(value); }
constexpr u32 NiNtohl(u32 value) { return NiHtonl(value); }
constexpr u32 kLoopbackAddress = NiHtonl(0x7F000001);

// ---- Codes -----------------------------------------------------------------------------------
// Those from -90 on come from routers and are passed on unchanged.
enum NiCode : i32 {
  NIEINTERN = -1,
  NIEHOST_UNKNOWN = -2,
  NIESERV_UNKNOWN = -3,
  NIESERV_USED = -4,
  NIETIMEOUT = -5,
  NIECONN_BROKEN = -6,
  NIETOO_SMALL = -7,
  NIEINVAL = -8,
  NIEWAKEUP = -9,
  NIECONN_REFUSED = -10,
  NIEPING = -11,
  NIECONN_PENDING = -12,
  NIEVERSION = -13,
  NIEMYHOSTNAME = -14,
  NIENOFREEPORT = -15,
  NIEMYHOST_VERIFY = -16,
  NIEQAP_FAILURE = -17,
  NIEOPCODE = -18,
  NIEQUE_FULL = -19,
  NIETOO_BIG = -20,
  NIEACCEPT = -21,
  NIEPASSED = -22,
  NI_NO_ANSWER = -23,  // that of a partner to a ping, or of a name server, never came
  NI_ALREADY = -24,    // already started, or not started
  NIEROUT_HOST_UNKNOWN = -90,
  NIEROUT_SERV_UNKNOWN = -91,
  NIEROUT_CONN_REFUSED = -92,
  NIEROUT_INTERN = -93,
  NIEROUT_PERM_DENIED = -94,
  NIEROUT_CONN_BROKEN = -95,
  NIEROUT_VERSION = -96,
  NIEROUT_CANCELED = -97,
  NIEROUT_SHUTDOWN = -98,
  NIEROUT_INFO_DENIED = -99,
  NIEROUT_OVERFLOW = -100,
  NIEROUT_TALKMODE = -101,
  NIEROUT_NOCLIENT = -102,
  NIEROUT_QAP_FAILURE = -104,
};

constexpr i32 kNiVersion = 37;
constexpr VEM_UC kNiComponent[] = u"NI (network interface)";

// ---- Sockets ---------------------------------------------------------------------------------
constexpr u32 NI_FD_SETSIZE = 16384;  // sockets in a set, and the largest handle table

struct SI_SOCK {
  i32 socket = -1;
  u32 family = 0;      // 1 local, 2 IPv4, 23 IPv6
  u32 type = 0;        // 1 stream, 2 datagram, 3 raw
  i32 last_error = 0;  // of the last failed call on this socket, as error_numbers.h has it
};

// The used part is sorted and holds no socket twice.
struct SI_FD_SET {
  u32 count;
  i64 sockets[NI_FD_SETSIZE];
};

// ---- Handles ---------------------------------------------------------------------------------
enum NiState : u32 {
  NI_FREE = 1,
  NI_INITIAL = 2,
  NI_CONN_WAIT = 3,
  NI_CONNECTED = 4,
  NI_LISTEN = 5,
  NI_DG_UNCONNECTED = 6,
};

enum NiTalkMode : u8 { MESG_IO = 0, RAW_IO = 1, ROUT_IO = 2 };

// Whether an answer to a ping is awaited, and by which check.
enum NiPingState : u32 {
  NI_PING_IDLE = 0,
  NI_PING_SINGLE = 1,   // the reader is told of the answer
  NI_PING_COUNTED = 2,  // NiCheck2 collects the answers
};

// Bits of NiHdlRec::flags.
constexpr u32 NI_SINGLE_READ = 1;
constexpr u32 NI_BLOCKING = 2;       // blocking mode of the socket
constexpr u32 NI_PARTNER_LOCAL = 4;  // the partner runs on this host

constexpr u32 NI_KIND_STREAM = 257;
constexpr u32 NI_KIND_DATAGRAM = 258;
constexpr u32 NI_KIND_LOCAL_STREAM = 1025;

struct NiHdlRec;
struct NiBufExt;
struct NiBufOps;
struct NiBufPacket;
struct NiPassInfo;

// A handle that may have been closed, and its number given to another connection, since it was
// remembered. resolve() answers null then.
struct NiHdlRef {
  NiHandle hdl = kNoHandle;
  u64 creation = 0;
  static NiHdlRef to(const NiHdlRec* rec);
  NiHdlRec* resolve() const;
};

// What a handle's owner knows of its connection. Cleared for each use of the record.
struct NiConnection {
  SI_SOCK sock;  // changed with network::install_socket only
  u32 conn_kind;

  // The message being read and the one being written: what is still missing of the 4-byte length
  // header and of the body.
  u32 bytes_to_read;
  u8 hdr_to_read;
  u8 hdr_in[4];
  u32 bytes_to_write;
  u8 hdr_to_write;
  u8 hdr_out[4];
  NiBufPacket* held_input;  // plain: what has come of a message that began like a control message
  bool ping_was_cut;        // the last NiICheckEx ended within its message
  bool has_range_port;      // the local port was found by a search

  // What a reader and a writer share, under NiHdlRec::lock.
  NiBufPacket* control_rest;  // of a control message, with its length (control_output.h)
  u32 ping_state;             // NiPingState
  u32 ping_pending;

  u32 flags;
  u32 peer_version;

  NiBufExt* buf_ext;  // null: not buffered
  i32 (*accept_init)(NiHdlRec* rec);
  const NiBufOps* buf_ops;

  NiHdlRef accepted;      // on a listening handle: accepted and not yet collected
  NiPassInfo* pass_info;  // sockets being handed over from another process
  u32 peer_addr;
  u16 peer_port;
  SI_SOCK local_sock;

  // Those of the output belong to who has taken it, else they are under the lock.
  u32 out_octets;
  u32 in_octets;
  u32 out_msgs;
  u32 in_msgs;
  i64 start_time;
};

// Aligned to a cache line, as neighbours belong to different threads.
struct alignas(64) NiHdlRec : NiConnection {
  // What any thread may look at.
  std::atomic<u32> state;     // NiState
  std::atomic<u64> creation;  // a number of its own for each use of a record
  std::atomic<u8> trace_all;  // 1: this handle's lines are written from trace level 1 on

  platform::Lock lock;
  // Not 0 while a message of the application is being written: about the bytes that are missing.
  // Leaves 0 only under the lock.
  std::atomic<u32> output_taken;
  std::atomic<bool> has_control_rest;  // spares a reader the lock
  std::atomic<bool> input_ended;       // by a shutdown, after which this system would still deliver
  // platform::fork_count() of the time when this process got the socket for itself; 0 when another
  // process has it, too, since a hand-over.
  std::atomic<u32> own_since;
  std::atomic<u32> calls;  // that work on the record, and a closing (network::HandleInUse)

  bool in_use() const { return state.load(std::memory_order_acquire) > NI_FREE; }
};

// The table stays where it is for the life of the process, so that a late look at a handle that was
// closed finds a free record and never freed memory.
extern NiHdlRec* const nitab;
extern std::atomic<i32> ni_max_hdls;  // records that the layer was started with

inline NiHdlRec* NiHdlToRec(NiHandle hdl) { return hdl == kNoHandle ? nullptr : &nitab[hdl]; }
inline NiHandle NiRecToHdl(const NiHdlRec* rec) {
  return rec == nullptr ? kNoHandle : static_cast<NiHandle>(rec - nitab);
}
inline bool handle_is_in_use(NiHandle hdl) {
  return hdl >= 0 && hdl < ni_max_hdls && nitab[hdl].in_use();
}

// Raised whenever any record's socket changes: whoever keeps sockets of handles compares it.
extern std::atomic<u32> ni_socket_changes;

// ---- Masks, parameters, thread record --------------------------------------------------------
// A set of handles: handle h is bit h % 32 of word h / 32; hdl_count is the number of bits set.
struct NI_MASK_T {
  u32 hdl_count;
  u32 words[NI_FD_SETSIZE / 32];
};

// How the value of a parameter record is passed or returned.
enum NiParamType : u8 {
  NI_TYPE_I16 = 1,
  NI_TYPE_I32 = 2,
  NI_TYPE_U32 = 3,
  NI_TYPE_I16_ALSO = 4,
  NI_TYPE_U16 = 5,
  NI_TYPE_BYTE = 6,
  NI_TYPE_SWITCH = 7,
  NI_TYPE_BYTE_ALSO = 8,
  NI_TYPE_POINTER_SIZED = 9,
  NI_TYPE_TEXT = 10,
  NI_TYPE_REFERENCE = 11,
  NI_TYPE_FUNCTION = 12,
  NI_TYPE_ADDRESS = 13,
};

struct NI_PARAM_T {
  u8 param;
  u8 type;
  union {
    i16 as_i16;
    u16 as_u16;
    i32 as_i32;
    u32 as_u32;
    u8 as_byte;
    u64 as_u64;
    void* as_pointer;
    VEM_UC* as_text;
  };
};

// One for each thread that uses the layer. The texts are results that stay good until the thread's
// next call of the same function.
struct NiThreadRecord {
  // The mask this thread translated last, the sockets it stood for (allocated at the first select),
  // and ni_socket_changes at that time.
  NI_MASK_T last_mask;
  std::unique_ptr<SI_FD_SET> last_fds;
  u32 last_socket_changes;

  NiHdlRef nidg_hdl;    // the thread's bound datagram handle
  NiHdlRef dgsend_hdl;  // and the one it sends with
  u8 dg_buf[1024];
  VEM_UC sec_str[256];
  VEM_UC host_str[64];
  VEM_UC serv_str[32];
  VEM_UC adr_str[28];
};

// ---- Routes ----------------------------------------------------------------------------------
// The header of a route through routers, as it travels; numbers are big-endian.
constexpr u32 NI_ROUTE_AREA = 10000;
struct NI_ROUTE {
  char tag[9];  // "NI_ROUTE"
  u8 route_version;
  u8 ni_version;
  u8 hops;
  u8 talkmode;
  u8 reserved[2];
  u8 hops_left;
  u8 used[4];                // bytes of the hop area in use
  u8 next[4];                // offset of the next hop
  char area[NI_ROUTE_AREA];  // a hop is host, service and password, each with its zero byte
};
static_assert(sizeof(NI_ROUTE) == 10024);

// ---- Packets and the buffered layer ----------------------------------------------------------
constexpr i32 NIBUF_MAXALLOC = 0x800000;

enum NiPacketKind : u32 { NI_PACKET_OWN = 0, NI_PACKET_DUPLICATE = 1, NI_PACKET_WRAPPED = 2 };

// Takes a packet whose last reference was dropped; gets the address of the variable that holds it.
using NiBufRelease = void (*)(NiBufPacket** packet);
using NiBufAllocFunc = i32 (*)(NiBufPacket** packet, i32 length, const VEM_UC* label);

struct NiBufPacket {
  u8* data;  // what is left of the content, inside the area that start and size give
  i32 len;
  u8* start;
  i32 size;
  NiPacketKind kind;
  u16 ref_count;
  u8 talkmode;  // of waiting output: how it is to be written
  NiBufRelease release;
  NiBufPacket* base;  // of a duplicate: the packet whose area it shares
  NiBufPacket* next;  // in a queue: the one that came after it
  u64 user_data;
};

// What a buffered handle does in place of the plain operations.
struct NiBufOps {
  void (*close)(NiBufExt* ext);
  i32 (*read)(NiBufExt* ext, void* buffer, i32 size, i32 timeout, i32* read);
  i32 (*write)(NiBufExt* ext, const void* buffer, i32 length, i32 timeout, i32* written);
  i32 (*get_param)(NiBufExt* ext, NI_PARAM_T* param);
  i32 (*set_param)(NiBufExt* ext, NI_PARAM_T* param);
  // direction 1: something to read (count: bytes waiting); 2: can write (count: bytes queued).
  i32 (*check)(NiBufExt* ext, i32 timeout, u32* count, i32 direction);
};

// ---- Reporting -------------------------------------------------------------------------------
namespace network {

struct FailedCall {
  const VEM_UC* name = nullptr;
  i32 error = 0;
  u8 log = 0;  // 1: also a line in the log
};

// Records a failure in the thread's error information, with the code's text and a formatted detail,
// and answers the code. Leaves the record alone when it already holds this code from this layer, so
// that the first cause survives, and when the secure layer has reported its own failure.
// Placeholders in the code's text come out as "?": whoever can fill them puts the text in anew with
// ErrReplace(ERR_FLD_ERROR, NiTxt(code), ...).
i32 record_failure_unchecked(const VEM_UC* module, int line, i32 code, FailedCall call,
                             const VEM_UC* detail_format, ...);
template <class... A>
i32 record_failure(const VEM_UC* module, int line, i32 code, FailedCall call, Format<A...> detail,
                   A... arguments) {
  return record_failure_unchecked(module, line, code, call, detail, arguments...);
}

// The record of a handle, or null (with a trace line that names the caller and the failure
// recorded) when the number is outside the table or not in use.
NiHdlRec* valid_record(const VEM_UC* caller, NiHandle hdl);

}  // namespace network

// All need kTraceModule in the file, as trace/trace.h has it.
#define NI_FAILURE(code, ...) network::record_failure(kTraceModule, __LINE__, code, {}, __VA_ARGS__)
#define NI_CALL_FAILURE(code, call_name, call_error, ...) \
  network::record_failure(kTraceModule, __LINE__, code, {call_name, call_error}, __VA_ARGS__)

#define NI_OUT_OF_MEMORY(caller) NI_FAILURE(NIEINTERN, u"%s: malloc failed", caller)

// NI_FAILURE whose detail is also an error line in the trace.
#define NI_TRACED_FAILURE(code, ...)      \
  [&] {                                   \
    TRACE_ERROR(__VA_ARGS__);             \
    return NI_FAILURE(code, __VA_ARGS__); \
  }()

// A line about a handle: level 2, or 1 when the handle's own trace is on.
#define NI_TRACE(rec, ...) TRACE((rec) != nullptr && (rec)->trace_all != 0 ? 1 : 2, __VA_ARGS__)
