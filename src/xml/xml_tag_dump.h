// xml_tag_dump.h
// A tag in the trace, and the names of its codes.
#pragma once

#include "xml/xml_tags.h"

const VEM_UC* XMLTagTypeText(const XMLTag* tag);
const VEM_UC* XMLTagVarTypeText(const XMLTag* tag);
const VEM_UC* XMLTagIdText(const XMLTag* tag);
const VEM_UC* XMLPCDataTypeText(u32 data_kind);

// One row of a table, then name and text as hex lines. A negative index shows as "TOP".
bool XMLTagDump(const XMLTag* tag, bool with_header, i32 stack_index);
