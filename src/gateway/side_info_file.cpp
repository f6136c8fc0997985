#include "gateway/side_info_file.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <string_view>
#include <utility>

#include "base/protection_keywords.h"
#include "gateway/cpic_texts.h"
#include "gateway/network_text_fields.h"
#include "gateway/program_arguments.h"
#include "platform/error_numbers.h"
#include "platform/lock.h"
#include "text/c_runtime_text16.h"
#include "text/character_classes.h"
#include "text/digits.h"
#include "text/fields.h"
#include "text/formatted_text.h"
#include "text/system_names.h"
#include "text/text16.h"
#include "text/text_case.h"
#include "text/utf8_streams.h"
#include "trace/error_record.h"

namespace {

using gateway::copy_text;
using std::u16string_view;
using namespace std::string_view_literals;

constexpr VEM_UC kTraceModule[] = u"gwxxside";
constexpr VEM_UC kComponent[] = u"VEM-GW-LIB (ReadSideInfo)";
constexpr VEM_UC kCall[] = u"ReadSideInfo";
constexpr u16string_view kEntryKey = u"DEST";
constexpr u32 kMaxLine = 255;
constexpr u32 kMaxDestination = 8;
constexpr u32 kNumberLength = 8;  // what stands as the length of a number

// ---- Lines -----------------------------------------------------------------------------------
u16string_view without_leading(u16string_view text, u16string_view units) {
  return text.substr(std::min(text.find_first_not_of(units), text.size()));
}

u16string_view without_trailing_space(u16string_view text) {
  return text.substr(0, text.find_last_not_of(u" \t\n") + 1);
}

struct Line {
  // Goes on to the file's next line that has a key, or means one of protection; false at its end.
  // A key in other letters is none, but a wish for protection counts in all.
  bool read(std::FILE* file) {
    VEM_UC text[kMaxLine + 2];
    while (read_line_of_settings(text, kMaxLine + 1, file)) {
      meant = protection_in_line(text);
      if (GwISideInfoSplit(key, value, text) == 0) key[0] = 0;
      if (strcasecmpU16(key, u"QAP_MODE") == 0 && value != u"0"sv) struprU16(key);
      if (meant != nullptr || key[0] != 0) return true;
    }
    return false;
  }
  bool is_misspelt() const { return meant != nullptr && strcasecmpU16(key, meant) != 0; }

