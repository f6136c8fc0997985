#include "host/process_signals.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "platform/platform.h"

namespace process_signals_test {

// The process that answers signals, and what it was asked.
std::string answer_text;
std::vector<u8> asked;
std::string asked_name;

class ProcessSignals : public testing::Test {
 protected:
  ProcessSignals() {
    platform::services.ask_process = [](const char* name, std::span<const u8> request,
                                        std::span<u8> answer) {
      asked_name = name;
      asked.assign(request.begin(), request.end());
      if (answer_text.empty()) return false;
      std::fill(answer.begin(), answer.end(), u8{'#'});
      const std::size_t text = answer.size() == 64 ? 4 : 0;
      std::copy_n(answer_text.c_str(), std::min(answer_text.size() + 1, answer.size() - text),
                  answer.begin() + static_cast<std::ptrdiff_t>(text));
      return true;
    };
  }
};

TEST_F(ProcessSignals, AnswersAreCutToTheirLength) {
  answer_text = std::string(600, 'a');
  char answer[513];
  EXPECT_EQ(NTKillEx(77, 24, answer), 0);
  EXPECT_EQ(answer, std::string(59, 'a'));
  EXPECT_EQ(asked_name, "VEM77");
  EXPECT_EQ(asked.size(), 64u);
  EXPECT_THAT(std::vector(asked.begin(), asked.begin() + 5), testing::ElementsAre(24, 0, 0, 0, 0));
  EXPECT_EQ(NTKillEx(77, 23, answer), 0);
  EXPECT_EQ(answer, std::string(511, 'a'));
  EXPECT_EQ(NTKill(77, 5), 0);
}

TEST_F(ProcessSignals, EndsOneProcessAtMost) {
  EXPECT_EQ(NTKill(0, 9), -1);
  EXPECT_EQ(NTKill(0xFFFFFFFF, 9), -1);
  EXPECT_TRUE(asked.empty());
}

TEST_F(ProcessSignals, ProcessesTellTheirType) {
  const struct {
    const char* answer;
    i32 result;
    std::u16string type, token, rest;
  } cases[] = {
      {"ptype=2 ABC 00 and more", 0, u"WP", u"ABC", u"00 and more"},
      {"ptype=128 ABC ", 0, u"MS", u"ABC", u""},
      {"ptype=3 A B", 0, u"**", u"A", u"B"},
      {"ptype=2 ABC", 1, u"**", u"**", u"***"},
      {"qtype=2 ABC 00", 1, u"**", u"**", u"***"},
      {"", 1, u"**", u"**", u"***"},
  };
  VEM_UC rest[60], token[60], type[60];
  for (const auto& c : cases) {
    answer_text = c.answer;
    EXPECT_EQ(NTGetProcessType(77, rest, token, type), c.result);
    EXPECT_EQ(type, c.type);
    EXPECT_EQ(token, c.token);
    EXPECT_EQ(rest, c.rest);
  }
  asked.clear();
  answer_text = "ptype=2 ABC 00";
  EXPECT_EQ(NTGetProcessType(platform::process_number(), rest, token, type), 1);
  EXPECT_TRUE(asked.empty());
}

}  // namespace process_signals_test
