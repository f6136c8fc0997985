// channel_transport.h
// The transport of connections of kTypeChannel: each operation goes to an object of the program
// (IVEMzopChannel in zop/com.h). What that throws as IVEMZopTrZenuk* leaves as a text.
#pragma once

#include "core/transport_driver.h"

// The argument of its accept is the program's object, as an IUnknown*.
extern const ZopDriver zop_com_ops;

// Registers the driver, starts the library and makes the process a front end. Only the first call
// does anything, and others wait for it.
void ox_zopcom_check_gui();
