#include "call/value_adapter.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "call/partner_fault.h"
#include "call/partner_numbers.h"
#include "call/structure_conversion.h"
#include "call/type_codes.h"
#include "core/container_ids.h"
#include "core/text_conversion.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/value_dump.h"
#include "text/utf8_units.h"

namespace {

constexpr u32 kUnit = sizeof(VEM_UC);
constexpr u64 kLongestText = 0x7FFFFFFF;  // that the converter takes

bool is_narrow(const ZopCntl& connection) { return connection.format.char_size != kUnit; }

// A target need not be aligned. Half a unit, at either end, becomes zero.
void fill_with_blanks(u8* target, u32 from, u32 capacity) {
  constexpr VEM_UC kBlank = u' ';
  if (from % kUnit != 0 && from < capacity) target[from++] = 0;
  for (; capacity - from >= kUnit; from += kUnit) std::memcpy(target + from, &kBlank, kUnit);
  if (from < capacity) target[from] = 0;
}

GetCode convert_text(const ZopCntl& connection, const u8* bytes, u32 count, u8* target,
                     u32 capacity, u32* received) {
  const VEM_UC* from = connection.format.header_code_page.data();
  const VEM_UC* to = connection.own_code_page.data();
  const ConversionOptions& options = connection.conversion;
  const u32 dump =
      reads_secret(connection) || zop_hides_values(&connection) ? kSecretText : kDumpAllowed;
  auto consumed = static_cast<i32>(std::min<u64>(count, kLongestText));
  auto produced = static_cast<i32>(std::min<u64>(capacity, kLongestText));
  const VEM_UC* error_key = nullptr;
  const ConversionCode result =
      ox_cnvstrFull(bytes, &consumed, from, target, &produced, to, options.ignore_errors,
                    options.replacement, dump, &error_key);
  if (!is_converted(result)) {
    const ConversionVerdict verdict =
        ox_zopcon(connection.handle, u"zop_convert", result, bytes, count, capacity, from, to,
                  options.ignore_errors, options.replacement, dump, error_key);
    return verdict == kValueNotConvertible ? ZOPGET_FIELD_CONVERSION
                                           : ZopConvErrorHandlerGet(verdict);
  }
  *received = static_cast<u32>(produced);
  fill_with_blanks(target, *received, capacity);
  return ZOPGET_OK;
}

// All but texts in another code page, and structures.
GetCode convert_in_place(const ZopCntl& connection, u32 type, u8* bytes, u32 count) {
  const ZOP_HANDLE handle = connection.handle;
  if (!has_conversion_rule(type)) {
    return partner_fault(handle, u"CALL_FUNCTION_ILLEGAL_DATA_TYP", {type});
  }
  switch (convert_number_or_units(connection.format, type, {bytes, count})) {
    case kValueConverted:
      return ZOPGET_OK;
    case kValueBadIntLength:
      return partner_fault(handle, u"CALL_FUNCTION_ILLEGAL_INT_LEN", {count});
    case kValueBadInt2Length:
      return partner_fault(handle, u"CALL_FUNCTION_ILL_INT2_LENG", {count});
    case kValueBadFloatLength:
      return partner_fault(handle, u"CALL_FUNCTION_ILL_FLOAT_LENG", {count});
    default:
      return partner_fault(handle, u"CALL_FUNCTION_ILL_FLOAT_FORMAT");
  }
}

}  // namespace

bool reads_secret(const ZopCntl& connection) {
  const ZopThreadGlobals* thread = zop_get_globals();
  return connection.secret_call || !thread || is_secret_container(thread->last.get_error_id);
}

ValueAdapter::ValueAdapter(const ZopCntl& connection, const ZopValueInfo& value)
    : connection_(connection),
      type_(value.no_convert && value.type == ZOPTYPE_STRUCTURE ? u32{ZOPTYPE_BYTE} : value.type),
      capacity_(value.capacity),
      may_be_terminated_(form_of(type_) == kFormDigits && !is_narrow(connection)),
      converts_(!value.no_convert && !arrives_in_own_form(connection)),
      padding_(value.description.resolved && connection.calls.taking_reply ? Padding::kAnyBytes
                                                                           : Padding::kZeros),
      needed_(value.capacity) {
  const u64 most = std::min(kMostBytesForOne * capacity_, kLongestText);
  if (type_ == ZOPTYPE_STRUCTURE) {
    plan_ = FieldPlan(value, connection.format.char_size);
    if (plan_.length(kOwnLayout) == capacity_) fields_end_ = plan_.last_field_end();
    if (!is_narrow(connection)) return;
    in_place_ = false;
    needed_ = plan_.length(layout_for(connection.format.char_size));
    if (plan_.kind() == kDescribedByPartner) needed_ = std::min(needed_, static_cast<u32>(most));
  } else if (converts_ && is_text_type(type_) && connection.format.code_page_differs) {
    in_place_ = false;
    needed_ = static_cast<u32>(most);
  }
  if (may_be_terminated_) needed_ = capacity_ + kUnit;
}

