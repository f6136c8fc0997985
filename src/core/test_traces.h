// test_traces.h
// For tests of what is written into files: the fixture of connections, with clocks that stand still
// until the test moves them.
#pragma once

#include <ctime>

#include "core/test_transport.h"
#include "core/trace_files.h"
#include "platform/process.h"
#include "platform/services.h"

class ProtocolTraceTest : public ConnectionTest {
 protected:
  static constexpr i64 kStart = 1'710'504'000;  // Friday 15 March 2024, 12:00:00 UTC

  ProtocolTraceTest() {
    platform::set_environment("TZ", "UTC");
    tzset();
    set_second(kStart);
    platform::services.wall_clock_ns = [] { return now_ns_; };
    platform::services.monotonic_ns = [] { return now_ns_; };
  }

  static void set_second(i64 second) { now_ns_ = second * 1'000'000'000; }
  static void pass_ms(double milliseconds) { now_ns_ += static_cast<i64>(milliseconds * 1e6); }

  // What the action adds to the thread's trace.
  std::string traced_by(const std::function<void()>& action) const {
    zop_trace_puts(u"");
    const std::size_t before = trace_file().size();
    action();
    return trace_file().substr(before);
  }

  static std::string text_of_file(const std::filesystem::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  static std::size_t count(const std::string& text, const std::string& part) {
    std::size_t found = 0;
    for (std::size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) ++found;
    return found;
  }

 private:
  static inline i64 now_ns_;
};
