#include "api/message_servers.h"

#include "api/partner_names.h"
#include "platform/files.h"
#include "text/character_classes.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/system_names.h"

namespace {

constexpr TextView kHop = u"/H/";

int length_of(TextView text) { return static_cast<int>(text.size()); }

// Without this, C1 would be found in the line of C11.
bool separates(VEM_UC unit) { return unit != 0 && unit != u'_' && !isalnumU16(unit); }

bool read_entry(const VEM_UC* path, TextView key, LogonIniValue& value) {
  IniLines lines;
  if (!lines.open(path)) return fail_with(u"Open file '%s' failed", path);
  while (const VEM_UC* line = lines.next()) {
    if (!key.empty() && TextView(line).starts_with(key) && separates(line[key.size()])) {
      if (lines.is_cut()) return refuse_long_name(key);
      TextView rest = line + key.size() + 1;
      rest = rest.substr(0, rest.find_last_not_of(u" \t") + 1);
      set_text(value, rest.substr(std::min(rest.find_first_not_of(u" \t="), rest.size())));
      return true;
    }
  }
  return fail_with(u"No entry for '%.*s' found in '%s'", length_of(key), key.data(), path);
}

bool look_up(const VEM_UC* file_name, TextView key, LogonIniValue& value) {
  LogonIniPath path;
  zop_logon_ini_path(file_name, path);
  return zop_read_logon_ini_entry(path, key, value) == 0;
}

// What stands in front of a system's name, up to its last '/', as the beginning of a host.
bool find_route(TextView prefix, LogonIniValue& route) {
  if (!prefix.starts_with(kHop)) {
    return look_up(u"vemroute.ini", prefix.substr(1, prefix.size() - 2), route);
  }
  snprintfTruncU16(route, std::size(route), u"%.*s%s", length_of(prefix), prefix.data(),
                   prefix.ends_with(kHop) ? u"" : u"H/");
  return true;
}

bool resolve(VEM_UC* system_name, VEM_UC (&host)[2049]) {
  if (!system_name) return fail_with(u"Missing Y/5 system name (y5name == NULL");
  TextView name = without_quotes(system_name);
  LogonIniValue route = {};
  if (name.starts_with(u'/')) {
    const TextView prefix = name.substr(0, name.rfind(u'/') + 1);
    if (prefix.size() < 2) return fail_with(u"'%s': Invalid Y/5 system name", system_name);
    if (!find_route(prefix, route)) return false;
    name.remove_prefix(prefix.size());
  }
  if (name.empty()) return fail_with(u"Missing Y/5 system name");

  LogonIniValue server;
  if (!look_up(u"vemmsg.ini", name, server)) return false;
  snprintfTruncU16(host, std::size(host), u"%s%s", route, server);
  store_text(system_name, name.size() + 1, name, 0);
  return true;
}

}  // namespace

void zop_logon_ini_path(const VEM_UC* file_name, LogonIniPath& path) {
  TextView directory = text_or_empty(environment_text(u"ZOP_LOGON_INI_PATH"));
  if (directory.empty()) directory = platform::kSettingsDirectory;
  snprintfTruncU16(path, std::size(path), u"%s%s%s", directory.data(),
                   directory.ends_with(u'/') ? u"" : u"/", file_name);
}

i32 zop_read_logon_ini_entry(const VEM_UC* path, TextView key, LogonIniValue& value) {
  return read_entry(path, key, value) ? 0 : 1;
}

i32 zop_resolve_system_name(VEM_UC* system_name, VEM_UC (&host)[2049]) {
  return resolve(system_name, host) ? 0 : 1;
}
