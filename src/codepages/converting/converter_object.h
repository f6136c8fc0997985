// converter_object.h
// One direction of conversion between two code pages: the pages, the policies, and what activation
// derives from them. The object is plain data that belongs to its caller: it owns nothing, may be
// copied, and is used by one thread at a time.
//
//   rscpCObj_t converter;
//   rscpCInit(&converter, u"1100", u"4103", MISS_STOP, BROKEN_STOP, FILL_NEVER);
//   rscpCActivate(&converter);                                // converter_activation.h
//   rscpCConvert(&converter, &out, out_end, &in, in_end);     // conversion.h
//
// A code page is four digits without a terminator. Results are 0 or one of the RSCPE codes.
#pragma once

#include "codepages/converter_kinds.h"
#include "platform/types.h"

// ---- Policies ----------------------------------------------------------------------------------
// These four are read by every conversion, so a change takes effect at once.

// A character that the output page lacks. Activation turns "try" into "copy".
enum MissPolicy : u32 { MISS_STOP, MISS_SUBSTITUTE, MISS_TRY, MISS_COPY };
// Input that ends inside a character. "Restartable" stops too, but keeps the shift state.
enum BrokenPolicy : u32 { BROKEN_STOP, BROKEN_LIKE_MISS, BROKEN_RESTARTABLE };
// The rest of the output. "Truncate" also forgives input that does not fit if it is all blanks.
enum FillPolicy : u32 { FILL_NEVER, FILL_ZEROS, FILL_BLANKS, FILL_BLANKS_AND_TRUNCATE };
// A character that the output page marks to be dropped.
enum DropPolicy : u32 { DROP_STOP, DROP_LIKE_MISS, DROP_REMOVE, DROP_BLANK };

// These three choose tables and method, so a change takes effect at the next activation.

// Whether a byte-to-byte filter (code_page_filter.h) takes the place of the tables.
enum FilterPolicy : u32 { FILTER_NOT = 1, FILTER_ONLY, FILTER_ENFORCE, FILTER_TRY, FILTER_CUSTOM };
enum ControlCodePolicy : u32 { CONTROLS_ILLEGAL, CONTROLS_TRY };
// The engine's own characters beyond Unicode, such as icons.
enum OwnCharacterPolicy : u32 { OWN_CHARACTERS_IGNORE, OWN_CHARACTERS_TRY };

// ---- The object --------------------------------------------------------------------------------

// The blank of a code page; length 0 when it is not known.
struct rscpSpace_t {
  u8 bytes[4];
  u32 length;
};

// The sets are masks of shift pairs; the last used one is a pair's number plus 1, or 0 for none.
struct rscp2022State_t {
  u32 in_all_2022_used : 10;
  u32 in_last_2022_used : 4;
  u32 out_all_2022_used : 10;
  u32 out_last_2022_used : 4;
};

// Consecutive input codes whose output codes are consecutive too (linear_runs.h).
struct LinearRun {
  u16 first;
  u16 count;
  u16 distance;  // output minus input, modulo 2^16
};

struct rscpCObj_t {
  u32 timestamp;  // the cache's reorg_version at the last look-up; 0 forces a new one
  VEM_UC incode[4];
  VEM_UC outcode[4];
  u16 subst_code;  // the substitute as an internal character number
  u8 use_c_subst;
  u8 use_1_subst;  // not supported: activation warns
  u8 use_n_subst;  // only shown by the dump
  u8 use_1_copy;
  u8 allow_bytes;
  u32 noof_subst;
  u32 allow_columns;  // only shown by the dump
  u32 broken;         // BrokenPolicy
  u32 fill_rest;      // FillPolicy
  u8 do_filter;       // equal pages go through the tables too
  u32 enforce_f1;     // FilterPolicy
  u32 on_drop;        // DropPolicy
  u32 ctrlcodes;      // ControlCodePolicy
  u32 ownCh;          // OwnCharacterPolicy
  u32 method;         // ConversionMethod
  u8 in_set;
  u8 out_set;
  u32 in_no;   // number of the input's first T1
  u32 out_no;  // position of the output's T2
  VEM_UC ccci_langu;
  u8 ccci_explicit_langu;  // otherwise the host is asked for the language
  u32 in_major;            // NlsKind, as are the other majors
  u16 in_minor;
  u8 in_ambiguous;  // the language decides what the page really is
  u32 out_major;
  u16 out_minor;
  u32 active_major;
  u8 out_ambiguous;
  u32 langu_dep_in_major;
  rscpSpace_t in_space;
  rscpSpace_t out_space;
  u8 use_other_in;  // the tables are those of used_incode, the language's choice
  VEM_UC used_incode[4];
  u8 use_other_out;
  VEM_UC used_outcode[4];
  u32 subst_code_U4;  // the substitute as a Unicode value
  rscp2022State_t iso2022;
  u32 ccci_f1_in_7;  // position of the filter table in the cache
  LinearRun runs[2];
};

