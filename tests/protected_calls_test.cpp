// Whole calls that are protected, through the stand-in gateway and the public interface alone: with
// real Kerberos, and with the test mechanism where time has to pass.
#include <dlfcn.h>

#include <fstream>
#include <future>
#include <map>
#include <sstream>

#include "api/unit_records.h"
#include "call/owned_table.h"
#include "core/playback_driver.h"
#include "remote_calls.h"
#include "stand_in/gateway_messages.h"
#include "stand_in/kerberos_realm.h"
#include "stand_in/test_mechanism.h"
#include "text/utf8.h"

namespace protected_calls_test {

using namespace remote;
using namespace std::literals;
using stand_in::Bytes;
using Blocks = std::vector<Bytes>;

constexpr uint8_t kInit = 2, kOpen = 7, kSigned = 8, kEncrypted = 9;
uint8_t type_of(const Bytes& frame) { return frame.at(8); }

constexpr VEM_UC kSecret[] = u"zzzzzzzz";
bool shows_secret(const std::string& bytes) {
  return bytes.find("zzzz") != bytes.npos || bytes.find("z\0z\0z\0"s) != bytes.npos ||
         bytes.find("z.z.z.") != bytes.npos;
}

std::string partner_of(ZOP_HANDLE connection) {
  VEM_UC name[256];
  return ZopQapPartnerNameU(connection, name, 256) == ZOP_OK ? narrow(name) : last_error().message;
}

std::string contents_of(const std::filesystem::path& file) {
  std::ostringstream text;
  text << std::ifstream(file).rdbuf();
  return text.str();
}

// Both sides live in this process. `wire` gets all that they send.
class ProtectedSite : public Test {
 protected:
  explicit ProtectedSite(std::string library_name) : library(std::move(library_name)) {
    ZopInstallFunctionU(
        u"Z_WHO",
        [](ZOP_HANDLE connection) {
          caller = partner_of(connection);
          return serve_add(connection);
        },
        nullptr);
  }

  stand_in::GatewayOptions options() {
    const auto start = [this](Arguments arguments) {
      arguments.insert(arguments.end(), {"QAP_MYNAME=p:server", "QAP_LIB=" + library});
      site.add_server([arguments] { return serve(accept(arguments)); });
      return true;
    };
    const auto observe = [this](stand_in::ByteView message) {
      const std::lock_guard lock(mutex);
      wire.append(message.begin(), message.end());
    };
    return {.start_program = start, .observe = observe};
  }
  std::string sent() {
    const std::lock_guard lock(mutex);
    return wire;
  }
  int frames_of(uint8_t type) {
    const std::string bytes = sent(), head = "QAPFRAME"s + static_cast<char>(type);
    int count = 0;
    for (std::size_t at = 0; (at = bytes.find(head, at)) != bytes.npos; ++at) ++count;
    return count;
  }

  Server& register_server(const std::string& more = "-Q8", bool polls = false) {
    Arguments arguments = site.registration();
    arguments.insert(arguments.end(), {"-L" + library, "-Sp:server", more});
    const ZOP_HANDLE connection = accept(arguments);
    EXPECT_TRUE(site.gateway().await_registration("ORDERS"));
    return site.add_server([=] {
      ZOP_RC rc = ZOP_OK;
      while (polls && (rc = ZopListenU(connection)) == ZOP_RETRY) std::this_thread::sleep_for(1ms);
      return rc == ZOP_OK ? serve(connection) : Ending{.rc = rc, .error = last_error()};
    });
  }

  std::string protection() const {
    return "QAP_MODE=1 QAP_LIB=" + library + " QAP_PARTNERNAME=p:server ";
  }
  ZOP_HANDLE open(const std::string& more = "", Partner partner = Partner::kStarted) {
    // The arguments of a started program hold for the clients in its process too.
    const std::string own_name = partner == Partner::kStarted ? "QAP_MYNAME=p:alice " : "";
    const ZOP_HANDLE connection = site.open(partner, protection() + own_name + more);
    if (partner == Partner::kExclusive) {
      EXPECT_EQ(set_exclusive(connection), ZOP_OK) << last_error().message;
    }
    return connection;
  }

  // Why the open or the first call fails.
  std::string refusal(const std::string& text, Partner partner = Partner::kRegistered) {
    Error error;
    const ZOP_HANDLE connection = site.open(partner, text, &error);
    if (connection == 0) return error.message;
    return add(connection, 1, 2).rc != ZOP_OK ? last_error().message : "none";
  }

