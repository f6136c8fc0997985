// front_end_registry.h
// What the registry says about the installed front end and its logon program. All of this may throw
// std::bad_alloc.
#pragma once

#include <string>

#include "platform/types.h"

// A front end that is registered here answers through shared memory.
constexpr VEM_UC kNewestFrontEndKey[] = u"HKEY_LOCAL_MACHINE\\Software\\VEM\\ZOP\\Dirodi\\9.1K";

// 0 with the registered path, of one release or of the newest that has one; else 1 with "dirodi".
i32 zop_gui_path_from_key(const VEM_UC* key, std::u16string* path);
i32 zop_gui_find_path(std::u16string* path);
void zop_gui_store_path(const VEM_UC* path);  // for the newest release

// 0 with a number such as 620, or 1.
i32 zop_gui_logon_version(u32* version);
// 1 when the logon program may answer in the front end's place.
u32 zop_gui_launch_logon();