bool ValueAdapter::accepts(u32 length) const {
  if (may_differ_in_length(type_)) return true;
  if (may_be_terminated_ &&
      (length == u64{capacity_} + kUnit || lacks_only_terminator(type_, u64{capacity_} - length))) {
    return true;
  }
  // Exactly as many characters or bytes.
  return u64{length} * kUnit ==
         u64{capacity_} * (is_text_type(type_) ? connection_.format.char_size : kUnit);
}

GetCode ValueAdapter::check(u32 length) const {
  return accepts(length) ? ZOPGET_OK : length_mismatch(length);
}

GetCode ValueAdapter::length_mismatch(u32 length) const {
  zop_error_printf(connection_.handle,
                   u"\n>> ERROR: Import parameter length difference detected.\n"
                   u"            Read length: %d. Expected length: %d. Type: %d.\n\n",
                   length, capacity_, type_);
  return ZOPGET_BAD_PARAMETER;
}

// Some partners fill up with blanks.
bool ValueAdapter::is_terminator(const u8* unit) const {
  u8 bytes[kUnit] = {unit[0], unit[1]};
  convert_number_or_units(connection_.format, ZOPTYPE_WIDE_2, bytes);
  const auto character = std::bit_cast<VEM_UC>(bytes);
  return character == 0 || character == u' ';
}

bool ValueAdapter::fills_target() const { return !in_place_ || type_ != ZOPTYPE_WSTRING; }

void ValueAdapter::fill(u8* target, u32 count) const {
  const u32 whole_units = count - count % kUnit;
  const ValueForm form = form_of(type_);
  if (form == kFormText || form == kFormWideText) {
    fill_with_blanks(target, is_narrow(connection_) ? count : whole_units, capacity_);
  } else if (form == kFormBytes) {
    std::memset(target + count, 0, capacity_ - count);
  } else if ((form == kFormWideString || form == kFormDigits) && capacity_ - whole_units >= kUnit) {
    std::memset(target + whole_units, 0, kUnit);
  }
}

// Of a text that has been cut within a surrogate pair.
void ValueAdapter::drop_half_character(u8* target) const {
  const ValueForm form = form_of(type_);
  if (form != kFormText && form != kFormWideText && form != kFormWideString) return;
  if (capacity_ < kUnit) return;
  VEM_UC last;
  u8* const place = target + (capacity_ / kUnit - 1) * kUnit;
  std::memcpy(&last, place, sizeof last);
  if (!is_high_surrogate(last)) return;
  last = form == kFormWideString ? u'\0' : u' ';
  std::memcpy(place, &last, sizeof last);
}

GetCode ValueAdapter::store(const u8* bytes, u32 length, u8* target, u32* received) const {
  u32 count = std::min(length, needed_);
  if (may_be_terminated_ && count > capacity_) {
    if (!is_terminator(bytes + capacity_)) return length_mismatch(length);
    count = capacity_;
  }
  *received = std::min(count, capacity_);
  if (type_ == ZOPTYPE_STRUCTURE) {
    const GetCode result =
        zop_convert_from_partner(connection_, plan_, bytes, count, target, capacity_, padding_);
    if (length > capacity_) std::fill(target + fields_end_, target + capacity_, 0);
    return result == ZOPGET_BAD_PARAMETER ? length_mismatch(count) : result;
  }
  if (!in_place_) {
    const GetCode result = convert_text(connection_, bytes, count, target, capacity_, received);
    if (may_be_terminated_ && count < capacity_) fill(target, count);
    drop_half_character(target);
    return result;
  }
  if (bytes != target) std::copy_n(bytes, count, target);
  if (count < capacity_) fill(target, count);
  if (converts_) {
    if (const GetCode failure = convert_in_place(connection_, type_, target, count)) return failure;
  }
  if (length > capacity_ && !is_narrow(connection_)) drop_half_character(target);
  return ZOPGET_OK;
}

GetCode zop_convert(ZOP_HANDLE handle, ZopValueInfo* value) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPGET_NO_HANDLE;
  if (!value) return ZOPGET_NO_MEMORY;
  if (!value->address || arrives_in_own_form(*connection)) return ZOPGET_OK;
  if (value->type == ZOPTYPE_STRUCTURE) return zop_convert_view(handle, value, zop_convert);

  auto* bytes = static_cast<u8*>(value->address);
  const u32 count = std::min(value->received, value->capacity);
  if (is_text_type(value->type) && connection->format.code_page_differs) {
    return convert_text(*connection, bytes, count, bytes, value->capacity, &value->received);
  }
  return convert_in_place(*connection, value->type, bytes, count);
}