  static inline std::string caller;
  const std::string library;
  std::mutex mutex;
  std::string wire;
  Site site{options()};
};

// The realm comes first: it sets variables, and must outlive the servers.
class ProtectedCalls : protected stand_in::KerberosRealm, public ProtectedSite {
 protected:
  explicit ProtectedCalls(int ticket_seconds = 36000)
      : KerberosRealm(ticket_seconds), ProtectedSite(stand_in::kKerberosLibrary) {}
};

testing::AssertionResult says(const std::string& message, std::string_view part) {
  return message.find(part) != message.npos ? testing::AssertionSuccess()
                                            : testing::AssertionFailure() << message;
}

TEST_F(ProtectedCalls, BothSidesAreProvenAtEveryQuality) {
  for (const auto& [quality, type] : {std::pair{"3", kEncrypted}, {"2", kSigned}, {"1", kOpen}}) {
    EXPECT_EQ(frames_of(type), 0);
    register_server("-Q1");
    const ZOP_HANDLE connection = open("QAP_QOP="s + quality, Partner::kExclusive);
    EXPECT_EQ(add(connection, 20, 22, u"Z_WHO"), (Sum{ZOP_OK, 42}));
    EXPECT_EQ(echo(connection, kSecret), kSecret);
    EXPECT_EQ(caller, "p:alice@ZOP.TEST");
    EXPECT_EQ(partner_of(connection), "p:server@ZOP.TEST");
    EXPECT_GE(frames_of(type), 4);
    EXPECT_EQ(shows_secret(sent()), type != kEncrypted);
    ZopCloseU(connection);
  }
}

TEST_F(ProtectedCalls, CarryLongTablesAndCallsBackHoweverBlocksAreJoined) {
  for (const Partner partner : {Partner::kExclusive, Partner::kStarted}) {
    for (const bool joins_blocks : {false, true}) {
      if (partner == Partner::kExclusive) register_server();
      site.gateway().misbehave({.joins_blocks = joins_blocks});
      const ZOP_HANDLE connection = open("", partner);
      Lines lines = random_lines(3000);
      EXPECT_EQ(mirror(connection, &lines), ZOP_OK) << last_error().message;
      EXPECT_TRUE(lines == mirrored(random_lines(3000)));
      EXPECT_EQ(add(connection, 2, 20, u"Z_ADD_TWICE"), (Sum{ZOP_OK, 42}));
      ZopCloseU(connection);
    }
  }
  EXPECT_EQ(frames_of(kOpen) + frames_of(kSigned), 0);
}

TEST_F(ProtectedCalls, ThePartnersKeyIsThatOfItsName) {
  const ZOP_HANDLE connection = open();
  uint32_t mode = 0, length = 0, converted_length = 0;
  uint8_t key[200] = {}, converted[200] = {};
  VEM_UC name[100];
  EXPECT_EQ(ZopQapModeU(connection, &mode), ZOP_OK);
  EXPECT_EQ(mode, 1u);
  EXPECT_EQ(ZopQapPartnerAclKeyU(connection, key, 200, &length), ZOP_OK);
  EXPECT_EQ(ZopQapNameToAclKeyU(nullptr, u"p:server", converted, 200, &converted_length, nullptr),
            ZOP_OK);
  EXPECT_EQ(Bytes(key, key + length), Bytes(converted, converted + converted_length));
  ASSERT_EQ(ZopQapAclKeyToNameU(nullptr, key, length, name, 100, nullptr), ZOP_OK);
  EXPECT_EQ(narrow(name), "p:server@ZOP.TEST");
}

TEST_F(ProtectedCalls, TheCallsOfAUnitKnowWhoHasShippedIt) {
  const ZOP_ONCALL replay_another = [](ZOP_HANDLE connection) {
    if (const ZOP_RC rc = ZopGetDataU(connection, nullptr, nullptr)) return rc;
    const ITAB_H data = ItCreateU(u"DATA", kUnitDataWidth, 0, 0);
    const UnitDataPrefix prefix = {};
    ox_ZopPlaybackCall(u"Z_WHO", nullptr, nullptr, data, &prefix, sizeof prefix, connection);
    const ZOP_RC rc =
        ZopPlaybackU(data, sizeof prefix, connection, 0, nullptr, nullptr, nullptr, 0);
    ItDeleteU(data);
    return rc != ZOP_OK ? rc : ZopSendDataU(connection, nullptr, nullptr);
  };
  ZopInstallFunctionU(u"Z_NEST", replay_another, nullptr);
  const ZOP_HANDLE connection = open();
  for (const VEM_UC* function : {u"Z_WHO", u"Z_NEST"}) {
    caller.clear();
    EXPECT_EQ(ZopIndirectCallExU(connection, function, nullptr, nullptr, u"1"), ZOP_OK);
    EXPECT_EQ(caller, "p:alice@ZOP.TEST") << narrow(function);
  }
}

TEST_F(ProtectedCalls, BothSidesMayComeFromTheIniFileAndWaitWithALimit) {
  std::ofstream("vemzop.ini") << "DEST=ORDERS\nTYPE=R\nGWHOST=127.0.0.1\nGWSERV=" << site.port
                              << "\nQAP_MODE=1\nQAP_QOP=3\nQAP_LIB=" << library
                              << "\nQAP_MYNAME=p:server\n"
                              << "DEST=SAFE\nTYPE=R\nPROGID=ORDERS\nGWHOST=127.0.0.1\nGWSERV="
                              << site.port << "\nQAP_MODE=1\nQAP_LIB=" << library
                              << "\nQAP_PARTNERNAME=p:server\n";
  const ZOP_HANDLE server = accept({"server", "-DORDERS"});
  ASSERT_TRUE(site.gateway().await_registration("ORDERS"));
  site.add_server([server] {
    EXPECT_EQ(ZopWaitForRequestU(server, 30), ZOP_OK);
    return serve(server);
  });
  const ZOP_HANDLE connection = open("DEST=SAFE", Partner::kRegistered);
  const OwnedTable table(ItCreateU(u"LINES", sizeof(Line), 0, 0));
  append(table.get(), random_lines(500));
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table.get()), {}};
  EXPECT_EQ(ZopCallReceiveTimedU(connection, u"Z_MIRROR", nullptr, nullptr, tables, nullptr, 30000),
            ZOP_OK)
      << last_error().message;
  EXPECT_TRUE(lines_of(table.get()) == mirrored(random_lines(500)));
  EXPECT_EQ(frames_of(kOpen) + frames_of(kSigned), 0);
  EXPECT_GT(frames_of(kEncrypted), 0);
}

