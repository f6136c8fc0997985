#include "api/transaction_ids.h"

#include "api/library_calls.h"
#include "api/unit_records.h"
#include "core/dialogue.h"
#include "core/last_error.h"
#include "platform/clocks.h"
#include "platform/lock.h"
#include "platform/randomness.h"
#include "text/formatted_text.h"

namespace {

// A unit with an id that was used before would be dropped as executed, so no id ever comes twice.
// Its last two fields tell the ids of one process apart. They are one number, which never goes back
// and keeps up with the clock in 65536ths of a second. The digits before them are random, and drawn
// for each id: copies of a process, as of a snapshot, share all that it has drawn before.
class IdSource {
 public:
  struct Moment {
    u32 second;
    u16 count;
  };

  Moment next() {
    constexpr u64 kSecond = 1'000'000'000;
    const auto ns = static_cast<u64>(platform::wall_clock_ns());
    const u64 now = (ns / kSecond << 16) + (ns % kSecond << 16) / kSecond;
    const platform::LockGuard guard(lock_);
    last_ = std::max(last_ + 1, now);
    return {static_cast<u32>(last_ >> 16), static_cast<u16>(last_)};
  }

 private:
  platform::Lock lock_ = {};
  u64 last_ GUARDED_BY(lock_) = 0;
};

// One for the program's ids and its callers'.
constinit IdSource source;

void make_tid(TidText& tid) {
  const IdSource::Moment moment = source.next();
  sprintfU16(tid, u"%08X%04X%08X%04X", platform::random_number(), platform::random_number() >> 16,
             moment.second, moment.count);
}

// A GUID is four words, and each of them six digits of this alphabet.
using GuidWords = std::array<u32, 4>;
constexpr TextView kDigits = u"0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ#@&$-";
constexpr u32 kBase = kDigits.size();
constexpr u32 kDigitsPerWord = 6;

}  // namespace

ZOP_RC ZopCreateLocalTransIDU(VEM_UC tid[ZOP_TID_LENGTH]) {
  const CurrentConnection none(0);
  if (tid == nullptr) return zop_with_reason(u"ZopCreateLocalTransID", ZOP_INVALID_PARAMETER);
  TidText made;
  make_tid(made);
  std::copy_n(made, ZOP_TID_LENGTH, tid);
  return ZOP_OK;
}

ZOP_RC zop_create_tid_handler(ZOP_HANDLE handle) {
  if (const ZOP_RC rc = ZopGetDataU(handle, nullptr, nullptr)) return rc;
  zop_await_confirmation(handle, true);
  TidText tid;
  make_tid(tid);
  const ZOP_PARAMETER exporting[] = {text_parameter(u"TID", tid), {}};
  return ZopSendDataU(handle, exporting, nullptr);
}

ZOP_RC ZopGuidToTidU(const uint8_t guid[16], VEM_UC tid[ZOP_TID_UNITS]) {
  if (guid == nullptr || tid == nullptr) return ZOP_INVALID_PARAMETER;
  GuidWords words;
  std::memcpy(words.data(), guid, sizeof words);
  for (u32 at = ZOP_TID_LENGTH; at-- > 0;) {
    u32& word = words[at / kDigitsPerWord];
    tid[at] = kDigits[word % kBase];
    word /= kBase;
  }
  tid[ZOP_TID_LENGTH] = 0;
  return ZOP_OK;
}

ZOP_RC ZopTidToGuidU(const VEM_UC* tid, uint8_t guid[16]) {
  if (tid == nullptr || guid == nullptr) return ZOP_INVALID_PARAMETER;
  TidText text;
  set_tid(text, tid);
  GuidWords words = {};
  for (u32 at = 0; at < ZOP_TID_LENGTH; ++at) {
    const std::size_t digit = kDigits.find(text[at]);
    u32& word = words[at / kDigitsPerWord];
    word = word * kBase + (digit != TextView::npos ? static_cast<u32>(digit) : 0);
  }
  std::memcpy(guid, words.data(), sizeof words);
  return ZOP_OK;
}
