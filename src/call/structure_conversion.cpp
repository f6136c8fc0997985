#include "call/structure_conversion.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "call/partner_fault.h"
#include "call/partner_numbers.h"
#include "call/type_codes.h"
#include "core/text_conversion.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/value_dump.h"
#include "tables/elementary_types.h"
#include "text/utf8_units.h"

namespace {

using Source = std::span<const u8>;
using Target = std::span<u8>;

constexpr u8 kPositiveSign = 0x0C;

// As much of a field as lies within the bytes.
template <class Byte>
std::span<Byte> part_of(std::span<Byte> bytes, u32 offset, u32 length) {
  const std::span<Byte> rest = bytes.subspan(std::min<std::size_t>(offset, bytes.size()));
  return rest.first(std::min<std::size_t>(length, rest.size()));
}

void copy_bytes(Source from, Target to) {
  const std::size_t size = std::min(from.size(), to.size());
  if (size != 0 && from.data() != to.data()) std::memmove(to.data(), from.data(), size);
}

// ---- Initial contents ---------------------------------------------------------------------------

template <class Unit>
void fill_units(Target field, u32 kept, Unit unit) {
  // Half a character is none.
  for (u64 at = kept - kept % sizeof unit; at + sizeof unit <= field.size(); at += sizeof unit) {
    std::memcpy(&field[at], &unit, sizeof unit);
  }
}

// For a field that is zero behind its kept bytes. False for a type without initial contents.
bool set_initial_contents(u32 type, Target field, u32 kept) {
  switch (form_of(type)) {
    case kFormText:
    case kFormWideText:
      fill_units(field, kept, u' ');
      return true;
    case kFormDigits:
    case kFormOldDate:
      if (kept == 0) fill_units(field, 0, u'0');  // else only a terminator is missing
      return true;
    case kFormText32:
      fill_units(field, kept, U' ');
      return true;
    case kFormDecimal:
      if (kept < field.size()) field.back() = kPositiveSign;
      return true;
    case kFormWideString:  // an empty one
    case kFormBytes:
    case kFormInteger:
    case kFormFloat:
    case kFormStructure:  // of which no more is known
    case kFormPointed:
    case kFormObject:
    case kFormAddress:
      return true;
    case kFormNone:
      break;
  }
  return false;
}

// All behind the kept bytes, the gaps between the fields too.
bool clear_behind(const FieldPlan& plan, Target value, u32 kept) {
  std::fill(value.begin() + kept, value.end(), 0);
  if (kept >= plan.used_length()) return true;
  bool cleared = true;
  plan.for_each(kOwnLayout, [&](const PlannedField& field) {
    if (field.offset >= value.size()) return false;
    if (field.offset + field.length > kept) {
      cleared &= set_initial_contents(field.type, part_of(value, field.offset, field.length),
                                      kept - std::min(kept, field.offset));
    }
    return true;
  });
  return cleared;
}

// ---- One field ----------------------------------------------------------------------------------

// Source and target may be the same bytes. *written: how many of the target's are.
ConversionVerdict convert_text(const ZopCntl& connection, const VEM_UC* caller, u32 number,
                               Source from, const CodePage& from_page, Target to,
                               const CodePage& to_page, u32* written = nullptr) {
  if (from.empty() || to.empty()) return kValueConverted;
  const ConversionOptions& options = connection.conversion;
  const u32 dump_allowed = zop_hides_values(&connection) ? kSecretText : kDumpAllowed;
  auto consumed = static_cast<i32>(from.size());
  auto produced = static_cast<i32>(to.size());
  const ConversionCode result =
      ox_cnvstrFull(from.data(), &consumed, from_page.data(), to.data(), &produced, to_page.data(),
                    options.ignore_errors, options.replacement, dump_allowed, nullptr);
  if (is_converted(result)) {
    if (written != nullptr) *written = static_cast<u32>(produced);
    return kValueConverted;
  }
  const ConversionVerdict verdict =
      ox_zopcon(connection.handle, caller, result, from.data(), static_cast<u32>(from.size()),
                static_cast<u32>(to.size()), from_page.data(), to_page.data(),
                options.ignore_errors, options.replacement, dump_allowed, nullptr);
  ZOP_TRACE(connection, u"      Field number is %d\n", number);
  return verdict;
}

// A text may need fewer bytes in the partner's page, or end before a character that is cut there.
void fill_text_there(const ZopCntl& connection, u32 type, Target rest) {
  if (rest.empty()) return;
  const VEM_UC filler = form_of(type) == kFormText ? u' ' : u'0';
  u8 bytes[8];
  i32 consumed = sizeof filler;
  i32 length = sizeof bytes;
  const ConversionCode result =
      ox_cnvstrFull(&filler, &consumed, connection.own_code_page.data(), bytes, &length,
                    connection.format.code_page.data(), connection.conversion.ignore_errors,
                    connection.conversion.replacement, kDumpAllowed, nullptr);
  const std::size_t size = result == CNVSTR_OK ? length : 0;
  for (; size != 0 && rest.size() >= size; rest = rest.subspan(size)) {
    std::copy_n(bytes, size, rest.data());
  }
}

ConversionVerdict no_layout_there(const ZopCntl& connection, u32 number) {
  zop_error_printf(connection.handle,
                   u"*> field %d of a structure: where the partner has its texts is not known\n",
                   number);
  return kValueNotConvertible;
}

ConversionVerdict clear_address(Target field) {
  std::ranges::fill(field, 0);
  return kValueConverted;
}

ConversionVerdict convert_received(const ZopCntl& connection, u32 type, u32 number, Source from,
                                   Target to) {
  const PartnerFormat& format = connection.format;
  if (type == kNoLayoutThere) return no_layout_there(connection, number);
  if (holds_address(type)) return clear_address(to);
  if (from.empty() || to.empty()) return kValueConverted;
  if (is_character_type(type)) {
    return convert_text(connection, u"zop_convert_struct_in", number, from, format.header_code_page,
                        to, connection.own_code_page);
  }
  copy_bytes(from, to);
  return convert_number_or_units(format, type, to.first(std::min(from.size(), to.size())));
}

ConversionVerdict convert_to_send(const ZopCntl& connection, u32 type, u32 number, Source from,
                                  Target to) {
  if (type == kNoLayoutThere) return no_layout_there(connection, number);
  if (holds_address(type)) return clear_address(to);
  if (is_character_type(type)) {
    u32 written = 0;
    const ConversionVerdict verdict =
        convert_text(connection, u"zop_convert_struct_out", number, from, connection.own_code_page,
                     to, connection.format.code_page, &written);
    if (verdict == kValueConverted) fill_text_there(connection, type, to.subspan(written));
    return verdict;
  }
  copy_bytes(from, to);
  return kValueConverted;
}

// ---- A received structure -----------------------------------------------------------------------

// A failure within a structure is told apart from that of a plain value.
GetCode structure_result(const ZopCntl& connection, u32 number, GetCode code) {
  if (code == ZOPGET_OK) return code;
  zop_set_field_index(number);
  if (code != ZOPGET_CONVERSION && code != ZOPGET_FIELD_CONVERSION) return code;
  ZOP_TRACE(connection, u" ZOP %s [%u]> ox_zopExplode failed (%u)", u"zop_convert_view",
            connection.handle, code);
  return ZOPGET_STRUCTURE_CONVERSION;
}

GetCode receive_field(const ZopCntl& connection, u32 type, u32 number, Source from, Target to) {
  const ConversionVerdict verdict = convert_received(connection, type, number, from, to);
  if (verdict == kValueConverted) return ZOPGET_OK;
  return structure_result(connection, number, ZopConvErrorHandlerGet(verdict));
}

GetCode no_rule_for(const ZopCntl& connection, u32 type) {
  return partner_fault(connection.handle, u"CALL_FUNCTION_ILLEGAL_DATA_TYP", {type});
}

GetCode no_fields_known(ZOP_HANDLE handle, const FieldPlan& plan) {
  return partner_fault(handle, u"CALL_FUNCTION_VIEW_DRIVER", {u32{plan.kind()}});
}

// For a partner of the own layout.
GetCode convert_in_place(const ZopCntl& connection, const PlannedField& field, Target bytes) {
  if (holds_address(field.type)) {
    std::ranges::fill(bytes, 0);
    return ZOPGET_OK;
  }
  if (!has_conversion_rule(field.type)) return no_rule_for(connection, field.type);
  if (is_text_type(field.type) && connection.format.code_page_differs) {
    return receive_field(connection, ZOPTYPE_CHAR, field.number, bytes, bytes);
  }
  if (bytes.empty()) return ZOPGET_OK;
  const ConversionVerdict verdict = convert_number_or_units(connection.format, field.type, bytes);
  return structure_result(connection, field.number, ZopConvErrorHandlerGet(verdict));
}

// Half a number or date would be another one.
bool may_lack(u32 type, Layout layout, u64 missing) {
  return missing == 0 || may_differ_in_length(type) || type == kNoLayoutThere ||
         (layout == kOwnLayout && lacks_only_terminator(type, missing));
}

u32 alignment_of(u32 type, Layout layout) {
  if (!is_character_type(type)) return zop_type_alignment(type);
  return layout == kNarrowLayout ? 1 : layout == kWideLayout ? 4 : 2;
}

// For a few bytes, which may end within a character.
bool is_whole_text(const ZopCntl& connection, u32 type, Layout layout, Source text) {
  if (is_character_type(type) && layout != kOwnLayout) {
    u8 converted[32];
    auto consumed = static_cast<i32>(text.size());
    i32 produced = sizeof converted;
    const ConversionCode result =
        ox_cnvstrFull(text.data(), &consumed, connection.format.header_code_page.data(), converted,
                      &produced, connection.own_code_page.data(), 0, 0, kSecretText, nullptr);
    return result != CNVSTR_BROKEN && result != CNVSTR_NOTCONV;
  }
  std::array<u8, sizeof(VEM_UC)> last = {};
  std::ranges::copy(text.last(std::min(text.size(), last.size())), last.begin());
  convert_number_or_units(connection.format, ZOPTYPE_WIDE_2, last);
  return !is_high_surrogate(std::bit_cast<VEM_UC>(last));
}

// Whether bytes in the padding of an earlier version may be all that the partner has of the field.
// Else they are stray, or the front of a field that its program doesn't know and returns.
bool may_be_shorter_field(const ZopCntl& connection, u32 type, Layout layout, Source bytes) {
  if (!may_differ_in_length(type) || std::ranges::count(bytes, 0) == std::ssize(bytes)) {
    return false;
  }
  const bool is_text = is_character_type(type) || is_wide_text_type(type);
  return !is_text || is_whole_text(connection, type, layout, bytes);
}

// An earlier version of the partner's structure has fewer fields, and ends with its padding. Where
// that reaches into the next field, none of this has arrived.
std::size_t without_padding(const ZopCntl& connection, const FieldPlan& plan, Layout layout,
                            Source from, Padding padding) {
  const std::size_t size = from.size();
  if (size >= plan.length(layout)) return size;
  std::size_t arrived = size;
  u64 end = 0;
  u32 alignment = 1;
  plan.for_each(layout, [&](const PlannedField& field) {
    const u64 field_end = u64{field.partner_offset} + field.partner_length;
    if (field_end > size) {
      const Source part = part_of(from, field.partner_offset, field.partner_length);
      if (zop_type_align_up(end, alignment) == size &&
          (padding == Padding::kAnyBytes ||
           !may_be_shorter_field(connection, field.type, layout, part))) {
        arrived = size - part.size();
      }
      return false;
    }
    end = field_end;
    alignment = std::max(alignment, alignment_of(field.type, layout));
    return true;
  });
  return arrived;
}

// Runs convert(field) on the fields that begin within the size bytes which a partner of that layout
// has sent and within the capacity here, up to the first failure.
template <class Convert>
GetCode for_received_fields(const FieldPlan& plan, Layout layout, std::size_t size,
                            std::size_t capacity, Convert convert) {
  GetCode code = ZOPGET_OK;
  plan.for_each(layout, [&](const PlannedField& field) {
    if (field.partner_offset >= size || field.offset >= capacity) return false;
    const u64 end = u64{field.partner_offset} + field.partner_length;
    const u64 missing = end - std::min<u64>(end, size);
    code = may_lack(field.type, layout, missing) ? convert(field) : ZOPGET_BAD_PARAMETER;
    return code == ZOPGET_OK;
  });
  return code;
}

GetCode from_own_layout(const ZopCntl& connection, const FieldPlan& plan, Source from, Target to,
                        Padding padding) {
  const bool is_short = from.size() < to.size();
  const Target received =
      is_short ? to.first(without_padding(connection, plan, kOwnLayout, from, padding)) : to;
  const bool converts = connection.format.needs_conversion || plan.holds_addresses();
  copy_bytes(from, to);
  if (!is_short && !converts) return ZOPGET_OK;

  if (!plan.has_fields()) return no_fields_known(connection.handle, plan);
  if (!clear_behind(plan, to, static_cast<u32>(received.size()))) return ZOPGET_BAD_PARAMETER;
  return for_received_fields(
      plan, kOwnLayout, received.size(), to.size(), [&](const PlannedField& field) {
        if (!converts) return ZOPGET_OK;
        return convert_in_place(connection, field, part_of(received, field.offset, field.length));
      });
}

GetCode from_other_layout(const ZopCntl& connection, const FieldPlan& plan, Source from, Target to,
                          Padding padding = Padding::kZeros) {
  if (!clear_behind(plan, to, 0)) {
    ZOP_TRACE(connection, u" Error %s [%u]> ox_f_clear failed (%u)", u"zop_convert_view",
              connection.handle, ZOPGET_CONVERSION);
    return from.size() == to.size() ? ZOPGET_CONVERSION : ZOPGET_BAD_PARAMETER;
  }
  if (!plan.has_fields()) return no_fields_known(connection.handle, plan);
  const Layout layout = layout_for(connection.format.char_size);
  return for_received_fields(plan, layout, without_padding(connection, plan, layout, from, padding),
                             to.size(), [&](const PlannedField& field) {
                               return receive_field(
                                   connection, field.type, field.number,
                                   part_of(from, field.partner_offset, field.partner_length),
                                   part_of(to, field.offset, field.length));
                             });
}

// ---- Values that are described one by one -------------------------------------------------------

Target bytes_of(const ZopValueInfo& value) {
  return {static_cast<u8*>(value.address), value.address != nullptr ? value.capacity : 0};
}

GetCode convert_each_field(const ZopCntl& connection, const FieldPlan& plan, Target received,
                           ElementaryConverter converter) {
  if (!plan.has_fields()) return no_fields_known(connection.handle, plan);
  const std::size_t size = received.size();
  return for_received_fields(plan, kOwnLayout, size, size, [&](const PlannedField& field) {
    // The converter would hand such a one back, for ever.
    if (field.type == ZOPTYPE_STRUCTURE) return no_rule_for(connection, field.type);
    const Target bytes = part_of(received, field.offset, field.length);
    ZopValueInfo element;
    zop_valinfo_init(&element, bytes.data(), static_cast<u32>(bytes.size()), field.type);
    element.received = element.capacity;
    return structure_result(connection, field.number, converter(connection.handle, &element));
  });
}

ConversionVerdict convert_elements(const ZopCntl& connection, const ZopValueInfo* targets,
                                   const ZopValueInfo* sources, u32 count,
                                   decltype(convert_received)* convert) {
  for (u32 i = 0; i < count; ++i) {
    const ConversionVerdict verdict =
        convert(connection, sources[i].type, i, bytes_of(sources[i]), bytes_of(targets[i]));
    if (verdict == kValueConverted) continue;
    zop_set_field_index(i);
    return verdict;
  }
  return kValueConverted;
}

i64 distance_between(const void* target, const void* source) {
  return reinterpret_cast<std::intptr_t>(source) - reinterpret_cast<std::intptr_t>(target);
}

// Writable, so that a stray write into the library's data may hit them.
struct GuardWords {
  volatile char under[6] = "Under";
  volatile char control[8] = "Control";
};
constinit GuardWords first_guard;
constinit GuardWords last_guard;

}  // namespace

