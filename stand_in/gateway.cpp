#include "stand_in/gateway.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>
#include <thread>
#include <utility>

#include "stand_in/gateway_messages.h"
#include "stand_in/link.h"

namespace stand_in {
namespace {

constexpr std::string_view kLinkPing{"NI_PING\0", 8};
constexpr std::string_view kLinkPong{"NI_PONG\0", 8};

struct Peer;

// One side of a conversation.
struct End {
  std::string id;        // the two sides have different ones: they may live in one process
  Peer* peer = nullptr;  // null before it has come and after it has gone
  Bytes queue;           // for this side
  std::size_t delivered = 0;
  std::deque<std::size_t> blocks;  // of a protected conversation: the lengths of those in the queue
  std::optional<std::size_t> room;  // of its open request for data
  Code request = kReceive;
  bool turn = false;       // the other side has finished its message
  std::uint32_t over = 0;  // the other side has gone, with this return code
  bool cancelled = false;  // by the other side; what it sends is dropped until it confirms
  bool told_of_cancel = false;

  void drop_queue() {
    queue.clear();
    delivered = 0;
    blocks.clear();
  }
};

struct Conversation {
  End client, server;
  char letter;  // 'R' registered program, 'E' started one, else the application server
  std::string program;
  bool is_protected;
  std::optional<Code> allocation;  // the request that is answered when the server is there
  std::optional<ApplicationServer> application;
};

// A connected program.
struct Peer {
  explicit Peer(int socket) : link(socket) {}

  Link link;
  std::optional<Purpose> purpose;
  std::optional<std::string> program;  // as it has registered
  bool waiting = false;
  std::shared_ptr<Conversation> conversation;

  bool is_client() const { return conversation->client.peer == this; }
  End& own() const { return is_client() ? conversation->client : conversation->server; }
  End& other() const { return is_client() ? conversation->server : conversation->client; }
  bool serves(const std::string& name) const {
    return purpose == kRegistration && program == name && !link.closed();
  }
};

ByteView without_last(ByteView bytes, std::size_t count) {
  return bytes.first(bytes.size() - std::min(count, bytes.size()));
}

}  // namespace

class Gateway::Server {
 public:
  explicit Server(GatewayOptions options) : options_(std::move(options)) {
    listener_.start([this] { run(); });
  }

