#include "call/structure_descriptors.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <numeric>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "call/structure_types.h"
#include "core/error_file.h"
#include "tables/name_dictionary.h"
#include "text/record_texts.h"

// The block of a descriptor: the record itself, the components of all layouts, their plans, and the
// names with a terminator.

namespace {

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

GivenField given(const ZOP_TYPE_ELEMENT2& record, Layout layout) {
  GivenField field = {record.name, record.type, record.decimals, record.length, {}};
  if (layout == kOwnLayout) field.offset = record.offset;
  return field;
}

GivenField given(const ZOP_UNICODE_TYPE_ELEMENT& record, Layout layout) {
  const u32 places[][2] = {{record.c2_length, record.c2_offset},
                           {record.c1_length, record.c1_offset},
                           {record.c4_length, record.c4_offset}};
  const auto [length, offset] = places[layout];
  return {record.name, record.type, record.decimals, length, offset, true};
}

// Whether the record says how long its field is in the wide layout. Programs may leave zeros there.
bool tells_wide_length(const ZOP_UNICODE_TYPE_ELEMENT& record) {
  if (record.type == ZOPTYPE_PADDING || zop_type_is_installed(record.type)) return true;
  return record.c4_length == (is_character_type(record.type) ? 2 : 1) * record.c2_length;
}
template <class Record>
bool tells_wide_length(const Record& record) {
  return !is_character_type(record.type);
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
  zop_error_printf(
      0,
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

FieldShape nested_shape(const GivenField& field, Layout layout) {
  const RuntimeDataId id = TypeHandleToRudi(field.type);
  const TypeDescriptor& head = zop_structure_of(id)->heads[layout];
  return {kRuntimeFlatStructure, id, field.per_layout ? field.length : head.length, head.alignment,
          head.leaves};
}

FieldShape shape_of(const GivenField& field, Layout layout) {
  if (zop_type_is_installed(field.type)) return nested_shape(field, layout);
  const u32 type = zop_type_to_runtime(field.type);
  const bool is_text = is_character_type(field.type);
  const bool as_bytes = layout == kNarrowLayout && is_text;
  const bool halved = as_bytes && !field.per_layout;
  const u32 length = halved ? field.length / 2 : field.length;
  return {.runtime_type = type,
          .descriptor = zop_type_make_rudi(field.type),
          .length = length,
          .alignment = as_bytes                           ? 1u
                       : layout == kWideLayout && is_text ? 4u
                                                          : zop_type_alignment(field.type),
          .output_length = output_length(halved ? u32{ZOPTYPE_BYTE} : type, length, field.decimals),
          .decimals = field.decimals};
}

class LayoutBuilder {
 public:
  explicit LayoutBuilder(Layout layout) : layout_(layout) {}

  // False when a field is refused; the wide layout is then unknown, which nobody need be told.
  template <class Record>
  bool add(std::span<const Record> records) {
    return std::ranges::all_of(records,
                               [&](const Record& record) { return add(given(record, layout_)); });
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
    // Programs may have placed a wide text as if it were bytes.
    if (offset < (is_wide_text_type(field.type) ? end_ : earliest)) {
      if (layout_ != kWideLayout) report_small_offset(field, index, earliest, layout_);
      return false;
    }
    end_ = u64{offset} + shape.length;
    alignment_ = std::max(alignment_, shape.alignment);
    leaves_ += shape.leaves;
    if (length() > kLongestStructure || std::max(leaves_, index + 1) > kMostStructureFields) {
      if (layout_ != kWideLayout) {
        zop_error_printf(0, u"*> ZopInstallStructure : too large from field %d on\n", index);
      }
      return false;
    }
    has_structures_ |= shape.runtime_type == kRuntimeFlatStructure;
    components_.push_back({static_cast<u8>(shape.output_length), offset, shape.descriptor,
                           shape.length, shape.runtime_type, shape.decimals});
    return true;
  }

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

// Whether the place for a nested structure is made for its own layout at such a partner.
bool fits(const StructureDescriptor& nested, Layout layout, u32 length) {
  return length >= nested.used_length(layout) && length <= nested.heads[layout].length;
}

template <class Record>
std::vector<PlannedField> plan_fields(std::span<const Record> records,
                                      std::span<const StructureComponent> own,
                                      std::span<const StructureComponent> partner, Layout layout) {
  std::vector<PlannedField> plan;
  for (u32 i = 0; i < own.size(); ++i) {
    const StructureComponent &here = own[i], &there = partner[i];
    // Not by the runtime's type, which is the same for all wide texts.
    PlannedField field = {records[i].type, i, here.offset, here.length, there.offset, there.length};
    const StructureDescriptor* const nested = zop_structure_of(here.descriptor);
    const bool is_lost =
        nested != nullptr && layout != kOwnLayout && !fits(*nested, layout, field.partner_length);
    if (is_lost) field.type = kNoLayoutThere;
    if (nested == nullptr || is_lost) {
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

struct LayoutParts {
  TypeDescriptor head;
  std::vector<StructureComponent> components;
  std::vector<PlannedField> plan;
};

DescriptorResult pack(std::span<const LayoutParts> layouts, const std::u16string& names,
                      ZopTypeCandidate* candidate) {
  u64 size = sizeof(StructureDescriptor) + (names.size() + 1) * sizeof(VEM_UC);
  for (const auto& [head, components, plan] : layouts) {
    size += components.size() * sizeof(StructureComponent) + plan.size() * sizeof(PlannedField);
  }
  void* const block = size <= INT32_MAX ? std::calloc(1, size) : nullptr;
  if (block == nullptr) return kDescriptorNoMemory;

  auto* const descriptor = new (block) StructureDescriptor{.size = static_cast<u32>(size)};
  u8* place = reinterpret_cast<u8*>(descriptor + 1);
  for (const Layout layout : kLayouts) {
    descriptor->heads[layout] = layouts[layout].head;
    descriptor->planned[layout] = static_cast<u32>(layouts[layout].plan.size());
    place = append(place, layouts[layout].components);
  }
  for (const LayoutParts& layout : layouts) place = append(place, layout.plan);
  append(place, names);
  *candidate = {descriptor->size, descriptor};
  return kDescriptorBuilt;
}

template <class Record>
DescriptorResult build(const Record* first, u32 count, ZopTypeCandidate* candidate) try {
  *candidate = {};
  const std::span records(first, count);
  std::u16string names;
  for (const Record& record : records) {
    if (!can_travel(record.name, record.type, static_cast<u32>(&record - first))) {
      return kDescriptorNotSupported;
    }
    names.append(text_or_empty(record.name)).push_back(u'\t');
  }

  LayoutBuilder own(kOwnLayout), narrow(kNarrowLayout), wide(kWideLayout);
  if (!own.add(records) || !narrow.add(records)) return kDescriptorRefused;
  const bool has_wide =
      std::ranges::all_of(records,
                          [](const Record& record) { return tells_wide_length(record); }) &&
      wide.add(records);
  const LayoutBuilder* const builders[] = {&own, &narrow, has_wide ? &wide : &own};
  LayoutParts layouts[3];
  for (const Layout layout : kLayouts) {
    const auto& components = builders[layout]->components();
    layouts[layout] = {builders[layout]->head(), components,
                       plan_fields(records, own.components(), components, layout)};
  }
  const u32 length = own.head().length;
  if (!has_wide) layouts[kWideLayout].plan = {{kNoLayoutThere, 0, 0, length, 0, length}};
  return pack(layouts, names, candidate);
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
  const PlannedField* const first = behind<PlannedField>(components(kWideLayout));
  return {std::accumulate(planned, planned + layout, first), planned[layout]};
}

std::u16string_view StructureDescriptor::names() const { return behind<VEM_UC>(plan(kWideLayout)); }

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
