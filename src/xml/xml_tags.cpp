#include "xml/xml_tags.h"

#include <algorithm>

using xml::tell;

namespace {

std::string_view text_of(const u8* bytes, u64 length) {
  return {reinterpret_cast<const char*>(bytes), bytes != nullptr ? length : 0};
}

// One span of a tag, or of an entry of it. That may be null.
template <class Record>
const u8* bytes_of(const XMLTag* tag, const Record* record, XMLSpan Record::*span, u64* length) {
  tell(length, record != nullptr ? (record->*span).length : 0);
  return record != nullptr ? tag->name->base + (record->*span).offset : nullptr;
}

XMLAttribute* entry_at(const XMLAttributes& list, i32 index) {
  return index >= 0 && index < list.count ? &list.entries[index] : nullptr;
}

u32 id_of(const XMLAttribute* entry) { return entry != nullptr ? entry->id : 0; }

bool add(XMLAttributes& list, const XMLAttribute& entry, const char* place, u32 mode) {
  if (list.count == XMLAttributes::kMost) return false;
  if (list.count == list.capacity) {
    const i32 capacity = std::max(2, 2 * list.capacity);
    void* const entries = xzop_alloc(list.entries, capacity * sizeof entry, place, mode);
    if (entries == nullptr) return false;
    list.entries = static_cast<XMLAttribute*>(entries);
    list.capacity = capacity;
  }
  list.entries[list.count++] = {0, entry.prefix, entry.name, entry.value};
  return true;
}

const XMLAttribute* find_declaration(const XMLTag* tag, std::string_view prefix) {
  if (tag == nullptr) return nullptr;
  if (prefix.empty()) return XMLTagGetNsDecl(tag, tag->default_declaration - 1);
  for (i32 i = 0; const XMLAttribute* entry = XMLTagGetNsDecl(tag, i); ++i) {
    if (XMLTagText(*tag, entry->name) == prefix) return entry;
  }
  return nullptr;
}

bool set(XMLTag* tag, u32 XMLTag::*field, u32 value) {
  if (tag != nullptr) tag->*field = value;
  return tag != nullptr;
}

}  // namespace

XMLTag* XMLTagCreate(u64 name_size, u64 name_step, u64 data_size, u64 data_step, u32 mode) {
  XMLTag* tag = xml::create<XMLTag>("xtg01", mode);
  if (tag == nullptr) return nullptr;
  tag->name = XMLBufferCreate(name_size, name_step, mode);
  tag->data = XMLBufferCreate(data_size, data_step, mode);
  if (tag->name == nullptr || tag->data == nullptr) XMLTagFree(&tag);
  return tag;
}

bool XMLTagReset(XMLTag* tag) {
  if (tag == nullptr) return false;
  *tag = {.mode = tag->mode,
          .id = tag->id,
          .stack_index = tag->stack_index,
          .name = tag->name,
          .attributes = {tag->attributes.entries, tag->attributes.capacity},
          .declarations = {tag->declarations.entries, tag->declarations.capacity},
          .data = tag->data};
  XMLBufferReset(tag->name);
  XMLBufferReset(tag->data);
  return true;
}

void XMLTagFree(XMLTag** tag) {
  if (tag == nullptr || *tag == nullptr) return;
  XMLBufferFree(&(*tag)->name);
  XMLBufferFree(&(*tag)->data);
  for (XMLAttribute* entries : {(*tag)->declarations.entries, (*tag)->attributes.entries}) {
    if (entries != nullptr) xzop_alloc(entries, 0, "xtgx1", (*tag)->mode);
  }
  xml::destroy(tag, "xtgx2");
}

bool XMLTagSplitName(XMLTag* tag, u64 offset) {
  if (tag == nullptr) return false;
  const std::string_view text = XMLBufferText(tag->name).substr(offset);
  const std::string_view name(text.begin(), std::ranges::find_if_not(text, XMLIsNameByte));
  const u64 colon = name.find(':', 1);  // a name may begin with one
  tag->prefixed = colon != name.npos;
  tag->prefix = tag->prefixed ? XMLSpan{offset, colon} : XMLSpan{};
  const u64 local = tag->prefixed ? colon + 1 : 0;
  tag->local_name = {offset + local, name.size() - local};
  return !tag->prefixed || name.find(':', local) == name.npos;
}

const u8* XMLTagGetPrefix(const XMLTag* tag, u64* length) {
  return bytes_of(tag, tag, &XMLTag::prefix, length);
}

const u8* XMLTagGetLocalName(const XMLTag* tag, u64* length) {
  return bytes_of(tag, tag, &XMLTag::local_name, length);
}

const u8* XMLTagGetQName(const XMLTag* tag, u64* length) {
  if (tag == nullptr || !tag->prefixed) return XMLTagGetLocalName(tag, length);
  tell(length, tag->prefix.length + 1 + tag->local_name.length);
  return XMLTagGetPrefix(tag, nullptr);
}

