#include "api/ini_destinations.h"

#include <cerrno>
#include <span>

#include "api/connect_log.h"
#include "api/connect_string.h"
#include "api/failure_message.h"
#include "api/front_end_route.h"
#include "api/message_servers.h"
#include "base/protection_keywords.h"
#include "core/environment_cache.h"
#include "core/gateway_services.h"
#include "platform/error_numbers.h"
#include "platform/files.h"
#include "text/c_runtime_text16.h"
#include "text/character_classes.h"
#include "text/system_names.h"
#include "text/text_case.h"

namespace {

constexpr VEM_UC kFileName[] = u"vemzop.ini";
constexpr TextView kBlanks = u" \t";

// ---- The keys ----------------------------------------------------------------------------------
struct Value {
  explicit operator bool() const { return text[0] != u' '; }  // given, though perhaps empty
  TextView or_else(TextView other) const { return *this ? text : other; }
  VEM_UC letter() const { return text[0]; }
  // Of a number, behind which a remark may stand.
  TextView first_word() const {
    return TextView(text).substr(0, TextView(text).find_first_of(kBlanks));
  }

  VEM_UC text[IniLines::kLongestLine + 1] = u" ";
};

struct Section {
  const VEM_UC* name;
  Value type, progid, gwhost, gwserv, ashost, sysnr, y5name, mshost, group, tphost, tpname;
  Value trace, oxil_debug, use_dirodi, grt_data, pcs, icce, cfit;
  Value qap_mode, qap_qop, qap_myname, qap_partnername, qap_lib;

  // What cannot be heeded as it stands.
  const VEM_UC* cut = nullptr;       // a key whose value has more than a line's length
  const VEM_UC* misspelt = nullptr;  // a keyword of protection

