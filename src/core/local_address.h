// local_address.h
#pragma once

// At the library's start: writes the own IP address into the record that describes this system, and
// sets the table of connections up.
void zop_set_local_ip();
