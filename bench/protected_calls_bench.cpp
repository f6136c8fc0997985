// What protection costs, with Kerberos and AES-256. First the way of a message through two sessions
// beside the bare work of the GSS-API library on the same bytes and the same contexts: 0.91 times
// as fast would mean that our share is a tenth of the library's. Ours includes asking the library
// how long the context has left. Then whole calls through a gateway, protected and in the clear;
// the server and the gateway are processes of their own.

#include <random>
#include <vector>

#include "compare.h"
#include "security/names_and_keys.h"
#include "security/protocol_engine.h"
#include "security/secure_layer_start.h"
#include "security/sessions.h"
#include "servers.h"
#include "stand_in/gateway.h"
#include "stand_in/kerberos_realm.h"
#include "zop/zop.h"

namespace {

using bench::Port, bench::Ready, bench::require, bench::start, bench::wide;

constexpr char kServerName[] = "p:server@ZOP.TEST";

std::vector<u8> random_bytes(std::size_t count) {
  std::vector<u8> bytes(count);
  std::ranges::generate(bytes, [random = std::minstd_rand()]() mutable { return random() >> 8; });
  return bytes;
}

std::string label(const char* what, i32 qop, std::size_t bytes) {
  return std::string(qop == QAP_QOP_PRIVACY ? "encrypted " : "signed ") + what + " of " +
         std::to_string(bytes) + " bytes";
}

// ---- Messages ----------------------------------------------------------------------------------
class Sessions {
 public:
  explicit Sessions(i32 qop) {
    for (QAP_HDL** const session : {&client_, &server_}) {
      require(QapSessionInit(session) == QAP_OK && QapSetQOP(*session, qop, qop, qop) == QAP_OK);
    }
    require(QapSetMyName(server_, kServerName) == QAP_OK);
    require(QapSessionAcceptor(server_, 0) == QAP_OK);
    require(QapSessionInitiator(client_, 1, 0, kServerName) == QAP_OK);
    receive(client_, receive(server_, send({})).answer);
    require(client_->state == QAP_STATE_ESTABLISHED);
  }
  ~Sessions() {
    QapSessionDone(&client_);
    QapSessionDone(&server_);
  }

  void pass(std::span<const u8> data) {
    require(receive(server_, send(data)).data.size() == data.size());
  }

  void pass_bare(std::span<const u8> data) {
    const gss_ctx_id_t from = client_->context.get(), to = server_->context.get();
    const gss_buffer_desc input = gss_buffer_of(data);
    gss_buffer_desc token = {}, output = {};
    int confidential;
    if (client_->qop.use == QAP_QOP_PRIVACY) {
      require(gss().wrap(from, true, GSS_C_QOP_DEFAULT, &input, &confidential, &token).complete());
      require(gss().unwrap(to, &token, &output, &confidential, nullptr).complete());
      gss().release_buffer(&output);
    } else {
      require(gss().get_mic(from, GSS_C_QOP_DEFAULT, &input, &token).complete());
      require(gss().verify_mic(to, &input, &token, nullptr).complete());
    }
    gss().release_buffer(&token);
  }

 private:
  struct Received {
    std::span<const u8> data, answer;
  };

  std::span<const u8> send(std::span<const u8> data) {
    u8 done;
    const u8* frame;
    u32 length;
    require(QapProcessOutput(client_, data.data(), data.size(), &done, &frame, &length) == QAP_OK);
    return {frame, length};
  }

  static Received receive(QAP_HDL* session, std::span<const u8> frame) {
    const u8 *data, *answer;
    u32 length, answer_length;
    require(QapProcessInput(session, frame.data(), frame.size(), &data, &length, &answer,
                            &answer_length) == QAP_OK);
    return {{data, length}, {answer, answer_length}};
  }

