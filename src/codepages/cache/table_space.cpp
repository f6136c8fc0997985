// Taking and giving back space for convert tables, and walking them while they are built; declared
// in convert_tables.h.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "codepages/cache/convert_tables.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpml";

struct SavePoint {
  u32 end_t1, first_t2;
  u32 frag_t3, free_t3;
  u16 noof_t1, noof_t2, noof_t3;
};
constinit SavePoint saved{};

constinit u8* marks = nullptr;
constinit u32 mark_count = 0;

CacheImage& image() REQUIRES(converter_cache_lock) { return *rscpgcb_get_ccc_buffer(); }

// Without marks, all that was taken since the save point is known to be the build's own.
bool is_own(u32 number, u32 table_size) REQUIRES(converter_cache_lock) {
  if (marks == nullptr) return number * table_size >= saved.end_t1;
  return is_marked(number);
}

u32 marked(u32 number) {
  if (number != 0) rscpmls__set_mark(static_cast<u16>(number));
  return number;
}

bool has_room(u32 size) REQUIRES(converter_cache_lock) {
  if (image().end_t1 + size <= image().first_t2) return true;
  image().was_overflow = 1;
  return false;
}

// The offset of room for one T1 or two T3s, or 0.
u32 take_block() REQUIRES(converter_cache_lock) {
  if (!has_room(kT1Size)) return 0;
  image().end_t1 += kT1Size;
  return image().end_t1 - kT1Size;
}

u32 t2_size() REQUIRES(converter_cache_lock) {
  const u32 blocks = (image().max_enhanced_uchar + kT3Characters - 1) / kT3Characters;
  return (blocks * 4 + 7) & ~7u;
}

u32 take_t2() REQUIRES(converter_cache_lock) {
  if (!has_room(t2_size())) return 0;
  ++image().noof_t2;
  return image().first_t2 -= t2_size();
}

u32 give_up_build(u32 mask) REQUIRES(converter_cache_lock) {
  rscpcar__cache_alloc_rollback(true, nullptr);
  return report_image_full(kModule, 8, mask);
}

}  // namespace

u32 take_t1() {
  const u32 number = take_block() / kT1Size;
  if (number != 0) ++image().noof_t1;
  return number;
}

u32 take_t3() {
  CacheImage& cache = image();
  u32 number = 0;
  std::swap(number, cache.frag_t3 != 0 ? cache.frag_t3 : cache.free_t3);
  if (number != 0) {
    std::memset(cache.t3(number), 0, kT3Size);  // a build that was rolled back may have used it
  } else {
    number = take_block() / kT3Size;
    if (number == 0) return 0;
    cache.frag_t3 = number + 1;
  }
  ++cache.noof_t3;
  return number;
}

void take_save_point() {
  const CacheImage& cache = image();
  saved = {cache.end_t1,  cache.first_t2, cache.frag_t3, cache.free_t3,
           cache.noof_t1, cache.noof_t2,  cache.noof_t3};
}

void rscpcar__cache_alloc_rollback(bool, const VEM_UC*) {
  CacheImage& cache = image();
  std::memset(cache.at(saved.end_t1), 0, cache.end_t1 - saved.end_t1);
  std::memset(cache.at(cache.first_t2), 0, saved.first_t2 - cache.first_t2);
  cache.end_t1 = saved.end_t1;
  cache.first_t2 = saved.first_t2;
  cache.frag_t3 = saved.frag_t3;
  cache.free_t3 = saved.free_t3;
  cache.noof_t1 = saved.noof_t1;
  cache.noof_t2 = saved.noof_t2;
  cache.noof_t3 = saved.noof_t3;
}

void rscpcsr__counts_since_rollback_point(u16* t1s, u16* t2s, u16* t3s) {
  if (t1s != nullptr) *t1s = image().noof_t1 - saved.noof_t1;
  if (t2s != nullptr) *t2s = image().noof_t2 - saved.noof_t2;
  if (t3s != nullptr) *t3s = image().noof_t3 - saved.noof_t3;
}

u32 rscpnts__new_table_set(u32 kind, T1Entry** t1, T2Entry** t2, u32 mask) {
  take_save_point();
  const bool output = (kind & kOutputSide) != 0;
  const u32 root = output ? take_t2() : take_t1();
  if (root == 0) return give_up_build(mask);
  if (output) {
    *t2 = image().t2(root);
  } else {
    *t1 = image().t1(root);
  }
  return 0;
}

u32 rscpat2__alloc_t2() {
  const u32 offset = take_t2();
  if (offset == 0) give_up_build(kTolerateAll);
  return offset;
}

