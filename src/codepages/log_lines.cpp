#include "codepages/log_lines.h"

#include <algorithm>
#include <atomic>

namespace {

std::atomic<TextWriter> log_writer = nullptr;

// Each line stands behind its length.
struct HeldLines {
  u32 holds;
  u32 length;
  VEM_UC units[1000];
};
thread_local constinit HeldLines held = {};

}  // namespace

void write_log_line(const VEM_UC* text, i32 length) {
  if (held.holds == 0) {
    const TextWriter writer = log_writer;
    return (writer != nullptr ? writer : rscpgtw_get_text_writer(1))(text, length);
  }
  // The first lines tell the cause; what finds no room behind them is lost.
  if (held.length + 1 + length > std::size(held.units)) return;
  held.units[held.length] = static_cast<VEM_UC>(length);
  std::copy_n(text, length, held.units + held.length + 1);
  held.length += 1 + length;
}

void set_log_writer(TextWriter writer) { log_writer = writer; }

void hold_log_lines() { ++held.holds; }

void release_log_lines() {
  if (--held.holds == 0 && held.length != 0) write_held_log_lines();
}

void write_held_log_lines() {
  const HeldLines lines = held;  // the writer may come back to the converter
  held.holds = held.length = 0;
  for (u32 at = 0; at < lines.length; at += 1 + lines.units[at])
    write_log_line(lines.units + at + 1, lines.units[at]);
  held.holds = lines.holds;
}
