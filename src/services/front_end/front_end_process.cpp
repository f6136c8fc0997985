#include "services/front_end/front_end_process.h"

#include <cerrno>
#include <new>
#include <optional>

#include "call/command_lines.h"
#include "core/shown_texts.h"
#include "platform/clocks.h"
#include "platform/error_numbers.h"
#include "platform/notices.h"
#include "platform/programs.h"
#include "services/front_end/front_end_registry.h"
#include "text/system_names.h"

namespace {

constexpr i32 kAnswerTimeoutMs = 180'000;
constexpr i32 kSilenceMs = 1000;  // ends an answer without a line end
constexpr i32 kLookAgainMs = 10;

// One start, and the caller's places for what comes of it.
class Start {
 public:
  Start(const std::u16string& path, TextView arguments, const VEM_UC* code_page, VEM_UC* message,
        VEM_UC* connect_string)
      : command_(u'"' + path + u"\" " + std::u16string(arguments)),
        message_(message),
        connect_string_(connect_string) {
    std::vector<std::u16string> words = zop_split_command(arguments);
    words.insert(words.begin(), path);
    words_ = zop_system_arguments(words);
    if (code_page != nullptr) variables_.push_back("VEM_CODEPAGE=" + system_name(code_page));
  }

  FrontEndResult with_pipe() {
    if (words_.empty()) return cannot_start(EINVAL);
    platform::PipedProgram program;
    if (const i32 error = program.open_pipe()) return fail(error, u"CreatePipe failed");
    if (const i32 error = program.start(words_, variables_)) return cannot_start(error);
    const platform::Deadline deadline(kAnswerTimeoutMs);
    u8 answer[kPipedAnswerBytes];
    u32 length = 0;
    FrontEndResult result = kFrontEndFailed;
    for (u32 more = 1; more != 0 && !is_whole({answer, length});) {
      const bool is_known = result != kFrontEndFailed;
      const i32 error =
          program.read(std::span(answer).subspan(length), is_known ? kSilenceMs : deadline, &more);
      if (error == platform::PipedProgram::kTimeIsOver) return is_known ? result : died();
      if (error != 0) return fail(error, u"read error");
      length += more;
      result = zop_gui_read_result(message_, connect_string_, {answer, length});
    }
    return length != 0 ? result : died();
  }

  // The place of the answer is named for the process, so that is held until the place is there.
  FrontEndResult with_shared_memory() {
    if (words_.empty()) return cannot_start(EINVAL);
    platform::HeldProgram program;
    if (const i32 error = program.start(words_, variables_)) return cannot_start(error);
    AnswerPlace own(zop_gui_process_owner(program.process_number()));
    std::optional<AnswerPlace> logon;
    if (std::u16string id; zop_gui_launch_logon() == 1 &&
                           zop_gui_find_option(command_, u"/Zop=", u' ', &id) && !id.empty()) {
      logon.emplace(id);
    }
    if (!is_open(own.semaphore, u"Failed to create process ID semaphore") ||
        (logon && !is_open(logon->semaphore, u"Failed to create ZOP ID semaphore")) ||
        !is_open(own.mapping, u"Create file mapping error (process ID)") ||
        (logon && !is_open(logon->mapping, u"Create file mapping error (ZOP ID)"))) {
      return kFrontEndFailed;
    }
    if (const i32 error = program.resume()) return cannot_start(error);

    for (const platform::Deadline deadline(kAnswerTimeoutMs);; platform::sleep_ms(kLookAgainMs)) {
      if (own.try_take()) return read(own, logon ? u" (PID)" : u"");
      if (logon && logon->try_take()) return read(*logon, u" (ZOP ID)");
      if (deadline.remaining_ms() == 0) return fail(0, u"Command %s died", shown().data());
    }
  }

 private:
  static bool is_whole(std::span<const u8> answer) {
    return answer.size() == kPipedAnswerBytes ||
           zop_gui_answer_text(answer).find(u'\n') != TextView::npos;
  }

  // Messages go to the partner and into traces, and a route may hold passwords.
  std::array<VEM_UC, 4096> shown() const { return zop_shown_route(command_.c_str()); }

  template <class... A>
  FrontEndResult fail(i32 error, Format<A...> format, A... arguments) {
    zop_gui_error(message_, error, format, arguments...);
    return kFrontEndFailed;
  }
  FrontEndResult cannot_start(i32 error) {
    return fail(error, u"cannot start: %s", shown().data());
  }
  FrontEndResult died() {
    snprintfTruncU16(message_, ZOP_GUI_MESSAGE_UNITS, u"command %s died", shown().data());
    return kFrontEndFailed;
  }

  bool is_open(const SharedBlock& block, const VEM_UC* failure) {
    if (block.error() != 0) fail(block.error(), u"%s", failure);
    return block.error() == 0;
  }

  FrontEndResult read(AnswerPlace& place, const VEM_UC* which) {
    const std::span<const u8> answer = place.mapping.bytes();
    if (answer.empty()) return fail(SYS_NOT_ENOUGH_MEMORY, u"File mapping error%s", which);
    return zop_gui_read_result(message_, connect_string_, answer);
  }

  const std::u16string command_;
  std::vector<std::string> words_;
  std::vector<std::string> variables_;
  VEM_UC* const message_;
  VEM_UC* const connect_string_;
};

}  // namespace

i32 zop_gui_start_process(const VEM_UC* program, const VEM_UC* arguments,
                          const VEM_UC* /*system_id*/, i32 /*system_number*/, VEM_UC* message,
                          VEM_UC* connect_string, const VEM_UC* code_page) try {
  platform::announce_thread();
  message[0] = connect_string[0] = 0;
  std::u16string path(text_or_empty(program));
  bool is_newest = false;
  if (path.empty()) {
    is_newest = zop_gui_path_from_key(kNewestFrontEndKey, &path) == 0;
    if (!is_newest) zop_gui_find_path(&path);
  }
  Start start(path, text_or_empty(arguments), code_page, message, connect_string);
  return is_newest ? start.with_shared_memory() : start.with_pipe();
} catch (const std::bad_alloc&) {
  store_text(message, ZOP_GUI_MESSAGE_UNITS, u"INTERNAL ERROR", 0);
  return kFrontEndFailed;
}

i32 zop_gui_find_option(TextView text, TextView option, VEM_UC stop, std::u16string* value) {
  const auto lower = [](VEM_UC unit) { return unit >= u'A' && unit <= u'Z' ? unit | 0x20 : +unit; };
  const auto found = std::ranges::search(text, option, {}, lower, lower);
  value->assign(found.end(), std::find(found.end(), text.end(), stop));
  return !found.empty();
}
