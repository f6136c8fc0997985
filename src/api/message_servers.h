// message_servers.h
// Finds a system's message server in two files of the logon front end: vemmsg.ini names its host,
// vemroute.ini the routes there. They lie in $ZOP_LOGON_INI_PATH, or else among the system's
// settings. Both operations answer 0, or 1 with the thread's message set.
#pragma once

#include "api/ini_lines.h"
#include "text/record_texts.h"

// The name may stand in double quotes, and behind a route or a route's name: "/H/router/SYS",
// "/name/SYS". It is left bare, and the host gets the route in front.
i32 zop_resolve_system_name(VEM_UC* system_name, VEM_UC (&host)[2049]);

// The rest of the first line that begins with the key and a separator, without blanks around it.
using LogonIniValue = VEM_UC[IniLines::kLongestLine + 1];
i32 zop_read_logon_ini_entry(const VEM_UC* path, TextView key, LogonIniValue& value);

// The place of a file that lies beside these two.
using LogonIniPath = VEM_UC[4096];
void zop_logon_ini_path(const VEM_UC* file_name, LogonIniPath& path);
