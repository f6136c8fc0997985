// server_data.h
// The serving side behind a call's name (zop/server.h), and its steps for the library's own
// functions.
#pragma once

#include "call/receive_reply.h"
#include "zop/server.h"

// Receives a call's values and makes its tables. A failure leaves none of the library's behind.
ReceiveResult zop_getdata_body(ZOP_HANDLE handle, const ZOP_PARAMETER* importing,
                               ZOP_TABLE* tables);

// Before a message is written while a call is served. Values that nobody has read are lost then.
// Where something behind them counts, they are received here first, and dropped. After a failure
// the connection is closed.
IoCode zop_drop_values(ZOP_HANDLE handle);

// Write and send an answer, and delete the library's tables whatever comes of it. After a failure
// the caller closes the connection.
IoCode zop_send_data_body(ZOP_HANDLE handle, const ZOP_PARAMETER* exporting, ZOP_TABLE* tables);
IoCode zop_raise_body(ZOP_HANDLE handle, const VEM_UC* key, ZOP_TABLE* tables);
