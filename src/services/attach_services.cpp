// The services take their places in the rooms below when the library starts.
#include "api/service_hooks.h"

void zop_attach_services() {}

void zop_detach_services() {}
