// parameter_reader.h
// The containers of a parameter: perhaps its type, then its name, then its value, which goes where
// the descriptor's find callback says. A parameter that is not wanted is dropped.
#pragma once

#include "call/receive_descriptor.h"

// Into param_kind or parameter_description, and the connection's type_information if it has that.
GetCode zop_read_param_type(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, u32 id);

// Any container that names a parameter, a table, a remote object or its member.
GetCode zop_read_param_name(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, u32 id);

// The partner names a parameter that it wants back. The find callback is told, with kind 2.
GetCode zop_read_requested_param(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length);

// A STRING gets a new buffer, which the program frees; those of an XSTRING and a BLOB are resized.
GetCode ox_zopfvalue(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, bool scrambled);

// A call back has come first: the reply behind it brings all values anew. Those places become null.
void free_received_strings(ZopRecvDesc& descriptor);

// The id of a remote object. The target stays as it is when that names none of its type.
GetCode RotGetObjectFromId(ZOP_HANDLE handle, ZopValueInfo* value, u32 length);

// Notes a mark in the descriptor. Answers 1: its data are to be skipped.
u32 zop_container_hook(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length);

// ---- For tables too ----------------------------------------------------------------------------
// Asks the find callback for the place of a table or of another parameter, and sets *wanted. A
// place of the other sort is a partner_fault.
GetCode find_target(ZopCntl& connection, ZopRecvDesc& descriptor, bool is_table,
                    ZopValueInfo* value, bool* wanted);

// After ZOPGET_BAD_PARAMETER, for both sides: the length of the value or line has been refused.
void note_misfit(const ZopRecvDesc& descriptor);

// What the partner has said of a parameter's type and kind must not pass on to the next.
void forget_parameter_type(ZopCntl& connection, ZopRecvDesc& descriptor);
