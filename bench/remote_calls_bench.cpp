// Calls over the loopback address, beside gRPC and nng's request and reply. Ours pass a gateway, so
// the others also pass a plain relay. Every server, relay and gateway is a process of its own.
// A long reply costs us one round trip to the gateway for every 16,000 bytes, because a gateway
// hands data over only when asked. The others stream it.

#include <grpcpp/grpcpp.h>
#include <malloc.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <nng/nng.h>
#include <nng/protocol/reqrep0/rep.h>
#include <nng/protocol/reqrep0/req.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <thread>

#include "compare.h"
#include "remote_calls.grpc.pb.h"
#include "servers.h"
#include "stand_in/gateway.h"
#include "stand_in/link.h"
#include "stand_in/message_server.h"
#include "zop/zop.h"

namespace {

using bench::Port, bench::Ready, bench::require, bench::start, bench::wide;
using Line = std::array<std::uint8_t, 100>;
constexpr std::uint32_t kLines = 10'000;

struct Values {
  std::int32_t a = 2, b = 3, sum = 0;
  VEM_UC text[20] = u"a few values";
};

const std::vector<Line>& lines() {
  static const std::vector<Line> all = [] {
    std::vector<Line> made(kLines);
    unsigned n = 0;
    for (Line& line : made) std::ranges::generate(line, [&] { return 'A' + n++ * 7 % 53; });
    return made;
  }();
  return all;
}

std::string address(Port port) { return "127.0.0.1:" + std::to_string(port); }

// ---- The relay ----------------------------------------------------------------------------------
void pass_on(int from, int to) {
  const int on = 1;
  setsockopt(to, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  std::vector<char> buffer(1 << 16);
  for (ssize_t count; (count = read(from, buffer.data(), buffer.size())) > 0;) {
    if (write(to, buffer.data(), count) != count) return;
  }
}

Port relay_to(Port target) {
  return start([target](Port port, Ready ready) {
    pollfd listener = {stand_in::listen_on_loopback(&port), POLLIN, 0};
    ready();
    poll(&listener, 1, -1);
    const int client = accept(listener.fd, nullptr, nullptr);
    const int server = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in place = {AF_INET, htons(target), {htonl(INADDR_LOOPBACK)}};
    require(connect(server, reinterpret_cast<const sockaddr*>(&place), sizeof place) == 0);
    const std::jthread back(pass_on, server, client);
    pass_on(client, server);
  });
}

// ---- Zop ----------------------------------------------------------------------------------------
struct Parameters : Values {
  const ZOP_PARAMETER importing[4] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                      ZOP_PARAM(u"B", ZOPTYPE_INT, b),
                                      ZOP_PARAM(u"TEXT", ZOPTYPE_CHAR, text), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[2] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
};

ZOP_RC serve_add(ZOP_HANDLE connection) {
  Parameters values;
  if (const ZOP_RC rc = ZopGetDataU(connection, values.importing, nullptr)) return rc;
  values.sum = values.a + values.b;
  return ZopSendDataU(connection, values.exporting, nullptr);
}

ZOP_RC serve_list(ZOP_HANDLE connection) {
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), nullptr),
                        ZOP_TABLE_END};
  if (const ZOP_RC rc = ZopGetDataU(connection, nullptr, tables)) return rc;
  for (const Line& line : lines()) std::memcpy(ItAppLineU(tables[0].ithandle), &line, sizeof line);
  return ZopSendDataU(connection, nullptr, tables);
}

Port start_zop() {
  const Port gateway = start([](Port port, Ready ready) {
    const stand_in::Gateway running({.port = port});
    ready();
    pause();
  });
  start([gateway](Port, Ready ready) {
    ZopInstallFunctionU(u"ADD", serve_add, nullptr);
    ZopInstallFunctionU(u"LIST", serve_list, nullptr);
    const ZOP_HANDLE connection =
        ZopAcceptExtU(wide("-a BENCH -g 127.0.0.1 -x " + std::to_string(gateway)).c_str());
    require(connection != 0);
    ready();
    while (ZopDispatchU(connection) == ZOP_OK) continue;
  });
  return gateway;
}

class ZopClient {
 public:
  explicit ZopClient(Port gateway) {
    const std::string to = "TYPE=E TPNAME=BENCH PCS=2 GWHOST=127.0.0.1 GWSERV=";
    connection_ = ZopOpenExU(wide(to + std::to_string(gateway)).c_str(), nullptr);
    VEM_UC yes = u'Y';  // keeps the conversation, as the others do
    const ZOP_PARAMETER exclusive[] = {ZOP_PARAM(u"EXCLUSIV", ZOPTYPE_CHAR, yes), ZOP_PARAM_END};
    call(u"ZOP_SET_REG_SERVER_PROPERTY", exclusive, nullptr, nullptr);
  }
  void add() {
    Parameters values;
    call(u"ADD", values.importing, values.exporting, nullptr);
    require(values.sum == 5);
  }
  void list() {
    ItFreeU(table_);
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table_),
                          ZOP_TABLE_END};
    call(u"LIST", nullptr, nullptr, tables);
    require(ItFillU(table_) == kLines);
  }

 private:
  void call(const VEM_UC* name, const ZOP_PARAMETER* in, const ZOP_PARAMETER* out,
            ZOP_TABLE* both) {
    require(ZopCallReceiveU(connection_, name, in, out, both, nullptr) == ZOP_OK);
  }
  ZOP_HANDLE connection_;
  ITAB_H table_ = ItCreateU(u"LINES", sizeof(Line), 0, 0);
};

