#include "codepages/converting/method_choice.h"

#include <bit>
#include <initializer_list>
#include <span>
#include <string_view>

namespace {

// ---- The table of pairs ------------------------------------------------------------------------

// A method, and what becomes of it when a side is ambiguous: its "l_" form, which is the next
// number, perhaps with the page that the language chooses.
struct Cell {
  enum Rule : u8 {
    kFixed,
    kRefused,
    kEqualMinors,  // else the tables
    kUtf16Input,   // the policies choose
  };
  enum Ambiguity : u8 { kIgnored, kFollowLanguage, kOtherPage };
  u8 method;
  Ambiguity input = kIgnored;
  Ambiguity output = kIgnored;
  Rule rule = kFixed;
  bool always_follows = false;  // the language, ambiguous or not
  u8 of_minor_kinds = 0;        // kUtf16Input: the method for a minor kind other than 0
};

constexpr Cell fixed(ConversionMethod method) { return {static_cast<u8>(method)}; }
constexpr Cell eq(u8 method) { return {.method = method, .rule = Cell::kEqualMinors}; }
constexpr Cell utf16(ConversionMethod plain, ConversionMethod minor, Cell::Ambiguity output) {
  return {static_cast<u8>(plain), Cell::kIgnored, output,
          Cell::kUtf16Input,      false,          static_cast<u8>(minor)};
}

// T: through the tables, M: by the multi-byte kinds, S: from internal numbers, W: T by language.
// A small i follows the language for an ambiguous input; I and O also take its page.
constexpr Cell T = fixed(VEMCCM_tab);
constexpr Cell Ti = {VEMCCM_tab, Cell::kFollowLanguage};
constexpr Cell TI = {VEMCCM_tab, Cell::kOtherPage};
constexpr Cell TO = {VEMCCM_tab, Cell::kIgnored, Cell::kOtherPage};
constexpr Cell TIO = {VEMCCM_tab, Cell::kOtherPage, Cell::kOtherPage};
constexpr Cell TiO = {VEMCCM_tab, Cell::kFollowLanguage, Cell::kOtherPage};
constexpr Cell W = fixed(VEMCCM_l_tab);
constexpr Cell WI = {.method = VEMCCM_tab, .input = Cell::kOtherPage, .always_follows = true};
constexpr Cell WO = {.method = VEMCCM_tab, .output = Cell::kOtherPage, .always_follows = true};
constexpr Cell M = fixed(VEMCCM_mbconv_tab);
constexpr Cell Mi = {VEMCCM_mbconv_tab, Cell::kFollowLanguage};
constexpr Cell Ml = fixed(VEMCCM_l_mbconv_tab);
constexpr Cell MlI = {
    .method = VEMCCM_mbconv_tab, .input = Cell::kOtherPage, .always_follows = true};
constexpr Cell Si = {VEMCCM_mbs16_tab, Cell::kFollowLanguage};
constexpr Cell Tun = fixed(VEMCCM_tab_mbtunnel);
constexpr Cell Cpy = fixed(VEMCCM_tab_mbcopy);
constexpr Cell Dir = fixed(VEMCCM_direct);
// From UTF-16, big-endian and little-endian.
constexpr Cell BO = utf16(VEMCCM_nu16be_get_tab, VEMCCM_mbget_tab, Cell::kOtherPage);
constexpr Cell B = utf16(VEMCCM_nu16be_get_tab, VEMCCM_mbget_tab, Cell::kIgnored);
constexpr Cell LO = utf16(VEMCCM_nu16le_get_tab, VEMCCM_tab, Cell::kOtherPage);
constexpr Cell L = utf16(VEMCCM_nu16le_get_tab, VEMCCM_mbget_tab, Cell::kIgnored);
constexpr Cell X = {.rule = Cell::kRefused};
constexpr Cell Z = fixed(VEMCCM_unknownMeth);

constexpr u64 kinds(std::initializer_list<u32> list) {
  u64 set = 0;
  for (const u32 kind : list) set |= u64{1} << kind;
  return set;
}

// Kinds that behave alike share a column or a row. The numbers in eq are methods, for a
// little-endian host.
// clang-format off
constexpr u64 kColumns[] = {
    kinds({0}), kinds({1}), kinds({2}), kinds({3, 30, 34, 35, 36}), kinds({4, 5, 6}), kinds({7}),
    kinds({8, 29}), kinds({10}), kinds({11}), kinds({12}), kinds({13}), kinds({14}), kinds({15}),
    kinds({16}), kinds({19}), kinds({20, 21}), kinds({39})};

struct Row {
  u64 input_kinds;
  Cell cells[std::size(kColumns)];
};
constexpr Row kRows[] = {
    // 0   EUC JIS SJIS Ch   HK   GB   UCS-2h  UCS-4h  UTF-8   UTF-16h UCS-2l  UCS-4l  UTF-16l 19   KWE 39
    {kinds({0}),
     {T,   T,  T,  T,   T,   T,   TIO, TI,     TI,     TI,     TI,     TI,     TI,     TI,     T,   T,  T}},
    {kinds({1, 20, 21}),
     {Tun, Mi, Mi, Ti,  Ti,  Ti,  TIO, W,      W,      Z,      W,      W,      W,      W,      Cpy, Ti, Ti}},
    {kinds({2}),
     {Tun, Mi, Mi, M,   Ti,  Ti,  TIO, W,      W,      Z,      W,      W,      W,      W,      Cpy, M,  M}},
    {kinds({3, 4, 5, 6, 7, 30, 34, 35, 36}),
     {T,   Mi, Mi, Ti,  Ti,  Ti,  TIO, TI,     TI,     TI,     TI,     TI,     TI,     TI,     Cpy, Ti, TiO}},
    {kinds({8, 29}),
     {TIO, TIO, TIO, TIO, TIO, TIO, TIO, TIO,  TIO,    TIO,    TIO,    TIO,    TIO,    TIO,    TIO, TIO, TIO}},
    {kinds({10}),
     {TO,  X,  T,  TO,  TO,  TO,  TIO, eq(2),  TO,     eq(17), eq(2),  eq(28), TO,     eq(28), TO,  T,  TO}},
    {kinds({11}),
     {TO,  X,  T,  TO,  TO,  TO,  TIO, TO,     eq(2),  eq(21), TO,     TO,     eq(29), TO,     TO,  T,  TO}},
    {kinds({12}),
     {TO,  X,  X,  TO,  TO,  TO,  TIO, eq(19), eq(23), eq(2),  eq(27), eq(18), eq(22), eq(26), T,   X,  WO}},
    {kinds({13}),
     {BO,  X,  T,  BO,  BO,  BO,  TIO, B,      B,      eq(25), eq(2),  B,      B,      eq(28), BO,  B,  BO}},
    {kinds({14}),
     {TO,  X,  T,  TO,  TO,  TO,  TIO, eq(28), TO,     eq(16), eq(28), eq(2),  TO,     eq(2),  TO,  T,  TO}},
    {kinds({15}),
     {TO,  X,  T,  TO,  TO,  TO,  TIO, TO,     eq(29), eq(20), TO,     TO,     eq(2),  TO,     TO,  T,  TO}},
    {kinds({16}),
     {LO,  X,  T,  LO,  LO,  LO,  TIO, LO,     LO,     eq(24), eq(28), LO,     LO,     eq(2),  LO,  L,  LO}},
    {kinds({19}),
     {T,   Mi, Mi, Mi,  Mi,  Mi,  TIO, T,      T,      Si,     T,      T,      T,      T,      Dir, Mi, Mi}},
    {kinds({39}),
     {Tun, Ml, Ml, M,   M,   MlI, TIO, WI,     WI,     WI,     WI,     WI,     WI,     WI,     Cpy, M,  M}},
};
// clang-format on

bool holds(u64 set, u32 kind) { return kind < 64 && (set >> kind & 1) != 0; }

Cell cell_of(u32 input_kind, u32 output_kind) {
  for (const Row& row : kRows) {
    if (!holds(row.input_kinds, input_kind)) continue;
    for (std::size_t column = 0; column < std::size(kColumns); column++) {
      if (holds(kColumns[column], output_kind)) return row.cells[column];
    }
  }
  return X;
}

// Twins in the two byte orders are neighbours.
u32 for_this_host(u32 method) {
  const bool has_twin = method >= VEMCCM_U2_to_U8 && method <= VEMCCM_U8_to_U6sw;
  return std::endian::native == std::endian::big && has_twin ? method ^ 1 : method;
}

u32 method_of(const Cell& cell, const rscpCObj_t& obj) {
  if (cell.rule == Cell::kEqualMinors) {
    return obj.in_minor == obj.out_minor ? for_this_host(cell.method) : VEMCCM_tab;
  }
  if (cell.rule != Cell::kUtf16Input) return cell.method;
  if (obj.in_minor != 0) return cell.of_minor_kinds;
  if (obj.ownCh != OWN_CHARACTERS_IGNORE) return VEMCCM_su16get_tab;
  return obj.ctrlcodes == CONTROLS_ILLEGAL ? u32{VEMCCM_ncu16get_tab} : cell.method;
}

// ---- The pages of the languages ----------------------------------------------------------------

struct Alternative {
  std::u16string_view family;     // the first two digits
  std::u16string_view languages;  // empty: all
  const VEM_UC* code_page;
};

constexpr VEM_UC kWestern[] = u"7DEFIKNOPSUVabci";
constexpr Alternative kOfBothSides[] = {
    {u"62", u"1", u"6240"}, {u"62", u"3", u"6250"}, {u"62", u"7Ei", u"6101"},
    {u"62", u"J", u"6280"}, {u"62", u"M", u"6230"},
};
constexpr Alternative kOfInput[] = {
    {u"61", u"456CHLQd", u"6120"}, {u"61", kWestern, u"6110"}, {u"61", u"G", u"6170"},
    {u"61", u"J", u"6101"},        {u"61", u"T", u"6190"},     {u"65", kWestern, u"6510"},
    {u"65", u"G", u"6570"},        {u"65", u"J", u"6101"},
};
constexpr Alternative kOfOutput[] = {
    {u"61", u"4567CDEFGHIJKLNOPQSUVabcdi", u"6102"},
    {u"61", u"T", u"6103"},
    {u"65", u"", u"6502"},
};

const VEM_UC* alternative_of(const VEM_UC* code_page, VEM_UC language,
                             std::span<const Alternative> of_side) {
  for (const auto list : {of_side, std::span<const Alternative>(kOfBothSides)}) {
    for (const auto& [family, languages, other] : list) {
      if (family != std::u16string_view(code_page, 2)) continue;
      if (languages.empty() || languages.find(language) != languages.npos) return other;
    }
  }
  return code_page;
}

// ---- The crude view ----------------------------------------------------------------------------

enum CrudeForm { kBytes, kBigEndian, kLittleEndian };

std::optional<CrudeForm> crude_form(const VEM_UC* code_page) {
  const std::u16string_view name(code_page, 4);
  if (name[0] == u'1' || name == u"4110") return kBytes;
  if (name < u"4100" || name > u"4105") return {};
  return name[3] % 2 == 0 ? kBigEndian : kLittleEndian;
}

}  // namespace

