// opening_steps.h
// What the two ways of opening a conversation share. A failure leaves no entry.
#pragma once

#include "gateway/conversation_steps.h"
#include "gateway/partner_lookup.h"

namespace cpic {

// Takes an entry with its buffer, connects it to the partner's gateway and starts its protection.
u32 connect_to_partner(const VEM_UC* call, const Partner& partner, CpicConv** conv);

// Writes the request's header to conv->header(), and its extension.
u32 build_opening(CpicConv* conv, u8 request, const Partner& partner, u8* extension);

}  // namespace cpic
