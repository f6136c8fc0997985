// sessions.h
// A session protects one connection. It is made, given its limits of protection and a role, moves
// data (protocol_engine.h), and is ended:
//
//   QAP_HDL* session;
//   QapSessionInit(&session);
//   QapSessionInitiator(session, 1, 0, "p:server@EXAMPLE.COM");
//   ...
//   QapSessionDone(&session);
//
// Until it has a role, data passes it UNPROTECTED: after a role call has failed, end it.
#pragma once

#include "security/security_records.h"

i32 QapSessionInit(QAP_HDL** session);
i32 QapSessionDone(QAP_HDL** session);  // in any state; leaves null

// ---- Roles. A session gets one, once. size_hint: the usual length of its data, or 0. -----------
// auth_type 1 has the target prove who it is, too.
i32 QapSessionInitiator(QAP_HDL* session, u32 auth_type, u32 size_hint, const char* target);
i32 QapSessionInitiatorAK(QAP_HDL* session, u32 auth_type, u32 size_hint, const u8* key,
                          u32 length);
i32 QapSessionAcceptor(QAP_HDL* session, u32 size_hint);  // whoever proves who it is
i32 QapSessionAcceptFrom(QAP_HDL* session, u32 size_hint, const char* partner);  // that one alone
i32 QapSessionAcceptFromAK(QAP_HDL* session, u32 size_hint, const u8* key, u32 length);

// ---- Quality of protection (QapQop). A null session is the default one. ------------------------
// Data goes out at `use`, which raises the maximum if need be, and must come in at `min` at least.
i32 QapSetQOP(QAP_HDL* session, i32 min, i32 max, i32 use);
i32 QapGetQOP(QAP_HDL* session, i32* min, i32* max, i32* use, i32* last_received);  // or nulls
bool QapQueryProtection(QAP_HDL* session, i32 qop);  // whether the established context offers it

// ---- Questions ---------------------------------------------------------------------------------
// In milliseconds; 0 without one. For the thread that moves the session's data, without a lock.
i32 QapContextTimeLeft(const QAP_HDL* session);

// What an adapter says of itself; cut to fit, and then with QAPERR_BUFFER_TOO_SMALL. Without a
// session the slot tells which: there is only 0.
i32 QapGetAdapterName(QAP_HDL* session, u32 slot, char* buffer, u32 size);
i32 QapGetPeerAdapterName(QAP_HDL* session, char* buffer, u32 size);

// The own name. With `check` it is that of the role's credentials, whose lifetime is told.
i32 QapGetIdentity(QAP_HDL* session, char* buffer, u32 size, u32 role, u8 check, u32* lifetime);

// ---- Inside the layer, under its lock ----------------------------------------------------------
// Makes the session ready for a new context in that role. It leaves the state to the caller.
i32 set_role_up(QAP_HDL* session, QapRole role, u32 size_hint) REQUIRES(qap_lock);

void QapPSessionCleanup(QAP_HDL* session, bool release_gss_objects, bool release_buffers)
    REQUIRES(qap_lock);
