#include "stand_in/message_server.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>

#include "stand_in/link.h"

namespace stand_in {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::uint32_t kLoopback = 0x7F000001;

void append_field(Bytes& bytes, std::size_t width, std::string_view text, char fill = ' ') {
  const std::size_t end = bytes.size() + width;
  append(bytes, bytes_of(text.substr(0, width)));
  bytes.resize(end, fill);
}

Bytes copy_of(ByteView bytes) { return {bytes.begin(), bytes.end()}; }

template <class Row, class Member, class Value>
const Row* find(const std::vector<Row>& rows, Member member, const Value& value) {
  const auto row = std::ranges::find(rows, value, member);
  return row != rows.end() ? &*row : nullptr;
}

// ---- Headers -----------------------------------------------------------------------------------
constexpr std::size_t kAtVersion = 12, kAtError = 13, kAtReceiver = 14;
struct Layout {
  std::uint8_t version;
  std::size_t length, name_width, at_flag, at_action, at_sender;
};
constexpr Layout kCurrentHeader = {4, 110, 40, 66, 67, 68};
constexpr Layout kOldHeader = {3, 70, 20, 46, 47, 48};

enum Action : std::uint8_t { kByName = 1, kAdministration = 5, kLogin = 8 };
enum Error : std::uint8_t { kPartnerUnknown = 0xF7, kWrongVersion = 0xF4 };

Bytes answer_to(ByteView request, const Layout& layout, ByteView body, std::uint8_t error = 0) {
  Bytes answer = copy_of(slice(request, 0, layout.at_sender));
  append_field(answer, layout.length - layout.at_sender, "MSG_SERVER", 0);
  std::ranges::copy(slice(request, layout.at_sender, layout.name_width), &answer[kAtReceiver]);
  answer[kAtVersion] = layout.version;
  answer[kAtError] = error;
  answer[layout.at_flag] = 3;
  answer[layout.at_action] = kByName;
  append(answer, body);
  return answer;
}

// ---- Administration blocks ---------------------------------------------------------------------
constexpr std::size_t kBlockHead = 36, kRecord = 104, kNameWidth = 20;
constexpr std::uint8_t kNotThere = 4;

// The head of a named value's record, and its name.
Bytes begin_value(ByteView request, std::string_view name) {
  Bytes record = {0x15, 0, 1, 0};
  append(record, slice(request, 4, 4));
  append_field(record, kNameWidth, name);
  return record;
}

Bytes group_record(ByteView request, const LogonGroup& group) {
  Bytes record = begin_value(request, group.name);
  append(record, bytes_of("LG_EYECAT"));
  record.push_back(group.version);
  append_number(record, 4, kLoopback);
  append_number(record, 4, 0);
  append_number(record, 2, group.favourite_port);
  append(record, bytes_of("640 "));
  append(record, Bytes{group.id, group.type});
  append_number(record, 2, group.seconds);
  append_number(record, 2, group.logons);
  append(record, Bytes(10));
  return record;
}

Bytes load_record(ByteView request, const ListedServer& server) {
  Bytes record = begin_value(request, server.name);
  const std::size_t start = record.size();
  record.resize(kRecord);
  set_number(record, start + 5 * 4, 4, server.quality);
  set_number(record, start + 7 * 4, 4, server.delta);
  set_number(record, start + 8 * 4, 4, *server.groups);
  return record;
}

std::vector<Bytes> named_values(const MessageServerOptions& system, ByteView request) {
  enum Kind { kAllTexts = 0x0C, kIntegers = 0x15, kText = 0x16 };
  const std::uint32_t kind = number_at(request, 4, 1);
  const std::string name = text_at(request, 8, kNameWidth);
  const auto key = [](const ListedServer& listed) { return listed.name.substr(0, kNameWidth); };
  const ListedServer* const server = find(system.servers, key, name);
  const LogonGroup* const group = find(system.groups, &LogonGroup::name, name);

  if (kind == kText && group) return {group_record(request, *group)};
  if (kind == kIntegers && server && server->groups) return {load_record(request, *server)};
  if (kind == kText && server && server->text) {
    Bytes record = begin_value(request, name);
    append(record, bytes_of(*server->text));
    return {record};
  }
  std::vector<Bytes> records;
  if (kind == kAllTexts) {
    for (const LogonGroup& each : system.groups) records.push_back(group_record(request, each));
  }
  records.push_back({0x15, 0, 1, kNotThere});
  append(records.back(), slice(request, 4));
  return records;
}

Bytes profile_value(ByteView request) {
  if (text_at(request, 4, 100) != "VEM_RELEASE") return {1, 0, 1, 1};
  Bytes record = {1, 0, 1, 0};
  append_field(record, 16, "VEM_RELEASE=640", 0);
  return record;
}

// The question is the last record; a self-identification may stand in front of it.
Bytes answer_block(const MessageServerOptions& system, ByteView block) {
  if (block.size() < kBlockHead + kRecord) return {};
  const ByteView request = block.last(kRecord);
  std::vector<Bytes> records =
      request[0] == 0x15 ? named_values(system, request) : std::vector(1, profile_value(request));
  const std::string count = std::to_string(records.size());
  Bytes answer;
  append_field(answer, 12, "AD-EYECATCH", 0);
  append(answer, Bytes{1, 2});
  append(answer, bytes_of("        104" + std::string(11 - count.size(), ' ') + count));
  std::uint8_t serial = 0;
  for (Bytes& record : records) {
    record.resize(kRecord, ' ');
    record[1] = serial++;
    append(answer, record);
  }
  return answer;
}

// ---- The server's own operations ---------------------------------------------------------------
enum Result : std::uint8_t {
  kUnknownOpcode = 1,
  kNoSecureName = 3,
  kUnknownClient = 4,
  kNotSet = 19
};

Bytes client_entries(const MessageServerOptions& system) {
  const bool is_current = system.age == Age::kCurrent;
  Bytes entries;
  for (const ListedServer& server : system.servers) {
    append_field(entries, is_current ? 40 : 20, server.name);
    append_field(entries, is_current ? 32 : 20, "localhost");
    append_field(entries, 20, std::to_string(server.port));
    entries.push_back(1);
    append_number(entries, 4, kLoopback);
    append_number(entries, 2, server.port);
    if (is_current) append_field(entries, 16, "\1", 0);
  }
  return entries;
}

Bytes refusal(ByteView request, Result result) {
  Bytes answer = copy_of(request);
  answer[1] = result;
  return answer;
}

Bytes secure_name(ByteView request, const ListedServer* server, std::size_t at) {
  if (!server || !server->secure_name)
    return refusal(request, server ? kNoSecureName : kUnknownClient);
  Bytes answer = copy_of(slice(request, 0, at));
  answer[3] = 0;
  append_field(answer, 256, *server->secure_name, 0);
  return answer;
}

Bytes logon_entry(const MessageServerOptions& system, ByteView request) {
  const std::string name = text_at(request, 14, number_at(request, 12, 2));
  const ListedServer* const named = find(system.servers, &ListedServer::name, name);
  if (name == "*" ? system.servers.empty() : !named || !named->has_j2ee)
    return refusal(request, kNotSet);
  Bytes answer = copy_of(slice(request, 0, 6));
  append_number(answer, 2, system.servers[0].port);
  append_number(answer, 4, kLoopback);
  append(answer, Bytes{0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF});
  return answer;
}

Bytes answer_operation(const MessageServerOptions& system, ByteView request) {
  enum Opcode {
    kClients = 0x05,
    kKeyByName = 0x08,
    kKeyByPort = 0x09,
    kLogon = 0x2C,
    kName = 0x46
  };
  if (request.size() < 4) return {};
  const ListedServer* const at_port =
      find(system.servers, &ListedServer::port, number_at(request, 8, 2));
  Bytes answer;
  switch (request[0]) {
    case kClients:
      answer = {kClients, 0, std::uint8_t(system.age == Age::kCurrent ? 2 : 1), 3};
      append(answer, client_entries(system));
      return answer;
    case kKeyByName:
      return secure_name(request,
                         find(system.servers, &ListedServer::name, text_at(request, 4, 40)), 44);
    case kKeyByPort:
      return secure_name(request, at_port, 10);
    case kLogon:
      return logon_entry(system, request);
    case kName:
      if (!at_port) return refusal(request, kUnknownClient);
      answer = copy_of(slice(request, 0, 10));
      append_number(answer, 4, at_port->name.size());
      append(answer, bytes_of(at_port->name));
      return answer;
    default:
      return refusal(request, kUnknownOpcode);
  }
}

void react(const MessageServerOptions& system, Reaction& reaction) {
  const ByteView request = reaction.request;
  const Layout& layout = system.age == Age::kCurrent ? kCurrentHeader : kOldHeader;
  const auto answer = [&](ByteView body, std::uint8_t error = 0) {
    reaction.answers = {answer_to(request, layout, body, error)};
  };
  const bool is_understood = number_at(request, kAtVersion, 1) == layout.version;
  if (request.size() < layout.length || text_at(request, 0, 12) != "**MESSAGE**" ||
      (!is_understood && system.age != Age::kOld)) {
    reaction.close = true;
    return;
  }
  if (!is_understood) return answer({}, kWrongVersion);

  const ByteView body = slice(request, layout.length);
  if (request[layout.at_action] == kLogin) return answer({});
  if (request[layout.at_action] == kAdministration) return answer(answer_block(system, body));
  if (request[layout.at_action] != kByName) return;
  if (system.age != Age::kOldest) return answer(answer_operation(system, body));
  if (text_at(request, kAtReceiver, layout.name_width) != "clientinfo")
    return answer({}, kPartnerUnknown);
  answer(client_entries(system));
}

// A connected program, and what it is still to get.
struct Client {
  explicit Client(int socket) : link(socket) {}

