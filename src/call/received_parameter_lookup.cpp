#include "call/received_parameter_lookup.h"

#include <cstring>
#include <new>

#include "call/structure_types.h"
#include "core/connection_table.h"
#include "core/thread_block.h"

namespace {

constexpr u32 kFound = 0;
constexpr u32 kNotWanted = 1;
constexpr u32 kWorthAnIndex = 5'000;

// Names of one function often begin alike, so the last unit is the quickest to tell them apart.
template <class Entry>
bool is_named(const Entry& entry, TextView name) {
  return entry.nlen == name.size() &&
         (name.empty() ||
          (entry.name[name.size() - 1] == name.back() &&
           std::memcmp(entry.name, name.data(), name.size() * sizeof(VEM_UC)) == 0));
}

// The first entry of both arrays for which that holds, or null.
template <class Predicate>
const ZOP_PARAMETER* find_first(const ZopFindCtx& places, Predicate holds) {
  for (const ZOP_PARAMETER* entry : {places.first, places.second}) {
    for (; entry != nullptr && entry->name != nullptr && entry->addr != nullptr; ++entry) {
      if (holds(*entry)) return entry;
    }
  }
  return nullptr;
}

void make_index(ZopFindCtx& places) try {
  find_first(places, [&](const ZOP_PARAMETER& entry) {
    places.index.try_emplace({entry.name, entry.nlen}, &entry);  // the first of a name stays
    return false;
  });
} catch (const std::bad_alloc&) {
  places.index.clear();  // it goes on without
}

ZOP_TABLE* find_table(ZOP_TABLE* entry, TextView name) {
  if (entry == nullptr) return nullptr;
  for (; entry->name != nullptr; ++entry) {
    if (is_named(*entry, name)) return entry;
  }
  return nullptr;
}

// The kind keeps a partner from sending a table to the place of a value, or the other way round.
u32 take_parameter(ZopRecvDesc* descriptor, ZopValueInfo* value, const ZOP_PARAMETER& entry) {
  zop_set_param_value_info(descriptor, value, entry.addr, entry.leng, entry.type);
  value->kind = kParameterChanging;
  descriptor->parameter_entry = &entry;
  return kFound;
}

u32 take_table(ZopRecvDesc* descriptor, ZopValueInfo* value, ZOP_TABLE& entry, bool create) {
  zop_set_param_value_info(descriptor, value, create ? nullptr : entry.ithandle, entry.leng,
                           entry.type);
  value->kind = kParameterTable;
  if (create) {
    descriptor->table_entry = &entry;
  } else {
    entry.newitab = 0;
  }
  return kFound;
}

u32 search_arrays(ZopRecvDesc* descriptor, ZopValueInfo* value, ZopFindCtx& places) {
  const TextView name(descriptor->name, descriptor->name_length);
  const ZOP_PARAMETER* const parameter = find_parameter(places, name);
  if (parameter != nullptr) return take_parameter(descriptor, value, *parameter);
  ZOP_TABLE* const table = find_table(places.tables, name);
  return table ? take_table(descriptor, value, *table, places.create_tables) : kNotWanted;
}

void take_arrays(ZopFindCtx& places, const ZOP_PARAMETER* parameters, ZOP_TABLE* tables) {
  places.first = parameters;
  places.second = nullptr;
  places.tables = tables;
  places.dynamic = false;
  if (tables == nullptr || places.took_table) return;  // which may be one of these
  for (; tables->name != nullptr; ++tables) tables->newitab = 0;
}

u32 ask_program(ZopRecvDesc* descriptor, ZopValueInfo* value, ZopFindCtx& places) {
  ZOP_PARAMETER* parameter = nullptr;
  ZOP_TABLE* table = nullptr;
  const i32 answer = [&] {
    const OthersTurn others(descriptor->cntl);
    return places.callback(places.user_data, descriptor->name, descriptor->name_length, &parameter,
                           &table);
  }();
  if (answer == ZOP_TAKE_PARAMETER && parameter != nullptr) {
    return take_parameter(descriptor, value, *parameter);
  }
  if (answer == ZOP_TAKE_TABLE && table != nullptr) {
    places.took_table = true;
    table->newitab = 0;
    return take_table(descriptor, value, *table, places.create_tables);
  }
  if (answer != ZOP_TAKE_ARRAYS) return kNotWanted;
  take_arrays(places, parameter, table);
  descriptor->dynamic = false;
  return search_arrays(descriptor, value, places);
}

}  // namespace

const ZOP_PARAMETER* find_parameter(ZopFindCtx& places, TextView name) {
  if (!places.index.empty()) {
    const auto found = places.index.find(name);
    return found != places.index.end() ? found->second : nullptr;
  }
  const ZOP_PARAMETER* const parameter = find_first(places, [&](const ZOP_PARAMETER& entry) {
    ++places.passed;
    return is_named(entry, name);
  });
  if (places.passed > kWorthAnIndex) {
    places.passed = 0;
    make_index(places);
  }
  return parameter;
}

u32 zop_find_param(ZopRecvDesc* descriptor, ZopValueInfo* value, u32 kind) {
  ZopFindCtx& places = *static_cast<ZopFindCtx*>(descriptor->context);
  if (!zop_receive_is_dynamic(&places)) return search_arrays(descriptor, value, places);
  descriptor->dynamic = true;
  return kind == kParameterImport ? kFound : ask_program(descriptor, value, places);
}

void zop_set_param_value_info(ZopRecvDesc* descriptor, ZopValueInfo* value, void* address,
                              u32 length, ZOP_TYPEHANDLE type) {
  if (zop_type_is_installed(type)) {
    return zop_valinfo_set_type(value, address, length, ZOPTYPE_STRUCTURE, TypeHandleToRudi(type));
  }
  zop_valinfo_init(value, address, length, type);
  ZopTypeDescription& described = descriptor->parameter_description;
  if (type == ZOPTYPE_STRUCTURE && described.desc_kind == kDescribedByPartner) {
    value->description = described;  // but the capacity stays the program's word
    described.desc_kind = kNotDescribed;
  }
}

u32 zop_clear_thread_call(ZopRecvDesc* descriptor) {
  ZopThreadGlobals* const thread = zop_get_globals();
  if (thread == nullptr) return ZOP_MEMORY_INSUFFICIENT;
  const auto keep = [](auto& field, const VEM_UC* text, u8 length) {
    return static_cast<u8>(store_text(field, std::size(field), {text, length}, 0));
  };
  thread->has_reason = true;
  ExceptionInfo& last = thread->exception_info;
  last.message_length = keep(last.message, descriptor->message, descriptor->message_length);
  last.key_length = keep(last.key, descriptor->message_id, descriptor->message_id_length);
  last.name_length = keep(last.name, descriptor->exception, descriptor->exception_length);
  if (VEM_UC* const key = descriptor->exception_buffer) {
    *std::copy_n(last.name, last.name_length, key) = 0;
  }
  return 0;
}
