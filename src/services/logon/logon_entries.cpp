#include "services/logon/logon_entries.h"

#include <cerrno>

#include "api/message_servers.h"
#include "base/ini_files.h"
#include "core/gateway_services.h"
#include "platform/error_numbers.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "text/system_names.h"
#include "text/text_case.h"

namespace {

constexpr VEM_UC kFileName[] = u"vemlogon.ini";

// Only a file that is not there is passed over: another may give the same name to another system.
bool is_missing(int error) { return error == ENOENT; }

struct EntriesFile {
  std::u16string path;
  IniFile content;
};

EntriesFile read_file() {
  if (const VEM_UC* const named = environment_text(u"VEMLOGON_INI_FILE")) {
    return {named, IniFile(named)};
  }
  IniFile here(kFileName, false);
  if (!is_missing(here.error())) return {kFileName, std::move(here)};
  LogonIniPath path;
  zop_logon_ini_path(kFileName, path);
  return {path, IniFile(path)};
}

// The values of the entry with one number. One that is missing is empty, or 0.
class Item {
 public:
  Item(const IniFile& file, u32 number) : file_(file) { sprintfU16(key_, u"Item%d", number); }

  TextView text(const VEM_UC* section) const { return file_.value(section, key_).value_or(u""); }
  // Into a field of the entry. One that is cut would lead elsewhere.
  template <std::size_t N>
  void put(VEM_UC (&field)[N], const VEM_UC* section, TextView otherwise = {}) {
    const TextView value = text(section);
    if (value.size() >= N) too_long_ = section;
    set_text(field, value.empty() ? otherwise : value);
  }
  const VEM_UC* too_long() const { return too_long_; }  // the section of such a value, or null
  VEM_UC digit(const VEM_UC* section) const {
    i32 number = 0;
    sscanfU16(std::u16string(text(section)).c_str(), u"%d", &number);
    return static_cast<VEM_UC>(u'0' + static_cast<u32>(number));
  }

 private:
  const IniFile& file_;
  VEM_UC key_[16];
  const VEM_UC* too_long_ = nullptr;
};

std::vector<std::u16string> names_in(const IniFile& file) {
  std::vector<std::u16string> names;
  for (u32 number = 1;; ++number) {
    const TextView name = Item(file, number).text(u"Description");
    if (name.empty()) return names;
    names.emplace_back(name);
  }
}

// How the user has chosen the server.
struct Origin {
  const VEM_UC* name;  // in any case
  VEM_UC server_selection;
  VEM_UC qap_mode;
};
constexpr Origin kOrigins[] = {
    {u"", u'0', u'0'},
    {u"MS_SEL_SERVER", u'0', u'0'},
    {u"MS_SEL_GROUPS", u'1', u'0'},
    {u"USEREDIT", u'0', u'0'},
    {u"MS_SEL_SERVER_QAP", u'0', u'1'},
    {u"MS_SEL_GROUPS_QAP", u'1', u'1'},
    {u"USEREDIT_QAP", u'0', u'1'},
};

// False for one that is not known and stands for protection. Callers rely on: any other counts as
// an application server's.
bool take_origin(Item& item, ZopLogonEntry& entry) {
  std::u16string name(item.text(u"Origin"));
  const auto origin = std::ranges::find_if(
      kOrigins, [&](const Origin& known) { return strcasecmpU16(known.name, name.c_str()) == 0; });
  if (origin == std::end(kOrigins)) {
    struprU16(name.data());
    return name.find(u"QAP") == name.npos;
  }
  entry.server_selection = origin->server_selection;
  entry.qap_mode = origin->qap_mode;
  if (entry.qap_mode == u'1') {
    entry.qap_qop = item.digit(u"QAPChoice");
    item.put(entry.qap_partnername, u"QAPName");
  }
  return true;
}

void take_system(Item& item, ZopLogonEntry& entry) {
  if (entry.server_selection == u'1') {
    item.put(entry.system_name, u"MSSysName");
    item.put(entry.message_server_host, u"MSSrvName");
    item.put(entry.message_server_service, u"MSSrvPort");
    item.put(entry.group, u"Server");
  } else {
    item.put(entry.application_server, u"Server");
    item.put(entry.system_number, u"Database", u"00");
  }
}

void take_partner(Item& item, ZopLogonEntry& entry) {
  item.put(entry.client, u"Client");
  item.put(entry.route, u"Router");
  if (entry.type == u'3') return take_system(item, entry);
  item.put(entry.gateway_host, u"Server");
  VEM_UC number[5];
  item.put(number, u"Database", u"00");
  set_text(entry.gateway_service, GatewayServiceName(TextView(number)).text);
}

}  // namespace

