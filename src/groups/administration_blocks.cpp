#include "groups/administration_blocks.h"

#include <cstring>

#include "text/ascii_and_ebcdic.h"
#include "text/formatted_text.h"

using administration::BlockArea, administration::record_at;

namespace {

constexpr VEM_UC kTraceModule[] = u"adxx";

constexpr char kEyecatcher[] = "AD-EYECATCH";
constexpr u8 kVersion = 1;
constexpr i32 kHeaderBytes = sizeof(AdBlk);
constexpr i32 kRecordBytes = sizeof(AdWireRec);
constexpr i32 kMostRecords = 295;

AdBlk header_of(const u8* block) {
  AdBlk header;
  std::memcpy(&header, block, sizeof header);
  return header;
}

template <std::size_t N>
i32 number_of(const char (&field)[N]) {
  return AdStrToInt(field, N);
}

void convert_texts(AdBlk& header, void (*convert)(void*, i32)) {
  convert(header.eyecatcher, sizeof header.eyecatcher);
  convert(header.record_size, sizeof header.record_size);
  convert(header.record_count, sizeof header.record_count);
}

constinit BlockArea request;

void append_to_request(const AdRec& rec) {
  AdWireRec wire;
  AdCvtRecToExt(&rec, &wire);
  request.append(wire);
}

constinit struct {
  const u8* block;
  i32 count;
  i32 next;
  AdRec record;
} cursor = {};

}  // namespace

const VEM_UC* AdErrorText(i32 code, VEM_UC* buffer) {
  static constexpr const VEM_UC* kNames[] = {u"VEM_O_K", u"ADEINVAL", u"ADEBLKTOOLARGE",
                                             u"ADEHEAD_DESTROYED", u"ADEHEAPOVERFLOW"};
  if (code <= 0 && code >= ADEHEAPOVERFLOW) {
    sprintfU16(buffer, u"%s", kNames[-code]);
  } else {
    sprintfU16(buffer, u"%d", code);
  }
  return buffer;
}

void AdInitBlk(AdBlk* header) {
  *header = {.version = kVersion, .type = AD_REQUEST};
  std::ranges::copy(kEyecatcher, header->eyecatcher);
  AdIntToStr(kRecordBytes, header->record_size, sizeof header->record_size);
  AdIntToStr(0, header->record_count, sizeof header->record_count);
}

void AdBlkHeadFromEbcdic(AdBlk* header) { convert_texts(*header, rscpc4_ebcdic_to_ascii); }
void AdBlkHeadToEbcdic(AdBlk* header) { convert_texts(*header, rscpc4_ascii_to_ebcdic); }

i32 AdIntToStr(i32 value, char* field, i32 width) {
  if (width < 1) return -1;
  char* front = std::fill_n(field, width, ' ');
  i64 rest = value < 0 ? -i64{value} : value;
  do {
    *--front = static_cast<char>('0' + rest % 10);
    rest /= 10;
  } while (rest != 0 && front != field);
  if (rest != 0 || (value < 0 && front == field)) {
    field[0] = '*';
    return -1;
  }
  if (value < 0) front[-1] = '-';
  return 0;
}

i32 AdStrToInt(const char* field, i32 width) {
  return std::clamp<i64>(administration::number_in(field, width), INT32_MIN, INT32_MAX);
}

i32 AdWriteRec(const AdRec* rec, u8 mode, u8** block, i32* length) {
  if (mode == AD_FIRST) {
    request.begin(AD_REQUEST);
    if (rec != nullptr && rec->opcode != AD_SELFIDENT && rec->opcode != AD_KWB_STRG) {
      AdRec sender;
      AdGetSelfIdentRecord(&sender);
      append_to_request(sender);
    }
  } else if (!request.has_room()) {
    TRACE_ERROR(u"AdWriteRec: scratch area too small (%d)", BlockArea::kBytes);
    return ADEBLKTOOLARGE;
  } else if (rec == nullptr) {
    return ADEINVAL;
  }
  if (rec != nullptr) append_to_request(*rec);
  if (block != nullptr) *block = request.data();
  if (length != nullptr) *length = request.length();
  return 0;
}

