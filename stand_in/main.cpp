// stand_in_gateway [PORT]
// Says its port in one line, and serves until it is ended.
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <exception>

#include "stand_in/gateway.h"

int main(int argc, char** argv) try {
  const int port = argc > 1 ? std::atoi(argv[1]) : 0;
  const stand_in::Gateway gateway({.port = static_cast<std::uint16_t>(port)});
  std::printf("%u\n", gateway.port());
  std::fflush(stdout);
  for (;;) pause();
} catch (const std::exception& error) {
  std::fprintf(stderr, "stand_in_gateway: %s\n", error.what());
  return 1;
}
