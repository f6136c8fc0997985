#include "core/text_conversion.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/converting/character_output.h"
#include "codepages/converting/conversion.h"
#include "codepages/converting/converter_activation.h"
#include "codepages/log_lines.h"
#include "core/error_file.h"
#include "core/thread_block.h"
#include "tables/raise.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "trace/trace.h"

// What a converter has been set up for.
struct ConverterKey {
  CodePage from_page;
  CodePage to_page;
  u32 subst_char;  // 0 without substitution
  bool subst_on;

  bool operator==(const ConverterKey&) const = default;
};

struct ZopConverterSlot {
  bool in_use;
  ConverterKey key;
  rscpCObj_t converter;
};

struct ConverterCache {
  static constexpr i32 kSlots = 12;
  ZopConverterSlot slots[kSlots];
  i32 next;         // the slot to give up when all are in use
  KeptBuffer work;  // for long texts that are converted in place
};

namespace {

constexpr VEM_UC kTraceModule[] = u"oxcnvrscp";
constexpr VEM_UC kName[] = u"rscpConvert";

constinit std::atomic<decltype(&ox_cnvstr_rscp)> conversion_hook = nullptr;
thread_local constinit bool lacked_memory = false;

// One conversion, with the lengths as they were given.
struct Job {
  ConverterKey key;
  const u8* in;
  i32 in_len;
  u8* out;
  i32 room;
  u32 dump_allowed;
  i32 slot = -1;
};

// An operation of the engine and its answer.
struct EngineStep {
  const VEM_UC* name;
  u32 code;  // 0: it was never begun for want of memory
};

// The engine has no code of its own for that, but a message.
bool lacks_memory(EngineStep step) {
  const rscpErrStack_t& errors = rscptd_thread_data()->errors;
  return step.code == 0 ||
         std::any_of(errors.entries, errors.entries + errors.kept(), [](const rscpErrEntry_t& e) {
           return TextView(e.tsl01, std::size(e.tsl01)) == u"F33";
         });
}

// ---- Reports -----------------------------------------------------------------------------------

bool engine_traces_conversions() {
  u32 level = 0;
  return trace::is_on(1) && rscpgi_get_info(kOptionTraceConversions, &level) == 0 && level > 0;
}

// The two lines that every long report has.
struct JobText {
  JobText(const Job& job, EngineStep step) {
    snprintfTruncU16(units, std::size(units),
                     u"from=%.4s adr=%p len=%d. to=%.4s adr=%p len=%d\n"
                     u"ignore=%d replchar=U+%04X. rscpRC=%d op=%s slot=%d",
                     job.key.from_page.data(), job.in, job.in_len, job.key.to_page.data(), job.out,
                     job.room, i32{job.key.subst_on}, job.key.subst_char, step.code, step.name,
                     job.slot);
  }
  VEM_UC units[200];
};

ConversionCode engine_failure(const Job& job, EngineStep step, ZopConverterSlot* slot) {
  if (slot != nullptr) slot->in_use = false;
  lacked_memory = lacks_memory(step);
  TRACE_ERROR(u"%s rc=%d .\n%s\n", kName, CNVSTR_ABORT, JobText(job, step).units);
  return CNVSTR_ABORT;
}

void trace_unfinished(const Job& job, ConversionCode result, u32 engine_code, i32 consumed) {
  static constexpr const VEM_UC* kResultNames[] = {u"", u"CNVSTR_NOTCONV", u"CNVSTR_OVERFLOW",
                                                   u"CNVSTR_BROKEN"};
  constexpr i32 kLongestDump = 1030;
  const bool fault_of_input = result != CNVSTR_OVERFLOW;
  if (fault_of_input) {
    TRACE(1, u"%s %s %.4s to %.4s\nat %#x in buffer adr=%p len=%d=%#x:\n", kName,
          kResultNames[result], job.key.from_page.data(), job.key.to_page.data(), consumed, job.in,
          job.in_len, job.in_len);
    ox_cnvrscp_dump_data(job.in, job.in_len, job.dump_allowed, kLongestDump);
  }
  TRACE(fault_of_input ? 2 : 1,
        u"%s returns with Error %d(%s):\n%s.\nReturn values: inputIndex=%#x\n", kName, result,
        kResultNames[result], JobText(job, {u"Convert", engine_code}).units, consumed);
}

// ---- The arguments -----------------------------------------------------------------------------

bool is_code_page(const VEM_UC* page) {
  return std::all_of(page, page + 4, [](VEM_UC unit) { return unit >= u'0' && unit <= u'9'; });
}

// The first condition that they break, or null.
const VEM_UC* broken_condition(i32 in_len, i32 out_len, const VEM_UC* from, const VEM_UC* to) {
  if (in_len < 0 || out_len < 0) return u"(*in_len >= 0) && (*out_len >= 0)";
  if (in_len > 0 && out_len == 0) return u"(*in_len == 0) || (*out_len > 0)";
  if (from == nullptr) return u"from_page";
  if (to == nullptr) return u"to_page";
  if (!is_code_page(from)) {
    return u"isdigitU(from_page[0])&&isdigitU(from_page[1])&&"
           u"isdigitU(from_page[2])&&isdigitU(from_page[3])";
  }
  if (!is_code_page(to)) {
    return u"isdigitU(to_page[0])&&isdigitU(to_page[1])&&isdigitU(to_page[2])&&isdigitU(to_page[3]"
           u")";
  }
  return nullptr;
}

// ---- The thread's converters -------------------------------------------------------------------

ConverterCache* cache_of(ZopThreadGlobals* block) {
  if (block == nullptr) return nullptr;
  if (block->converters == nullptr) block->converters = new (std::nothrow) ConverterCache{};
  return block->converters;
}

ZopConverterSlot* find_slot(ConverterCache& cache, const ConverterKey& key) {
  for (ZopConverterSlot& slot : cache.slots) {
    if (slot.in_use && slot.key == key) return &slot;
  }
  return nullptr;
}

ZopConverterSlot& vacant_slot(ConverterCache& cache) {
  for (ZopConverterSlot& slot : cache.slots) {
    if (!slot.in_use) return slot;
  }
  ZopConverterSlot& given_up = cache.slots[cache.next];
  cache.next = (cache.next + 1) % ConverterCache::kSlots;
  rscpCFinish(&given_up.converter);
  given_up.in_use = false;
  return given_up;
}

// The engine's setters cannot fail.
EngineStep activate(rscpCObj_t* converter, const ConverterKey& key) {
  const u32 started = rscpCInit(converter, key.from_page.data(), key.to_page.data(),
                                key.subst_on ? MISS_SUBSTITUTE : MISS_STOP,
                                key.subst_on ? BROKEN_LIKE_MISS : BROKEN_STOP, FILL_NEVER);
  if (started != 0) return {u"Init", started};
  if (key.subst_on) rscpCSetSubst(converter, key.subst_char);
  rscpCSetCtrlCode(converter, CONTROLS_TRY);
  rscpCSetVEMOwnChCv(converter, OWN_CHARACTERS_IGNORE);
  return {u"Activate", rscpCActivate(converter)};
}

// Tries it on a copy, since writing a character may leave a converter in another shift state.
bool can_substitute(rscpCObj_t converter, const ConverterKey& key) {
  u8 bytes[32];
  u8* out = bytes;
  const u32 code = rscpCEncodeU4(&converter, &out, std::end(bytes), key.subst_char);
  if (code == 0) return true;
  TRACE(2, u"%s Subst.char U+%04X not convertible to target code page %.4s. EncodeU4rc=%d\n", kName,
        key.subst_char, key.to_page.data(), code);
  return false;
}

ConversionCode set_up(ZopConverterSlot& slot, const Job& job) {
  const EngineStep step = activate(&slot.converter, job.key);
  if (step.code != 0) return engine_failure(job, step, &slot);
  if (job.key.subst_on && !can_substitute(slot.converter, job.key)) {
    rscpCFinish(&slot.converter);
    return CNVSTR_BAD_SUBSTITUTE;
  }
  slot.key = job.key;
  slot.in_use = true;
  if (engine_traces_conversions()) ox_cnvrscp_dump_cache(kName, thread_block::current);
  return CNVSTR_OK;
}

// ---- Converting --------------------------------------------------------------------------------

bool overlaps(const Job& job) {
  return std::less()(job.in, job.out + job.room) &&
         std::less<const u8*>()(job.out, job.in + job.in_len);
}

ConversionCode result_of(u32 engine_code) {
  switch (engine_code) {
    case 0:
      return CNVSTR_OK;
    case RSCPETOOLONG:
      return CNVSTR_OVERFLOW;
    case RSCPEUNIQ:
      return CNVSTR_BROKEN;
    case RSCPENOCONV:
      return CNVSTR_NOTCONV;
    default:
      return CNVSTR_ABORT;
  }
}

ConversionCode convert(ConverterCache& cache, const Job& job, i32* consumed, i32* produced) {
  ZopConverterSlot& slot = cache.slots[job.slot];
  alignas(8) u8 small_area[4096];
  u8* area = job.out;
  if (overlaps(job)) {
    const auto room = static_cast<u32>(job.room);
    area = room <= sizeof small_area ? small_area : cache.work.with_room(room);
    if (area == nullptr) return engine_failure(job, {u"Convert_malloc", 0}, &slot);
  }

  const u8* in = job.in;
  u8* out = area;
  const u32 code = rscpCConvert(&slot.converter, &out, area + job.room, &in, job.in + job.in_len);
  *consumed = static_cast<i32>(in - job.in);
  *produced = static_cast<i32>(out - area);

  const ConversionCode result = result_of(code);
  if (result == CNVSTR_ABORT) return engine_failure(job, {u"Convert", code}, &slot);
  if (result != CNVSTR_OK && engine_traces_conversions()) {
    trace_unfinished(job, result, code, *consumed);
  }
  if (area != job.out && is_converted(result)) std::copy(area, out, job.out);
  return result;
}

}  // namespace

