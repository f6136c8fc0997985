// credentials.h
// The own credentials. Inside the layer: under its lock, with an adapter loaded. An empty name
// stands for the default identity; lifetimes are seconds and may be null.
#pragma once

#include "security/security_records.h"

// With `soft` a failure is only traced, and credentials that are missing or have expired are none,
// provided that the lifetime is asked for: it is 0 then.
i32 QapPAcquireCred(QAP_HDL* session, const QapNameRec& name, gss_cred_usage_t usage, bool soft,
                    GssCredentials* credentials, u32* lifetime) REQUIRES(qap_lock);

// How long fresh credentials of the session's own name would last; 0 when there are none.
i32 QapPCheckCred(QAP_HDL* session, gss_cred_usage_t usage, u32* lifetime) REQUIRES(qap_lock);

// Fills the record with the name that its credentials have.
i32 QapPNameFromCred(QAP_HDL* session, QapNameRec* name, gss_cred_usage_t usage, u32* lifetime)
    REQUIRES(qap_lock);
