// scan_engine.h
// scanf for 16-bit text. Conversions: d i u o x X c s [ n e f g and %, with a width, '*' and the
// lengths of format_engine.h; 'l' makes a floating-point target a double.
#pragma once

#include "formatter/formatter_interface.h"

namespace formatter {

// As ScanFunction in formatter_interface.h.
int scan(std::FILE* stream, const VEM_UC* text, const VEM_UC* format, va_list arguments);

}  // namespace formatter
