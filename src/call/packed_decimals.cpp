#include "call/packed_decimals.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <span>
#include <string_view>

#include "tables/raise.h"
#include "zop/decimals.h"

namespace {

constexpr u8 kPlus = 0xC;
constexpr u8 kMinus = 0xD;
constexpr u8 kOtherMinus = 0xB;

// Half bytes are counted from the right: 0 is the sign, 1 the last digit.
u8 nibble_at(std::span<const u8> packed, u64 place) {
  if (place / 2 >= packed.size()) return 0;
  return packed[packed.size() - 1 - place / 2] >> place % 2 * 4 & 0xF;
}

// ---- From text ----------------------------------------------------------------------------------

bool is_digit(VEM_UC unit) { return unit >= u'0' && unit <= u'9'; }

struct NumberText {
  u32 digits = 0;
  u32 decimals = 0;
  bool negative = false;
};

std::optional<NumberText> scan(std::u16string_view text) {
  NumberText number;
  bool has_sign = false, has_point = false, digits_ended = false;
  for (auto unit = text.rbegin(); unit != text.rend(); ++unit) {
    if (is_digit(*unit) && !digits_ended) {
      ++number.digits;
    } else if (*unit == u'.' && !digits_ended && !has_point) {
      has_point = true;
      number.decimals = number.digits;
    } else if ((*unit == u'+' || *unit == u'-') && !has_sign) {
      has_sign = true;
      number.negative = *unit == u'-';
      digits_ended = number.digits > 0;
    } else if (*unit == u' ') {
      digits_ended = number.digits > 0;
    } else {
      return {};
    }
  }
  if (number.digits == 0 && (has_sign || has_point)) return {};
  return number;
}

// Into a field of zeros. The text's last digit belongs at that place; those below place 1 are
// rounded away. False when a digit has no room.
bool store_digits(std::span<u8> packed, std::u16string_view text, i64 place) {
  const auto places = static_cast<i64>(2 * packed.size());
  const auto store = [&](u32 digit) {
    if (place >= places) return digit == 0;
    packed[packed.size() - 1 - place / 2] |= digit << place % 2 * 4;
    return true;
  };
  u32 carry = 0;
  for (auto unit = text.rbegin(); unit != text.rend(); ++unit) {
    if (!is_digit(*unit)) continue;
    const u32 digit = *unit - u'0' + carry;
    carry = place == 0 ? digit >= 5 : digit / 10;
    if (place > 0 && !store(digit % 10)) return false;
    ++place;
  }
  return store(carry);
}

// ---- To text ------------------------------------------------------------------------------------

// The amount of a number. Digits are counted from the right, from 0.
class Amount {
 public:
  Amount(std::span<const u8> packed, u64 decimals) : decimals_(decimals) {
    for (u32 i = 0; i < kDigits; ++i) digits_[i] = nibble_at(packed, i + 1);
  }

  u64 width() const { return integer_digits() + (decimals_ > 0 ? decimals_ + 1 : 0); }
  bool begins_with_spare_zero() const { return decimals_ > 0 && significant() <= decimals_; }

  // Counted from the right, too.
  VEM_UC character(u64 position) const {
    if (position >= width()) return u' ';
    if (decimals_ == 0 || position < decimals_) return u'0' + digit(position);
    return position == decimals_ ? u'.' : u'0' + digit(position - 1);
  }

  // A carry into a new first digit leaves zeros behind the point, so it needs no room of its own.
  void fit_into(u64 room) {
    const u64 fitting = room - std::min(room, integer_digits() + 1);
    if (decimals_ > fitting) round_away(decimals_ - fitting);
    if (significant() == 0) decimals_ = 0;
    while (decimals_ > 0 && digits_[0] == 0) round_away(1);
  }

 private:
  static constexpr u32 kDigits = 2 * kLongestPacked;

  u8 digit(u64 index) const { return index < kDigits ? digits_[index] : 0; }

  u64 significant() const {
    u64 count = kDigits;
    while (count > 0 && digits_[count - 1] == 0) --count;
    return count;
  }

  u64 integer_digits() const { return significant() > decimals_ ? significant() - decimals_ : 1; }

  void round_away(u64 places) {
    u8 carry = digit(places - 1) >= 5;
    for (u32 i = 0; i < kDigits; ++i) {
      const u8 sum = digit(i + places) + carry;
      digits_[i] = sum % 10;
      carry = sum / 10;
    }
    decimals_ -= places;
  }

  u8 digits_[kDigits];
  u64 decimals_;
};

}  // namespace

PackResult zop_ctobcd(u8* packed, const VEM_UC* text, u32 length, u32 count, u32* decimals) {
  if (length < 1) return kPackInvalidLength;
  const std::span field(packed, length);
  std::ranges::fill(field, 0);
  const std::optional<NumberText> number = scan({text, count});
  if (!number || number->digits == 0) {
    field.back() = kPlus;
    return number ? kPacked : kPackInvalidText;
  }
  if (*decimals == kDecimalsOfText) *decimals = number->decimals;
  if (!store_digits(field, {text, count}, i64{1} + *decimals - number->decimals)) {
    std::ranges::fill(field, 0);
    return kPackOverflow;
  }
  field.back() |= number->negative && !zop_bcd_is_zero(packed, length) ? kMinus : kPlus;
  return kPacked;
}

void zop_bcdtoc(VEM_UC* text, u32 size, const u8* packed, u32 length, i32 decimals) {
  if (length > kLongestPacked) OX_RAISE(u"CONVT_CALL_ERROR");
  if (size == 0) return;
  const u8 sign = nibble_at({packed, length}, 0);
  const bool negative = (sign == kMinus || sign == kOtherMinus) && !zop_bcd_is_zero(packed, length);
  text[size - 1] = negative ? u'-' : u' ';

  // A positive number may take the place of its sign.
  const u32 most_room = negative ? size - 1 : size;
  Amount amount({packed, length}, std::abs(i64{decimals}));
  if (decimals < 0) amount.fit_into(most_room);
  const u32 room = amount.width() < size ? size - 1 : most_room;
  for (u32 i = 0; i < room; ++i) text[room - 1 - i] = amount.character(i);
  if (amount.width() - amount.begins_with_spare_zero() > room) text[0] = u'*';
}

void zop_unpack_bcd(VEM_UC* text, u32 size, const u8* packed, u32 length) {
  for (u32 i = 0; i < size; ++i) {
    text[size - 1 - i] = u"0123456789ABCDEF"[nibble_at({packed, length}, i)];
  }
}

bool zop_bcd_is_zero(const u8* packed, u32 length) {
  return length == 0 ||
         (packed[length - 1] >> 4 == 0 &&
          std::all_of(packed, packed + length - 1, [](u8 byte) { return byte == 0; }));
}

int32_t ZopConvertCharToBcdU(const VEM_UC* text, uint32_t count, uint32_t* decimals,
                             uint8_t* packed, uint32_t length) {
  if (!packed || !decimals || (!text && count != 0)) return kPackInvalidLength;
  return zop_ctobcd(packed, text, length, count, decimals);
}

int32_t ZopConvertBcdToCharU(const uint8_t* packed, uint32_t length, int32_t decimals, VEM_UC* text,
                             uint32_t size) {
  if (length > kLongestPacked || !packed || !text) return kPackInvalidLength;
  zop_bcdtoc(text, size, packed, length, decimals);
  return 0;
}
