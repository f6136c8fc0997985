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

// A container whose head has been read. Its handler reads exactly length bytes, or none and sets
// skip. The trailer is the loop's.
struct ReceivedContainer {
  ZOP_HANDLE handle;
  ZopRecvDesc* descriptor;
  u16 id;
  u32 length;
  ReceivePhase phase;  // the handlers of table info and lines move it on
  bool skip;
};

using ContainerHandler = GetCode (*)(ReceivedContainer& container);

struct ReceiveHandlers {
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
  ContainerHandler issued_ticket;

  ContainerHandler name;  // of a parameter, a table, an object or its member
  ContainerHandler requested_parameter;
  ContainerHandler parameter_type;
  ContainerHandler value;
  ContainerHandler mark;  // empty containers that the receive only notes
  ContainerHandler error_info;

  ContainerHandler table_info;
  ContainerHandler line;
  ContainerHandler cut_line;
  ContainerHandler used_length;
  ContainerHandler compressed_piece;  // and the end of the pieces
  ContainerHandler table_reference;
  ContainerHandler delta;

  ContainerHandler xml;
  void (*release_object)(ZOP_HANDLE handle, const Uuid& id);
};

inline constinit ReceiveHandlers zop_receive_handlers = {};
