// test_opens.h
// For tests of the opens: a transport that shows what its driver was given, with the stand-in
// application server behind it, and the test's folder as the place of all ini files.
#pragma once

#include "api/test_library.h"
#include "stand_in/application_server.h"
#include "text/utf8.h"
#include "zop/zop.h"

inline std::string narrow(TextView text) { return utf8_from_text(text).value(); }
// A string, or a field without its padding.
template <std::size_t N>
std::string shown(const VEM_UC (&field)[N]) {
  return narrow(without_trailing_blanks(text_of(field)));
}

class OpenTest : public LibraryTest {
 protected:
  OpenTest() {
    current_ = this;
    platform::set_environment("ZOP_INI", folder.path.c_str());
    platform::set_environment("ZOP_LOGON_INI_PATH", folder.path.c_str());
    scripted_open_ = std::exchange(transport.driver.open, open_driver);
    transport.install();
    transport.during["flush_write"] = [this] { answer(); };
    for (const char* name : {"ZOPPING", "ZOP_PING", "SYSTEM_ZOP_VERSION_3_INIT"}) serve(name);
  }

  // The server knows this function from now on, and notes its calls.
  void serve(const std::string& name, stand_in::Reply reply = {}) {
    functions[name] = [this, reply](const stand_in::Call& call) {
      calls.push_back(call);
      return reply;
    };
  }
  static stand_in::Reply raising(std::string key) { return {{}, key, {}}; }
  static stand_in::Reply failing(std::string text) { return {{}, {}, text}; }

  std::string called() const {
    std::string names;
    for (const auto& call : calls) names += (names.empty() ? "" : " ") + call.function;
    return names;
  }

  ZOP_HANDLE open(const std::string& connect_string) {
    return ZopOpenExU(text_from_utf8(connect_string).c_str(), &error);
  }
  void write_file(const char* name, const std::string& text) const {
    std::ofstream(folder.path / name) << text;
  }

  // What the last open has told the driver of its partner.
  std::string partner() const {
    std::string text = narrow({&info.kind, 1});
    const std::pair<const char*, std::string> fields[] = {
        {"host", shown(options.host)},
        {"number", shown(info.system_number)},
        {"gateway", shown(options.gateway_host)},
        {"service", shown(info.gateway_service)},
        {"on", shown(info.tp_host)},
        {"system", shown(info.system_name)},
        {"group", shown(info.group)},
        {"msserv", shown(options.message_server_service)},
        {"qap", options.qap_mode == 1 ? std::to_string(options.qap_qop) : ""},
        {"lib", shown(options.qap_lib)},
        {"me", shown(options.qap_myname)},
        {"peer", shown(options.qap_partnername)}};
    for (const auto& [name, value] : fields) {
      if (!value.empty()) text += std::string(" ") + name + "=" + value;
    }
    return text;
  }
  // The partner of the connection that the string opens, or else why it does not.
  std::string outcome(const std::string& connect_string) {
    const ZOP_HANDLE handle = open(connect_string);
    if (handle != 0) ZopCloseU(handle);
    return handle != 0 ? partner() : shown(error.message);
  }

  static int connections_in_use() {
    int count = 0;
    zop_for_each_connection([&](ZOP_HANDLE, ZopCntl&) { ++count; });
    return count;
  }

  inline static const std::string kLogon = " USER=me PASSWD=secret ";
  inline static const std::string kSystem = "ASHOST=app SYSNR=5" + kLogon;

  stand_in::Functions functions;
  std::vector<stand_in::Call> calls;
  bool server_answers = true;
  std::function<void(ZopOpenInfo&, ZopOpenOptions&)> during_open;
  ZopOpenInfo info;
  ZopOpenOptions options;
  ZOP_HANDLE newest = 0;
  ZOP_ERROR_INFO_EX error = {};
  ScriptedTransport transport;

 private:
  static i32 open_driver(ZopCntl* connection, ZopOpenInfo* info, ZopDriverBlock* block,
                         ZopOpenOptions* options) {
    OpenTest& test = *current_;
    test.info = *info;
    test.options = *options;
    test.newest = connection->handle;
    test.server_ = std::make_unique<stand_in::ApplicationServer>(test.functions);
    test.message_.assign(12, 0);  // the mark that a gateway's driver puts first
    if (test.during_open) test.during_open(*info, *options);
    return test.scripted_open_(connection, info, block, options);
  }

  void answer() {
    for (; answered_ < transport.pieces.size(); ++answered_) {
      const MessagePiece& piece = transport.pieces[answered_];
      stand_in::append(message_, piece.bytes);
      if (!piece.last) continue;
      const Bytes reply = server_->serve(std::exchange(message_, {}));
      if (server_answers) transport.serve(reply);
    }
  }

  inline static OpenTest* current_;
  decltype(ZopDriver::open) scripted_open_;
  std::unique_ptr<stand_in::ApplicationServer> server_;
  Bytes message_;
  std::size_t answered_ = 0;
};
