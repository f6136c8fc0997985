#include "host/process_signals.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <string_view>

#include "platform/platform.h"
#include "text/system_names.h"
#include "text/text16.h"

namespace {

// The bytes of a request, and of an answer with the place of its text.
constexpr std::size_t kRequestSize = 64;
struct Answer {
  i32 signal;
  u16 size;
  u16 text;
};
constexpr Answer kAnswers[] = {{0, 64, 4},   {18, 64, 4},  {24, 64, 4},
                               {19, 512, 0}, {23, 512, 0}, {25, 512, 0}};
constexpr i32 kProcessTypeSignal = 18;

}  // namespace

i32 NTKillEx(u32 process, i32 signal, char* answer) try {
  constexpr i32 kEnd = 9;
  if (signal == kEnd) return platform::kill_process(process) ? 0 : -1;

  std::array<u8, kRequestSize> request = {};
  std::memcpy(request.data(), &signal, sizeof signal);
  std::array<u8, 512> received;
  const Answer* const expected = std::ranges::find(kAnswers, signal, &Answer::signal);
  const std::size_t size = expected != std::end(kAnswers) ? expected->size : 0;
  const std::string pipe = "VEM" + std::to_string(process);
  if (!platform::ask_process(pipe.c_str(), request, std::span(received).first(size))) return -1;

  if (size != 0 && answer != nullptr) {
    received[size - 1] = '\0';  // whatever the other process sent
    std::strcpy(answer, reinterpret_cast<const char*>(&received[expected->text]));
  }
  return 0;
} catch (const std::bad_alloc&) {
  return -1;
}

i32 NTKill(u32 process, i32 signal) { return NTKillEx(process, signal, nullptr); }

namespace {

const VEM_UC* type_code(int number) {
  static constexpr struct {
    int number;
    const VEM_UC* code;
  } kTypes[] = {{1, u"DP"},  {2, u"WP"},  {4, u"RT"},  {8, u"DM"},
                {16, u"GW"}, {32, u"AT"}, {64, u"AG"}, {128, u"MS"}};
  for (const auto& type : kTypes) {
    if (type.number == number) return type.code;
  }
  return u"**";
}

void copy(VEM_UC* target, std::u16string_view text) { target[text.copy(target, text.size())] = 0; }

i32 unknown_type(VEM_UC* rest, VEM_UC* token, VEM_UC* type) {
  copy(rest, u"***");
  copy(token, u"**");
  copy(type, u"**");
  return 1;
}

// Takes what stands before the mark off the text. false: the mark is missing.
bool split(std::string_view& text, char mark, std::string_view* before) {
  const std::size_t place = text.find(mark);
  if (place == text.npos) return false;
  *before = text.substr(0, place);
  text.remove_prefix(place + 1);
  return true;
}

}  // namespace

i32 NTGetProcessType(u32 process, VEM_UC* rest, VEM_UC* token, VEM_UC* type) try {
  char answer[kRequestSize] = {};
  if (process != platform::process_number() && NTKillEx(process, kProcessTypeSignal, answer) == 0) {
    // "ptype=2 a_token and the rest"
    std::string_view text = answer;
    std::string_view name, number, word;
    if (text.starts_with("ptype") && split(text, '=', &name) && split(text, ' ', &number) &&
        split(text, ' ', &word)) {
      copy(type, type_code(std::atoi(number.data())));
      copy(token, text_from_system(word));
      copy(rest, text_from_system(text));
      return 0;
    }
  }
  return unknown_type(rest, token, type);
} catch (const std::bad_alloc&) {
  return unknown_type(rest, token, type);
}
