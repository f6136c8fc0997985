// protocol_engine.h
// Data through a session. The engine does no input or output: the caller carries its frames.
//
//   To send:     QapProcessOutput, and send the frame that comes out. While *idone is 0 a context
//                is being established or renewed: receive, and then offer the same data again.
//   To receive:  QapProcessInput; send backbuf, if any, and take obuf, if any.
//
// What the two hand out lies in the session or in the caller's input, and is good until the
// session's next call. A session without a role passes data as it is.
#pragma once

#include "security/security_records.h"

i32 QapProcessOutput(QAP_HDL* session, const void* ibuf, i32 ilen, u8* idone, const u8** obuf,
                     u32* oused);

// The input is one or more whole frames, taken until the first that fails. Of a failure's data
// (QAPERR_INSECURE, QAPERR_SHUTDOWN_MSG) nobody knows who sent it.
i32 QapProcessInput(QAP_HDL* session, const void* ibuf, i32 ilen, const u8** obuf, u32* olen,
                    const u8** backbuf, u32* backlen);
