// front_end_process.h
// Starts the front end and waits up to three minutes for its answer (front_end_answer.h). No shell
// sees the arguments, and nothing of this process is changed. Any thread may call.
#pragma once

#include "services/front_end/front_end_answer.h"

// A FrontEndResult, with the reason in the message unless the answer had no known form. A null
// program is the registered one, or "dirodi". The system's id and number are not used. The code
// page, unless null, becomes VEM_CODEPAGE for that process.
i32 zop_gui_start_process(const VEM_UC* program, const VEM_UC* arguments, const VEM_UC* system_id,
                          i32 system_number, VEM_UC* message, VEM_UC* connect_string,
                          const VEM_UC* code_page = nullptr);

// 1 with what stands between the option, in any letter case, and the stop; else 0 with nothing. May
// throw std::bad_alloc.
i32 zop_gui_find_option(TextView text, TextView option, VEM_UC stop, std::u16string* value);
