#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "api/test_opens.h"
#include "call/logon_ticket_check.h"
#include "call/test_conversation.h"
#include "platform/services.h"
#include "services/logon/logon_entries.h"
#include "tables/checksums_and_digest.h"

namespace logon_test {

using platform::Account;
using platform::UserLookup;
using testing::HasSubstr;

// ---- Accounts -----------------------------------------------------------------------------------

const std::string kPlantSid = "010400000000000515000000010101010202020203030303";
const std::string kAnnSid = "010500000000000515000000010101010202020203030303E8030000";

Account account(const char* name, const char* domain, const std::string& sid, Account::Kind kind) {
  Account made = {name, domain, {}, kind};
  for (std::size_t at = 0; at < sid.size(); at += 2) {
    made.sid.push_back(std::stoi(sid.substr(at, 2), nullptr, 16));
  }
  return made;
}

class SingleLogon : public OpenTest {
 protected:
  SingleLogon() {
    const std::string lab = kPlantSid.substr(0, 46) + "04";  // differs in its last byte alone
    accounts = {{"PLANT", account("", "PLANT", kPlantSid, Account::kDomain)},
                {"plant.example", account("", "PLANT", kPlantSid, Account::kDomain)},
                {"LAB", account("", "LAB", lab, Account::kDomain)},
                {"PLANT\\ANN", account("Ann", "Plant", kAnnSid, Account::kUser)},
                {"PLANT\\bob", account("bob", "PLANT", "01AB", Account::kUser)},
                {"LAB\\bob", account("bob", "LAB", "01CD", Account::kUser)},
                {"PLANT\\staff", account("staff", "PLANT", "01EF", Account::kOther)}};
  }

  static void join_domain() {
    platform::services.process_user = [](Account* user) {
      return *user = accounts.at("PLANT\\ANN"), UserLookup::kFound;
    };
    platform::services.account_by_name = [](const char* name, Account* found) {
      return accounts.contains(name) && (*found = accounts.at(name), true);
    };
  }

  static std::string fingerprint(TextView name) {
    VEM_UC domain[64], text[41];
    set_text(domain, name);
    if (ZopGetDomainFingerprintHexU(domain, 64, text, 41) != 0) return "";
    return shown(domain) + " " + shown(text);
  }

  // The data of a container in the first message of a trusted logon.
  std::optional<Bytes> sent(u16 id) {
    struct Reader : ConversationTest {
      using ConversationTest::containers;
    };
    const auto found = Reader::containers(transport.written(), id);
    return found.empty() ? std::nullopt : std::optional(found[0]);
  }

