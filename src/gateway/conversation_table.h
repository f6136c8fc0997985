// conversation_table.h
// The process's conversations with gateways, found by their ids.
//
// An entry belongs to one thread at a time, which reads and writes its fields without a lock. It
// owns its connection, but for a passed conversation, which borrows its registration's. STIDEAL
// (register_program.h) ends both, once: from then on the entry may be another thread's.
#pragma once

#include <memory>

#include "base/secret_bytes.h"
#include "gateway/appc_header.h"
#include "gateway/cpic_codes.h"
#include "platform/clocks.h"

struct QAP_HDL;

enum QapMode : u8 { kQapModeOff = 0, kQapModeOn = 1, kQapModeNotSet = 2 };
enum CpicQapRole : u8 { kQapRoleNotSet = 0, kQapInitiator = 1, kQapAcceptor = 2 };
enum QapState : u32 { QAP_ENABLED = 1, QAP_OFF = 2 };

// How a conversation is to be protected. Callers hand in records of this layout.
struct CpicQapData {
  static constexpr u32 kMaxText = 256;
  u8 version = 1;
  u8 unused_1 = 0;
  VEM_UC partnername[kMaxText + 1] = {};
  VEM_UC myname[kMaxText + 1] = {};
  VEM_UC lib[kMaxText + 1] = {};
  u8 mode = kQapModeNotSet;
  u8 qop = 0;  // quality of protection; 0: not set
  u8 role = kQapRoleNotSet;
  u8 unused_2 = 0;
};
static_assert(sizeof(CpicQapData) == 1548 && offsetof(CpicQapData, mode) == 1544);

// The first send after a receive is held, so that it can leave with the next receive.
enum CpicBufferState : u32 {
  CPIC_BUFFER_DISABLED = 0,
  CPIC_BUFFER_EMPTY = 1,  // the next send will be held
  CPIC_BUFFER_DEACT = 2,  // nothing is held until the next receive
  CPIC_BUFFER_DATA2 = 3,  // held data is on its way, more follows
  CPIC_BUFFER_FLUSH = 4,  // held data is on its way
  CPIC_BUFFER_DATA = 5,   // a send is held
};

enum CpicState : u32 {
  kStateNormal = 0,
  kStateReceived = 1,  // accepted, and has received since
  kStateAccepted = 2,  // must receive first
  kStateRegistration = 3,
};

enum CpicRegState : u32 {
  REG_NOT_USED = 0,
  REG_INIT = 1,
  REG_WAITING = 2,
  REG_RUNNING = 3,
  REG_SECU_ERROR = 4,
  REG_NOREG_ERROR = 5,
};

// What a receive reports beside its data.
struct CpicReceiveResults {
  u32 data_received = CM_NO_DATA_RECEIVED;
  u32 status_received = CM_NO_STATUS_RECEIVED;
  u32 request_to_send = CM_REQ_TO_SEND_NOT_RECEIVED;
  u32 rc = CM_OK;
};

struct CpicConv {
  // Requests are built in the first kBufferSize bytes of `buffer`. Answers arrive behind them, so
  // that half an answer, held data and the next request never meet.
  static constexpr u32 kBufferSize = 34476;
  static constexpr u32 kInboxSize = appc::kLongestHeader + appc::kMaxBlock;
  u8* header() const { return buffer.get() + appc::kHeaderRoom; }
  u8* data() const { return header() + appc::kHeaderLength; }
  u8* inbox() const { return buffer.get() + kBufferSize; }