i32 AdReadRec(const u8* block, i32 length, u8* state, const AdRec** rec) {
  *rec = nullptr;
  if (*state == AD_FIRST) {
    cursor.count = 0;
    const i32 count = administration::checked_record_count(u"AdReadRec", u"len", block, length);
    if (count < 0) return count;
    cursor.block = block;
    cursor.count = count;
    cursor.next = count > 0 && record_at(block, 0).opcode == AD_SELFIDENT ? 1 : 0;
  }
  if (cursor.next < cursor.count) {
    const AdWireRec wire = record_at(cursor.block, cursor.next++);
    AdCvtRecToInt(&wire, &cursor.record);
    *rec = &cursor.record;
  }
  *state = cursor.next < cursor.count ? AD_MORE : AD_LAST;
  return 0;
}

void AdDumpBlk(const u8* block) {
  if (!trace::is_on(2)) return;
  constexpr i32 kShownAtLevel2 = 6;
  const AdBlk header = header_of(block);
  const i32 count = number_of(header.record_count);
  VEM_UC eyecatcher[sizeof header.eyecatcher + 1] = {};
  rscpb7_bytes_to_u16(eyecatcher, header.eyecatcher, sizeof header.eyecatcher);
  const VEM_UC* const type = header.type == AD_REQUEST ? u"AD_REQUEST"
                             : header.type == AD_REPLY ? u"AD_REPLY  "
                                                       : u"????";
  TRACE(2, u"eyec %s   vers %d   type %s   rec_size %d   rec_no %d\n", eyecatcher, header.version,
        type, number_of(header.record_size), count);
  TRACE(2, u"R# Op S# Ex Er  |  Data\n");
  TRACE(2, u"----------------+------\n");
  for (i32 i = 0; i < (trace::is_on(3) ? count : std::min(count, kShownAtLevel2)); ++i) {
    const AdWireRec record = record_at(block, i);
    TRACE(2, u"%2d %2d %2d %2d %2d  |  \n", i, record.opcode, record.serial, record.executed,
          record.error);
  }
}

namespace administration {

bool is_block(const u8* message, i32 length) {
  return length >= i32{sizeof kEyecatcher} &&
         std::memcmp(message, kEyecatcher, sizeof kEyecatcher) == 0;
}

i32 checked_record_count(const VEM_UC* caller, const VEM_UC* length_label, const u8* block,
                         i32 length) {
  if (length < kHeaderBytes || !is_block(block, length)) {
    TRACE_ERROR(u"%s: header destroyed", caller);
    return ADEHEAD_DESTROYED;
  }
  const AdBlk header = header_of(block);
  const i32 size = number_of(header.record_size);
  const i32 count = number_of(header.record_count);
  const i64 bytes = i64{count} * kRecordBytes;
  if (header.version > kVersion) {
    TRACE_ERROR(u"%s: %d wrong version (%d expected)", caller, header.version, kVersion);
  } else if (size != kRecordBytes) {
    TRACE_ERROR(u"%s: %d wrong recsize (%d expected)", caller, size, kRecordBytes);
  } else if (kHeaderBytes + bytes != length) {
    TRACE_ERROR(u"%s: %s %d, header %I64d", caller, length_label, length, bytes);
  } else {
    return count;
  }
  return ADEHEAD_DESTROYED;
}

AdWireRec record_at(const u8* block, i32 index) {
  AdWireRec record;
  std::memcpy(&record, block + kHeaderBytes + index * kRecordBytes, sizeof record);
  return record;
}

void BlockArea::begin(AdBlockType type) {
  static_assert(kHeaderBytes + kMostRecords * kRecordBytes <= kBytes);
  AdInitBlk(header());
  header()->type = type;
  count_ = 0;
  room_ = kMostRecords;
}

void BlockArea::append(const AdWireRec& record) {
  std::memcpy(bytes_ + length(), &record, sizeof record);
  --room_;
  AdIntToStr(++count_, header()->record_count, sizeof(AdBlk::record_count));
}

}  // namespace administration