  static inline std::map<std::string, Account> accounts;
};

TEST_F(SingleLogon, InventsNothingWithoutADomain) {
  VEM_UC text[100];
  EXPECT_EQ(ZopGetUserSidHexU(nullptr, nullptr, text, 100), 1);
  EXPECT_EQ(ZopGetUserSidHexU(u"bob", u"LAB", text, 100), 1);
  EXPECT_EQ(fingerprint(u""), "");
  EXPECT_THAT(error_file(), HasSubstr("with the current process [ntsl_NO_PROCESS_TOKEN]"));
  EXPECT_NE(open("ASHOST=a SYSNR=0 TRUSTED=1"), 0u);
  EXPECT_FALSE(sent(kIdTrustedKind));
}

TEST_F(SingleLogon, SaysWhichStepToTheUserHasFailed) {
  static UserLookup failure;
  platform::services.process_user = [](Account*) { return failure; };
  for (const auto& [step, report] :
       {std::pair{UserLookup::kNoTokenUser,
                  "cannot get the token information [ntsl_NO_TOKEN_INFO]"},
        {UserLookup::kNoName, "insufficient buffer [ntsl_NO_TOKEN_INFO]"}}) {
    failure = step;
    VEM_UC text[100];
    EXPECT_EQ(ZopGetUserSidHexU(nullptr, nullptr, text, 100), 1);
    EXPECT_THAT(error_file(), HasSubstr(report));
  }
}

TEST_F(SingleLogon, FindsTheSidOfAUser) {
  join_domain();
  const struct {
    const VEM_UC *user, *domain;
    u32 room;
    std::string sid, report;
  } cases[] = {{nullptr, u"", 57, kAnnSid},
               {u"", u"PLANT", 57, kAnnSid},
               {u"bob", nullptr, 5, "01AB"},
               {u"bob", u"LAB", 5, "01CD"},
               {nullptr, nullptr, 56, "", "Insufficient buffer for fingerprint [NTSL_INSUFFCIENT_"},
               {u"bob", u"LAB", 0, "", "No output buffer speicified. [NTSL_NO_BUFFER]"},
               {u"", u"LAB", 57, "", "User name not specified! [NTSL_NO_DOMAIN_SID]"},
               {u"eve", u"LAB", 57, "", "the domain SID [NTSL_NO_DOMAIN_SID]"},
               {u"staff", u"", 57, "", "the user SID [NTSL_INVALID_DOMAIN]"}};
  for (const auto& [user, domain, room, sid, report] : cases) {
    VEM_UC text[57] = {};
    EXPECT_EQ(ZopGetUserSidHexU(user, domain, text, room), sid.empty()) << report;
    EXPECT_EQ(shown(text), sid);
    EXPECT_THAT(error_file(), HasSubstr(report));
  }
}

TEST_F(SingleLogon, AFingerprintRestsOnTheWholeSidOfADomain) {
  join_domain();
  const std::string own = fingerprint(u"");
  EXPECT_THAT(own, testing::MatchesRegex("PLANT [0-9A-F]{40}"));
  EXPECT_EQ(fingerprint(u"plant.example"), own);
  EXPECT_NE(fingerprint(u"LAB").substr(4), own.substr(6));
  EXPECT_EQ(fingerprint(u"NONE"), "");
  EXPECT_NE(fingerprint(u"PLANT\\staff"), "");
  EXPECT_THAT(error_file(), HasSubstr("the domain SID [NTSL_INVALID_DOMAIN]"));

  VEM_UC small[5] = {}, text[41];
  EXPECT_EQ(ZopGetDomainFingerprintHexU(small, 5, text, 41), 0);
  EXPECT_EQ(shown(small), "");
  EXPECT_EQ(ZopGetDomainFingerprintHexU(nullptr, 9, text, 40), 1);
  EXPECT_EQ(ZopGetDomainFingerprintHexU(nullptr, 0, nullptr, 41), 1);
}

TEST_F(SingleLogon, SendsATicketThatAHolderOfTheFingerprintCanCheck) {
  join_domain();
  const std::string logon = "ASHOST=a SYSNR=0 TRUSTED=1 CLIENT=001 USER=me";
  auto domain = accounts.extract("PLANT");
  ASSERT_NE(open(logon), 0u);
  EXPECT_FALSE(sent(kIdTrustedKind)) << "a ticket must not rest on a key of zeros";

  accounts.insert(std::move(domain));
  platform::services.wall_clock_ns = [] { return i64{1'710'504'000} * 1'000'000'000; };
  ASSERT_NE(open(logon + " TRACE=1"), 0u);
  EXPECT_THAT(trace_file(), HasSubstr("ZOP SignOn> ZOPID_WhoAmI = ANN\n"));
  for (const auto& [id, text] : std::map<u16, std::string>{{kIdTrustedKind, "E"},
                                                           {kIdCallerUser, "ANN"},
                                                           {kIdCallerProgram, kAnnSid},
                                                           {kIdCallerSystem, "PLANT"},
                                                           {kIdCallerClient, ""},
                                                           {kIdTrustedTime, "20240315120000"},
                                                           {kIdCallerTransaction, ""},
                                                           {kIdTrustedName, ""}}) {
    EXPECT_EQ(sent(id), Bytes(text.begin(), text.end())) << id;
  }
  const Bytes key = account("", "", fingerprint(u"PLANT").substr(6), Account::kOther).sid;
  Bytes expected(kTicketCheckSize);
  ASSERT_TRUE(zop_make_ticket(
      {text_from_utf8(kAnnSid), u"ANN", u"001", u"ME", u"PLANT", u"", u"20240315120000", u""},
      key.data(), 20, expected.data()));
  const Bytes scrambled = sent(kIdScrambledLogonKey).value();
  u32 seed;
  std::memcpy(&seed, scrambled.data(), sizeof seed);
  Bytes ticket(scrambled.begin() + sizeof seed, scrambled.end());
  ox_scramble(ticket.data(), kTicketCheckSize, seed);
  EXPECT_EQ(ticket, expected);
}

// ---- Entries ------------------------------------------------------------------------------------

class LogonEntries : public OpenTest {
 protected:
  LogonEntries() {
    std::filesystem::create_directory(folder.path / "work");
    std::filesystem::current_path(folder.path / "work");
    write_file("vemlogon.ini", R"(
[Description]
Item1=Server
Item2=Two groups
Item3=Protected
Item4=Old
Item5=Client
Item6=Unknown
Item7=Old and protected
Item9=Behind a gap
[System]
Item1=3
Item2=3
Item3=3
Item4=2
Item6=3
Item7=2
[Origin]
Item2=MS_SEL_GROUPS
Item3=UserEdit_QAP
Item4=other
Item6=OTHER_qap
Item7=USEREDIT_QAP
[Client]
Item1=100
Item5=1005
[server]
item1 = app
Item2="A B"
Item3=safe
Item4=gw
[Database]
Item1=07
Item4=11
[MSSysName]
Item2=SYS
[MSSrvName]
Item2=ms
[MSSrvPort]
Item2=3600
[Router]
Item2=/H/r/H/
[QAPName]
Item1=unused
Item3=p:CN=safe
[QAPChoice]
Item3=9
)");
  }

  static std::string read(const VEM_UC* name) {
    ZopLogonEntry entry;
    VEM_UC message[513];
    const bool found = zop_logon_ini_to_options(name, &entry, message) == 1;
    return found ? narrow(connect_string_of(entry)) : shown(message);
  }
};

TEST_F(LogonEntries, BecomeOptions) {
  EXPECT_EQ(read(u"Server"), "client=100 type=3 ashost=app sysnr=07 ");
  EXPECT_EQ(read(u"Two groups"), R"(type=3 mshost=/H/r/H/ms y5name=SYS group="A B" )");
  EXPECT_EQ(read(u"Protected"),
            R"(type=3 ashost=safe sysnr=00 qap_mode=1 qap_qop=9 qap_partnername="p:CN=safe" )");
  EXPECT_EQ(read(u"Unknown"), "Origin of 'Unknown' in vemlogon.ini not known");
  EXPECT_EQ(read(u"Client"), "Max. length for ID/Value exceeded 'Client...'");
  for (const std::u16string& name : {std::u16string(u"server"), std::u16string(u"Behind a gap"),
                                     std::u16string(), std::u16string(256, u'x')}) {
    EXPECT_EQ(read(name.c_str()), "Entry '" + narrow(name) + "' not found in vemlogon.ini");
  }
}

TEST_F(LogonEntries, AreNotCalledMissingForWantOfDescriptors) {
  ASSERT_EQ(read(u"Server"), "client=100 type=3 ashost=app sysnr=07 ");
  platform::set_environment("VEMLOGON_INI_FILE", nullptr);
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit none = {0, limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  ZopLogonEntry entry;
  VEM_UC message[513];
  const i32 found = zop_logon_ini_to_options(u"Server", &entry, message);
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(found, 0);
  EXPECT_EQ(shown(message), "Open file 'vemlogon.ini' failed");  // and none further away is tried
}

TEST_F(LogonEntries, AreNotTakenFromAnotherFileThanTheNearest) {
  std::filesystem::create_symlink("vemlogon.ini", folder.path / "work/vemlogon.ini");  // a circle
  EXPECT_EQ(read(u"Server"), "Open file 'vemlogon.ini' failed");
  std::filesystem::remove(folder.path / "work/vemlogon.ini");
  std::filesystem::create_directory(folder.path / "work/vemlogon.ini");
  EXPECT_EQ(read(u"Server"), "Open file 'vemlogon.ini' failed");
}

TEST_F(LogonEntries, AreNotTakenFromAFileThatAnybodyMayHavePutThere) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can make files of another user";
  constexpr uid_t kStranger = 65534;
  std::filesystem::copy(folder.path / "vemlogon.ini", "vemlogon.ini");
  ASSERT_EQ(chown("vemlogon.ini", kStranger, kStranger), 0);
  EXPECT_EQ(read(u"Server"), "client=100 type=3 ashost=app sysnr=07 ");
  ASSERT_EQ(chmod(".", 0777), 0);
  EXPECT_EQ(read(u"Server"),
            "'vemlogon.ini' belongs to another user; VEMLOGON_INI_FILE may name it");
  platform::set_environment("VEMLOGON_INI_FILE", "vemlogon.ini");
  EXPECT_EQ(read(u"Server"), "client=100 type=3 ashost=app sysnr=07 ");
}

TEST_F(LogonEntries, LeadAnOpenToItsPartner) {
  ASSERT_NE(open("VEMLOGON_ID=Server USER=me PASSWD=x"), 0u) << shown(error.message);
  EXPECT_EQ(partner(), "I host=app number=07 gateway=app service=vemgw07");
  EXPECT_EQ(shown(info.client), "100");
  ASSERT_NE(open("VEMLOGON_ID=Old DEST=D USER=me PASSWD=x LCHECK=0"), 0u) << shown(error.message);
  EXPECT_EQ(partner(), "C gateway=gw service=vemgw11");
  EXPECT_EQ(outcome("VEMLOGON_ID=\"Old and protected\" DEST=D GWHOST=gw USER=me PASSWD=x"),
            "C gateway=gw service=vemgw00 qap=8");
}

TEST_F(LogonEntries, ComeFromTheNearestFile) {
  using Names = std::vector<std::u16string>;
  EXPECT_EQ(logon_entry_names(), (Names{u"Server", u"Two groups", u"Protected", u"Old", u"Client",
                                        u"Unknown", u"Old and protected"}));
  write_file("work/vemlogon.ini", "[Description]\nItem1=Here\n");
  EXPECT_EQ(logon_entry_names(), Names{u"Here"});
  write_file("named.ini", "[Description]\nItem1=Named\n");
  platform::set_environment("VEMLOGON_INI_FILE", "../named.ini");
  EXPECT_EQ(logon_entry_names(), Names{u"Named"});
}

}  // namespace logon_test
