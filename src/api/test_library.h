// test_library.h
// For tests of the interface: the fixture of connections, with the library really started. The
// start registers the gateway's drivers, so transports in memory are made after it.
#pragma once

#include "api/library_start_stop.h"
#include "core/test_transport.h"

// For tests of the start itself.
class UnstartedLibraryTest : public ConnectionTest {
 protected:
  UnstartedLibraryTest() { zop_settings.initialized = false; }
};

class LibraryTest : public UnstartedLibraryTest {
 protected:
  LibraryTest() { ZopInitU(); }
};