TEST_F(ProtectedCalls, EachRefusalSaysWhyAndTheNextOpenWorks) {
  log_on("nobody");
  register_server();
  EXPECT_TRUE(
      says(refusal(protection() + "QAP_LIB=libnowhere.so"), "Unable to load the GSS-API DLL"));
  EXPECT_TRUE(says(refusal(protection()), "No credentials"));
  log_on("bob");
  EXPECT_TRUE(says(refusal(protection() + "QAP_PARTNERNAME=p:unknown"), "not found in Kerberos"));
  EXPECT_EQ(site.last_server().await_end().calls, 0);  // as after any conversation that breaks
  register_server();
  EXPECT_TRUE(says(refusal(protection() + "QAP_PARTNERNAME=p:other"), "QAPERR_WRONG_TARGET"));
  EXPECT_EQ(site.last_server().await_end().calls, 0);
  register_server();
  EXPECT_TRUE(says(refusal(""), "SECURITY_NOT_VALID"));
  EXPECT_EQ(add(open("", Partner::kRegistered), 1, 2, u"Z_WHO"), (Sum{ZOP_OK, 3}));
  EXPECT_EQ(caller, "p:bob@ZOP.TEST");
}

TEST_F(ProtectedCalls, WhoeverAsksForProtectionSendsNothingInTheClear) {
  site.register_server();
  ASSERT_TRUE(site.gateway().await_registration("ORDERS"));
  EXPECT_TRUE(says(refusal(protection()), "SECURITY_NOT_VALID"));

  const std::string place = "TYPE=R\nPROGID=ORDERS\nGWHOST=127.0.0.1\nGWSERV=" + site.port + "\n";
  std::ofstream("vemzop.ini") << "DEST=CLEAR\n"
                              << place << "DEST=SAFE\n"
                              << place
                              << "QAP_MODE=1\nQAP_PARTNERNAME=p:server\nQAP_LIB=" << library
                              << "\n";
  EXPECT_TRUE(says(refusal("DEST=CLEAR QAP_MODE=1"), "not a protected one"));
  EXPECT_TRUE(says(refusal("DEST=CLEAR QAP_MODE=ON"), "QAP_MODE value invalid"));
  EXPECT_TRUE(says(refusal("DEST=SAFE QAP_MODE=1 QAP_PARTNERNAME=p:other"), "QAP_PARTNERNAME"));
  EXPECT_TRUE(says(refusal("DEST=SAFE " + protection()), "SECURITY_NOT_VALID"));
  EXPECT_EQ(sent().find("Z_ADD"), std::string::npos);
  EXPECT_EQ(refusal("DEST=CLEAR QAP_MODE=0"), "none");
  EXPECT_NE(sent().find("Z_ADD"), std::string::npos);
}

// Each way to ask for protection gives it as asked for, or fails with a reason.
using Wishes = std::vector<std::pair<std::string, std::string>>;