IoCode zop_convert_to_partner(const ZopCntl& connection, const FieldPlan& plan, const void* value,
                              u32 size, u8* converted) {
  const Source from(static_cast<const u8*>(value), size);
  const Layout layout = layout_for(connection.format.char_size);
  const Target to(converted, plan.length(layout));
  std::ranges::fill(to, 0);
  ConversionVerdict verdict = kValueConverted;
  plan.for_each(layout, [&](const PlannedField& field) {
    verdict = convert_to_send(connection, field.type, field.number,
                              part_of(from, field.offset, field.length),
                              part_of(to, field.partner_offset, field.partner_length));
    if (verdict != kValueConverted) zop_set_field_index(field.number);
    return verdict == kValueConverted;
  });
  return ZopConvErrorHandlerIO(verdict);
}

GetCode zop_convert_from_partner(const ZopCntl& connection, const FieldPlan& plan, const u8* bytes,
                                 u32 size, void* target, u32 capacity, Padding padding) {
  const Source from(bytes, size);
  const Target to(static_cast<u8*>(target), capacity);
  return layout_for(connection.format.char_size) == kOwnLayout
             ? from_own_layout(connection, plan, from, to, padding)
             : from_other_layout(connection, plan, from, to, padding);
}

GetCode zop_clear_value(const ZopValueInfo* value, u32 char_size) {
  if (value->type == ZOPTYPE_STRUCTURE) return zop_clear_struct(value, char_size);
  // Asked first, since a value without initial contents may be a pointer that is still needed.
  if (holds_address(value->type) || !set_initial_contents(value->type, {}, 0)) {
    return ZOPGET_CONVERSION;
  }
  const Target bytes = bytes_of(*value);
  std::ranges::fill(bytes, 0);
  set_initial_contents(value->type, bytes, 0);
  return ZOPGET_OK;
}

