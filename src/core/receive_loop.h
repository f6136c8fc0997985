// receive_loop.h
// Reads containers and hands each to its handler (receive_handlers.h), until the message ends or a
// container ends this receive. Whatever the partner sends, the loop itself takes no memory. After a
// failure the rest of the message is unread, and the caller closes the connection.
#pragma once

#include "core/receive_handlers.h"

// One receive, which makes the connection the thread's current one. It answers
//   ZOPGET_OK           the message has ended, or what the phase waits for has come
//   ZOPGET_EXCEPTION, ZOPGET_MESSAGE, ZOPGET_CALL, ZOPGET_INTERRUPTED
//                       the partner has said so; its message goes on behind that container
//   ZOPGET_CLOSED       the partner closes, and this side has closed too
// or a failure, the loop's or a handler's. A receive that starts in kPhaseCallHead stays there.
GetCode ox_zopget(ZOP_HANDLE handle, ReceivePhase phase, ZopRecvDesc* descriptor);
// The loop alone. A head of kIdRawData ends it and must announce raw_length bytes.
GetCode get_run(ZOP_HANDLE handle, ReceivePhase phase, u32 raw_length, ZopRecvDesc* descriptor);

// The data of the containers that the core understands itself.
GetCode zopget_protocol(ZOP_HANDLE handle);                    // the partner's handshake
GetCode zopget_Sso2(ZOP_HANDLE handle, u32 length);            // its request for a logon ticket
GetCode zopget_rot_unregister(ZOP_HANDLE handle, u32 length);  // an object that it has released