  Link link;
  std::deque<std::pair<Clock::time_point, Reaction>> due;
};

void carry_out(const Reaction& reaction, Link& link) {
  if (!reaction.unframed.empty()) {
    send(link.socket(), reaction.unframed.data(), reaction.unframed.size(), MSG_NOSIGNAL);
  }
  for (const Bytes& answer : reaction.answers) link.queue(answer);
  while (reaction.single_bytes && link.has_output()) link.flush(1);
  link.flush();
  if (reaction.close) link.close();
}

}  // namespace

class MessageServer::Server {
 public:
  explicit Server(MessageServerOptions options) : options_(std::move(options)) {
    listener_.start([this] { run(); });
  }

 private:
  friend MessageServer;

  void run() {
    for (;;) {
      std::vector<pollfd> watched;
      int timeout = -1;
      for (const Client& client : clients_) {
        const short events = client.link.has_output() ? POLLIN | POLLOUT : POLLIN;
        watched.push_back({client.link.socket(), events, 0});
        if (!client.due.empty()) timeout = 2;
      }
      if (!listener_.await(watched, timeout)) return;

      const std::lock_guard lock(mutex_);
      for (Client& client : clients_) attend(client);
      clients_.remove_if([](const Client& client) { return client.link.closed(); });
      for (const int socket : listener_.accept_callers()) {
        clients_.emplace_back(socket);
        ++connections_;
      }
      changed_.notify_all();
    }
  }

