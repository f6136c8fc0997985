// conversation_settings.h
// What a program tells the gateway about a conversation before it is allocated, and two short
// questions. A refused value (19) leaves the conversation; a failed connection (20) ends it.
#pragma once

#include "gateway/conversation_table.h"

u32 STSTPN(const u8* conversation_id, const VEM_UC* tp_name, const u32* length, u32* rc);   // 64
u32 STSPLN(const u8* conversation_id, const VEM_UC* lu_name, const u32* length, u32* rc);   // 128
u32 STSCSP(const u8* conversation_id, const VEM_UC* password, const u32* length, u32* rc);  // 8
u32 STSCSU(const u8* conversation_id, const VEM_UC* user_id, const u32* length, u32* rc);   // 12
u32 STSCST(const u8* conversation_id, const u32* security_type, u32* rc);     // 0 to 2
u32 STSCT(const u8* conversation_id, const u32* conversation_type, u32* rc);  // 0 or 1

// The TP name as the gateway knows it, into room for 64 units; not terminated.
u32 STETPN(const u8* conversation_id, VEM_UC* tp_name, u32* length, u32* rc);

// Waits until the gateway has caught up with the sends so far.
u32 STSYNC(const u8* conversation_id, u32* rc);

namespace cpic {

constexpr u32 kMaxSecurityType = 2;

u32 synchronise(CpicConv* conv);  // STSYNC for an entry at hand

}  // namespace cpic
