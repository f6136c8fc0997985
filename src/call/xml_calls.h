// xml_calls.h
// Calls that send one XML document and get one back. They need the XML transport (call_hooks.h).
#pragma once

#include "core/text_fields.h"
#include "zop/client.h"

struct XmlParameter {
  TextView name;
  char** text;  // an 8-bit string; the caller frees one that is received
};

// Both answer as ZopCallReceiveU does. The first calls a function with the two as its parameters.
// In the second the document is the whole call, and says itself what it asks for.
ZOP_RC zop_call_function_with_xml(ZOP_HANDLE handle, const VEM_UC* function, XmlParameter request,
                                  XmlParameter answer, VEM_UC** exception);
ZOP_RC zop_call_with_xml(ZOP_HANDLE handle, XmlParameter request, XmlParameter answer,
                         VEM_UC** exception);
