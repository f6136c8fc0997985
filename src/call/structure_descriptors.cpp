#include "call/structure_descriptors.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "call/structure_types.h"
#include "core/error_file.h"
#include "tables/name_dictionary.h"
#include "text/record_texts.h"

// The block of a descriptor: the record itself, the components of both layouts, the plans of both,
// and the names with a terminator.

namespace {

constexpr Layout kLayouts[] = {kOwnLayout, kNarrowLayout};

// ---- The program's records ----------------------------------------------------------------------

// What any kind of record says of its field in one layout.
struct GivenField {
  const VEM_UC* name;
  ZOP_TYPEHANDLE type;
  u32 decimals;
  u32 length;
  std::optional<u32> offset;
  bool per_layout = false;  // else length and offset are those of the own layout
};

GivenField given(const ZOP_TYPE_ELEMENT& record, Layout) {
  return {record.name, record.type, record.decimals, record.length, {}};
}

// Callers rely on: the offsets hold in the narrow layout too.
GivenField given(const ZOP_TYPE_ELEMENT2& record, Layout) {
  return {record.name, record.type, record.decimals, record.length, record.offset};
}

GivenField given(const ZOP_UNICODE_TYPE_ELEMENT& record, Layout layout) {
  const bool own = layout == kOwnLayout;
  return {record.name,
          record.type,
          record.decimals,
          own ? record.c2_length : record.c1_length,
          own ? record.c2_offset : record.c1_offset,
          true};
}

void report_small_offset(const GivenField& field, u32 index, u32 expected, Layout layout) {
  const VEM_UC* const name = field.name != nullptr ? field.name : u"<anonymous>";
  if (field.per_layout) {
    zop_error_printf(0,
                     u"*>ZopInstallUnicodeStrucure: field %d (%.40s, t:%d, l:%d) offset %d too "
                     u"small\n(at least %d expected in sizeofR(VEM_UC) == %d environment)\n",
                     index, name, field.type, field.length, *field.offset, expected,
                     layout == kOwnLayout ? 2 : 1);
  } else {
    zop_error_printf(0,
                     u"*>ZopInstallStrucure2: field %d (%.40s, t:%d, l:%d) offset %d too small\n"
                     u"(at least %d expected)\n",
                     index, name, field.type, field.length, *field.offset, expected);
  }
}

bool can_travel(const VEM_UC* name, ZOP_TYPEHANDLE type, u32 index) {
  if (!holds_address(type)) return true;
  zop_error_printf(0,
                   u"*> ZopInstallStructure : field %d (%.40s, t:%d) holds an address, which cannot "
                   u"travel within a structure\n",
                   index, name != nullptr ? name : u"<anonymous>", type);
  return false;
}

// ---- One layout ---------------------------------------------------------------------------------

struct FieldShape {
  u32 runtime_type;
  RuntimeDataId descriptor;
  u32 length;
  u32 alignment;
  u32 leaves = 1;
  u32 output_length = 0;
  u32 decimals = 0;
};

// Callers rely on: it has the shape of its own layout in both.
FieldShape nested_shape(const GivenField& field) {
  const RuntimeDataId id = TypeHandleToRudi(field.type);
  const TypeDescriptor& head = zop_structure_of(id)->heads[kOwnLayout];
  return {kRuntimeFlatStructure, id, field.per_layout ? field.length : head.length, head.alignment,
          head.leaves};
}

FieldShape shape_of(const GivenField& field, Layout layout) {
  if (zop_type_is_installed(field.type)) return nested_shape(field);
  const u32 type = zop_type_to_runtime(field.type);
  const bool as_bytes = layout == kNarrowLayout && is_character_type(field.type);
  const bool halved = as_bytes && !field.per_layout;
  const u32 length = halved ? field.length / 2 : field.length;
  return {.runtime_type = type,
          .descriptor = zop_type_make_rudi(field.type),
          .length = length,
          .alignment = as_bytes ? 1u : kBasicTypeTable[type].alignment,
          .output_length = output_length(halved ? u32{ZOPTYPE_BYTE} : type, length, field.decimals),
          .decimals = field.decimals};
}

class LayoutBuilder {
 public:
  explicit LayoutBuilder(Layout layout) : layout_(layout) {}

