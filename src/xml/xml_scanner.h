// xml_scanner.h
// Cuts a reader's bytes into tokens, which may span any number of windows. It reads UTF-8 alone,
// knows nothing of nesting, and refuses all that begins with "<!" but comments. It accepts any
// value of an attribute; xml_attribute_rules.h is for whoever wants some of them judged.
#pragma once

#include "xml/xml_reader.h"
#include "xml/xml_reports.h"
#include "xml/xml_tags.h"

struct XMLVersion {
  u32 major_number = 1;
  u32 minor_number = 0;
};

struct XMLScanner {
  u32 mode;
  XMLStatus status;       // of the last failure, or the note XML_NO_DECLARATION; never cleared
  const VEM_UC* message;  // more on the last operation's status, or null

  // What the attribute rules have read.
  XMLVersion declaration_version;
  XMLVersion element_version;
  bool standalone;
};

// After a failure the document is given up: reader and tag stay as they are.
enum XMLScanResult : i32 {
  XML_SCAN_FAILED = -1,
  XML_SCAN_ENDED = 0,  // the input has; whether that is a failure is the caller's affair
  XML_SCAN_DONE = 1,
};

XMLScanner* XMLScannerCreate(u32 mode);
void XMLScannerFree(XMLScanner** scanner);
// The vocabulary is constant and needs no preparation.
inline bool XMLScannerGlobalInit() { return true; }

// Takes the byte-order mark and the declaration, whose attributes go into the tag. It looks for
// them in the first window only, and never answers XML_SCAN_ENDED.
XMLScanResult XMLScannerInit(XMLScanner* scanner, XMLReader* reader, XMLTag* tag);

// A tag, a comment or a processing instruction; text, when no '<' is next.
XMLScanResult XMLScannerNextToken(XMLScanner* scanner, XMLReader* reader, XMLTag* tag);

// Adds all up to the next '<' to the tag's text.
XMLScanResult XMLScannerReadPCData(XMLScanner* scanner, XMLReader* reader, XMLTag* tag);

// Gives the tag the id that its local name has in the vocabulary, or XML_ID_UNKNOWN.
XMLTagId XMLScannerSetTagId(XMLScanner* scanner, XMLTag* tag);
