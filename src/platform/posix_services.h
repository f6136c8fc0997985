// posix_services.h
// The system's own side of the services that tests can replace. Only services.cpp and the files
// that define them include this.
#pragma once

#include "platform/services.h"

namespace platform {

i64 posix_wall_clock_ns();
i64 posix_monotonic_ns();
void posix_sleep_until_ns(i64 deadline);
const char* posix_environment(const char* name);
void* posix_open_library(const char* name);
void* posix_library_function(void* library, const char* name);
bool posix_close_library(void* library);
i32 posix_host_by_name(const char* name, i32 family, HostEntry* entry);
i32 posix_host_by_address(const void* address, i32 length, i32 family, HostEntry* entry);
i32 posix_service_by_name(const char* name, const char* protocol, ServiceEntry* entry);
i32 posix_service_by_port(u16 port, const char* protocol, ServiceEntry* entry);
bool posix_own_host_name(std::string* name);
void posix_log_event(EventType type, const char* source, const char* text);
bool posix_ask_process(const char* name, std::span<const u8> request, std::span<u8> answer);
HeapFigures posix_heap_figures();
void posix_random_bytes(std::span<u8> bytes);

}  // namespace platform
