// logon_entries.h
// The named entries that a user keeps in the front end's vemlogon.ini. The file has a section for
// each field, and entry n is made of the keys "Item<n>" of them all:
//
//   [Description]        [System]       [Server]
//   Item1=Production     Item1=3        Item1=app.example.com
//
// It is $VEMLOGON_INI_FILE, or else lies in the working directory, in $ZOP_LOGON_INI_PATH or in the
// directory of settings. Each operation reads it anew; any thread may call.
#pragma once

#include <string>
#include <vector>

#include "api/logon_entry.h"

// ZopServiceHooks::read_logon_entry: 1, or 0 with the reason. The name's case counts.
i32 zop_logon_ini_to_options(const VEM_UC* name, ZopLogonEntry* entry, VEM_UC (&message)[513]);

// Both may throw std::bad_alloc.
std::vector<std::u16string> logon_entry_names();
std::u16string connect_string_of(const ZopLogonEntry& entry);
