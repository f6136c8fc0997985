#include "network/buffered_handles.h"

#include <new>

#include "network/buffered_input.h"
#include "network/buffered_select.h"
#include "network/handle_settings.h"
#include "network/message_framing.h"
#include "network/network_calls.h"
#include "network/network_settings.h"
#include "network/output_queue.h"
#include "trace/error_record_exchange.h"

using network::give_number;
using network::number_in;

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";

const VEM_UC* state_name(NiBufState state) {
  static constexpr const VEM_UC* kNames[] = {u"OFF", u"CONN_WAIT", u"OK",
                                             u"ERR", u"ACCEPTING", u"SENDING"};
  return state < std::size(kNames) ? kNames[state] : u"???";
}

void link(NiBufExt* ext) {
  const platform::LockGuard guard(network::buffered_handles_lock);
  ext->list_prev = nullptr;
  ext->list_next = network::buffered_handles;
  if (ext->list_next != nullptr) ext->list_next->list_prev = ext;
  network::buffered_handles = ext;
}

void unlink(NiBufExt* ext) {
  const platform::LockGuard guard(network::buffered_handles_lock);
  (ext->list_prev != nullptr ? ext->list_prev->list_next : network::buffered_handles) =
      ext->list_next;
  if (ext->list_next != nullptr) ext->list_next->list_prev = ext->list_prev;
}

void release_packets(NiBufExt* ext) {
  ext->ready_out.clear();
  ext->user_out.clear();
  ext->in_buf.reset();
  ext->in_ready.reset();
  ext->in_later.clear();
  TRACE(2, u"NiBufSetStat: Freed out-queue (hdl %d, heap %u)\n", NiRecToHdl(ext->hdl),
        network::packet_heap().used);
}

// Callers rely on: the user is told once why the connection ended; after that it is NIEINTERN.
i32 deliver_error(NiBufExt* ext) {
  const i32 code = network::show_error(ext);
  ext->error_code = 0;
  ext->error_record.reset();
  return code;
}

// ---- Parameters ------------------------------------------------------------------------------
i32 set_talkmode(NiBufExt* ext, u32 mode, bool later) {
  if (mode > ROUT_IO) {
    TRACE_ERROR(u"NiBufSetParam: invalid talkmode (%d)", mode);
    return NI_FAILURE(NIEINVAL, u"NiBufSetParam: invalid talkmode");
  }
  // The layer's own messages in a handshake are framed, whatever the user's are.
  later = later || ext->handshake > 0;
  (later ? ext->saved_talkmode : ext->talkmode) = static_cast<u8>(mode);
  TRACE(2, u"NiBufSetParam: hdl %d, set %s talkmode %s\n", NiRecToHdl(ext->hdl),
        later ? u"save" : u"", talk_mode_name(static_cast<u8>(mode)));
  return 0;
}

i32 set_buffering(NiBufExt* ext, u32 value) {
  if (value > 1) {
    TRACE_ERROR(u"NiBufSetParam: invalid bufstat (%d)", value);
    return NI_FAILURE(NIEINVAL, u"NiBufSetParam: invalid bufstat");
  }
  if (value == 0 && ext->bufstat != NIBUF_ERR && ext->holds_messages()) {
    // Without what is read or written of a message, all that follow would be misread.
    TRACE_ERROR(u"NiBufSetParam: hdl %d still holds messages", NiRecToHdl(ext->hdl));
    return NI_FAILURE(NIEINVAL, u"NiBufSetParam: handle holds messages");
  }
  TRACE(2, u"NiBufSetParam: hdl %d, bufstat %d\n", NiRecToHdl(ext->hdl), value);
  if (value == 0) {
    NiBufClose(ext);
  } else {
    NiBufHdlInit(ext->hdl);  // says that the handle is buffered already
  }
  return 0;
}

}  // namespace

NiBufExt* network::buffered_handles = nullptr;
platform::Lock network::buffered_handles_lock = {};

