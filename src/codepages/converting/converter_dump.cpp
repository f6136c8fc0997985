#include "codepages/converting/converter_dump.h"

#include <algorithm>
#include <cstring>

#include "codepages/cache/converter_cache.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/converter_object.h"
#include "codepages/engine_names.h"
#include "codepages/host_hooks.h"
#include "text/character_classes.h"
#include "text/formatted_text.h"

namespace {

class ObjectDump {
 public:
  ObjectDump(const rscpCObj_t& object, TextWriter writer, i32 level)
      : object_(object), writer_(writer), level_(level) {}

  void write() const {
    separator();
    if (level_ < 1) {
      write_line(writer_, u"| The contents of a rscpCObj_t is privat.");
      return separator();
    }
    if (level_ >= 2) {
      write_line(writer_, u"|timestamp           %lu", object_.timestamp);
      separator();
    }
    for (const auto part :
         {&ObjectDump::method, &ObjectDump::input, &ObjectDump::output, &ObjectDump::policies}) {
      (this->*part)();
      separator();
    }
  }

 private:
  void separator() const { write_line(writer_, u"---------------------"); }
  void text(const VEM_UC* name, const VEM_UC* value) const {
    write_line(writer_, u"|%-20s%s", name, value);
  }
  void number(const VEM_UC* name, u32 value) const {
    write_line(writer_, u"|%-20s%ld", name, value);
  }
  void flag(const VEM_UC* name, u32 value) const { text(name, value != 0 ? u"TRUE" : u"false"); }
  void page(const VEM_UC* name, const VEM_UC* digits) const {
    write_line(writer_, u"|%-20s%4.4s", name, digits);
  }

  void kind(const VEM_UC* name, u32 value) const {
    number(name, value);
    if (level_ >= 3) text(u"", rscpnkn__nls_kind_name(value));
  }

  void blank(const VEM_UC* name, const rscpSpace_t& space) const {
    if (level_ >= 4)
      write_line(writer_, u"|%-20s(%d) %02x %02x %02x %02x", name, space.length, space.bytes[0],
                 space.bytes[1], space.bytes[2], space.bytes[3]);
  }

  void shift_state(const VEM_UC* short_name, u32 all_used, u32 last_used) const {
    if (level_ >= 2) {
      write_line(writer_, u"|all_2022_used       %02X", all_used);
      number(u"last_2022_used", last_used);
    } else if (all_used != 0) {
      number(short_name, last_used);
    }
  }

  void method() const {
    text(u"method", rscpmn__method_name(object_.method));
    if (level_ >= 3 || object_.ccci_f1_in_7 != 0) number(u"ccci_f1_in_7", object_.ccci_f1_in_7);
    if (level_ >= 3 || object_.ccci_explicit_langu) {
      flag(u"ccci_explicit_langu", object_.ccci_explicit_langu);
      write_line(writer_, u"|ccci_langu          %-1.1s", &object_.ccci_langu);
    }
  }

  void input() const {
    page(u"incode", object_.incode);
    if (level_ >= 2) {
      flag(u"in_set", object_.in_set);
      number(u"in_no", object_.in_no);
      kind(u"in_major", object_.in_major);
      number(u"in_minor", object_.in_minor);
      number(u"in_ambiguous", object_.in_ambiguous);
      kind(u"active_major", object_.active_major);
      kind(u"langu_dep_in_major", object_.langu_dep_in_major);
      flag(u"use_other_in", object_.use_other_in);
      page(u"used_incode", object_.used_incode);
    }
    blank(u"in_space", object_.in_space);
    shift_state(u"in_last_2022_used", object_.iso2022.in_all_2022_used,
                object_.iso2022.in_last_2022_used);
  }

  void output() const {
    page(u"outcode", object_.outcode);
    if (level_ >= 2) {
      flag(u"out_set", object_.out_set);
      number(u"out_no", object_.out_no);
      kind(u"out_major", object_.out_major);
      number(u"out_minor", object_.out_minor);
      number(u"out_ambiguous", object_.out_ambiguous);
      flag(u"use_other_out", object_.use_other_out);
      page(u"used_outcode", object_.used_outcode);
    }
    blank(u"out_space", object_.out_space);
    shift_state(u"out_last_2022_used", object_.iso2022.out_all_2022_used,
                object_.iso2022.out_last_2022_used);
  }