  QAP_HDL* client_ = nullptr;
  QAP_HDL* server_ = nullptr;
};

void compare_messages(i32 qop, std::size_t size) {
  Sessions sessions(qop);
  const std::vector<u8> data = random_bytes(size);
  bench::compare(
      label("message", qop, size).c_str(), [&] { sessions.pass(data); }, "bare GSS-API",
      [&] { sessions.pass_bare(data); });
}

// ---- Calls -------------------------------------------------------------------------------------
constexpr std::size_t kSmall = 100, kLarge = 30'000;

ZOP_PARAMETER bytes_parameter(std::vector<u8>& bytes) {
  ZOP_PARAMETER parameter = ZOP_PARAM(u"BYTES", ZOPTYPE_BYTE, bytes[0]);
  parameter.leng = bytes.size();
  return parameter;
}

template <std::size_t size>
ZOP_RC serve_echo(ZOP_HANDLE connection) {
  static std::vector<u8> bytes(size);
  const ZOP_PARAMETER value[] = {bytes_parameter(bytes), ZOP_PARAM_END};
  const ZOP_RC rc = ZopGetDataU(connection, value, nullptr);
  return rc != ZOP_OK ? rc : ZopSendDataU(connection, value, nullptr);
}

// One for each level of protection, and that of 0 for calls in the clear.
void start_server(Port gateway, i32 qop) {
  start([=](Port, Ready ready) {
    ZopInstallFunctionU(u"SMALL", serve_echo<kSmall>, nullptr);
    ZopInstallFunctionU(u"LARGE", serve_echo<kLarge>, nullptr);
    std::string words =
        "-a BENCH" + std::to_string(qop) + " -g 127.0.0.1 -x " + std::to_string(gateway);
    if (qop != 0) words += std::string(" -L ") + stand_in::kKerberosLibrary + " -S " + kServerName;
    const ZOP_HANDLE connection = ZopAcceptExtU(wide(words).c_str());
    require(connection != 0);
    ready();
    while (ZopDispatchU(connection) == ZOP_OK) continue;
  });
}

class Client {
 public:
  Client(Port gateway, i32 qop) {
    std::string words = "TYPE=E PCS=2 GWHOST=127.0.0.1 GWSERV=" + std::to_string(gateway) +
                        " TPNAME=BENCH" + std::to_string(qop);
    if (qop != 0) {
      words += " QAP_MODE=1 QAP_QOP=" + std::to_string(qop) +
               " QAP_LIB=" + stand_in::kKerberosLibrary + " QAP_PARTNERNAME=" + kServerName;
    }
    connection_ = ZopOpenExU(wide(words).c_str(), nullptr);
    VEM_UC yes = u'Y';  // keeps the conversation, and with it the security context
    const ZOP_PARAMETER exclusive[] = {ZOP_PARAM(u"EXCLUSIV", ZOPTYPE_CHAR, yes), ZOP_PARAM_END};
    call(u"ZOP_SET_REG_SERVER_PROPERTY", exclusive, nullptr);
    uint32_t mode;
    require(ZopQapModeU(connection_, &mode) == ZOP_OK && mode == (qop != 0));
  }

  void echo(std::vector<u8>& bytes) {
    const ZOP_PARAMETER value[] = {bytes_parameter(bytes), ZOP_PARAM_END};
    call(bytes.size() == kSmall ? u"SMALL" : u"LARGE", value, value);
  }

 private:
  void call(const VEM_UC* name, const ZOP_PARAMETER* in, const ZOP_PARAMETER* out) {
    require(ZopCallReceiveU(connection_, name, in, out, nullptr, nullptr) == ZOP_OK);
  }
  ZOP_HANDLE connection_;
};

}  // namespace

int main() {
  const stand_in::KerberosRealm realm;
  const Port gateway = start([](Port port, Ready ready) {
    const stand_in::Gateway running({.port = port});
    ready();
    pause();
  });
  for (const i32 qop : {QAP_QOP_NONE, QAP_QOP_INTEGRITY, QAP_QOP_PRIVACY}) {
    start_server(gateway, qop);
  }
  Client clear(gateway, QAP_QOP_NONE);
  for (const i32 qop : {QAP_QOP_INTEGRITY, QAP_QOP_PRIVACY}) {
    Client protected_client(gateway, qop);  // which also starts the layer
    for (const std::size_t size : {kSmall, kLarge}) {
      compare_messages(qop, size);
      std::vector<u8> bytes = random_bytes(size);
      bench::compare(
          label("call and reply", qop, size).c_str(), [&] { protected_client.echo(bytes); },
          "in the clear", [&] { clear.echo(bytes); });
    }
  }
}
