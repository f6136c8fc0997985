// driver_reports.h
// The lines that drivers, and the services themselves, write into the error file and the trace.
#pragma once

#include <source_location>

#include "text/record_texts.h"

// RemObjCallbacks::error, trace and set_trace.
void remObjDrvError(const VEM_UC* key, const VEM_UC* source, i32 line, const VEM_UC* format, ...);
void remObjDrvTrace(const VEM_UC* source, i32 line, const VEM_UC* format, ...);
void remObjDrvSetTrace(i32 level);

// The file's name within a path, or within the "$Id: path#revision" of a version control.
TextView remObjSourceName(const VEM_UC* source);

inline constexpr VEM_UC kObjectsSource[] = u"zopobj";

inline void report_object_error(const VEM_UC* key, const VEM_UC* text,
                                i32 line = std::source_location::current().line()) {
  remObjDrvError(key, kObjectsSource, line, u"%s", text);
}