ConversionCode ox_cnvstrFull(const void* in, i32* in_len, const VEM_UC* from_page, void* out,
                             i32* out_len, const VEM_UC* to_page, u32 substitution, u32 substitute,
                             u32 dump_allowed, const VEM_UC** error_key) {
  const auto hook = conversion_hook.load(std::memory_order_acquire);
  if (hook == nullptr) OX_RAISE(u"RUNT_ILLEGAL_SWITCH");
  return hook(in, in_len, from_page, out, out_len, to_page, substitution, substitute, dump_allowed,
              error_key);
}

bool ox_cnvstr_lacked_memory() { return lacked_memory; }

void ox_cnvrscp_init() {
  thread_block::clean_up = ox_cnvrscp_thread_free;
  set_log_writer(
      [](const VEM_UC* text, i32 length) { zop_error_printf(0, u"%.*s\n", length, text); });
  conversion_hook = ox_cnvstr_rscp;
}

ConversionCode ox_cnvstr_rscp(const void* in, i32* in_len, const VEM_UC* from_page, void* out,
                              i32* out_len, const VEM_UC* to_page, u32 substitution, u32 substitute,
                              u32 dump_allowed, const VEM_UC** error_key) {
  if (const VEM_UC* condition = broken_condition(*in_len, *out_len, from_page, to_page)) {
    TRACE_ERROR(u"Abort rc=CNVSTR_CALLERROR. Caller presented invalid parameters:\n");
    TRACE_ERROR(u"Assert failed: %s\n", condition);
    return CNVSTR_CALLERROR;
  }
  if (error_key != nullptr) *error_key = nullptr;
  const bool subst_on = substitution != 0;
  constexpr u32 kFirstNoncharacter = 0xFFFE;
  if (subst_on && substitute >= kFirstNoncharacter) {
    TRACE_ERROR(u"%s. SubstChar illegal: U+%04X %.4s %.4s.\n", kName, substitute, from_page,
                to_page);
    return CNVSTR_CALLERROR;
  }
  if (*in_len == 0) {
    *out_len = 0;
    return CNVSTR_OK;
  }

  Job job = {
      .key = {code_page_of(from_page), code_page_of(to_page), subst_on ? substitute : 0, subst_on},
      .in = static_cast<const u8*>(in),
      .in_len = *in_len,
      .out = static_cast<u8*>(out),
      .room = *out_len,
      .dump_allowed = dump_allowed};
  ConverterCache* const cache = cache_of(zop_get_globals());
  if (cache == nullptr) return engine_failure(job, {u"Convert_malloc", 0}, nullptr);

  const SecretConversion secrecy(dump_allowed != kDumpAllowed);
  ZopConverterSlot* slot = find_slot(*cache, job.key);
  if (slot == nullptr) slot = &vacant_slot(*cache);
  job.slot = static_cast<i32>(slot - cache->slots);
  if (!slot->in_use) {
    if (const ConversionCode failure = set_up(*slot, job)) return failure;
  }
  return convert(*cache, job, in_len, out_len);
}

