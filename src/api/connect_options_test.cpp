#include "api/connect_options.h"

#include "api/logon_entry.h"
#include "api/service_hooks.h"
#include "api/test_opens.h"

namespace connect_options_test {

using ConnectOptions = OpenTest;
using Cases = std::initializer_list<std::pair<std::string, std::string>>;

std::string missing(const std::string& keyword) {
  return "Missing " + keyword + "=... in connect_param in ZopOpenEx";
}

TEST_F(ConnectOptions, NameThePartner) {
  write_file("vemmsg.ini", "SYS=ms\n");
  for (const auto& [text, expected] : Cases{
           {"ASHOST=app SYSNR=5 GWSERV=1", "I host=app number=05 gateway=app service=vemgw05"},
           {"ASHOST=app SYSNR=12 GWHOST=gw", "I host=app number=12 gateway=gw service=vemgw12"},
           {"ASHOST=app SYSNR=0 GWHOST=gw GWSERV=33", "I host=app number=00 gateway=gw service=33"},
           {"Y5NAME=LONGSYST MSHOST=m MSSERV=36 GROUP=g",
            "I host=m system=LONGSYST group=g msserv=36"},
           {"Y5NAME=PRODUCTION MSHOST=m MSSERV=36",
            "I host=m system=PRODUCTI group=PUBLIC msserv=36"},
           {"Y5NAME=PRODUCTION MSHOST=m", "Max. length for ID/Value exceeded 'Y5NAME...'"},
           {"Y5NAME=/H/r/SYS ASHOST=app", "I host=/H/r/H/ms system=SYS group=PUBLIC"},
           {"TYPE=E GWHOST=gw GWSERV=33 TPNAME=id", "R host=id gateway=gw service=33"},
           {"TYPE=E GWHOST=gw GWSERV=33 TPNAME=/p TPHOST=h",
            "E host=/p gateway=gw service=33 on=h"},
           {"TYPE=2 DEST=D GWHOST=gw GWSERV=33 QAP_MODE=0", "C gateway=gw service=33"},
           {"TYPE=E GWHOST=g GWSERV=3 TPNAME=id QAP_MODE=1 QAP_LIB=l QAP_PARTNERNAME=p",
            "R host=id gateway=g service=3 qap=8 lib=l peer=p"},
           {"Y5NAME=S MSHOST=m QAP_MODE=1 QAP_LIB=l QAP_PARTNERNAME=p QAP_MYNAME=i QAP_QOP=3",
            "I host=m system=S group=PUBLIC qap=3 lib=l me=i peer=p"}}) {
    EXPECT_EQ(outcome(text + kLogon), expected) << text;
  }
}

TEST_F(ConnectOptions, SayWhatIsMissingBeforeAnythingIsOpened) {
  for (const auto& [text, expected] :
       Cases{{"TYPE=X", "ZOP server type unknown (only 2, 3 or E available)"},
             {"ASHOST=app SYSNR=0", missing("USER")},
             {"USER=me", missing("PASSWD")},
             {kLogon, missing("Y5NAME=... or ASHOST")},
             {kLogon + "ASHOST=app", missing("SYSNR")},
             {kLogon + "ASHOST=app SYSNR=O5", "SYSNR value invalid. Valid are only 0 to 99"},
             {kLogon + "LANG=öö", "Language 'öö' not available"},
             {kLogon + "TYPE=2", missing("DEST")},
             {kLogon + "TYPE=2 DEST=D GWHOST=gw", missing("GWSERV")},
             {kLogon + "Y5NAME=SYS", "Open file '" + (folder.path / "vemmsg.ini").string() +
                                         "' failed; MSHOST= is not given"},
             {"TYPE=E", missing("GWHOST")},
             {"TYPE=E GWHOST=gw", missing("GWSERV")},
             {"TYPE=E GWHOST=gw GWSERV=33", missing("TPNAME")},
             {kSystem + "QAP_MODE=1", missing("QAP_LIB")},
             {kSystem + "QAP_MODE=1 QAP_LIB=l", missing("QAP_PARTNERNAME")},
             {kSystem + "QAP_MODE=ON", "QAP_MODE value invalid. Valid are only 1 and 0"},
             {kSystem + "QAP_MODE=2", "QAP_MODE value invalid. Valid are only 1 and 0"},
             {kSystem + "QAP_MODE=1 QAP_LIB=l QAP_PARTNERNAME=p QAP_QOP=10",
              "QAP_QOP value invalid. Valid are only single digits"},
             {"TRUSTED=1", missing("Y5NAME=... or ASHOST")},
             {"VEMLOGON_ID=x", "Entry 'x' not found in vemlogon.ini"},
             {std::string(13'831, ' '), "Connect_param in ZopOpenEx too long"}}) {
    EXPECT_EQ(outcome(text), expected) << text;
    EXPECT_EQ(error.group, ZOP_ERROR_PROGRAM);
    EXPECT_EQ(shown(error.key), "ZOP_ERROR_PROGRAM");
    EXPECT_EQ(narrow(zop_get_message()), expected);
  }
  EXPECT_EQ(ZopOpenExU(nullptr, nullptr), 0u);
  EXPECT_EQ(narrow(zop_get_message()), "Missing connect_param in ZopOpenEx");
  EXPECT_EQ(transport.count("open"), 0u);
}

TEST_F(ConnectOptions, TheLibraryOfProtectionMayComeFromTheEnvironment) {
  platform::set_environment("QAP_LIB", "env");
  platform::set_environment("ZOP_QAP_GWSERV_OLD", "1");
  EXPECT_EQ(outcome("Y5NAME=S MSHOST=m QAP_MODE=1 QAP_PARTNERNAME=p"),
            "I host=m service=vemgw00s system=S group=PUBLIC qap=8 lib=env peer=p");
  EXPECT_EQ(outcome(kSystem + "QAP_MODE=1 QAP_PARTNERNAME=p"),
            "I host=app number=05 gateway=app service=vemgw05s qap=8 lib=env peer=p");
  EXPECT_EQ(outcome(kSystem + "QAP_MODE=1 QAP_PARTNERNAME=p GWHOST=g GWSERV=4801"),
            "I host=app number=05 gateway=g service=4801 qap=8 lib=env peer=p");
  platform::set_environment("QAP_LIB", std::string(257, 'l').c_str());
  EXPECT_EQ(outcome("Y5NAME=S MSHOST=m QAP_MODE=1 QAP_PARTNERNAME=p"),
            "Max. length for ID/Value exceeded 'QAP_LIB...'");
}

TEST_F(ConnectOptions, CompleteTheLogon) {
  for (const auto& [text, expected] :
       Cases{{kSystem, "XXX/me/secret/ "},
             {kSystem + "CLIENT=5 LANG=DE", "005/me/secret/D"},
             {kSystem + "CLIENT=12 LANG=F", "012/me/secret/F"},
             {kSystem + "CLIENT=\" 1\"", "001/me/secret/ "},
             {kSystem + "CLIENT=\"1 \"", "001/me/secret/ "},
             {kSystem + "CLIENT=\"   \"", "XXX/me/secret/ "},
             {"ASHOST=a SYSNR=0 CLIENT=100 X509CERT=c", "100/// "},
             {"TYPE=E GWHOST=g GWSERV=3 TPNAME=t CLIENT=1" + kLogon, "000/QALPOM/QALPOM/E"}}) {
    ASSERT_NE(open(text), 0u) << text << ": " << shown(error.message);
    EXPECT_EQ(shown(info.client) + "/" + shown(info.user) + "/" + shown(info.password) + "/" +
                  narrow({&info.language, 1}),
              expected);
  }
}

TEST_F(ConnectOptions, ThePlaceholderForProgramsIsASetting) {
  platform::set_environment("ZOP_EXTERNAL_LOGON", "OTHER");
  ASSERT_NE(open("TYPE=E GWHOST=g GWSERV=3 TPNAME=t"), 0u);
  EXPECT_EQ(shown(info.user) + shown(info.password), "OTHEROTHER");
}

TEST_F(ConnectOptions, ReachTheConnection) {
  const ZopCntl& connection = block_of(
      open(kSystem + "LCHECK=0 TOUPPER=0 IDLE_TIMEOUT=86400 WAN_CONN=1 COMM_CP=1401 CODEPAGE=1100 "
                     "ICCE=1 CFIT=2A XML=1f GRT_DATA=/H/r"));
  EXPECT_EQ(shown(connection.logon.user), "me");
  EXPECT_EQ(connection.idle_timeout_s, 86400);
  EXPECT_TRUE(connection.wide_area);
  EXPECT_EQ(connection.format.code_page, code_page_of(u"1401"));
  EXPECT_EQ(connection.own_code_page, code_page_of(u"4103"));
  EXPECT_EQ(connection.conversion.replacement, 0x2Au);
  EXPECT_EQ(connection.xml_options, 0x1F);
  EXPECT_EQ(shown(connection.partner.kind) + shown(connection.own_kind), "3E");
  EXPECT_EQ(shown(connection.own_release), "640");
  EXPECT_EQ(shown(zop_get_globals()->gui_route), "/H/r");

  const ZopCntl& wide = block_of(open("Y5NAME=S MSHOST=m LCHECK=0 PCS=2 COMM_CP=1401" + kLogon));
  EXPECT_EQ(shown(wide.logon.user), "ME");
  EXPECT_EQ(wide.format.char_size, 2);
  EXPECT_NE(wide.format.code_page, code_page_of(u"1401"));
  EXPECT_TRUE(wide.load_balanced);
}

TEST_F(ConnectOptions, CredentialsLeaveWithTheSignOn) {
  for (const std::string keyword : {"MYVEMSSO2", "X509CERT", "EXTIDTYPE=DN EXTIDDATA"}) {
    ASSERT_NE(open("ASHOST=a SYSNR=0 " + keyword + "=for" + keyword.substr(0, 4)), 0u);
    const Bytes sent = transport.written();
    EXPECT_TRUE(contains(std::string(sent.begin(), sent.end()), "for" + keyword.substr(0, 4)));
  }
}

TEST_F(ConnectOptions, SingleLoginReplacesThePassword) {
  static ZOP_HANDLE asked;
  zop_service_hooks.put_single_login = [](ZOP_HANDLE handle) { return asked = handle, 0; };
  const ZOP_HANDLE handle = open("ASHOST=a SYSNR=0 TRUSTED=1");
  EXPECT_NE(handle, 0u);
  EXPECT_EQ(asked, handle);
}

TEST_F(ConnectOptions, ALogonEntryFillsWhatTheStringLeavesOut) {
  zop_service_hooks.read_logon_entry = [](const VEM_UC* name, ZopLogonEntry* entry,
                                          VEM_UC(&why)[513]) {
    *entry = {.type = name[0] == u'o' ? u'2' : u'3',
              .client = u"100",
              .language = u"DE",
              .server_selection = name[0] == u'g' ? u'1' : u'0',
              .system_name = u"SYS",
              .message_server_host = u"ms",
              .message_server_service = u"36",
              .group = u"G",
              .application_server = u"app",
              .system_number = u"07",
              .destination = u"D",
              .gateway_host = u"gw",
              .gateway_service = u"33",
              .route = u"/H/r/H/",
              .qap_mode = name[0] == u'p' ? u'1' : u'0',
              .qap_lib = u"l",
              .qap_partnername = u"p"};
    set_text(why, u"no such entry");
    return name[0] == u'x' ? 0 : 1;
  };
  for (const auto& [text, expected] :
       Cases{{"x", "no such entry"},
             {"server", "I host=/H/r/H/app number=07 gateway=/H/r/H/app service=vemgw07"},
             {"protected ASHOST=a TYPE=E",
              "I host=a number=07 gateway=a service=vemgw07 qap=8 lib=l peer=p"},
             {"protected ASHOST=a TYPE=E QAP_QOP=1 QAP_PARTNERNAME=other",
              "I host=a number=07 gateway=a service=vemgw07 qap=8 lib=l peer=p"},
             {"protected ASHOST=a TYPE=E QAP_QOP=3 QAP_MYNAME=i",
              "I host=a number=07 gateway=a service=vemgw07 qap=3 lib=l me=i peer=p"},
             {"group GROUP=mine MSSERV=1", "I host=/H/r/H/ms system=SYS group=mine msserv=1"},
             {"group ASHOST=a SYSNR=5", "I host=a number=05 gateway=a service=vemgw05"},
             {"old ASHOST=a SYSNR=5", "I host=a number=05 gateway=a service=vemgw05"},
             {"old CLIENT=2", "C gateway=/H/r/H/gw service=33"}}) {
    EXPECT_EQ(outcome("VEMLOGON_ID=" + text + kLogon), expected);
  }
  EXPECT_EQ(shown(info.client), "002");
  EXPECT_EQ(info.language, u'D');
}

}  // namespace connect_options_test
