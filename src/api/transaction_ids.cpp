#include "api/transaction_ids.h"

#include "api/library_calls.h"
#include "api/unit_records.h"
#include "core/connection_ending.h"
#include "core/hooks.h"
#include "platform/clocks.h"
#include "platform/lock.h"
#include "platform/process.h"
#include "text/formatted_text.h"

namespace {

// The last two fields of an id. A unit with an id that was used before would be dropped as
// executed, so a pair never comes twice. They are one number, which never goes back and keeps up
// with the clock in 65536ths of a second: a counter from 0 would repeat itself in a library that is
// loaded again, or a process that gets the same number, within the second.
class IdSequence {
 public:
  struct Stamp {
    u32 second;
    u16 count;
  };

  Stamp next() {
    constexpr u64 kSecond = 1'000'000'000;
    const auto ns = static_cast<u64>(platform::wall_clock_ns());
    const u64 now = (ns / kSecond << 16) + (ns % kSecond << 16) / kSecond;
    const platform::LockGuard guard(lock_);
    last_ = std::max(last_ + 1, now);
    return {static_cast<u32>(last_ >> 16), static_cast<u16>(last_)};
  }

 private:
  platform::Lock lock_ = {};
  u64 last_ = 0;
};

// One for the program's ids and its callers': with one each, both would begin with the same id.
constinit IdSequence sequence;

void make_tid(TidText& tid) {
  using Address = std::array<u8, 4>;
  u32 address = std::bit_cast<u32>(Address{127, 0, 0, 1});
  if (zop_hooks.own_host_address != nullptr) zop_hooks.own_host_address(&address);
  const auto host = std::bit_cast<Address>(address);
  const IdSequence::Stamp stamp = sequence.next();
  sprintfU16(tid, u"%02X%02X%02X%02X%04X%08X%04X", host[0], host[1], host[2], host[3],
             platform::process_number() & 0xFFFF, stamp.second, stamp.count);
}

// A GUID is four words, and each of them six digits of this alphabet.
using GuidWords = std::array<u32, 4>;
constexpr TextView kDigits = u"0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ#@&$-";
constexpr u32 kBase = kDigits.size();
constexpr u32 kDigitsPerWord = 6;

}  // namespace

ZOP_RC ZopCreateLocalTransIDU(VEM_UC tid[ZOP_TID_LENGTH]) {
  if (tid == nullptr) return ZOP_INVALID_PARAMETER;
  TidText made;
  make_tid(made);
  std::copy_n(made, ZOP_TID_LENGTH, tid);
  return ZOP_OK;
}

ZOP_RC zop_create_tid_handler(ZOP_HANDLE handle) {
  if (const ZOP_RC rc = ZopGetDataU(handle, nullptr, nullptr)) return rc;
  zop_count_calls(handle, kCallSent);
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
