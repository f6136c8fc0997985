#include "gateway/logon_record.h"

#include <algorithm>

#include "core/gateway_texts.h"
#include "text/record_texts.h"

namespace {

constexpr u8 kEbcdicT = 0xE3;
constexpr u8 kRecordBegin[] = {0xC3, 0xD6, 0xD5, 0xD5, 0xC3, 0xD7, 0xC9, 0xC3};  // "CONNCPIC"
constexpr u8 kTraceWord[] = {0xE3, 0xD9, 0xC1, 0xC3, 0xC5};                      // "TRACE"
constexpr std::size_t kTraceWordAt = 45;

bool asks_for_trace(const ZopOpenInfo& info) { return info.trace == u'X'; }

template <std::size_t N>
TextView whole(const VEM_UC (&field)[N]) {
  return {field, N};
}

}  // namespace

ServerMarker zop_cpix_make_marker(const ZopOpenInfo& info) {
  ServerMarker marker = {0xE9, 0xD6, 0xD7};  // "ZOP", then the digit 0
  std::fill(marker.begin() + 3, marker.end(), 0xF0);
  if (asks_for_trace(info)) marker.back() = kEbcdicT;
  return marker;
}

EbcdicLogonRecord zop_cpix_make_logon_record(const ZopOpenInfo& info) {
  const TextView fields[] = {
      u"CONNCPIC1   ",
      whole(info.client),
      whole(info.user),
      whole(info.password),
      {&info.language, 1},
      u" %ZOPCALL",
      asks_for_trace(info) ? u"TRACE" : u"",
  };
  const auto narrow = [](VEM_UC unit) { return static_cast<u8>(unit < 0x80 ? unit : u'#'); };
  EbcdicLogonRecord record;
  auto next = record.begin();
  for (const TextView field : fields) next = std::ranges::transform(field, next, narrow).out;
  std::fill(next, record.end(), '%');
  ox_toebcdic_from_sys(record.data(), record.size());
  return record;
}

LogonPrefix zop_cpix_find_logon_prefix(std::span<const u8> data) {
  const std::size_t compared = std::min(data.size(), std::size(kRecordBegin));
  if (!std::equal(data.begin(), data.begin() + compared, kRecordBegin)) {
    const bool is_trace_letter = data[0] == 'T' || data[0] == kEbcdicT;
    return {.length = is_trace_letter, .asks_for_trace = is_trace_letter};
  }
  const bool traced =
      data.size() >= sizeof(EbcdicLogonRecord) &&
      std::ranges::equal(data.subspan(kTraceWordAt, std::size(kTraceWord)), kTraceWord);
  return {.length = sizeof(EbcdicLogonRecord), .asks_for_trace = traced};
}