i32 zop_logon_ini_to_options(const VEM_UC* name, ZopLogonEntry* entry, VEM_UC (&message)[513]) try {
  set_text(message, u"");
  if (entry == nullptr) return 0;
  const auto [path, file] = read_file();
  const VEM_UC* const advice = advice_on_settings(file.error(), u"; VEMLOGON_INI_FILE may name it");
  if (why_no_settings(file.error()) == NoSettings::kOfAStranger) {
    snprintfTruncU16(message, std::size(message), u"'%s' belongs to another user%s", path.c_str(),
                     advice);
    return 0;
  }
  if (file.error() != 0 && !is_missing(file.error())) {
    snprintfTruncU16(message, std::size(message), u"Open file '%s' failed%s", path.c_str(), advice);
    return 0;
  }
  const std::vector<std::u16string> names = names_in(file);
  const auto found = std::ranges::find(names, name);
  if (found == names.end()) {
    snprintfTruncU16(message, std::size(message), u"Entry '%s' not found in vemlogon.ini", name);
    return 0;
  }
  Item item(file, static_cast<u32>(found - names.begin()) + 1);
  *entry = {.type = item.digit(u"System"), .language = u"  ", .qap_mode = u'0'};
  if (!take_origin(item, *entry)) {
    snprintfTruncU16(message, std::size(message), u"Origin of '%s' in vemlogon.ini not known",
                     name);
    return 0;
  }
  take_partner(item, *entry);
  if (!item.too_long()) return 1;
  snprintfTruncU16(message, std::size(message), u"Max. length for ID/Value exceeded '%s...'",
                   item.too_long());
  return 0;
} catch (const std::bad_alloc&) {
  set_text(message, u"No memory to read vemlogon.ini");
  return 0;
}

std::vector<std::u16string> logon_entry_names() { return names_in(read_file().content); }

std::u16string connect_string_of(const ZopLogonEntry& entry) {
  std::u16string text;
  const auto add = [&](TextView key, TextView value, TextView before = {}, TextView behind = {}) {
    if (value.empty()) return;
    text.append(key).append(u"=").append(before).append(value).append(behind).append(u" ");
  };
  const auto unless = [](const VEM_UC& unit, VEM_UC none) {
    return text_within(&unit, unit == none ? 0 : 1);
  };
  const TextView group_quote = TextView(entry.group).find(u' ') != TextView::npos ? u"\"" : u"";
  add(u"client", entry.client);
  add(u"lang", is_unset(entry.language) ? u"" : entry.language);
  add(u"type", unless(entry.type, 0));
  add(u"mshost", entry.message_server_host, entry.route);
  add(u"y5name", entry.system_name);
  add(u"group", entry.group, group_quote, group_quote);
  add(u"ashost", entry.application_server, entry.route);
  add(u"sysnr", entry.system_number);
  add(u"qap_mode", unless(entry.qap_mode, u'0'));
  add(u"qap_qop", unless(entry.qap_qop, u' '));
  add(u"qap_lib", entry.qap_lib);
  add(u"qap_partnername", entry.qap_partnername, u"\"", u"\"");
  return text;
}
