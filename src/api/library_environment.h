// library_environment.h
// The variables of the environment that are read once, when the library is attached.
#pragma once

// Fills zop_settings (core/settings.h) and points the traces of tables and of compression at the
// protocol's. A variable that is not set changes nothing. Needs neither memory nor the formatter.
void zop_read_environment();
