#include "api/test_opens.h"

namespace command_line_test {

class CommandLine : public ConnectionTest {
 protected:
  void split(const std::string& line) {
    words_.clear();
    vector_.clear();
    std::istringstream stream(line);
    for (std::string word; stream >> word;) words_.push_back(text_from_utf8(word));
    for (auto& word : words_) vector_.push_back(word.data());
    argc = static_cast<i32>(vector_.size());
    vector_.push_back(nullptr);
    argv = vector_.data();
  }
  std::string left() const {
    std::string line;
    for (VEM_UC** word = argv; *word; ++word) line += (line.empty() ? "" : " ") + narrow(*word);
    return line;
  }
  std::string take_options(const std::string& line) {
    split(line);
    EXPECT_EQ(ZopConnArgvU(argv, &options, &cpic, &y5only), ZOP_OK);
    return left();
  }
  ZOP_RC take_files(const std::string& line) {
    std::filesystem::current_path(folder.path);
    split(line);
    const ZOP_RC rc = ZopFileArgvU(&argc, &argv);
    if (argv != vector_.data()) made_.reset(argv);
    return rc;
  }
  const ZOP_CONNOPT_VERSION_3& version3() const {
    return *static_cast<ZOP_CONNOPT_VERSION_3*>(options.connopt);
  }

  i32 argc;
  VEM_UC** argv;
  ZOP_OPTIONS options = {};
  ZOP_CONNOPT_CPIC cpic = {};
  ZOP_CONNOPT_Y5ONLY y5only = {};

 private:
  std::vector<std::u16string> words_;
  std::vector<VEM_UC*> vector_;
  std::unique_ptr<VEM_UC*, void (*)(void*)> made_ = {nullptr, std::free};
};

TEST_F(CommandLine, NamesAnApplicationServer) {
  EXPECT_EQ(take_options("prog -t -h host -s07 extra -c 001 -ume -p -x -lE -g gw -x 33"),
            "prog extra");
  EXPECT_EQ(options.mode, ZOP_MODE_Y5ONLY);
  EXPECT_EQ(options.connopt, &y5only);
  EXPECT_EQ(options.trace, 1);
  EXPECT_EQ(y5only.sysnr, 7);
  std::string texts;
  for (const VEM_UC* text :
       {options.destination, options.client, options.user, options.password, options.language,
        y5only.hostname, y5only.gateway_host, cpic.gateway_service}) {
    texts += narrow(text) + " ";
  }
  EXPECT_EQ(texts, "<unknown> 001 me -x E host gw 33 ");
}

TEST_F(CommandLine, NamesALogonGroupOrAFrontEnd) {
  take_options("prog -h ms -s SYS -balanced -g GROUP -2");
  EXPECT_EQ(options.mode, ZOP_MODE_VERSION_3);
  EXPECT_EQ(version3().use_load_balancing, 1);
  EXPECT_EQ(
      narrow(version3().lb_host) + narrow(version3().lb_system_name) + narrow(version3().lb_group),
      "msSYSGROUP");

  take_options("prog -gui -debug -h app");
  EXPECT_EQ(version3().use_load_balancing, 0);
  EXPECT_EQ(version3().use_dirodi, 1);
  EXPECT_EQ(narrow(version3().hostname) + narrow(options.destination), "app<unknown>");
  EXPECT_EQ(options.trace, ZOP_TRACE_DEBUG);

  take_options("prog -2 -debugger");
  EXPECT_EQ(options.connopt, &cpic);
  EXPECT_EQ(narrow(options.destination), "ebugger");
}

TEST_F(CommandLine, LeavesTheProgramItsOwn) {
  EXPECT_EQ(take_options("prog -z a - -a b -b gone -bgone -3 c -d"), "prog -z a - -a b c");
  EXPECT_EQ(narrow(options.destination), "<unknown>");
  EXPECT_EQ(take_options(""), "");
  EXPECT_EQ(ZopConnArgvU(nullptr, &options, &cpic, &y5only), ZOP_INVALID_PARAMETER);
}

TEST_F(CommandLine, ComesFromAFileAndGoesIntoOne) {
  std::ofstream(folder.path / "in") << " one  zwö three\r\nnot this";
  EXPECT_EQ(take_files("prog -i in x -oout -h host"), ZOP_OK);
  EXPECT_EQ(left(), "prog one zwö three x -h host");
  EXPECT_EQ(argc, 7);
  EXPECT_EQ(take_files("other -iout"), ZOP_OK);
  EXPECT_EQ(left(), "other one zwö three x -h host");

  for (const std::string further :
       {"# -Llib.so -Sp:name", "; -S name", "the -Q option", "-t -Sales", "QAP_NOTE=x"}) {
    std::ofstream(folder.path / "in") << "\xEF\xBB\xBFwhole\n" << further;
    EXPECT_EQ(take_files("-i in"), ZOP_OK);
    EXPECT_EQ(left(), "whole");
  }
  EXPECT_EQ(take_files("prog -i -t -o"), ZOP_OK);
  EXPECT_EQ(left(), "prog -t");
  EXPECT_EQ(argc, 2);
}

TEST_F(CommandLine, FailsWithItsFiles) {
  std::ofstream(folder.path / "empty");
  for (const char* line :
       {"p -i missing", "p -i empty", "p -i .", "p -o no/such", "p x -o /dev/full"}) {
    EXPECT_EQ(take_files(line), ZOP_FAILURE) << line;
  }
  for (const char* further : {"-g gw -Llib.so", "-S\n", "-Q3", "-t -Sp:me", " qap_mode = 1"}) {
    std::ofstream(folder.path / "unheeded") << "-a id\n\xE4\n" << further;
    zop_settings.initialized = false;  // a program may begin with this call
    EXPECT_EQ(take_files("p -i unheeded"), ZOP_FAILURE) << further;
    ZOP_ERROR_INFO_EX error;
    ZopLastErrorExU(&error);
    EXPECT_EQ(shown(error.message), "'unheeded' asks for protection behind its first line");
  }
}

}  // namespace command_line_test