u32 rscpct2__copy_t2(u32 source_offset) {
  const u32 offset = rscpat2__alloc_t2();
  if (offset != 0) std::memcpy(image().t2(offset), image().t2(source_offset), t2_size());
  return offset;
}

u32 rscpct1__copy_t1(u32 number) {
  const u32 copy = take_t1();
  if (copy != 0) std::memcpy(image().t1(copy), image().t1(number), kT1Size);
  return copy;
}

u32 rscpgr1__group_root_t1(u32 number) {
  const u32 group = marked(rscpct1__copy_t1(number));
  if (group == 0) return 0;
  std::memset(image().t1(number), 0, kT1Size);
  image().t1(number)[0] = T1Entry::link(group);
  return group;
}

u32 t1_number_of(const T1Entry* entry) {
  return static_cast<u32>(reinterpret_cast<const u8*>(entry) - image().at(0)) / kT1Size;
}

u32 report_image_full(const VEM_UC* module, i32 location, u32 mask) {
  return report_fault(module, mask,
                      {RSCPETOOLONG, location, u"F1A", u"VEMPARAM(rsts/ccc/cachesize) too small",
                       FaultText(u"cachesize&%ld&?&", image().length)});
}

void end_process_over_tables(const char* message) {
  std::fprintf(stderr, "%s\n", message);
  std::abort();
}

u32 rscprrr__room_for_row(u32 mask) {
  const CacheImage& cache = image();
  if (CacheImage::kFirstRow + cache.rows().size_bytes() + sizeof(CatalogueRow) <= cache.first_t2)
    return 0;
  return report_fault(kModule, mask,
                      {RSCPEINTERN, 14, u"F24", u"VEMPARAM(rsts/ccc/cachesize) too small",
                       FaultText(u"cachesize&%ld&?&", cache.length)});
}

void rscpmla__alloc_marks(u16 count) {
  rscpmlf__free_marks();
  marks = static_cast<u8*>(rscpHooks.alloc(0, 0, u"RSCPML  ", count, 0, -1));
  mark_count = marks != nullptr ? count : 0;
  if (marks == nullptr) std::fprintf(stderr, "rscpml: Cannot get %d bytes.\n", count);
}

void rscpmls__set_mark(u16 number) {
  if (number < mark_count) marks[number] = 1;
}

bool is_marked(u32 number) { return number < mark_count && marks[number] != 0; }

void rscpmlf__free_marks() {
  if (marks != nullptr) rscpHooks.free(0, marks, kFreeMark, -1);
  marks = nullptr;
  mark_count = 0;
}

TableMarks::TableMarks() { rscpmla__alloc_marks(static_cast<u16>(image().length / kT3Size + 1)); }

u32 rscpn1__next_t1(T1Entry* entry, CopyMode mode, u32 code_length) {
  if (mode != kChangeInPlace && mode != kCopyOnWrite) return entry->bits & 0xFFFF;

  if (entry->kind() == T1Entry::kLink) {
    if (mode == kChangeInPlace || is_own(entry->table(), kT1Size)) return entry->table();
    const u32 copy = marked(rscpct1__copy_t1(entry->table()));
    if (copy == 0) return 0;
    const u32 holder = t1_number_of(entry);
    if (is_own(holder, kT1Size)) {
      *entry = T1Entry::link(copy);
    } else {
      std::fprintf(stderr, "*** Problem: rscpn1__next_t1 modifies T1 %u\n", holder);
    }
    return copy;
  }

  const u32 number = marked(take_t1());
  if (number == 0) return 0;
  if (entry->kind() != T1Entry::kEmpty) {
    const u32 length = entry->length() != 0 ? entry->length() : code_length;
    std::fill_n(image().t1(number), kT1EndOfInput + 1,
                T1Entry::make(entry->kind(), length, entry->bits));
  }
  *entry = T1Entry::link(number);
  return number;
}

u32 rscpn3__next_t3(T2Entry* entry, CopyMode mode) {
  if (entry->is_table() && (mode != kCopyOnWrite || is_own(entry->table(), kT3Size)))
    return entry->table();
  const u32 number = marked(take_t3());
  if (number == 0) return 0;
  T3Entry* const table = image().t3(number);
  if (entry->is_table()) std::memcpy(table, image().t3(entry->table()), kT3Size);
  if (entry->is_rule())
    std::fill_n(table, kT3Characters, T3Entry::by_rule(entry->rule(), entry->attribute()));
  *entry = T2Entry::link(number);
  return number;
}
