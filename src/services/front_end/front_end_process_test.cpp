#include "services/front_end/front_end_process.h"

#include "api/test_library.h"
#include "platform/clocks.h"
#include "platform/registry.h"
#include "services/front_end/front_end_registry.h"
#include "text/system_names.h"

namespace front_end_process_test {

// The result, the message and the connect string.
using Outcome = std::tuple<i32, std::u16string, std::u16string>;

class FrontEndProcessTest : public LibraryTest {
 protected:
  static Outcome start(const VEM_UC* program, const std::u16string& arguments,
                       const VEM_UC* code_page = nullptr) {
    VEM_UC message[ZOP_GUI_MESSAGE_UNITS], connect_string[ZOP_GUI_CONNECT_UNITS];
    const i32 result = zop_gui_start_process(program, arguments.c_str(), nullptr, 0, message,
                                             connect_string, code_page);
    return {result, message, connect_string};
  }

  static void set_value(TextView key, TextView name, platform::RegistryValue value) {
    platform::create_registry_key(key);
    platform::set_registry_value(key, name, std::move(value));
  }

  void install_logon_program(u16 major) const {
    const auto path = folder.path / "vemlogon.exe";
    const u8 bytes[] = {0xBD, 0xBD, 0x04, 0xEF, 0xFE, 0, 0, 1, 0, 7, 0, u8(major), u8(major >> 8)};
    std::ofstream(path).write(reinterpret_cast<const char*>(bytes), sizeof bytes);
    set_value(
        u"HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion\\App "
        u"Paths\\vemlogon.exe",
        u"", platform::registry_text(text_from_system(path.string())));
  }

  // Under its usual name, as the only program in the PATH.
  void put_into_path() const {
    std::filesystem::create_symlink(stand_in, folder.path / "dirodi");
    platform::set_environment("PATH", folder.path.c_str());
  }

  static void let_time_race() {
    platform::services.monotonic_ns = [] {
      static i64 now;
      return now += i64{180} * 1'000'000'000;
    };
  }

