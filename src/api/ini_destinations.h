// ini_destinations.h
// A destination is a section of vemzop.ini that stands for a whole set of connection parameters.
// The file is $ZOP_INI or lies in that directory; without the variable, in the working directory.
#pragma once

#include "api/protection_wish.h"
#include "core/open_records.h"
#include "zop/stream_files.h"

enum IniPurpose : u32 { kIniForClient = 0, kIniForRegistration = 1 };

// A client passes options, a registration its record; the other one, use_gui and the log may be
// null. Both get the trace and the gateway's service in info, and a registration in its record too.
// For a client info->trace may also become ZOP_TRACE_DEBUG or ZOP_TRACE_DEBUG_TRACED.
// The section must give the protection that is asked for.
// 0, or 1 with the thread's message set.
i32 zop_read_ini_destination(const VEM_UC* destination, ZopOpenInfo* info, i32* use_gui,
                             IniPurpose purpose, ZopRegistration* registration, VEMIsHandle* log,
                             ZopOpenOptions* options, const ProtectionWish& asked = {});

// For a client whose destination is an entry of the side-info file: the protection that it asks
// for. Where a section of that name and of TYPE=2 asks for protection, that holds too; nothing else
// of the file does. False with the thread's message set.
bool zop_take_protection(const VEM_UC* destination, const ProtectionWish& asked,
                         ZopOpenOptions* options);

// The value without its trailing blanks: at most so many units, and a terminator.
void zop_ini_copy_trimmed(VEM_UC* target, const VEM_UC* value, u32 maximum);
