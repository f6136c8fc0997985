// context_establishment.h
// A session's security context: made step by step from the partner's tokens, and replaced before it
// ends. Inside the layer: under its lock, with an adapter loaded.
#pragma once

#include "security/frames.h"

// One step. `input` is empty for an initiator's first; `output` is for the partner, and may be
// empty. The last step leaves the session ESTABLISHED with a partner who is proven, and is the
// expected one if there was any. A failure leaves it in ERROR.
i32 QapPEstablishContext(QAP_HDL* session, QapBytes input, GssBuffer* output) REQUIRES(qap_lock);

// Drops the context and starts again in one of the four DO_ states, or ends in ERROR. The partner's
// name stays, so that nobody else can take the session over.
i32 QapPReplaceContext(QAP_HDL* session, QapSessionState state) REQUIRES(qap_lock);

// The seconds that the context of an established session has left.
i32 QapPContextTime(QAP_HDL* session, u32* lifetime) REQUIRES(qap_lock);