  template <class Condition>
  bool await(Condition condition) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(30), condition);
  }

 private:
  friend Gateway;

  // ---- The loop --------------------------------------------------------------------------------
  void run() {
    std::vector<pollfd> watched;
    for (;;) {
      watched.clear();
      for (const Peer& peer : peers_) {
        const short events = peer.link.has_output() ? POLLIN | POLLOUT : POLLIN;
        watched.push_back({peer.link.socket(), events, 0});
      }
      if (!listener_.await(watched)) return;

      const std::lock_guard lock(mutex_);
      auto event = watched.begin();
      for (Peer& peer : peers_) attend(peer, event++->revents);
      remove_closed();
      for (const int socket : listener_.accept_callers()) peers_.emplace_back(socket);
      changed_.notify_all();
    }
  }

  void attend(Peer& peer, short events) {
    if (events == 0 || peer.link.closed()) return;
    peer.link.flush();
    if (events == POLLOUT) return;
    if (!peer.link.receive()) return peer.link.close();
    while (const auto message = peer.link.next_message()) take(peer, *message);
  }

  // Telling a partner can close its connection in turn.
  void remove_closed() {
    const auto is_closed = [](const Peer& peer) { return peer.link.closed(); };
    for (auto gone = peers_.begin();
         (gone = std::ranges::find_if(peers_, is_closed)) != peers_.end();) {
      leave(*gone, kAbended);
      const bool was_registered = gone->purpose == kRegistration;
      peers_.erase(gone);
      if (was_registered) pass_conversations();
    }
  }

  // ---- Messages --------------------------------------------------------------------------------
  const Misbehaviour& misbehaviour() const { return options_.misbehaviour; }

  bool is_cut(Peer& peer) {
    if (++messages_ == misbehaviour().cut_at) peer.link.close();
    return peer.link.closed();
  }

  void send(Peer& peer, Bytes head, ByteView rest = {}) {
    if (is_cut(peer)) return;
    if (misbehaviour().tamper) {
      append(head, std::exchange(rest, {}));
      misbehaviour().tamper(head);
    }
    if (misbehaviour().pings) peer.link.queue(bytes_of(kLinkPing));
    peer.link.queue(head, rest);
    if (misbehaviour().pause.count() > 0) {
      peer.link.flush((head.size() + rest.size()) / 2);
      std::this_thread::sleep_for(misbehaviour().pause);
    }
    while (misbehaviour().single_bytes && peer.link.has_output()) peer.link.flush(1);
    peer.link.flush();
  }

  Bytes header(Code code, std::uint32_t return_code, std::string_view id) const {
    return make_header(misbehaviour().version, code, return_code, id);
  }

  void answer(Peer& peer, Bytes head, ByteView rest = {}) {
    if (misbehaviour().pings) peer.link.queue(header(kPing, kOk, ""));
    send(peer, std::move(head), rest);
  }

  void take(Peer& peer, ByteView message) {
    if (std::ranges::equal(message, bytes_of(kLinkPong))) return;
    if (std::ranges::equal(message, bytes_of(kLinkPing)))
      return send(peer, {}, bytes_of(kLinkPong));
    // A started program that is lost with its first message must not leave its caller waiting.
    if (is_cut(peer) && peer.purpose) return;
    if (options_.observe) options_.observe(message);
    if (!peer.purpose) return take_connect(peer, message);
    if (peer.purpose != kConversation && !peer.program) return take_names(peer, message);
    if (message.size() < header_length(misbehaviour().version)) return peer.link.close();
    take_request(peer, static_cast<Code>(message[kAtCode]), message);
  }

  void take_connect(Peer& peer, ByteView request) {
    constexpr std::size_t kAtStartedId = 46, kAtVersion = 54, kAtOffers = 55, kAtError = 58;
    constexpr std::uint8_t kProtected = 0x04;
    if (request.size() != kConnectLength) return peer.link.close();
    peer.purpose = static_cast<Purpose>(request[1]);
    if (peer.purpose == kProbe || peer.purpose == kNotice) return;

    Bytes accepted(kConnectLength);
    accepted[kAtVersion] = misbehaviour().version;
    if (peer.purpose == kProcessQuery) set_number(accepted, 4, 4, getpid());
    if (const std::uint32_t code = misbehaviour().refusal) {
      set_number(accepted, kAtError, 4, code);
      return send(peer, accepted, error_information("connect refused", code));
    }
    const auto called = take_caller(peer, text_at(request, kAtStartedId, kIdLength));
    if (called && called->is_protected) accepted[kAtOffers] = kProtected;
    send(peer, accepted);
    if (called) join(peer, called);
  }

  void take_request(Peer& peer, Code code, ByteView request) {
    const ByteView data = slice(request, header_length(misbehaviour().version));
    if (code == kInitialize || code == kOpenAndSend) return open(peer, code, request, data);
    if (code == kUnregister) return peer.link.close();
    if (peer.conversation) return converse(peer, code, request, data);
    if (code == kWait || code == kStopWaiting) set_waiting(peer, code == kWait);
  }

  // ---- Registered programs ---------------------------------------------------------------------
  void take_names(Peer& peer, ByteView names) {
    peer.program = text_at(names, 128, 64);
    if (peer.purpose == kRegistration) return;
    std::size_t total = 0, waiting = 0, running = 0;
    for (Peer& server : peers_) {
      if (!server.serves(*peer.program)) continue;
      ++total;
      waiting += server.waiting;
      running += server.conversation != nullptr;
      if (peer.purpose == kCancelRegistrations && std::exchange(server.waiting, false))
        answer(server, header(kEndRegistration, kOk, ""));
    }
    const std::size_t counted[] = {total, total - waiting - running, waiting, running};
    const std::size_t cancelled[] = {total, waiting, 0, 0};
    Bytes counts;
    for (const std::size_t count : peer.purpose == kCancelRegistrations ? cancelled : counted)
      append_number(counts, 2, count);
    send(peer, counts);
  }

  void set_waiting(Peer& server, bool waiting) {
    server.waiting = waiting;
    if (waiting) pass_conversations();
  }

  bool is_registered(const std::string& program) const {
    return std::ranges::any_of(peers_, [&](const Peer& peer) { return peer.serves(program); });
  }

  // Gives callers to the programs that wait for them, in the order of their coming.
  void pass_conversations() {
    std::erase_if(callers_, [&](const std::shared_ptr<Conversation>& conversation) {
      if (conversation->client.peer == nullptr) return true;
      if (conversation->letter != 'R') return false;
      const auto server = std::ranges::find_if(peers_, [&](const Peer& peer) {
        return peer.waiting && peer.serves(conversation->program);
      });
      if (server != peers_.end()) {
        server->waiting = false;
        Bytes head = header(kPassConversation, kOk, conversation->server.id);
        if (conversation->is_protected) head[kAtProtection] = kHandshake;
        answer(*server, head);
        join(*server, conversation);
        return true;
      }
      if (is_registered(conversation->program)) return false;
      refuse(*conversation, "tp not registered");
      return true;
    });
  }

  // The conversation for which this program was started, if it was.
  std::shared_ptr<Conversation> take_caller(const Peer& server, const std::string& id) {
    const auto found = std::ranges::find_if(
        callers_, [&](const auto& conversation) { return conversation->server.id == id; });
    if (server.purpose != kConversation || found == callers_.end()) return nullptr;
    const std::shared_ptr<Conversation> conversation = *found;
    callers_.erase(found);
    return conversation;
  }

  // ---- Opening and ending conversations --------------------------------------------------------
  void open(Peer& client, Code code, ByteView request, ByteView data) {
    leave(client, kAbended);
    const ByteView record = slice(data, without_last(data, kRecordLength).size());
    if (!misbehaviour().repeats_ids || conversations_ == 0) ++conversations_;
    const std::string number = std::to_string(10'000'000 + conversations_ % 10'000'000).substr(1);
    client.conversation = std::make_shared<Conversation>();
    Conversation& conversation = *client.conversation;
    conversation.client = {.id = "C" + number, .peer = &client};
    conversation.server = {.id = "S" + number};
    conversation.letter = static_cast<char>(request[kAtPartnerLetter]);
    conversation.program = text_at(record, kRecordProgram, 64);
    conversation.is_protected = (request[kAtProtection] & kHandshake) != 0;
    if (code == kInitialize) return answer(client, header(code, kOk, conversation.client.id));

    forward(client, without_last(data, kRecordLength));
    if (request[kAtFunctions] & kWithReceive) ask(client, code, number_at(record, kRecordRoom, 4));
    allocate(client.conversation, code);
  }

  void allocate(std::shared_ptr<Conversation> conversation, Code code) {
    conversation->allocation = code;
    if (conversation->letter == 'R') {
      callers_.push_back(conversation);
      pass_conversations();
    } else if (conversation->letter != 'E' && conversation->is_protected) {
      refuse(*conversation, "application server offers no protection");
    } else if (conversation->letter != 'E') {
      conversation->application.emplace(options_.functions);
      confirm(*conversation);
    } else if (options_.start_program &&
               options_.start_program({conversation->program, "127.0.0.1",
                                       std::to_string(options_.port), conversation->server.id,
                                       "IDX=5"})) {
      callers_.push_back(conversation);
    } else {
      refuse(*conversation, "tp not found");
    }
  }

  void join(Peer& server, const std::shared_ptr<Conversation>& conversation) {
    server.conversation = conversation;
    conversation->server.peer = &server;
    confirm(*conversation);
  }

  void confirm(Conversation& conversation) {
    const Code code = *std::exchange(conversation.allocation, std::nullopt);
    End& client = conversation.client;
    if (client.peer != nullptr && !client.room) answer(*client.peer, header(code, kOk, client.id));
    settle(conversation);
  }

  void refuse(Conversation& conversation, const std::string& reason) {
    Peer& client = *conversation.client.peer;
    const Bytes information = error_information(reason, kNotRegistered);
    Bytes head = header(*conversation.allocation, kRefused, conversation.client.id);
    head[kAtFlags] = kWithErrorInformation;
    set_number(head, kAtErrorLength, 2, information.size());
    answer(client, head, information);
    leave(client, kAbended);
  }

  // Its own open request is void; the other side learns of it with this return code.
  void leave(Peer& peer, std::uint32_t return_code) {
    if (!peer.conversation) return;
    peer.other().over = return_code;
    peer.own().peer = nullptr;
    settle(*std::exchange(peer.conversation, nullptr));
  }

  // ---- Within a conversation -------------------------------------------------------------------
  void converse(Peer& peer, Code code, ByteView request, ByteView data) {
    const std::shared_ptr<Conversation> conversation = peer.conversation;
    switch (code) {
      case kAllocate:
        return allocate(conversation, code);
      case kSend:
        forward(peer, data);
        answer(peer,
               header(code, tell_of_cancel(peer.own()) ? kCancelRequest : kOk, peer.own().id));
        break;
      case kSendUnanswered:
        forward(peer, data);
        break;
      case kSendAndNoteRoom:
      case kSendAndReceive: {
        const ByteView sent = without_last(data, kTrailerLength);
        forward(peer, sent);
        if (code == kSendAndReceive)
          ask(peer, code, number_at(data, sent.size() + kTrailerRoom, 4));
        break;
      }
      case kReceive:
        ask(peer, code, number_at(request, kAtLength, 4));
        break;
      case kDeallocate: {
        const std::uint32_t return_code = number_at(request, kAtReturnCode, 4);
        leave(peer, return_code != kOk ? return_code : kDeallocated);
        if (number_at(request, kAtGatewayCode, 4) == kDuplicateId) set_waiting(peer, true);
        return;
      }
      case kStopWaiting:  // with another id, a renewal that has crossed this conversation
        if (text_at(request, kAtId, kIdLength) == peer.own().id) leave(peer, kAbended);
        return;
      case kCancel:
        cancel(peer);
        break;
      case kCancelled:
        peer.own().cancelled = false;
        break;
      case kSynchronise:
        return answer(peer, header(code, kOk, peer.own().id));
      case kExtractProgram: {
        Bytes head = header(code, kOk, peer.own().id);
        set_number(head, kAtLength, 4, conversation->program.size());
        return answer(peer, head, bytes_of(conversation->program));
      }
      default:  // settings, which mean nothing here and get no answer
        return;
    }
    settle(*conversation);
  }

  void forward(Peer& sender, ByteView data) const {
    if (sender.own().cancelled || data.empty()) return;
    End& receiver = sender.other();
    receiver.turn = false;
    if (!sender.conversation->is_protected) return append(receiver.queue, data);
    std::vector<Bytes> blocks = {Bytes(data.begin(), data.end())};
    if (misbehaviour().intercept) blocks = misbehaviour().intercept(blocks[0], sender.is_client());
    for (const Bytes& block : blocks) {
      append(receiver.queue, block);
      receiver.blocks.push_back(block.size());
    }
  }

  static void ask(Peer& receiver, Code code, std::size_t room) {
    receiver.own().room = room;
    receiver.own().request = code;
    receiver.other().turn = true;
  }

  void cancel(Peer& peer) {
    peer.own().room.reset();
    peer.own().drop_queue();
    peer.other().drop_queue();
    peer.other().cancelled = true;
    peer.other().told_of_cancel = false;
    answer(peer, header(kCancel, kCancelRequest, peer.own().id));
  }

  static bool tell_of_cancel(End& end) {
    return end.cancelled && !std::exchange(end.told_of_cancel, true);
  }

  // Gives each side what it has asked for, where that is there.
  void settle(Conversation& conversation) {
    End& server = conversation.server;
    if (conversation.application && server.turn && !server.queue.empty()) {
      append(conversation.client.queue, conversation.application->serve(server.queue));
      conversation.client.turn = true;
      server.drop_queue();
    }
    if (conversation.allocation) return;
    deliver(server);
    deliver(conversation.client);
  }

  // The most that the next answer brings. Protected blocks are not cut.
  std::size_t piece_length(const End& end) const {
    if (end.blocks.empty()) return *end.room;
    std::size_t length = 0;
    for (const std::size_t block : end.blocks) {
      if (length != 0 && (!misbehaviour().joins_blocks || length + block > *end.room)) break;
      length += block;
    }
    return length;
  }

  void deliver(End& end) {
    if (end.peer == nullptr || !end.room) return;
    const std::size_t queued = end.queue.size() - end.delivered;
    // The library drops data that come with the return code of a failure.
    const bool failed = end.over != kOk && end.over != kDeallocated;
    if (tell_of_cancel(end)) return deliver_piece(end, kCancelRequest, false);
    if (queued > piece_length(end) || (queued > 0 && failed)) return deliver_piece(end, kOk, false);
    if (end.over != kOk || (queued > 0 && end.turn)) deliver_piece(end, end.over, true);
  }

  void deliver_piece(End& end, std::uint32_t return_code, bool last) {
    enum : std::uint32_t { kNoData = 0, kCompleteData = 2, kIncompleteData = 3 };
    const std::size_t room = piece_length(end);
    end.room.reset();
    const ByteView piece =
        slice(end.queue, end.delivered, return_code == kCancelRequest ? 0 : room);
    Bytes head = header(end.request, return_code, end.id);
    set_number(head, kAtDataReceived, 4,
               piece.empty() ? kNoData
               : last        ? kCompleteData
                             : kIncompleteData);
    set_number(head, kAtReceivedLength, 4, piece.size());
    set_number(head, kAtStatus, 4, last && return_code == kOk);  // it may send again
    answer(*end.peer, std::move(head), piece);

    end.delivered += piece.size();
    for (std::size_t left = piece.size(); left != 0 && !end.blocks.empty(); end.blocks.pop_front())
      left -= end.blocks.front();
    if (end.delivered == end.queue.size()) end.drop_queue();
    if (last) end.turn = false;
    // Whoever calls this still holds the conversation.
    if (last && return_code != kOk) std::exchange(end.peer, nullptr)->conversation = nullptr;
  }

  GatewayOptions options_;

  std::mutex mutex_;  // held while the loop changes what follows
  std::condition_variable changed_;
  std::list<Peer> peers_;
  std::deque<std::shared_ptr<Conversation>> callers_;  // whose server has yet to come
  int conversations_ = 0;
  int messages_ = 0;

  Listener listener_{&options_.port};  // last, so that the loop ends before all else
};

Gateway::Gateway(GatewayOptions options) : server_(std::make_unique<Server>(std::move(options))) {}
Gateway::~Gateway() = default;

std::uint16_t Gateway::port() const { return server_->options_.port; }

int Gateway::messages() const {
  const std::lock_guard lock(server_->mutex_);
  return server_->messages_;
}

void Gateway::misbehave(Misbehaviour misbehaviour) {
  const std::lock_guard lock(server_->mutex_);
  server_->options_.misbehaviour = std::move(misbehaviour);
}

bool Gateway::await_registration(const std::string& program) {
  return server_->await([&] { return server_->is_registered(program); });
}

bool Gateway::await_connections(std::size_t count) {
  return server_->await([&] { return server_->peers_.size() == count; });
}

}  // namespace stand_in
