// field_plan.h
// The fields of a value or a table's line in both layouts, as one flat list. Look a plan up once
// for a value or a table (it takes no memory), and hand it to structure_conversion.h for each line.
#pragma once

#include <span>

#include "call/structure_descriptors.h"
#include "call/type_codes.h"
#include "core/result_codes.h"

// ---- A structure as a partner describes it ------------------------------------------------------
constexpr u32 kMostDescribedFields = 10000;

// For a description that has just arrived: a partner_fault unless its varints lie within its bytes,
// its fields are elementary and not too many, and their lengths can be added up.
GetCode zop_check_description(ZOP_HANDLE handle, std::span<const u8> description);

// Walks such a description. It ends early at what zop_check_description refuses.
class DescribedFields {
 public:
  DescribedFields(std::span<const u8> description, u32 char_size);

  bool next(PlannedField* field);

  u32 announced() const { return count_; }
  bool complete() const { return has_count_ && number_ == count_; }
  // Of the fields so far, with the padding behind them.
  u32 length(Layout layout) const;
  // If the last field was padding that leads to a multiple of 2, 4 or 8 of its own: that number.
  u32 padded_to() const { return padded_to_; }

 private:
  u32 alignment_of(u32 type, Layout layout) const;
  u64 own_padding(u64 length);

  const u8* next_;
  const u8* end_;
  bool narrow_;
  bool has_count_ = false;
  u32 count_ = 0;
  u32 number_ = 0;
  u32 padded_to_ = 0;
  u64 offset_[2] = {};  // by Layout
  u32 alignment_[2] = {1, 1};
};

// ---- Plans --------------------------------------------------------------------------------------
class FieldPlan {
 public:
  FieldPlan() = default;  // of nothing
  // Of the program's type; length counts only for an elementary one. An unknown handle is a runtime
  // error.
  FieldPlan(ZOP_TYPEHANDLE type, u32 length);
  // Of a value, for a partner of that many bytes a character. The bytes of a partner's description
  // must outlast the plan. No description that a partner can send raises a runtime error.
  FieldPlan(const ZopValueInfo& value, u32 char_size);

  // False for kNotDescribed and kDescribedByTypeId: no fields, and the capacity as both lengths.
  bool has_fields() const { return kind_ != kNotDescribed && kind_ != kDescribedByTypeId; }
  DescriptionKind kind() const { return kind_; }

  // Of the whole value. From a partner's description it is a claim, of up to 2 GB.
  u32 length(Layout layout) const { return length_[layout]; }
  // Where the last field ends in the own layout. A nested structure is one field, with its padding.
  u32 used_length() const { return used_length_; }
  // The same, but a nested structure ends with its own last field.
  u32 last_field_end() const;
  // What a partner of that layout gets of a value's first size bytes. A structure that ends with
  // its last field does so there too, also if only that layout has padding behind it.
  u32 length_of_first(u32 size, Layout layout) const;

  // Only a partner's description has fields that would be addresses here.
  bool holds_addresses() const { return holds_addresses_; }

  // Calls visit(field) for the fields as they are exchanged with a partner of that layout, in the
  // order of their offsets, while it answers true.
  template <class Visit>
  void for_each(Layout layout, Visit visit) const {
    if (structure_ != nullptr) {
      for (const PlannedField& field : structure_->plan(layout)) {
        if (!visit(field)) return;
      }
    } else if (kind_ == kDescribedByPartner) {
      DescribedFields fields(description_, char_size_);
      for (PlannedField field; fields.next(&field);) {
        // In which unit it counts its texts is not known.
        if (layout == kWideLayout && is_character_type(field.type)) field.type = kNoLayoutThere;
        if (!visit(field)) return;
      }
    } else if (has_fields()) {
      visit(PlannedField{type_, 0, 0, length_[kOwnLayout], 0, length_[layout]});
    }
  }

 private:
  void plan_type(ZOP_TYPEHANDLE type, u32 length);
  void plan_elementary(u32 type, u32 length);
  void plan_structure(const StructureDescriptor& structure);
  void plan_description();

  DescriptionKind kind_ = kNotDescribed;
  u32 type_ = ZOPTYPE_NULL;  // of an elementary value
  u32 length_[3] = {};       // by Layout
  u32 used_length_ = 0;
  bool holds_addresses_ = false;
  u32 char_size_ = 2;
  const StructureDescriptor* structure_ = nullptr;
  std::span<const u8> description_;
};
