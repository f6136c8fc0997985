// client_operations.h
// Operations on what the message server knows of its clients. A text that one of them points to is
// good until its next call.
// Their forms and results are those of administration_requests.h.
#pragma once

#include "groups/administration_requests.h"

// ---- Names --------------------------------------------------------------------------------------
// A client's security key is its name in the secure layer, of up to 256 units.
i32 MsSetMySecurityKey(const VEM_UC* name, const VEM_UC* key, bool wait, i32 timeout);
i32 MsGetSecurityKeyByName(const VEM_UC* name, const VEM_UC** key, bool wait, i32 timeout,
                           u8* buffer, i32* buffer_length);
inline i32 MsGetSecurityKeyByNameSnd(const VEM_UC* name, const VEM_UC** key, bool wait,
                                     i32 timeout) {
  return MsGetSecurityKeyByName(name, key, wait, timeout, nullptr, nullptr);
}
inline i32 MsGetSecurityKeyByNameBuf(const VEM_UC* name, u8* buffer, i32* buffer_length) {
  return MsGetSecurityKeyByName(name, nullptr, false, 0, buffer, buffer_length);
}
i32 MsGetSecurityKeyByIpAdr(u32 address, u16 port, const VEM_UC** key, bool wait, i32 timeout,
                            u8* buffer, i32* buffer_length);
inline i32 MsGetSecurityKeyByIpAdrSnd(u32 address, u16 port, const VEM_UC** key, bool wait,
                                      i32 timeout) {
  return MsGetSecurityKeyByIpAdr(address, port, key, wait, timeout, nullptr, nullptr);
}
inline i32 MsGetSecurityKeyByIpAdrBuf(u32 address, u16 port, u8* buffer, i32* buffer_length) {
  return MsGetSecurityKeyByIpAdr(address, port, nullptr, false, 0, buffer, buffer_length);
}

i32 MsIGetNameByIpAdr(u32 address, u16 port, const VEM_UC** name, bool wait, i32 timeout,
                      u8* buffer, i32* buffer_length);
inline i32 MsIGetNameByIpAdrSnd(u32 address, u16 port, const VEM_UC** name, bool wait,
                                i32 timeout) {
  return MsIGetNameByIpAdr(address, port, name, wait, timeout, nullptr, nullptr);
}
inline i32 MsIGetNameByIpAdrBuf(u32 address, u16 port, u8* buffer, i32* buffer_length) {
  return MsIGetNameByIpAdr(address, port, nullptr, false, 0, buffer, buffer_length);
}

// ---- Addresses ----------------------------------------------------------------------------------
i32 MsChangeMyIPAddress(u32 address, bool wait, i32 timeout);

// No program's call leads here yet.
// A second address of a client.
i32 MsSetAltIpadr(const VEM_UC* name, u32 address, bool wait, i32 timeout, u8* buffer,
                  i32* buffer_length);
inline i32 MsSetAltIpadrSnd(const VEM_UC* name, u32 address, bool wait, i32 timeout) {
  return MsSetAltIpadr(name, address, wait, timeout, nullptr, nullptr);
}
inline i32 MsSetAltIpadrBuf(const VEM_UC* name, u32 address, u8* buffer, i32* buffer_length) {
  return MsSetAltIpadr(name, address, false, 0, buffer, buffer_length);
}
i32 MsGetAltIpadr(const VEM_UC* name, u32* address, bool wait, i32 timeout, u8* buffer,
                  i32* buffer_length);
