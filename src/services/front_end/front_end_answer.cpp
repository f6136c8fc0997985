#include "services/front_end/front_end_answer.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "platform/error_numbers.h"
#include "platform/errors.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "services/hex_text.h"
#include "text/record_texts.h"
#include "text/system_names.h"

namespace {

constexpr TextView kStarted = u"ZOP_OK";
constexpr TextView kStartedWithText = u"ZOP_OK.";
constexpr TextView kRefused = u"ZOP_ERROR=";

// Nobody sleeps on the semaphore, so its count is all there is to it.
std::atomic_ref<u32> count_in(std::span<u8> semaphore) {
  return std::atomic_ref(*reinterpret_cast<u32*>(semaphore.data()));
}

}  // namespace

std::u16string zop_gui_answer_text(std::span<const u8> answer) {
  const bool is_wide = answer.size() >= sizeof(VEM_UC) && answer[1] == 0;
  if (!is_wide) return text_from_system(std::string(answer.begin(), std::ranges::find(answer, 0)));
  std::u16string text(answer.size() / sizeof(VEM_UC), 0);
  std::memcpy(text.data(), answer.data(), text.size() * sizeof(VEM_UC));
  return text.substr(0, text.find(u'\0'));
}

FrontEndResult zop_gui_read_result(VEM_UC* message, VEM_UC* connect_string,
                                   std::span<const u8> answer) {
  connect_string[0] = 0;
  const std::u16string lines = zop_gui_answer_text(answer);
  const TextView text = TextView(lines).substr(0, lines.find_last_not_of(u'\n') + 1);
  if (text.starts_with(kRefused)) {
    copy_cut({message, ZOP_GUI_MESSAGE_UNITS}, text.substr(kRefused.size()));
    return kFrontEndRefused;
  }
  if (text.starts_with(kStartedWithText)) {
    copy_cut({connect_string, ZOP_GUI_CONNECT_UNITS}, text.substr(kStartedWithText.size()));
  } else if (text != kStarted) {
    return kFrontEndFailed;
  }
  message[0] = 0;
  return kFrontEndStarted;
}

// ---- Shared memory ------------------------------------------------------------------------------

SharedBlock::SharedBlock(TextView owner, TextView word, u32 size)
    : name_(system_name(std::u16string(u"/").append(owner).append(u"_").append(word).c_str())),
      size_(size) {
  error_ = platform::create_shared_memory(name_.c_str(), size, platform::kNoFile, &memory_);
  if (error_ == SYS_ALREADY_EXISTS) {
    error_ = platform::open_shared_memory(name_.c_str(), size, &memory_);
  }
}

SharedBlock::~SharedBlock() {
  if (address_ != nullptr) platform::release_memory(address_, size_);
  if (error_ == 0) platform::close_shared_memory(name_.c_str(), memory_, platform::kNoFile);
}

std::span<u8> SharedBlock::bytes() {
  if (address_ == nullptr && error_ == 0) address_ = platform::map_shared_memory(memory_, size_);
  return {static_cast<u8*>(address_), address_ != nullptr ? size_ : 0};
}

AnswerPlace::AnswerPlace(TextView owner)
    : semaphore(owner, u"ZopGuiSem", sizeof(u32)),
      mapping(owner, u"ZopGuiShm", kSharedAnswerBytes) {}

bool AnswerPlace::give(TextView answer) {
  if (mapping.bytes().empty() || semaphore.bytes().empty()) return false;
  auto* const shared = reinterpret_cast<VEM_UC*>(mapping.bytes().data());
  copy_cut({shared, kSharedAnswerBytes / sizeof(VEM_UC)}, answer);
  count_in(semaphore.bytes()) = 1;
  return true;
}

bool AnswerPlace::try_take() {
  return !semaphore.bytes().empty() && count_in(semaphore.bytes()).exchange(0) != 0;
}

std::u16string zop_gui_process_owner(u32 process_number) {
  return text_from_system(std::to_string(process_number));
}

// ---- The front end's side -----------------------------------------------------------------------

i32 zop_gui_signal_ok(const u8* bytes, u32 count) {
  return zop_gui_signal_ok_id(bytes, count,
                              zop_gui_process_owner(platform::process_number()).c_str());
}

i32 zop_gui_signal_ok_id(const u8* bytes, u32 count, const VEM_UC* id) {
  std::u16string answer(kStarted);
  if (bytes != nullptr && count != 0) answer += u'.' + zop_gui_hex(bytes, count);
  return AnswerPlace(id).give(answer + u'\n') ? 0 : 1;
}

i32 zop_gui_answer_stdout(VEM_UC* message, const VEM_UC* answer) {
  VEM_UC buffer[kPipedAnswerBytes / sizeof(VEM_UC)];
  set_text(buffer, answer);
  if (std::fwrite(buffer, sizeof buffer, 1, stdout) == 1 && std::fflush(stdout) == 0) return 0;
  if (message != nullptr) {
    zop_gui_error(message, platform::runtime_error(errno), u"ZOP_ERROR=write error");
  }
  return 1;
}

std::u16string zop_gui_hex(const u8* bytes, u32 count) { return hex_text({bytes, count}); }
