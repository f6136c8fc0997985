#include "network/message_framing.h"

#include <algorithm>
#include <cstring>

#include "network/address_texts.h"
#include "network/close_and_shutdown.h"
#include "network/connect_and_accept.h"
#include "network/control_message_actions.h"
#include "network/control_messages.h"
#include "network/control_output.h"
#include "network/message_packets.h"
#include "network/socket_primitives.h"
#include "network/wait_for_sockets.h"
#include "platform/platform.h"
#include "trace/error_record.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";
constexpr u8 kHeaderLength = 4;

// One write or read of a message, with what it reports when it ends.
struct Transfer {
  const VEM_UC* operation;  // "NiIWrite", ...
  const VEM_UC* primitive;  // ... and what it calls on the socket
  const VEM_UC* verb;
  NiHdlRec* rec;
  NiTalkMode talk_mode;
  const platform::Deadline& deadline;
  i32* done;  // body bytes of this call
  u32 packs = 0;

  NiHandle hdl() const { return NiRecToHdl(rec); }

  void trace_timeout(u32 rest) const {
    NI_TRACE(rec, u"%s: %s %u, rest %u, %u packs, %s, hdl %d, total %u, +wait %u ms\n", operation,
             verb, *done, rest, packs, talk_mode_name(talk_mode), hdl(),
             static_cast<u32>(*done) + rest, deadline.timeout_ms());
  }
  void trace_complete() const {
    NI_TRACE(rec, u"%s: %s %u, %u packs, %s, hdl %d, data complete\n", operation, verb, *done,
             packs, talk_mode_name(talk_mode), hdl());
  }
};

// A failure of the socket, which the primitive has recorded without knowing the partner.
i32 socket_failure(const Transfer& transfer, i32 code) {
  if (code == NIECONN_BROKEN) {
    ErrReplace(ERR_FLD_DETAIL, u"%s (%s/%s, hdl %d)", transfer.primitive,
               network::AddressText(transfer.rec->peer_addr).text,
               NiINoToServ(transfer.rec->peer_port, 1), transfer.hdl());
  }
  return NI_FAILURE(code, u"%s", transfer.primitive);
}

// A handle that is used while its connect is pending finishes that first.
i32 prepare(const Transfer& transfer) {
  *transfer.done = 0;
  NiHdlRec* rec = transfer.rec;
  if (rec->sock.socket == -1) {
    TRACE_ERROR(u"%s: hdl %d or socket %d invalid", transfer.operation, transfer.hdl(),
                rec->sock.socket);
    return NI_FAILURE(NIEINVAL, u"%s: hdl or socket invalid", transfer.operation);
  }
  if (rec->state != NI_CONN_WAIT) return 0;
  return NiIConnect(nullptr, 0, transfer.deadline.remaining_ms(), 0, &rec);
}

// ---- Writing ---------------------------------------------------------------------------------

Transfer writing(NiHdlRec* rec, NiTalkMode talk_mode, const platform::Deadline& deadline,
                 i32* written) {
  return {.operation = u"NiIWrite",
          .primitive = u"NiPWrite",
          .verb = u"write",
          .rec = rec,
          .talk_mode = talk_mode,
          .deadline = deadline,
          .done = written};
}

bool message_pending(const NiHdlRec* rec) {
  return rec->hdr_to_write != 0 || rec->bytes_to_write != 0;
}

// Starts a message, or finds that the call goes on with the one that is pending.
i32 begin_message(const Transfer& transfer, u32 length) {
  NiHdlRec* const rec = transfer.rec;
  // Callers rely on: raw bytes end a message that is half written, and can be its rest.
  if (!message_pending(rec) || transfer.talk_mode == RAW_IO) {
    const i32 rc = network::take_output(rec, length, transfer.deadline);
    if (rc != 0) return rc == NIETIMEOUT ? rc : socket_failure(transfer, rc);
    rec->hdr_to_write = transfer.talk_mode == RAW_IO ? 0 : kHeaderLength;
    const u32 header = NiHtonl(length);
    std::memcpy(rec->hdr_out, &header, kHeaderLength);
    rec->bytes_to_write = length;
    return 0;
  }
  if (length == rec->bytes_to_write) return 0;
  TRACE_ERROR(u"NiIWrite: buflen (%u) <> bytes_to_write (%u)", length, rec->bytes_to_write);
  return NI_FAILURE(NIEINVAL, u"NiIWrite: buflen<>bytes_to_write");
}

