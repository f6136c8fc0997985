// partner_fault.h
// What would be a runtime error if the program had caused it, but came from a partner: it fails the
// receive, and so ends that one connection.
//
//   return partner_fault(handle, u"CALL_FUNCTION_TABINFO", {8});
#pragma once

#include <initializer_list>

#include "core/result_codes.h"
#include "tables/raise.h"
#include "zop/types.h"

// Writes the id and its parameters (integers or strings) to the error file, leaves them as the
// thread's message, and answers the code. That of a failed read is ZOPGET_READ_ERROR.
[[nodiscard]] GetCode partner_fault(ZOP_HANDLE handle, const VEM_UC* error_id,
                                    std::initializer_list<tables::ErrorParameter> parameters = {},
                                    GetCode code = ZOPGET_INVALID);