  void attend(Client& client) {
    client.link.flush();
    if (!client.link.receive()) return client.link.close();
    while (const auto request = client.link.next_message()) {
      Reaction reaction = {.step = ++steps_, .request = *request};
      react(options_, reaction);
      if (steer_) steer_(reaction);
      client.due.emplace_back(Clock::now() + reaction.delay, reaction);
    }
    for (auto& due = client.due; !due.empty() && due[0].first <= Clock::now(); due.pop_front()) {
      carry_out(due[0].second, client.link);
    }
  }

  MessageServerOptions options_;

  std::mutex mutex_;  // held while the loop changes what follows
  std::condition_variable changed_;
  std::list<Client> clients_;
  Steering steer_;
  int steps_ = 0;
  int connections_ = 0;

  Listener listener_{&options_.port};  // last, so that the loop ends before all else
};

MessageServer::MessageServer(MessageServerOptions options)
    : server_(std::make_unique<Server>(std::move(options))) {}
MessageServer::~MessageServer() = default;

std::uint16_t MessageServer::port() const { return server_->options_.port; }

int MessageServer::connections() const {
  const std::lock_guard lock(server_->mutex_);
  return server_->connections_;
}

void MessageServer::steer(Steering steer) {
  const std::lock_guard lock(server_->mutex_);
  server_->steer_ = std::move(steer);
  server_->steps_ = 0;
}

bool MessageServer::await_no_clients() {
  std::unique_lock lock(server_->mutex_);
  return server_->changed_.wait_for(lock, std::chrono::seconds(30),
                                    [&] { return server_->clients_.empty(); });
}

}  // namespace stand_in