i32 network::show_error(const NiBufExt* ext) {
  const i32 code = ext->error_code;
  if (code == 0) {
    TRACE_ERROR(u"NiBufCheckErr: Buffer hdl %d in stat err without errinfo", NiRecToHdl(ext->hdl));
    return NI_FAILURE(NIEINTERN, u"NiBufCheckErr: Buffer in stat err without errinfo");
  }
  if (const NiBufPacket* const record = ext->error_record.get()) {
    ErrCpTo(reinterpret_cast<const VEM_UC*>(record->data),
            static_cast<u32>(record->len) / sizeof(VEM_UC));
  } else {
    NiErrSet(code);
  }
  TRACE(3, u"NiBufCheckErr: Setting errinfo from buffer hdl %d (rc=%d)\n", NiRecToHdl(ext->hdl),
        code);
  return code;
}

const NiBufOps kBufferedOps = {
    .close = NiBufClose,
    .read = NiBufRead,
    .write = NiBufWrite,
    .get_param = NiBufGetParam,
    .set_param = NiBufSetParam,
    .check = NiBufCheck,
};

i32 NiBufHdlInit(NiHdlRec* rec) {
  TRACE(2, u"NiBufHdlInit: BufInit for hdl %d\n", NiRecToHdl(rec));
  if (rec->buf_ext != nullptr) {
    return NI_TRACED_FAILURE(NIEINTERN, u"NiBufHdlInit called with filled extension");
  }
  NiBufExt* const ext = new (std::nothrow) NiBufExt;
  if (ext == nullptr) {
    return NI_TRACED_FAILURE(NIEINTERN, u"NiBufHdlInit: malloc failed");
  }
  rec->buf_ext = ext;
  rec->accept_init = NiBufHdlInit;
  rec->buf_ops = &kBufferedOps;
  ext->hdl = rec;
  // What a plain read has held back.
  (rec->bytes_to_read != 0 ? ext->in_buf : ext->in_ready) =
      network::HeldPacket(std::exchange(rec->held_input, nullptr));
  NiBufSetStat(ext, NIBUF_OK);
  return 0;
}

void NiBufClose(NiBufExt* ext) {
  if (ext == nullptr) {
    TRACE(2, u"NiBufClose: got bhdl NULL");
    return;
  }
  NiHdlRec* const rec = ext->hdl;
  if (ext->filter.ops != nullptr && ext->filter.ops->close != nullptr) {
    ext->filter.ops->close(ext->filter.context);
  }
  TRACE(3, u"NiBufClose: clear extensions for hdl %d\n", NiRecToHdl(rec));
  if (ext->in_buf || !ext->ready_out.empty()) {
    TRACE(2, u"NiBufClose: called while buffer filled %c%c\n", ext->in_buf ? u'r' : u'-',
          !ext->ready_out.empty() ? u'w' : u'-');
  }
  NiBufSetStat(ext, NIBUF_OFF);
  rec->buf_ext = nullptr;
  rec->accept_init = nullptr;
  rec->buf_ops = nullptr;
  delete ext;
}

void NiBufSetStat(NiBufExt* ext, NiBufState state) {
  const NiBufState old = ext->bufstat;
  if (state == old) return;
  TRACE(3, u"NiBufSetStat: bufstat of hdl %d changed from %s to %s\n", NiRecToHdl(ext->hdl),
        state_name(old), state_name(state));
  if (old == NIBUF_OFF) link(ext);
  if (state == NIBUF_OFF) {
    unlink(ext);
    release_packets(ext);
  }
  ext->bufstat = state;
}

i32 NiBufErr(NiBufExt* ext, i32 code) {
  ext->in_buf.reset();
  if (code == NIEPING) {
    ext->event = true;
    return code;
  }
  if (ext->bufstat == NIBUF_ERR) {
    TRACE(2, u"NiBufErr: discarding error %d due to older error\n", code);
    return code;
  }
  ext->in_ready.reset();
  ext->in_later.clear();
  ext->event = false;
  NiErrSet(code);
  TRACE(3, u"NiBufErr: save ni-returncode %d in buffer\n", code);
  NiBufSetStat(ext, NIBUF_ERR);
  ext->error_code = code;
  VEM_UC* record = nullptr;
  u32 length = 0;
  if (ErrGetAttr(&record, &length) != ERR_OK) {
    TRACE_ERROR(u"NiBufErr: ErrInfo len %d", length);
    return NI_FAILURE(NIEINTERN, u"");
  }
  NiBufSaveData(ext, ext->error_record.variable(), record,
                static_cast<i32>(length * sizeof(VEM_UC)));
  return code;
}

