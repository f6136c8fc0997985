#include "codepages/converting/converter_object.h"

#include <algorithm>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/converter_activation.h"
#include "codepages/loading/internal_characters.h"

namespace {

constexpr VEM_UC kNoCodePage[] = u"0000";
constexpr rscpSpace_t kNoSpace = {{0xDE, 0xAD, 0x0B, 0xAD}, 0};
constexpr u32 kShiftStateBits = 0x0FFF'FFFF;

rscpCObj_t new_object(const VEM_UC* incode, const VEM_UC* outcode) {
  rscpCObj_t obj = {.subst_code = kInternalNumberSign,
                    .on_drop = DROP_LIKE_MISS,
                    .ownCh = OWN_CHARACTERS_TRY,
                    .ccci_langu = u' ',
                    .subst_code_U4 = u'#'};
  std::copy_n(incode, 4, obj.incode);
  std::copy_n(outcode, 4, obj.outcode);
  std::copy_n(kNoCodePage, 4, obj.used_incode);
  std::copy_n(kNoCodePage, 4, obj.used_outcode);
  return obj;
}

bool is_activated(const rscpCObj_t* obj) {
  return obj->method >= VEMCCM_direct && obj->method < kConversionMethods;
}

template <typename Field, typename Value>
u32 set(Field& field, Value value) {
  field = value;
  return 0;
}

}  // namespace

u32 rscpCInit(rscpCObj_t* obj, const VEM_UC* incode, const VEM_UC* outcode, u32 miss, u32 broken,
              u32 fill) {
  const u32 result = rscpi_init(kTolerateAll);
  *obj = new_object(incode, outcode);
  rscpCSetMiss(obj, miss);
  obj->broken = broken;
  obj->fill_rest = fill;
  obj->enforce_f1 = FILTER_NOT;
  return result;
}

u32 rscpCInitSubst(rscpCObj_t* obj, const VEM_UC* incode, const VEM_UC* outcode, u16 subst,
                   u8 use_1_subst, u8 allow_bytes, u32 errmask) {
  if (obj == nullptr) {
    return report_fault(kConverterModule, errmask,
                        {RSCPEINVAL, 248, u"F38", u"missing converter object address", u"0"});
  }
  *obj = new_object(incode, outcode);
  obj->use_c_subst = 1;
  if (subst != 0) rscpCSetSubstVEMchar(obj, subst);
  obj->use_1_subst = use_1_subst;
  obj->allow_bytes = allow_bytes;
  return lookup_convert_tables(obj, 1, 1, 1, errmask);
}

u32 rscpCFinish(rscpCObj_t* obj) { return set(obj->method, VEMCCM_deactivated); }

u32 rscpCSetMiss(rscpCObj_t* obj, u32 miss) {
  if (miss > MISS_COPY) return 0;
  obj->use_c_subst = miss == MISS_SUBSTITUTE || miss == MISS_TRY;
  obj->use_1_copy = miss == MISS_COPY || miss == MISS_TRY;
  obj->use_1_subst = 0;
  return 0;
}

u32 rscpCSetSubst(rscpCObj_t* obj, u32 character) {
  obj->use_c_subst = 1;
  obj->subst_code_U4 = character;
  obj->subst_code = rscputv__uchar_to_vemchar(character);
  return 0;
}

u32 rscpCSetSubstVEMchar(rscpCObj_t* obj, u16 vemchar) {
  obj->use_c_subst = 1;
  obj->subst_code = vemchar;
  obj->subst_code_U4 = rscpvtu__vemchar_to_uchar(vemchar);
  return 0;
}

u32 rscpCSetFill(rscpCObj_t* obj, u32 fill) { return set(obj->fill_rest, fill); }
u32 rscpCSetDrop(rscpCObj_t* obj, u32 drop) { return set(obj->on_drop, drop); }
u32 rscpCSetUseF1(rscpCObj_t* obj, u32 filter_use) { return set(obj->enforce_f1, filter_use); }
u32 rscpCSetCtrlCode(rscpCObj_t* obj, u32 control_codes) {
  return set(obj->ctrlcodes, control_codes);
}
u32 rscpCSetVEMOwnChCv(rscpCObj_t* obj, u32 own_characters) {
  return set(obj->ownCh, own_characters);
}
u32 rscpCSetFilter(rscpCObj_t* obj, u8 do_filter) { return set(obj->do_filter, do_filter); }

u32 rscpCSetLangu(rscpCObj_t* obj, VEM_UC key) {
  if (key != obj->ccci_langu) obj->timestamp = 0;
  obj->ccci_langu = key;
  obj->ccci_explicit_langu = 1;
  return 0;
}

u32 rscpCUnsetLangu(rscpCObj_t* obj) { return set(obj->ccci_explicit_langu, false); }
u32 rscpCResetNoofSubst(rscpCObj_t* obj) { return set(obj->noof_subst, 0u); }

u32 rscpCGetFill(const rscpCObj_t* obj) { return obj->fill_rest; }
u32 rscpCGetNoofSubst(const rscpCObj_t* obj) { return obj->noof_subst; }
u32 rscpCGetUseF1(const rscpCObj_t* obj) { return obj != nullptr ? obj->enforce_f1 : 0; }

const VEM_UC* rscpCGetIncode(const rscpCObj_t* obj) {
  return is_activated(obj) ? obj->incode : kNoCodePage;
}
const VEM_UC* rscpCGetOutcode(const rscpCObj_t* obj) {
  return is_activated(obj) ? obj->outcode : kNoCodePage;
}
const VEM_UC* rscpCGetIncodeRaw(const rscpCObj_t* obj) { return obj->incode; }
const VEM_UC* rscpCGetOutcodeRaw(const rscpCObj_t* obj) { return obj->outcode; }

rscpSpace_t rscpCGetInSpace(const rscpCObj_t* obj) {
  return is_activated(obj) ? obj->in_space : kNoSpace;
}
rscpSpace_t rscpCGetOutSpace(const rscpCObj_t* obj) {
  return is_activated(obj) ? obj->out_space : kNoSpace;
}

u32 shift_state_word(const rscpCObj_t& obj) {
  const rscp2022State_t& state = obj.iso2022;
  return state.in_all_2022_used | state.in_last_2022_used << 10 | state.out_all_2022_used << 14 |
         state.out_last_2022_used << 24;
}

u32 rscpCSave2022(const rscpCObj_t* obj, u32 state[2]) {
  state[0] = obj->timestamp;
  state[1] = (state[1] & ~kShiftStateBits) | shift_state_word(*obj);
  return 0;
}

bool rscpCSame2022(const rscpCObj_t* obj, const u32 state[2]) {
  return state[0] == obj->timestamp && (state[1] & kShiftStateBits) == shift_state_word(*obj);
}