// One gathered write of what is left of the header and the body.
i32 write_some(Transfer* transfer, const u8* body) {
  NiHdlRec* const rec = transfer->rec;
  const i32 socket = rec->sock.socket;
  const i32 timeout = transfer->deadline.remaining_ms();
  const u8* const header = rec->hdr_out + kHeaderLength - rec->hdr_to_write;
  i32 sent = 0;
  const i32 rc = rec->hdr_to_write != 0
                     ? NiPWrite(transfer->hdl(), socket, header, rec->hdr_to_write, body,
                                rec->bytes_to_write, timeout, &sent)
                     : NiPWrite(transfer->hdl(), socket, body, rec->bytes_to_write, nullptr, 0,
                                timeout, &sent);
  if (rc != 0) return rc;
  const u32 of_header = std::min<u32>(static_cast<u32>(sent), rec->hdr_to_write);
  const u32 of_body = static_cast<u32>(sent) - of_header;
  rec->hdr_to_write = static_cast<u8>(rec->hdr_to_write - of_header);
  rec->bytes_to_write -= of_body;
  *transfer->done += static_cast<i32>(of_body);
  ++transfer->packs;
  if (of_header != 0 && of_header != kHeaderLength && rec->hdr_to_write == 0) {
    NI_TRACE(rec, u"NiIWrite: fragmented hdr completed hdl %d\n", transfer->hdl());
  }
  return 0;
}

i32 write_rest(Transfer* transfer, const u8* body) {
  NiHdlRec* const rec = transfer->rec;
  while (message_pending(rec)) {
    const i32 rc = write_some(transfer, body + *transfer->done);
    if (rc == 0) continue;
    if (rc != NIETIMEOUT) return socket_failure(*transfer, rc);
    if (rec->hdr_to_write != 0) {
      NI_TRACE(rec, u"NiIWrite: fragmented hdr written (%d bytes, rest %d) hdl %d\n",
               kHeaderLength - rec->hdr_to_write, rec->hdr_to_write, transfer->hdl());
    } else {
      transfer->trace_timeout(rec->bytes_to_write);
    }
    return rc;
  }
  rec->out_octets += static_cast<u32>(*transfer->done);
  ++rec->out_msgs;
  transfer->trace_complete();
  return 0;
}

// ---- Reading ---------------------------------------------------------------------------------

i32 read_some(Transfer* transfer, void* buffer, u32 length, i32* received) {
  if (transfer->rec->input_ended) {
    return socket_failure(*transfer,
                          NI_CALL_FAILURE(NIECONN_BROKEN, u"recv", WSAESHUTDOWN, u"NiPRead"));
  }
  i32 rc = network::await_shared_input(transfer->rec, transfer->deadline.remaining_ms());
  if (rc != 0) return rc;
  rc = NiPRead(transfer->hdl(), transfer->rec->sock.socket, buffer, length,
               transfer->deadline.remaining_ms(), received);
  if (rc != 0) *received = 0;
  ++transfer->packs;
  return rc == 0 || rc == NIETIMEOUT ? rc : socket_failure(*transfer, rc);
}

i32 read_raw(Transfer* transfer, void* buffer, i32 size) {
  if (size <= 0) return NIETOO_SMALL;
  NiHdlRec* const rec = transfer->rec;
  rec->bytes_to_read = 0;
  const i32 rc = read_some(transfer, buffer, static_cast<u32>(size), transfer->done);
  if (rc == NIETIMEOUT) NI_TRACE(rec, u"NiIRead for hdl %d got TIMEOUT\n", transfer->hdl());
  if (rc != 0) return rc;
  rec->in_octets += static_cast<u32>(*transfer->done);
  ++rec->in_msgs;
  NI_TRACE(rec, u"NiIRead: read %u RAW_IO, hdl %d\n", *transfer->done, transfer->hdl());
  return 0;
}

u32 length_in_header(const NiHdlRec* rec) {
  u32 header;
  std::memcpy(&header, rec->hdr_in, kHeaderLength);
  return NiNtohl(header);
}