void ox_cnvrscp_thread_free(ZopThreadGlobals* block) {
  if (block == nullptr) {
    TRACE_ERROR(u"Internal assertion failed\n");
    return;
  }
  ConverterCache* const cache = std::exchange(block->converters, nullptr);
  if (cache == nullptr) return;
  for (ZopConverterSlot& slot : cache->slots) {
    if (slot.in_use) rscpCFinish(&slot.converter);
  }
  cache->work.release();
  delete cache;
}

void ox_cnvrscp_dump_cache(const VEM_UC* caller, const ZopThreadGlobals* block) {
  if (!trace::is_on(1)) return;
  const ConverterCache* const cache = block->converters;
  const trace::LineBracket bracket(1);
  DpTrc(
      DpTrcHandle,
      u"%s: Dump of Cached Converter Handles:\nThread=%p. RoundRobin=%d.         (info!NO!error)\n",
      caller, block, cache != nullptr ? cache->next : 0);
  for (i32 i = 0; cache != nullptr && i < ConverterCache::kSlots; ++i) {
    if (!cache->slots[i].in_use) continue;
    const ConverterKey& key = cache->slots[i].key;
    VEM_UC on_miss[32] = u"stop.\n";
    if (key.subst_on) sprintfU16(on_miss, u"substitute U+%04X.\n", key.subst_char);
    DpTrc(DpTrcHandle, u" %2d. %.4s %.4s. %s", i, key.from_page.data(), key.to_page.data(),
          on_miss);
  }
}

void ox_cnvrscp_dump_data(const void* bytes, i32 length, u32 dump_allowed, i32 limit) {
  if (!trace::is_on(1)) return;
  const trace::LineBracket bracket(1);
  if (length > limit) {
    return DpTrc(DpTrcHandle, u"Dump suppressed: data(%d) larger than limit(%d).\n", length, limit);
  }
  if (dump_allowed != kDumpAllowed) {
    return DpTrc(DpTrcHandle, u"Dump suppressed: by caller (e.g. due to sensitive data).\n");
  }
  DpTrc(DpTrcHandle, u"     Dump * %p * %d %#x\n", bytes, length, length);
  constexpr i32 kBytesInLine = 28;
  for (i32 start = 0; start < length; start += kBytesInLine) {
    VEM_UC line[80];
    VEM_UC* end = line + sprintfU16(line, u"%04x", start);
    for (i32 i = start; i < std::min(length, start + kBytesInLine); ++i) {
      end += sprintfU16(end, u"%s%02x", i % 4 == 0 ? u" " : u"", static_cast<const u8*>(bytes)[i]);
    }
    DpTrc(DpTrcHandle, u"%s\n", line);
  }
}
