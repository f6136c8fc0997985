// session_export.h
// No program's call leads here yet, except to release_exported_contexts.
// A session as bytes, to hand a protected connection to another process of the same build of the
// library. The bytes hold the session's keys: they are as secret as its data.
#pragma once

#include "security/security_records.h"

constexpr u32 kQapExportBufferSize = 28000;  // the least that QapExportContext_r takes

// Both end the session and leave null; after a failure it goes on. *fix_proc is 1 when the bytes
// are good only in this process, and only once, because something of the session cannot move.
// The bytes of the first are good until the next export or QapDone.
i32 QapExportContext(QAP_HDL** session, const u8** context, u32* length, u8* fix_proc);
i32 QapExportContext_r(QAP_HDL** session, u8* buffer, u32 size, u32* length, u8* fix_proc);

i32 QapImportContext(const u8* context, u32 length, QAP_HDL** session);

// Whether the session's security context is bound to this process just now.
i32 QapQueryFixProcess(QAP_HDL* session, u8* fix_process);

// For QapDone, under the lock and before it unloads: the last export, and whatever is bound to the
// process and was never imported again.
void release_exported_contexts() REQUIRES(qap_lock);