i32 read_header(Transfer* transfer) {
  NiHdlRec* const rec = transfer->rec;
  if (rec->hdr_to_read == 0) rec->hdr_to_read = kHeaderLength;
  while (rec->hdr_to_read != 0) {
    i32 received = 0;
    const i32 rc = read_some(transfer, rec->hdr_in + kHeaderLength - rec->hdr_to_read,
                             rec->hdr_to_read, &received);
    if (rc != 0) return rc;
    rec->hdr_to_read = static_cast<u8>(rec->hdr_to_read - received);
    if (rec->hdr_to_read != 0) {
      NI_TRACE(rec, u"NiIRead: fragmented hdr read (%d bytes, rest %d) hdl %d\n", received,
               rec->hdr_to_read, transfer->hdl());
    } else if (received != kHeaderLength) {
      NI_TRACE(rec, u"NiIRead: fragmented hdr completed hdl %d\n", transfer->hdl());
    }
  }
  const u32 length = length_in_header(rec);
  if (static_cast<i32>(length) < 0) {
    TRACE_ERROR(u"NiIRead got header with length < 0 for hdl %d", transfer->hdl());
    return NI_FAILURE(NIEINTERN, u"NiIRead: header with length < 0");
  }
  rec->bytes_to_read = length;
  return 0;
}

// Moves the body into the buffer; what does not fit stays pending.
i32 read_body(Transfer* transfer, void* buffer, i32 size) {
  NiHdlRec* const rec = transfer->rec;
  if (size == 0) return rec->bytes_to_read != 0 ? NIETOO_SMALL : 0;
  while (rec->bytes_to_read != 0) {
    const u32 room = static_cast<u32>(size - *transfer->done);
    if (room == 0) {
      NI_TRACE(rec, u"NiIRead: read %u, rest %u, %u packs, %s, hdl %d, total %u, maxlen reached\n",
               size, rec->bytes_to_read, transfer->packs, talk_mode_name(transfer->talk_mode),
               transfer->hdl(), static_cast<u32>(size) + rec->bytes_to_read);
      return NI_FAILURE(NIETOO_SMALL, u"NiIRead: maxlen reached");
    }
    i32 received = 0;
    const i32 rc = read_some(transfer, static_cast<u8*>(buffer) + *transfer->done,
                             std::min(room, rec->bytes_to_read), &received);
    rec->bytes_to_read -= static_cast<u32>(received);
    *transfer->done += received;
    if (rc == NIETIMEOUT) transfer->trace_timeout(rec->bytes_to_read);
    if (rc != 0) return rc;
    if ((rec->flags & NI_SINGLE_READ) != 0 && rec->bytes_to_read != 0) {
      NI_TRACE(rec, u"NiIRead: read %u, rest %u, %u packs, %s, single read mode\n", *transfer->done,
               rec->bytes_to_read, transfer->packs, talk_mode_name(transfer->talk_mode));
      return NI_FAILURE(NIETIMEOUT, u"NiIRead: single read mode");
    }
  }
  return 0;
}

// ---- Control messages of a plain handle ------------------------------------------------------

// 0 when the message is the reader's.
i32 process_message(NiHdlRec* rec, const void* data, i32* length) {
  u32 left = static_cast<u32>(*length);
  const i32 rc = NiProcMsg(rec, data, &left);
  *length = static_cast<i32>(left);
  // Callers rely on: every control message that was dealt with ends the read with NIEPING.
  return rc == NIEOPCODE ? NIEPING : rc;
}

// Takes back the beginning of a message that the time-out has cut.
i32 hold_input(NiHdlRec* rec, const void* buffer, i32* read) {
  const i32 rc =
      NiBufIAlloc(&rec->held_input, static_cast<i32>(length_in_header(rec)), u"NIBUF-IN");
  if (rc != 0) return rc;
  rec->held_input->len = std::exchange(*read, 0);
  std::memcpy(rec->held_input->data, buffer, static_cast<u32>(rec->held_input->len));
  return NIETIMEOUT;
}

i32 read_held_input(NiHdlRec* rec, void* buffer, i32 size, const platform::Deadline& deadline,
                    i32* read) {
  NiBufPacket* const held = rec->held_input;
  *read = 0;
  if (rec->bytes_to_read != 0) {
    i32 more = 0;
    i32 rc = NiIRead(rec, held->data + held->len, held->size - held->len, deadline, MESG_IO, &more);
    held->len += more;
    if (rc != 0) return rc;
    rc = process_message(rec, held->data, &held->len);
    if (rc != 0) {
      NiBufFree(&rec->held_input);
      return rc;
    }
  }
  return NiBufCpFrom(&rec->held_input, buffer, size, read);
}

