// front_end_start.h
// Starts the front end that a system asks for (zop/front_end.h): the library does so itself when it
// serves ZOP_START_GUI; ZopGuiPrepareU hands that call to the program instead.
#pragma once

#include "zop/front_end.h"

inline constexpr VEM_UC kStartGuiFunction[] = u"ZOP_START_GUI";

// The handler. The program is $DIRODI; without it, a server starts "dirodi" only if
// ZopAllowStartProgramU allows that. $ZOP_GUI_ROUTE is a server's way to the system, and
// $ZOP_GUI_ADD_OPTIONS is added to the command.
ZOP_RC ZopStartGui(ZOP_HANDLE handle);
