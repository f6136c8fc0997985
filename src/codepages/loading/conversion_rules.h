// conversion_rules.h
// Turns a rule segment, which says that a whole repertoire is encoded in some way, into table
// entries: Unicode forms and icons here, ranges in range_rules.h, shifted states in shift_rules.h.
//
// Results are 0 or the first error. A character that has its entry already is no error.
#pragma once

#include "codepages/loading/table_load.h"

// The two texts of a rule, each cut to its 20 units.
class RuleAttributes {
 public:
  static constexpr std::size_t kLongest = 20;
  explicit RuleAttributes(const SegmentRule& rule);
  RuleAttributes(const VEM_UC* attr1, u32 length1, const VEM_UC* attr2, u32 length2);
  std::u16string_view first() const { return joined().substr(0, first_length_); }
  std::u16string_view second() const { return joined().substr(first_length_); }
  std::u16string_view joined() const { return {units_, length_}; }

 private:
  template <typename Text>
  void join(Text first, Text second);

  VEM_UC units_[2 * kLongest];
  std::size_t first_length_;
  std::size_t length_;
};

u32 load_rule(TableLoad& load, u32 kind, const RuleAttributes& attributes, EntryMode mode)
    REQUIRES(converter_cache_lock);

// All but the shift rules. A kind that is not known enters nothing.
u32 load_unshifted_rule(TableLoad& load, u32 kind, const RuleAttributes& attributes, EntryMode mode)
    REQUIRES(converter_cache_lock);

// One output rule for the characters first..last, as far as they have no entry yet.
u32 enter_output_rule_for_range(TableLoad& load, u32 first, u32 last, u32 rule, u32 attribute)
    REQUIRES(converter_cache_lock);

// Both texts of a rule as hexadecimal numbers.
void rscpdlhx__parse_two_hex(const VEM_UC* attr1, u32 length1, const VEM_UC* attr2, u32 length2,
                             u32* first, u32* second);
// The number in a text like "U+20AC"; the prefix may be missing.
u32 rscpdlhu__hex_of_u_notation(const VEM_UC* text, u32 length);
