#include "gateway/driver_steps.h"

#include <bit>
#include <utility>

#include "core/connection_errors.h"
#include "core/connection_table.h"
#include "core/last_error.h"
#include "core/shown_texts.h"
#include "core/thread_block.h"
#include "gateway/conversation_table.h"
#include "gateway/cpic_texts.h"
#include "gateway/register_program.h"
#include "gateway/send_and_end.h"

namespace cpix {

HeldEntry hold(const CpicConv* entry) {
  if (entry == nullptr) return {};
  return {.taken = true, .watch = std::bit_cast<u64>(cpic::EntryWatch(entry))};
}

bool is_still_held(const HeldEntry& entry) {
  return entry.taken && !std::bit_cast<cpic::EntryWatch>(entry.watch).released();
}

void take_conversation(ZopDriverBlock* block) {
  CpixDrvBlock& state = block->cpix;
  CpicConv* const conv = STISearchConv(state.conv_id.data(), 0);
  state.conversation = hold(conv);
  if (ZopCntl* connection = zop_get_cntl(block->own_handle)) {
    connection->conversation_id = state.conv_id;
    if (conv != nullptr && conv->qap_state == QAP_ENABLED) connection->qap_protected = true;
  }
}

u32 end_conversation(CpixDrvBlock& state) {
  state.closed = true;
  if (!is_still_held(std::exchange(state.conversation, {}))) return CM_OK;
  return STDEAL(state.conv_id.data(), nullptr);
}

void end_registration(CpixDrvBlock& state) {
  if (is_still_held(std::exchange(state.registration, {}))) {
    VEM_CMUNREGTP(state.reg_handle, nullptr);
  }
}

const VEM_UC* error_text() {
  return VEM_ICMGERR_RC(nullptr) == 0 ? CpicErrInfoText() : u"No specific info available";
}

i32 fail(IoCode code, u32 line) {
  zop_set_io_error(code, line);
  return kFailed;
}

i32 fail_call(const VEM_UC* call, IoCode code, u32 line) {
  if (code == ZOPIO_ERROR_CANCELLED) {
    zop_set_message_quiet(u"CPIC-CALL: '%s'\n%.477s", call, error_text());
  } else {
    zop_set_message(u"CPIC-CALL: '%s'\n%.477s", call, error_text());
  }
  return fail(code, line);
}

i32 fail_query(const VEM_UC* call, ZOP_ERROR_INFO_EX* error) {
  const VEM_UC* const details = error_text();
  if (error != nullptr) {
    error->group = ZOP_ERROR_COMMUNICATION;
    set_text(error->key, zop_error_group_key(ZOP_ERROR_COMMUNICATION));
    set_text(error->message, details);
  }
  zop_clear_last_error();
  zop_set_message(u"CPIC-CALL: '%s'\n%.512s", call, details);
  return kFailed;
}

ConnectMessage::ConnectMessage(TextView headline) {
  append(headline);
  append(u"\nConnect_PM  ");
}

void ConnectMessage::append(TextView text) {
  length_ += text.copy(text_ + length_, std::size(text_) - 1 - length_);
  text_[length_] = 0;
}

void ConnectMessage::add(TextView label, TextView value) {
  decltype(ZopOpenOptions::gateway_host) terminated;
  if (set_text(terminated, without_trailing_blanks(value)) == 0) return;
  append(label);
  append(zop_shown_route(terminated).data());
}

void ConnectMessage::set(const VEM_UC* details) {
  append(u"\n");
  append(details);
  zop_set_message(u"%s", text_);
}

}  // namespace cpix
