#include "codepages/converting/converter_activation.h"

#include <algorithm>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "codepages/cache/converter_cache.h"
#include "codepages/code_page_filter.h"
#include "codepages/converter_errors.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/direct_tables.h"
#include "codepages/converting/linear_runs.h"
#include "codepages/converting/method_choice.h"
#include "codepages/engine_names.h"
#include "codepages/host_hooks.h"
#include "codepages/loading/code_page_loader.h"
#include "codepages/loading/internal_characters.h"
#include "codepages/log_lines.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kUtf8Page[] = u"4110";
constexpr u32 kFilterSize = 256;

constinit bool guess_is_told GUARDED_BY(converter_cache_lock) = false;  // once a process

std::u16string_view page(const VEM_UC* digits) { return {digits, 4}; }

// ---- One side ----------------------------------------------------------------------------------

// A page that cannot be loaded is reported as such once, and from then on as unknown. But the next
// time there may be room for it, or its page file.
u32 load_tables(const rscpCObj_t& obj, bool output, const VEM_UC* code_page, CatalogueRow** row,
                u32* table, u32 errmask) REQUIRES(converter_cache_lock) {
  CatalogueRow* const found = rscpgcb_get_ccc_buffer()->find_row(code_page);
  const u32 kind =
      table_kind(output, obj.ctrlcodes != CONTROLS_ILLEGAL, obj.ownCh != OWN_CHARACTERS_IGNORE);
  const bool is_loaded = found != nullptr && found->slot(kind).table != 0;
  if (found == nullptr || (!is_loaded && (found->flags & CatalogueRow::kUnusableFlag) != 0)) {
    const FaultText text(u"%s character code \"%*.*s\" unknown", output ? u"out" : u"in", 4, 4,
                         code_page);
    return report_fault(kConverterModule, errmask,
                        {RSCPENOCONV, output ? 37 : 22, u"F43", text, page(code_page)});
  }
  if (!is_loaded) {
    if (const u32 result = rscplcc__load_control_codes(kind, found)) {
      const bool may_pass = result == RSCPETOOLONG || found->flags & CatalogueRow::kMissingFlag;
      if (!may_pass) found->flags |= CatalogueRow::kUnusableFlag;
      return result;
    }
  }
  *row = found;
  *table = found->slot(kind).table;
  return 0;
}

u32 kind_in_language(u32 kind, VEM_UC language) {
  if (kind != NLS_AsianUni) return kind;
  switch (language) {
    case u'J':
      return NLS_shiftJIS;
    case u'M':
      return NLS_tradiCh_sJIS_L1;
    case u'1':
      return NLS_simplCh_sJIS_L1;
    case u'3':
      return NLS_corea_sJIS_L1;
    default:
      return kind;
  }
}

void forget_input(rscpCObj_t& obj) {
  obj.in_set = obj.use_other_in = obj.in_ambiguous = 0;
  obj.in_no = obj.in_major = obj.langu_dep_in_major = obj.in_space.length = 0;
  obj.in_minor = 0;
}

void forget_output(rscpCObj_t& obj) {
  obj.out_set = obj.use_other_out = obj.out_ambiguous = 0;
  obj.out_no = obj.out_major = obj.out_space.length = 0;
  obj.out_minor = 0;
  std::ranges::fill(obj.used_outcode, u'0');
}

// ---- Filters -----------------------------------------------------------------------------------

struct Filter {
  enum Use { kNone, kCopy, kTable };
  Use use = kNone;
  const u8* table = nullptr;
  const VEM_UC* name = nullptr;
};

Filter filter_for(const rscpCObj_t& obj) {
  Filter filter;
  if (obj.enforce_f1 < FILTER_ONLY || obj.enforce_f1 > FILTER_CUSTOM) return filter;
  // The filter takes UTF-8 for 7-bit text.
  if (page(obj.incode) == kUtf8Page || page(obj.outcode) == kUtf8Page) return filter;
  const bool unification = obj.enforce_f1 <= FILTER_ENFORCE;
  switch (rscpfcp_check_codepage_pair(obj.incode, obj.outcode, &filter.table, &filter.name,
                                      unification)) {
    case kFilterNoTranslation:
    case kFilterNotCompatible:  // Callers rely on: such text is copied
    case kFilterSimilar:
    case kFilterUnified:
      filter.use = Filter::kCopy;
      break;
    case kFilterTable:
    case kFilterTable + kFilterSimilar:
    case kFilterTable + kFilterUnified:
      filter.use = Filter::kTable;
      break;
  }
  return filter;
}

// ---- The part under the lock -------------------------------------------------------------------