bool XMLTagNameIs(const XMLTag* tag, const u8* local_name, u64 length) {
  return tag != nullptr && XMLTagText(*tag, tag->local_name) == text_of(local_name, length);
}

i32 XMLTagMatch(const XMLTag* open, const XMLTag* close) {
  if (open == nullptr || close == nullptr || open == close) return -1;
  const auto same = [&](XMLSpan XMLTag::*span) {
    return XMLTagText(*open, open->*span) == XMLTagText(*close, close->*span);
  };
  return same(&XMLTag::prefix) && same(&XMLTag::local_name) ? 0 : -1;
}

i32 XMLTagAddAttribute(XMLTag* tag, const XMLAttribute* entry) {
  return tag && entry && add(tag->attributes, *entry, "xtg05", tag->mode) ? tag->attributes.count
                                                                          : 0;
}

const XMLAttribute* XMLTagGetAttribute(const XMLTag* tag, i32 index) {
  return tag != nullptr ? entry_at(tag->attributes, index) : nullptr;
}

bool XMLTagSetAttributeNsID(XMLTag* tag, i32 index, u32 id) {
  if (XMLTagGetAttribute(tag, index) == nullptr) return false;
  tag->attributes.entries[index].id = id;
  return true;
}

u32 XMLTagGetAttributeNsID(const XMLTag* tag, i32 index) {
  return id_of(XMLTagGetAttribute(tag, index));
}

const u8* XMLTagGetAttributePrefix(const XMLTag* tag, i32 index, u64* length) {
  return bytes_of(tag, XMLTagGetAttribute(tag, index), &XMLAttribute::prefix, length);
}

const u8* XMLTagGetAttributeName(const XMLTag* tag, i32 index, u64* length) {
  return bytes_of(tag, XMLTagGetAttribute(tag, index), &XMLAttribute::name, length);
}

const u8* XMLTagGetAttributeValue(const XMLTag* tag, i32 index, u64* length) {
  return bytes_of(tag, XMLTagGetAttribute(tag, index), &XMLAttribute::value, length);
}

bool XMLTagAddNsDecl(XMLTag* tag, const XMLAttribute* entry, bool is_default) {
  if (!tag || !entry || !add(tag->declarations, *entry, "xtg06", tag->mode)) return false;
  if (is_default) tag->default_declaration = tag->declarations.count;
  return true;
}

u32 XMLTagNumberNsDecls(XMLTag* tag, u32 first) {
  if (tag == nullptr) return 0;
  for (i32 i = 0; i < tag->declarations.count; ++i) tag->declarations.entries[i].id = first++;
  return first;
}

const XMLAttribute* XMLTagGetNsDecl(const XMLTag* tag, i32 index) {
  return tag != nullptr ? entry_at(tag->declarations, index) : nullptr;
}

u32 XMLTagGetNsDeclID(const XMLTag* tag, i32 index) { return id_of(XMLTagGetNsDecl(tag, index)); }

const u8* XMLTagGetNsDeclPrefix(const XMLTag* tag, i32 index, u64* length) {
  return bytes_of(tag, XMLTagGetNsDecl(tag, index), &XMLAttribute::name, length);
}

const u8* XMLTagGetNsDeclURI(const XMLTag* tag, i32 index, u64* length) {
  return bytes_of(tag, XMLTagGetNsDecl(tag, index), &XMLAttribute::value, length);
}

const u8* XMLTagFindNsURI(const XMLTag* tag, const u8* prefix, u64 length, u64* uri_length) {
  const XMLAttribute* const entry = find_declaration(tag, text_of(prefix, length));
  return bytes_of(tag, entry, &XMLAttribute::value, uri_length);
}

u32 XMLTagFindNsDeclID(const XMLTag* tag, const u8* prefix, u64 length) {
  return id_of(find_declaration(tag, text_of(prefix, length)));
}

bool XMLTagSetNsID(XMLTag* tag, u32 id) { return set(tag, &XMLTag::namespace_id, id); }
bool XMLTagSetElementID(XMLTag* tag, u32 id) { return set(tag, &XMLTag::element_id, id); }
bool XMLTagSetStackIndex(XMLTag* tag, u32 index) { return set(tag, &XMLTag::stack_index, index); }

bool XMLTagGetInfo(const XMLTag* tag, u32* element_id, u32* namespace_id, i32* declarations,
                   i32* attributes, XMLVarKind* var_kind, const u8** prefix, u64* prefix_length,
                   const u8** local_name, u64* name_length, const u8** data, u64* data_length) {
  if (tag == nullptr) return false;
  tell(element_id, tag->element_id);
  tell(namespace_id, tag->namespace_id);
  tell(declarations, tag->declarations.count);
  tell(attributes, tag->attributes.count);
  tell(var_kind, tag->var_kind);
  tell(prefix, XMLTagGetPrefix(tag, prefix_length));
  tell(local_name, XMLTagGetLocalName(tag, name_length));
  tell(data, XMLBufferGetDataUnread(tag->data, data_length));
  return true;
}
