#include "gateway/protected_data.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <limits>

#include "gateway/conversation_steps.h"
#include "gateway/secure_layer_calls.h"
#include "gateway/send_and_receive.h"
#include "network/network_calls.h"
#include "security/protocol_engine.h"
#include "security/sessions.h"

using namespace cpic;

namespace {

using Bytes = std::span<const u8>;

constexpr VEM_UC kOut[] = u"STIQapOut";
constexpr VEM_UC kIn[] = u"STIQapIn";

struct Input {
  Bytes data;
  Bytes reply;  // for the partner's layer
};

u32 process_input(const VEM_UC* call, CpicConv* conv, Bytes block, Input* input) {
  const SecureLayerGuard guard;
  const u8* data = nullptr;
  const u8* reply = nullptr;
  u32 data_length = 0;
  u32 reply_length = 0;
  const i32 code = QapProcessInput(conv->qap_hdl, block.data(), static_cast<i32>(block.size()),
                                   &data, &data_length, &reply, &reply_length);
  if (code != QAP_OK) return check_secure_call(call, u"QapProcessInput", code);
  TRACE(2, u"%s:%sQapProcessInput: qap_rbuflen=%d,qap_backbuflen=%d\n", call,
        call == kIn ? u" " : u"", data_length, reply_length);
  *input = {{data, data_length}, {reply, reply_length}};
  return CM_OK;
}

struct Output {
  Bytes block;
  bool holds_data = false;  // else it belongs to a handshake, and the data is still to be sent
};

u32 process_output(CpicConv* conv, const void* data, i32 length, Output* output) {
  const SecureLayerGuard guard;
  u8 done = 0;
  const u8* block = nullptr;
  u32 block_length = 0;
  const i32 code = QapProcessOutput(conv->qap_hdl, data, length, &done, &block, &block_length);
  if (code != QAP_OK) return check_secure_call(kOut, u"QapProcessOutput", code);
  TRACE(2, u"%s: qap_done=%d,qap_outbuflen=%d\n", kOut, done, block_length);
  *output = {{block, block_length}, done != 0};
  return CM_OK;
}

// Whichever lasts longer: a new connect, or the old context, which is good while the partner is
// busy and does not answer. To be asked before the layer begins with a new one.
platform::Deadline time_for_handshake(const CpicConv* conv) {
  constexpr i32 kNoLimit = std::numeric_limits<i32>::max();
  return std::max(conv->connect_timeout >= 0 ? conv->connect_timeout : kNoLimit,
                  QapContextTimeLeft(conv->qap_hdl));
}

class Handshake {
 public:
  // All exchanges together end with the entry's handshake_end.
  Handshake(const VEM_UC* call, u8* id, CpicConv* conv, u8* header, const u8* extension)
      : call_(call),
        id_(id),
        conv_(conv),
        header_(header),
        extension_(extension),
        opens_(extension != nullptr),
        end_(conv->handshake_end) {}

  // Sends a token and reads the answer, whatever its return code. CM_VEM_TIMEOUT_RETRY: the
  // caller's time is over, and the answer still to be read.
  u32 exchange(Bytes token, const platform::Deadline& callers_end, Answer* answer) {
    if (const u32 code = send(token)) return code;
    // Without time no answer is read, though it may be there: a partner could talk for ever.
    return time_until(callers_end) != 0 ? read(callers_end, answer) : check_time(call_, end_);
  }

  // The second half alone.
  u32 read(const platform::Deadline& callers_end, Answer* answer) {
    const u32 code = read_answer(call_, conv_, time_until(callers_end), answer);
    if (code == CM_VEM_TIMEOUT_RETRY) return check_time(call_, end_);
    if (code != CM_OK) return code;
    std::memcpy(header_, answer->header, appc::kHeaderLength);
    if (id_[0] == 0) std::memcpy(id_, header_ + appc::kConvId, appc::kIdLength);
    return CM_OK;
  }

 private:
  i32 time_until(const platform::Deadline& callers_end) const {
    return sooner(end_.remaining_ms(), callers_end.remaining_ms());
  }

  u32 send(Bytes token) {
    if (token.size() > appc::kMaxBlock) return fail<INVALID_LEN>(CM_PRODUCT_SPECIFIC_ERROR);
    const auto length = static_cast<u32>(token.size());
    write_header();
    u8* const tail = std::ranges::copy(token, header_ + appc::kHeaderLength).out;
    return send_request(call_, conv_, header_, length + write_tail(tail, length), tail);
  }

