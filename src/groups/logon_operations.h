// logon_operations.h
// Operations on where a server takes logons: for each protocol (MsLogonType) an address, a port
// and some texts. Capacities count the terminator.
// Their forms and results are those of administration_requests.h.
#pragma once

#include "groups/administration_requests.h"

// ---- Logon data ---------------------------------------------------------------------------------
// Writes the data and answers their length. Texts and address may be null; name and protname are
// cut at 128 units, host and misc at 256.
constexpr i32 kMsMostLogonData = 786;
u32 MsIBuildLogonData(u8* out, const VEM_UC* name, i32 type, u16 port, const u32* address,
                      const VEM_UC* protname, const VEM_UC* host, const VEM_UC* misc);
// False, and nothing is stored, for data that end before their texts do.
bool MsExtractLogon(message_server::FieldReader data, i32* type, VEM_UC* host, i32 host_capacity,
                    u32* address, u16* port, VEM_UC* misc, i32 misc_capacity);

// ---- Logons -------------------------------------------------------------------------------------
// No program's call leads here yet.
// Those of this client. The two types of load balancing cannot be set.
i32 MsSetLogon(i32 type, const VEM_UC* protname, const VEM_UC* host, const u32* address, u16 port,
               const VEM_UC* misc, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsSetLogonSnd(i32 type, const VEM_UC* protname, const VEM_UC* host, const u32* address,
                         u16 port, const VEM_UC* misc, bool wait, i32 timeout) {
  return MsSetLogon(type, protname, host, address, port, misc, wait, timeout, nullptr, nullptr);
}
inline i32 MsSetLogonBuf(i32 type, const VEM_UC* protname, const VEM_UC* host, const u32* address,
                         u16 port, const VEM_UC* misc, u8* buffer, i32* buffer_length) {
  return MsSetLogon(type, protname, host, address, port, misc, false, 0, buffer, buffer_length);
}
i32 MsDelLogon(i32 type, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsDelLogonSnd(i32 type, bool wait, i32 timeout) {
  return MsDelLogon(type, wait, timeout, nullptr, nullptr);
}
inline i32 MsDelLogonBuf(i32 type, u8* buffer, i32* buffer_length) {
  return MsDelLogon(type, false, 0, buffer, buffer_length);
}

// That of a server or a group.
i32 MsGetLogon(const VEM_UC* name, i32 type, VEM_UC* host, i32 host_capacity, u32* address,
               u16* port, VEM_UC* misc, i32 misc_capacity, bool wait, i32 timeout, u8* buffer,
               i32* buffer_length);
inline i32 MsGetLogonSnd(const VEM_UC* name, i32 type, VEM_UC* host, i32 host_capacity,
                         u32* address, u16* port, VEM_UC* misc, i32 misc_capacity, bool wait,
                         i32 timeout) {
  return MsGetLogon(name, type, host, host_capacity, address, port, misc, misc_capacity, wait,
                    timeout, nullptr, nullptr);
}
inline i32 MsGetLogonBuf(const VEM_UC* name, i32 type, u8* buffer, i32* buffer_length) {
  return MsGetLogon(name, type, nullptr, 0, nullptr, nullptr, nullptr, 0, false, 0, buffer,
                    buffer_length);
}

// That of the server whose turn it is.
i32 MsGetNextLogon(i32 type, VEM_UC* host, i32 host_capacity, u32* address, u16* port, VEM_UC* misc,
                   i32 misc_capacity, bool wait, i32 timeout);
// That of MS_LOGON_DIAG_LB.
i32 MsGetLogon2(const VEM_UC* name, u32* address, u16* port, VEM_UC* misc, i32 misc_capacity,
                bool wait, i32 timeout);
// That of MS_LOGON_DIAG_LBS, whose misc text is "host service".
// Callers rely on: a part that fills its capacity has no terminator.
i32 MsGetLogon3(const VEM_UC* name, u32* address, u16* port, VEM_UC* host, i32 host_capacity,
                VEM_UC* service, i32 service_capacity, bool wait, i32 timeout);

// ---- Virtual hosts of a client ------------------------------------------------------------------
// No program's call leads here yet.
i32 MsSetVirtHost(const VEM_UC* name, i32 number, i32 type, const VEM_UC* host, const u32* address,
                  u16 port, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsSetVirtHostSnd(const VEM_UC* name, i32 number, i32 type, const VEM_UC* host,
                            const u32* address, u16 port, bool wait, i32 timeout) {
  return MsSetVirtHost(name, number, type, host, address, port, wait, timeout, nullptr, nullptr);
}
inline i32 MsSetVirtHostBuf(const VEM_UC* name, i32 number, i32 type, const VEM_UC* host,
                            const u32* address, u16 port, u8* buffer, i32* buffer_length) {
  return MsSetVirtHost(name, number, type, host, address, port, false, 0, buffer, buffer_length);
}
i32 MsGetVirtHost(const VEM_UC* name, i32 number, i32 type, VEM_UC* host, i32 host_capacity,
                  u32* address, u16* port, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsGetVirtHostSnd(const VEM_UC* name, i32 number, i32 type, VEM_UC* host,
                            i32 host_capacity, u32* address, u16* port, bool wait, i32 timeout) {
  return MsGetVirtHost(name, number, type, host, host_capacity, address, port, wait, timeout,
                       nullptr, nullptr);
}
inline i32 MsGetVirtHostBuf(const VEM_UC* name, i32 number, i32 type, u8* buffer,
                            i32* buffer_length) {
  return MsGetVirtHost(name, number, type, nullptr, 0, nullptr, nullptr, false, 0, buffer,
                       buffer_length);
}
i32 MsDelVirtHost(const VEM_UC* name, i32 number, i32 type, bool wait, i32 timeout, u8* buffer,
                  i32* buffer_length);
inline i32 MsDelVirtHostSnd(const VEM_UC* name, i32 number, i32 type, bool wait, i32 timeout) {
  return MsDelVirtHost(name, number, type, wait, timeout, nullptr, nullptr);
}
inline i32 MsDelVirtHostBuf(const VEM_UC* name, i32 number, i32 type, u8* buffer,
                            i32* buffer_length) {
  return MsDelVirtHost(name, number, type, false, 0, buffer, buffer_length);
}
