// xml_calls.h
// No program's call leads here yet.
// Calls that send one document, given as a string, and get one back. The caller frees that with
// ZopFreeStringU. They are not exported.
#pragma once

#include "core/result_codes.h"
#include "text/record_texts.h"
#include "zop/client.h"

struct XmlParameter {
  TextView name;  // of an answer: that of its root element, or empty for any
  char** text;
};

// Calls a function with the two as its parameters, and answers as ZopCallReceiveU does.
ZOP_RC zop_call_function_with_xml(ZOP_HANDLE handle, const VEM_UC* function, XmlParameter request,
                                  XmlParameter answer, VEM_UC** exception);

// The document is the whole call, and says itself what it asks for. Only other systems serve such a
// call: a server of this library fails it. The first sends it, the second also awaits the answer.
IoCode zop_xml_call(ZOP_HANDLE handle, const char* document);
ZOP_RC XMLZopCallReceive(ZOP_HANDLE handle, const char* document, char** answer,
                         VEM_UC** exception);
