#include "platform/posix_services.h"

namespace platform {

constinit Services services = {
    posix_wall_clock_ns,   posix_monotonic_ns,     posix_sleep_until_ns,  posix_environment,
    posix_open_library,    posix_library_function, posix_close_library,   posix_host_by_name,
    posix_host_by_address, posix_service_by_name,  posix_service_by_port, posix_own_host_name,
    posix_log_event,       posix_ask_process,      posix_heap_figures,
};

}  // namespace platform
