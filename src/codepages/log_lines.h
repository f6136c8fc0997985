// log_lines.h
// The converter's lines for the system log. What takes them may block, such as a pipe that nobody
// reads, and all threads that convert would wait with the one that writes. So a thread holds its
// lines back for as long as it has the cache's lock.
#pragma once

#include "codepages/converter_errors.h"

void write_log_line(const VEM_UC* text, i32 length);  // a TextWriter

// Where they go; null, as at the start: to text writer 1.
void set_log_writer(TextWriter writer);

// For the cache's lock, at each entry and behind each leaving: the last one writes the lines.
void hold_log_lines();
void release_log_lines();

void write_held_log_lines();  // also under the lock, before the process ends
