// plain_parameters.h
// Most parameters are texts and numbers of a fixed length that travel exactly as they lie in
// memory. These two take a run of such straight into and out of the connection's buffer. They stop
// at the first that needs anything more, and leave it to the general writer and reader, which would
// give the same for all.
#pragma once

#include "call/call_context.h"
#include "call/receive_descriptor.h"

// Answers the first entry that has not been written.
const ZOP_PARAMETER* put_plain_parameters(const ZopCallCtx& context,
                                          const ZOP_PARAMETER* parameter);

// For the receive loop, wherever a parameter may begin.
void take_plain_parameters(ZopCntl& connection, ZopRecvDesc* descriptor);
