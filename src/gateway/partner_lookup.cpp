#include "gateway/partner_lookup.h"

#include <string_view>

#include "gateway/cpic_failures.h"
#include "gateway/protected_conversation.h"
#include "gateway/side_info_file.h"
#include "security/protection_quality.h"

namespace cpic {
namespace {

GW_SI_PARAM row(std::u16string_view key, void* value, u32 capacity, GW_SI_TYPE type,
                bool is_given) {
  return {.key = key.data(),
          .key_length = static_cast<u32>(key.size()),
          .value = value,
          .capacity = capacity,
          .type = type,
          .assigned = is_given};
}

template <std::size_t N>
GW_SI_PARAM text_row(const VEM_UC* key, VEM_UC (&text)[N], bool is_settled = false) {
  return row(key, text, N - 1, GW_SI_TEXT, is_settled || text[0] != 0);
}

constexpr u32 kNumberWidth = 7;
GW_SI_PARAM digit_row(const VEM_UC* key, u8* digit, bool is_given) {
  return row(key, digit, kNumberWidth, GW_SI_DIGIT, is_given);
}

// The reader needs a place for a number before it is known whether there is one.
struct Number {
  const VEM_UC* key;
  std::optional<i32>* target;
  bool is_given;
  i32 value = 0;

  GW_SI_PARAM as_row() { return row(key, &value, kNumberWidth, GW_SI_U32, is_given); }
};

// Answers a CpicError. *wants_protection: the entry does, and the caller is settled on none.
u32 read_entry(Partner* partner, bool* wants_protection) {
  CpicQapData& qap = partner->qap;
  u8 unheeded_mode = kQapModeOff, quality = QAP_QOP_NONE;
  const bool settled = partner->qap_is_settled;
  VEM_UC protocol[2] = {partner->gateway.protocol != u' ' ? partner->gateway.protocol : u'\0'};
  Number numbers[] = {
      {u"CPIC_TRACE", &partner->trace_level, partner->trace_level.has_value()},
      {u"BUFFERING", &partner->buffering, settings.buffering.has_value()},
      {u"CONNECT_TIMEOUT", &partner->connect_timeout, false},
      {u"TRACE_RAW", &partner->trace_raw, settings.trace_raw.has_value()},
      {u"TRACE_APPCHDR", &partner->trace_appchdr, settings.trace_appchdr.has_value()},
  };
  GW_SI_PARAM table[] = {
      numbers[0].as_row(),
      numbers[1].as_row(),
      numbers[2].as_row(),
      numbers[3].as_row(),
      numbers[4].as_row(),
      text_row(u"GWHOST", partner->gateway.host),
      text_row(u"GWSERV", partner->gateway.service, partner->service[0] != 0),
      text_row(u"LU", partner->lu, partner->needs_no_lu),
      text_row(u"TP", partner->tp),
      text_row(u"PROTOCOL", protocol),
      text_row(u"QAP_PARTNERNAME", qap.partnername, settled),
      text_row(u"QAP_MYNAME", qap.myname, settled || partner->has_qap_myname),
      text_row(u"QAP_LIB", qap.lib, settled),
      settled ? digit_row(u"QAP_MODE", &unheeded_mode, false)
              : digit_row(u"QAP_MODE", &qap.mode, qap.mode != kQapModeNotSet),
      digit_row(u"QAP_QOP", &quality, settled),
      digit_row(u"QAP_ROLE", &qap.role, settled || partner->has_qap_role),
      {},
  };
  u32 error = 0;
  ReadSideInfo(nullptr, partner->destination, table, 0, &error);
  *wants_protection = unheeded_mode != kQapModeOff;
  qap.qop = static_cast<u8>(stronger_qop(qap.qop, quality));
  if (protocol[0] != 0) partner->gateway.protocol = protocol[0];
  for (std::size_t i = 0; i < std::size(numbers); ++i) {
    if (!numbers[i].is_given && table[i].assigned != 0) *numbers[i].target = numbers[i].value;
  }
  return error;
}

bool knows_gateway(const Partner& partner) {
  return partner.gateway.host[0] != 0 && partner.service[0] != 0 &&
         partner.gateway.protocol != u' ';
}

}  // namespace

Partner::Partner() {
  get_gateway_defaults(&gateway);
  qap.role = kQapInitiator;
}

bool Partner::is_complete() const {
  const bool knows_qap =
      qap_is_settled || (qap.mode == kQapModeOn && qap.partnername[0] != 0 && has_qap_myname &&
                         qap.lib[0] != 0 && qap.qop != 0 && has_qap_role);
  return knows_gateway(*this) && (lu[0] != 0 || needs_no_lu) && tp[0] != 0 &&
         trace_level.has_value() && knows_qap;
}

u32 read_side_info(Partner* partner) {
  constexpr u32 kFailed = CM_PRODUCT_SPECIFIC_ERROR;
  bool wants_protection;
  if (const u32 error = read_entry(partner, &wants_protection)) {
    const bool is_missing = error == C_NO_SIDE_INFO || error == C_NO_SIDE_INFO_ENTRY;
    if (!is_missing || !knows_gateway(*partner)) {
      ErrTrace(DpTrcHandle);
      return kFailed;
    }
    ErrClear();
  }
  const VEM_UC* const entry = partner->destination;
  if (partner->gateway.host[0] == 0) return fail<C_NO_HOST_IN_SIDE_INFO>(kFailed, entry);
  if (partner->service[0] == 0) return fail<C_NO_SERV_IN_SIDE_INFO>(kFailed, entry);
  if (partner->gateway.protocol == u' ') return fail<C_NO_PROT_IN_SIDE_INFO>(kFailed, entry);
  if (wants_protection) return fail<C_QAP_MODE_ON>(kFailed, entry, partner->tp);
  return STQapCheckMode(
      partner->qap.mode);  // a misspelt wish for protection must not count as none
}

}  // namespace cpic
