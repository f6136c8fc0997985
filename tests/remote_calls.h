// remote_calls.h
// For tests of whole calls through the stand-in gateway: a few functions, servers that offer them,
// and a client for each kind of partner. All of it uses the public interface alone.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <list>
#include <mutex>
#include <optional>
#include <random>
#include <semaphore>
#include <thread>

#include "platform/test_folder.h"
#include "stand_in/gateway.h"
#include "zop/zop.h"

namespace remote {

inline std::u16string wide(std::string_view text) { return {text.begin(), text.end()}; }
inline std::string narrow(std::u16string_view text) { return {text.begin(), text.end()}; }

struct Error {
  Error() = default;
  Error(const ZOP_ERROR_INFO_EX& info) : group(info.group), message(narrow(info.message)) {}
  bool says(std::string_view part) const { return message.find(part) != message.npos; }

  uint32_t group = 0;
  std::string message;
};

inline Error last_error() {
  ZOP_ERROR_INFO_EX info;
  return ZopLastErrorExU(&info) == 0 ? Error(info) : Error();
}

// ---- Tables ------------------------------------------------------------------------------------
using Line = std::array<uint8_t, 100>;
using Lines = std::vector<Line>;

// No compression makes them fit one buffer.
inline Lines random_lines(std::size_t count) {
  std::minstd_rand random(count);
  Lines lines(count);
  for (Line& line : lines) std::ranges::generate(line, [&] { return random() >> 8; });
  return lines;
}

inline Lines lines_of(ITAB_H table) {
  Lines lines(ItFillU(table));
  for (uint32_t i = 0; i < lines.size(); ++i) ItCpyLineU(table, i + 1, &lines[i]);
  return lines;
}

inline void append(ITAB_H table, const Lines& lines) {
  for (const Line& line : lines) std::memcpy(ItAppLineU(table), &line, sizeof line);
}

inline Lines mirrored(const Lines& lines) {
  Lines both = lines;
  both.insert(both.end(), lines.rbegin(), lines.rend());
  return both;
}

// ---- The functions, as a server offers them ----------------------------------------------------
inline ZOP_RC serve_add(ZOP_HANDLE connection) {
  int32_t a = 0, b = 0, sum;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
  if (const ZOP_RC rc = ZopGetDataU(connection, importing, nullptr)) return rc;
  if (__builtin_add_overflow(a, b, &sum)) return ZopRaiseU(connection, u"OVERFLOW");
  return ZopSendDataU(connection, exporting, nullptr);
}

inline ZOP_RC serve_echo(ZOP_HANDLE connection) {
  VEM_UC text[8];
  const ZOP_PARAMETER value[] = {ZOP_PARAM(u"TEXT", ZOPTYPE_CHAR, text), ZOP_PARAM_END};
  const ZOP_RC rc = ZopGetDataU(connection, value, nullptr);
  return rc != ZOP_OK ? rc : ZopSendDataU(connection, value, nullptr);
}

inline std::counting_semaphore<> mirror_has_read(0);  // a whole call, wherever it is served

inline ZOP_RC serve_mirror(ZOP_HANDLE connection) {
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), nullptr),
                        ZOP_TABLE_END};
  if (const ZOP_RC rc = ZopGetDataU(connection, nullptr, tables)) return rc;
  mirror_has_read.release();
  const Lines lines = lines_of(tables[0].ithandle);
  append(tables[0].ithandle, {lines.rbegin(), lines.rend()});
  return ZopSendDataU(connection, nullptr, tables);
}

// ---- And as a client calls them ----------------------------------------------------------------
struct Sum {
  ZOP_RC rc;
  int32_t value;
  bool operator==(const Sum&) const = default;
  friend void PrintTo(const Sum& sum, std::ostream* out) {
    *out << "code " << sum.rc << ", " << sum.value << " " << last_error().message;
  }
};

inline Sum add(ZOP_HANDLE connection, int32_t a, int32_t b, const VEM_UC* function = u"Z_ADD",
               VEM_UC** exception = nullptr) {
  int32_t sum = 0;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
  VEM_UC* key = nullptr;
  const ZOP_RC rc = ZopCallReceiveU(connection, function, importing, exporting, nullptr,
                                    exception != nullptr ? exception : &key);
  return {rc, sum};
}

