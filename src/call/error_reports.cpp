#include "call/error_reports.h"

#include "call/structure_conversion.h"
#include "core/last_error.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "tables/tagged_storage.h"
#include "text/formatted_text.h"

namespace {

constexpr i32 kNothingKnown = 1;
constexpr TextView kStatusStart = u"EXCEPTION ";

template <std::size_t N, class... A>
void print(VEM_UC (&field)[N], Format<A...> format, A... arguments) {
  snprintfTruncU16(field, N, format, arguments...);
}

template <std::size_t N>
TextView stored_text(const VEM_UC (&field)[N], u8 length) {
  return text_within(field, std::min<std::size_t>(length, N));
}

// The class and number of a text in the partner's table of messages, in place of that text.
bool names_table_entry(TextView key, TextView message) {
  return key.size() == 5 && message.size() == 11;
}

void describe_exception(ZOP_ERROR_INFO_EX& info, const ZOP_ERROR_INFO& raised) {
  const TextView status = text_of(raised.status);
  const bool is_system = status.starts_with(u"EXCEPTION SYSTEM");
  info.group = is_system ? ZOP_ERROR_SYSTEM_FAILURE : ZOP_ERROR_APPLICATION_EXCEPTION;

  TextView key = text_of(raised.key);
  if (!is_system && names_table_entry(key, text_of(raised.message))) {
    print(info.message, u"See VEM table T100, message class %.2s, entry %.3s for details",
          raised.key, raised.key + 2);
    return print(info.key, u"ERROR %s", raised.key);
  }
  if (key.empty()) key = status;
  if (key.starts_with(kStatusStart)) key = up_to_blank(key.substr(kStatusStart.size()));
  if (key.starts_with(u"SYSTEM_FAILURE")) key = zop_error_group_key(ZOP_ERROR_SYSTEM_FAILURE);
  set_text(info.key, key);
  set_text(info.message, text_of(raised.message));
}

i32 report_exception(ZOP_ERROR_INFO_EX& info) {
  ZOP_ERROR_INFO raised = {};
  if (zop_exception_text(&raised) != 0) {
    zop_fill_error(info, ZOP_ERROR_SYSTEM_FAILURE,
                   u"See ZOP trace file or VEM system log for more details");
    return kNothingKnown;
  }
  describe_exception(info, raised);
  return 0;
}

const VEM_UC* find_damage() {
  if (rstg_check(kRstgLibraryArea) != 0) return u"RSTG_DEFECT";
  return zop_check_guard_words() != 0 ? u"OX_F_AREA_DEFECT" : nullptr;
}

}  // namespace

i32 zop_exception_text(ZOP_ERROR_INFO* info) {
  const ZopThreadGlobals* const thread = zop_get_globals();
  if (thread == nullptr) return kNothingKnown;
  const ExceptionInfo& last = thread->exception_info;
  const TextView message = stored_text(last.message, last.message_length);
  const TextView key = stored_text(last.key, last.key_length);
  const TextView name = stored_text(last.name, last.name_length);
  if (!message.empty()) set_text(info->message, message);
  if (!key.empty()) set_text(info->key, key);
  if (!name.empty()) {
    print(info->status, u"EXCEPTION %.*s RAISED", static_cast<int>(name.size()), name.data());
  }
  return message.empty() && key.empty() && name.empty() ? kNothingKnown : 0;
}

void zop_fill_error(ZOP_ERROR_INFO_EX& info, u32 group, TextView message) {
  info.group = group;
  set_text(info.key, zop_error_group_key(group));
  set_text(info.message, message);
}

int32_t ZopLastErrorU(ZOP_ERROR_INFO* error) {
  if (error == nullptr) return kNothingKnown;
  i32 result = zop_get_error_info(error, kClearLastError);
  if (result != 0) result = zop_exception_text(error);
  if (result != 0) {
    *error = {.key = u"zop system error raised",
              .message = u"for more information: see tracefile dev_zop"};
  }
  for (VEM_UC* const field : {error->key, error->status, error->message, error->intstat}) {
    if (field[0] == u' ') field[0] = 0;
  }
  return result;
}

int32_t ZopLastErrorExU(ZOP_ERROR_INFO_EX* error) {
  if (error == nullptr) return kNothingKnown;
  const bool traced = zop_traces_all();
  if (traced) zop_trace_puts(u"\n>>>>ZopLastErrorEx\n");
  i32 result = zop_get_error_info_ex(error, kClearLastError);
  if (result != 0) result = report_exception(*error);
  if (error->message[0] == 0) set_text(error->message, text_of(error->key));
  if (traced) zop_trace_puts(u"\n<* ZopLastErrorEx *>\n");
  return result;
}

int32_t ZopHealthCheckU(ZOP_ERROR_INFO_EX* error) {
  const VEM_UC* const damage = find_damage();
  if (damage == nullptr) {
    if (error != nullptr) *error = {};
    return 0;
  }
  if (error != nullptr) zop_fill_error(*error, ZOP_ERROR_PROGRAM, damage);
  zop_error_printf(0, u"%s %s\n", u"ZopHealthCheck", damage);
  return 1;
}