i32 read_plain(NiHdlRec* rec, void* buffer, i32 size, const platform::Deadline& deadline,
               i32* read) {
  if (rec->has_control_rest) network::finish_control_message_before_input(rec, deadline);
  if (rec->held_input != nullptr) return read_held_input(rec, buffer, size, deadline, read);
  const i32 rc = NiIRead(rec, buffer, size, deadline, MESG_IO, read);
  // Only the beginning of a message says something about its kind.
  const u32 length = length_in_header(rec);
  if (static_cast<u32>(*read) + rec->bytes_to_read != length) return rc;
  if (rc == 0) return process_message(rec, buffer, read);
  const bool would_fit = length <= static_cast<u32>(size);
  if (rc == NIETIMEOUT && *read > 0 && would_fit &&
      may_become_control_message(buffer, static_cast<u32>(*read), length)) {
    return hold_input(rec, buffer, read);
  }
  return rc;
}

// ---- Questions -------------------------------------------------------------------------------

i32 pending_bytes(const VEM_UC* caller, NiHandle hdl, i32 direction) {
  NiHdlRec* const rec = network::valid_record(caller, hdl);
  if (rec == nullptr) return NIEINVAL;
  u32 count = direction == 1 ? rec->bytes_to_read
                             : rec->bytes_to_write + network::control_bytes_pending(rec);
  if (direction == 1 && rec->held_input != nullptr) count += static_cast<u32>(rec->held_input->len);
  if (rec->buf_ops != nullptr) rec->buf_ops->check(rec->buf_ext, 0, &count, direction);
  return static_cast<i32>(count);
}

NiHdlRec* record_with_socket(const VEM_UC* caller, NiHandle hdl) {
  const i32 socket = handle_is_in_use(hdl) ? nitab[hdl].sock.socket : -1;
  if (socket != -1) return &nitab[hdl];
  TRACE_ERROR(u"%s: hdl %d or socket %d invalid", caller, hdl, socket);
  return nullptr;
}

}  // namespace

const VEM_UC* talk_mode_name(u8 talk_mode) {
  static constexpr const VEM_UC* kNames[] = {u"MESG_IO", u"RAW_IO", u"ROUT_IO"};
  return talk_mode <= ROUT_IO ? kNames[talk_mode] : u"???";
}

i32 NiIWrite(NiHdlRec* rec, const void* buffer, i32 length, const platform::Deadline& deadline,
             NiTalkMode talk_mode, i32* written) {
  i32 unused = 0;
  Transfer transfer = writing(rec, talk_mode, deadline, written != nullptr ? written : &unused);
  if (const i32 rc = prepare(transfer); rc != 0) return rc;
  if (length < 0) {
    TRACE_ERROR(u"NiIWrite: buflen < 0 for hdl %d", transfer.hdl());
    return NI_FAILURE(NIEINVAL, u"NiIWrite: buflen < 0");
  }
  if (buffer == nullptr && length != 0) return NI_FAILURE(NIEINVAL, u"NiIWrite: no buffer");
  if (talk_mode > ROUT_IO) {
    TRACE_ERROR(u"NiIWrite: invalid mode (%d)", talk_mode);
    return NI_FAILURE(NIEINTERN, u"NiIWrite: invalid mode");
  }
  if (const i32 rc = begin_message(transfer, static_cast<u32>(length)); rc != 0) return rc;
  const i32 rc = write_rest(&transfer, static_cast<const u8*>(buffer));
  network::note_output_progress(rec);
  return rc;
}

i32 network::write_own_message(NiHdlRec* rec, const void* data, i32 length, i32 timeout,
                               i32* written) {
  const platform::Deadline deadline(timeout);
  const Transfer transfer = writing(rec, MESG_IO, deadline, written);
  if (const i32 rc = prepare(transfer); rc != 0) return rc;
  const i32 rc = write_control_message(rec, data, length, deadline, written);
  return rc == 0 || rc == NIETIMEOUT ? rc : socket_failure(transfer, rc);
}