// Z_ADD_TWICE leaves the work to its caller, in two calls back.
inline ZOP_RC serve_add_twice(ZOP_HANDLE connection) {
  int32_t a = 0, b = 0;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
  if (const ZOP_RC rc = ZopGetDataU(connection, importing, nullptr)) return rc;
  Sum sum = add(connection, a, b);
  if (sum.rc == ZOP_OK) sum = add(connection, sum.value, b);
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum.value), ZOP_PARAM_END};
  return sum.rc != ZOP_OK ? sum.rc : ZopSendDataU(connection, exporting, nullptr);
}

inline std::u16string echo(ZOP_HANDLE connection, const VEM_UC (&text)[9]) {
  VEM_UC sent[8], received[8] = {};
  std::copy_n(text, 8, sent);
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"TEXT", ZOPTYPE_CHAR, sent), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"TEXT", ZOPTYPE_CHAR, received), ZOP_PARAM_END};
  const ZOP_RC rc = ZopCallReceiveU(connection, u"Z_ECHO", importing, exporting, nullptr, nullptr);
  return rc == ZOP_OK ? std::u16string(received, 8) : wide(last_error().message);
}

inline ZOP_RC mirror(ZOP_HANDLE connection, Lines* lines, const VEM_UC* function = u"Z_MIRROR") {
  ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
  append(table, *lines);
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                        ZOP_TABLE_END};
  VEM_UC* exception;
  const ZOP_RC rc = ZopCallReceiveU(connection, function, nullptr, nullptr, tables, &exception);
  *lines = lines_of(table);
  ItDeleteU(table);
  return rc;
}

inline ZOP_RC set_exclusive(ZOP_HANDLE connection, VEM_UC value = u'Y') {
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"EXCLUSIV", ZOPTYPE_CHAR, value), ZOP_PARAM_END};
  VEM_UC* exception;
  return ZopCallReceiveU(connection, u"ZOP_SET_REG_SERVER_PROPERTY", importing, nullptr, nullptr,
                         &exception);
}

// ---- The same at the application server --------------------------------------------------------
inline stand_in::Functions application_functions() {
  using stand_in::Call, stand_in::Reply;
  const auto sum = [](const Call& call) {
    int32_t a, b, result;
    std::memcpy(&a, call.parameters.at("A").data(), sizeof a);
    std::memcpy(&b, call.parameters.at("B").data(), sizeof b);
    Reply reply;
    if (__builtin_add_overflow(a, b, &result)) reply.exception = "OVERFLOW";
    const auto bytes = std::bit_cast<std::array<uint8_t, 4>>(result);
    reply.parameters["SUM"].assign(bytes.begin(), bytes.end());
    return reply;
  };
  const auto mirror_lines = [](const Call& call) {
    mirror_has_read.release();
    Reply reply = {{.tables = call.tables}};
    const auto& lines = call.tables.at("LINES").lines;
    auto& answer = reply.tables["LINES"].lines;
    answer.insert(answer.end(), lines.rbegin(), lines.rend());
    return reply;
  };
  return {{"Z_ADD", sum},
          {"Z_MIRROR", mirror_lines},
          {"Z_ECHO", [](const Call& call) { return Reply{{.parameters = call.parameters}}; }}};
}

// ---- Servers -----------------------------------------------------------------------------------
using Arguments = std::vector<std::string>;

inline ZOP_HANDLE accept(const Arguments& arguments) {
  std::vector<std::u16string> texts;
  std::ranges::transform(arguments, std::back_inserter(texts), wide);
  std::vector<VEM_UC*> argv;
  for (std::u16string& text : texts) argv.push_back(text.data());
  argv.push_back(nullptr);
  return ZopAcceptU(argv.data());
}

struct Ending {
  int calls = 0;
  ZOP_RC rc = ZOP_FAILURE;
  Error error;
};

// Serves so many calls at most, and closes.
inline Ending serve(ZOP_HANDLE connection, int most = INT32_MAX) {
  Ending ending;
  while (connection != 0 && ending.calls < most && !(ending.rc = ZopDispatchU(connection))) {
    ++ending.calls;
  }
  if (ending.rc != ZOP_OK) ending.error = last_error();
  if (connection != 0) ZopCloseU(connection);
  return ending;
}

