// servers.h
// For benchmarks of whole calls: servers that run as processes of their own.
#pragma once

#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <source_location>
#include <string>

#include "stand_in/link.h"

namespace bench {

using Port = std::uint16_t;

inline void require(bool condition, std::source_location place = std::source_location::current()) {
  if (condition) return;
  std::fprintf(stderr, "%s: line %u has failed\n", place.file_name(), place.line());
  std::abort();
}

inline std::u16string wide(const std::string& text) { return {text.begin(), text.end()}; }

// Runs the server in a child that ends with this process. It calls ready() when it can be called.
template <class Server>
Port start(Server server) {
  Port port = 0;
  close(stand_in::listen_on_loopback(&port));
  int ends[2];
  require(pipe(ends) == 0);
  if (fork() == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    server(port, [&] { require(write(ends[1], "", 1) == 1); });
    _exit(1);
  }
  close(ends[1]);
  char sign;
  require(read(ends[0], &sign, 1) == 1);
  return port;
}
using Ready = std::function<void()>;

}  // namespace bench