class Lookup {
 public:
  Lookup(rscpCObj_t& obj, bool input, bool output, u32 errmask)
      : obj_(obj), input_(input), output_(output), errmask_(errmask) {}

  u32 run(const Filter& filter) REQUIRES(converter_cache_lock) {
    if (const u32 result = make_cache_ready(36, 87, errmask_)) return result;
    rscpnca_note_cache_address();
    image().lookups++;
    image().was_overflow = 0;

    const auto attempt = [&]() UNCHECKED_LOCKING {
      return filter.use == Filter::kTable ? load(filter) : load_pages();
    };
    u32 result = attempt();
    if (result == RSCPETOOLONG) {
      result = rscpict3_invalidate_convert_tables(nullptr, 0, *overflow_, -1, errmask_);
      if (result == 0) result = make_cache_ready(36, 87, errmask_);
      if (result == 0) result = attempt();
    }
    if (result == 0) obj_.timestamp = image().reorg_version;
    return result;
  }

 private:
  static CacheImage& image() REQUIRES(converter_cache_lock) { return *rscpgcb_get_ccc_buffer(); }

  u32 load(const Filter& filter) REQUIRES(converter_cache_lock) {
    const u64 hash = rscpf1h__f1_table_hash(filter.name);
    const std::span loaded(image().filters, image().loaded_f1_count);
    const std::size_t index = std::ranges::find(loaded, hash, &LoadedFilter::hash) - loaded.begin();
    if (index == std::size(image().filters)) {
      overflow_.emplace(u"Too many F1 tabs. Loading %s.", filter.name);
      return RSCPETOOLONG;
    }
    LoadedFilter& entry = image().filters[index];
    if (index == loaded.size()) {
      void* stored = nullptr;
      if (rscpa07__alloc_cache07(filter.table, kFilterSize, &entry.table, &stored) != 0) {
        overflow_.emplace(u"Overflow. Loading F1 tab %s.", filter.name);
        return RSCPETOOLONG;
      }
      entry.hash = hash;
      image().loaded_f1_count++;
    }
    obj_.method = VEMCCM_1B_to_1B;
    obj_.ccci_f1_in_7 = entry.table;
    return 0;
  }

  u32 load_pages() REQUIRES(converter_cache_lock) {
    if (const u32 result = load_sides()) return result;
    const bool both = input_ && output_;
    if (both) settle_miss_policy();
    const u32 result = both ? decide_method() : 0;
    const bool is_guess =
        obj_.in_major == NLS_VEM16 || (obj_.in_major == NLS_not && image().mbc_in_sbcs);
    if (is_guess && !std::exchange(guess_is_told, true)) {
      write_line(write_log_line, u"rscpc(%d): No h_last_NLS_to_4000. I have to guess %s", __LINE__,
                 rscpnkn__nls_kind_name(obj_.in_major));
    }
    obj_.active_major = obj_.in_major;
    if (both && result == 0) {
      use_direct_table(&obj_, input_row_, output_row_);
      find_linear_runs(&obj_, image());
    }
    return result;
  }

  // One time stamp vouches for both sides, so a side that was not asked for is loaded again too
  // when its tables are those of an earlier image.
  u32 load_sides() REQUIRES(converter_cache_lock) {
    const bool stale = !image().serves(obj_.timestamp);
    if (input_ || (stale && obj_.in_no != 0)) {
      const VEM_UC* const used = obj_.use_other_in ? obj_.used_incode : obj_.incode;
      const u32 result = rscplic__load_in_codepage(&obj_, used, &input_row_, errmask_);
      if (result != 0) return failed(result, obj_.incode, used, u"input");
    }
    if (output_ || (stale && obj_.out_no != 0)) {
      if (obj_.use_1_subst) {
        write_line(rscpgtw_get_text_writer(2), u"rscpCObj_t-->ccci_use_1_subst ignored.");
      }
      const VEM_UC* const used = obj_.use_other_out ? obj_.used_outcode : obj_.outcode;
      const u32 result = rscploc__load_out_codepage(&obj_, used, &output_row_, errmask_);
      if (result != 0) return failed(result, obj_.outcode, used, u"output");
    }
    return 0;
  }

  u32 failed(u32 result, const VEM_UC* named, const VEM_UC* used, const VEM_UC* side) {
    if (used == named) {
      overflow_.emplace(u"Overflow. Loading %4.4s for %s.", named, side);
    } else {
      overflow_.emplace(u"Overflow. Loading %4.4s(%4.4s) for %s.", named, used, side);
    }
    return result;
  }

