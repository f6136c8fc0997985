// accept_connection.h
// The ways to a server's connection, among which ZopAcceptU chooses. Each answers the handle, or 0
// with the reason as the thread's last error. None keeps or changes an argument vector.
#pragma once

#include "core/open_records.h"
#include "zop/server.h"

// Registers at a gateway. The record's service is turned into its port.
ZOP_HANDLE ZopRegisterProgram(ZopRegistration* registration);

// The same from a destination of the ini file: -D, as the first or second element.
ZOP_HANDLE zop_accept_destination(VEM_UC** argv);

// Serves fast local calls: -F.
ZOP_HANDLE zopRegisterSharedMemory(VEM_UC** argv);