GetCode zop_clear_struct(const ZopValueInfo* value, u32 char_size) {
  const FieldPlan plan(*value, char_size);
  if (!plan.has_fields()) return no_fields_known(0, plan);
  return clear_behind(plan, bytes_of(*value), 0) ? ZOPGET_OK : ZOPGET_CONVERSION;
}

GetCode zop_convert_view(ZOP_HANDLE handle, ZopValueInfo* value, ElementaryConverter converter) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    ZOP_TRACE(handle, u"ZOP %s> handle %u not referenced", u"zop_convert_view", handle);
    return ZOPGET_NO_HANDLE;
  }
  const FieldPlan plan(*value, connection->format.char_size);
  const Target received = part_of(bytes_of(*value), 0, value->received);
  if (layout_for(connection->format.char_size) == kOwnLayout) {
    return convert_each_field(*connection, plan, received, converter);
  }
  const auto size = static_cast<u32>(received.size());
  const LentBuffer copy(size + 1);  // also when nothing has come
  if (!copy) {
    ZOP_TRACE(handle, u"%s [%u]> Could not alloc memory (%u bytes) for scratch buffer",
              u"zop_convert_view", handle, size);
    return ZOPGET_NO_MEMORY;
  }
  std::ranges::copy(received, copy.data());
  return from_other_layout(*connection, plan, {copy.data(), size}, bytes_of(*value));
}

