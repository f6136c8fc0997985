#include "groups/server_settings.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "groups/send_and_receive.h"

using namespace message_server;

namespace {

// The error numbers that come with a result. The value of a parameter may be too long for the
// record: then it fills all of it.
constexpr i32 kValueFillsRecord = 3;
bool has_result(i32 error) { return error == 0 || error == kValueFillsRecord || error == 6; }

AdRec request_for(u8 opcode) {
  AdRec rec;
  AdInitRec(&rec);
  rec.opcode = opcode;
  return rec;
}

// Sends a block, and reads the first record of its answer; *rec is null when that has no result.
i32 ask(u8 opcode, const u8* block, i32 length, const AdRec** rec) {
  *rec = nullptr;
  if (const i32 rc = MsSndAdmin(block, length, {}); rc != 0) return detach_unless_answered(rc);

  const AdRec* first = nullptr;
  i32 read_rc = 0;
  Message answer;
  const i32 rc = await_whole_answer(attachment.long_timeout, &answer, [&](const Message& message) {
    if (!administration::is_block(message.body, message.length)) return false;
    u8 state = AD_FIRST;
    read_rc = AdReadRec(message.body, message.length, &state, &first);
    return first == nullptr || first->opcode == opcode;
  });
  if (rc != 0) return rc;
  if (first == nullptr) return read_rc != 0 ? read_rc : ADEHEAD_DESTROYED;
  if (has_result(first->error)) *rec = first;
  return first->error;
}

}  // namespace

i32 MsGetProfileValue(const VEM_UC* name, VEM_UC* value) {
  u8* block = nullptr;
  i32 length = 0;
  if (const i32 rc = MsAdBldProfile(&block, &length, name); rc != 0) return rc;
  const AdRec* rec;
  const i32 rc = ask(AD_PROFILE, block, length, &rec);
  if (rec == nullptr) return rc;

  std::u16string_view text(rec->body, kAdBodyLength);
  const std::size_t sign = text.find(u'=');
  if (sign == text.npos) return rc;
  text.remove_prefix(sign + 1);
  if (rc != kValueFillsRecord) text = text.substr(0, text.find(u'\0'));
  *std::ranges::copy(text, value).out = 0;
  return rc;
}

i32 MsGetTimeInfo(VEM_UC* time_text, i64* first_number, VEM_UC* short_text, i32* last_number) {
  constexpr i32 kNumberWidth = 11;
  constexpr i32 kTimeOffset = 11;
  constexpr i32 kShortTextOffset = 25;
  constexpr i32 kLastNumberOffset = 31;
  u8* block = nullptr;
  i32 length = 0;
  if (const i32 rc = MsAdBldTimeInfo(&block, &length); rc != 0) return rc;
  const AdRec* rec;
  const i32 rc = ask(AD_TIMEINFO, block, length, &rec);
  if (rec == nullptr) return rc;

  const VEM_UC* const body = rec->body;
  // Callers rely on: the time ends with the first unit of the short text.
  if (time_text != nullptr) std::copy(body + kTimeOffset, body + kShortTextOffset + 1, time_text);
  if (short_text != nullptr)
    std::copy(body + kShortTextOffset, body + kLastNumberOffset, short_text);
  if (first_number != nullptr) *first_number = MsAdAtoi(body, kNumberWidth);
  if (last_number != nullptr)
    *last_number = static_cast<i32>(MsAdAtoi(body + kLastNumberOffset, kNumberWidth));
  return rc;
}

i32 MsAdBldProfile(u8** block, i32* length, const VEM_UC* name) {
  const i32 name_length = length_within(name, kAdBodyLength + 1);
  if (name == nullptr || name_length > kAdBodyLength) return ADEINVAL;
  AdRec rec = request_for(AD_PROFILE);
  std::copy_n(name, name_length, rec.body);
  return AdWriteRec(&rec, AD_FIRST, block, length);
}

i32 MsAdBldMsgServer(u8** block, i32* length) {
  constexpr MsOpRecord kListOfClients = {MS_SERVER_LST, 0, 2, 3};
  AdRec rec = request_for(AD_MSGSERVER);
  std::memcpy(rec.body, &kListOfClients, sizeof kListOfClients);
  return AdWriteRec(&rec, AD_FIRST, block, length);
}

i32 MsAdBldTimeInfo(u8** block, i32* length) {
  const AdRec rec = request_for(AD_TIMEINFO);
  return AdWriteRec(&rec, AD_FIRST, block, length);
}

i32 MsAdRecData(const AdRec* rec, const VEM_UC** body, u8* executed) {
  if (body != nullptr) *body = rec->body;
  if (executed != nullptr) *executed = rec->executed;
  return 0;
}