  // Callers rely on: also by an empty value.
  bool is_protected() const { return qap_mode && qap_mode.first_word() != u"0"; }
};

struct Key {
  TextView name;
  Value Section::*value;
  const VEM_UC* when_missing = nullptr;
};
constexpr Key kKeys[] = {
    {u"TYPE", &Section::type},
    {u"QAP_MODE", &Section::qap_mode},
    {u"QAP_QOP", &Section::qap_qop},
    {u"QAP_MYNAME", &Section::qap_myname},
    {u"QAP_PARTNERNAME", &Section::qap_partnername},
    {u"QAP_LIB", &Section::qap_lib},
    {u"PROGID", &Section::progid},
    {u"GWHOST", &Section::gwhost, u"VEM gateway host name 'GWHOST=' not found"},
    {u"GWSERV", &Section::gwserv, u"VEM Gateway service 'GWSERV=' not found"},
    {u"ASHOST", &Section::ashost, u"Host name of an application server 'ASHOST=' not found"},
    {u"SYSNR", &Section::sysnr, u"Y/5 system number 'SYSNR=' not found"},
    {u"Y5NAME", &Section::y5name},
    {u"MSHOST", &Section::mshost},
    {u"GROUP", &Section::group},
    {u"TPHOST", &Section::tphost, u"TP host name 'TPHOST=' not found"},
    {u"TPNAME", &Section::tpname, u"TP name 'TPNAME=' not found"},
    {u"ZOP_TRACE", &Section::trace},
    {u"OXIL_DEBUG", &Section::oxil_debug},
    {u"USE_DIRODI", &Section::use_dirodi},
    {u"GRT_DATA", &Section::grt_data},
    {u"PCS", &Section::pcs},
    {u"ICCE", &Section::icce},
    {u"CFIT", &Section::cfit},
};
constexpr std::span<const Key> kAllKeys = kKeys, kKeysOfProtection = kAllKeys.first(6);
static_assert(kKeysOfProtection.back().name == u"QAP_LIB");  // with TYPE they stand first

bool require(const Section& section, std::initializer_list<Value Section::*> values) {
  for (const auto value : values) {
    if (section.*value) continue;
    return fail_with(u"%s", std::ranges::find(kKeys, value, &Key::value)->when_missing);
  }
  return true;
}

// ---- Reading a section -------------------------------------------------------------------------
void cut_trailing_blanks(VEM_UC* text) { text[TextView(text).find_last_not_of(kBlanks) + 1] = 0; }

// Leaves the key in the line, in upper case, and answers the value, both without blanks around
// them. Null for a line without '='. Callers rely on: a value of blanks alone counts as not given.
const VEM_UC* split_off_value(VEM_UC* line) {
  const std::size_t at = TextView(line).find(u'=');
  if (at == TextView::npos) return nullptr;
  line[at] = 0;
  cut_trailing_blanks(line);
  struprU16(line);
  const VEM_UC* value = line + at + 1;
  const bool is_empty = *value == 0;
  cut_trailing_blanks(line + at + 1);
  while (*value != 0 && kBlanks.find(*value) != kBlanks.npos) ++value;
  return *value != 0 || is_empty ? value : u" ";
}

bool starts_section(TextView key, const VEM_UC* value) { return value && key == u"DEST"; }

bool find_section(IniLines& lines, TextView name) {
  while (VEM_UC* line = lines.next()) {
    const VEM_UC* value = split_off_value(line);
    if (!starts_section(line, value)) continue;
    if (value == name) return true;
  }
  return false;
}

void store(Section& section, const Key& key, const VEM_UC* text) {
  Value& value = section.*key.value;
  value = {};
  if (text[0] != u' ') zop_ini_copy_trimmed(value.text, text, IniLines::kLongestLine);
}

// Up to the next section or the end. False when this comes before any line.
bool read_values(IniLines& lines, std::span<const Key> keys, Section& section, VEMIsHandle* log) {
  bool any = false;
  for (VEM_UC* line; (line = lines.next()); any = true) {
    const VEM_UC* const meant = protection_in_line(line);
    const VEM_UC* const value = split_off_value(line);
    if (starts_section(line, value)) return true;
    const auto key = std::ranges::find(keys, TextView(line), &Key::name);
    const bool is_known = value && key != keys.end();
    if (value) {
      zop_log_pair(line, value, log, is_known);
    } else {
      zop_log_write(u"...", log, u" ");  // perhaps a password whose '=' is missing
    }
    if (is_known) {
      store(section, *key, value);
      if (lines.is_cut()) section.cut = key->name.data();
    } else if (meant) {
      section.misspelt = meant;
    }
  }
  return any;
}

bool check_lines(const Section& section) {
  if (section.cut) return refuse_long_name(section.cut);
  return !section.misspelt ||
         fail_with(u"%s of destination '%s' is misspelt, indented or lacks its '='",
                   section.misspelt, section.name);
}

// What the environment names may be the file or its directory.
bool open_file(IniLines& lines, const VEM_UC* configured) {
  if (!configured) return lines.open(kFileName, false);
  // A folder that may only be searched cannot be opened.
  if (platform::file_kind(system_path(configured).c_str()) != platform::FileKind::kDirectory) {
    return lines.open(configured);
  }
  VEM_UC path[4200];  // of the longest directory that a system opens, too
  snprintfTruncU16(path, std::size(path), u"%s/%s", configured, kFileName);
  return lines.open(path);
}

bool refuse_file(const VEM_UC* configured) {
  const int error = errno;
  if (configured) return fail_with(u"Open file '%s' failed: '%s'", configured, strerrorU(error));
  const bool is_strangers = why_no_settings(error) == NoSettings::kOfAStranger;
  return fail_with(u"Open file '%s' failed: '%s%s'", kFileName,
                   is_strangers ? u"It belongs to another user" : strerrorU(error),
                   advice_on_settings(error, u"; ZOP_INI may name it"));
}

bool read_section(Section& section, VEMIsHandle* log) {
  const VEM_UC* const configured = zop_getenv(u"ZOP_INI");
  if (configured) zop_log_write(u" Read environment variable ZOP_INI", log, u"\n");
  const VEM_UC* const file = configured ? configured : kFileName;
  IniLines lines;
  if (!open_file(lines, configured)) return refuse_file(configured);
  if (!find_section(lines, section.name)) {
    return fail_with(u"Destination '%s' not found in '%s'", section.name, file);
  }
  zop_log_write(u" Got following contents from vemzop.ini:", log, u"\n   DEST=");
  zop_log_write(section.name, log, u" ");
  if (!read_values(lines, kAllKeys, section, log)) {
    return fail_with(u"Read ZOP_INI-file '%s' failed", file);
  }
  zop_log_write(u"\n", log, nullptr);
  return check_lines(section);
}

// ---- What a section means ----------------------------------------------------------------------
ProtectionWish wish_of(const Section& section) {
  return {section.is_protected(), quality_in(section.qap_qop.first_word()), section.qap_lib.text,
          section.qap_myname.text, section.qap_partnername.text};
}

// With what is asked for beside the section.
template <class Record>
bool take_wishes(const Section& section, const ProtectionWish& asked, Record& record) {
  MissingNames missing = {u"QAP library 'QAP_LIB=' not found", nullptr};
  if (!kServes<Record>) {  // Callers rely on: the first spelling.
    missing.partner_name =
        u"QAP Partner Name 'QAP_PATNERNAME=' not found; the keyword is QAP_PARTNERNAME=";
  }
  const bool names_any = !asked.library.empty() || !asked.partner_name.empty();
  if (names_any && !asked.is_asked_for) {
    missing.hint = u"; what stands beside the destination counts only with QAP_MODE=1";
  }
  ProtectionWish wish = wish_of(section);
  return add_wish(wish, asked, kServes<Record>) && take_protection(wish, missing, record);
}

template <class Record>
bool take_gateway(Section& section, ZopOpenInfo& info, Record& record) {
  if (!require(section, {&Section::gwhost, &Section::gwserv})) return false;
  set_text(record.gateway_host, section.gwhost.text);
  return take_padded_name(info.gateway_service, section.gwserv.text, u"GWSERV");
}

TextView program_id(const Section& section) { return section.progid.or_else(section.name); }

bool take_registered(Section& section, ZopOpenInfo& info, ZopOpenOptions& options) {
  set_text(options.host, program_id(section));
  return take_gateway(section, info, options);
}

bool take_started(Section& section, ZopOpenInfo& info, ZopOpenOptions& options) {
  set_text(options.host, section.tpname.text);
  return take_gateway(section, info, options) &&
         require(section, {&Section::tphost, &Section::tpname}) &&
         take_padded_name(info.tp_host, section.tphost.text, u"TPHOST");
}

bool take_application_server(Section& section, ZopOpenInfo& info, ZopOpenOptions& options) {
  if (!require(section, {&Section::ashost, &Section::sysnr})) return false;
  const i32 number = system_number_in(section.sysnr.first_word());
  if (!take_system_number(number, info.system_number)) return false;
  const GatewayServiceName service(number, section.is_protected());
  set_text(options.host, section.ashost.text);
  set_text(options.gateway_host, section.gwhost.or_else(section.ashost.text));
  return take_padded_name(info.gateway_service, section.gwserv.or_else(service.text), u"GWSERV");
}

bool take_logon_group(Section& section, ZopOpenInfo& info, ZopOpenOptions& options) {
  if (section.mshost) {
    set_text(options.host, section.mshost.text);
  } else {
    if (!section.y5name) set_text(section.y5name.text, {});
    if (zop_resolve_system_name(section.y5name.text, options.host) != 0) return false;
  }
  // Callers rely on: the name of a destination is cut here.
  set_padded(info.system_name, section.name);
  return (!section.y5name || take_padded_name(info.system_name, section.y5name.text, u"Y5NAME")) &&
         take_padded_name(info.group, section.group.or_else(kPublicGroup), u"GROUP");
}

constexpr struct DestinationType {
  VEM_UC letter;
  VEM_UC kind;
  bool (*take)(Section& section, ZopOpenInfo& info, ZopOpenOptions& options);
} kTypes[] = {
    {u'A', u'I', take_application_server},
    {u'B', u'I', take_logon_group},
    {u'E', u'E', take_started},
    {u'R', u'R', take_registered},
    {u'2', u'C', take_gateway<ZopOpenOptions>},
};

void take_trace(const Section& section, VEM_UC& trace) {
  if (section.trace) trace = section.trace.letter() == u'1' ? u'X' : u' ';
}

bool take_front_end(const Section& section, ZopOpenInfo& info, i32* use_gui) {
  if ((section.oxil_debug || section.use_dirodi) && section.type.letter() == u'2') {
    return fail_with(u"OXIL_DEBUG or USE_DIRODI not available with Y/4 or 16-bit-ZOP-library");
  }
  if (section.oxil_debug.letter() == u'1') {
    info.trace = info.trace == u'X' ? ZOP_TRACE_DEBUG_TRACED : ZOP_TRACE_DEBUG;
  }
  if (section.use_dirodi && use_gui) *use_gui = digit_value(section.use_dirodi.letter());
  return true;
}

bool take_conversion(const Section& section, ZopOpenInfo& info) {
  if (const VEM_UC size = section.pcs.letter(); size == u'1' || size == u'2') {
    info.partner_char_size = size;
  } else if (section.pcs) {
    return fail_with(u"PCS value in vemzop.ini invalid. PCS should only have value 1 or 2");
  }
  if (!section.icce || section.icce.letter() == u'0') return true;
  if (section.icce.letter() != u'1')
    return fail_with(u"ICCE value invalid. Valid are only 1 and 0");
  info.conversion_errors = u'X';
  if (section.cfit) {
    u32 code = 0;
    sscanfU16(section.cfit.text, u"%x", &code);
    VEM_UC digits[9];
    sprintfU16(digits, u"%x", code);
    set_padded(info.replacement, digits);
  }
  return true;
}

bool take_client(Section& section, const DestinationType& type, ZopOpenInfo& info, i32* use_gui,
                 ZopOpenOptions& options, const ProtectionWish& asked) {
  if (!take_wishes(section, asked, options)) return false;
  if (!type.take(section, info, options)) return false;
  info.kind = type.kind;
  if (type.kind == u'I') {
    info.application_server = u'R';
    decltype(ZopThreadGlobals::gui_route) route;
    if (section.grt_data) {
      if (!take_name(route, section.grt_data.text, u"GRT_DATA")) return false;
      zop_set_gui_route(route);
    }
  }
  take_trace(section, info.trace);
  return take_front_end(section, info, use_gui) && take_conversion(section, info);
}

bool take_registration(Section& section, ZopOpenInfo& info, ZopRegistration& registration,
                       const ProtectionWish& asked) {
  if (section.type.letter() != u'R') {
    return fail_with(u"Register Mode: destination '%s' must have type 'R'", section.name);
  }
  if (!take_wishes(section, asked, registration) || !take_gateway(section, info, registration)) {
    return false;
  }
  set_text(registration.program_id, program_id(section));
  set_text(registration.gateway_service, section.gwserv.text);
  take_trace(section, info.trace);
  take_trace(section, registration.trace);
  return true;
}

}  // namespace

