// receive_handlers.h
// The receive loop knows which container may come when; what the data mean is known to the room of
// the calls, which fills this record when the library starts. The loop skips a container whose
// handler is missing.
#pragma once

#include "core/control_block.h"

// Which containers may come next.
enum ReceivePhase : i32 {
  kPhaseCallHead = 0,    // connect data, sign-on and the function's name
  kPhaseParameters = 1,  // names of parameters and tables, exceptions, messages
  kPhaseValue = 2,
  kPhaseTableInfo = 3,
  kPhaseTableLines = 4,
  kPhaseDeltaData = 5,
  kPhaseReplyOrCall = 7,
  kPhaseObjectMember = 8,
};

// What one receive is to fill. The loop only hands it on.
struct ZopRecvDesc;

// A container whose head has been read. Its handler reads exactly length bytes (zopget_read of
// container_reader.h), or none and sets skip; anything else ends the receive with
// ZOPGET_CHAIN_BROKEN. The trailer is the loop's. Any answer but ZOPGET_OK ends the receive with
// it.
//
// Id and length are the partner's word: a length may be anything up to 4 GB, and need not be
// followed by that many bytes.
struct ReceivedContainer {
  const ZOP_HANDLE handle;
  ZopCntl* const connection;  // good until a read fails
  ZopRecvDesc* const descriptor;
  u16 id;
  u32 length;
  ReceivePhase phase;  // the handlers of table info and lines move it on
  bool skip;
};

using ContainerHandler = GetCode (*)(ReceivedContainer& container);

struct ReceiveHandlers {
  // In any phase, except sign_on, sign_on_mode and function_name, which only a call's head has.
  ContainerHandler protocol_header;
  ContainerHandler unicode_header;
  ContainerHandler connect_data;  // who the partner is
  ContainerHandler sign_on;
  ContainerHandler sign_on_mode;
  ContainerHandler function_name;
  ContainerHandler front_end_code_page;
  ContainerHandler code_page_list;
  ContainerHandler partner_flag;
  ContainerHandler convert_flag;
  ContainerHandler uuid;
  ContainerHandler idle_timeout;
  ContainerHandler reply;  // where one begins; reads its trailer too
  ContainerHandler issued_ticket;

  // Never in a call's head, from here to delta.
  // Before each head among the parameters: may take whole pairs of name and value from the buffer.
  void (*plain_parameters)(ZopCntl& connection, ZopRecvDesc* descriptor);
  ContainerHandler name;  // of a parameter, a table, an object or its member
  ContainerHandler requested_parameter;
  ContainerHandler parameter_type;
  ContainerHandler value;
  ContainerHandler mark;  // empty containers that the receive only notes
  ContainerHandler error_info;

  ContainerHandler table_info;
  // These two may go on with further containers of their id, up to the trailer of the last.
  ContainerHandler line;
  ContainerHandler cut_line;
  ContainerHandler used_length;
  ContainerHandler compressed_piece;  // and the end of the pieces
  ContainerHandler table_reference;
  ContainerHandler delta;

  // Reads a whole run of containers, up to the trailer of the last; only kIdXmlLastPart reaches it
  // in a call's head.
  ContainerHandler xml;
  void (*release_object)(ZOP_HANDLE handle, const Uuid& id);
};

inline constinit ReceiveHandlers zop_receive_handlers = {};
