#include "call/field_plan.h"

#include <algorithm>

#include "call/partner_fault.h"
#include "call/structure_types.h"
#include "core/settings.h"
#include "core/varints.h"

namespace {

constexpr u64 kLongestDescribed = 0x7FFFFFF8;  // leaves room to align a length within 31 bits

}  // namespace

// ---- A structure as a partner describes it ------------------------------------------------------

GetCode zop_check_description(ZOP_HANDLE handle, std::span<const u8> description) {
  DescribedFields fields(description, 1);  // a narrow partner's fields grow here
  if (fields.announced() > kMostDescribedFields) {
    return partner_fault(handle, u"CALL_FUNCTION_VIEW_TOO_MUCH",
                         {u32{kDescribedByPartner}, fields.announced()});
  }
  for (PlannedField field; fields.next(&field);) {
  }
  if (fields.complete()) return ZOPGET_OK;
  return partner_fault(handle, u"CALL_FUNCTION_VIEW_DRIVER", {u32{kDescribedByPartner}});
}

DescribedFields::DescribedFields(std::span<const u8> description, u32 char_size)
    : end_(description.data() + description.size()),
      narrow_(layout_for(char_size) == kNarrowLayout) {
  next_ = zop_varint_get_ptr(description.data(), end_, &count_);
  has_count_ = next_ != nullptr;
  if (count_ > kMostDescribedFields) next_ = nullptr;
}

bool DescribedFields::next(PlannedField* field) {
  if (number_ == count_) return false;
  u32 type, length;
  if (next_ != nullptr) next_ = zop_varint_get_ptr(next_, end_, &type);
  if (next_ != nullptr) next_ = zop_varint_get_ptr(next_, end_, &length);
  if (next_ == nullptr) return false;

  u64 lengths[2] = {length, length};
  padded_to_ = 0;
  if (narrow_ && is_character_type(type)) lengths[kOwnLayout] *= 2;
  if (narrow_ && type == ZOPTYPE_PADDING) lengths[kOwnLayout] = own_padding(length);

  u64 starts[2];
  for (const Layout layout : {kOwnLayout, kNarrowLayout}) {
    const u32 alignment = alignment_of(type, layout);
    alignment_[layout] = std::max(alignment_[layout], alignment);
    starts[layout] = zop_type_align_up(offset_[layout], alignment);
    const bool elementary = type != ZOPTYPE_STRUCTURE && !zop_type_is_installed(type);
    if (!elementary || starts[layout] + lengths[layout] > kLongestDescribed) {
      next_ = nullptr;
      return false;
    }
  }
  offset_[kOwnLayout] = starts[kOwnLayout] + lengths[kOwnLayout];
  offset_[kNarrowLayout] = starts[kNarrowLayout] + length;
  *field = {type,
            number_++,
            static_cast<u32>(starts[kOwnLayout]),
            static_cast<u32>(lengths[kOwnLayout]),
            static_cast<u32>(starts[kNarrowLayout]),
            length};
  return true;
}

u32 DescribedFields::length(Layout layout) const {
  return static_cast<u32>(zop_type_align_up(offset_[layout], alignment_[layout]));
}

u32 DescribedFields::alignment_of(u32 type, Layout layout) const {
  if (narrow_ && layout == kNarrowLayout && is_character_type(type)) return 1;
  if (type == ZOPTYPE_STRUCTURE) return 1;  // has none
  return kBasicTypeTable[zop_type_to_runtime(type)].alignment;
}

// A narrow partner's padding is made for its own offsets: this guesses what it is there for.
u64 DescribedFields::own_padding(u64 length) {
  u32 next_type;
  if (number_ + 1 == count_ || zop_varint_get_ptr(next_, end_, &next_type) == nullptr) {
    return length;
  }
  const auto leads_to = [&](u32 multiple) {
    return offset_[kNarrowLayout] + length == zop_type_align_up(offset_[kNarrowLayout], multiple);
  };
  if (leads_to(alignment_of(next_type, kNarrowLayout))) return 0;
  for (const u32 multiple : {2, 4, 8}) {
    if (!leads_to(multiple)) continue;
    padded_to_ = multiple;
    return zop_type_align_up(offset_[kOwnLayout], multiple) - offset_[kOwnLayout];
  }
  return length;
}

// ---- Plans --------------------------------------------------------------------------------------

FieldPlan::FieldPlan(ZOP_TYPEHANDLE type, u32 length) : kind_(kDescribedByHandle) {
  plan_type(type, length);
}

FieldPlan::FieldPlan(const ZopValueInfo& value, u32 char_size)
    : kind_(value.description.desc_kind), char_size_(char_size) {
  const ZopTypeDescription& description = value.description;
  const StructureDescriptor* const structure =
      kind_ == kDescribedByDescriptor ? zop_structure_of(description.descriptor) : nullptr;
  if (structure != nullptr) {
    plan_structure(*structure);
  } else if (kind_ == kDescribedByHandle) {
    plan_type(description.handle, value.capacity);
  } else if (kind_ == kDescribedByPartner) {
    description_ = {description.fields, description.fields_size};
    plan_description();
  } else {
    plan_elementary(has_fields() ? value.type : u32{ZOPTYPE_NULL}, value.capacity);
  }
}

u32 FieldPlan::last_field_end() const {
  if (structure_ == nullptr || structure_->planned[kOwnLayout] == 0) return used_length_;
  const PlannedField& last = structure_->plan(kOwnLayout).back();
  return last.offset + last.length;
}

u32 FieldPlan::length_of_first(u32 size, Layout layout) const {
  const bool has_end = structure_ != nullptr && size <= used_length_ && !zop_settings.no_add_field;
  return has_end ? structure_->used_length(layout) : length_[layout];
}

void FieldPlan::plan_type(ZOP_TYPEHANDLE type, u32 length) {
  if (zop_type_is_installed(type)) {
    plan_structure(*zop_structure_of(TypeHandleToRudi(type)));
  } else {
    plan_elementary(type, length);
  }
}

void FieldPlan::plan_elementary(u32 type, u32 length) {
  type_ = type == ZOPTYPE_ITAB ? u32{ZOPTYPE_STRUCTURE} : type;  // the line of a table
  used_length_ = length_[kOwnLayout] = length;
  length_[kNarrowLayout] = is_character_type(type) ? length / 2 : length;
  length_[kWideLayout] = is_character_type(type) ? 2 * length : length;
}

void FieldPlan::plan_structure(const StructureDescriptor& structure) {
  structure_ = &structure;
  for (const Layout layout : kLayouts) length_[layout] = structure.heads[layout].length;
  used_length_ = structure.used_length(kOwnLayout);
}

void FieldPlan::plan_description() {
  DescribedFields fields(description_, char_size_);
  for (PlannedField field; fields.next(&field);) {
    used_length_ = field.offset + field.length;
    holds_addresses_ |= holds_address(field.type);
  }
  length_[kOwnLayout] = fields.length(kOwnLayout);
  length_[kNarrowLayout] = length_[kWideLayout] = fields.length(kNarrowLayout);
}