void zop_ini_copy_trimmed(VEM_UC* target, const VEM_UC* value, u32 maximum) {
  target[without_trailing_blanks(value).copy(target, maximum)] = 0;
}

i32 zop_read_ini_destination(const VEM_UC* destination, ZopOpenInfo* info, i32* use_gui,
                             IniPurpose purpose, ZopRegistration* registration, VEMIsHandle* log,
                             ZopOpenOptions* options, const ProtectionWish& asked) {
  Section section = {.name = text_or_empty(destination).data()};
  if (!read_section(section, log)) return 1;
  const auto type = std::ranges::find(kTypes, section.type.letter(), &DestinationType::letter);
  const bool taken = type == std::end(kTypes)
                         ? fail_with(u"TYPE for destination '%s' not valid", section.name)
                     : purpose == kIniForRegistration
                         ? take_registration(section, *info, *registration, asked)
                         : take_client(section, *type, *info, use_gui, *options, asked);
  return taken ? 0 : 1;
}

bool zop_take_protection(const VEM_UC* destination, const ProtectionWish& asked,
                         ZopOpenOptions* options) {
  Section section = {.name = destination};
  const VEM_UC* const configured = zop_getenv(u"ZOP_INI");
  IniLines lines;
  if (open_file(lines, configured)) {
    if (find_section(lines, destination)) read_values(lines, kKeysOfProtection, section, nullptr);
  } else if (why_no_settings(errno) == NoSettings::kUnreadable) {
    return refuse_file(configured);
  }
  const bool counts = section.type.letter() == u'2';
  if (counts && !check_lines(section)) return false;
  return counts && section.is_protected() ? take_wishes(section, asked, *options)
                                          : take_protection(asked, {}, *options);
}