  void settle_miss_policy() {
    if (obj_.use_1_copy && (obj_.use_c_subst || obj_.use_1_subst)) {
      report_fault(kConverterModule, errmask_,
                   {RSCPENOCONV, 92, u"F1B", u"Either subst or 1_copy"});
      obj_.use_c_subst = obj_.use_1_subst = 0;
    }
    if (obj_.use_c_subst && obj_.subst_code == 0) obj_.subst_code = kInternalNumberSign;
  }

  // The method is that of the pages as they were named, also when the language takes others.
  u32 decide_method() REQUIRES(converter_cache_lock) {
    for (;;) {
      const std::optional<MethodChoice> choice = choose_method(obj_);
      if (!choice) return refuse_pair(126, u"code page '%*.*s'->'%*.*s' unsupported pair %s->%s");
      if (!first_method_) first_method_ = choice->method;
      if (!takes_other_page(choice->ask_language)) break;
      if (const u32 result = load_sides()) return result;
    }
    const std::optional<u32> method =
        obj_.iso2022.in_all_2022_used ? method_with_shift_states(*first_method_) : first_method_;
    if (!method)
      return refuse_pair(252, u"'%*.*s'->'%*.*s': %s->%s cannot combine %s with ISO-2022");
    obj_.method = *method;
    return 0;
  }

  bool takes_other_page(MethodChoice::Side side) {
    const auto take = [](const VEM_UC* other, const VEM_UC* named, VEM_UC* used, u8& use_other) {
      if (page(other) == page(use_other ? used : named)) return false;
      std::copy_n(other, 4, used);
      use_other = 1;
      return true;
    };
    if (side == MethodChoice::kInput) {
      return take(rscpaic__alt_in_codepage(obj_.incode, obj_.ccci_langu), obj_.incode,
                  obj_.used_incode, obj_.use_other_in);
    }
    return side == MethodChoice::kOutput &&
           take(rscpaoc__alt_out_codepage(obj_.outcode, obj_.ccci_langu), obj_.outcode,
                obj_.used_outcode, obj_.use_other_out);
  }

  u32 refuse_pair(i32 location, const VEM_UC* format) const {
    const auto filled = [&](const VEM_UC* text) {
      return FaultText(text, 4, 4, obj_.incode, 4, 4, obj_.outcode,
                       rscpnkn__nls_kind_name(obj_.in_major),
                       rscpnkn__nls_kind_name(obj_.out_major),
                       rscpmn__method_name(first_method_.value_or(VEMCCM_unknownMeth)));
    };
    return report_fault(
        kConverterModule, errmask_,
        {RSCPENOCONV, location, u"CPR", filled(format), filled(u"%*.*s&%*.*s&%s&%s&")});
  }

  rscpCObj_t& obj_;
  const bool input_;
  const bool output_;
  const u32 errmask_;
  CatalogueRow* input_row_ = nullptr;
  CatalogueRow* output_row_ = nullptr;
  std::optional<u32> first_method_;
  std::optional<FaultText> overflow_;  // what was being loaded when the room ran out
};

// ---- The whole ---------------------------------------------------------------------------------

bool takes_crude_method(rscpCObj_t& obj) {
  if (!rscpsmc__shortcut_many_converters()) return false;
  const std::optional<u32> method = crude_method(obj.incode, obj.outcode);
  if (!method) return false;
  obj.method = *method;
  fprintfU16(stderr, u"rscpc: %4.4s->%4.4s: VEMCCM_%s\n", obj.incode, obj.outcode,
             rscpmn__method_name(obj.method));
  return true;
}

u32 look_up(rscpCObj_t& obj, bool reset, bool input, bool output, u32 errmask) {
  if (errmask != kTolerateAll) {
    fprintfU16(stderr, u"rscpc(%d): p_errmask = %lx / h_errmask = %lx ?\n", __LINE__, errmask,
               kTolerateAll);
  }
  if (!input && !output) {
    return report_fault(kConverterModule, errmask,
                        {RSCPEINVAL, 115, u"CP9", u"use rscpcpe_code_page_exists",
                         u"rscpcpe_code_page_exists", u"lookup_convert_tables"});
  }
  if (reset || input) forget_input(obj);
  if (reset || output) forget_output(obj);
  if (reset) {
    obj.active_major = 0;
    if (!obj.ccci_explicit_langu) obj.ccci_langu = 0;
  }

  const bool both = input && output;
  if (both && !obj.do_filter && page(obj.incode) == page(obj.outcode)) {
    obj.method = VEMCCM_direct;
    return 0;
  }
  if (cache_state() != kCacheInitialised && cache_state() != kCacheWrongVersion) {
    return report_cache_not_initialised(36, errmask);
  }
  if (!obj.ccci_explicit_langu) rscpHooks.logon_language(&obj.ccci_langu);
  if (both && takes_crude_method(obj)) return 0;

  const Filter filter = both ? filter_for(obj) : Filter{};
  if (filter.use == Filter::kCopy) {
    obj.method = VEMCCM_direct;
    return 0;
  }
  if (both && filter.use == Filter::kNone && obj.enforce_f1 == FILTER_ONLY) {
    const FaultText pair(u"%*.*s&%*.*s&%s&%s&", 4, 4, obj.incode, 4, 4, obj.outcode, u"F1", u"F1");
    return report_fault(kConverterModule, errmask,
                        {RSCPEINVAL, 181, u"CPR", u"F1 cannot handle pair", pair});
  }
  CacheLock lock;
  return Lookup(obj, input, output, errmask).run(filter);
}

