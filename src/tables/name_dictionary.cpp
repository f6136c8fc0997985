#include "tables/name_dictionary.h"

#include "tables/tagged_storage.h"

namespace {

constexpr i32 kFirstId = 0x40000000;
constexpr i32 kLastId = 0x7FFFFFFD;

// The name lies behind it, in the same block.
struct Entry {
  const VEM_UC* name;
  i32 id;
};

Entry* make_entry(std::u16string_view name, i32 id) {
  auto* const entry =
      static_cast<Entry*>(allocate_tagged(sizeof(Entry) + (name.size() + 1) * sizeof(VEM_UC), 0));
  if (entry == nullptr) return nullptr;
  auto* const text = reinterpret_cast<VEM_UC*>(entry + 1);
  name.copy(text, name.size());
  *entry = {text, id};
  return entry;
}

const Entry* find(FastIndex* index, const void* key) {
  void* entry = nullptr;
  FastIndexFind(index, key, &entry);
  return static_cast<const Entry*>(entry);
}

std::u16string_view as_name(const void* key) { return static_cast<const VEM_UC*>(key); }
int same_name(const void* key, const void* other) { return as_name(key) == as_name(other); }
u32 hash_name(const void* key) { return hash_of_name(as_name(key)); }
const void* name_of(void*, const void* entry) { return static_cast<const Entry*>(entry)->name; }

u32 as_id(const void* key) { return *static_cast<const i32*>(key); }
int same_id(const void* key, const void* other) { return as_id(key) == as_id(other); }
u32 hash_id(const void* key) { return u32{as_id(key) > 1} ^ as_id(key) << 4 ^ as_id(key); }
const void* id_of(void*, const void* entry) { return &static_cast<const Entry*>(entry)->id; }

}  // namespace

u32 hash_of_name(std::u16string_view name) {
  u32 hash = 0;
  for (const VEM_UC unit : name) {
    hash = unit * 15u ^ hash << 5 ^ hash >> 1;
    hash ^= hash >> 25;
  }
  return hash;
}

NameDictionary* name_dictionary_new() {
  auto* const dictionary = static_cast<NameDictionary*>(allocate_tagged(sizeof(NameDictionary), 0));
  if (dictionary == nullptr) return nullptr;
  dictionary->next_id = kFirstId;
  if (FastIndexNew(nullptr, same_name, hash_name, name_of, &dictionary->by_name) != 0 ||
      FastIndexNew(nullptr, same_id, hash_id, id_of, &dictionary->by_id) != 0) {
    name_dictionary_free(dictionary);
    return nullptr;
  }
  return dictionary;
}

void name_dictionary_free(NameDictionary* dictionary) {
  if (dictionary == nullptr) return;
  if (dictionary->by_id != nullptr) {
    FastIndexIterator iterator;
    FastIndexIterBegin(dictionary->by_id, &iterator);
    void* entry;
    for (u32 count; FastIndexIterNext(&iterator, 1, &entry, &count) == 0 && count == 1;) {
      rstg_free_tagged(entry);
    }
  }
  FastIndexFree(dictionary->by_id);
  FastIndexFree(dictionary->by_name);
  rstg_free_tagged(dictionary);
}

int name_dictionary_add(NameDictionary* dictionary, const VEM_UC* name, i32 id) {
  OwnedBlock<Entry> entry(make_entry(name, id));
  if (entry == nullptr || FastIndexInsert(dictionary->by_name, entry.get()) != 0) return 1;
  if (FastIndexInsert(dictionary->by_id, entry.get()) != 0) {
    FastIndexDelete(dictionary->by_name, name);
    return 1;
  }
  entry.release();
  return 0;
}

i32 name_dictionary_id(NameDictionary* dictionary, const VEM_UC* name) {
  if (const Entry* const entry = find(dictionary->by_name, name)) return entry->id;
  if (dictionary->next_id > kLastId) return -1;
  const i32 id = dictionary->next_id++;
  return name_dictionary_add(dictionary, name, id) == 0 ? id : -1;
}

const VEM_UC* name_dictionary_name(NameDictionary* dictionary, i32 id) {
  const Entry* const entry = find(dictionary->by_id, &id);
  return entry != nullptr ? entry->name : nullptr;
}