  void write_header() {
    if (!opens_) std::memset(header_, 0, appc::kHeaderLength);
    header_[appc::kVersion] = appc::kOwnVersion;
    header_[appc::kRequest] = extension_ != nullptr ? appc::VEM_INIT : appc::VEM_SEND;
    header_[appc::kProtocol] = conv_->protocol;
    header_[appc::kMode] = 0;
    put16(header_ + appc::kUid, 0xFFFF);
    header_[appc::kInfo2] = appc::GW_QAP_ACTIVE | appc::QAP_INIT_PHASE;
    header_[appc::kInfo] = appc::SYNC_CPIC_FUNCTION | appc::WITH_GW_VEM_PARAMS_HDR;
    header_[appc::kVector] = appc::F_V_SEND_DATA | appc::F_V_RECEIVE;
    put32(header_ + appc::kAppcRc, 0);
    put32(header_ + appc::kVemRc, 0);
    std::memcpy(header_ + appc::kConvId, id_, appc::kIdLength);
    put32(header_ + appc::kValue, appc::kMaxBlock);
    header_[appc::kClientInfo] =
        extension_ != nullptr ? appc::EXTERNAL_CLIENT : appc::NO_CLIENT_INFO;
    put16(header_ + appc::kCommIdx, appc::kNoIndex);
    put16(header_ + appc::kConnIdx, conv_->conn_idx);
  }

  // Answers its length.
  u32 write_tail(u8* tail, u32 token_length) {
    if (extension_ == nullptr) {
      put_trailer(tail, token_length, appc::kMaxBlock);
      return appc::trailer::kLength;
    }
    std::memcpy(tail, std::exchange(extension_, nullptr), appc::extension::kLength);
    put32(tail + appc::extension::kSendLength, token_length);
    put32(tail + appc::extension::kReceiveMaximum, appc::kMaxBlock);
    return appc::extension::kLength;
  }

