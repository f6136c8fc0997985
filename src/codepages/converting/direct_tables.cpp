#include "codepages/converting/direct_tables.h"

#include <algorithm>

#include "codepages/cache/convert_tables.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/output_codes.h"
#include "text/formatted_text.h"

namespace {

constexpr u32 kByteValues = 256;

class Resolver {
 public:
  Resolver(CacheImage& image, u32 output_table) : image_(image), output_(output_table) {}

  // The number of a table that gives the output directly wherever it can: the table itself when
  // nothing changes, else a copy. 0 when the image is full.
  u32 rscpt1r__resolve_t1(u32 table) REQUIRES(converter_cache_lock) {
    u32 resolved = table;
    for (u32 byte = 0; byte < kByteValues; byte++) {
      const T1Entry plain = image_.t1(table)[byte];
      T1Entry entry = plain;
      if (plain.kind() == T1Entry::kCode) entry = direct_entry(plain, byte);
      if (plain.kind() == T1Entry::kLink) {
        const u32 next = rscpt1r__resolve_t1(plain.table());
        if (next == 0) return 0;
        entry = T1Entry::make(T1Entry::kLink, plain.length(), next);
      }
      if (entry == plain) continue;
      if (resolved == table) {
        resolved = rscpct1__copy_t1(table);
        if (resolved == 0) return 0;
        copies_++;
      }
      image_.t1(resolved)[byte] = entry;
    }
    return resolved;
  }

  u16 copies() const { return copies_; }

 private:
  T1Entry direct_entry(T1Entry entry, u32 index) const {
    const u32 character = entry.character();
    if (character > image_.max_enhanced_uchar) return entry;
    const T3Entry code = output_entry(image_, image_.t2(output_), character);
    u8 bytes[2];
    const u32 length = write_short_code(code, character, bytes);
    if (length == 1) return T1Entry::one_byte(bytes[0], entry.length());
    if (length == 2) return T1Entry::two_bytes(bytes[0], bytes[1], entry.length());

    const T2Entry block = image_.t2(output_)[character / kT3Characters];
    if (block.is_rule() && block.rule() != kRuleU22h && block.rule() != kRuleU22l) {
      fprintfU16(stderr, u"%3d Rulebased__t1e__to__l_out__and_break RSCPCCT2E_KIND_RULE %d\n",
                 index, block.rule());
    }
    return entry;
  }

  CacheImage& image_;
  u32 output_;
  u16 copies_ = 0;
};

const ShortcutRecord* rscpt1b__build_t1_shortcut(CacheImage& image, const rscpCObj_t& obj,
                                                 CatalogueRow& input, CatalogueRow& output)
    REQUIRES(converter_cache_lock) {
  take_save_point();
  Resolver resolver(image, obj.out_no);
  ShortcutRecord record = {.t1 = static_cast<u16>(resolver.rscpt1r__resolve_t1(obj.in_no)),
                           .next_of_input = input.first_input_shortcut,
                           .next_of_output = output.first_output_shortcut};
  std::ranges::copy(obj.incode, record.incode);
  std::ranges::copy(obj.outcode, record.outcode);
  record.tables_copied = resolver.copies();
  if (record.tables_copied != 0) {
    record.characters = input.slot(table_kind(false, true, false)).characters;
  }

  if (record.t1 == 0) report_image_full(kConverterModule, 244);
  u32 offset = 0;
  void* stored = nullptr;
  if (record.t1 == 0 || rscpa07__alloc_cache07(&record, sizeof record, &offset, &stored) != 0) {
    rscpcar__cache_alloc_rollback(true, u"overflow while copying for T1shortcut");
    return nullptr;
  }
  input.first_input_shortcut = output.first_output_shortcut = offset;
  input.input_shortcuts++;
  output.output_shortcuts++;
  return static_cast<const ShortcutRecord*>(stored);
}

}  // namespace

void use_direct_table(rscpCObj_t* obj, CatalogueRow* input, CatalogueRow* output) {
  if (!rscpt1p__t1_shortcut_possible(obj) || !rscpt1a__t1_shortcut_allowed(obj, input, output)) {
    return;
  }
  const ShortcutRecord* record = nullptr;
  if (!rscpt1f__find_t1_shortcut(obj, input, output, &record)) {
    record = rscpt1b__build_t1_shortcut(*rscpgcb_get_ccc_buffer(), *obj, *input, *output);
  }
  if (record != nullptr) rscpt1u__use_t1_shortcut(obj, input, output, &record);
}

bool rscpt1p__t1_shortcut_possible(const rscpCObj_t* obj) {
  return obj->method == VEMCCM_tab && !obj->in_ambiguous && !obj->out_ambiguous &&
         obj->enforce_f1 <= FILTER_NOT && obj->ctrlcodes == CONTROLS_TRY &&
         obj->ownCh == OWN_CHARACTERS_IGNORE;
}

bool rscpt1a__t1_shortcut_allowed(const rscpCObj_t*, const CatalogueRow* input,
                                  const CatalogueRow* output) {
  return (input->flags & output->flags & CatalogueRow::kShortcutFlag) != 0;
}

bool rscpt1f__find_t1_shortcut(const rscpCObj_t* obj, const CatalogueRow* input,
                               const CatalogueRow*, const ShortcutRecord** record) {
  u32 offset = input->first_input_shortcut;
  for (u32 i = 0; i < input->input_shortcuts; i++) {
    const auto* const listed = rscpgcb_get_ccc_buffer()->at<ShortcutRecord>(offset);
    if (std::ranges::equal(listed->outcode, obj->outcode)) {
      *record = listed;
      return true;
    }
    offset = listed->next_of_input;
  }
  return false;
}

u32 rscpt1u__use_t1_shortcut(rscpCObj_t* obj, const CatalogueRow*, const CatalogueRow*,
                             const ShortcutRecord* const* record) {
  obj->in_no = (*record)->t1;
  return 0;
}