inline i32 MsGetAltIpadrSnd(const VEM_UC* name, u32* address, bool wait, i32 timeout) {
  return MsGetAltIpadr(name, address, wait, timeout, nullptr, nullptr);
}
inline i32 MsGetAltIpadrBuf(const VEM_UC* name, u8* buffer, i32* buffer_length) {
  return MsGetAltIpadr(name, nullptr, false, 0, buffer, buffer_length);
}
i32 MsDelAltIpadr(const VEM_UC* name, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsDelAltIpadrSnd(const VEM_UC* name, bool wait, i32 timeout) {
  return MsDelAltIpadr(name, wait, timeout, nullptr, nullptr);
}
inline i32 MsDelAltIpadrBuf(const VEM_UC* name, u8* buffer, i32* buffer_length) {
  return MsDelAltIpadr(name, false, 0, buffer, buffer_length);
}

// ---- Texts --------------------------------------------------------------------------------------
// No program's call leads here yet.
// One for each client, cut at 512 units. Older servers do not know it as a property.
i32 MsSetTextForClient(const VEM_UC* name, const VEM_UC* text, bool wait, i32 timeout, u8* buffer,
                       i32* buffer_length, bool as_property);
inline i32 MsSetTextForClientSnd(const VEM_UC* name, const VEM_UC* text, bool wait, i32 timeout) {
  return MsSetTextForClient(name, text, wait, timeout, nullptr, nullptr, false);
}
inline i32 MsSetTextForClient2(const VEM_UC* name, const VEM_UC* text, bool wait, i32 timeout) {
  return MsSetTextForClient(name, text, wait, timeout, nullptr, nullptr, true);
}
inline i32 MsSetTextForClientBuf(const VEM_UC* name, const VEM_UC* text, u8* buffer,
                                 i32* buffer_length) {
  return MsSetTextForClient(name, text, false, 0, buffer, buffer_length, false);
}

// No program's call leads here yet.
i32 MsGetTextFromClient(const VEM_UC* name, const VEM_UC** text, i32* text_length, bool wait,
                        i32 timeout, u8* buffer, i32* buffer_length, bool as_property);
inline i32 MsGetTextFromClientSnd(const VEM_UC* name, const VEM_UC** text, i32* text_length,
                                  bool wait, i32 timeout) {
  return MsGetTextFromClient(name, text, text_length, wait, timeout, nullptr, nullptr, false);
}
inline i32 MsGetTextFromClient2(const VEM_UC* name, const VEM_UC** text, i32* text_length,
                                bool wait, i32 timeout) {
  return MsGetTextFromClient(name, text, text_length, wait, timeout, nullptr, nullptr, true);
}
inline i32 MsGetTextFromClientBuf(const VEM_UC* name, u8* buffer, i32* buffer_length) {
  return MsGetTextFromClient(name, nullptr, nullptr, false, 0, buffer, buffer_length, false);
}

// No program's call leads here yet.
i32 MsDelTextFromClient(const VEM_UC* name, bool wait, i32 timeout, u8* buffer, i32* buffer_length,
                        bool as_property);
inline i32 MsDelTextFromClientSnd(const VEM_UC* name, bool wait, i32 timeout) {
  return MsDelTextFromClient(name, wait, timeout, nullptr, nullptr, false);
}
inline i32 MsDelTextFromClient2(const VEM_UC* name, bool wait, i32 timeout) {
  return MsDelTextFromClient(name, wait, timeout, nullptr, nullptr, true);
}
inline i32 MsDelTextFromClientBuf(const VEM_UC* name, u8* buffer, i32* buffer_length) {
  return MsDelTextFromClient(name, false, 0, buffer, buffer_length, true);
}

// ---- Control ------------------------------------------------------------------------------------
// No program's call leads here yet.
i32 MsDiscClient(const VEM_UC* name, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsDiscClientSnd(const VEM_UC* name, bool wait, i32 timeout) {
  return MsDiscClient(name, wait, timeout, nullptr, nullptr);
}
inline i32 MsDiscClientBuf(const VEM_UC* name, u8* buffer, i32* buffer_length) {
  return MsDiscClient(name, false, 0, buffer, buffer_length);
}
i32 MsShutdownClient(const VEM_UC* name, bool soft, bool wait, i32 timeout, u8* buffer,
                     i32* buffer_length);
inline i32 MsShutdownClientSnd(const VEM_UC* name, bool soft, bool wait, i32 timeout) {
  return MsShutdownClient(name, soft, wait, timeout, nullptr, nullptr);
}
inline i32 MsShutdownClientBuf(const VEM_UC* name, bool soft, u8* buffer, i32* buffer_length) {
  return MsShutdownClient(name, soft, false, 0, buffer, buffer_length);
}

// No program's call leads here yet.
// The server's trace of its connection to a client.
i32 MsSetGetNiTrace(const VEM_UC* name, bool on, bool set, u16* state, bool wait, i32 timeout,
                    u8* buffer, i32* buffer_length);
inline i32 MsSetNiTrace(const VEM_UC* name, bool on, bool wait, i32 timeout) {
  return MsSetGetNiTrace(name, on, true, nullptr, wait, timeout, nullptr, nullptr);
}
inline i32 MsSetNiTraceBuf(const VEM_UC* name, bool on, u8* buffer, i32* buffer_length) {
  return MsSetGetNiTrace(name, on, true, nullptr, false, 0, buffer, buffer_length);
}
inline i32 MsGetNiTrace(const VEM_UC* name, u16* state, bool wait, i32 timeout) {
  return MsSetGetNiTrace(name, false, false, state, wait, timeout, nullptr, nullptr);
}
inline i32 MsGetNiTraceBuf(const VEM_UC* name, u8* buffer, i32* buffer_length) {
  return MsSetGetNiTrace(name, false, false, nullptr, false, 0, buffer, buffer_length);
}

namespace message_server {
void free_server_name();  // the last that MsIGetNameByIpAdr has given
}
