#include "api/ini_destinations.h"

#include <sys/resource.h>
#include <unistd.h>

#include "api/message_servers.h"
#include "api/test_opens.h"

namespace ini_destinations_test {

using Cases = std::initializer_list<std::pair<std::string, std::string>>;

class IniDestinations : public OpenTest {
 protected:
  // Of the destination D with these lines, which '|' separates.
  void write_section(std::string lines) {
    std::ranges::replace(lines, '|', '\n');
    write_file("vemzop.ini", "DEST=d\nTYPE=X\ndest=D  \n" + lines + "\nDEST=D\nTYPE=X\n");
  }
  std::string read(const std::string& lines) {
    write_section(lines);
    return outcome("DEST=D" + kLogon);
  }
  std::string resolve(const std::string& name) {
    std::u16string text = text_from_utf8(name);
    VEM_UC host[2049];
    if (zop_resolve_system_name(text.data(), host) != 0) return narrow(zop_get_message());
    return narrow(text.c_str()) + " at " + shown(host);
  }

  const std::string kServer = "TYPE=A|ASHOST=app|SYSNR=5|";
  const std::string kGateway = "GWHOST=gw|GWSERV=33|";
};

TEST_F(IniDestinations, NameThePartner) {
  write_file("vemmsg.ini", "SYS=ms\n");
  for (const auto& [lines, expected] :
       Cases{{"type=A\r|* ASHOST=x|/ \xE4 x=|ashost=App  || / SYSNR=1| SYSNR=1|\tSYSNR=2|  \xE4 x=|"
              "#SYSNR=3|; see a=b|# \xE4|#QAP_MODE=1|sysnr =\t00 |other",
              "I host=App number=00 gateway=App service=vemgw00"},
             {kServer + "SYSNR=00 # prod", "I host=app number=00 gateway=app service=vemgw00"},
             {kServer + kGateway, "I host=app number=05 gateway=gw service=33"},
             {kServer + "QAP_MODE=1|QAP_LIB=l|QAP_PARTNERNAME=p|QAP_MYNAME=i|QAP_QOP=3",
              "I host=app number=05 gateway=app service=vemgw05s qap=3 lib=l me=i peer=p"},
             {kServer + "QAP_MODE=1|QAP_LIB=\"l l\"|QAP_PARTNERNAME=\"p|QAP_MYNAME=\"\"",
              "I host=app number=05 gateway=app service=vemgw05s qap=8 lib=l l peer=\"p"},
             {kServer + "TYPE=B|GROUP= |MSHOST=m", "I host=m system=D group=PUBLIC"},
             {"TYPE=B|MSHOST=m", "I host=m system=D group=PUBLIC"},
             {"TYPE=B|Y5NAME=/H/r/SYS|GROUP=g", "I host=/H/r/H/ms system=SYS group=g"},
             {"TYPE=R|" + kGateway, "R host=D gateway=gw service=33"},
             {"TYPE=R|PROGID=id|" + kGateway, "R host=id gateway=gw service=33"},
             {"TYPE=E|TPHOST=h|TPNAME=/p|" + kGateway, "E host=/p gateway=gw service=33 on=h"},
             {"TYPE=2|" + kGateway, "C gateway=gw service=33"}}) {
    EXPECT_EQ(read(lines), expected) << lines;
    EXPECT_EQ(info.application_server, info.kind == u'I' ? u'R' : u' ');
  }
}

TEST_F(IniDestinations, SayWhatIsWrong) {
  for (const auto& [lines, expected] :
       Cases{{"", "TYPE for destination 'D' not valid"},
             {"TYPE=A|ASHOST= ", "Host name of an application server 'ASHOST=' not found"},
             {"TYPE=A|ASHOST=app", "Y/5 system number 'SYSNR=' not found"},
             {"TYPE=B", "Missing Y/5 system name"},
             {"TYPE=R", "VEM gateway host name 'GWHOST=' not found"},
             {"TYPE=2|GWHOST=gw", "VEM Gateway service 'GWSERV=' not found"},
             {"TYPE=E|" + kGateway, "TP host name 'TPHOST=' not found"},
             {"TYPE=E|TPHOST=h|" + kGateway, "TP name 'TPNAME=' not found"},
             {kServer + "QAP_MODE=1", "QAP library 'QAP_LIB=' not found"},
             {kServer + "QAP_MODE=1|QAP_LIB=l",
              "QAP Partner Name 'QAP_PATNERNAME=' not found; the keyword is QAP_PARTNERNAME="},
             {"TYPE=2|USE_DIRODI=0|" + kGateway,
              "OXIL_DEBUG or USE_DIRODI not available with Y/4 or 16-bit-ZOP-library"},
             {kServer + "SYSNR=O5", "SYSNR value invalid. Valid are only 0 to 99"},
             {kServer + "SYSNR=100", "SYSNR value invalid. Valid are only 0 to 99"},
             {"TYPE=E|TPNAME=p|TPHOST=" + std::string(33, 'h') + "|" + kGateway,
              "Max. length for ID/Value exceeded 'TPHOST...'"},
             {kServer + "GWHOST=" + std::string(250, 'h'),
              "Max. length for ID/Value exceeded 'GWHOST...'"},
             {kServer + "PCS=4",
              "PCS value in vemzop.ini invalid. PCS should only have value 1 or 2"},
             {kServer + "ICCE=2", "ICCE value invalid. Valid are only 1 and 0"},
             {kServer + "GROUP=\xE4|QAP_MODE=1", "QAP library 'QAP_LIB=' not found"}}) {
    EXPECT_EQ(read(lines), expected) << lines;
  }
  EXPECT_EQ(transport.count("open"), 0u);
}

TEST_F(IniDestinations, AWishForProtectionIsHeededOrRefusedAndNothingElseTakenForOne) {
  const std::string names = kServer + "QAP_LIB=l|QAP_PARTNERNAME=p|";
  const std::string clear = "I host=app number=05 gateway=app service=vemgw05";
  for (const std::string line :
       {"QAP_MODE= 1", "QAP_MODE = 1", "qap_mode=1\t", "QAP_MODE=01", "QAP_MODE=y", "QAP_MODE="}) {
    EXPECT_EQ(read(names + line), clear + "s qap=8 lib=l peer=p") << line;
  }
  for (const std::string line :
       {" QAP_MODE=1", "\t qap_mode = 1 ; on", "\u00A0QAP_MODE=1", "\u200BQAP_MODE=1", "QAP-MODE=1",
        "QAP_MODE 1", "QAP_MODE:1 ; on", "  QAP_MODE : 1 "}) {
    EXPECT_EQ(read(names + line),
              "QAP_MODE of destination 'D' is misspelt, indented or lacks its '='")
        << line;
  }
  EXPECT_EQ(read(names + "QAP_MODE=1 # now|QAP_QOP=3\t# all"), clear + "s qap=3 lib=l peer=p");
  for (const std::string line :
       {"QAP_MODE=0", "QAP_MODE=0 # not yet", "QAP_MODE=0\t; off", "QAP_MODE= ", "OLD_QAP_MODE=1",
        "QAP_NOTE=x", "QAP_ settings: see handbook", "  QAP_MODE needs a ticket", "  # QAP_MODE=1",
        "app.name=Orders", "GR\u00D6SSE=1", "GR\xD6SSE=1", "Owner of this entry = Miller",
        "-- old: GWHOST=y"}) {
    EXPECT_EQ(read(names + line), clear) << line;
  }
  EXPECT_EQ(read(names + "QAP_MODE=1|QAP_QOP=03"),
            "QAP_QOP value invalid. Valid are only single digits");
}

TEST_F(IniDestinations, WhereTheSideInfoFileNamesTheGatewayOnlyAProtectedSectionCounts) {
  const std::string elsewhere = "TYPE=2 DEST=D GWHOST=gw GWSERV=33" + kLogon;
  const std::string clear = "C gateway=gw service=33", names = "QAP_LIB=l|QAP_PARTNERNAME=p|";
  EXPECT_EQ(outcome(elsewhere), clear);
  for (const auto& [lines, more, expected] : std::initializer_list<std::array<std::string, 3>>{
           {"TYPE=2|QAP_MODE=1|" + names, "", clear + " qap=8 lib=l peer=p"},
           {"TYPE=2|QAP_MODE=1|" + names, "QAP_MODE=0", clear + " qap=8 lib=l peer=p"},
           {"TYPE=2|QAP_MODE=1|" + names, "QAP_MODE=1 QAP_MYNAME=i",
            clear + " qap=8 lib=l me=i peer=p"},
           {"TYPE=2|QAP_MODE=1", "", "QAP library 'QAP_LIB=' not found"},
           {"TYPE=2|QAP_MODE=1", "QAP_LIB=l",
            "QAP library 'QAP_LIB=' not found; what stands beside the destination counts only with "
            "QAP_MODE=1"},
           {"TYPE=2| QAP_MODE=1|", "",
            "QAP_MODE of destination 'D' is misspelt, indented or lacks its '='"},
           {"TYPE=2|PCS=7|GWHOST=" + std::string(300, 'h'), "", clear},
           {"TYPE=2", "QAP_MODE=1 QAP_LIB=l QAP_PARTNERNAME=o", clear + " qap=8 lib=l peer=o"},
           {"TYPE=A|QAP_MODE=1|" + names, "", clear},
           {"TYPE=A| QAP_MODE=1", "", clear},
           {"", "", clear}}) {
    write_section(lines);
    EXPECT_EQ(outcome(elsewhere + more), expected) << lines << " " << more;
  }
}

TEST_F(IniDestinations, ReadLinesWhole) {
  const std::string host(249, 'h'), rest(300, ' ');
  EXPECT_EQ(read(kServer + "* " + rest + "SYSNR=6|other=" + rest + "SYSNR=6|GWHOST=" + host + rest),
            "I host=app number=05 gateway=" + host + " service=vemgw05");
  write_file("vemzop.ini",
             "\xEF\xBB\xBF"
             "DEST=first\nTYPE=B\nMSHOST=m\n");
  EXPECT_EQ(outcome("DEST=first" + kLogon), "I host=m system=first group=PUBLIC");
}

TEST_F(IniDestinations, NameTheFileThatFailsThem) {
  const std::string name = folder.path;
  EXPECT_TRUE(outcome("DEST=D" + kLogon).starts_with("Open file '" + name + "' failed: 'No such"));
  write_file("vemzop.ini", "DEST=D\n");
  EXPECT_EQ(outcome("DEST=D" + kLogon), "Read ZOP_INI-file '" + name + "' failed");
  EXPECT_EQ(outcome("DEST=d" + kLogon), "Destination 'd' not found in '" + name + "'");
}

TEST_F(IniDestinations, TheVariableMayNameTheFile) {
  write_file("other.ini", "DEST=D\nTYPE=B\nMSHOST=m");
  platform::set_environment("ZOP_INI",
                            (folder.path.native() + std::string(300, '/') + "other.ini").c_str());
  EXPECT_EQ(outcome("DEST=D" + kLogon), "I host=m system=D group=PUBLIC");
}

TEST_F(IniDestinations, TheirFolderNeedsOnlyBeSearched) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  write_section("TYPE=B|MSHOST=m");
  ASSERT_EQ(chmod(folder.path.c_str(), 0711), 0);
  ASSERT_EQ(seteuid(65534), 0);
  EXPECT_EQ(outcome("DEST=D" + kLogon), "I host=m system=D group=PUBLIC");
  ASSERT_EQ(seteuid(0), 0);
  ASSERT_EQ(chmod((folder.path / "vemzop.ini").c_str(), 0600), 0);
  ASSERT_EQ(seteuid(65534), 0);
  EXPECT_EQ(outcome("DEST=D" + kLogon),
            "Open file '" + folder.path.string() + "' failed: 'Permission denied'");
  ASSERT_EQ(seteuid(0), 0);
}