  const std::filesystem::path stand_in =
      std::filesystem::path(platform::program_path()).replace_filename("stand_in_front_end");
  const std::u16string program = text_from_system(stand_in.string());
};

TEST_F(FrontEndProcessTest, ReadsEachKindOfAnswerFromThePipe) {
  const std::pair<std::u16string, Outcome> cases[] = {
      {u"pieces ZOP_OK\n", {0, u"", u""}},
      {u"pieces Z OP_OK.41 42\n", {0, u"", u"4142"}},
      {u"pieces \"ZOP_ERROR=no screen\n\"", {-1, u"no screen", u""}},
      {u"pieces ZOP_ERROR=" + std::u16string(400, u'x'), {-1, std::u16string(128, u'x'), u""}},
      {u"pieces ZOP_OKAY\n", {1, u"", u""}},
      {u"pieces ZOP_OK .41 42", {0, u"", u"4142"}},  // and no line end
      {u"/H/a \"b c\" $HOME;x", {0, u"", u"4110|/H/a|b c|$HOME;x"}},
  };
  for (const auto& [arguments, outcome] : cases) {
    EXPECT_EQ(start(program.c_str(), arguments, u"4110"), outcome);
  }
}

TEST_F(FrontEndProcessTest, SaysWhyThereIsNoAnswer) {
  put_into_path();
  EXPECT_EQ(start(nullptr, u"die"), Outcome(1, u"command \"dirodi\" die died", u""));
  EXPECT_EQ(start(u"missing", u"/H/r/P/hush/H/a"),
            Outcome(1, u"cannot start: \"missing\" /H/r/P/***/H/a / WIN32 error code 2.", u""));
  let_time_race();
  EXPECT_EQ(start(nullptr, u"pieces"), Outcome(1, u"command \"dirodi\" pieces died", u""));
}

TEST_F(FrontEndProcessTest, ServesTheInterfaceWithAnOlderRelease) {
  set_value(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\ZOP\\Dirodi\\8.4N", u"Path",
            platform::registry_text(program));
  VEM_UC message[ZOP_GUI_MESSAGE_UNITS], connect_string[ZOP_GUI_CONNECT_UNITS];
  ZopGuiStartU(u"/H/a", message, connect_string);
  EXPECT_EQ(TextView(message), u"");
  EXPECT_TRUE(TextView(connect_string).ends_with(u"|/H/a"));
}

TEST_F(FrontEndProcessTest, HearsTheNewestReleaseThroughSharedMemory) {
  zop_gui_store_path(u"missing");
  EXPECT_EQ(start(nullptr, u"x"),
            Outcome(1, u"cannot start: \"missing\" x / WIN32 error code 2.", u""));
  put_into_path();
  zop_gui_store_path(u"dirodi");
  EXPECT_EQ(start(nullptr, u"shared"), Outcome(0, u"", u"41BC"));

  const std::string id = "id" + std::to_string(platform::process_number());
  const std::u16string by_logon = text_from_system("logon " + id + " /ZOP=" + id + " x");
  install_logon_program(6400);
  EXPECT_EQ(start(nullptr, by_logon), Outcome(0, u"", u""));
  // The last who uses it removes it, which may be the front end.
  const std::string shared = "/dev/shm/" + id + "_ZopGuiShm";
  for (int i = 0; i < 1000 && std::filesystem::exists(shared); ++i) platform::sleep_ms(10);
  EXPECT_FALSE(std::filesystem::exists(shared));
  EXPECT_EQ(start(nullptr, u"shared /Zop=../x"),
            Outcome(1, u"Failed to create ZOP ID semaphore / WIN32 error code 5.", u""));

  let_time_race();
  EXPECT_EQ(start(nullptr, u"die"),
            Outcome(1, u"Command \"dirodi\" die died / WIN32 error code 0.", u""));
}

TEST_F(FrontEndProcessTest, AsksTheRegistryAboutTheLogonProgram) {
  const auto choices = [&] {
    std::string found;
    for (const u16 major : {6100, 6200, 6300, 6400, 7000}) {
      install_logon_program(major);
      found += std::to_string(zop_gui_launch_logon());
    }
    return found;
  };
  const auto choose = [](const std::u16string& root, TextView name, u8 choice) {
    set_value(root + u"\\Software\\VEM\\Dirodi", name, {platform::REG_DWORD, {choice, 0, 0, 0}});
  };
  EXPECT_EQ(zop_gui_launch_logon(), 0u);
  EXPECT_EQ(choices(), "00011");
  choose(u"HKEY_CURRENT_USER", u"LaunchVemlogon", 1);
  choose(u"HKEY_CURRENT_USER", u"StartVemlogon", 0);
  EXPECT_EQ(choices(), "01000");
  choose(u"HKEY_LOCAL_MACHINE", u"StartVemlogon", 1);
  EXPECT_EQ(choices(), "01011");
}

TEST_F(FrontEndProcessTest, FindsThePathOfTheNewestRelease) {
  std::u16string path;
  EXPECT_EQ(zop_gui_find_path(&path), 1);
  EXPECT_EQ(path, u"dirodi");
  for (const std::u16string release : {u"8.4N", u"8.4R", u"9.1K"}) {
    set_value(u"HKEY_LOCAL_MACHINE\\Software\\VEM\\ZOP\\Dirodi\\" + release, u"Path",
              platform::registry_text(release));
    EXPECT_EQ(zop_gui_find_path(&path), 0);
    EXPECT_EQ(path, release);
  }
}

TEST(FrontEndAnswer, ThatCannotBeWrittenBecomesAnError) {
  const auto answer_in_vain = [] {
    VEM_UC message[ZOP_GUI_MESSAGE_UNITS] = {};
    return std::freopen("/dev/full", "w", stdout) &&
           zop_gui_answer_stdout(message, u"ZOP_OK") == 1 &&
           TextView(message).starts_with(u"ZOP_ERROR=write error / WIN32 error code ");
  };
  EXPECT_EXIT(std::_Exit(answer_in_vain()), testing::ExitedWithCode(true), "");
}

TEST(FrontEndAnswer, IsCutToItsPlaceAndNeedsNoTerminator) {
  const std::u16string answer = u"ZOP_OK." + std::u16string(1017, u'A');
  const auto* const first = reinterpret_cast<const u8*>(answer.data());
  VEM_UC message[ZOP_GUI_MESSAGE_UNITS], connect_string[ZOP_GUI_CONNECT_UNITS];
  EXPECT_EQ(zop_gui_read_result(message, connect_string, Bytes(first, first + kSharedAnswerBytes)),
            kFrontEndStarted);
  EXPECT_EQ(connect_string, std::u16string(512, u'A'));
}

}  // namespace front_end_process_test