TEST_F(ProtectedCalls, EachWishOfAClientIsHeededOrRefused) {
  const std::string names = "\nQAP_LIB=" + library + "\nQAP_PARTNERNAME=\"p:server\"\n";
  const std::string place = "\nTYPE=R\nPROGID=ORDERS\nGWHOST=127.0.0.1\nGWSERV=" + site.port + "\n";
  std::ofstream("vemzop.ini") << "DEST=CLEAR" << place << "DEST=SAFE" << place << "QAP_MODE=1"
                              << names << "DEST=SIGNED" << place << "QAP_QOP=2\nqap_mode=1" << names
                              << "DEST=USUAL" << place << "QAP_QOP=8\nQAP_MODE=1" << names
                              << "DEST=NAMELESS" << place << "QAP_MODE=1\nDEST=INDENTED" << place
                              << " QAP_MODE=1" << names << "DEST=OLD" << place
                              << "QAP_MODE=1\nTYPE=2" << names;
  std::ofstream("sideinfo") << "DEST=SIDE\nLU=x\nTP=y\nqap_mode=1\n"
                               "DEST=LOWER\nLU=x\nTP=y\nqap_mode=0\nQAP_MODE=1\n";
  std::ofstream("vemlogon.ini") << "[Description]\nItem1=Safe\n[System]\nItem1=3\n[Origin]\n"
                                   "Item1=USEREDIT_QAP\n[QAPName]\nItem1=p:other\n"
                                   "[Server]\nItem1=host\n";
  const std::string logon = "USER=me PASSWD=zzzzzzzz ";
  register_server("-Q1");
  for (const auto& [wish, outcome] :
       Wishes{{protection(), "encrypted"},
              {protection() + "QAP_QOP=2", "signed"},
              {protection() + "QAP_QOP=10", "QAP_QOP value invalid"},
              {"QAP_MODE=1 QAP_PARTNERNAME=p:server", "Missing QAP_LIB"},
              {"DEST=SAFE", "encrypted"},
              // Without QAP_MODE=1, what else the string says of protection does not count.
              {"DEST=SAFE QAP_QOP=1", "encrypted"},
              {"DEST=SAFE QAP_MODE=0 QAP_QOP=1", "encrypted"},
              {"DEST=SAFE QAP_MYNAME=p:other QAP_PARTNERNAME=p:other QAP_LIB=other", "encrypted"},
              {"DEST=SIGNED QAP_QOP=3", "signed"},
              {"DEST=CLEAR QAP_QOP=3 QAP_PARTNERNAME=p:other", "clear"},
              // With it, the string adds what the section leaves open, and a higher quality.
              {"DEST=SAFE " + protection(), "encrypted"},
              {"DEST=SAFE QAP_MODE=1 QAP_QOP=1", "encrypted"},
              {"DEST=USUAL QAP_MODE=1 QAP_QOP=2", "encrypted"},
              {"DEST=SIGNED QAP_MODE=1", "signed"},
              {"DEST=SIGNED QAP_MODE=1 QAP_QOP=1", "signed"},
              {"DEST=SIGNED QAP_MODE=1 QAP_QOP=3", "encrypted"},
              {"DEST=SAFE QAP_MODE=1 QAP_LIB=other", "encrypted"},
              {"DEST=NAMELESS " + protection(), "encrypted"},
              {"DEST=SAFE QAP_MODE=1 QAP_PARTNERNAME=p:other", "QAP_PARTNERNAME is not that"},
              {"DEST=CLEAR " + protection(), "not a protected one"},
              {"DEST=INDENTED", "QAP_MODE of destination 'INDENTED' is misspelt, indented"},
              {"TYPE=2 DEST=SIDE " + logon, "QAP required"},
              {"TYPE=2 DEST=LOWER " + logon, "QAP required"},
              {"TYPE=2 DEST=SIDE QAP_MODE=1 " + logon, "no parameter QAP in"},
              {"TYPE=2 DEST=OLD QAP_MODE=0 " + logon, "offers no protection"},
              {"VEMLOGON_ID=Safe " + logon, "Missing QAP_LIB"},
              {"VEMLOGON_ID=Safe QAP_LIB=" + library + " " + logon, "offers no protection"}}) {
    SCOPED_TRACE(wish);
    const int encrypted = frames_of(kEncrypted), is_signed = frames_of(kSigned);
    const std::size_t length = sent().size();
    const std::string reason = refusal(wish);
    const bool is_clear = outcome == "clear";  // which the server refuses
    EXPECT_EQ(sent().find("Z_ADD", length) != std::string::npos, is_clear || outcome == "signed");
    EXPECT_TRUE(says(reason, is_clear                                        ? "SECURITY_NOT_VALID"
                             : outcome == "encrypted" || outcome == "signed" ? "none"
                                                                             : outcome));
    EXPECT_EQ(frames_of(kEncrypted) > encrypted, outcome == "encrypted");
    EXPECT_EQ(frames_of(kSigned) > is_signed, outcome == "signed");
  }
  EXPECT_FALSE(shows_secret(sent()));
}

TEST_F(ProtectedCalls, EachWishOfAServerIsHeededOrRefused) {
  const std::string place = "\nTYPE=R\nPROGID=ORDERS\nGWHOST=127.0.0.1\nGWSERV=" + site.port + "\n";
  std::ofstream("vemzop.ini") << "DEST=CLEAR" << place << "DEST=SAFE" << place
                              << "QAP_MODE=1\nQAP_LIB=" << library << "\nQAP_MYNAME=p:server\n";
  const std::string by_name = "-aORDERS -g127.0.0.1 -x" + site.port + " ";
  const std::string options = "-Sp:server -L" + library + " ";
  const std::string keywords = "QAP_MYNAME=p:server qap_mode=1 QAP_LIB=" + library + " ";
  const struct {
    std::string arguments;
    std::map<std::string, std::string> environment;
    std::string outcome;
  } cases[] = {{by_name, {}, "clear"},
               {by_name + options, {}, "signed"},
               {by_name + options + "-Q3", {}, "encrypted"},
               {by_name + options, {{"QAP_QOP", "3"}}, "encrypted"},
               {by_name + options + "QAP_QOP=3", {}, "encrypted"},
               {by_name + "-Sp:server", {{"qap_gssapi_lib", library}}, "signed"},
               {by_name + keywords, {}, "signed"},
               {by_name + "qap_mode=1", {}, "Missing -L<QAP library>"},
               {by_name, {{"QAP_MODE", "1"}}, "clear"},
               {by_name + options + "QAP_MODE=0", {}, "signed"},
               {by_name + options + "-Q3 QAP_QOP=1", {}, "encrypted"},
               {by_name + "QAP_QOP=3 QAP_LIB=other", {}, "clear"},
               {by_name + "\u200B" + options, {}, "invisible"},
               {by_name + "\u200BQap_Mode=1", {}, "invisible"},
               {by_name + "-t\u00A0-L" + library, {}, "invisible"},
               {by_name + "\" -L" + library + "\"", {}, "begins with a blank"},
               {"-DSAFE", {}, "signed"},
               {"-DSAFE", {{"QAP_MODE", "0"}}, "signed"},
               {"-DSAFE " + options + "-Q3", {}, "encrypted"},
               {"-DSAFE QAP_MODE=0 QAP_QOP=1 QAP_MYNAME=p:other", {}, "signed"},
               {"-DSAFE QAP_MODE=1 QAP_QOP=1", {}, "signed"},
               {"-DSAFE -Q1 -Lother", {}, "signed"},
               {"-DSAFE -Sp:other", {}, "QAP_MYNAME is not that"},
               {"-DSAFE -Q", {}, "Missing -Q"},
               {"-DCLEAR", {}, "clear"},
               {"-DCLEAR QAP_QOP=3 QAP_MYNAME=p:other", {}, "clear"},
               {"-DCLEAR -Sales -Quiet -Log=/var/log/x", {}, "clear"},
               {"-DCLEAR QAP_MODE=1", {}, "not a protected one"},
               {"-DCLEAR " + options, {}, "not a protected one"},
               {"-Fprofile " + options, {}, "not protected"}};
  for (const auto& [arguments, environment, outcome] : cases) {
    SCOPED_TRACE(arguments);
    for (const auto& [name, value] : environment) setenv(name.c_str(), value.c_str(), 1);
    const ZOP_HANDLE server = ZopAcceptExtU(text_from_utf8(arguments).c_str());
    if (server == 0) {
      EXPECT_TRUE(says(last_error().message, outcome));
    } else {
      ASSERT_TRUE(site.gateway().await_registration("ORDERS"));
      site.add_server([server] { return serve(server, 1); });
      const int encrypted = frames_of(kEncrypted), is_signed = frames_of(kSigned);
      const bool is_clear = outcome == "clear";
      EXPECT_EQ(refusal(is_clear ? "" : protection() + "QAP_QOP=1"), "none");
      EXPECT_EQ(frames_of(kEncrypted) > encrypted, outcome == "encrypted");
      EXPECT_EQ(frames_of(kSigned) > is_signed, outcome == "signed");
      site.last_server().await_end();
    }
    for (const auto& [name, value] : environment) unsetenv(name.c_str());
  }
}