  VEM_UC key[kMaxLine + 2];
  VEM_UC value[kMaxLine + 2];
  const VEM_UC* meant = nullptr;
};

bool is_common_key(u16string_view key);

// A value for the trace. That of an unknown key may be a password.
struct Shown {
  Shown(u16string_view key, const VEM_UC* value) : route(value), text(value) {
    if (value[0] == u'/') text = route.text;
    if (key == u"SEC_PASSWORD" || !(key == kEntryKey || is_common_key(key))) text = u"***";
  }
  cpic::HostText route;
  const VEM_UC* text;
};

// Takes the digits at the start of a text, of which there may be none.
u64 take_number(u16string_view* text) {
  constexpr u64 kBeyondAllNames = u64{1} << 48;
  u64 number = 0;
  for (; !text->empty() && text->front() >= u'0' && text->front() <= u'9'; text->remove_prefix(1)) {
    number = std::min(number * 10 + (text->front() - u'0'), kBeyondAllNames);
  }
  return number;
}

bool take(u16string_view* text, u16string_view start) {
  if (!text->starts_with(start)) return false;
  text->remove_prefix(start.size());
  return true;
}

// ---- Rows ------------------------------------------------------------------------------------
GW_SI_PARAM* find_row(GW_SI_PARAM* table, u16string_view key) {
  for (GW_SI_PARAM* row = table; row->key != nullptr; ++row) {
    if (key == row->key) return row;
  }
  return nullptr;
}

template <class Value>
Value& value_of(const GW_SI_PARAM& row) {
  return *static_cast<Value*>(row.value);
}

bool has_known_type(const GW_SI_PARAM& row) {
  if (row.type >= GW_SI_TEXT && row.type <= GW_SI_U32) return true;
  TRACE_ERROR(u"%s: unknown GW_SI_TYPE %d\n", kCall, row.type);
  return false;
}

u32 number_in(const GW_SI_PARAM& row) {
  if (row.type == GW_SI_U32) return value_of<u32>(row);
  return row.type == GW_SI_U16 ? value_of<u16>(row) : value_of<u8>(row);
}

void store_number(GW_SI_PARAM* row, u32 number) {
  if (row->type == GW_SI_U32) {
    value_of<u32>(*row) = number;
  } else if (row->type == GW_SI_U16) {
    value_of<u16>(*row) = static_cast<u16>(number);
  } else {
    value_of<u8>(*row) = static_cast<u8>(number);
  }
}

void store_text(GW_SI_PARAM* row, u16string_view text) {
  row->value_length = static_cast<u32>(text.size());
  row->capacity = std::min(row->capacity, row->value_length);
  copy_text(&value_of<VEM_UC>(*row), text.substr(0, row->capacity));
}

// `whole` is the value before it was cut, or null when it was not.
void trace_assignment(const GW_SI_PARAM& row, const VEM_UC* whole) {
  if (!trace::is_on(2)) return;
  const VEM_UC* const origin = row.from_common_part != 0 ? u" (from COMMON_PART)" : u"";
  VEM_UC number[12];
  const VEM_UC* stored = number;
  if (row.type == GW_SI_TEXT) {
    stored = &value_of<VEM_UC>(row);
  } else if (row.type == GW_SI_CHARACTER) {
    sprintfU16(number, u"%c", number_in(row));
  } else {
    sprintfU16(number, u"%d", number_in(row));
  }
  if (whole != nullptr) {
    TRACE(2, u"%s: truncated value %s from %s to %s%s\n", kCall, row.key,
          Shown(row.key, whole).text, Shown(row.key, stored).text, origin);
  }
  TRACE(2, u"%s: assign %s=%s%s\n", kCall, row.key, Shown(row.key, stored).text, origin);
}

// "01" is not 0: that would turn protection off.
u32 digit_in(u16string_view value) {
  constexpr u32 kNone = 0xFF;
  return value.size() == 1 ? u32{value[0]} - u'0' : kNone;
}

void assign(GW_SI_PARAM* row, const VEM_UC* value) {
  if (row->assigned != 0 || !has_known_type(*row)) return;
  if (row->type == GW_SI_DIGIT && value[0] == 0) return;  // as if the line were not there
  const bool is_number = row->type == GW_SI_U16 || row->type == GW_SI_U32;
  if (row->type == GW_SI_TEXT) {
    store_text(row, value);
  } else if (is_number) {
    store_number(row, static_cast<u32>(leading_number(value)));
    row->capacity = kNumberLength;
    if (row->type == GW_SI_U16) row->value_length = kNumberLength;
  } else {
    store_number(row, row->type == GW_SI_DIGIT ? digit_in(value) : value[0]);
    row->capacity = 1;
    row->value_length = static_cast<u32>(strlenU16(value));
  }
  row->assigned = 1;
  trace_assignment(*row, !is_number && row->value_length > row->capacity ? value : nullptr);
}

void inherit(GW_SI_PARAM* row, const GW_SI_PARAM& common) {
  if (row->type != common.type) {
    TRACE_ERROR(u"%s: incompatible types (%d%d) for %s\n", kCall, row->type, common.type, row->key);
    return;
  }
  const VEM_UC* whole = nullptr;
  if (row->type == GW_SI_TEXT) {
    store_text(row, &value_of<VEM_UC>(common));
    if (row->value_length > row->capacity) whole = &value_of<VEM_UC>(common);
  } else {
    store_number(row, number_in(common));
    row->capacity = common.capacity;
    row->value_length = common.value_length;
  }
  row->assigned = row->from_common_part = 1;
  trace_assignment(*row, whole);
}

// ---- COMMON_PART -----------------------------------------------------------------------------
struct CommonKey {
  u16string_view key;
  u32 capacity;
  GW_SI_TYPE type;
};

constexpr CommonKey kCommonKeys[] = {
    {u"LU", 128, GW_SI_TEXT},
    {u"TP", 64, GW_SI_TEXT},
    {u"GWHOST", 129, GW_SI_TEXT},
    {u"GWSERV", 20, GW_SI_TEXT},
    {u"QAP_PARTNERNAME", 256, GW_SI_TEXT},
    {u"QAP_MYNAME", 256, GW_SI_TEXT},
    {u"QAP_LIB", 256, GW_SI_TEXT},
    {u"QAP_MODE", 7, GW_SI_DIGIT},
    {u"QAP_QOP", 7, GW_SI_DIGIT},
    {u"QAP_ROLE", 7, GW_SI_DIGIT},
    {u"PROTOCOL", 7, GW_SI_CHARACTER},
    {u"CPIC_TRACE", 7, GW_SI_U32},
    {u"SEC_USER_ID", 10, GW_SI_TEXT},
    {u"SEC_PASSWORD", 10, GW_SI_TEXT},
    {u"SEC_TYPE", 7, GW_SI_U32},
    {u"MODE_NAME", 8, GW_SI_TEXT},
    {u"LOCAL_LU", 8, GW_SI_TEXT},
    {u"UNIQUE_SESSION_NAME", 16, GW_SI_TEXT},
    {u"KEEP_SESSION", 7, GW_SI_U32},
    {u"CONV_TYPE", 7, GW_SI_U32},
    {u"PROFILE", 64, GW_SI_TEXT},
    {u"BUFFERING", 7, GW_SI_U32},
    {u"TRACE_RAW", 7, GW_SI_U32},
    {u"TRACE_APPCHDR", 7, GW_SI_U32},
};

union CommonValue {
  VEM_UC text[257];
  u32 number;
  u8 byte;
};

constinit platform::Lock side_info_lock = {};  // held for a whole call
constinit bool common_table_built GUARDED_BY(side_info_lock) = false;
constinit GW_SI_PARAM common_table[std::size(kCommonKeys) + 1] GUARDED_BY(side_info_lock) = {};
constinit CommonValue common_values[std::size(kCommonKeys)] GUARDED_BY(side_info_lock) = {};
constinit std::FILE* open_file GUARDED_BY(side_info_lock) = nullptr;
// For messages; a longer one is cut.
constinit VEM_UC open_file_name[256] GUARDED_BY(side_info_lock) = {};

void build_common_table() REQUIRES(side_info_lock) {
  for (std::size_t i = 0; i < std::size(kCommonKeys); ++i) {
    const auto& [key, capacity, type] = kCommonKeys[i];
    common_table[i] = {key.data(), static_cast<u32>(key.size()), &common_values[i], capacity, type};
  }
}

bool is_common_key(u16string_view key) {
  return std::ranges::find(kCommonKeys, key, &CommonKey::key) != std::end(kCommonKeys);
}

// ---- The file --------------------------------------------------------------------------------
CpicError open_side_info(const VEM_UC* name) REQUIRES(side_info_lock) {
  if (open_file != nullptr) return VEM_O_K;
  if (name == nullptr) name = environment_text(u"SIDE_INFO");
  const bool is_named = name != nullptr;
  if (!is_named) name = u"sideinfo";
  copy_text(open_file_name, u16string_view(name).substr(0, std::size(open_file_name) - 1));
  open_file = open_settingsU(name, is_named);
  if (open_file == nullptr) {
    const NoSettings reason = why_no_settings(errno);
    const CpicError error = reason != NoSettings::kUnreadable ? C_NO_SIDE_INFO
                            : is_shortage(errno)              ? C_NO_MEM
                                                              : INVALID_ENVIRONMENT;
    const bool is_strangers = !is_named && reason == NoSettings::kOfAStranger;
    const VEM_UC* const advice =
        is_named ? u"" : advice_on_settings(errno, u"; SIDE_INFO may name it");
    ErrSetSys(kComponent, 1, kTraceModule, __LINE__, 0, u"failed to open file %s%s%s", error,
              nullptr, u"fopen", errno, open_file_name,
              is_strangers ? u", which belongs to another user" : u"", advice);
    return error;
  }
  TRACE(2, u"%s: file %s opened\n", kCall, open_file_name);
  return VEM_O_K;
}

void leave_side_info(bool keep_open) REQUIRES(side_info_lock) {
  if (keep_open) {
    TRACE(2, u"%s: rewind sideinfo file %s\n", kCall, open_file_name);
    std::rewind(open_file);
  } else {
    const int result = std::fclose(std::exchange(open_file, nullptr));
    TRACE(2, u"%s: close sideinfo file %s (%d)\n", kCall, open_file_name, result);
  }
}

bool find_entry(const VEM_UC* wanted) REQUIRES(side_info_lock) {
  TRACE(2, u"%s: search for destination %s\n", kCall, wanted);
  skip_byte_order_mark(open_file);
  for (Line line; line.read(open_file);) {
    TRACE(3, u"%s: %s=%s\n", kCall, line.key, Shown(line.key, line.value).text);
    if (line.key == kEntryKey && GwIDestFound(wanted, line.value)) {
      TRACE(2, u"%s: destination %s found\n", kCall, wanted);
      return true;
    }
  }
  return false;
}

CpicError refuse_misspelt(const VEM_UC* keyword, const VEM_UC* entry) {
  ErrSet(kComponent, 1, kTraceModule, __LINE__,
         u"%s in sideinfo entry %s is misspelt or lacks its '='", C_ILLEGAL_PARAMETER2, nullptr,
         keyword, entry);
  return C_ILLEGAL_PARAMETER2;
}

// Answers 0, C_NO_SIDE_INFO_ENTRY, or an error that is recorded.
CpicError read_entry(const VEM_UC* file_name, const VEM_UC* wanted, GW_SI_PARAM* table,
                     bool keep_open) REQUIRES(side_info_lock) {
  if (const CpicError error = open_side_info(file_name)) return error;
  CpicError error = find_entry(wanted) ? VEM_O_K : C_NO_SIDE_INFO_ENTRY;
  for (Line line; error == VEM_O_K && line.read(open_file) && line.key != kEntryKey;) {
    if (line.is_misspelt()) {
      error = refuse_misspelt(line.meant, wanted);
    } else if (GW_SI_PARAM* const row = find_row(table, line.key)) {
      assign(row, line.value);
    } else {
      TRACE(3, u"%s: unknown parameter %s=%s ignored\n", kCall, line.key,
            Shown(line.key, line.value).text);
    }
  }
  leave_side_info(keep_open);
  return error;
}

CpicError read_destination(const VEM_UC* file_name, const VEM_UC* destination, GW_SI_PARAM* table,
                           bool keep_open) {
  const platform::LockGuard guard(side_info_lock);
  if (!common_table_built) {
    build_common_table();
    const CpicError error = read_entry(file_name, u"COMMON_PART", common_table, keep_open);
    common_table_built = error == VEM_O_K || error == C_NO_SIDE_INFO_ENTRY;
    if (!common_table_built) return error;  // the next call tries again
    if (error != VEM_O_K) TRACE(2, u"%s: no COMMON_PART found\n", kCall);
  }

  VEM_UC wanted[kMaxDestination + 1];
  wordcpyU16(wanted, destination, kMaxDestination);
  const CpicError error = read_entry(file_name, wanted, table, keep_open);
  if (error == C_NO_SIDE_INFO_ENTRY) {
    ErrSet(kComponent, 1, kTraceModule, __LINE__, u"no sideinfo entry %-8s found", error, nullptr,
           wanted);
  }
  if (error != VEM_O_K && error != C_NO_SIDE_INFO_ENTRY) return error;

  for (GW_SI_PARAM* row = table; row->key != nullptr; ++row) {
    // Whoever goes on without an entry is protected like the others.
    if (error != VEM_O_K && !u16string_view(row->key).starts_with(u"QAP_")) continue;
    const GW_SI_PARAM* const common = find_row(common_table, row->key);
    if (row->assigned == 0 && common != nullptr && common->assigned != 0) inherit(row, *common);
  }
  return error;
}

}  // namespace