// Starts the engine if need be and answers how that went; the object is filled in either case.
// Control codes are illegal, own characters are tried, the substitute is "#".
u32 rscpCInit(rscpCObj_t* obj, const VEM_UC* incode, const VEM_UC* outcode, u32 miss, u32 broken,
              u32 fill);
// For an engine that runs: fills the object to substitute the internal character `subst` (0: "#"),
// and activates it.
u32 rscpCInitSubst(rscpCObj_t* obj, const VEM_UC* incode, const VEM_UC* outcode, u16 subst,
                   u8 use_1_subst, u8 allow_bytes, u32 errmask);
// Conversions refuse the object until it is activated again. There is nothing to release.
u32 rscpCFinish(rscpCObj_t* obj);

// Setters check nothing and answer 0. Setting a substitute turns substitution on.
u32 rscpCSetMiss(rscpCObj_t* obj, u32 miss);
u32 rscpCSetSubst(rscpCObj_t* obj, u32 character);
u32 rscpCSetSubstVEMchar(rscpCObj_t* obj, u16 vemchar);
u32 rscpCSetFill(rscpCObj_t* obj, u32 fill);
u32 rscpCSetDrop(rscpCObj_t* obj, u32 drop);
u32 rscpCSetUseF1(rscpCObj_t* obj, u32 filter_use);
u32 rscpCSetCtrlCode(rscpCObj_t* obj, u32 control_codes);
u32 rscpCSetVEMOwnChCv(rscpCObj_t* obj, u32 own_characters);
u32 rscpCSetFilter(rscpCObj_t* obj, u8 do_filter);
u32 rscpCSetLangu(rscpCObj_t* obj, VEM_UC key);
u32 rscpCUnsetLangu(rscpCObj_t* obj);
u32 rscpCResetNoofSubst(rscpCObj_t* obj);

// No program's call leads here yet.
u32 rscpCGetFill(const rscpCObj_t* obj);
u32 rscpCGetNoofSubst(const rscpCObj_t* obj);
u32 rscpCGetUseF1(const rscpCObj_t* obj);  // 0 without an object

// No program's call leads here yet.
// Four digits; "0000" unless the object is activated. The Raw forms answer in every state.
const VEM_UC* rscpCGetIncode(const rscpCObj_t* obj);
const VEM_UC* rscpCGetOutcode(const rscpCObj_t* obj);
const VEM_UC* rscpCGetIncodeRaw(const rscpCObj_t* obj);
const VEM_UC* rscpCGetOutcodeRaw(const rscpCObj_t* obj);
// DE AD 0B AD with length 0 unless the object is activated.
rscpSpace_t rscpCGetInSpace(const rscpCObj_t* obj);
rscpSpace_t rscpCGetOutSpace(const rscpCObj_t* obj);

// No program's call leads here yet.
// The shift state as one word: the four fields from bit 0 up.
u32 shift_state_word(const rscpCObj_t& obj);
// Keeps the time stamp in state[0] and the shift state in the low 28 bits of state[1]; tells later
// whether both are still the same.
u32 rscpCSave2022(const rscpCObj_t* obj, u32 state[2]);
bool rscpCSame2022(const rscpCObj_t* obj, const u32 state[2]);
