#include "platform/services.h"

#include "platform/posix_services.h"

namespace platform {

constinit Services services = {
    .wall_clock_ns = posix_wall_clock_ns,
    .monotonic_ns = posix_monotonic_ns,
    .sleep_until_ns = posix_sleep_until_ns,
    .environment = posix_environment,
    .open_library = posix_open_library,
    .library_function = posix_library_function,
    .close_library = posix_close_library,
    .host_by_name = posix_host_by_name,
    .host_by_address = posix_host_by_address,
    .service_by_name = posix_service_by_name,
    .service_by_port = posix_service_by_port,
    .own_host_name = posix_own_host_name,
    .log_event = posix_log_event,
    .ask_process = posix_ask_process,
    .heap_figures = posix_heap_figures,
    .random_bytes = posix_random_bytes,
    .process_user = [](Account*) { return UserLookup::kNoToken; },
    .account_by_name = [](const char*, Account*) { return false; },
};

}  // namespace platform
