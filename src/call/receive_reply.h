// receive_reply.h
// One whole receive of parameters and tables: a client's of a reply, or a server's of a call behind
// its name.
#pragma once

#include "call/receive_descriptor.h"

// All but the first four close the connection, and so does an exception that is not taken.
enum ReceiveResult : u32 {
  RCV_OK = 0,
  RCV_EXCEPTION = 1,
  RCV_CALL = 3,  // the partner calls back; its message goes on behind kIdCall
  RCV_INTERRUPTED = 5,
  RCV_SYSTEM_FAILURE = 2,  // also an error message of the partner
  RCV_CLOSED = 4,          // by the partner, without a word
  RCV_BAD_PARAMETER = 6,
  RCV_CONVERSION = 7,
  RCV_NO_MEMORY = 8,
  RCV_LOCAL_LAYER = 9,
};

// Is offered the key in descriptor->exception, with message and message_id, and answers 0 to take
// it. After a failure the keys are "SYSTEM_FAILURE" and "COMMUNICATION_FAILURE".
using ZopErrorCallback = u32 (*)(ZopRecvDesc* descriptor);

struct ZopReceiveState {
  u32 mark_seen;         // out: 1 after kIdReceiveMark
  ReceivePhase phase;    // in: where the loop starts; out: 0
  u32 parameters_begun;  // out: 1 after kIdParametersBegin
};

// Any callback may be null, and so may the state. Context and exception buffer are the callbacks'.
ReceiveResult ZopExtendedReceive(ZOP_HANDLE handle, ZopNamedCallback named, ZopFindCallback find,
                                 void* context, ZopErrorCallback on_error, VEM_UC* exception_buffer,
                                 ZopReceiveState* state);
// The same from kPhaseParameters on.
ReceiveResult zop_extended_receive(ZOP_HANDLE handle, ZopFindCallback find, void* context,
                                   ZopErrorCallback on_error, VEM_UC* exception_buffer,
                                   ZopReceiveState* state);

// At the library's start: gives the core's receive loop the handlers of this room, which are all
// but those of XML and of released objects.
void zop_install_receive_handlers();

// ---- Its steps ---------------------------------------------------------------------------------
// A container of an exception or an error message.
GetCode zop_read_error_info(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length);

// The ends of a receive that has not succeeded.
ReceiveResult rcv_exception(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error);
ReceiveResult rcv_message(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error);
ReceiveResult rcv_param(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error);
ReceiveResult rcv_memory(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error);
ReceiveResult rcv_shm_plugin(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error);
ReceiveResult rcv_conversion_error(ZOP_HANDLE handle, GetCode code, ZopRecvDesc* descriptor,
                                   ZopErrorCallback on_error);
ReceiveResult rcv_default(ZOP_HANDLE handle, GetCode code, ZopRecvDesc* descriptor,
                          ZopErrorCallback on_error);
