// unicode_messages.h
// Messages about text that could not be converted, read or held. They are framed, name the place in
// the code, and go through one writer; the developer trace cannot be used this far down. All keep
// errno, except where stated, and need no memory.
#pragma once

#include "platform/types.h"
#include "text/utf8_units.h"

enum UnicodeMessageLevel : int {
  U16AUX_NONE = 0,
  U16AUX_LOW = 1,
  U16AUX_MEDIUM = 4,
  U16AUX_HIGH = 16
};

using UnicodeMessageWriter = int (*)(const char* text, std::size_t length);

// Sets the level, and the writer unless it is null, and reports the new level.
void u16aux_setLevel(UnicodeMessageWriter writer, int level);
int unicode_message_level();
void silence_unicode_messages();                           // level 0 without a report
int unicode_level_named(const char* name, int otherwise);  // "none", "low", "medium" or "high"

// A message with a text of the caller's, and the line that ends a message sent in parts.
void u16aux_message(const char* text, const char* file, int line, bool end);
void u16aux_endMessage();
void u16aux_dumpBytes(const void* bytes, std::size_t count);
void u16aux_dumpUnits(const VEM_UC* units, std::size_t count);

// The conversion of `input` into at most n units of `output` (which may be null) met invalid UTF-8.
// It is repeated there to show the place.
void u16aux_invalidUtf8(VEM_UC* output, const char* input, std::size_t n, const char* file,
                        int line, const char* function);
// Reading a stream met the invalid form behind `count` units (null: of no interest).
void report_invalid_read(const char* body, int line, const Utf8Form& form, const VEM_UC* units,
                         std::size_t count);

void u16aux_outOfMemory(const char* function, const char* file, int line);  // sets errno 12
void u16aux_arrayTooSmall(const char* length_name, const char* function, const char* array,
                          const char* file, int line);
void u16aux_fileTrace(const char* path, int file_number, const char* function, const char* file,
                      int line);
void u16aux_internalError(const char* file, int line);
void u16aux_formatError(const VEM_UC* format, VEM_UC offender, const char* file, int line);

// Reports a text at an odd address, and answers the address.
const VEM_UC* dbgAlignCheckStringU16(const VEM_UC* text);
