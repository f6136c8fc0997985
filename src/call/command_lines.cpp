#include "call/command_lines.h"

#include <cerrno>

#include "platform/errors.h"
#include "platform/process.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/system_names.h"

namespace {

constexpr u32 kLongestErrorText = 256;

bool opens_document(TextView command) {
  const TextView start = command.substr(0, 7);
  return start == u"$SHELL/" || start == u"$SHELL\\" || start == u"$shell/" || start == u"$shell\\";
}

// 0, or an error in runtime numbers.
i32 start(TextView command, std::span<const std::string> variables) {
  if (opens_document(command)) return platform::runtime_error(ENOSYS);  // no desktop to ask
  const std::vector<std::u16string> words = zop_split_command(command);
  if (words.empty()) return ENOENT;
  const std::vector<std::string> arguments = zop_system_arguments(words);
  return arguments.empty() ? EINVAL : platform::start_program(arguments, variables);
}

void describe(i32 error, const std::u16string& text, VEM_UC* buffer, u32 units) {
  if (buffer == nullptr || units == 0) return;
  snprintfTruncU16(buffer, std::min(units, kLongestErrorText + 1), u"Win32 error %d: %s", error,
                   text.c_str());
}

}  // namespace

std::vector<std::u16string> zop_split_command(TextView command) {
  std::vector<std::u16string> words;
  bool in_word = false;
  bool quoted = false;
  for (std::size_t at = 0; at < command.size(); ++at) {
    const VEM_UC unit = command[at];
    if (!quoted && (unit == u' ' || unit == u'\t')) {
      in_word = false;
      continue;
    }
    if (!in_word) words.emplace_back();
    in_word = true;
    if (unit == u'"') {
      quoted = !quoted;
    } else {
      words.back() += command.substr(at).starts_with(u"\\\"") ? command[++at] : unit;
    }
  }
  return words;
}

std::vector<std::string> zop_system_arguments(std::span<const std::u16string> words) {
  std::vector<std::string> arguments;
  for (const std::u16string& word : words) {
    arguments.push_back(arguments.empty() ? system_path(word.c_str()) : system_name(word.c_str()));
    if (arguments.back().empty() && !word.empty()) return {};
  }
  return arguments;
}

i32 zop_exec_program(const VEM_UC* command, std::span<const std::string> variables, VEM_UC* error,
                     u32 error_units) {
  try {
    const i32 failure = start(text_or_empty(command), variables);
    if (failure == 0) return 0;
    describe(failure, text_from_system(platform::runtime_error_text(failure)), error, error_units);
  } catch (const std::bad_alloc&) {
    describe(ENOMEM, {}, error, error_units);
  }
  return 1;
}

int32_t ZopExecProgramU(const VEM_UC* command, VEM_UC* error, uint32_t error_units) {
  return zop_exec_program(command, {}, error, error_units);
}