struct Variables {
  explicit Variables(const std::vector<const char*>& names) {  // before the library starts
    for (const char* name : names) setenv(name, "3", 1);
  }
};
struct TracedProtectedCalls : Variables, ProtectedCalls {
  explicit TracedProtectedCalls(const std::vector<const char*>& variables) : Variables(variables) {}

  // Each thread's trace, or that of the gateways' layer.
  std::vector<std::string> traces(const std::string& start_of_name) const {
    std::fflush(nullptr);
    std::vector<std::string> texts;
    for (const auto& file : std::filesystem::directory_iterator(folder.path)) {
      if (file.path().filename().string().starts_with(start_of_name)) {
        texts.push_back(contents_of(file));
      }
    }
    return texts;
  }

  void send_values(const std::string& quality, Partner partner) {
    const ZOP_HANDLE connection = open("TRACE=1 QAP_QOP=" + quality, partner);
    EXPECT_EQ(echo(connection, kSecret), kSecret);
    if (partner == Partner::kStarted) {  // recorded at one end, and played back at the other
      VEM_UC tid[25] = {}, text[] = u"zzzzzzzz";
      const ZOP_PARAMETER value[] = {{u"TEXT", 4, ZOPTYPE_CHAR, 16, text}, ZOP_PARAM_END};
      ZopCreateLocalTransIDU(tid);
      EXPECT_EQ(ZopIndirectCallExU(connection, u"Z_ECHO", value, nullptr, tid), ZOP_OK);
    }
    ZopCloseU(connection);
  }
  void send_document(Partner partner) {
    const ZOP_HANDLE connection = open("TRACE=1", partner);
    char document[] = "<r><zzzz>zzzzzzzz</zzzz></r>", *sent = document, *received = nullptr;
    const ZOP_PARAMETER out[] = {{u"r", 1, ZOPTYPE_XMLDATA, sizeof document - 1, &sent},
                                 ZOP_PARAM_END};
    const ZOP_PARAMETER in[] = {{u"r", 1, ZOPTYPE_XMLDATA, 0, &received}, ZOP_PARAM_END};
    EXPECT_EQ(ZopCallReceiveU(connection, u"Z_XML", out, in, nullptr, nullptr), ZOP_OK);
    ZopFreeStringU(received);
    ZopCloseU(connection);
  }
  void send_all() {
    ZopInstallTransactionControlU([](const VEM_UC*) { return 0; }, [](const VEM_UC*) {},
                                  [](const VEM_UC*) {}, [](const VEM_UC*) {});
    const ZOP_ONCALL echo_document = [](ZOP_HANDLE connection) {
      char* text = nullptr;
      ZOP_PARAMETER value[] = {{u"r", 1, ZOPTYPE_XMLDATA, 0, &text}, ZOP_PARAM_END};
      ZOP_RC rc = ZopGetDataU(connection, value, nullptr);
      if (rc == ZOP_OK) rc = ZopSendDataU(connection, value, nullptr);
      ZopFreeStringU(text);
      return rc;
    };
    ZopInstallFunctionU(u"Z_XML", echo_document, nullptr);
    register_server("-Q2");
    for (const Partner partner : {Partner::kRegistered, Partner::kStarted}) {
      for (const char* quality : {"2", "3"}) send_values(quality, partner);
      send_document(partner);
    }
  }
};