class Server {
 public:
  explicit Server(std::function<Ending()> work) : thread_([this, work] { ending_ = work(); }) {}
  const Ending& await_end() {
    if (thread_.joinable()) thread_.join();
    return ending_;
  }

 private:
  Ending ending_;
  std::jthread thread_;
};

enum class Partner { kApplicationServer, kRegistered, kExclusive, kStarted };

inline std::string name_of(Partner partner) {
  return std::array{"ApplicationServer", "Registered", "Exclusive", "Started"}[int(partner)];
}
inline void PrintTo(Partner partner, std::ostream* out) { *out << name_of(partner); }

// A gateway with its servers, which end with it at the latest.
class Site {
 public:
  explicit Site(stand_in::GatewayOptions options = {}) {
    options.functions.merge(application_functions());
    if (!options.start_program) {
      options.start_program = [this](const Arguments& arguments) {
        if (arguments[0] != "orders") return false;
        add_server([arguments] { return serve(accept(arguments)); });
        return true;
      };
    }
    gateway_.emplace(std::move(options));
    port = std::to_string(gateway_->port());
  }
  ~Site() { shut_down(); }

  stand_in::Gateway& gateway() { return *gateway_; }
  void shut_down() { gateway_.reset(); }

  Arguments registration() const { return {"server", "-aORDERS", "-g127.0.0.1", "-x" + port}; }

  // The registration is on its way to the gateway, or has failed, when this returns.
  Server& register_server(int most_calls = INT32_MAX) {
    const ZOP_HANDLE connection = accept(registration());
    const Error error = connection == 0 ? last_error() : Error();
    return add_server(
        [=] { return connection != 0 ? serve(connection, most_calls) : Ending{.error = error}; });
  }

  Server& add_server(std::function<Ending()> work) {
    const std::lock_guard lock(mutex_);
    return servers_.emplace_back(std::move(work));
  }
  Server& last_server() {
    const std::lock_guard lock(mutex_);
    return servers_.back();
  }

  // Later words win over earlier ones.
  ZOP_HANDLE open(Partner partner, const std::string& more = "", Error* error = nullptr) const {
    const std::string whom =
        partner == Partner::kApplicationServer
            ? "TYPE=3 ASHOST=appsrv SYSNR=00 CLIENT=001 USER=TESTER PASSWD=SECRET LANG=E"
        : partner == Partner::kStarted ? "TYPE=E TPHOST=localhost TPNAME=orders"
                                       : "TYPE=E TPNAME=ORDERS";
    const std::string text = whom + " GWHOST=127.0.0.1 GWSERV=" + port + " " + more;
    ZOP_ERROR_INFO_EX info = {};
    const ZOP_HANDLE connection = ZopOpenExU(wide(text).c_str(), &info);
    if (error != nullptr) {
      *error = info;
    } else {
      EXPECT_NE(connection, 0u) << Error(info).message;
    }
    return connection;
  }

  // With all that the partner needs.
  ZOP_HANDLE connect(Partner partner, const std::string& more = "") {
    if (partner == Partner::kRegistered || partner == Partner::kExclusive) register_server();
    const ZOP_HANDLE connection = open(partner, more);
    if (partner == Partner::kExclusive) {
      EXPECT_EQ(set_exclusive(connection), ZOP_OK) << last_error().message;
    }
    return connection;
  }

  std::string port;

 private:
  std::mutex mutex_;
  std::list<Server> servers_;
  std::optional<stand_in::Gateway> gateway_;
};

class Test : public testing::Test {
 protected:
  Test() {
    std::filesystem::current_path(folder.path);  // where the library writes its files
    ZopInstallFunctionU(u"Z_ADD", serve_add, nullptr);
    ZopInstallFunctionU(u"Z_ADD_TWICE", serve_add_twice, nullptr);
    ZopInstallFunctionU(u"Z_ECHO", serve_echo, nullptr);
    ZopInstallFunctionU(u"Z_MIRROR", serve_mirror, nullptr);
  }

  TestFolder folder;
};

inline auto all_partners() {
  return testing::Values(Partner::kApplicationServer, Partner::kRegistered, Partner::kExclusive,
                         Partner::kStarted);
}
inline auto programs() {
  return testing::Values(Partner::kRegistered, Partner::kExclusive, Partner::kStarted);
}

}  // namespace remote