ConversionVerdict zop_convert_struct_in(const ZopCntl* connection, void* target, const void* source,
                                        const ZopValueInfo* target_elements,
                                        const ZopValueInfo* source_elements, u32 count,
                                        bool check_distance, i64 distance) {
  if (check_distance && distance != distance_between(target, source)) return kValueMisplaced;
  return convert_elements(*connection, target_elements, source_elements, count, convert_received);
}

ConversionVerdict zop_convert_struct_out(const ZopCntl* connection, void* target,
                                         const void* source, const ZopValueInfo* target_elements,
                                         const ZopValueInfo* source_elements, u32 count,
                                         bool check_distance, i64 distance) {
  if (check_distance && distance != distance_between(target, source)) {
    ZOP_TRACE(*connection, u" ZOP Error> %s [%u] pointer mismatch detected",
              u"zop_convert_struct_out", connection->handle);
    return kValueMisplaced;
  }
  return convert_elements(*connection, target_elements, source_elements, count, convert_to_send);
}

u32 zop_check_guard_words() {
  const auto same = [](const auto& a, const auto& b) {
    return std::equal(std::begin(a), std::end(a), std::begin(b));
  };
  return same(first_guard.under, last_guard.under) && same(first_guard.control, last_guard.control)
             ? 0
             : 1;
}