struct CallsTracedByTheirUser : TracedProtectedCalls {
  CallsTracedByTheirUser()
      : TracedProtectedCalls({"CPIC_TRACE", "CPIC_TRACE_RAW", "ZOP_TRACE", "ZOP_TRACE_DUMP"}) {}
};
TEST_F(CallsTracedByTheirUser, ShowTheirDataButNotOnTheWay) {
  send_all();
  const std::string gateway_trace = traces("CPICTRC").at(0);
  EXPECT_NE(gateway_trace.find("FR_DATA_MIC"), std::string::npos);
  EXPECT_FALSE(shows_secret(gateway_trace));
  for (const std::string& trace : traces("zop")) EXPECT_TRUE(shows_secret(trace));
}

// Both sides are in this process, but only the client's has asked for a trace.
struct CallsTracedByTheirPartner : TracedProtectedCalls {
  CallsTracedByTheirPartner() : TracedProtectedCalls({"ZOP_TRACE_DUMP"}) {}
};
TEST_F(CallsTracedByTheirPartner, ShowNoneOfTheirData) {
  send_all();
  int servers = 0;
  for (const std::string& trace : traces("zop")) {
    const bool is_servers = trace.find("*> ZopGetData") != trace.npos;
    EXPECT_EQ(shows_secret(trace), !is_servers);
    servers += is_servers;
  }
  EXPECT_GT(servers, 0);
}

// Each attack strikes one block in the middle of a long table, on its way there or back.
TEST_F(ProtectedCalls, NothingThatSomebodyOnTheWayDoesReachesAProgram) {
  Bytes held;
  const auto plain = [](const Bytes& like) {
    Bytes frame(like.begin(), like.begin() + 24);
    frame[8] = kOpen;
    stand_in::set_number(frame, 12, 4, 0);
    stand_in::set_number(frame, 16, 4, 100);
    frame.resize(124, 'x');
    return frame;
  };
  const std::pair<const char*, std::function<Blocks(Bytes)>> attacks[] = {
      {"changes",
       [](Bytes block) {
         block[block.size() / 2] ^= 1;
         return Blocks{block};
       }},
      {"cuts",
       [](Bytes block) {
         block.pop_back();
         return Blocks{block};
       }},
      {"repeats",
       [](Bytes block) {
         return Blocks{block, block};
       }},
      {"drops", [](Bytes) { return Blocks{}; }},
      {"reorders",
       [&](Bytes block) {
         held = block;
         return Blocks{};
       }},
      {"invents",
       [&](Bytes block) {
         return Blocks{plain(block), block};
       }},
      {"unframes", [](Bytes block) { return Blocks{Bytes(block.begin() + 24, block.end())}; }},
  };
  for (const char* quality : {"2", "3"}) {
    for (const bool on_the_way_there : {true, false}) {
      for (const auto& [name, attack] : attacks) {
        SCOPED_TRACE(name + " at "s + quality + (on_the_way_there ? " there" : " back"));
        site.gateway().misbehave({});
        const ZOP_HANDLE connection = open("QAP_QOP="s + quality);
        ASSERT_EQ(add(connection, 1, 2), (Sum{ZOP_OK, 3}));
        site.gateway().misbehave(
            {.intercept = [&, strike = attack, count = 0](Bytes block, bool from_client) mutable {
              if (from_client != on_the_way_there) return Blocks{block};
              if (++count == 2) return strike(block);
              return held.empty() ? Blocks{block} : Blocks{block, std::exchange(held, {})};
            }});
        Lines lines = random_lines(1000);
        EXPECT_NE(mirror(connection, &lines), ZOP_OK);
        const Error own = last_error();
        const Ending& server = site.last_server().await_end();
        if (on_the_way_there) {
          EXPECT_EQ(server.calls, 1);
        }
        EXPECT_TRUE(says((on_the_way_there ? server.error : own).message, "QAP ("));
      }
    }
  }
  site.gateway().misbehave({});
}

// A frame that needs no key, and that every session answers with another.
Bytes small_talk(const Bytes& like) {
  Bytes frame(like.begin(), like.begin() + 24);
  frame[8] = 20;
  stand_in::set_number(frame, 10, 2, 24);
  std::fill(frame.begin() + 12, frame.end(), 0);
  return frame;
}

// The first frame of a second connection passes for a renewal of the first, whose server has read
// its call and has yet to answer.
TEST_F(ProtectedCalls, NoCallGetsTheReplyToAnother) {
  std::promise<Bytes> opening, stolen[2];
  int steps = 0, thefts = 0;
  site.gateway().misbehave({.intercept = [&](Bytes block, bool from_client) {
    if (++steps < 3) return Blocks{block};
    if (steps == 3) {
      Bytes renewal = opening.get_future().get();
      renewal[23] |= 1;
      return Blocks{block, renewal};
    }
    if (from_client || thefts == 2) return Blocks{block};
    stolen[thefts++].set_value(block);
    return Blocks{thefts == 1 ? small_talk(block) : block};
  }});
  Site other(options());
  other.gateway().misbehave({.intercept = [&, count = 0](Bytes block, bool) mutable {
    if (++count == 1) opening.set_value(block);
    if (count == 2 || count == 4) block = stolen[count / 2 - 1].get_future().get();
    if (count == 2) block.at(23) &= ~1;
    return Blocks{count == 3 ? small_talk(block) : block};
  }});

  auto second = std::async(std::launch::async, [&] {
    return add(other.open(Partner::kStarted, protection() + "QAP_MYNAME=p:alice"), 10, 20);
  });
  EXPECT_NE(add(open(), 1, 2).rc, ZOP_OK);
  site.gateway().misbehave({});
  EXPECT_EQ(thefts, 0);
  while (thefts < 2) stolen[thefts++].set_value(Bytes(24));
  EXPECT_NE(second.get().rc, ZOP_OK);
}

