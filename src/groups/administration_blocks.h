// administration_blocks.h
// The body of an administration message: a header of 36 bytes, and records of 104 behind it. One
// block can be built and one be read at a time, by one thread.
//
//   AdWriteRec(&request, AD_FIRST, &block, &length);
//   ...
//   for (u8 state = AD_FIRST; state != AD_LAST;) {
//     if (AdReadRec(answer, answer_length, &state, &rec) != 0) break;
//     if (rec != nullptr) take(*rec);
//   }
#pragma once

#include <algorithm>

#include "groups/administration_records.h"

enum AdCode : i32 {
  ADEINVAL = -1,
  ADEBLKTOOLARGE = -2,     // no room for another record
  ADEHEAD_DESTROYED = -3,  // header or length of a block is wrong
  ADEHEAPOVERFLOW = -4,    // never: the areas are static
};

// The code's name or number, in a buffer of kAdErrorTextUnits.
constexpr i32 kAdErrorTextUnits = 24;
const VEM_UC* AdErrorText(i32 code, VEM_UC* buffer);

// Where a caller stands in a row of records.
enum AdState : u8 { AD_FIRST = 1, AD_MORE = 2, AD_LAST = 3 };

// ---- The header ------------------------------------------------------------------------------
enum AdBlockType : u8 { AD_REQUEST = 1, AD_REPLY = 2 };

struct AdBlk {
  char eyecatcher[12];
  u8 version;
  u8 type;
  char record_size[11];  // both are number fields
  char record_count[11];
};
static_assert(sizeof(AdBlk) == 36);

void AdInitBlk(AdBlk* header);  // of a request without records
void AdBlkHeadFromEbcdic(AdBlk* header);
void AdBlkHeadToEbcdic(AdBlk* header);

// Number fields: decimal, right-aligned among blanks. A value that does not fit gives -1 and a
// field that begins with '*'; a field without a number reads as -1.
i32 AdIntToStr(i32 value, char* field, i32 width);
i32 AdStrToInt(const char* field, i32 width);

// ---- Building and reading --------------------------------------------------------------------
// Adds a record to the block begun last; mode AD_FIRST begins one, with no record if rec is null.
// All but named values are preceded by the sender's self-identification. The block is the module's.
i32 AdWriteRec(const AdRec* rec, u8 mode, u8** block, i32* length);

// Delivers the next record, good until the next call, and AD_MORE or AD_LAST. A leading
// self-identification is passed over; *rec is null when there is no record.
i32 AdReadRec(const u8* block, i32 length, u8* state, const AdRec** rec);

void AdDumpBlk(const u8* block);  // a sound block into the trace, from level 2 on

namespace administration {

// A number field of either width of units, up to 18 digits.
template <typename Unit>
i64 number_in(const Unit* field, i32 width) {
  const Unit* const end = field + std::max(width, 0);
  const Unit* next = std::find_if(field, end, [](Unit unit) { return unit != ' '; });
  const bool is_negative = next != end && *next == '-';
  const Unit* const digits = next += is_negative;
  i64 value = 0;
  for (; next != end && *next >= '0' && *next <= '9' && next - digits < 18; ++next) {
    value = value * 10 + (*next - '0');
  }
  return next == digits ? -1 : is_negative ? -value : value;
}

// Whether a message is meant as a block, sound or not.
bool is_block(const u8* message, i32 length);

// The number of records; ADEHEAD_DESTROYED, and an error line that begins with the caller's name,
// for a block that is not sound.
i32 checked_record_count(const VEM_UC* caller, const VEM_UC* length_label, const u8* block,
                         i32 length);

AdWireRec record_at(const u8* block, i32 index);

// A block that is being built.
class BlockArea {
 public:
  static constexpr i32 kBytes = 30924;

  void begin(AdBlockType type);
  bool has_room() const { return room_ > 0; }  // none before it is begun
  void append(const AdWireRec& record);

  u8* data() { return bytes_; }
  i32 length() const { return sizeof(AdBlk) + count_ * sizeof(AdWireRec); }
  AdBlk* header() { return reinterpret_cast<AdBlk*>(bytes_); }

 private:
  u8 bytes_[kBytes] = {};
  i32 count_ = 0;
  i32 room_ = 0;  // in records
};

}  // namespace administration
