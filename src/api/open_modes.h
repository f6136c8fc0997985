// open_modes.h
// Writes what the record of a mode says (zop/open_options.h) into the two records that drivers
// read. Each operation expects options of its mode with a connopt. False, with the thread's message
// set, for a name that does not fit and a system number beyond 99.
#pragma once

#include "api/connect_string.h"
#include "zop/open_options.h"

// What ZOP_MODE_VERSION_3 says beyond the two records.
struct Version3Extras {
  bool load_balanced;
  u8 xml_options;
  i32 use_gui;
};

// For ZOP_MODE_Y5ONLY, ZOP_MODE_CPIC, ZOP_MODE_VERSION_3 (params may be null) and
// ZOP_MODE_CPIC_EXT, in this order and whatever their names say.
bool zop_make_gateway_service_cpic(const ZOP_OPTIONS* options, ZopOpenInfo* info,
                                   ZopOpenOptions* texts);
bool zop_copy_gateway(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts);
bool zop_make_gateway_service(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts,
                              const ZopConnectParams* params, Version3Extras* extras);
bool zop_open_copy_connopt(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts);
