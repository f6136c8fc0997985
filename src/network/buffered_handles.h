// buffered_handles.h
// What a handle has when it is buffered: whole messages read ahead, output that waits for the
// socket, and the connection's first error, kept until the caller asks. The public calls on such a
// handle go through buf_ops to output_queue.h, buffered_input.h and buffered_select.h.
//
// An extension belongs to the thread that works on the handle. Only the list of all of them has a
// lock, network::buffered_handles_lock.
#pragma once

#include "network/message_packets.h"
#include "platform/lock.h"

enum NiBufState : u32 {
  NIBUF_OFF = 0,        // only while the extension is made or removed
  NIBUF_CONN_WAIT = 1,  // routers are setting up the way to the partner
  NIBUF_OK = 2,
  NIBUF_ERR = 3,        // the connection failed
  NIBUF_ACCEPTING = 4,  // a connection handed over by another process is being received
  NIBUF_SENDING = 5,    // has a name only
};

// Parameters of a buffered handle, beside those of handle_settings.h. NIBUF_HEAP_LIMIT is one of
// the whole layer.
enum NiBufParam : u8 {
  NIBUF_TALKMODE = 0,
  NIBUF_QUEUE_MARK = 3,  // set: mark the queued output; get: 0 none queued, 1 queued, 2 none moved
  NIBUF_ALLOC_FUNC = 4,
  NIBUF_QUEUE_MAX = 5,   // messages that may wait
  NIBUF_QUEUE_WARN = 6,  // free places at or below which queueing answers NIEQUE_FULL
  NIBUF_MAX_MESSAGE = 8,
  NIBUF_HEAP_LIMIT = 100,
};

// Operations of another component that sees the messages of a connection first. Each may be null.
struct NiBufFilterOps {
  void (*close)(void* context);
  // NIEINVAL: not a parameter of the filter. NIEQAP_FAILURE from set: the layer handles it, but a
  // talk mode only comes into force with the end of the handshake.
  i32 (*get_param)(void* context, NI_PARAM_T* param);
  i32 (*set_param)(void* context, NI_PARAM_T* param);
  // Input: 0 replaces the message by *out; NIEOPCODE consumes it, and *out goes to the partner.
  i32 (*input)(void* context, const void* data, i32 length, void** out, i32* out_length);
  // Output: *out is written in the message's place. Without *consumed the message is offered again.
  i32 (*output)(void* context, const void* data, i32 length, void** out, i32* out_length,
                u8* consumed);
};
struct NiBufFilter {
  void* context = nullptr;
  const NiBufFilterOps* ops = nullptr;
};

struct NiBufExt {
  NiBufState bufstat = NIBUF_OFF;
  NiHdlRec* hdl = nullptr;
  NiBufExt* list_next = nullptr;  // older
  NiBufExt* list_prev = nullptr;  // newer

  // How messages are read and written now, and again after the handshakes in progress: the layer's
  // own talks with the partner, which hold the user's output back.
  u8 talkmode = MESG_IO;
  u8 saved_talkmode = MESG_IO;
  u8 handshake = 0;

  network::HeldPacket in_buf;     // the message being read
  network::HeldPacket in_ready;   // a complete message for the reader
  network::PacketQueue in_later;  // those that came behind it while a hand-over had to go on
  bool event = false;  // in place of one: a connection to be collected, or an answered keep-alive
  NiBufPacket reader = {};  // while NiBufRead waits: its caller's buffer, in_buf if a message fits

  // In ERR: what ended the connection, with the thread's error record of that moment, until the
  // user has been told.
  i32 error_code = 0;
  network::HeldPacket error_record;

  // What waits to be written, oldest first. Ready packets go to the socket as they are, and the
  // first of them may be partly written; user packets follow when no ready one is left.
  network::PacketQueue ready_out;
  network::PacketQueue user_out;
  bool out_marked = false;  // nothing was written since the user set the mark
  u32 queue_max = 0;
  u32 queue_warn = 0;

  u32 max_msg_len = NIBUF_MAXALLOC;
  NiBufAllocFunc allocfunc = NiBufAlloc;
  NiBufFilter filter;
  NiHdlRef pass_hdl;  // being handed to another process over this connection

  // Within one select: the next handle involved, and what the caller asked for.
  NiBufExt* sel_next = nullptr;
  bool sel_read = false;
  bool sel_write = false;

  bool has_output() const { return !ready_out.empty() || !user_out.empty(); }
  // Whether some of it waits for nothing but the socket.
  bool wants_to_write() const {
    return !ready_out.empty() || (!user_out.empty() && handshake == 0);
  }
  // The mode of what the user writes now.
  u8 user_talkmode() const { return handshake > 0 ? saved_talkmode : talkmode; }
  bool holds_messages() const { return in_buf || in_ready || has_output(); }  // or a part of one
  // Whether the reader gets an answer at once: a message, an event or the connection's error.
  bool has_input() const { return in_ready || event || bufstat == NIBUF_ERR; }
};

extern const NiBufOps kBufferedOps;

// Makes a handle buffered. On a listening handle the accepted ones will be, too.
i32 NiBufHdlInit(NiHdlRec* rec);
void NiBufClose(NiBufExt* ext);  // makes it plain again; releases what still waits

// Also releases queues and input when the state becomes OFF.
void NiBufSetStat(NiBufExt* ext, NiBufState state);

// Notes a failure and answers its code: the first one is kept for the user and ends the connection.
// NIEPING is no failure but an event for the reader.
i32 NiBufErr(NiBufExt* ext, i32 code);

// 0 when the handle can be read (mode 1) or written (mode 2), else the event's or the kept error's
// code; the error becomes the thread's error record.
i32 NiBufCheckErr(NiBufExt* ext, i32 mode);

// Parameters; without extension those of the layer. NIEINVAL without an error record: not one here.
i32 NiBufSetParam(NiBufExt* ext, NI_PARAM_T* param);
i32 NiBufGetParam(NiBufExt* ext, NI_PARAM_T* param);

NiBufFilter* NiBufFilterSlot(NiHandle hdl);  // null for a handle that is not buffered
u32 NiBufQueueLen(const NiBufExt* ext);      // user packets that wait

namespace network {

extern platform::Lock buffered_handles_lock;
extern NiBufExt* buffered_handles GUARDED_BY(buffered_handles_lock);  // the newest

// For a handle in NIBUF_ERR: as NiBufCheckErr, but the next call can still be told, too.
i32 show_error(const NiBufExt* ext);

}  // namespace network
