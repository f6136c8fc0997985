#include "gateway/protected_data.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>

#include "gateway/conversation_steps.h"
#include "gateway/secure_layer_calls.h"
#include "gateway/send_and_receive.h"
#include "network/network_calls.h"
#include "security/protocol_engine.h"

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

class Handshake {
 public:
  // `end` is that of all exchanges together.
  Handshake(const VEM_UC* call, u8* id, CpicConv* conv, u8* header, const u8* extension,
            const platform::Deadline& end)
      : call_(call),
        id_(id),
        conv_(conv),
        header_(header),
        extension_(extension),
        opens_(extension != nullptr),
        end_(end) {}

  // Sends a token and reads the answer, whatever its return code. CM_VEM_TIMEOUT_RETRY: the
  // caller's time is over, and the answer still to be read.
  u32 exchange(Bytes token, const platform::Deadline& callers_end, Answer* answer) {
    if (token.size() > appc::kMaxBlock) return fail<INVALID_LEN>(CM_PRODUCT_SPECIFIC_ERROR);
    const auto length = static_cast<u32>(token.size());
    write_header();
    u8* const tail = std::ranges::copy(token, header_ + appc::kHeaderLength).out;
    u32 code = send_request(call_, conv_, header_, length + write_tail(tail, length), tail);
    if (code != CM_OK) return code;
    // Without time no answer is read, though it may be there: a partner could talk for ever.
    const i32 timeout = sooner(end_.remaining_ms(), callers_end.remaining_ms());
    code = timeout != 0 ? read_answer(call_, conv_, timeout, answer) : CM_VEM_TIMEOUT_RETRY;
    if (code == CM_VEM_TIMEOUT_RETRY) return check_time(call_, end_);
    if (code != CM_OK) return code;
    std::memcpy(header_, answer->header, appc::kHeaderLength);
    if (id_[0] == 0) std::memcpy(id_, header_ + appc::kConvId, appc::kIdLength);
    return CM_OK;
  }

 private:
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
u32 shake_hands(Handshake* handshake, CpicConv* conv, Bytes token) {
  Input input = {.reply = token};
  do {
    Answer answer;
    if (const u32 code = handshake->exchange(input.reply, -1, &answer)) return code;
    if (answer.rc != CM_OK) return end_as_told(conv, answer.rc);
    if (const u32 code = process_input(kOut, conv, answer.data, &input)) return code;
    if (!input.data.empty()) {
      TRACE(1, u"%s: QapProcessInput(qap_rbuflen>0)\n", kOut);
      return check_secure_call(kOut, u"QapProcessInput", QAPERR_WRONG_FRAME);
    }
  } while (!input.reply.empty());
  return CM_OK;
}

u32 protect(u8* id, CpicConv* conv, u8* header, const void* data, i32 length, const u8* extension,
            Output* output) {
  if (const u32 code = process_output(conv, data, length, output); code || output->holds_data) {
    return code;
  }
  std::unique_ptr<u8[]> copy;  // of held data, which lies where the handshake is built
  if (data == conv->data()) {
    TRACE(2, u"%s: save data %d\n", kOut, length);
    copy.reset(new (std::nothrow) u8[static_cast<u32>(length)]);
    if (copy == nullptr) {
      CPIC_LOG(u"S71", kOut, u"malloc failed", u"%3.3d", ENOMEM);
      return no_memory(CM_PRODUCT_SPECIFIC_ERROR, kOut, static_cast<u32>(length));
    }
    data = std::memcpy(copy.get(), data, static_cast<u32>(length));
  }
  Handshake handshake(kOut, id, conv, header, extension,
                      conv->call_end.unlimited() ? conv->connect_timeout : conv->call_end);
  u32 code = CM_OK;
  while (code == CM_OK && !output->holds_data) {
    code = shake_hands(&handshake, conv, output->block);
    if (code == CM_OK) code = process_output(conv, data, length, output);
  }
  return code;
}

// Data that has come in one block with a token must outlast the exchange that follows.
u32 gather(CpicConv* conv, Bytes data) {
  constexpr u32 kRoom = 4 * appc::kMaxBlock;
  if (data.empty()) return CM_OK;
  u32& gathered = conv->qap_gathered_length;
  if (data.size() > kRoom - gathered) return fail<INVALID_LEN>(CM_PRODUCT_SPECIFIC_ERROR);
  if (conv->qap_gathered == nullptr) conv->qap_gathered.reset(new (std::nothrow) u8[kRoom]);
  if (conv->qap_gathered == nullptr) return no_memory(CM_PRODUCT_SPECIFIC_ERROR, kIn, kRoom);
  std::ranges::copy(data, conv->qap_gathered.get() + gathered);
  gathered += static_cast<u32>(data.size());
  return CM_OK;
}

u32 unprotect(u8* id, CpicConv* conv, u8* header, Bytes block, Input* input) {
  if (const u32 code = process_input(kIn, conv, block, input)) return code;
  if (conv->handshake_end.unlimited()) conv->handshake_end = conv->connect_timeout;
  Handshake handshake(kIn, id, conv, header, nullptr, conv->handshake_end);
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