// PUBLIC is kept for 100 logons; FRESH is read for each.
Port start_logon_groups() {
  return start([](Port port, Ready ready) {
    std::optional<stand_in::Gateway> gateway;
    const Port server = stand_in::place_gateway(
        [&](Port at) { gateway.emplace(stand_in::GatewayOptions{.port = at}); });
    const stand_in::MessageServer running({.groups = {{"PUBLIC"}, {.name = "FRESH", .logons = 1}},
                                           .servers = {{"a", server}, {"b", server}},
                                           .port = port});
    ready();
    pause();
  });
}

void compare_opens(Port message_server, Port gateway) {
  const auto open = [](const std::string& whom) {
    return [text = wide(whom + " CLIENT=001 USER=TESTER PASSWD=SECRET LANG=E")] {
      const ZOP_HANDLE connection = ZopOpenExU(text.c_str(), nullptr);
      require(connection != 0);
      ZopCloseU(connection);
    };
  };
  const auto direct =
      open("ASHOST=127.0.0.1 SYSNR=00 GWHOST=127.0.0.1 GWSERV=" + std::to_string(gateway));
  const std::string system = "Y5NAME=TST MSHOST=127.0.0.1 MSSERV=" + std::to_string(message_server);
  bench::compare("open and logon, group known", open(system), "without a group", direct);
  bench::compare("open and logon, group of two read anew", open(system + " GROUP=FRESH"),
                 "without a group", direct);
}

// ---- gRPC ---------------------------------------------------------------------------------------
class GrpcService : public remote::Server::Service {
  grpc::Status Add(grpc::ServerContext*, const remote::Sum* in, remote::Sum* out) override {
    out->set_sum(in->a() + in->b());
    return grpc::Status::OK;
  }
  grpc::Status List(grpc::ServerContext*, const remote::Sum*, remote::Lines* out) override {
    for (const Line& line : lines()) out->add_line(line.data(), line.size());
    return grpc::Status::OK;
  }
};

void serve_grpc(Port port, Ready ready) {
  GrpcService service;
  const auto server = grpc::ServerBuilder()
                          .AddListeningPort(address(port), grpc::InsecureServerCredentials())
                          .RegisterService(&service)
                          .BuildAndStart();
  ready();
  server->Wait();
}

class GrpcClient {
 public:
  explicit GrpcClient(Port port)
      : stub_(grpc::CreateChannel(address(port), grpc::InsecureChannelCredentials())) {}
  void add() {
    const Values values;
    remote::Sum in, out;
    in.set_a(values.a);
    in.set_b(values.b);
    in.set_text(values.text, sizeof values.text);
    grpc::ClientContext context;
    require(stub_.Add(&context, in, &out).ok() && out.sum() == 5);
  }
  void list() {
    grpc::ClientContext context;
    require(stub_.List(&context, {}, &lines_).ok() && lines_.line_size() == kLines);
  }

 private:
  remote::Server::Stub stub_;
  remote::Lines lines_;
};

// ---- nng: the bare bytes, and an empty request for the lines ------------------------------------
void serve_nng(Port port, Ready ready) {
  nng_socket socket;
  require(nng_rep0_open(&socket) == 0 &&
          nng_listen(socket, ("tcp://" + address(port)).c_str(), nullptr, 0) == 0);
  ready();
  for (nng_msg* message; nng_recvmsg(socket, &message, 0) == 0; nng_sendmsg(socket, message, 0)) {
    if (nng_msg_len(message) == 0) nng_msg_append(message, lines().data(), kLines * sizeof(Line));
  }
}

class NngClient {
 public:
  explicit NngClient(Port port) {
    require(nng_req0_open(&socket_) == 0 &&
            nng_dial(socket_, ("tcp://" + address(port)).c_str(), nullptr, 0) == 0);
  }
  void add() { exchange(sizeof(Values), sizeof(Values)); }
  void list() { exchange(0, kLines * sizeof(Line)); }

 private:
  void exchange(std::size_t sent, std::size_t expected) {
    Values values;
    nng_msg* reply;
    require(nng_send(socket_, &values, sent, 0) == 0 && nng_recvmsg(socket_, &reply, 0) == 0 &&
            nng_msg_len(reply) == expected);
    nng_msg_free(reply);
  }
  nng_socket socket_;
};

template <class Other>
void compare_with(ZopClient& ours, const char* name, Other other) {
  bench::compare(
      "remote call with a few values", [&] { ours.add(); }, name, [&] { other.add(); });
  bench::compare(
      "remote call, 10,000 lines of 100 bytes", [&] { ours.list(); }, name, [&] { other.list(); });
}

}  // namespace

int main() {
  // Linked statically, the library reads these at its first use. The others do not compress either.
  setenv("ZOP_NO_COMPRESS", "1", 1);
  setenv("ZOP_NO_DELTA", "1", 1);
  setenv("no_grpc_proxy", "127.0.0.1", 1);

  // Tables are new in each call: the heap keeps its pages in between (README.md).
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  mallopt(M_MMAP_THRESHOLD, 1 << 25);

  // All children come before the first thread.
  const Port gateway = start_zop();
  const Port message_server = start_logon_groups();
  const Port grpc_direct = start(serve_grpc);
  const Port grpc_relay = relay_to(grpc_direct);
  const Port nng_relay = relay_to(start(serve_nng));

  ZopClient ours(gateway);
  compare_with(ours, "gRPC, direct", GrpcClient(grpc_direct));
  compare_with(ours, "gRPC, through a relay", GrpcClient(grpc_relay));
  compare_with(ours, "nng, through a relay", NngClient(nng_relay));
  compare_opens(message_server, gateway);
}
