#include "stand_in/link.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <utility>

namespace stand_in {
namespace {

constexpr std::size_t kLengthBytes = 4;
constexpr std::size_t kLeastRoom = 32768;
constexpr int kOn = 1;

}  // namespace

int listen_on_loopback(std::uint16_t* port) {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  sockaddr_in address = {
      .sin_family = AF_INET, .sin_port = htons(*port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  socklen_t length = sizeof address;
  if (*port != 0) setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &kOn, sizeof kOn);
  if (bind(listener, any, length) != 0 || listen(listener, SOMAXCONN) != 0 ||
      getsockname(listener, any, &length) != 0) {
    const int error = errno;
    close(listener);
    throw std::system_error(error, std::generic_category(), "cannot listen");
  }
  *port = ntohs(address.sin_port);
  return listener;
}

Listener::Listener(std::uint16_t* port)
    : socket_(listen_on_loopback(port)), stop_(eventfd(0, EFD_CLOEXEC)) {}

Listener::~Listener() {
  eventfd_write(stop_, 1);
  if (thread_.joinable()) thread_.join();
  close(stop_);
  close(socket_);
}

bool Listener::await(std::vector<pollfd>& sockets, int timeout_ms) {
  const std::size_t given = sockets.size();
  sockets.insert(sockets.end(), {{stop_, POLLIN, 0}, {socket_, POLLIN, 0}});
  poll(sockets.data(), sockets.size(), timeout_ms);  // one that fails reports no event
  const bool goes_on = sockets[given].revents == 0;
  has_callers_ = sockets[given + 1].revents != 0;
  sockets.resize(given);
  return goes_on;
}

std::vector<int> Listener::accept_callers() const {
  std::vector<int> callers;
  for (int next; has_callers_ && (next = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    callers.push_back(next);
  }
  return callers;
}

Link::Link(int socket) : socket_(socket) {
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &kOn, sizeof kOn);
}

void Link::close() {
  if (!closed()) ::close(std::exchange(socket_, -1));
}

bool Link::receive() {
  std::copy(input_.begin() + taken_, input_.begin() + filled_, input_.begin());
  filled_ -= std::exchange(taken_, 0);
  if (input_.size() - filled_ < kLeastRoom) input_.resize(filled_ + kLeastRoom);
  const ssize_t count = recv(socket_, &input_[filled_], input_.size() - filled_, MSG_DONTWAIT);
  if (count < 0) return errno == EAGAIN || errno == EINTR;
  filled_ += count;
  return count > 0;
}

std::optional<ByteView> Link::next_message() {
  const ByteView rest = slice(input_, taken_, filled_ - taken_);
  const std::size_t length = number_at(rest, 0, kLengthBytes);
  if (closed() || rest.size() < kLengthBytes + length) return std::nullopt;
  taken_ += kLengthBytes + length;
  return slice(rest, kLengthBytes, length);
}

void Link::queue(ByteView head, ByteView rest) {
  append_number(output_, kLengthBytes, head.size() + rest.size());
  append(output_, head);
  append(output_, rest);
}

void Link::flush(std::size_t most) {
  if (!has_output()) return;
  const ByteView piece = slice(output_, sent_, most);
  const ssize_t count = send(socket_, piece.data(), piece.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  if (count < 0 && (errno == EAGAIN || errno == EINTR)) return;
  // What the other side sent before it went is still to be read; the next receive tells the end.
  sent_ = count < 0 ? output_.size() : sent_ + count;
  if (has_output()) return;
  output_.clear();
  sent_ = 0;
}

}  // namespace stand_in
