// A front end that only answers, in the way that its first argument names.

#include <poll.h>
#include <unistd.h>

#include <cstdlib>
#include <string_view>
#include <vector>

#include "services/front_end/front_end_answer.h"
#include "text/system_names.h"

int main(int argc, char** argv) {
  const std::vector<std::string_view> words(argv + 1, argv + argc);
  const std::string_view way = words.empty() ? "" : words[0];
  const u8 bytes[] = {0x41, 0xBC};

  if (way == "shared") return zop_gui_signal_ok(bytes, sizeof bytes);
  if (way == "logon")
    return zop_gui_signal_ok_id(nullptr, 0, text_from_system(words.at(1)).c_str());
  if (way == "die") return 1;
  if (way == "pieces") {  // the other arguments as 8-bit text, and then it stays while it is heard
    for (const std::string_view piece : std::span(words).subspan(1)) {
      if (write(STDOUT_FILENO, piece.data(), piece.size()) < 0) return 1;
      usleep(20'000);
    }
    pollfd output = {STDOUT_FILENO, 0};
    return poll(&output, 1, 60'000) != 1;
  }

  // Otherwise the connect string tells what it was started with.
  const char* const code_page = std::getenv("VEM_CODEPAGE");
  std::string seen = code_page != nullptr ? code_page : "";
  for (const std::string_view word : words) seen.append("|").append(word);
  return zop_gui_answer_stdout_fmt(nullptr, u"ZOP_OK.%s\n", text_from_system(seen).c_str());
}
