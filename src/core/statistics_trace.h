// statistics_trace.h
// The elements of a thread's statistics file (trace_files.h). Nothing is written for a handle
// without a connection, or at level 0.
#pragma once

#include "zop/types.h"

void zop_stx_xml_handle_open(ZOP_HANDLE handle);  // after zop_stx_open_start
void zop_stx_xml_handle_close(ZOP_HANDLE handle);
void zop_stx_xml_call(ZOP_HANDLE handle, const VEM_UC* unused);

// Writes the text with references for the five special characters of XML, as far as there is room,
// and answers the buffer.
constexpr unsigned kEscapedSize = 2047;
VEM_UC* zop_stx_xml_escape(const VEM_UC* text, VEM_UC buffer[kEscapedSize]);
