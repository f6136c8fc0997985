// handshake.h
// All frames but those of data: how two sessions come to a context, renew it, and part.
//
//   initiator            acceptor
//              <-  INIT_REQ      only when the acceptor is the first to speak
//   INIT       ->                as often as the mechanism needs;
//              <-  ACCEPT
//   INIT_ACK  <->  ACCEPT_ACK    from the side that has no more token, if the other waits for one
//
// A refresh is the same with a flag, and is begun by whoever is about to send when the context
// nears its end. The initiator, whose credentials decide, may answer a request with REJECTED.
//
// Nothing proves who has sent these frames, and nothing ties a new context to the old one but the
// two names. So a renewal that nobody can have a reason for is refused where it could do harm.
//
// Inside the layer: under its lock, with an adapter loaded. A frame for the partner is left in the
// session's frame buffer.
#pragma once

#include "security/frames.h"

// The first frame of a session in one of the four DO_ states. There is none when the session goes
// on with its old context, because it gets no new one.
i32 begin_handshake(QAP_HDL* session) REQUIRES(qap_lock);

// Before an established session sends: puts it into a DO_ state when a refresh is due.
i32 consider_refresh(QAP_HDL* session) REQUIRES(qap_lock);

// Any frame but the data of an established session.
i32 take_control_frame(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock);

// The only error that is ever sent is QAPERR_WRONG_TARGET. One that is received ends the session.
i32 QapPMakeErrorFrame(QAP_HDL* session, i32 code, u16 flags, QapBuf* buffer) REQUIRES(qap_lock);
i32 QapPReceiveErrorFrame(QAP_HDL* session, const QapParsedFrame& frame) REQUIRES(qap_lock);
