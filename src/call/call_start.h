// call_start.h
#pragma once

// At the library's start, before the first connection: fills the core's hooks (core/hooks.h) and
// receive handlers with what this room has for them.
void zop_install_calls();
