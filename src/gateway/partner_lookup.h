// partner_lookup.h
// Where a new conversation goes. Each value comes from the first that has it: the caller, the
// layer's defaults, the side-info file.
#pragma once

#include <optional>

#include "core/connection_memory.h"
#include "gateway/conversation_table.h"
#include "gateway/cpic_setup.h"

namespace cpic {

struct Partner {
  Partner();  // with the layer's defaults; if it comes to protection, as the initiator
  ~Partner() {  // both may be routes with passwords
    wipe_bytes(&gateway, sizeof gateway);
    wipe_bytes(lu, sizeof lu);
  }
  Partner(const Partner&) = delete;
  Partner& operator=(const Partner&) = delete;

  // Empty texts are not known yet.
  const VEM_UC* destination = u"";
  GatewayDefaults gateway;
  const VEM_UC* service = gateway.service;  // a caller's may be longer
  VEM_UC lu[kMaxLuName + 1] = {};
  VEM_UC tp[kMaxTpName + 1] = {};
  bool needs_no_lu = false;
  std::optional<i32> trace_level;

  CpicQapData qap;
  bool qap_is_settled = false;  // also what it leaves empty
  bool has_qap_myname = false;  // though it may be empty
  bool has_qap_role = false;    // else its role is a default

  // What the side-info file says about the entry.
  std::optional<i32> buffering;
  std::optional<i32> connect_timeout;
  std::optional<i32> trace_raw;
  std::optional<i32> trace_appchdr;

  bool is_complete() const;  // the side-info file could add nothing that matters
};

// Fills in what is missing from the destination's entry. A missing file or entry does no harm when
// the gateway and the protocol are known. 0, 19 or 20.
u32 read_side_info(Partner* partner);

}  // namespace cpic