  const VEM_UC* const call_;
  u8* const id_;
  CpicConv* const conv_;
  u8* const header_;
  const u8* extension_;  // until it has gone out
  const bool opens_;     // so each header begins as the one before it
  const platform::Deadline end_;
};

u32 end_as_told(CpicConv* conv, u32 code) {
  conv->may_close_at_once = is_over(code);
  return end_conversation(conv, code);
}

// Until the layer has nothing more to say to the partner's.
u32 shake_hands(Handshake* handshake, CpicConv* conv, const platform::Deadline& callers_end,
                Answer* answer) {
  for (;;) {
    if (answer->rc != CM_OK) return end_as_told(conv, answer->rc);
    Input input;
    if (const u32 code = process_input(kOut, conv, answer->data, &input)) return code;
    if (!input.data.empty()) {
      TRACE(1, u"%s: QapProcessInput(qap_rbuflen>0)\n", kOut);
      return check_secure_call(kOut, u"QapProcessInput", QAPERR_WRONG_FRAME);
    }
    if (input.reply.empty()) return CM_OK;
    if (const u32 code = handshake->exchange(input.reply, callers_end, answer)) return code;
  }
}

// It lies where the handshake is built.
u32 copy_held_data(const void* data, u32 length, SecretBytes* copy) {
  TRACE(2, u"%s: save data %d\n", kOut, length);
  *copy = make_secret_bytes(length);
  if (*copy == nullptr) {
    CPIC_LOG(u"S71", kOut, u"malloc failed", u"%3.3d", ENOMEM);
    return no_memory(CM_PRODUCT_SPECIFIC_ERROR, kOut, length);
  }
  std::memcpy(copy->get(), data, length);
  return CM_OK;
}

// A partner that is not busy answers within this time. So long a receive waits for it, whatever its
// own time, or data that a program wants to leave at once would stay until its next look.
constexpr i32 kPromptlyMs = 1000;

u32 protect(u8* id, CpicConv* conv, u8* header, const void* data, i32 length, const u8* extension,
            Output* output) {
  const bool goes_on = !conv->handshake_end.unlimited();  // an answer is due
  if (!goes_on) {
    const platform::Deadline end = time_for_handshake(conv);
    if (const u32 code = process_output(conv, data, length, output); code || output->holds_data) {
      return code;
    }
    conv->handshake_end = conv->call_end.unlimited() ? end : conv->call_end;
  }
  SecretBytes copy;
  if (data == conv->data()) {
    if (const u32 code = copy_held_data(data, static_cast<u32>(length), &copy)) return code;
    data = copy.get();
  }

  platform::Deadline callers_end = conv->receive_end;
  if (!goes_on && !callers_end.unlimited()) {
    callers_end = std::max(callers_end.remaining_ms(), kPromptlyMs);
  }
  Handshake handshake(kOut, id, conv, header, extension);
  u32 code = CM_OK;
  for (bool is_sent = goes_on; code == CM_OK && !output->holds_data; is_sent = false) {
    Answer answer;
    code = is_sent ? handshake.read(callers_end, &answer)
                   : handshake.exchange(output->block, callers_end, &answer);
    if (code == CM_OK) code = shake_hands(&handshake, conv, callers_end, &answer);
    if (code == CM_OK) code = process_output(conv, data, length, output);
  }
  if (code == CM_OK) conv->handshake_end = -1;
  if (code == CM_VEM_TIMEOUT_RETRY) std::memcpy(conv->data(), data, static_cast<u32>(length));
  return code;
}

// Data that has come in one block with a token must outlast the exchange that follows.
u32 gather(CpicConv* conv, Bytes data) {
  constexpr u32 kRoom = 4 * appc::kMaxBlock;
  if (data.empty()) return CM_OK;
  u32& gathered = conv->qap_gathered_length;
  if (data.size() > kRoom - gathered) return fail<INVALID_LEN>(CM_PRODUCT_SPECIFIC_ERROR);
  if (conv->qap_gathered == nullptr) conv->qap_gathered = make_secret_bytes(kRoom);
  if (conv->qap_gathered == nullptr) return no_memory(CM_PRODUCT_SPECIFIC_ERROR, kIn, kRoom);
  std::ranges::copy(data, conv->qap_gathered.get() + gathered);
  gathered += static_cast<u32>(data.size());
  return CM_OK;
}

u32 unprotect(u8* id, CpicConv* conv, u8* header, Bytes block, Input* input) {
  if (conv->handshake_end.unlimited()) conv->handshake_end = time_for_handshake(conv);
  if (const u32 code = process_input(kIn, conv, block, input)) return code;
  Handshake handshake(kIn, id, conv, header, nullptr);
  // A partner that has gone needs no reply, and its last data may come with that news.
  while (!input->reply.empty() && get32(header + appc::kAppcRc) == CM_OK) {
    Answer answer;
    if (const u32 code = gather(conv, input->data)) return code;
    if (const u32 code = handshake.exchange(input->reply, conv->receive_end, &answer)) return code;
    if (answer.rc != CM_OK && answer.rc != CM_DEALLOCATED_NORMAL) {
      return end_as_told(conv, answer.rc);
    }
    if (answer.rc == CM_OK && answer.data.empty()) {
      TRACE(1, u"%s: no QAP data received\n", kIn);
      return check_secure_call(kIn, u"QapProcessInput", QAPERR_INVALID_FRAME);
    }
    if (const u32 code = process_input(kIn, conv, answer.data, input)) return code;
  }
  conv->handshake_end = -1;
  if (conv->qap_gathered_length == 0) return CM_OK;
  const u32 code = gather(conv, input->data);
  input->data = {conv->qap_gathered.get(), std::exchange(conv->qap_gathered_length, 0)};
  return code;
}

u32 hand_out(u32 code, Bytes bytes, const u8** result, i32* result_length, u32* rc) {
  *result = code == CM_OK ? bytes.data() : nullptr;
  *result_length = code == CM_OK ? static_cast<i32>(bytes.size()) : 0;
  return answer(rc, code);
}

}  // namespace

u32 cpic::check_time(const VEM_UC* call, const platform::Deadline& handshake_end) {
  if (handshake_end.remaining_ms() != 0) return CM_VEM_TIMEOUT_RETRY;
  NiErrSet(NIETIMEOUT);
  log_failed_step(call, u"STIAsRcvFromGw", kAnswerTimedOut);
  return CM_PRODUCT_SPECIFIC_ERROR;
}

u32 STIQapOut(u8* conversation_id, CpicConv* conv, u8* header, const void* data, i32 length,
              const u8** result, i32* result_length, const u8* extension, u32* rc) {
  Output output;
  const u32 code = protect(conversation_id, conv, header, data, length, extension, &output);
  if (code == CM_OK) {
    TRACE(2, u"%s: recalculate send_length (%d/%d)\n", kOut, length,
          static_cast<i32>(output.block.size()));
  }
  return hand_out(code, output.block, result, result_length, rc);
}

u32 STIQapIn(u8* conversation_id, CpicConv* conv, u8* header, const void* data, i32 length,
             const u8** result, i32* result_length, u32* rc) {
  Input input;
  const Bytes block(static_cast<const u8*>(data), static_cast<u32>(length));
  const u32 code = unprotect(conversation_id, conv, header, block, &input);
  return hand_out(code, input.data, result, result_length, rc);
}