// The name that a first frame asks for reaches the library before anything is proved.
TEST_F(ProtectedCalls, NoKeyInAFirstFrameEndsTheServersProcess) {
  const std::string name = stand_in::exported_name("server@ZOP.TEST");
  const std::string attacks[] = {
      "\4\2" + name.substr(2),                          // with attributes
      name + "X",                                       // a byte is left over
      "\4\1\0\x08\6\6\x2B\6\1\5\5\2\xFF\xFF\xFF\xFF"s,  // it says that 4 GB follow
  };
  for (const std::string& attack : attacks) {
    int changed = 0;
    site.gateway().misbehave({.intercept = [&](Bytes block, bool) {
      const auto found =
          std::ranges::search(block, name, {}, {}, [](char c) { return uint8_t(c); });
      if (type_of(block) != kInit || found.empty()) return Blocks{block};
      ++changed;
      const auto at = static_cast<std::size_t>(found.begin() - block.begin());
      block.erase(found.begin(), found.end());
      block.insert(block.begin() + at, attack.begin(), attack.end());
      stand_in::set_number(block, at - 4, 2, 2 + attack.size());
      stand_in::set_number(block, 10, 2,
                           stand_in::number_at(block, 10, 2) + attack.size() - name.size());
      return Blocks{block};
    }});
    EXPECT_EQ(add(open(), 1, 2), (Sum{ZOP_OK, 3}));
    site.gateway().misbehave({});
    EXPECT_EQ(changed, 1);
  }
}

// A gateway that only says it has dropped the reply could answer the next call with it.
TEST_F(ProtectedCalls, ACancelEndsTheConnection) {
  const ZOP_HANDLE connection = open();
  ASSERT_EQ(add(connection, 1, 2), (Sum{ZOP_OK, 3}));
  std::promise<Bytes> reply;
  site.gateway().misbehave({.intercept = [&](Bytes block, bool from_client) {
    if (!from_client) reply.set_value(block);
    return from_client ? Blocks{block} : Blocks{};
  }});
  ASSERT_EQ(ZopCallU(connection, u"Z_ADD", nullptr, nullptr), ZOP_OK);
  ASSERT_EQ(ZopListenU(connection), ZOP_RETRY);
  const Bytes held = reply.get_future().get();
  EXPECT_EQ(ZopCancelU(connection, ZOP_CANCEL_SOFT), ZOP_CLOSED);

  site.gateway().misbehave({.tamper = [&](Bytes& message) {
    if (message.at(stand_in::kAtId) != 'C') return;  // not for the client
    stand_in::set_number(message, stand_in::kAtReturnCode, 4, 0);
    stand_in::append(message, held);
  }});
  EXPECT_NE(add(connection, 10, 20).rc, ZOP_OK);
  site.gateway().misbehave({});
}

// Its first ticket lasts a few seconds beyond the watermark.
struct ProtectedCallsWithAShortTicket : ProtectedCalls {
  ProtectedCallsWithAShortTicket() : ProtectedCalls(605) {}
};

TEST_F(ProtectedCallsWithAShortTicket, GoOnWithTheNextTicket) {
  const ZOP_HANDLE connection = open();
  ASSERT_EQ(add(connection, 1, 2), (Sum{ZOP_OK, 3}));
  std::string settings = contents_of(getenv("KRB5_CONFIG"));
  std::ofstream("krb5.conf") << settings.replace(settings.find("605s"), 4, "9000s");
  setenv("KRB5_CONFIG", (folder.path / "krb5.conf").c_str(), 1);
  setenv("KRB5CCNAME", "MEMORY:next", 1);
  for (int tenths = 0; tenths < 200 && frames_of(kInit) == 1; ++tenths) {
    std::this_thread::sleep_for(100ms);
    ASSERT_EQ(add(connection, 1, tenths, u"Z_WHO"), (Sum{ZOP_OK, 1 + tenths}));
  }
  EXPECT_EQ(echo(connection, kSecret), kSecret);
  EXPECT_EQ(frames_of(kInit), 2);
  EXPECT_EQ(caller, "p:alice@ZOP.TEST");
}

class ProtectedCallsOverTime : public ProtectedSite {
 protected:
  ProtectedCallsOverTime() : ProtectedSite(stand_in::kPlainMechanism) {
    mechanism = static_cast<stand_in::TestMechanism*>(
        dlsym(dlopen(library.c_str(), RTLD_NOW), "test_mechanism"));
    ZopInstallFunctionU(
        u"Z_SLOW",
        [](ZOP_HANDLE connection) {
          mechanism->clock += 35500;
          return serve_add(connection);
        },
        nullptr);
  }
  static inline stand_in::TestMechanism* mechanism;
};