i32 NiIRead(NiHdlRec* rec, void* buffer, i32 size, const platform::Deadline& deadline,
            NiTalkMode talk_mode, i32* read) {
  Transfer transfer = {.operation = u"NiIRead",
                       .primitive = u"NiPRead",
                       .verb = u"read",
                       .rec = rec,
                       .talk_mode = talk_mode,
                       .deadline = deadline,
                       .done = read};
  if (const i32 rc = prepare(transfer); rc != 0) return rc;
  if (talk_mode == RAW_IO) return read_raw(&transfer, buffer, size);

  if (rec->bytes_to_read == 0) {
    if (const i32 rc = read_header(&transfer); rc != 0) return rc;
    if ((rec->flags & NI_SINGLE_READ) != 0 && rec->bytes_to_read != 0) {
      NI_TRACE(rec, u"NiIRead: package len %u, single read mode\n", rec->bytes_to_read);
      return NI_FAILURE(NIETIMEOUT, u"NiIRead: single read mode");
    }
  }
  if (const i32 rc = read_body(&transfer, buffer, size); rc != 0) return rc;
  rec->in_octets += static_cast<u32>(*read);
  ++rec->in_msgs;
  transfer.trace_complete();
  return 0;
}

// ---- Public calls ----------------------------------------------------------------------------

i32 NiWrite(NiHandle hdl, const void* buffer, i32 length, i32 timeout, i32* written) {
  const network::HandleInUse use(u"NiWrite", hdl);
  NiHdlRec* const rec = use.rec;
  if (rec == nullptr) return NIEINVAL;
  if (rec->buf_ops != nullptr) {
    return rec->buf_ops->write(rec->buf_ext, buffer, length, timeout, written);
  }
  return NiIWrite(rec, buffer, length, timeout, MESG_IO, written);
}

i32 NiRead(NiHandle hdl, void* buffer, i32 size, i32 timeout, i32* read) {
  if ((buffer == nullptr && size != 0) || read == nullptr || size < 0) return NIEINVAL;
  const network::HandleInUse use(u"NiRead", hdl);
  NiHdlRec* const rec = use.rec;
  if (rec == nullptr) return NIEINVAL;
  if (rec->buf_ops != nullptr) return rec->buf_ops->read(rec->buf_ext, buffer, size, timeout, read);
  return read_plain(rec, buffer, size, timeout, read);
}

i32 NiRawWrite(NiHandle hdl, const void* buffer, i32 length, i32 timeout, i32* written) {
  const network::HandleInUse use(u"NiRawWrite", hdl);
  NiHdlRec* const rec = use.rec;
  return rec != nullptr ? NiIWrite(rec, buffer, length, timeout, RAW_IO, written) : NIEINVAL;
}

i32 NiRawRead(NiHandle hdl, void* buffer, i32 size, i32 timeout, i32* read) {
  const network::HandleInUse use(u"NiRawRead", hdl);
  NiHdlRec* const rec = use.rec;
  if (rec == nullptr) return NIEINVAL;
  if (rec->held_input == nullptr || size <= 0)
    return NiIRead(rec, buffer, size, timeout, RAW_IO, read);
  rec->bytes_to_read = 0;  // as with every raw read
  NiBufCpFrom(&rec->held_input, buffer, size, read);
  return 0;
}

i32 NiReadPending(NiHandle hdl) { return pending_bytes(u"NiReadPending", hdl, 1); }
i32 NiWritePending(NiHandle hdl) { return pending_bytes(u"NiWritePending", hdl, 2); }

i32 NiISetSingleRead(NiHandle hdl, u8 on) {
  NiHdlRec* const rec = record_with_socket(u"NiISetSingleRead", hdl);
  if (rec == nullptr) return NI_FAILURE(NIEINVAL, u"NiISetSingleRead: hdl or socket invalid");
  NI_TRACE(rec, u"NiISetSingleRead: switch %s SINGLE READ MODE for hdl %d / socket %d\n",
           on != 0 ? u"on" : u"off", hdl, rec->sock.socket);
  rec->flags = on != 0 ? rec->flags | NI_SINGLE_READ : rec->flags & ~NI_SINGLE_READ;
  return 0;
}

u8 NiIGetSingleRead(NiHandle hdl) {
  const NiHdlRec* const rec = record_with_socket(u"NiIGetSingleRead", hdl);
  return rec != nullptr && (rec->flags & NI_SINGLE_READ) != 0;
}
