// front_end_commands.h
// A system sends the command line for its front end as it sees itself: "/H/host/S/3200 options".
// These put the way from here in its place. A command that lacks the marker which a step looks for
// passes that step unchanged. All may throw std::bad_alloc.
#pragma once

#include <string>

#include "text/record_texts.h"

// For a server: the route, and then the command from the last host of its first word on.
std::u16string zop_command_behind_route(TextView command, TextView route);

// For a client: the host, or the route to it, and then the command from the last service of its
// first word on. An address, unless it is empty, takes the place of the last host's name.
std::u16string zop_command_for_host(TextView command, TextView host, TextView address = {});

// Then the route that the thread's last open has left for the front end, which is used up by this:
// a whole route replaces the first word, a password ("/P/...") the first one there. Without either
// the first password moves behind the service.
void zop_apply_gui_route(std::u16string* command);
bool zop_has_gui_route();