TEST_F(ProtectedCallsOverTime, WhoeverIsAboutToSendRenewsTheContext) {
  const ZOP_HANDLE connection = open();
  EXPECT_EQ(add(connection, 1, 2, u"Z_SLOW"), (Sum{ZOP_OK, 3}));
  EXPECT_EQ(frames_of(kInit), 2);

  mechanism->clock += 35500;
  Lines lines = random_lines(1000);
  EXPECT_EQ(mirror(connection, &lines), ZOP_OK) << last_error().message;
  EXPECT_TRUE(lines == mirrored(random_lines(1000)));
  EXPECT_EQ(frames_of(kInit), 3);

  mechanism->credentials_lifetime = 500;  // so the server's request is rejected
  EXPECT_EQ(add(connection, 3, 4, u"Z_SLOW"), (Sum{ZOP_OK, 7}));
  EXPECT_EQ(frames_of(kInit), 3);
  mechanism->credentials_lifetime = GSS_C_INDEFINITE;
  mechanism->clock += 100;
  EXPECT_EQ(add(connection, 1, 2), (Sum{ZOP_OK, 3}));
  EXPECT_EQ(frames_of(kInit), 4);

  mechanism->failing_call = "init_sec_context";  // the client cannot renew it either
  EXPECT_EQ(add(connection, 5, 6, u"Z_SLOW"), (Sum{ZOP_OK, 11}));
  EXPECT_EQ(frames_of(kInit), 4);
}

class BusyCaller : public ProtectedCallsOverTime, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, BusyCaller, testing::Bool());

// The server waits for its next call, or looks for it and has other work too.
TEST_P(BusyCaller, GetsItsReplyAfterARenewalAndHoldsNobodyUp) {
  static std::atomic<int64_t> longest_look = 0;
  ZopSetSystemTimeoutU(1000);
  if (!GetParam()) {
    register_server();
  } else {
    Arguments arguments = site.registration();
    arguments.insert(arguments.end(), {"-L" + library, "-Sp:server", "-Q8"});
    const ZOP_HANDLE server = accept(arguments);
    EXPECT_TRUE(site.gateway().await_registration("ORDERS"));
    site.add_server([=] {
      for (ZOP_RC rc = ZOP_OK; rc == ZOP_OK;) {
        const auto start = std::chrono::steady_clock::now();
        rc = ZopWaitForRequestU(server, 0);
        const auto took = std::chrono::steady_clock::now() - start;
        longest_look = std::max<int64_t>(longest_look, took / 1ms);
        rc = rc == ZOP_OK ? ZopDispatchU(server) : rc == ZOP_RETRY ? ZOP_OK : rc;
        std::this_thread::sleep_for(1ms);
      }
      return Ending{.rc = ZOP_CLOSED, .error = last_error()};
    });
  }
  const ZOP_HANDLE connection = open("", Partner::kRegistered);
  int32_t a = 3, b = 4, sum = 0;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
  ASSERT_EQ(ZopCallU(connection, u"Z_SLOW", importing, nullptr), ZOP_OK);
  ASSERT_EQ(ZopListenU(connection), ZOP_RETRY);
  std::this_thread::sleep_for(1500ms);
  if (!GetParam()) std::thread(ZopCloseU, 0).join();  // which leaves the answer its time
  std::this_thread::sleep_for(1000ms);
  VEM_UC* exception = nullptr;
  EXPECT_EQ(ZopReceiveU(connection, exporting, nullptr, &exception), ZOP_OK)
      << last_error().message;
  EXPECT_EQ(sum, 7);
  EXPECT_EQ(frames_of(kInit), 2);
  EXPECT_LT(longest_look, 1900);
}

// Drops what a side sends, from so many blocks on.
auto silence(bool of_client, int from) {
  return [=, count = 0](Bytes block, bool from_client) mutable {
    return from_client == of_client && ++count >= from ? Blocks{} : Blocks{block};
  };
}

TEST_F(ProtectedCallsOverTime, ATimeLimitHoldsForTheHandshakeToo) {
  const ZOP_HANDLE connection = open();
  site.gateway().misbehave({.intercept = silence(false, 1)});
  EXPECT_EQ(ZopCallReceiveTimedU(connection, u"Z_ADD", nullptr, nullptr, nullptr, nullptr, 300),
            ZOP_TIMEOUT)
      << last_error().message;
  site.gateway().misbehave({});
}

TEST_F(ProtectedCallsOverTime, ACallerThatFallsSilentInTheHandshakeDoesNotKeepTheServer) {
  ZopSetSystemTimeoutU(1000);
  for (const bool polls : {false, true}) {
    SCOPED_TRACE(polls);
    register_server("-Q8", polls);
    const ZOP_HANDLE silent = open("", Partner::kRegistered);
    site.gateway().misbehave({.intercept = silence(true, 2)});
    ASSERT_EQ(ZopCallU(silent, u"Z_ADD", nullptr, nullptr), ZOP_OK);
    ASSERT_EQ(ZopListenU(silent), ZOP_RETRY);
    EXPECT_TRUE(says(site.last_server().await_end().error.message, "timeout"));
    site.gateway().misbehave({});
  }
  register_server("-Q8", true);
  EXPECT_EQ(add(open("", Partner::kRegistered), 1, 2), (Sum{ZOP_OK, 3}));
}

TEST_F(ProtectedCallsOverTime, ACallerThatOnlyListensTakesPartInARenewal) {
  const ZOP_HANDLE connection = open();
  EXPECT_EQ(ZopCallReceiveTimedU(connection, u"Z_SLOW", nullptr, nullptr, nullptr, nullptr, 30000),
            ZOP_OK)
      << last_error().message;
  EXPECT_EQ(frames_of(kInit), 2);
}

}  // namespace protected_calls_test
