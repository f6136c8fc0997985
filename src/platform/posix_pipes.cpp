#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/posix_descriptors.h"
#include "platform/posix_services.h"
#include "platform/process.h"

namespace platform {
namespace {

Descriptor open_socket() {
  Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // The other process may have been stopped, or hang.
  constexpr timeval kLongestWait = {.tv_sec = 5, .tv_usec = 0};
  for (int direction : {SO_SNDTIMEO, SO_RCVTIMEO}) {
    setsockopt(socket.get(), SOL_SOCKET, direction, &kLongestWait, sizeof kLongestWait);
  }
  return socket;
}

// Processes of one user meet in the directory that the system keeps for that user alone.
bool address_of(const char* name, sockaddr_un* address) {
  const char* directory = environment("XDG_RUNTIME_DIR");
  struct stat status;
  if (directory == nullptr || lstat(directory, &status) != 0) return false;
  const bool own = status.st_uid == geteuid() && (status.st_mode & (S_IWGRP | S_IWOTH)) == 0;
  *address = {.sun_family = AF_UNIX};
  const int length =
      std::snprintf(address->sun_path, sizeof address->sun_path, "%s/%s", directory, name);
  return own && length < std::ssize(address->sun_path);
}

// Carries out a transfer in as many steps as it takes.
template <typename Byte, typename Step>
bool transfer(std::span<Byte> bytes, Step step) {
  while (!bytes.empty()) {
    const ssize_t moved = step(bytes.data(), bytes.size());
    if (moved < 0 && errno == EINTR) continue;
    if (moved <= 0) return false;
    bytes = bytes.subspan(static_cast<std::size_t>(moved));
  }
  return true;
}

}  // namespace

bool posix_ask_process(const char* name, std::span<const u8> request, std::span<u8> answer) {
  const Descriptor socket = open_socket();
  const int s = socket.get();
  sockaddr_un address;
  return address_of(name, &address) &&
         connect(s, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
         transfer(request,
                  [s](const u8* d, std::size_t n) { return send(s, d, n, MSG_NOSIGNAL); }) &&
         transfer(answer, [s](u8* d, std::size_t n) { return recv(s, d, n, 0); });
}

}  // namespace platform
