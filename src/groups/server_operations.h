// server_operations.h
// No program's call leads here yet.
// Operations on the message server itself.
// Their forms and results are those of administration_requests.h.
#pragma once

#include "groups/administration_requests.h"

// ---- Notices ------------------------------------------------------------------------------------
i32 MsSendMyChanges(bool wait, i32 timeout);  // asks to be told when the list of clients changes
i32 MsLongClientList(bool wait, i32 timeout);
i32 MsSendKeepalive(bool wait, i32 timeout, u8 flag);

// Any request that is no more than its head.
i32 MsOpcode(i32 opcode, u8 version, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsOpcodeSnd(i32 opcode, u8 version, bool wait, i32 timeout) {
  return MsOpcode(opcode, version, wait, timeout, nullptr, nullptr);
}
inline i32 MsOpcodeBuf(i32 opcode, u8 version, u8* buffer, i32* buffer_length) {
  return MsOpcode(opcode, version, false, 0, buffer, buffer_length);
}

// ---- Settings -----------------------------------------------------------------------------------
// Names have up to 100 units and values up to 1024, else MSEINVAL.
i32 MsISetProfileValue(const VEM_UC* name, const VEM_UC* value, bool wait, i32 timeout, u8* buffer,
                       i32* buffer_length);
inline i32 MsISetProfileValueSnd(const VEM_UC* name, const VEM_UC* value, bool wait, i32 timeout) {
  return MsISetProfileValue(name, value, wait, timeout, nullptr, nullptr);
}
inline i32 MsISetProfileValueBuf(const VEM_UC* name, const VEM_UC* value, u8* buffer,
                                 i32* buffer_length) {
  return MsISetProfileValue(name, value, false, 0, buffer, buffer_length);
}

// Callers rely on: the value is cut at its capacity and gets no terminator.
i32 MsIGetProfileValue(const VEM_UC* name, VEM_UC* value, const i32* capacity, bool wait,
                       i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsIGetProfileValueSnd(const VEM_UC* name, VEM_UC* value, const i32* capacity, bool wait,
                                 i32 timeout) {
  return MsIGetProfileValue(name, value, capacity, wait, timeout, nullptr, nullptr);
}
i32 MsIGetProfileValueBuf(const VEM_UC* name, u8* buffer, i32* buffer_length);

// Has the server read one of its files again: kind 1 to 5 (MsReloadText).
i32 MsReloadFile(i32 kind, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsReloadFileSnd(i32 kind, bool wait, i32 timeout) {
  return MsReloadFile(kind, wait, timeout, nullptr, nullptr);
}
inline i32 MsReloadFileBuf(i32 kind, u8* buffer, i32* buffer_length) {
  return MsReloadFile(kind, false, 0, buffer, buffer_length);
}

// ---- Reports ------------------------------------------------------------------------------------
// The record lies in the reply, and is whole: for MsOpPrintStatistic (server_statistics.h).
i32 MsGetStatistik(const u8** statistics, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsGetStatistikSnd(const u8** statistics, bool wait, i32 timeout) {
  return MsGetStatistik(statistics, wait, timeout, nullptr, nullptr);
}
inline i32 MsGetStatistikBuf(u8* buffer, i32* buffer_length) {
  return MsGetStatistik(nullptr, false, 0, buffer, buffer_length);
}

// A request of one client to another that has no reply yet, as it travels; MsStrFromNet reads the
// names. The entries lie in the reply. A failure stores none.
struct MsOpenRequestEntry {
  u8 names[2][kMsNameLength];
  u8 rest[8];
};
i32 MsLstOpenRequests(i32* count, const MsOpenRequestEntry** entries, bool wait, i32 timeout,
                      u8* buffer, i32* buffer_length);
inline i32 MsLstOpenRequestsSnd(i32* count, const MsOpenRequestEntry** entries, bool wait,
                                i32 timeout) {
  return MsLstOpenRequests(count, entries, wait, timeout, nullptr, nullptr);
}
inline i32 MsLstOpenRequestsBuf(u8* buffer, i32* buffer_length) {
  return MsLstOpenRequests(nullptr, nullptr, false, 0, buffer, buffer_length);
}

// A text of kind 1 to 18 (MsDumpText) about the client of that name, or without one about what the
// selector means to the server. It is good until the next dump.
i32 MsDump(const VEM_UC* name, u16 selector, i32 kind, const VEM_UC** text, i32* text_length,
           bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsDumpSnd(const VEM_UC* name, u16 selector, i32 kind, const VEM_UC** text,
                     i32* text_length, bool wait, i32 timeout) {
  return MsDump(name, selector, kind, text, text_length, wait, timeout, nullptr, nullptr);
}
inline i32 MsDumpBuf(const VEM_UC* name, u16 selector, i32 kind, u8* buffer, i32* buffer_length) {
  return MsDump(name, selector, kind, nullptr, nullptr, false, 0, buffer, buffer_length);
}
i32 MsDump2Snd(const VEM_UC* name, u16 selector, i32 kind, u8 mode, const VEM_UC** text,
               i32* text_length, bool wait, i32 timeout);
i32 MsDump2Buf(const VEM_UC* name, u16 selector, i32 kind, u8 mode, u8* buffer, i32* buffer_length);