  // Set by claim_conversation_id alone.
  u8 convid[appc::kIdLength] = {' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
  u8 in_use = 0;
  u8 protocol = 0;  // an appc::Protocol
  u32 state = kStateNormal;
  VEM_UC rem_code_page[4] = {};  // the partner's, when the gateway has told it

  // The connection.
  std::unique_ptr<VEM_UC[]> gwhost;  // set by remember_gateway
  std::unique_ptr<VEM_UC[]> gwserv;
  i32 ni_hdl = -1;   // for writing
  i32 ni_hdl2 = -1;  // for reading; the same but after the old connect
  u8 gw_version = appc::kOwnVersion;
  i32 hdr_len = 0;  // of that version
  u16 conn_idx = appc::kNoIndex;
  i32 connect_timeout = 0;
  SecretBytes buffer;  // made by provide_buffer

  // Waiting.
  u8 own_timeout = 0;  // 1: `timeout` counts in place of the thread's
  i32 timeout = 0;
  u32 timeouts = 0;               // in a row, of the interrupted call
  u8 interrupted_fn = 0;          // the call that ran out of time and is to be repeated
  bool send_interrupted = false;  // that call was a send whose data has left
  i32 hdr_received = 0;           // bytes of an answer that came before the time ran out
  u8 canceled = 0;                // a cancel has been announced and not yet confirmed

  // The ends of longer waits.
  platform::Deadline receive_end = -1;  // of the receive under way
  // Of a handshake, which may go on in the next receive. Any limit is also the mark that one does.
  platform::Deadline handshake_end = -1;
  platform::Deadline call_end = -1;  // of a call that closes the connection when it is late

  bool is_answered = false;        // nothing has been sent since the gateway's last answer
  bool may_close_at_once = false;  // closing can destroy nothing that the partner waits for

  // Sending.
  u32 buffer_state = CPIC_BUFFER_EMPTY;
  u32 held_length = 0;  // bytes at data()
  u32 async_sends = 0;  // since the last answer

  // What has arrived beyond what a receive asked for, protected or not. It lies at data() or in
  // qap_gathered.
  const u8* qap_rbuf = nullptr;
  u32 qap_offset = 0;
  u32 qap_remaining = 0;
  CpicReceiveResults qap_results;  // go with its last piece

  // Registrations, and conversations passed to them.
  u32 reg_state = REG_NOT_USED;
  i32 reg_hook = -1;  // table index of the registration
  u8 reg_own = 0;     // 1: the registration ends with this conversation
  u8 gw_lost = 0;     // 1: no request may be sent any more

  // Protection.
  QAP_HDL* qap_hdl = nullptr;
  u32 qap_state = QAP_OFF;
  SecretBytes qap_gathered;               // data of one receive from before and after a handshake
  u32 qap_gathered_length = 0;            // while that handshake lasts
  std::unique_ptr<CpicQapData> qap_data;  // there while the entry is in use

  i32 trace_raw = 0;
  i32 trace_appchdr = 0;
};

// ---- The thread's record ---------------------------------------------------------------------
struct CpicThreadGlob {
  i32 connect_timeout;  // ms, for the conversations that the thread opens
  i32 timeout;          // ms, for receives; -1 waits without limit
  i32 last_idx;         // the entry found or taken last, or -1
};
CpicThreadGlob* STIGetGlob();                     // needs no memory: never null
void CpicThreadGlobFree(CpicThreadGlob* record);  // the calling thread starts afresh

// ---- The table -------------------------------------------------------------------------------
// Makes the table unless it exists; its size never changes. 0 or 26; the second also 19.
u32 STIAllocConvMem(i32 count);
u32 VEM_CMMAXCONV(i32 count);

// Takes the first free entry, with the settings of the layer and the calling thread. 0 or 20.
u32 STINewConv(const VEM_UC* caller, i32* index);

// Frees an entry and its memory. It closes no connection.
void STIInitConv(CpicConv* conv);

// Null when no conversation has that id; with report 1 that is recorded as an error.
CpicConv* STISearchConv(const u8* conversation_id, u8 report);

// Whether a conversation has that id already. With report 1 that is recorded as an error.
bool STICheckDupConv(const VEM_UC* gwhost, const VEM_UC* gwserv, const u8* conversation_id,
                     u8 report);

// Whether the call (cpic_fn) may run now: 0, 20 while another call is to be repeated, 25 while an
// accepted conversation has yet to receive. rc may be null.
u32 STIR3LocCheckState(const u8* conversation_id, u8 function, CpicConv* conv, u32* rc);

const VEM_UC* STIBufStateName(u32 state, VEM_UC* buffer);  // room for 32 units

namespace cpic {

i32 conversation_count();              // entries of the table; -1 while there is none
CpicConv* conversation_at(i32 index);  // null outside the table
i32 index_of(const CpicConv* conv);
i32 conversations_in_use();
void free_conversation_table();  // only when no other thread can call

// Gives an entry its id, by which it is found from then on. False when the id is blank or another
// entry has it; the check and the change are one step.
[[nodiscard]] bool claim_conversation_id(CpicConv* conv, const u8* conversation_id);

// Both answer 0, or 26 with the lack of memory recorded; the entry stays in use.
[[nodiscard]] u32 provide_buffer(CpicConv* conv);
[[nodiscard]] u32 remember_gateway(CpicConv* conv, const VEM_UC* host, const VEM_UC* service);

void set_buffer_state(const VEM_UC* caller, CpicConv* conv, u32 state);  // and traces it

// Tells any thread whether the conversation that the entry held has ended since.
class EntryWatch {
 public:
  explicit EntryWatch(const CpicConv* conv);
  bool released() const;

 private:
  i32 index_;
  u32 resets_;
};

}  // namespace cpic