  void policies() const {
    number(u"subst_code", object_.subst_code);
    write_line(writer_, u"|subst_code_U4       %lu", object_.subst_code_U4);
    flag(u"use_c_subst", object_.use_c_subst);
    if (level_ >= 3) {
      flag(u"use_1_subst", object_.use_1_subst);
      flag(u"use_n_subst", object_.use_n_subst);
    }
    flag(u"use_1_copy", object_.use_1_copy);
    flag(u"allow_bytes", object_.allow_bytes);
    flag(u"allow_columns", object_.allow_columns);
    write_line(writer_, u"|noof_subst          %lu", object_.noof_subst);
    text(u"broken", rscpbpn__broken_policy_name(object_.broken));
    text(u"fill_rest", rscpfpn__fill_policy_name(object_.fill_rest));
    flag(u"do_filter", object_.do_filter);
    text(u"enforce_f1", rscpufn__use_f1_policy_name(object_.enforce_f1));
    text(u"on_drop", rscpdpn__drop_policy_name(object_.on_drop));
    text(u"ctrlcodes", rscpccn__ctrl_code_policy_name(object_.ctrlcodes));
    text(u"ownCh", rscpocn__own_char_policy_name(object_.ownCh));
  }

  const rscpCObj_t& object_;
  TextWriter writer_;
  i32 level_;
};

u32 big_endian(const u8* bytes, i32 count) {
  u32 value = 0;
  for (i32 i = 0; i < count; ++i) value = value << 8 | bytes[i];
  return value;
}

// The numbers come from people and from tables that may be damaged: each look answers false, and
// reads nothing, when they lead outside the image.
class TableDump {
 public:
  TableDump(const CacheImage& image, TextWriter writer) : image_(image), writer_(writer) {}

  bool write(i32 mode, const u8* data) const {
    switch (mode) {
      case kLookT1Entry:
        return t1_entry(big_endian(data, 2), big_endian(data + 2, 2));
      case kLookWideT1Entry:
        return t1_entry(big_endian(data, 4), big_endian(data + 4, 2));
      case kLookT2Entry:
        return t2_entry(big_endian(data, 4), big_endian(data + 4, 3));
      case kLookT3Entry:
        return t3_entry(big_endian(data, 4), data[6] % kT3Characters);
      case kLookT2:
        return t2(big_endian(data, 4));
      case kLookT3:
        return t3(big_endian(data, 4));
      case kLookLimits:
        return limits();
      case kLookWholeImage:
        return whole_image();
      default:
        return false;
    }
  }

 private:
  template <typename Entry>
  const Entry* entry_at(u64 table, u32 index, u32 count = 1) const {
    const u64 offset = table + u64{index} * sizeof(Entry);
    if (offset % alignof(Entry) != 0 || offset + count * sizeof(Entry) > image_.length)
      return nullptr;
    return image_.at<Entry>(static_cast<u32>(offset));
  }

  bool limits() const {
    write_line(writer_, u"max.VEM char.no=%ld", image_.max_vem_code);
    write_line(writer_, u"max.  U char.no=%ld", image_.max_enhanced_uchar);
    return true;
  }

  bool t1_entry(u32 number, u32 index) const {
    static constexpr const VEM_UC* kKinds[] = {u"ERROR",  u"code",    u"next tab", u"rule",
                                               u"1 byte", u"2 bytes", u"ERROR",    u"ERROR"};
    const T1Entry* const entry = entry_at<T1Entry>(u64{number} * kT1Size, index);
    if (!entry) return false;
    const bool is_rule = entry->kind() == T1Entry::kRule;
    const u32 value = is_rule ? entry->rule() : entry->character();
    const FaultText place(index < kT1EndOfInput    ? u"[%02x]"
                          : index == kT1EndOfInput ? u"[tr]"
                                                   : u"[0x%x]",
                          index);
    write_line(writer_, u"T1[%d]%s= %-8.8s %7d =%8x  %-8.8s %-12.12s", number, place.c_str(),
               kKinds[entry->kind()], value, value,
               is_rule ? FaultText(u"attr=%2d", entry->attribute()).c_str() : u"",
               entry->length() != 0 ? FaultText(u"len=%ld", entry->length()).c_str() : u"");
    return true;
  }

  void t2_line(const VEM_UC* place, u32 block, T2Entry entry) const {
    const FaultText start(u"%s   /* %s */ =", place, rscpt2r__t2_range_text(block));
    if (entry.is_table()) {
      write_line(writer_, u"%s T3 index 0x%04x", start.c_str(), entry.table());
    } else if (entry.is_rule()) {
      write_line(writer_, entry.attribute() != 0 ? u"%s %s   (%3d) a=%3d" : u"%s %s   (%3d)",
                 start.c_str(), rscporn__out_rule_name(entry.rule()), entry.rule(),
                 entry.attribute());
    } else {
      write_line(writer_, u"%s *sorry:          (%04lx)", start.c_str(), entry.bits);
    }
  }

