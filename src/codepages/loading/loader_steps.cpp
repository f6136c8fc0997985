#include "codepages/loading/loader_steps.h"

#include <algorithm>

#include "codepages/loading/code_page_files.h"
#include "codepages/loading/code_page_loader.h"
#include "codepages/loading/shift_rules.h"
#include "text/ascii_and_ebcdic.h"

namespace {

// Its characters go into the row's slot when it ends.
struct Step : TableLoad {
  ~Step() { row->slot(kind).characters += characters; }
  EntryMode mode(EntryMode output_mode, EntryMode input_mode) const {
    return is_output() ? output_mode : input_mode;
  }
};

}  // namespace

u32 rscpdlcp__load_codepage(u32 kind, CatalogueRow* row, const VEM_UC*, T1Entry* input,
                            T2Entry* output, u32 mask, EntryMode output_mode, EntryMode input_mode,
                            i32 depth, CopyMode copy) {
  Step step{{kind, row, input, output, mask, copy}};
  return load_page(step, step.mode(output_mode, input_mode), depth);
}

u32 rscpdlf5__load_from_f5(u32 kind, CatalogueRow* row, const VEM_UC*, T1Entry* input,
                           T2Entry* output, u32 mask, EntryMode output_mode, EntryMode input_mode,
                           i32 depth, CopyMode copy) {
  Step step{{kind, row, input, output, mask, copy}};
  return load_compiled_in_page(step, step.mode(output_mode, input_mode), depth);
}

u32 rscpdlff__load_from_file(u32 kind, CatalogueRow* row, const VEM_UC*, T1Entry* input,
                             T2Entry* output, u32 mask, EntryMode output_mode, EntryMode input_mode,
                             i32, CopyMode copy) {
  Step step{{kind, row, input, output, mask, copy}};
  return load_page_file(step, step.mode(output_mode, input_mode));
}

u32 rscpdlgs__get_segment_recursively(u32 kind, CatalogueRow* row, const VEM_UC* name,
                                      T1Entry* input, T2Entry* output, u32 mask,
                                      SegmentClass segment_class, EntryMode output_mode,
                                      EntryMode input_mode, i32 depth, CopyMode copy) {
  char narrow[kSegmentNameLength];
  rscpb7_u16_to_bytes(narrow, name, kSegmentNameLength);
  Step step{{kind, row, input, output, mask, copy}};
  return load_segment(step, {narrow, kSegmentNameLength}, segment_class,
                      step.mode(output_mode, input_mode), depth);
}

u32 rscpdlms__enter_mapping_segment(u32 kind, CatalogueRow* row, const VEM_UC*,
                                    const Segment* segment, T1Entry* input, T2Entry* output,
                                    u32 mask, EntryMode output_mode, EntryMode input_mode, i32,
                                    CopyMode copy) {
  Step step{{kind, row, input, output, mask, copy}};
  return load_mapping(step, *segment, step.mode(output_mode, input_mode));
}

u32 rscpdlrs__enter_rule_segment(u32 rule, u32 kind, CatalogueRow* row, const VEM_UC*,
                                 T1Entry* input, T2Entry* output, EntryMode output_mode,
                                 EntryMode input_mode, i32, CopyMode copy, const VEM_UC* attr1,
                                 u32 length1, const VEM_UC* attr2, u32 length2) {
  Step step{{kind, row, input, output, 0, copy}};
  return load_rule(step, rule, {attr1, length1, attr2, length2},
                   step.mode(output_mode, input_mode));
}

u32 rscpdler__enter_rule(u32 rule, u32 kind, CatalogueRow* row, const VEM_UC*, T1Entry* input,
                         T2Entry* output, EntryMode output_mode, EntryMode input_mode, i32,
                         CopyMode copy, const VEM_UC* attr1, u32 length1, const VEM_UC* attr2,
                         u32 length2) {
  Step step{{kind, row, input, output, 0, copy}};
  return load_unshifted_rule(step, rule, {attr1, length1, attr2, length2},
                             step.mode(output_mode, input_mode));
}

u32 rscpdlsb__parse_strt_back_rule(const VEM_UC* code_page, const VEM_UC* attr1, u32 length1,
                                   const VEM_UC* attr2, u32 length2, bool* unsj, bool* uneuc,
                                   ShiftPair* pair, VEM_UC* segment) {
  ShiftRule rule;
  const u32 result = parse_shift_rule(code_page, {attr1, length1, attr2, length2}, &rule);
  *unsj = rule.unsj;
  *uneuc = rule.uneuc;
  *pair = rule.pair;
  std::ranges::copy(rule.segment, segment);
  return result;
}

u32 rscpdlsp__shift_pair_of_rule(const VEM_UC* code_page, const VEM_UC* attr1, u32 length1,
                                 const VEM_UC* attr2, u32 length2, bool* unsj, bool* uneuc,
                                 ShiftPair* pair, VEM_UC* segment, u32* number) {
  const u32 result = rscpdlsb__parse_strt_back_rule(code_page, attr1, length1, attr2, length2, unsj,
                                                    uneuc, pair, segment);
  return result != 0 ? result : number_shift_pair(*pair, number);
}
