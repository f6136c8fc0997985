#include "trace/output_watch.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <string>
#include <string_view>

#include "platform/platform.h"
#include "text/character_classes.h"
#include "text/formatted_text.h"
#include "trace/trace_core.h"

namespace {

struct Pattern {
  VEM_UC* text;  // a copy of its own; null in a free slot
  DpPatternCallback callback;
};
Pattern patterns[32] GUARDED_BY(trace::lock);  // the used slots come first
Pattern* const patterns_end = std::end(patterns);

constexpr u32 kNoMaximum = 0xFFFFFFFF;
constexpr std::time_t kSecondsBetweenChecks = 5;
u32 maximum_size GUARDED_BY(trace::lock) = kNoMaximum;
DpSizeCallback size_callback GUARDED_BY(trace::lock) = nullptr;
std::time_t last_check GUARDED_BY(trace::lock) = 0;

// What callbacks write is not watched: it may well match again.
bool watching GUARDED_BY(trace::lock) = true;
struct WatchPause {
  WatchPause() { watching = false; }
  ~WatchPause() { watching = true; }
};

// false when a callback has closed a stream, which may have been this one, and when the
// line goes unwatched for want of memory.
bool report_matches(DpHandle hdl, std::FILE* stream, const VEM_UC* text) REQUIRES(trace::lock) {
  const u32 closed_before = trace::closed_streams;
  try {
    const std::u16string line = text;  // a callback that traces overwrites the text
    for (const Pattern* slot = patterns; slot != patterns_end && slot->text != nullptr; ++slot) {
      if (!DpTrcPatternMatch(line.c_str(), slot->text)) continue;
      const std::u16string pattern = slot->text;  // a callback may remove the slot
      fprintfU16(stream, u"\nDpTrc: found match for pattern >%s< in output\n", pattern.c_str());
      if (slot->callback != nullptr) slot->callback(hdl, pattern.c_str());
      if (trace::closed_streams != closed_before) return false;
    }
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

void check_size(DpHandle hdl, std::FILE* stream) REQUIRES(trace::lock) {
  const std::time_t now = trace::current_second();
  if (now - last_check <= kSecondsBetweenChecks) return;
  last_check = now;
  const i64 bytes = platform::file_size(stream);
  if (bytes <= i64{maximum_size} || maximum_size == kNoMaximum) return;
  const u32 size = static_cast<u32>(std::min<i64>(bytes, kNoMaximum));
  fprintfU16(stream, u"\nDpTrc: maximum file size reached: %u\n", size);
  if (size_callback != nullptr) size_callback(hdl, size);
}

}  // namespace

void trace::watch_output(DpHandle hdl, std::FILE* stream, const VEM_UC* line) {
  if (!watching) return;
  const WatchPause pause;
  if (patterns[0].text != nullptr && !report_matches(hdl, stream, line)) return;
  if (maximum_size != 0) check_size(hdl, stream);
}

int DpTrcAddPattern(const VEM_UC* pattern, DpPatternCallback callback) {
  const trace::LockGuard lock;
  Pattern* free_slot = std::find_if(patterns, patterns_end, [](auto& p) { return !p.text; });
  if (free_slot == patterns_end) return -1;
  const std::u16string_view text = pattern;
  free_slot->text = new (std::nothrow) VEM_UC[text.size() + 1]();
  if (free_slot->text == nullptr) return -1;
  text.copy(free_slot->text, text.size());
  free_slot->callback = callback;
  return 0;
}

int DpTrcDelPattern(const VEM_UC* pattern) {
  const trace::LockGuard lock;
  for (Pattern* slot = patterns; slot != patterns_end && slot->text != nullptr; ++slot) {
    if (std::u16string_view(slot->text) != pattern) continue;
    delete[] slot->text;
    *std::move(slot + 1, patterns_end, slot) = {};
  }
  return 0;
}

int DpTrcClearPatterns() {
  const trace::LockGuard lock;
  for (Pattern& slot : patterns) {
    delete[] slot.text;
    slot = {};
  }
  return 0;
}

int DpTrcSetMaxSize(u32 size, DpSizeCallback callback) {
  const trace::LockGuard lock;
  maximum_size = size;
  size_callback = callback;
  return 0;
}

int DpTrcResetMaxSize() { return DpTrcSetMaxSize(kNoMaximum, nullptr); }

bool DpWildMatch(const VEM_UC* text, const VEM_UC* pattern, bool prefix, bool ignore_case) {
  const auto same = [ignore_case](VEM_UC a, VEM_UC b) {
    return a == b || (ignore_case && toupperU16(a) == toupperU16(b));
  };
  // Where to try again when the text does not go on as the pattern does: behind the last '*', one
  // character later than before.
  const VEM_UC* after_star = nullptr;
  const VEM_UC* retry = nullptr;
  for (;;) {
    if (*pattern == u'*') {
      after_star = ++pattern;
      retry = text;
      if (*pattern == 0) return true;
      continue;
    }
    if (*pattern == 0 && (prefix || *text == 0)) return true;
    if (*text == 0) return false;
    const bool any = *pattern == u'?';
    const bool literal = *pattern == u'\\';
    if (literal && pattern[1] == 0) return false;
    if (any || same(*text, pattern[literal])) {  // never at the pattern's end: the text goes on
      pattern += literal ? 2 : 1;
      ++text;
    } else if (after_star != nullptr) {
      pattern = after_star;
      text = ++retry;
    } else {
      return false;
    }
  }
}

bool DpTrcPatternMatch(const VEM_UC* text, const VEM_UC* pattern) {
  if (*pattern == u'*' || *pattern == u'?') return DpWildMatch(text, pattern, true, false);
  const VEM_UC first = *pattern == u'\\' ? pattern[1] : *pattern;
  for (; *text != 0; ++text) {
    if (*text == first && DpWildMatch(text, pattern, true, false)) return true;
  }
  return false;
}