  // False when the field is refused.
  bool add(const GivenField& field) {
    const auto index = static_cast<u32>(components_.size());
    if (field.type == ZOPTYPE_STRUCTURE) {
      zop_error_printf(0, u"*> ZopInstallStructure : field %d needs the handle of its structure\n",
                       index);
      return false;
    }
    const FieldShape shape = shape_of(field, layout_);
    const auto earliest = static_cast<u32>(zop_type_align_up(end_, shape.alignment));
    const u32 offset = field.offset.value_or(earliest);
    if (offset < earliest) {
      report_small_offset(field, index, earliest, layout_);
      return false;
    }
    end_ = u64{offset} + shape.length;
    alignment_ = std::max(alignment_, shape.alignment);
    leaves_ += shape.leaves;
    if (length() > kLongestStructure || std::max(leaves_, index + 1) > kMostStructureFields) {
      zop_error_printf(0, u"*> ZopInstallStructure : too large from field %d on\n", index);
      return false;
    }
    has_structures_ |= shape.runtime_type == kRuntimeFlatStructure;
    components_.push_back({static_cast<u8>(shape.output_length), offset, shape.descriptor,
                           shape.length, shape.runtime_type, shape.decimals});
    return true;
  }

  const std::vector<StructureComponent>& components() const { return components_; }

  TypeDescriptor head() const {
    return {.link = 0xFFFFFFFF,
            .components = static_cast<u16>(components_.size()),
            .leaves = static_cast<u16>(leaves_),
            .alignment = alignment_,
            .type = kRuntimeFlatStructure,
            .length = static_cast<u32>(length()),
            .has_structures = has_structures_};
  }

 private:
  u64 length() const { return zop_type_align_up(end_, alignment_); }

  const Layout layout_;
  std::vector<StructureComponent> components_;
  u64 end_ = 0;
  u32 alignment_ = 0;
  u32 leaves_ = 0;
  bool has_structures_ = false;
};

// ---- Plans --------------------------------------------------------------------------------------

// A field of a nested structure, moved to where that lies and cut at its end.
PlannedField placed_within(const PlannedField& outer, const PlannedField& inner) {
  const u32 offset = std::min(inner.offset, outer.length);
  const u32 partner_offset = std::min(inner.partner_offset, outer.partner_length);
  return {inner.type,
          outer.number,
          outer.offset + offset,
          std::min(inner.length, outer.length - offset),
          outer.partner_offset + partner_offset,
          std::min(inner.partner_length, outer.partner_length - partner_offset)};
}

std::vector<PlannedField> plan_fields(std::span<const StructureComponent> own,
                                      std::span<const StructureComponent> partner, Layout layout) {
  std::vector<PlannedField> plan;
  for (u32 i = 0; i < own.size(); ++i) {
    const PlannedField field = {zop_type_from_runtime(own[i].type),
                                i,
                                own[i].offset,
                                own[i].length,
                                partner[i].offset,
                                partner[i].length};
    const StructureDescriptor* const nested = zop_structure_of(own[i].descriptor);
    if (nested == nullptr || (layout == kNarrowLayout && field.partner_length >= field.length)) {
      plan.push_back(field);
      continue;
    }
    for (const PlannedField& inner : nested->plan(layout)) {
      plan.push_back(placed_within(field, inner));
    }
  }
  return plan;
}

// ---- The block ----------------------------------------------------------------------------------

template <class Range>
u8* append(u8* place, const Range& items) {
  const auto bytes = std::as_bytes(std::span(items));
  return std::copy_n(reinterpret_cast<const u8*>(bytes.data()), bytes.size(), place);
}

DescriptorResult pack(const LayoutBuilder& own, const LayoutBuilder& narrow,
                      const std::u16string& names, ZopTypeCandidate* candidate) {
  const auto own_plan = plan_fields(own.components(), own.components(), kOwnLayout);
  const auto narrow_plan = plan_fields(own.components(), narrow.components(), kNarrowLayout);
  const u64 size = sizeof(StructureDescriptor) +
                   2 * own.components().size() * sizeof(StructureComponent) +
                   (own_plan.size() + narrow_plan.size()) * sizeof(PlannedField) +
                   (names.size() + 1) * sizeof(VEM_UC);
  void* const block = size <= INT32_MAX ? std::calloc(1, size) : nullptr;
  if (block == nullptr) return kDescriptorNoMemory;

  auto* const descriptor = new (block) StructureDescriptor{
      .heads = {own.head(), narrow.head()},
      .size = static_cast<u32>(size),
      .planned = {static_cast<u32>(own_plan.size()), static_cast<u32>(narrow_plan.size())}};
  u8* place = reinterpret_cast<u8*>(descriptor + 1);
  place = append(append(place, own.components()), narrow.components());
  place = append(append(place, own_plan), narrow_plan);
  append(place, names);
  *candidate = {descriptor->size, descriptor};
  return kDescriptorBuilt;
}

template <class Record>
DescriptorResult build(const Record* records, u32 count, ZopTypeCandidate* candidate) try {
  *candidate = {};
  for (u32 i = 0; i < count; ++i) {
    if (!can_travel(records[i].name, records[i].type, i)) return kDescriptorNotSupported;
  }
  LayoutBuilder builders[] = {LayoutBuilder(kOwnLayout), LayoutBuilder(kNarrowLayout)};
  for (const Layout layout : kLayouts) {
    for (const Record& record : std::span(records, count)) {
      if (!builders[layout].add(given(record, layout))) return kDescriptorRefused;
    }
  }
  std::u16string names;
  for (const Record& record : std::span(records, count)) {
    names.append(text_or_empty(record.name)).push_back(u'\t');
  }
  return pack(builders[kOwnLayout], builders[kNarrowLayout], names, candidate);
} catch (const std::bad_alloc&) {
  return kDescriptorNoMemory;
}

template <class Next, class Item>
const Next* behind(std::span<const Item> items) {
  return reinterpret_cast<const Next*>(items.data() + items.size());
}

bool same_component(const StructureComponent& a, const StructureComponent& b) {
  return a.type == b.type && a.offset == b.offset && a.length == b.length &&
         a.output_length == b.output_length && a.decimals == b.decimals;
}

}  // namespace

