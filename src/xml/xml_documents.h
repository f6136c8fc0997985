// xml_documents.h
// Documents as the values of parameters. A received one is parsed just as far as its root element,
// whose name tells the parameter; else it goes to the parameter with the empty name, or to nobody.
// What the program sees of it stands in zop/parameters.h.
#pragma once

#include "call/receive_descriptor.h"
#include "xml/xml_parser.h"
#include "xml/xml_text.h"

// At the library's start: lets the calls send documents, and the receive loop take them.
void zop_install_xml();

// Behind the head of a container. ZOP_OK when the document is stored or nobody wants it,
// ZOP_MEMORY_INSUFFICIENT when the program's block cannot grow, ZOP_CLOSED when the program has
// ended the connection as it was asked for the parameter, else ZOP_FAILURE.
// Callers rely on: any id but kIdXmlDocument fails, and nothing is read.
ZOP_RC xzop_import(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 argument);

// ---- Its steps ---------------------------------------------------------------------------------
struct xzop_import_ctx {
  u32 mode;
  const XMLCcv* ccv = &xml_general_ccv;
  ZopRecvDesc* descriptor;
  XMLParser* parser;  // reads with xmlread_onebuf
  XMLBuffer* work;    // an import needs neither this
  XMLWrite* writer;   // nor this, which has no context
};

// A size of 0 means 256 bytes. Null when memory is short.
xzop_import_ctx* xzop_import_create(u64 work_size, u32 mode);
void xzop_import_free(xzop_import_ctx** context);

// The element's name as a parameter's, with zeros behind it. Its length; 0 when it does not fit.
// Callers rely on: attributes and white space count as part of it.
u32 xzop_get_value_text(const xzop_import_ctx* context, VEM_UC* name, u32 capacity,
                        const XMLTag* element);

// Asks the receive for the parameter of that name. On true, descriptor->parameter_entry is the one.
bool xzop_find_parameter(const xzop_import_ctx* context, const XMLTag* element,
                         ZopRecvDesc* descriptor, ZopValueInfo* value);