void trace_entry(const rscpCObj_t& obj, TraceCookie* cookie) {
  const FaultText miss(obj.use_c_subst ? u"s(%06X)" : u".", obj.subst_code_U4);
  const FaultText text(
      u"%4.4s->%4.4s/%s%c%c%c%c%c%c", obj.incode, obj.outcode, miss.c_str(),
      *rscpbpn__broken_policy_name(obj.broken), *rscpdpn__drop_policy_name(obj.on_drop),
      *rscpufn__use_f1_policy_name(obj.enforce_f1), *rscpccn__ctrl_code_policy_name(obj.ctrlcodes),
      *rscpocn__own_char_policy_name(obj.ownCh), *rscpfpn__fill_policy_name(obj.fill_rest));
  rscpHooks.trace_enter(u"lookup_convert_tables", -1, text, -1, cookie);
}

}  // namespace

u32 rscpCActivate(rscpCObj_t* obj) { return lookup_convert_tables(obj, 1, 1, 1, kTolerateAll); }

u32 rscpCLookup(rscpCObj_t* obj, u8 reset, u8 input, u8 output, u32 errmask) {
  return lookup_convert_tables(obj, reset, input, output, errmask);
}

u32 lookup_convert_tables(rscpCObj_t* obj, u8 reset, u8 input, u8 output, u32 errmask) {
  if (obj == nullptr) {
    return report_fault(kConverterModule, errmask,
                        {RSCPEINVAL, 248, u"F38", u"missing converter object address", u"0"});
  }
  TraceCookie cookie = 0;
  if (host_traces()) trace_entry(*obj, &cookie);
  const u32 result = look_up(*obj, reset, input, output, errmask);
  // What was loaded before a failure may belong to another image than the time stamp says.
  if (result != 0) obj->timestamp = 0;
  if (host_traces()) rscpHooks.trace_leave(result, nullptr, 0, &cookie);
  return result;
}

u32 rscplic__load_in_codepage(rscpCObj_t* obj, const VEM_UC* code_page, CatalogueRow** row,
                              u32 errmask) {
  if (const u32 result = load_tables(*obj, false, code_page, row, &obj->in_no, errmask)) {
    return result;
  }
  const CatalogueRow& found = **row;
  obj->in_set = 1;
  obj->in_major = found.major;
  obj->in_minor = found.minor;
  if (!obj->use_other_in) obj->in_ambiguous = found.piled;
  obj->langu_dep_in_major = kind_in_language(found.major, obj->ccci_langu);
  obj->in_space = space_of(found);
  obj->iso2022.in_all_2022_used = found.flags & CatalogueRow::kShiftPairFlags;
  obj->iso2022.in_last_2022_used = 0;
  obj->method = VEMCCM_unknownMeth;
  return 0;
}

u32 rscploc__load_out_codepage(rscpCObj_t* obj, const VEM_UC* code_page, CatalogueRow** row,
                               u32 errmask) {
  if (const u32 result = load_tables(*obj, true, code_page, row, &obj->out_no, errmask)) {
    return result;
  }
  const CatalogueRow& found = **row;
  obj->out_set = 1;
  obj->out_major = page(code_page) == u"4000" ? u32{NLS_VEM16} : found.major;
  obj->out_minor = found.minor;
  if (!obj->use_other_out) obj->out_ambiguous = found.piled;
  obj->out_space = space_of(found);
  obj->iso2022.out_all_2022_used = found.flags & CatalogueRow::kShiftPairFlags;
  obj->iso2022.out_last_2022_used = 0;
  obj->method = VEMCCM_unknownMeth;
  return 0;
}

u64 rscpf1h__f1_table_hash(const VEM_UC* name) {
  u64 hash = 0xCBF29CE484222325;  // FNV-1a
  for (; *name != 0; name++) hash = (hash ^ *name) * 0x100000001B3;
  return hash;
}
