// control_message_actions.h
// What the layer does with a control message that has arrived: it answers pings and requests,
// counts the answers to its own, and takes part when connections are handed over.
#pragma once

#include "network/network_records.h"

// Acts on one received message of any handle, buffered or not. 0: no control message, the data is
// the reader's. Otherwise *length becomes 0 and the answer is NIEOPCODE (done), NIEPING (the answer
// to a keep-alive), the code of an error report, or that of a failure.
i32 NiProcMsg(NiHdlRec* rec, const void* data, u32* length);