i32 NiBufCheckErr(NiBufExt* ext, i32 mode) {
  if (mode == 1 && ext->event) {
    if (ext->hdl->accepted.resolve() != nullptr) return NIEACCEPT;
    ext->event = false;
    return NIEPING;
  }
  if (mode == 1 && ext->bufstat == NIBUF_ACCEPTING) return NI_FAILURE(NIEACCEPT, u"");
  return ext->bufstat == NIBUF_ERR ? deliver_error(ext) : 0;
}

i32 NiBufSetParam(NiBufExt* ext, NI_PARAM_T* param) {
  if (ext == nullptr) {
    if (param->param != NIBUF_HEAP_LIMIT) return NIEINVAL;
    network::set_packet_heap_limit(number_in(*param));
    return 0;
  }
  i32 filtered = NIEINVAL;
  if (ext->filter.ops != nullptr && ext->filter.ops->set_param != nullptr) {
    filtered = ext->filter.ops->set_param(ext->filter.context, param);
    if (filtered != NIEINVAL && filtered != NIEQAP_FAILURE) return filtered;
  }
  switch (param->param) {
    case NIBUF_TALKMODE:
      return set_talkmode(ext, number_in(*param), filtered == NIEQAP_FAILURE);
    case NIBUF_QUEUE_MARK:
      ext->out_marked = ext->has_output();
      return 0;
    case NIBUF_ALLOC_FUNC:
      ext->allocfunc = reinterpret_cast<NiBufAllocFunc>(param->as_pointer);
      TRACE(2, u"NiBufSetParam: Setting alloc function for hdl %d to %p\n", NiRecToHdl(ext->hdl),
            param->as_pointer);
      return 0;
    case NIBUF_QUEUE_MAX:
      ext->queue_max = number_in(*param);
      return 0;
    case NIBUF_QUEUE_WARN:
      ext->queue_warn = number_in(*param);
      return 0;
    case NIHP_BUFFERED:
      return set_buffering(ext, number_in(*param));
    case NIBUF_MAX_MESSAGE:
      ext->max_msg_len = number_in(*param);
      TRACE(2, u"NiBufSetParamEx: maximal message length %d\n", ext->max_msg_len);
      return 0;
    default:
      return NIEINVAL;
  }
}

i32 NiBufGetParam(NiBufExt* ext, NI_PARAM_T* param) {
  if (ext == nullptr) {
    if (param->param != NIBUF_HEAP_LIMIT) return NIEINVAL;
    return give_number(param, NI_TYPE_U32, network::packet_heap().limit);
  }
  if (ext->filter.ops != nullptr && ext->filter.ops->get_param != nullptr) {
    const i32 filtered = ext->filter.ops->get_param(ext->filter.context, param);
    if (filtered != NIEINVAL) return filtered;
  }
  switch (param->param) {
    case NIBUF_TALKMODE:
      return give_number(param, NI_TYPE_BYTE, ext->talkmode);
    case NIBUF_QUEUE_MARK:
      return give_number(param, NI_TYPE_BYTE, !ext->has_output() ? 0 : ext->out_marked ? 2 : 1);
    case NIBUF_ALLOC_FUNC: {
      void* const function = reinterpret_cast<void*>(ext->allocfunc);
      if (param->type == NI_TYPE_REFERENCE) {
        *static_cast<void**>(param->as_pointer) = function;
      } else {
        param->type = NI_TYPE_FUNCTION;
        param->as_pointer = function;
      }
      return 0;
    }
    case NIBUF_QUEUE_MAX:
      return give_number(param, NI_TYPE_U32, ext->queue_max);
    case NIBUF_QUEUE_WARN:
      return give_number(param, NI_TYPE_U32, ext->queue_warn);
    case NIBUF_MAX_MESSAGE:
      return give_number(param, NI_TYPE_I32, ext->max_msg_len);
    default:
      return NIEINVAL;
  }
}

NiBufFilter* NiBufFilterSlot(NiHandle hdl) {
  const NiHdlRec* const rec = network::valid_record(u"NiBufFilterSlot", hdl);
  return rec == nullptr || rec->buf_ext == nullptr ? nullptr : &rec->buf_ext->filter;
}

u32 NiBufQueueLen(const NiBufExt* ext) { return ext->user_out.size(); }
