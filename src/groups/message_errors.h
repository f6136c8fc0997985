// message_errors.h
// Failures of the message-server client in the thread's error record.
#pragma once

#include "groups/message_records.h"

// Records a code that an operation has answered, unless the record says it already or came from a
// partner.
void MsSetErrInfo(i32 code);

namespace message_server {

// Whether the thread's record came from a partner, or has that component's code already.
bool thread_has_better_error(const VEM_UC* component, i32 code);

// Each records its failure with the details, writes the record to the trace from that level on, and
// answers the code.
i32 report_wrong_server(i32 trace_level);
i32 report_incomplete_header(i32 length);
i32 report_destroyed_message(i32 length);
i32 report_no_memory(i32 bytes);
i32 report_refused_login(i32 code);

}  // namespace message_server