u32 ReadSideInfo(const VEM_UC* file_name, const VEM_UC* destination, GW_SI_PARAM* table,
                 u8 keep_open, u32* error) {
  if (destination == nullptr || *destination == 0) {
    ErrSet(kComponent, 1, kTraceModule, __LINE__, u"no sideinfo entry specified", C_NO_DESTINATION,
           nullptr);
    *error = C_NO_DESTINATION;
    return CM_PROGRAM_PARAMETER_CHECK;
  }
  *error = static_cast<u32>(read_destination(file_name, destination, table, keep_open != 0));
  return *error == 0 ? CM_OK : CM_PRODUCT_SPECIFIC_ERROR;
}

bool GwIDestFound(const VEM_UC* wanted, const VEM_UC* dest_value) {
  u16string_view name = wanted;
  u16string_view pattern = dest_value;
  if (name == pattern) return true;

  const u16string_view stem = name.substr(0, name.find(u'_') + 1);
  if (stem.empty() || !take(&pattern, stem) || !take(&pattern, u"[")) return false;
  name.remove_prefix(stem.size());
  const u64 number = take_number(&name);
  const u64 first = take_number(&pattern);
  if (!name.empty() || !take(&pattern, u"-")) return false;
  const u64 last = take_number(&pattern);
  if (!take(&pattern, u"]") || number < first || number > last) return false;
  TRACE(2, u"GwIDestFound: dest %s matches %s\n", wanted, dest_value);
  return true;
}

i32 GwISideInfoSplit(VEM_UC* key, VEM_UC* value, const VEM_UC* line) {
  constexpr u16string_view kValueEnds = u";#,*\"\t\n";
  const u16string_view text = line;
  const std::size_t equals = text.find(u'=');
  if (equals == text.npos || text.front() == u'#' || text.front() == u'*') return 0;

  const u16string_view name = without_leading(text.substr(0, equals), kUnseen);
  copy_text(key, name.substr(0, name.find_last_not_of(kUnseen) + 1));
  const u16string_view rest =
      without_leading(without_leading(text.substr(equals + 1), kUnseen), kValueEnds);
  copy_text(value, without_trailing_space(rest.substr(0, rest.find_first_of(kValueEnds))));
  return 1;
}

void gateway::forget_side_info() {
  const platform::LockGuard guard(side_info_lock);
  if (open_file != nullptr) std::fclose(std::exchange(open_file, nullptr));
  std::ranges::fill(common_values, CommonValue{});
  common_table_built = false;
}