std::span<const StructureComponent> StructureDescriptor::components(Layout layout) const {
  const u32 count = heads[layout].components;
  return {reinterpret_cast<const StructureComponent*>(this + 1) + layout * count, count};
}

std::span<const PlannedField> StructureDescriptor::plan(Layout layout) const {
  const PlannedField* const first = behind<PlannedField>(components(kNarrowLayout));
  return {layout == kOwnLayout ? first : first + planned[kOwnLayout], planned[layout]};
}

std::u16string_view StructureDescriptor::names() const {
  return behind<VEM_UC>(plan(kNarrowLayout));
}

u32 StructureDescriptor::used_length(Layout layout) const {
  const auto fields = components(layout);
  return fields.empty() ? 0 : fields.back().offset + fields.back().length;
}

const StructureDescriptor* zop_structure_of(RuntimeDataId id) {
  const auto* const head = static_cast<const TypeDescriptor*>(find_runtime_data(id));
  if (head == nullptr || head->type != kRuntimeFlatStructure) return nullptr;
  return reinterpret_cast<const StructureDescriptor*>(head);
}

DescriptorResult zop_new_struct_desc(const void* records, u32 count, ZopTypeCandidate* candidate,
                                     bool offsets_given) {
  return offsets_given ? build(static_cast<const ZOP_TYPE_ELEMENT2*>(records), count, candidate)
                       : build(static_cast<const ZOP_TYPE_ELEMENT*>(records), count, candidate);
}

DescriptorResult zop_new_unicode_struct_desc(const ZOP_UNICODE_TYPE_ELEMENT* records, u32 count,
                                             ZopTypeCandidate* candidate) {
  return build(records, count, candidate);
}

void zop_type_desc_free(ZopTypeCandidate* candidate) {
  std::free(std::exchange(candidate->address, nullptr));
}

// The plans bring in the types and places within nested structures.
int zop_type_desc_compare(const void* first, const void* second) {
  const auto& a = *static_cast<const StructureDescriptor*>(first);
  const auto& b = *static_cast<const StructureDescriptor*>(second);
  return a.names() == b.names() && std::ranges::all_of(kLayouts, [&](Layout layout) {
           return a.heads[layout].alignment == b.heads[layout].alignment &&
                  std::ranges::equal(a.components(layout), b.components(layout), same_component) &&
                  std::ranges::equal(a.plan(layout), b.plan(layout));
         });
}

u32 zop_type_desc_hash2(const void* descriptor) {
  return hash_of_name(static_cast<const StructureDescriptor*>(descriptor)->names());
}