  bool t2_entry(u32 position, u32 character) const {
    const u32 block = character / kT3Characters;
    const T2Entry* const entry = entry_at<T2Entry>(position, block);
    if (entry) t2_line(FaultText(u"T2[%lu][%d]", position, character), block, *entry);
    return entry != nullptr;
  }

  // Of a run of empty blocks only the first and the last are shown.
  bool t2(u32 position) const {
    const u32 blocks = image_.max_enhanced_uchar / kT3Characters + 1;
    const T2Entry* const entries = entry_at<T2Entry>(position, 0, blocks);
    if (!entries) return false;
    const auto empty = [&](u32 block) { return block < blocks && entries[block].bits == 0; };
    for (u32 block = 0; block < blocks; ++block) {
      const FaultText place(u"T2[%lu][%3d*128]", position, block);
      if (!empty(block) || !empty(block - 1)) {
        t2_line(place, block, entries[block]);
        if (entries[block].is_table() && !t3(entries[block].table())) return false;
      } else if (!empty(block + 1)) {
        write_line(writer_, u"%s   /* %s */ = *sorry' ", place.c_str(),
                   rscpt2r__t2_range_text(block));
      } else if (!empty(block - 2)) {
        write_line(writer_, u"T2[%lu][ ...                                *sorry|", position);
      }
    }
    return true;
  }

  bool t3_entry(u32 number, u32 index) const {
    const T3Entry* const entry = entry_at<T3Entry>(u64{number} * kT3Size, index);
    if (!entry) return false;
    const FaultText place(u"T3[%lu][x+%3d]=", number, index);
    if (entry->is_rule()) {
      write_line(writer_, u"%s           Rule %d  (0x%04x)", place.c_str(), entry->rule(),
                 entry->attribute());
      return true;
    }
    const u8 inline_bytes[] = {entry->byte(0), entry->byte(1), entry->byte(2)};
    const u32 length = entry->length();
    if (length == 0) {
      write_line(writer_, u"%s  (!)   00/%02x %02x %02x", place.c_str(), inline_bytes[0],
                 inline_bytes[1], inline_bytes[2]);
      return true;
    }
    const u8* const code = length <= T3Entry::kLongestInline
                               ? inline_bytes
                               : entry_at<u8>(entry->long_code(), 0, length);
    if (!code) return false;
    constexpr u32 kShown = 5;
    VEM_UC bytes[3 * kShown + 1];
    for (u32 i = 0; i < std::min(length, kShown); ++i) sprintfU16(bytes + 3 * i, u" %02x", code[i]);
    if (length < kShown) {
      write_line(writer_, u"%s          %s", place.c_str(), bytes);
    } else {
      write_line(writer_, u"%s (len=%3d)%s...", place.c_str(), length, bytes);
    }
    return true;
  }

  bool t3(u32 number) const {
    for (u32 index = 0; index < kT3Characters; ++index)
      if (!t3_entry(number, index)) return false;
    return true;
  }

  bool whole_image() const {
    constexpr u32 kBytes = 16;
    bool in_zeros = false;
    for (u32 offset = 0; offset + kBytes <= image_.length; offset += kBytes) {
      const u8* const bytes = image_.at(offset);
      const bool zeros = std::count(bytes, bytes + kBytes, 0) == kBytes;
      if (zeros && !in_zeros) write_line(writer_, u"...");
      in_zeros = zeros;
      if (zeros) continue;
      VEM_UC digits[3 * kBytes + 1];
      for (u32 i = 0; i < kBytes; ++i) sprintfU16(digits + 3 * i, u"%02X ", bytes[i]);
      VEM_UC units[kBytes / 2];
      std::memcpy(units, bytes, kBytes);
      std::ranges::replace_if(units, [](VEM_UC unit) { return !isprintU16(unit); }, u'.');
      write_line(writer_, u"%6X %s|%.8s|", offset, digits, units);
    }
    return true;
  }

  const CacheImage& image_;
  TextWriter writer_;
};

}  // namespace

void rscpcod_dump_object(const rscpCObj_t* obj, TextWriter writer, i32 level) {
  ObjectDump(*obj, writer, level).write();
}

u32 rscpls__look_single(i32 mode, const u8* data, TextWriter writer, u32 tolerated) {
  TracedCall trace(u"rscpls__look_single");
  const CacheLock lock;
  const CacheImage* const image = rscpgcb_get_ccc_buffer();
  if (image && TableDump(*image, writer).write(mode, data)) return trace.leave(0);
  return trace.leave(
      report_fault(u"rscpc", tolerated, {RSCPEINTERN, 78, u"F44", u"illegal parameter"}));
}

void rscpnim__not_implemented(const VEM_UC* name) {
  fprintfU16(stderr, u"Not implemented: \"%s\"\n", name);
  std::fflush(stderr);
}
