// front_end_route.h
// An open leaves a route, or a router's password, with its thread (gui_route) for a front end that
// the partner may ask for later. Both operations do nothing for a thread without a block.
#pragma once

#include "text/record_texts.h"

void zop_set_gui_route(TextView route);

// Of a host written as "host /P/password", the password goes there and becomes blanks.
void zop_split_route_password(VEM_UC* host);
