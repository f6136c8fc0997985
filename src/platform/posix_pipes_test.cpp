#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>

#include "platform/platform.h"

namespace posix_pipes_test {

TEST(Pipes, AskAProcessOfTheSameUser) {
  char directory[] = "/tmp/pipes_XXXXXX";
  ASSERT_NE(mkdtemp(directory), nullptr);
  platform::set_environment("XDG_RUNTIME_DIR", directory);
  const std::string path = std::string(directory) + "/VEM1";
  sockaddr_un address = {.sun_family = AF_UNIX};
  path.copy(address.sun_path, path.size());

  std::array<u8, 4> answer = {};
  const std::array<u8, 3> request = {'a', 'b', 'c'};
  EXPECT_FALSE(platform::ask_process("VEM1", request, answer));

  const int listener = socket(AF_UNIX, SOCK_STREAM, 0);
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(listen(listener, 2), 0);
  std::thread server([listener] {
    for (const char* text : {"full", "cut"}) {
      const int connection = accept(listener, nullptr, nullptr);
      char received[4] = {};
      EXPECT_EQ(recv(connection, received, 3, MSG_WAITALL), 3);
      EXPECT_STREQ(received, "abc");
      for (const char* byte = text; *byte != '\0'; ++byte)
        EXPECT_EQ(send(connection, byte, 1, 0), 1);
      close(connection);
    }
  });
  EXPECT_TRUE(platform::ask_process("VEM1", request, answer));
  EXPECT_EQ(std::string(answer.begin(), answer.end()), "full");
  EXPECT_FALSE(platform::ask_process("VEM1", request, answer));  // ends before the answer is whole
  server.join();

  // A directory in which others can put a listener is not trusted.
  ASSERT_EQ(chmod(directory, 0777), 0);
  EXPECT_FALSE(platform::ask_process("VEM1", request, answer));
  close(listener);
  unlink(path.c_str());
  rmdir(directory);
}

TEST(Pipes, AreClosedWholeInAThreadThatIsKilled) {
  platform::set_environment("XDG_RUNTIME_DIR", nullptr);  // nobody is reached: closing comes first
  static std::atomic<bool> killed = false;
  const platform::ThreadRoutine ask = [](void*) -> u32 {
    while (!killed) {
    }
    u8 byte = 0;
    return platform::ask_process("VEM1", {&byte, 1}, {&byte, 1}) ? 1 : 2;
  };
  const platform::ThreadPointer thread = platform::thread_start(ask, nullptr, 0);
  EXPECT_TRUE(platform::thread_cancel(*thread));
  killed = true;
  platform::thread_wait_any({&thread, 1});
  u32 code = 0;
  EXPECT_TRUE(platform::thread_ended(*thread, &code));
  EXPECT_EQ(code, 2u);
}

}  // namespace posix_pipes_test