std::optional<MethodChoice> choose_method(const rscpCObj_t& obj) {
  const Cell cell = cell_of(obj.in_major, obj.out_major);
  if (cell.rule == Cell::kRefused) return {};
  const Cell::Ambiguity input = obj.in_ambiguous ? cell.input : Cell::kIgnored;
  const Cell::Ambiguity output = obj.out_ambiguous ? cell.output : Cell::kIgnored;

  MethodChoice choice = {method_of(cell, obj)};
  if (cell.always_follows || input != Cell::kIgnored || output != Cell::kIgnored) choice.method++;
  if (input == Cell::kOtherPage) choice.ask_language = MethodChoice::kInput;
  if (output == Cell::kOtherPage) choice.ask_language = MethodChoice::kOutput;
  return choice;
}

std::optional<u32> method_with_shift_states(u32 method) {
  if (method == VEMCCM_tab || method == VEMCCM_l_tab) return VEMCCM_2022_tab;
  if (method == VEMCCM_mbconv_tab) return VEMCCM_mbconv_2022tab;
  if (method >= VEMCCM_tab_mbput && method <= VEMCCM_tab_mbcopy) return {};
  if (method == VEMCCM_mbs16_tab || method == VEMCCM_l_mbs16_tab) return {};
  return method;
}

std::optional<u32> crude_method(const VEM_UC* incode, const VEM_UC* outcode) {
  constexpr u32 kMethods[3][3] = {
      {VEMCCM_direct, VEMCCM_BRUTE_A_U2B, VEMCCM_BRUTE_A_U2L},
      {VEMCCM_BRUTE_U2B_A, VEMCCM_direct, VEMCCM_U2_swap},
      {VEMCCM_BRUTE_U2L_A, VEMCCM_U2_swap, VEMCCM_direct},
  };
  const auto from = crude_form(incode);
  const auto to = crude_form(outcode);
  if (!from || !to) return {};
  return kMethods[*from][*to];
}

const VEM_UC* rscpaic__alt_in_codepage(const VEM_UC* code_page, VEM_UC language) {
  return alternative_of(code_page, language, kOfInput);
}

const VEM_UC* rscpaoc__alt_out_codepage(const VEM_UC* code_page, VEM_UC language) {
  return alternative_of(code_page, language, kOfOutput);
}
