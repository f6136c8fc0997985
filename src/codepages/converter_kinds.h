// converter_kinds.h
// The numbers by which the engine tells families of code pages and ways of converting apart.
#pragma once

#include "platform/types.h"

// How a code page forms its characters. "h" is big-endian, "l" little-endian; "L1" is the part of
// Shift-JIS with the lead bytes 81 to 9F.
enum NlsKind : u32 {
  NLS_not = 0,  // a plain table
  NLS_EUC = 1,
  NLS_JIS = 2,
  NLS_shiftJIS = 3,
  NLS_tradiCh = 4,
  NLS_simplCh = 5,
  NLS_corea = 6,
  NLS_HK_PUA_Ch = 7,
  NLS_HK_U31_Ch = 8,
  NLS_UCS_2h = 10,
  NLS_UCS_4h = 11,
  NLS_UTF_8 = 12,
  NLS_UTF_16h = 13,
  NLS_UCS_2l = 14,
  NLS_UCS_4l = 15,
  NLS_UTF_16l = 16,
  NLS_VEM16 = 19,  // internal character numbers in 16 bits
  NLS_KWE_A = 20,  // output devices, with escapes in ASCII
  NLS_KWE_E = 21,  // the same in EBCDIC
  NLS_18030_Ch = 29,
  NLS_shiftJIS_L1 = 30,
  NLS_tradiCh_sJIS_L1 = 34,
  NLS_simplCh_sJIS_L1 = 35,
  NLS_corea_sJIS_L1 = 36,
  NLS_AsianUni = 39,  // which of the Asian kinds, the language says
};

// The mixed kinds, which share the lead bytes 81 to 9F with Shift-JIS.
constexpr bool has_shift_jis_level_1(u32 kind) {
  return kind == NLS_shiftJIS_L1 || kind == NLS_AsianUni ||
         (kind >= NLS_tradiCh_sJIS_L1 && kind <= NLS_corea_sJIS_L1);
}

// An "l_" method is its namesake, activated anew when the host's language changes. U2 is UCS-2, U6
// UTF-16, U4 UTF-32, U8 UTF-8; "sw" is the byte order opposite to the host's.
enum ConversionMethod : u32 {
  VEMCCM_unknownMeth = 0,
  VEMCCM_deactivated = 1,
  VEMCCM_direct = 2,
  VEMCCM_static = 3,
  VEMCCM_tab = 4,
  VEMCCM_l_tab = 5,
  VEMCCM_tab_mbput = 6,
  VEMCCM_l_tab_mbput = 7,
  VEMCCM_mbcopy_tab = 8,
  VEMCCM_mbconv_tab = 9,
  VEMCCM_l_mbconv_tab = 10,
  VEMCCM_mbget_tab = 11,
  VEMCCM_l_mbget_tab = 12,
  VEMCCM_tab_mbtunnel = 13,
  VEMCCM_tab_mbcopy = 14,
  VEMCCM_1B_to_1B = 15,
  VEMCCM_U2_to_U8 = 16,
  VEMCCM_U2sw_to_U8 = 17,
  VEMCCM_U8_to_U2 = 18,
  VEMCCM_U8_to_U2sw = 19,
  VEMCCM_U4_to_U8 = 20,
  VEMCCM_U4sw_to_U8 = 21,
  VEMCCM_U8_to_U4 = 22,
  VEMCCM_U8_to_U4sw = 23,
  VEMCCM_U6_to_U8 = 24,
  VEMCCM_U6sw_to_U8 = 25,
  VEMCCM_U8_to_U6 = 26,
  VEMCCM_U8_to_U6sw = 27,
  VEMCCM_U2_swap = 28,
  VEMCCM_U4_swap = 29,
  VEMCCM_mbs16_tab = 30,
  VEMCCM_l_mbs16_tab = 31,
  VEMCCM_BRUTE_A_U2B = 32,
  VEMCCM_BRUTE_A_U2L = 33,
  VEMCCM_BRUTE_U2B_A = 34,
  VEMCCM_BRUTE_U2L_A = 35,
  VEMCCM_nu16be_get_tab = 36,
  VEMCCM_l_nu16be_get_tab = 37,
  VEMCCM_nu16le_get_tab = 38,
  VEMCCM_l_nu16le_get_tab = 39,
  VEMCCM_ncu16get_tab = 40,
  VEMCCM_l_ncu16get_tab = 41,
  VEMCCM_su16get_tab = 42,
  VEMCCM_l_su16get_tab = 43,
  VEMCCM_2022_tab = 44,
  VEMCCM_mbconv_2022tab = 45,
};
constexpr u32 kConversionMethods = 46;