TEST_F(IniDestinations, ForWantOfDescriptorsNoWishForProtectionIsLost) {
  write_section("QAP_MODE=1");
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit none = {0, limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  const std::string reason = outcome("TYPE=2 DEST=D GWHOST=g GWSERV=33" + kLogon);
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_TRUE(reason.starts_with("Open file '")) << reason;
}

TEST_F(IniDestinations, WithoutTheVariableTheFileLiesInTheWorkingDirectory) {
  platform::set_environment("ZOP_INI", nullptr);
  std::filesystem::current_path(folder.path);
  EXPECT_EQ(read("TYPE=B|MSHOST=m"), "I host=m system=D group=PUBLIC");
  if (geteuid() != 0) GTEST_SKIP() << "only root can make files of another user";
  constexpr uid_t kStranger = 65534;
  ASSERT_EQ(chown("vemzop.ini", kStranger, kStranger), 0);
  ASSERT_EQ(chmod(".", 0777), 0);
  EXPECT_EQ(outcome("DEST=D" + kLogon),
            "Open file 'vemzop.ini' failed: 'It belongs to another user; ZOP_INI may name it'");
  EXPECT_EQ(outcome("TYPE=2 DEST=D GWHOST=gw GWSERV=33" + kLogon), "C gateway=gw service=33");
}

TEST_F(IniDestinations, CarryOptionsAndLogNoSecret) {
  write_section(kServer +
                "PCS=2|ICCE=1|CFIT=002A|ZOP_TRACE=1|OXIL_DEBUG=1|USE_DIRODI=2|passwd=hush|"
                "PASSWD hush|PASSWD:hush|GRT_DATA=/H/r/P/hush");
  const ZOP_HANDLE handle = open("DEST=D" + kLogon);
  EXPECT_EQ(info.partner_char_size, u'2');
  EXPECT_EQ(info.conversion_errors, u'X');
  EXPECT_EQ(shown(info.replacement), "2a");
  EXPECT_EQ(info.trace, u'X');
  EXPECT_EQ(shown(zop_get_globals()->gui_route), "/H/r/P/hush");
  ZopCloseU(handle);
  EXPECT_EQ(shown(zop_get_globals()->gui_route), "");
  ASSERT_EQ(called(), "ZOPPING SYSTEM_ZOP_VERSION_3_INIT");
  EXPECT_EQ(calls[1].parameters["DEBUG"], (Bytes{1, 0, 0, 0}));
  EXPECT_EQ(calls[1].parameters["GUI"], (Bytes{2, 0, 0, 0}));
  EXPECT_TRUE(contains(trace_file(),
                       " Read environment variable ZOP_INI\n Got following contents "
                       "from vemzop.ini:\n   DEST=D TYPE=A ASHOST=app SYSNR=5 "));
  EXPECT_FALSE(contains(trace_file(), "hush"));
}

TEST_F(IniDestinations, FillARegistration) {
  ZopRegistration registration = {};
  const auto read_for_server = [&](const std::string& lines) {
    write_section(lines);
    return zop_read_ini_destination(u"D", &info, nullptr, kIniForRegistration, &registration,
                                    nullptr, nullptr);
  };
  platform::set_environment("QAP_LIB", "env");
  ASSERT_EQ(read_for_server("TYPE=R|PROGID=id|QAP_MODE=1|ZOP_TRACE=1|PCS=9|" + kGateway), 0);
  EXPECT_EQ(shown(registration.program_id) + shown(registration.gateway_host) +
                shown(registration.gateway_service) + shown(registration.qap_lib),
            "idgw33env");
  EXPECT_EQ(registration.qap_mode, 1u);
  EXPECT_EQ(registration.trace, u'X');
  platform::set_environment("QAP_LIB", std::string(257, 'l').c_str());
  EXPECT_EQ(read_for_server("TYPE=R|PROGID=id|QAP_MODE=1|" + kGateway), 1);
  EXPECT_EQ(narrow(zop_get_message()), "Max. length for ID/Value exceeded 'QAP_LIB...'");

  EXPECT_EQ(read_for_server(kServer + "QAP_MODE=1"), 1);
  EXPECT_EQ(narrow(zop_get_message()), "Register Mode: destination 'D' must have type 'R'");
}

TEST_F(IniDestinations, SystemNamesAreFoundInTheFrontEndsFiles) {
  write_file("vemmsg.ini",
             "\xEF\xBB\xBF"
             "C0=zero\r\nC11=eleven\r\nC1_=x\r\nC1\r\nC1=one \t\r\nC2 = two\r\n");
  write_file("vemroute.ini", "office=/H/r/S/99/H/\n");
  const auto in = [&](const char* name) {
    return "' found in '" + (folder.path / name).string() + "'";
  };
  for (const auto& [name, expected] : Cases{{"C1", "C1 at one"},
                                            {"\"C11\"", "C11 at eleven"},
                                            {"C0", "C0 at zero"},
                                            {"C2", "C2 at two"},
                                            {"/H/r/H/C1", "C1 at /H/r/H/one"},
                                            {"/office/C1", "C1 at /H/r/S/99/H/one"},
                                            {"C", "No entry for 'C" + in("vemmsg.ini")},
                                            {"/home/C1", "No entry for 'home" + in("vemroute.ini")},
                                            {"/C1", "'/C1': Invalid Y/5 system name"},
                                            {"/H/r/", "Missing Y/5 system name"},
                                            {"\"", "Missing Y/5 system name"}}) {
    EXPECT_EQ(resolve(name), expected);
  }
}

}  // namespace ini_destinations_test
